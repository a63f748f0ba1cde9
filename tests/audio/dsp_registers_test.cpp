// The sound processor's boot protocol, its mailboxes and its memory, as the game drives them.
#include "audio/dsp_registers.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "audio/aram_dma.h"
#include "memory/device_window.h"
#include "mixer_double.h"
#include "platform/precise_sleep.h"
#include "tests/memory/console_memory.h"

namespace {

constexpr u32 kProgram = 0x80100000;

u64 Now() { return static_cast<u64>(platform::SteadyNanos()); }

// Connects the registers to the emulated memory, so that the tests reach them through ordinary
// reads and writes at 0xCC005000 and up, as a game does. 16-bit accesses are offered to the
// mailbox first and pass on to the sound memory if it does not answer. A double stands in for the
// mixer and records what it is given.
class DspRegisters : public ConsoleMemory {
 protected:
  void SetUp() override {
    Memory::InstallDevices({
        .read16 =
            [](u32 address) {
              const auto mail = ReadKelvaneDspMail16(address, Now());
              return mail ? mail : ReadKelvaneAram16(address);
            },
        .read32 = ReadKelvaneAram32,
        .write16 =
            [](u32 address, u16 value) {
              return WriteKelvaneDspMail16(address, value, Now()) ||
                     WriteKelvaneAram16(address, value);
            },
        .write32 = WriteKelvaneAram32,
        .reset = [] { ResetKelvaneDsp(), ResetKelvaneAram(); },
    });
    ConsoleMemory::SetUp();
    // A new double for each test, since the tests count its mails and stops from zero.
    g_mixer = MixerDouble();
  }

