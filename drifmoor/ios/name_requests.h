// The game's questions for the addresses of names. A thread asks the system; the answer is written
// to the game's memory on the main thread.
#pragma once

#include "drifmoor/ios/long_requests.h"
#include "network/guest_vectors.h"

LongRequest PrepareHostByName(const RuntimeHle::IoVector& name, const RuntimeHle::IoVector& result);
// Empty for an address in digits.
LongRequest PrepareHostAddress(const RuntimeHle::IoVector& name,
                               const RuntimeHle::IoVector& result);
LongRequest PrepareAddressInfo(const NetworkHle::GuestVectors& vectors);
