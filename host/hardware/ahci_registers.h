// What an AHCI controller and its driver share, under the names of the published AHCI and Serial
// ATA standards: registers, the command structures in memory, and the received FISes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host::ahci {

constexpr uint32_t CAP = 0x00, GHC = 0x04, IS = 0x08, PI = 0x0C, VS = 0x10;

// A port's registers start here.
constexpr uint32_t port_registers(uint32_t port) { return 0x100 + port * 0x80; }
constexpr uint32_t PxCLB = 0x00, PxCLBU = 0x04, PxFB = 0x08, PxFBU = 0x0C, PxIS = 0x10, PxIE = 0x14,
                   PxCMD = 0x18, PxTFD = 0x20, PxSIG = 0x24, PxSSTS = 0x28, PxSCTL = 0x2C,
                   PxSERR = 0x30, PxSACT = 0x34, PxCI = 0x38;

constexpr uint32_t bit(unsigned number) { return uint32_t{1} << number; }

constexpr uint32_t CAP_SSS = bit(27), CAP_SNCQ = bit(30), CAP_S64A = bit(31), GHC_IE = bit(1),
                   GHC_AE = bit(31);

constexpr uint32_t PxCMD_ST = bit(0), PxCMD_SUD = bit(1), PxCMD_FRE = bit(4), PxCMD_FR = bit(14),
                   PxCMD_CR = bit(15), PxCMD_HPCP = bit(18), PxCMD_ALPE = bit(26);
constexpr uint32_t PxCMD_CCS(uint32_t command) { return command >> 8 & 0x1F; }

constexpr uint32_t PxIS_DHRS = bit(0), PxIS_PSS = bit(1), PxIS_SDBS = bit(3), PxIS_UFS = bit(4),
                   PxIS_PCS = bit(6), PxIS_PRCS = bit(22), PxIS_OFS = bit(24), PxIS_INFS = bit(26),
                   PxIS_IFS = bit(27), PxIS_HBDS = bit(28), PxIS_HBFS = bit(29),
                   PxIS_TFES = bit(30);

constexpr uint32_t PxSERR_N = bit(16), PxSERR_F = bit(25), PxSERR_X = bit(26);

struct command_header {
  uint16_t flags;  // length of the FIS in double words, header_packet, header_write
  uint16_t descriptors;
  uint32_t bytes_moved;
  uint64_t table;
  uint32_t reserved[4];
};
static_assert(sizeof(command_header) == 32);
enum : uint16_t { header_length = 0x1F, header_packet = 0x20, header_write = 0x40 };

struct register_fis {  // host to device
  uint8_t type = 0x27;
  uint8_t flags = 0x80;  // a command
  uint8_t command = 0;
  uint8_t features = 0;
  uint8_t lba_low[3] = {};
  uint8_t device = 0;
  uint8_t lba_high[3] = {};
  uint8_t features_high = 0;
  uint8_t count = 0;
  uint8_t count_high = 0;
  uint8_t reserved[6] = {};
};
static_assert(sizeof(register_fis) == 20);

struct descriptor {
  uint64_t address;
  uint32_t reserved;
  uint32_t last_byte;  // bits 21 to 0: length - 1
};
static_assert(sizeof(descriptor) == 16);

struct command_table {
  register_fis fis;
  uint8_t reserved_14[0x2C];
  uint8_t packet[16];
  uint8_t reserved_50[0x30];
  // Descriptors follow.
};
static_assert(offsetof(command_table, packet) == 0x40 && sizeof(command_table) == 0x80);

struct answer_fis {  // device to host, and PIO set-up
  uint8_t type;      // 34h, 5Fh
  uint8_t flags;
  uint8_t status;
  uint8_t error;
  uint8_t lba_low[3];
  uint8_t device;
  uint8_t lba_high[3];
  uint8_t reserved_11;
  uint8_t count;
  uint8_t count_high;
  uint8_t reserved_14;
  uint8_t end_status;  // only in PIO set-up, like the length
  uint16_t length;
  uint16_t reserved_18;
};
static_assert(sizeof(answer_fis) == 20);

struct device_bits_fis {
  uint8_t type;  // A1h
  uint8_t flags;
  uint8_t status;
  uint8_t error;
  uint32_t finished;
};

struct received_fises {
  uint8_t dma_setup[0x20];
  answer_fis pio_setup;
  uint8_t reserved_34[0xC];
  answer_fis answer;
  uint8_t reserved_54[4];
  device_bits_fis device_bits;
  uint8_t reserved_60[0xA0];
};
static_assert(offsetof(received_fises, pio_setup) == 0x20);
static_assert(offsetof(received_fises, answer) == 0x40);
static_assert(offsetof(received_fises, device_bits) == 0x58);
static_assert(sizeof(received_fises) == 0x100);

}  // namespace host::ahci
