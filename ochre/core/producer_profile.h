// Where the time of recording draws goes, sampled: one call in 64 is measured.
//
//   const producer_profile::Scope scope(producer_profile::Stage::Uniform);
//
// Off, a scope costs two loads. On for the overlay, or with OXBARROW_KELVANE_PERFORMANCE_TRACE=1,
// which also prints a line every five seconds. Times include the scopes inside. Any thread; each
// counts for itself.
#pragma once

#include "platform/types.h"

namespace ochre::gx::producer_profile {

enum class Stage : u8 { Draw, Textures, StaticTexture, BindGroups, Uniform, DuplicateTexture };

class Scope {
 public:
  explicit Scope(Stage stage);
  ~Scope() {
    if (start_ != 0) End();
  }
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

 private:
  void End();

  s64 start_ = 0;  // 0: this call is not measured
  Stage stage_;
};

}  // namespace ochre::gx::producer_profile
