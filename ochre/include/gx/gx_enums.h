// Names and values of the console's graphics library.
//
// Every enumeration is 32 bits wide and fixed, so any register field may be stored in one:
// a value without a name is possible and must be handled where it matters.
#pragma once

#include "platform/types.h"

// ---- Vertices -----------------------------------------------------------------------------

enum GXAttr : u32 {
  // The index attributes are consecutive: texture coordinate n has GX_VA_TEX0MTXIDX + n, so n = 7
  // gives 8, just before GX_VA_POS.
  GX_VA_PNMTXIDX = 0,
  GX_VA_TEX0MTXIDX,
  GX_VA_TEX1MTXIDX,
  GX_VA_TEX2MTXIDX,
  GX_VA_TEX3MTXIDX,
  GX_VA_TEX4MTXIDX,
  GX_VA_TEX5MTXIDX,
  GX_VA_TEX6MTXIDX,
  GX_VA_TEX7MTXIDX,
  GX_VA_POS = 9,
  GX_VA_NRM,
  GX_VA_CLR0,
  GX_VA_CLR1,
  GX_VA_TEX0 = 13,
  GX_VA_TEX1,
  GX_VA_TEX2,
  GX_VA_TEX3,
  GX_VA_TEX4,
  GX_VA_TEX5,
  GX_VA_TEX6,
  GX_VA_TEX7,
  // From here to GX_LIGHT_ARRAY the values name arrays for indexed loads of matrices and lights,
  // not parts of a vertex.
  GX_POS_MTX_ARRAY = 21,
  GX_NRM_MTX_ARRAY,
  GX_TEX_MTX_ARRAY,
  GX_LIGHT_ARRAY,
  GX_VA_NBT = 25,
  GX_VA_MAX_ATTR = 26,
  // Ends a list of attribute descriptions; it lies outside the range below GX_VA_MAX_ATTR and must
  // not index a table.
  GX_VA_NULL = 0xFF,
};

// GX_DIRECT puts the value itself into the vertex; the two index types put one or two bytes there
// that select an array element.
enum GXAttrType : u32 { GX_NONE = 0, GX_DIRECT, GX_INDEX8, GX_INDEX16 };

enum GXVtxFmt : u32 {
  GX_VTXFMT0 = 0,
  GX_VTXFMT1,
  GX_VTXFMT2,
  GX_VTXFMT3,
  GX_VTXFMT4,
  GX_VTXFMT5,
  GX_VTXFMT6,
  GX_VTXFMT7,
  GX_MAX_VTXFMT = 8,
};

// The meaning of a count depends on the attribute.
enum GXCompCnt : u32 {
  GX_POS_XY = 0,
  GX_POS_XYZ = 1,
  GX_NRM_XYZ = 0,
  GX_NRM_NBT = 1,   // normal, binormal and tangent behind one index
  GX_NRM_NBT3 = 2,  // ... behind three
  GX_CLR_RGB = 0,
  GX_CLR_RGBA = 1,
  GX_TEX_S = 0,
  GX_TEX_ST = 1,
};

// The second name of a value is its meaning for colours.
enum GXCompType : u32 {
  GX_U8 = 0,
  GX_S8 = 1,
  GX_U16 = 2,
  GX_S16 = 3,
  GX_F32 = 4,
  // These repeat the numbers above, so one switch cannot list both sets: GX_U8 and GX_RGB565 would
  // be the same case label.
  GX_RGB565 = 0,
  GX_RGB8 = 1,
  GX_RGBX8 = 2,
  GX_RGBA4 = 3,
  GX_RGBA6 = 4,
  GX_RGBA8 = 5,
};

// The low three bits are zero in each value and carry the vertex format in a draw command:
// GX_TRIANGLES with GX_VTXFMT2 is 0x90 | 2 = 0x92.
enum GXPrimitive : u32 {
  GX_QUADS = 0x80,
  GX_TRIANGLES = 0x90,
  GX_TRIANGLESTRIP = 0x98,
  GX_TRIANGLEFAN = 0xA0,
  GX_LINES = 0xA8,
  GX_LINESTRIP = 0xB0,
  GX_POINTS = 0xB8,
};

// The values combine as bits: GX_CULL_ALL (3) is front (1) and back (2) together.
enum GXCullMode : u32 { GX_CULL_NONE = 0, GX_CULL_FRONT, GX_CULL_BACK, GX_CULL_ALL };

