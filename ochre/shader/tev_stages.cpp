/*
 * Writes the WGSL of the colour combiner as text, one group of statements per stage.
 * EmitTevRegisters declares the register variables among the fragment inputs and EmitTevStages
 * fills the fragment body, so the two meet only through the variable names. Within a stage,
 * StageInputs turns argument codes into expressions, ByteOf cuts them to operand size, tev_op or
 * Comparison joins them, and Clamped limits what is stored. Stages are written in index order
 * because each may read registers that an earlier one wrote. Texels appear as `sampledN` and
 * `t_IndTexCoordN`, which must be declared ahead of the body.
 */
#include "ochre/shader/tev_stages.h"

#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

constexpr std::string_view kRegisterNames[] = {"prev", "tevreg0", "tevreg1", "tevreg2"};
std::string_view RegisterName(u32 reg) { return kRegisterNames[reg & 3]; }

char SwapLetter(u32 channel) { return "rgba"[channel & 3]; }
// The list holds three characters, so the string is a WGSL swizzle: channels 0, 1, 2 give `rgb`,
// and 0, 0, 0 give `rrr`.
std::string SwapColor(const TevSwap& swap) {
  return {SwapLetter(swap.red), SwapLetter(swap.green), SwapLetter(swap.blue)};
}

// The inputs of one stage, as WGSL expressions.
class StageInputs {
 public:
  // Keeps references into `config`, which has to outlive this object.
  StageInputs(const ShaderConfig& config, u32 index)
      : config_(config), stage_(config.tevStages[index]), index_(index) {}

  std::string Color(u32 arg) const {
    switch (arg) {
      case GX_CC_CPREV:
      case GX_CC_C0:
      case GX_CC_C1:
      // Colour and alpha codes of a register alternate, so halving finds the register: GX_CC_C1 is
      // 4, GX_CC_A1 is 5, and both give 2, `tevreg1`.
      case GX_CC_C2: return fmt::format("{}.rgb", RegisterName(arg / 2));
      case GX_CC_APREV:
      case GX_CC_A0:
      case GX_CC_A1:
      case GX_CC_A2: return fmt::format("vec3f({}.a)", RegisterName(arg / 2));
      case GX_CC_TEXC:
        return Sampled() ? fmt::format("sampled{}.{}", index_, SwapColor(TexSwap()))
                         : fmt::format("vec3f({})", Unsampled());
      case GX_CC_TEXA: return fmt::format("vec3f({})", TexAlpha());
      case GX_CC_RASC:
        if (!RasterisedChannel()) return fmt::format("vec3f({})", SpecialChannel());
        return fmt::format("rast{}.{}", color_channel(stage_.channelId), SwapColor(RasSwap()));
      case GX_CC_RASA: return fmt::format("vec3f({})", RasAlpha());
      case GX_CC_ONE: return "vec3f(1.0)";
      // This turns back into byte 128 when the combiner multiplies by 255 and rounds.
      case GX_CC_HALF: return "vec3f(128.0 / 255.0)";
      case GX_CC_KONST: return fmt::format("ubuf.konst{}.rgb", index_);
      case GX_CC_ZERO: return "vec3f(0.0)";
      default: Log.fatal("invalid color arg {}", arg);
    }
  }

  std::string Alpha(u32 arg) const {
    switch (arg) {
      case GX_CA_APREV:
      case GX_CA_A0:
      case GX_CA_A1:
      case GX_CA_A2: return fmt::format("{}.a", RegisterName(arg));
      case GX_CA_TEXA: return TexAlpha();
      case GX_CA_RASA: return RasAlpha();
      case GX_CA_KONST: return fmt::format("ubuf.konst{}.a", index_);
      case GX_CA_ZERO: return "0.0";
      default: Log.fatal("invalid alpha arg {}", arg);
    }
  }