  static void Send(u32 mail) {
    Memory::Write16(0xCC005000, static_cast<u16>(mail >> 16));
    Memory::Write16(0xCC005002, static_cast<u16>(mail));
  }
  // The high half has a statement of its own because C++ leaves open which operand of | is
  // evaluated first, and it has to be read before the low half.
  static u32 Receive() {
    const u32 high = Memory::Read16(0xCC005004);
    return high << 16 | Memory::Read16(0xCC005006);
  }
  // Uploads a program whose first bytes are these, followed by zeros up to 32.
  static void Upload(std::initializer_list<u8> program) {
    // Each setting takes two mails, a parameter and its value. The value after 0x80F3D001 comes
    // last because it starts the upload, which needs source and length by then.
    u32 address = kProgram;
    for (const u8 byte : program) Memory::Write8(address++, byte);
    Send(0x80F3A001), Send(kProgram);
    Send(0x80F3C002), Send(0);
    Send(0x80F3A002), Send(32);
    Send(0x80F3B002), Send(0);
    Send(0x80F3D001), Send(0x10);
  }
  static void UploadKnownProgram() { Upload({0xBA, 1, 5, 0, 7, 0, 4, 2, 2}); }
};

TEST_F(DspRegisters, ControlRegister) {
  using Effect = KelvaneDspBootRegisters::Effect;
  KelvaneDspBootRegisters control;
  EXPECT_EQ(control.Write(0x0800, 0), Effect::None);
  // Clearing 0x0800 releases the processor, which then shows busy for 2140 ns: from 100 up to
  // 2239.
  EXPECT_EQ(control.Write(0x0000, 100), Effect::Released);
  EXPECT_EQ(control.Read(100 + 2139), 0x0400) << "busy after its release";
  EXPECT_EQ(control.Read(100 + 2140), 0);
  EXPECT_EQ(control.Write(0x0001, 5000), Effect::Reset);
  EXPECT_EQ(control.Read(5000), 0) << "the reset bit is not stored";

  control.Raise(kDspMailInterrupt | kDspAudioDmaInterrupt);
  // Writes a 1 for the mail interrupt only, so the audio DMA's 0x0008 stays, next to the stored
  // 0x0100.
  control.Write(0x0100 | kDspMailInterrupt, 5000);
  EXPECT_EQ(control.Read(5000), 0x0108) << "a 1 clears an interrupt, a 0 keeps it";
  control.Write(0xF200, 5000);
  EXPECT_EQ(control.Read(5000), 0x0008) << "writes never set the DMA's busy bit";
}

TEST_F(DspRegisters, MailboxBeforeTheUpload) {
  EXPECT_EQ(Receive(), 0x8071FEEDu);
  EXPECT_EQ(Receive(), 0x0071FEEDu) << "without a new mail the top bit is clear";
  Send(0x00001234);
  EXPECT_EQ(Memory::Read16(0xCC005000), 0) << "the mail was taken";
  // The answer to the mail is held back during the halt, and the old mail can still be read. Once
  // the halt ends, the answer arrives with the sent 0x1234 in its low half.
  Memory::Write16(0xCC00500A, kDspHalt);
  EXPECT_EQ(Receive(), 0x0071FEEDu) << "a halted processor hands nothing over";
  Memory::Write16(0xCC00500A, 0);
  EXPECT_EQ(Receive(), 0xFEEE1234u);

  // Setting and then clearing 0x0800 starts the processor, which announces itself with another
  // mail.
  Memory::Write16(0xCC00500A, 0x0800);
  Memory::Write16(0xCC00500A, 0x0000);
  EXPECT_EQ(Receive(), 0x80544348u);
}

TEST_F(DspRegisters, MixerOwnsTheMailboxFromUploadToReset) {
  UploadKnownProgram();
  EXPECT_EQ(g_mixer.program, 0x347112BAu);
  EXPECT_EQ(Memory::Read16(0xCC005004) & 0x8000, 0) << "the boot mails are gone";

  // The replies have to be in place before the mail is sent, because they are collected when the
  // mixer takes it.
  g_mixer.replies = {0xDCD10001, 0xDCD10002};
  Send(0xBABE000D);
  EXPECT_EQ(g_mixer.taken, std::vector<u32>{0xBABE000D});
  // Clears the interrupt of the first reply, so that the bit seen after Receive can only come from
  // the second.
  Memory::Write16(0xCC00500A, kDspMailInterrupt);
  EXPECT_EQ(Receive(), 0xDCD10001u);
  EXPECT_NE(Memory::Read16(0xCC00500A) & kDspMailInterrupt, 0) << "a second mail waits";
  EXPECT_EQ(Receive(), 0xDCD10002u);

  g_mixer.replies = {0xDCD10004};
  // The mixer can also speak unasked: this hook makes the mailbox fetch new replies without a mail
  // from the game.
  g_mixCompletionHook();
  EXPECT_EQ(Receive(), 0xDCD10004u);

  Memory::Write16(0xCC00500A, kDspReset);
  EXPECT_EQ(g_mixer.stops, 1);
  // After the reset this mail no longer reaches the mixer, whose list stays at one entry, and the
  // boot mail is back.
  Send(0x00000001);
  EXPECT_EQ(g_mixer.taken.size(), 1u);
  EXPECT_EQ(Receive(), 0x8071FEEDu);
}

TEST_F(DspRegisters, RefusesUnknownUploads) {
  // Differs from the known program in its last byte only.
  EXPECT_THROW(Upload({0xBA, 1, 5, 0, 7, 0, 4, 2, 3}), std::runtime_error);
  EXPECT_EQ(g_mixer.program, 0u);

  // The unknown parameter itself is accepted; the exception comes with its value.
  Send(0x80F3E001);
  EXPECT_THROW(Send(1), std::runtime_error) << "an unknown parameter";

  Send(0x80F3A001), Send(0x70000000);
  Send(0x80F3D001);
  EXPECT_THROW(Send(0), Memory::AccessViolation) << "a program outside memory";

  // The lock is free again after the exceptions, and what follows a parameter is always its value.
  Send(0x80F3A001), Send(0x80F3A002);
  EXPECT_EQ(g_kelvaneDspRom.uploadSource, 0x80F3A002u);
}

TEST_F(DspRegisters, AramDma) {
  Memory::Write32(0x80200000, 0x11223344);
  Memory::Write32(0xCC005020, 0x00200000);
  Memory::Write32(0xCC005024, 0);
  // Writing the length starts the transfer, so both addresses have to be set before it.
  Memory::Write32(0xCC005028, 0);
  EXPECT_EQ(Memory::Read16(0xCC00500A) & kDspAramInterrupt, 0) << "no length, no interrupt";

  // The main memory address is physical, 0x00200000 for 0x80200000, and sound memory address 0
  // appears at 0x90000000. Afterwards both addresses have moved on by 0x20 and the length is 0.
  Memory::Write32(0xCC005028, 0x20);
  EXPECT_EQ(Memory::Read32(0x90000000), 0x11223344u);
  EXPECT_EQ(Memory::Read32(0xCC005020), 0x00200020u);
  EXPECT_EQ(Memory::Read32(0xCC005024), 0x20u);
  EXPECT_EQ(Memory::Read32(0xCC005028), 0u);
  EXPECT_NE(Memory::Read16(0xCC00500A) & kDspAramInterrupt, 0);

  // Back into main memory.
  Memory::Write32(0xCC005020, 0x00300000);
  Memory::Write32(0xCC005024, 0);
  // The top bit turns the direction round and stays set after the transfer, while the length below
  // it counts down to 0.
  Memory::Write32(0xCC005028, 0x80000020);
  EXPECT_EQ(Memory::Read32(0x80300000), 0x11223344u);
  EXPECT_EQ(Memory::Read32(0xCC005028), 0x80000000u);

  // 0x40 bytes from here would run to 0x02000020, beyond the 32 MiB mark.
  Memory::Write32(0xCC005020, 0x01FFFFE0);
  EXPECT_THROW(Memory::Write32(0xCC005028, 0x40), Memory::AccessViolation);
}

}  // namespace