// ---- Transform and lighting ---------------------------------------------------------------

enum GXProjectionType : u32 { GX_PERSPECTIVE = 0, GX_ORTHOGRAPHIC };

// The 3x4 form yields a third coordinate to divide by, the 2x4 form only two. GX_TG_BUMP0 + n
// shifts a coordinate by light n, and GX_TG_SRTG makes one from a lit colour.
enum GXTexGenType : u32 {
  GX_TG_MTX3x4 = 0,
  GX_TG_MTX2x4,
  GX_TG_BUMP0,
  GX_TG_BUMP1,
  GX_TG_BUMP2,
  GX_TG_BUMP3,
  GX_TG_BUMP4,
  GX_TG_BUMP5,
  GX_TG_BUMP6,
  GX_TG_BUMP7,
  GX_TG_SRTG,
};

enum GXTexGenSrc : u32 {
  GX_TG_POS = 0,
  GX_TG_NRM,
  GX_TG_BINRM,
  GX_TG_TANGENT,
  GX_TG_TEX0 = 4,
  GX_TG_TEX1,
  GX_TG_TEX2,
  GX_TG_TEX3,
  GX_TG_TEX4,
  GX_TG_TEX5,
  GX_TG_TEX6,
  GX_TG_TEX7,
  // Coordinates generated earlier, as input for bump mapping. There are seven because nothing
  // follows the eighth.
  GX_TG_TEXCOORD0 = 12,
  GX_TG_TEXCOORD1,
  GX_TG_TEXCOORD2,
  GX_TG_TEXCOORD3,
  GX_TG_TEXCOORD4,
  GX_TG_TEXCOORD5,
  GX_TG_TEXCOORD6,
  GX_TG_COLOR0 = 19,
  GX_TG_COLOR1 = 20,
};

// Matrix ids count rows: each matrix takes three.
enum GXPosNrmMtx : u32 { GX_PNMTX0 = 0, GX_PNMTX9 = 27 };
// Matrix n has id 30 + 3 * n, so the last, n = 9, is 57, and GX_IDENTITY takes the next step, 60.
enum GXTexMtx : u32 { GX_TEXMTX0 = 30, GX_TEXMTX9 = 57, GX_IDENTITY = 60 };
// Matrix 19 is 64 + 3 * 19 = 121. The identity is 125, not the 124 that another step of three
// would give.
enum GXPTTexMtx : u32 { GX_PTTEXMTX0 = 64, GX_PTTEXMTX19 = 121, GX_PTIDENTITY = 125 };
enum GXTexMtxType : u32 { GX_MTX3x4 = 0, GX_MTX2x4 };

enum GXTexCoordID : u32 {
  GX_TEXCOORD0 = 0,
  GX_TEXCOORD7 = 7,
  GX_MAX_TEXCOORD = 8,
  GX_TEXCOORD_NULL = 0xFF,
};

enum GXColorSrc : u32 { GX_SRC_REG = 0, GX_SRC_VTX };
enum GXDiffuseFn : u32 { GX_DF_NONE = 0, GX_DF_SIGN, GX_DF_CLAMP };
enum GXAttnFn : u32 { GX_AF_SPEC = 0, GX_AF_SPOT, GX_AF_NONE };
enum GXSpotFn : u32 {
  GX_SP_OFF = 0,
  GX_SP_FLAT,
  GX_SP_COS,
  GX_SP_COS2,
  GX_SP_SHARP,
  GX_SP_RING1,
  GX_SP_RING2,
};
enum GXDistAttnFn : u32 { GX_DA_OFF = 0, GX_DA_GENTLE, GX_DA_MEDIUM, GX_DA_STEEP };

enum GXChannelID : u32 {
  GX_COLOR0 = 0,
  GX_COLOR1,
  GX_ALPHA0,
  GX_ALPHA1,
  // This and the next value address a colour and its alpha together, so a channel id cannot be
  // used directly as an index into four channels.
  GX_COLOR0A0,
  GX_COLOR1A1,
  GX_COLOR_ZERO,
  GX_ALPHA_BUMP,
  GX_ALPHA_BUMPN,
  GX_COLOR_NULL = 0xFF,
};

// ---- Colour combiner ----------------------------------------------------------------------