 private:
  const TevSwap& TexSwap() const { return config_.tevSwapTable[stage_.tevSwapTex & 3]; }
  const TevSwap& RasSwap() const { return config_.tevSwapTable[stage_.tevSwapRas & 3]; }

  // Chooses between `sampledN` and a constant. Naming the variable where none was declared would
  // keep the module from compiling.
  bool Sampled() const { return config_.numTexGens != 0 && stage_.texMapId < kTexMapCount; }
  // A stage without a texture sees white, and black when there are no coordinates at all.
  std::string_view Unsampled() const { return config_.numTexGens != 0 ? "1.0" : "0.0"; }
  std::string TexAlpha() const {
    return Sampled() ? fmt::format("sampled{}.{}", index_, SwapLetter(TexSwap().alpha))
                     : std::string(Unsampled());
  }

  bool RasterisedChannel() const {
    // GX_COLOR_NULL lies above the special codes, so without its own test it would pass for a
    // rasterised colour.
    return stage_.channelId != GX_COLOR_NULL &&
           (stage_.channelId < GX_COLOR_ZERO || stage_.channelId > GX_ALPHA_BUMPN);
  }
  std::string SpecialChannel() const {
    switch (stage_.channelId) {
      case GX_ALPHA_BUMP: return BumpAlpha();
      // Under mask 0xF8 the largest byte is 248, and this factor brings it to 1.0.
      case GX_ALPHA_BUMPN: return fmt::format("({} * (255.0 / 248.0))", BumpAlpha());
      default: return "0.0";
    }
  }
  std::string RasAlpha() const {
    if (!RasterisedChannel()) return SpecialChannel();
    return fmt::format("rast{}.{}", color_channel(stage_.channelId), SwapLetter(RasSwap().alpha));
  }

  // The bits of an indirect texel that its format leaves over.
  std::string BumpAlpha() const {
    if (!HasIndirectStage(config_, stage_.indTexStage) || stage_.indTexAlphaSel == GX_ITBA_OFF)
      return "0.0";
    // The selector is 1 to 3 past this check, and one less than it indexes the letters `xyz`
    // below.
    if (stage_.indTexAlphaSel > GX_ITBA_U)
      Log.fatal("invalid indTexAlphaSel {} for stage {}", stage_.indTexAlphaSel, index_);
    if (stage_.indTexFormat > GX_ITF_3)
      Log.fatal("invalid indirect format {} for stage {}", stage_.indTexFormat, index_);
    // Indexed by format. The mask leaves the upper bits in place: byte 0xB7 under 0xE0 becomes
    // 0xA0, so the result is 160 / 255.
    constexpr u32 kMasks[] = {0xF8, 0xE0, 0xF0, 0xF8};
    return fmt::format("(f32(u32(t_IndTexCoord{}.{}) & 0x{:X}u) / 255.0)", stage_.indTexStage,
                       "xyz"[stage_.indTexAlphaSel - 1], kMasks[stage_.indTexFormat]);
  }

  const ShaderConfig& config_;
  const TevStage& stage_;
  u32 index_;
};

// These are WGSL expressions, not values. The first three pass through ByteOf, while `d` keeps the
// full signed range of a register.
struct Operands {
  std::string a, b, c, d;
};

