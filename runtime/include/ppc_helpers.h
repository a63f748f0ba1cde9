// PowerPC instructions that translated code calls instead of inlining.
//
// Operands are guest register values; the caller stores the result into the target register
// itself. Where an instruction touches other registers (FPSCR, XER, CR, strings, special
// registers), the helper works on the thread's CURRENT context, whatever context the caller was
// given. Without one, the FPSCR helpers end the process and the others leave registers alone.
//
// Pairs of singles travel as u64 with ps0 in the high word. Integer patterns in a floating-point
// register (mffs, fctiw) are the double whose low word holds the integer.
//
// Threads: the guest CPU thread. The time base may be read from any.
#pragma once

#include "ppc_float_inline.h"
#include "ppc_integer_inline.h"

extern "C" {

// ---- Traps and system instructions

// Stands in for an instruction that could not be translated. Ends the process; detail may be null.
[[noreturn]] void PPC_Undefined(u32 pc, u32 instruction, const char* detail);
// tw, twi. Throws std::runtime_error when a condition of the TO field holds.
void PPC_TrapWord(u32 to, u32 a, u32 b);
u32 OSSystemCall();                 // sc: no effect, 0
u32 PPC_Eciwx(u32 ea);              // always throws: no external control on this console
void PPC_Ecowx(u32 ea, u32 value);  // the same

// The guest time base, 60.75 MHz, as two independent halves: read upper, lower, upper.
u32 PPC_Mftb();
u32 PPC_Mftbu();

u32 PPC_ReadSpr(u32 spr);
// Writing DMA_L (923) with its trigger bit performs the locked-cache transfer at once, and throws
// std::runtime_error when it cannot.
void PPC_WriteSpr(u32 spr, u32 value);

// ---- FPSCR. Every writer puts the host into the mode of the new value

void PPC_Mtfsf(u32 fieldMask, f64 value);
void PPC_Mtfsfi(u32 field, u32 immediate);
void PPC_Mtfsb0(u32 bit);
void PPC_Mtfsb1(u32 bit);
f64 PPC_Mffs();
void PPC_Mcrfs(u32 crField, u32 fpscrField);

// ---- Carry and overflow in XER

void PPC_UpdateCarryAdd(u32 a, u32 b, u32 carryIn);
void PPC_UpdateCarrySub(u32 a, u32 b);
void PPC_UpdateCarryShiftRight(u32 value, u32 shift);
u32 PPC_GetCarry();
u32 PPC_Addo(u32 a, u32 b);
u32 PPC_Addco(u32 a, u32 b);
u32 PPC_Addeo(u32 a, u32 b);
u32 PPC_Addmeo(u32 a);
u32 PPC_Addzeo(u32 a);
u32 PPC_Subfo(u32 a, u32 b);  // b - a, like all subf forms
u32 PPC_Subfco(u32 a, u32 b);
u32 PPC_Subfeo(u32 a, u32 b);
u32 PPC_Subfmeo(u32 a);
u32 PPC_Subfzeo(u32 a);
u32 PPC_Nego(u32 a);
u32 PPC_Mullwo(u32 a, u32 b);
u32 PPC_Divwo(u32 a, u32 b);
u32 PPC_Divwuo(u32 a, u32 b);
void PPC_Mcrxr(u32 crField);

// ---- Integer and condition register

u32 PPC_Cntlzw(u32 value);
void PPC_CrSetBit(u32 bit, u32 value);
// op: 0 nor, 1 andc, 2 xor, 3 nand, 4 and, 5 eqv, 6 orc, 7 or
void PPC_CrLogical(u32 op, u32 d, u32 a, u32 b);
void PPC_Mcrf(u32 d, u32 s);

// ---- Memory

void PPC_Lswi(u32 rd, u32 ea, u32 byteCount);
void PPC_Lswx(u32 rd, u32 ea);
void PPC_Stswi(u32 rs, u32 ea, u32 byteCount);
void PPC_Stswx(u32 rs, u32 ea);
// One reservation for the whole process; only PPC_Stwcx ends it.
u32 PPC_Lwarx(u32 ea);
u32 PPC_Stwcx(u32 ea, u32 value);  // 1 when it stored
u32 PPC_LoadWordByteReverse(u32 ea);
u32 PPC_LoadHalfwordByteReverse(u32 ea);
void PPC_StoreWordByteReverse(u32 ea, u32 value);
void PPC_StoreHalfwordByteReverse(u32 ea, u32 value);
void PPC_Stfiwx(u32 ea, f64 value);
u32 memset_zero_32(u32 ea);  // dcbz: 32 bytes from ea, which the caller has aligned; returns 0

// ---- Scalar floating point

f64 PPC_Fadds(f64 a, f64 b);
f64 PPC_Fsubs(f64 a, f64 b);
f64 PPC_Fmuls(f64 a, f64 c);
f64 PPC_Fdivs(f64 a, f64 b);
f64 PPC_Fmadd(f64 a, f64 c, f64 b);
f64 PPC_Fmsub(f64 a, f64 c, f64 b);
f64 PPC_Fnmadd(f64 a, f64 c, f64 b);
f64 PPC_Fnmsub(f64 a, f64 c, f64 b);
f64 PPC_Fsqrt(f64 value);
f64 PPC_Frsqrte(f64 value);
f64 PPC_Fctiw(f64 value);  // rounds by FPSCR.RN
void PPC_Fcmp(u32 crField, f64 a, f64 b);

// ---- Paired singles

u64 PPC_PsAdd(u64 a, u64 b);
u64 PPC_PsSub(u64 a, u64 b);
u64 PPC_PsMul(u64 a, u64 c);
u64 PPC_PsDiv(u64 a, u64 b);
u64 PPC_PsMadd(u64 a, u64 c, u64 b);
u64 PPC_PsMsub(u64 a, u64 c, u64 b);
u64 PPC_PsNmadd(u64 a, u64 c, u64 b);
u64 PPC_PsNmsub(u64 a, u64 c, u64 b);
u64 PPC_PsMadds0(u64 a, u64 c, u64 b);
u64 PPC_PsMadds1(u64 a, u64 c, u64 b);
u64 PPC_PsMuls0(u64 a, u64 c);
u64 PPC_PsMuls1(u64 a, u64 c);
u64 PPC_PsSum0(u64 a, u64 b, u64 c);
u64 PPC_PsSum1(u64 a, u64 b, u64 c);
// x where y >= 0, else z. The instruction ps_sel frD, frA, frC, frB is PPC_PsSel(frC, frA, frB).
u64 PPC_PsSel(u64 x, u64 y, u64 z);
u64 PPC_PsNeg(u64 value);
u64 PPC_PsAbs(u64 value);
u64 PPC_PsNabs(u64 value);
u64 PPC_PsMr(u64 value);
u64 PPC_PsMerge00(u64 a, u64 b);
u64 PPC_PsMerge01(u64 a, u64 b);
u64 PPC_PsMerge10(u64 a, u64 b);
u64 PPC_PsMerge11(u64 a, u64 b);
u64 PPC_PsFromScalar(f64 value);
f64 PPC_PsToScalar(u64 value);
u64 PPC_PsRsqrte(u64 value);
void PPC_PsCmpo0(u32 crField, u64 a, u64 b);
void PPC_PsCmpu0(u32 crField, u64 a, u64 b);
void PPC_PsCmpo1(u32 crField, u64 a, u64 b);
void PPC_PsCmpu1(u32 crField, u64 a, u64 b);

}  // extern "C"