enum GXTevStageID : u32 { GX_TEVSTAGE0 = 0, GX_TEVSTAGE15 = 15, GX_MAX_TEVSTAGE = 16 };
enum GXTevRegID : u32 { GX_TEVPREV = 0, GX_TEVREG0, GX_TEVREG1, GX_TEVREG2, GX_MAX_TEVREG };
enum GXTevKColorID : u32 { GX_KCOLOR0 = 0, GX_KCOLOR1, GX_KCOLOR2, GX_KCOLOR3, GX_MAX_KCOLOR };
enum GXTevMode : u32 { GX_MODULATE = 0, GX_DECAL, GX_BLEND, GX_REPLACE, GX_PASSCLR };

// From 8 on the stage compares a with b instead of blending; the last two compare each colour
// channel, or the alphas.
enum GXTevOp : u32 {
  GX_TEV_ADD = 0,
  GX_TEV_SUB = 1,
  // Bit 0 selects equality instead of greater-than, and bits 1-2 select what is compared: 8 + 2 *
  // 1 + 1 = 11 is GX_TEV_COMP_GR16_EQ.
  GX_TEV_COMP_R8_GT = 8,
  GX_TEV_COMP_R8_EQ,
  GX_TEV_COMP_GR16_GT,
  GX_TEV_COMP_GR16_EQ,
  GX_TEV_COMP_BGR24_GT,
  GX_TEV_COMP_BGR24_EQ,
  GX_TEV_COMP_RGB8_GT = 14,
  GX_TEV_COMP_RGB8_EQ = 15,
  // Shares its number with the RGB8 comparison; whether the colour or the alpha combiner receives
  // it decides the meaning.
  GX_TEV_COMP_A8_GT = 14,
  GX_TEV_COMP_A8_EQ = 15,
};

enum GXTevBias : u32 { GX_TB_ZERO = 0, GX_TB_ADDHALF, GX_TB_SUBHALF, GX_TB_COMPARE };
enum GXTevScale : u32 { GX_CS_SCALE_1 = 0, GX_CS_SCALE_2, GX_CS_SCALE_4, GX_CS_DIVIDE_2 };

// Up to 7, colour and alpha of a register alternate: register n, counted from the previous result,
// has its colour at 2 * n and its alpha at 2 * n + 1.
enum GXTevColorArg : u32 {
  GX_CC_CPREV = 0,
  GX_CC_APREV,
  GX_CC_C0,
  GX_CC_A0,
  GX_CC_C1,
  GX_CC_A1,
  GX_CC_C2,
  GX_CC_A2,
  GX_CC_TEXC,
  GX_CC_TEXA,
  GX_CC_RASC,
  GX_CC_RASA,
  GX_CC_ONE,
  GX_CC_HALF,
  GX_CC_KONST,
  GX_CC_ZERO,
};

// Unlike the colour inputs there is no constant one; GX_CA_KONST together with GX_TEV_KASEL_1
// supplies it.
enum GXTevAlphaArg : u32 {
  GX_CA_APREV = 0,
  GX_CA_A0,
  GX_CA_A1,
  GX_CA_A2,
  GX_CA_TEXA,
  GX_CA_RASA,
  GX_CA_KONST,
  GX_CA_ZERO,
};

// 0 to 7 are eighths from 1 down; 12 to 15 whole registers; from 16 single components of them,
// all reds first.
enum GXTevKColorSel : u32 {
  // Selector s stands for (8 - s) / 8: 3 is 5/8 and 7 is 1/8.
  GX_TEV_KCSEL_1 = 0,
  GX_TEV_KCSEL_1_8 = 7,
  GX_TEV_KCSEL_K0 = 12,
  GX_TEV_KCSEL_K3 = 15,
  // A component is 16 + 4 * component + register: green of register 2 is 16 + 4 + 2 = 22.
  GX_TEV_KCSEL_K0_R = 16,
  GX_TEV_KCSEL_K3_A = 31,
};
enum GXTevKAlphaSel : u32 {
  GX_TEV_KASEL_1 = 0,
  GX_TEV_KASEL_1_8 = 7,
  GX_TEV_KASEL_K0_R = 16,
  GX_TEV_KASEL_K3_A = 31,
};

enum GXTevSwapSel : u32 { GX_TEV_SWAP0 = 0, GX_TEV_SWAP1, GX_TEV_SWAP2, GX_TEV_SWAP3 };
enum GXTevColorChan : u32 { GX_CH_RED = 0, GX_CH_GREEN, GX_CH_BLUE, GX_CH_ALPHA };

// ---- Indirect texturing -------------------------------------------------------------------

