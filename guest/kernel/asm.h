/* Register names and the few macros of the kernel's assembly. */
#ifndef KERNEL_ASM_H
#define KERNEL_ASM_H

#define zero $0
#define at $1
#define v0 $2
#define v1 $3
#define a0 $4
#define a1 $5
#define a2 $6
#define a3 $7
#define t0 $8
#define t1 $9
#define t2 $10
#define t3 $11
#define t4 $12
#define t5 $13
#define t6 $14
#define t7 $15
#define s0 $16
#define s1 $17
#define s2 $18
#define s3 $19
#define s4 $20
#define s5 $21
#define s6 $22
#define s7 $23
#define t8 $24
#define t9 $25
#define k0 $26
#define k1 $27
#define gp $28
#define sp $29
#define fp $30
#define ra $31

#define COP0_SR $12
#define COP0_CAUSE $13
#define COP0_EPC $14

#define FUNCTION(name)                                                                                                         \
    .globl name;                                                                                                               \
    .type name, @function;                                                                                                     \
    .ent name;                                                                                                                 \
    name:
#define END(name)                                                                                                              \
    .end name;                                                                                                                 \
    .size name, .- name

/* Byte offsets into a thread block's register area, which starts 8 bytes into the block. */
#define REG(n) ((n)*4)
#define THREAD_EPC 0x80
#define THREAD_HI 0x84
#define THREAD_LO 0x88
#define THREAD_SR 0x8C
#define THREAD_CAUSE 0x90

#define PROCESS_POINTER 0x108

#endif