// The expression gives `c` + `d` where the test holds and `d` alone elsewhere; `select` takes its
// false value first. Bias and scale play no part here.
std::string Comparison(u32 op, const Operands& in, std::string_view zero) {
  const auto packed = [&](const std::string& value) {
    switch (op) {
      case GX_TEV_COMP_R8_GT:
      case GX_TEV_COMP_R8_EQ: return fmt::format("round({}.r * 255.0)", value);
      case GX_TEV_COMP_GR16_GT:
      case GX_TEV_COMP_GR16_EQ:
        // Green is the high byte: red 1 and green 2 pack to 513. The three-byte form below peaks
        // at 16777215, which an f32 still holds exactly, so neighbouring values stay distinct.
        return fmt::format("dot(round({}.rg * 255.0), vec2f(1.0, 256.0))", value);
      case GX_TEV_COMP_BGR24_GT:
      case GX_TEV_COMP_BGR24_EQ:
        return fmt::format("dot(round({}.rgb * 255.0), vec3f(1.0, 256.0, 65536.0))", value);
      // A colour stays a vector here, so each channel is tested on its own; an alpha is a single
      // number.
      default: return fmt::format("round({} * 255.0)", value);
    }
  };
  // Every second operation tests for equality.
  return fmt::format("select({}, {}, {} {} {}) + {}", zero, in.c, packed(in.a),
                     (op & 1) != 0 ? "==" : ">", packed(in.b), in.d);
}

std::string tev_op(const TevOp& op, const Operands& in, std::string_view zero,
                   std::string_view type) {
  if (op.op >= GX_TEV_COMP_R8_GT && op.op <= GX_TEV_COMP_RGB8_EQ)
    return Comparison(op.op, in, zero);
  if (op.op > GX_TEV_SUB) Log.fatal("unimplemented tev op {}", op.op);
  // This check also bounds the index into kBias.
  if (op.bias > GX_TB_SUBHALF) Log.fatal("invalid tev bias {}", op.bias);
  if (op.scale > GX_CS_DIVIDE_2) Log.fatal("invalid tev scale {}", op.scale);
  constexpr int kBias[] = {0, 128, -128};
  // `type` completes the name of the library function. With a = 0, b = 200, c = 255, no bias and
  // scale 0, that function adds 1 to c, as it does from 128 up, and gets (200 * 256 + 128) >> 8 =
  // 200, so a full c yields exactly b.
  return fmt::format("tev_regular_{}({}, {}, {}, {}, {}, {}u, {})", type, in.a, in.b, in.c, in.d,
                     kBias[op.bias], op.scale, op.op == GX_TEV_SUB);
}

// A clamped result fits a byte, any other has eleven bits with sign.
std::string Clamped(const TevOp& op, const std::string& value, std::string_view type) {
  // A sum of 300 / 255 is stored as 1.0 with the clamp and unchanged without it.
  const std::string_view low = op.clamp ? "0.0" : "-1024.0 / 255.0";
  const std::string_view high = op.clamp ? "1.0" : "1023.0 / 255.0";
  return fmt::format("clamp({0}, {1}({2}), {1}({3}))", value, type, low, high);
}

// Registers hold more than a byte, and an operand takes its lowest eight bits. Colours, texels and
// constants are bytes already: regular operations round them, comparisons pass the last one on.
std::string ByteOf(const TevOp& op, bool isRegister, const std::string& value,
                   std::string_view type) {
  // A register holding 300 / 255 is read as byte 44, and one holding -1 / 255 as byte 255.
  if (!isRegister && op.op <= GX_TEV_SUB) return value;
  return fmt::format("tev_overflow_{}({})", type, value);
}

// From R8 to BGR24 the alpha operation compares the colour inputs.
bool ComparesColors(const TevOp& op) {
  return op.op >= GX_TEV_COMP_R8_GT && op.op <= GX_TEV_COMP_BGR24_EQ;
}