enum GXIndTexStageID : u32 { GX_INDTEXSTAGE0 = 0, GX_INDTEXSTAGE3 = 3, GX_MAX_INDTEXSTAGE = 4 };
enum GXIndTexFormat : u32 { GX_ITF_8 = 0, GX_ITF_5, GX_ITF_4, GX_ITF_3 };
// A bit set: S is 1, T is 2 and U is 4, so GX_ITB_SU is 5 and GX_ITB_STU is 7.
enum GXIndTexBiasSel : u32 {
  GX_ITB_NONE = 0,
  GX_ITB_S,
  GX_ITB_T,
  GX_ITB_ST,
  GX_ITB_U,
  GX_ITB_SU,
  GX_ITB_TU,
  GX_ITB_STU,
};
enum GXIndTexAlphaSel : u32 { GX_ITBA_OFF = 0, GX_ITBA_S, GX_ITBA_T, GX_ITBA_U };
// The low two bits are the matrix number plus one and the bits above them the kind: GX_ITM_T2 is 8
// + 3 = 11. Hence 4 and 8 have no name.
enum GXIndTexMtxID : u32 {
  GX_ITM_OFF = 0,
  GX_ITM_0,
  GX_ITM_1,
  GX_ITM_2,
  GX_ITM_S0 = 5,
  GX_ITM_S1,
  GX_ITM_S2,
  GX_ITM_T0 = 9,
  GX_ITM_T1,
  GX_ITM_T2,
};
// From 1 to 5 the size is 256 >> (value - 1), so 5 gives 16; GX_ITW_0 breaks this rule and needs
// its own case.
enum GXIndTexWrap : u32 {
  GX_ITW_OFF = 0,
  GX_ITW_256,
  GX_ITW_128,
  GX_ITW_64,
  GX_ITW_32,
  GX_ITW_16,
  GX_ITW_0,
};
enum GXIndTexScale : u32 {  // each step halves
  GX_ITS_1 = 0,
  GX_ITS_2,
  GX_ITS_4,
  GX_ITS_8,
  GX_ITS_16,
  GX_ITS_32,
  GX_ITS_64,
  GX_ITS_128,
  GX_ITS_256,
};

// ---- Textures -----------------------------------------------------------------------------

enum GXTexMapID : u32 {
  GX_TEXMAP0 = 0,
  GX_TEXMAP7 = 7,
  GX_MAX_TEXMAP = 8,
  GX_TEXMAP_NULL = 0xFF,
};

// Bit 0x10 marks depth and 0x20 a copy format. The low four bits alone are ambiguous: GX_TF_Z16
// (0x13) and GX_TF_IA8 both end in 3.
enum GXTexFmt : u32 {
  GX_TF_I4 = 0x0,
  GX_TF_I8 = 0x1,
  GX_TF_IA4 = 0x2,
  GX_TF_IA8 = 0x3,
  GX_TF_RGB565 = 0x4,
  GX_TF_RGB5A3 = 0x5,
  GX_TF_RGBA8 = 0x6,
  GX_TF_C4 = 0x8,  // colour-indexed
  GX_TF_C8 = 0x9,
  GX_TF_C14X2 = 0xA,
  GX_TF_CMPR = 0xE,
  GX_TF_Z8 = 0x11,
  GX_TF_Z16 = 0x13,
  GX_TF_Z24X8 = 0x16,
  // Formats that only a framebuffer copy writes.
  GX_CTF_R4 = 0x20,
  GX_CTF_RA4 = 0x22,
  GX_CTF_RA8 = 0x23,
  GX_CTF_YUVA8 = 0x26,
  GX_CTF_A8 = 0x27,
  GX_CTF_R8 = 0x28,
  GX_CTF_G8 = 0x29,
  GX_CTF_B8 = 0x2A,
  GX_CTF_RG8 = 0x2B,
  GX_CTF_GB8 = 0x2C,
  GX_CTF_Z4 = 0x30,
  GX_CTF_Z8M = 0x39,
  GX_CTF_Z8L = 0x3A,
  GX_CTF_Z16L = 0x3C,
  // Host data, untiled.
  GX_TF_R8_PC = 65,
  // 70 is 0x46, above the console formats, yet its low four bits equal those of GX_TF_RGBA8;
  // masking would confuse the two.
  GX_TF_RGBA8_PC = 70,
};

