/*
 * Collects work in one process-wide list while a pass is open; whoever closes the pass moves the
 * list out, leaving it empty for the next.
 */
#include "ochre/texture/pass_preparation.h"

#include <utility>

#include "ochre/core/never_destroyed.h"
#include "ochre/core/render_target.h"

namespace ochre::gfx {
namespace {
NeverDestroyed<std::vector<PassPreparation>> s_preparations;
}

bool queue_pass_preparation(PassPreparation work) {
  if (!has_open_target()) return false;
  s_preparations.value.push_back(std::move(work));
  return true;
}

std::vector<PassPreparation> take_pass_preparations() {
  return std::exchange(s_preparations.value, {});
}

}  // namespace ochre::gfx
