// The switch itself. See platform/context_switch.h.
//
// A suspended stack holds, from its stack pointer up:
//   0x00 MXCSR   0x04 x87 control word   0x08 r12   0x10 r13   0x18 r14   0x20 r15
//   0x28 rbx     0x30 rbp                0x38 the address to continue at

  .text
  .globl platform_switch_stack
  .type platform_switch_stack, @function
  .align 32
platform_switch_stack:  // rdi = where to store the suspended stack, rsi = the stack to resume
  .cfi_startproc
  leaq -0x38(%rsp), %rsp
  .cfi_adjust_cfa_offset 0x38
  stmxcsr 0x00(%rsp)
  fnstcw 0x04(%rsp)
  movq %r12, 0x08(%rsp)
  movq %r13, 0x10(%rsp)
  movq %r14, 0x18(%rsp)
  movq %r15, 0x20(%rsp)
  movq %rbx, 0x28(%rsp)
  movq %rbp, 0x30(%rsp)
  movq %rsp, (%rdi)

  // The x87 mode nearly always agrees, and a comparison is cheaper than loading it. For MXCSR the
  // comparison is what costs (7.2 ns for a switch instead of 5.2 ns).
  ldmxcsr 0x00(%rsi)
  movzwl 0x04(%rsp), %edx
  cmpw 0x04(%rsi), %dx
  jne .Lload_x87
.Lx87_agrees:

  movq 0x38(%rsi), %rcx
  movq 0x08(%rsi), %r12
  movq 0x10(%rsi), %r13
  movq 0x18(%rsi), %r14
  movq 0x20(%rsi), %r15
  movq 0x28(%rsi), %rbx
  movq 0x30(%rsi), %rbp
  leaq 0x40(%rsi), %rsp
  .cfi_adjust_cfa_offset -0x40
  .cfi_register %rip, %rcx
  // Not a return: the processor would predict the caller of this stack and be wrong each time.
  jmpq *%rcx

  .cfi_adjust_cfa_offset 0x40
  .cfi_offset %rip, -8
.Lload_x87:
  fldcw 0x04(%rsi)
  jmp .Lx87_agrees
  .cfi_endproc
  .size platform_switch_stack, . - platform_switch_stack

  // The bottom frame of a prepared stack: r12 = entry, r13 = its argument.
  .globl platform_stack_bottom
  .hidden platform_stack_bottom
  .type platform_stack_bottom, @function
  .align 16
platform_stack_bottom:
  .cfi_startproc
  .cfi_undefined %rip  // nobody called this: exceptions and stack traces end here
  movq %r13, %rdi
  callq *%r12
  ud2
  .cfi_endproc
  .size platform_stack_bottom, . - platform_stack_bottom

  .section .note.GNU-stack, "", @progbits