enum GXTlutFmt : u32 { GX_TL_IA8 = 0, GX_TL_RGB565, GX_TL_RGB5A3 };
enum GXTexWrapMode : u32 { GX_CLAMP = 0, GX_REPEAT, GX_MIRROR };
// Only the first two values suit magnification. In the others the first part filters within a
// level, the last between levels.
enum GXTexFilter : u32 {
  GX_NEAR = 0,
  GX_LINEAR,
  GX_NEAR_MIP_NEAR,
  GX_LIN_MIP_NEAR,
  GX_NEAR_MIP_LIN,
  GX_LIN_MIP_LIN,
};
enum GXAnisotropy : u32 { GX_ANISO_1 = 0, GX_ANISO_2, GX_ANISO_4 };

// ---- Pixels -------------------------------------------------------------------------------

enum GXCompare : u32 {
  // Bits name the outcomes that pass: 1 less, 2 equal, 4 greater. GX_GEQUAL is 2 + 4 = 6.
  GX_NEVER = 0,
  GX_LESS,
  GX_EQUAL,
  GX_LEQUAL,
  GX_GREATER,
  GX_NEQUAL,
  GX_GEQUAL,
  GX_ALWAYS,
};
enum GXAlphaOp : u32 { GX_AOP_AND = 0, GX_AOP_OR, GX_AOP_XOR, GX_AOP_XNOR };
enum GXBlendMode : u32 { GX_BM_NONE = 0, GX_BM_BLEND, GX_BM_LOGIC, GX_BM_SUBTRACT };
// Values 2 and 3 mean the destination's colour as a source factor, the source's as a
// destination factor.
enum GXBlendFactor : u32 {
  // Each odd factor is one minus the even one before it; even GX_BL_ONE is one minus GX_BL_ZERO.
  GX_BL_ZERO = 0,
  GX_BL_ONE,
  GX_BL_SRCCLR = 2,
  GX_BL_INVSRCCLR = 3,
  GX_BL_DSTCLR = 2,
  GX_BL_INVDSTCLR = 3,
  GX_BL_SRCALPHA = 4,
  GX_BL_INVSRCALPHA,
  GX_BL_DSTALPHA,
  GX_BL_INVDSTALPHA,
};
// The value is a truth table: bit 0 is the result for source 1 and destination 1, bit 1 for 1 and
// 0, bit 2 for 0 and 1, bit 3 for 0 and 0. XOR sets bits 1 and 2, which is 6.
enum GXLogicOp : u32 {
  GX_LO_CLEAR = 0,
  GX_LO_AND,
  GX_LO_REVAND,
  GX_LO_COPY,
  GX_LO_INVAND,
  GX_LO_NOOP,
  GX_LO_XOR,
  GX_LO_OR,
  GX_LO_NOR,
  GX_LO_EQUIV,
  GX_LO_INV,
  GX_LO_REVOR,
  GX_LO_INVCOPY,
  GX_LO_INVOR,
  GX_LO_NAND,
  GX_LO_SET,
};
enum GXPixelFmt : u32 {
  GX_PF_RGB8_Z24 = 0,
  GX_PF_RGBA6_Z24,
  GX_PF_RGB565_Z16,
  GX_PF_Z24,
  GX_PF_Y8,
  GX_PF_U8,
  GX_PF_V8,
  GX_PF_YUV420,
};
enum GXZFmt16 : u32 { GX_ZC_LINEAR = 0, GX_ZC_NEAR, GX_ZC_MID, GX_ZC_FAR };
enum GXZTexOp : u32 { GX_ZT_DISABLE = 0, GX_ZT_ADD, GX_ZT_REPLACE };
// Adding 8 to a perspective type gives the orthographic type with the same curve:
// GX_FOG_PERSP_EXP2 is 5, GX_FOG_ORTHO_EXP2 is 13.
enum GXFogType : u32 {
  GX_FOG_NONE = 0,
  GX_FOG_PERSP_LIN = 2,
  GX_FOG_PERSP_EXP = 4,
  GX_FOG_PERSP_EXP2,
  GX_FOG_PERSP_REVEXP,
  GX_FOG_PERSP_REVEXP2,
  GX_FOG_ORTHO_LIN = 10,
  GX_FOG_ORTHO_EXP = 12,
  GX_FOG_ORTHO_EXP2,
  GX_FOG_ORTHO_REVEXP,
  GX_FOG_ORTHO_REVEXP2,
};
enum GXGamma : u32 { GX_GM_1_0 = 0, GX_GM_1_7, GX_GM_2_2 };
