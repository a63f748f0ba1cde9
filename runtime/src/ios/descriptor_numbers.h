// Hands out the descriptors of one kind, none twice.
//
// The kinds begin so close to each other that a long run would reach the next one's numbers. There
// the counter goes on in a range of its own, far from all others.
#pragma once

#include "platform/types.h"

class DescriptorNumbers {
 public:
  constexpr DescriptorNumbers(s32 first, s32 border, s32 beyond)
      : next_(first), border_(border), beyond_(beyond) {}

  s32 Take() {
    if (next_ == border_) next_ = beyond_;
    return next_++;
  }

 private:
  s32 next_;
  s32 border_;
  s32 beyond_;
};
