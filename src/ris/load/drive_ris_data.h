// What one drive says about the configuration.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/ris/image/ris_metadata.h"

struct xrram_node;

struct drive_ris_data {
  // In the load null unless the copy counts; drives with equal copies share one buffer. A
  // record read later always has a buffer, but a usable copy only if ris_valid is set.
  ris_metadata* ris;
  xrram_node* xrram_index;   // of the buffer; null when it belongs to an earlier drive
  uint8_t hash[16];          // the identity of the drive that the copy was written for
  uint16_t bmic_index;       // the index the drive had when its copy was written
  uint8_t ris_valid;         // there is a sound copy
  uint8_t config_sig_match;  // its signature is ours: the one in local NVRAM, or the most frequent
  uint8_t ris_inactive_spare;  // the drive has an idle spare's copy
  uint8_t driveid_ris_valid;
  uint8_t driveid_hash_changed;
  uint8_t holds_elected_data;  // by rule 4 of history.h
  uint8_t is_unreadable;       // all reads of its copies have failed
  // By its copy, also by an idle spare's:
  uint16_t held_units;  // a bit for each of the units whose data it has
  uint32_t saves;
  uint32_t units[max_configured_units];  // digests of their identifiers
};
static_assert(sizeof(drive_ris_data) == 104);
FIELD_TABLE(drive_ris_data, FIELD(ris), FIELD(xrram_index), FIELD(hash).as_block(),
            FIELD(bmic_index), FIELD(ris_valid), FIELD(config_sig_match), FIELD(ris_inactive_spare),
            FIELD(driveid_ris_valid), FIELD(driveid_hash_changed), FIELD(holds_elected_data));
