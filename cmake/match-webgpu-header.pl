# The WebGPU header is a few weeks newer than the library: two enumerations were numbered anew in between.
# This filter gives their members the library's numbers.
use strict;
use warnings;

# The library keeps the 16-bit normalised formats outside the main sequence.
my %format = (R16Unorm => 0x50000, RG16Unorm => 0x50001, RGBA16Unorm => 0x50002,
              R16Snorm => 0x50003, RG16Snorm => 0x50004, RGBA16Snorm => 0x50005);
my %feature = (DepthClipControl => 1, Depth32FloatStencil8 => 2, TimestampQuery => 3, TextureCompressionBC => 4,
               TextureCompressionBCSliced3D => 5, TextureCompressionETC2 => 6, TextureCompressionASTC => 7,
               TextureCompressionASTCSliced3D => 8, IndirectFirstInstance => 9, ShaderF16 => 0xA,
               RG11B10UfloatRenderable => 0xB, BGRA8UnormStorage => 0xC, Float32Filterable => 0xD,
               Float32Blendable => 0xE, ClipDistances => 0xF, DualSourceBlending => 0x10, Subgroups => 0x11,
               CoreFeaturesAndLimits => 0x12);
my $nextFormat = 0;
while (<>) {
  if (/^(\s*WGPUTextureFormat_(\w+) = )0x([0-9A-Fa-f]+)(,.*)$/s && hex($3) < 0x50000) {
    my ($head, $name, $tail) = ($1, $2, $4);
    $_ = sprintf("%s0x%08X%s", $head, exists $format{$name} ? $format{$name} : $nextFormat++, $tail);
  } elsif (/^(\s*WGPUFeatureName_(\w+) = )0x[0-9A-Fa-f]+(,.*)$/s && exists $feature{$2}) {
    $_ = sprintf("%s0x%08X%s", $1, $feature{$2}, $3);
  }
  print;
}
