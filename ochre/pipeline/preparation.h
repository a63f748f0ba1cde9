// Makes what every game needs while it is still loading: a pipeline that the first picture had to
// wait for would be heard as a gap in the sound.
#pragma once

namespace ochre::gfx {

void start_preparation();   // after initialize_pipeline_cache
void finish_preparation();  // before anything that it makes goes

}  // namespace ochre::gfx
