// What the request, DMA and allocation logs do, now and from the next start on.
#pragma once

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/print/field_desc.h"

enum io_logging_flag : uint32_t {
  io_log_lreq = 0x1,
  io_log_lreq_wrap = 0x2,
  io_log_lreq_pres = 0x4,
  io_log_lreq_show = 0x8,
  io_log_preq = 0x10,
  io_log_preq_wrap = 0x20,
  io_log_preq_pres = 0x40,
  io_log_preq_show = 0x80,
  io_log_trace_mask = 0x100,
  io_log_trace_mask_pres = 0x200,
  io_log_trace_mask_default = 0x400,
  io_log_trace_mask_show = 0x800,
  io_log_dma = 0x1000,
  io_log_dma_wrap = 0x2000,
  io_log_dma_pres = 0x4000,
  io_log_dma_show = 0x8000,
  io_log_malloc = 0x10000,
  io_log_malloc_pres = 0x20000,
  io_log_malloc_show = 0x40000,
  io_log_stop = 0x80000,
  io_log_deallocate = 0x100000,  // has no name on the debug line
  io_log_unfreed_memory = 0x200000,
  io_log_shram_only = 0x400000,
  io_log_lpram_only = 0x800000,
  io_log_xrram_only = 0x1000000,
};

inline constexpr bit_name io_logging_flag_names[] = {
    {"lreq", io_log_lreq, "Enable logical request logging"},
    {"lreq_wrap", io_log_lreq_wrap, "Wrap logical request logging"},
    {"lreq_pres", io_log_lreq_pres, "Enable logical request logging on boot"},
    {"lreq_show", io_log_lreq_show, "Show logical request log"},
    {"preq", io_log_preq, "Enable physical request logging"},
    {"preq_wrap", io_log_preq_wrap, "Wrap physical request logging"},
    {"preq_pres", io_log_preq_pres, "Enable physical request logging on boot"},
    {"preq_show", io_log_preq_show, "Show physical request log"},
    {"trace_mask", io_log_trace_mask, "Set new trace mask (or trace mask is on)"},
    {"trace_mask_pres", io_log_trace_mask_pres, "Update trace mask on boot"},
    {"trace_mask_default", io_log_trace_mask_default,
     "Set trace mask to default (or trace mask is currently set to default)"},
    {"trace_mask_show", io_log_trace_mask_show, "Show trace mask log"},
    {"dma", io_log_dma, "Enable DMA logging"},
    {"dma_wrap", io_log_dma_wrap, "Wrap DMA logging"},
    {"dma_pres", io_log_dma_pres, "Enable DMA logging on boot"},
    {"dma_show", io_log_dma_show, "Show DMA log"},
    {"malloc", io_log_malloc, "Enable Malloc logging"},
    {"malloc_pres", io_log_malloc_pres, "Enable Malloc logging on boot"},
    {"malloc_show", io_log_malloc_show, "Show Malloc log"},
    {"stop", io_log_stop, "Stop all logging but trace log"},
    {"unfreed_memory", io_log_unfreed_memory, "Enable unfreed memory logging on boot"},
    {"log_shram_only", io_log_shram_only, "Only log shram"},
    {"log_lpram_only", io_log_lpram_only, "Only log lpram"},
    {"log_xrram_only", io_log_xrram_only, "Only log xrram"},
};
FIELD_TABLE(io_logging_params, FIELD(flags).bits(io_logging_flag_names), FIELD(lreq_num_entries),
            FIELD(preq_num_entries), FIELD(trace_mask), FIELD(dma_num_entries),
            FIELD(malloc_num_entries));
