// "/dev/di", the disc drive: a few questions about the drive, and every disc read of the game.
// Main thread.
#pragma once

#include "ios/request_packet.h"

IosAnswer RunDiscDriveIoctl(const IosRequestPacket& request);

// How long the console would have taken to answer this request; 0 for all but disc reads.
u64 DiscReplyDelay(const IosRequestPacket& request);
// The modelled time of a read, or a short one while fast disc reads are on.
u64 KelvaneDiscReplyDelayMicros(u32 bytes);

// Replies to the reads that the disc's own thread has finished.
void ReplyToFinishedDiscReads();
bool DiscReadsInFlight();
