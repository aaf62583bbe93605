// An AHCI host bus adapter's registers and what it reads and writes in memory, under the names of
// the AHCI standard.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"
#include "src/pal/ahci/ata.h"

namespace hba {

constexpr uint32_t bit(uint32_t number) { return uint32_t{1} << number; }
constexpr uint32_t all_bits = ~uint32_t{0};

enum global_register : uint32_t { CAP = 0x00, GHC = 0x04, IS = 0x08, PI = 0x0C };

constexpr uint32_t port_registers(uint32_t port) { return 0x100 + port * 0x80; }
enum port_register : uint32_t {
  PxCLB = 0x00,
  PxCLBU = 0x04,
  PxFB = 0x08,
  PxFBU = 0x0C,
  PxIS = 0x10,
  PxIE = 0x14,
  PxCMD = 0x18,
  PxTFD = 0x20,
  PxSIG = 0x24,
  PxSSTS = 0x28,
  PxSCTL = 0x2C,
  PxSERR = 0x30,
  PxSACT = 0x34,
  PxCI = 0x38,
};

// CAP and GHC
constexpr uint32_t NP = 0x1F, SALP = bit(26), SSS = bit(27), SNCQ = bit(30), S64A = bit(31);
constexpr uint32_t command_slots(uint32_t cap) { return (cap >> 8 & 0x1F) + 1; }
constexpr uint32_t IE = bit(1), AE = bit(31);

// PxCMD
constexpr uint32_t ST = bit(0), SUD = bit(1), FRE = bit(4), FR = bit(14), CR = bit(15),
                   HPCP = bit(18), ESP = bit(21), ALPE = bit(26);

// PxIS and PxIE
constexpr uint32_t DHRS = bit(0), PSS = bit(1), DSS = bit(2), SDBS = bit(3), UFS = bit(4),
                   DPS = bit(5), PCS = bit(6), DMPS = bit(7), PRCS = bit(22), OFS = bit(24),
                   INFS = bit(26), IFS = bit(27), HBDS = bit(28), HBFS = bit(29), TFES = bit(30),
                   CPDS = bit(31);
constexpr uint32_t completion_interrupts = DHRS | PSS | DSS | SDBS | UFS;
constexpr uint32_t fatal_interrupts = IFS | HBDS | HBFS | TFES;
constexpr uint32_t plug_interrupts = CPDS | PRCS | DMPS | PCS | DPS;
constexpr uint32_t enabled_interrupts =
    DHRS | PSS | DSS | SDBS | PCS | PRCS | OFS | INFS | fatal_interrupts;
static_assert(enabled_interrupts == 0x7D40004F);

// PxSCTL
constexpr uint32_t DET = 0xF, DET_reset = 1, IPM = 0xF00, IPM_always_active = 0x300;

// PxSERR. PRCS and PCS only mirror these two, and end when they are cleared.
constexpr uint32_t DIAG_N = bit(16), DIAG_X = bit(26);

// PxSSTS
struct link_status {
  uint32_t value;

  bool detected() const { return value & 1; }
  bool up() const { return (value & DET) == 3; }
  uint32_t generation() const { return value >> 4 & 0xF; }
};

constexpr uint32_t slot_count = 32;
constexpr uint32_t first_slots(uint32_t count) {
  return count < slot_count ? bit(count) - 1 : all_bits;
}

enum header_flag : uint16_t { header_packet = 0x20, header_write = 0x40 };

struct command_header {
  le16 flags;  // the length of the FIS in double words, and header_flag
  le16 prd_count;
  le32 bytes_moved;
  le64 table;
  uint8_t reserved[16];
};
static_assert(sizeof(command_header) == 32);

struct alignas(1024) command_list {
  command_header header[slot_count];
};

struct prd {
  static constexpr uint32_t longest = 4 << 20;

  le64 address;
  le32 reserved;
  le32 last_byte;
};
static_assert(sizeof(prd) == 16);

// Enough for 2 MiB in pieces of 8 KiB. A read or write with more becomes several commands.
constexpr uint32_t prd_limit = 256;

struct alignas(128) command_table {
  ata::command_fis fis;
  uint8_t reserved_14[0x2C];
  uint8_t packet[16];
  uint8_t reserved_50[0x30];
  prd prdt[prd_limit];
};
static_assert(offsetof(command_table, packet) == 0x40 && offsetof(command_table, prdt) == 0x80);

// What the driver reads for itself, or stages, takes one PRD, and lands in the place of later ones.
constexpr uint32_t own_data_offset = 0x300;
constexpr uint32_t own_data_size = sizeof(command_table) - own_data_offset;

struct alignas(256) received_fises {
  uint8_t dma_setup[0x20];
  ata::answer_fis pio_setup;
  uint8_t reserved_34[0xC];
  ata::answer_fis answer;
};
static_assert(offsetof(received_fises, answer) == 0x40 && sizeof(received_fises) == 256);

}  // namespace hba