// Colour is assigned first and alpha second. The colour statement carries the old alpha through,
// so alpha inputs do not notice it; in the other order, a colour input such as GX_CC_A0 could see
// the alpha this stage has just written.
void EmitStage(const ShaderConfig& config, u32 index, std::string& text) {
  const TevStage& stage = config.tevStages[index];
  const StageInputs inputs(config, index);
  Append(text, "\n    // TEV stage {}", index);

  std::string a = inputs.Color(stage.colorA);
  std::string b = inputs.Color(stage.colorB);
  if (ComparesColors(stage.alphaOp)) {
    // Kept from before this stage's colour is stored, which may be in one of the inputs.
    Append(text, "\n    let tev_stage{0}_color_a = {1};\n    let tev_stage{0}_color_b = {2};",
           index, a, b);
    a = fmt::format("tev_stage{}_color_a", index);
    b = fmt::format("tev_stage{}_color_b", index);
  }
  const auto colorByte = [&](u32 arg, const std::string& value) {
    // The register codes, colour and alpha alike, come first in the list, so one comparison tells
    // them from the rest.
    return ByteOf(stage.colorOp, arg <= GX_CC_A2, value, "vec3f");
  };
  // `d` is not wrapped, so a negative or oversized register value enters the sum as it is.
  const Operands color{colorByte(stage.colorA, a), colorByte(stage.colorB, b),
                       colorByte(stage.colorC, inputs.Color(stage.colorC)),
                       inputs.Color(stage.colorD)};
  Append(text, "\n    {0} = vec4f({1}, {0}.a);", RegisterName(stage.colorOp.outReg),
         Clamped(stage.colorOp, tev_op(stage.colorOp, color, "vec3f(0.0)", "vec3f"), "vec3f"));

  const auto alphaByte = [&](u32 arg) {
    return ByteOf(stage.alphaOp, arg <= GX_CA_A2, inputs.Alpha(arg), "f32");
  };
  Operands alpha{alphaByte(stage.alphaA), alphaByte(stage.alphaB), alphaByte(stage.alphaC),
                 inputs.Alpha(stage.alphaD)};
  // `color.a` and `color.b` name the saved constants here, so the test sees the colours from
  // before the assignment above. `c` and `d` remain alpha inputs.
  if (ComparesColors(stage.alphaOp)) {
    alpha.a = color.a;
    alpha.b = color.b;
  }
  Append(text, "\n    {}.a = {};", RegisterName(stage.alphaOp.outReg),
         Clamped(stage.alphaOp, tev_op(stage.alphaOp, alpha, "0.0", "f32"), "f32"));
}

}  // namespace

// A register that is read starts from its uniform, even if some stage also writes it. One that is
// only written starts at zero, as any WGSL `var` without an initialiser does. `prev` gets a
// variable in either case because the result ends up there; another register that is neither read
// nor written gets none.
void EmitTevRegisters(const ShaderInfo& info, ShaderText& text) {
  const u64 read = info.tevRegsReadColor | info.tevRegsReadAlpha;
  const u64 written = info.tevRegsWrittenColor | info.tevRegsWrittenAlpha;
  for (u32 reg = 0; reg < 4; ++reg) {
    const std::string_view name = RegisterName(reg);
    if (read >> reg & 1) {
      Append(text.fragmentInputs, "\n    var {} = ubuf.{};", name, reg == 0 ? "tevprev" : name);
    } else if (reg == GX_TEVPREV || (written >> reg & 1)) {
      Append(text.fragmentInputs, "\n    var {}: vec4f;", name);
    }
  }
}

void EmitTevStages(const ShaderConfig& config, ShaderText& text) {
  const u32 count = TevStageCount(config);
  for (u32 i = 0; i < count; ++i) EmitStage(config, i, text.fragmentBody);
  if (count == 0) return;  // `prev` stays black

  // Colour and alpha of the last stage may land in different registers, so each is moved
  // separately. With colour in `tevreg0` and alpha in `prev`, only rgb is copied and `prev.a`
  // stays.
  const TevStage& last = config.tevStages[count - 1];
  if ((last.colorOp.outReg & 3) != GX_TEVPREV) {
    Append(text.fragmentBody, "\n    prev = vec4f({}.rgb, prev.a);",
           RegisterName(last.colorOp.outReg));
  }
  if ((last.alphaOp.outReg & 3) != GX_TEVPREV)
    Append(text.fragmentBody, "\n    prev.a = {}.a;", RegisterName(last.alphaOp.outReg));
}

}  // namespace ochre::gx
