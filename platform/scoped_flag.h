// A flag that is true for as long as the object lives, also when an exception ends that.
//
//   if (t_draining) return false;
//   const ScopedFlag draining(t_draining);
#pragma once

template <typename Flag>  // bool or std::atomic<bool>
class ScopedFlag {
 public:
  explicit ScopedFlag(Flag& flag) : flag_(flag) { flag_ = true; }
  ~ScopedFlag() { flag_ = false; }
  ScopedFlag(const ScopedFlag&) = delete;
  ScopedFlag& operator=(const ScopedFlag&) = delete;

 private:
  Flag& flag_;
};
