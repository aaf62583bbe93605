#include <cstring>
#include <optional>

#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/cli/command_line.h"
#include "src/cli/logs/request_log_entries.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/lreq.h"
#include "src/tasks/io_path.h"

namespace {

// The number behind a prefix such as "block=" in the first argument.
std::optional<uint64_t> limit_in(uint32_t argc, char** argv, const char* prefix) {
  const size_t length = strlen(prefix);
  if (argc == 0 || strncmp(argv[0], prefix, length) != 0) return {};
  return cli_parse_number(argv[0] + length);
}

// False, with a line that says so, when there is no log. One that wraps must not overwrite what is
// being shown.
template <class Log>
bool prepare(Log& log, interlocked<uint8_t>& enabled, const char* kind) {
  const auto state = log.look();
  if (state.size == 0) {
    debug_printf(0, "   %s request logging is not enabled.\n", kind);
    return false;
  }
  if (state.wraps && enabled) {
    enabled = 0;
    debug_printf(0, "   Stopped logging (since WRAP enabled).\n");
  }
  return true;
}

void print_notes(std::optional<uint64_t> block, const char* kind) {
  if (block) {
    debug_printf(0, " Limiting log entries to those containing LBA 0x%llX\n", *block);
  } else {
    debug_printf(0, " Displaying entire log (no 'block=' parameter specified)\n");
  }
  debug_printf(0, " Notes on interpreting %s request log:\n", kind);
  debug_printf(0, "   Completion time stamp & latency measured in %u Hz.\n", timestamps_per_second);
  debug_printf(0, "   CompletionTime = SubmitTime + Latency.\n");
  debug_printf(0, "   Log entries are sorted by completion time, not submit time.\n");
}

template <class Entry>
bool is_wanted(const Entry& entry, std::optional<uint64_t> block) {
  return !block || (entry.block <= *block && *block - entry.block < entry.block_count);
}

// The throughput of requests in the order of their completion. The first only begins the time.
class throughput {
 public:
  void add(uint32_t completion_time, uint32_t blocks) {
    if (requests_++ == 0) {
      first_ = completion_time;
    } else {
      blocks_ += blocks;
    }
    last_ = completion_time;
  }
  void print(const char* which) const {
    constexpr uint32_t mib_per_second = 48;  // a block in a unit of OS_timestamp
    const uint32_t time = last_ - first_;
    if (time == 0) return;
    debug_printf(0, "Avg %5u MiB/sec and %5u IO/sec for %s\n", blocks_ * mib_per_second / time,
                 uint64_t{requests_ - 1} * timestamps_per_second / time, which);
  }

 private:
  uint32_t requests_ = 0;
  uint32_t first_ = 0;
  uint32_t last_ = 0;
  uint64_t blocks_ = 0;
};

void print_entry(uint32_t number, const lreq_log_entry& entry, bool watched) {
  constexpr uint32_t last_unit = 98, other_unit = 99;
  debug_printf(0, "%4u %10u %7u U%02u 0x%02X 0x%010llX 0x%04X 0x%04X %4u 0x%02X 0x%02X 0x%08X",
               number, entry.submit_time, entry.latency(),
               entry.unit > last_unit ? other_unit : entry.unit, entry.command, entry.block,
               entry.block_count, entry.host_count, entry.outstanding, entry.status,
               entry.code_path_debug, entry.request_type);
  if (watched) debug_printf(0, " 0x%08X", entry.watched);
  debug_printf(0, "\n");
}

void print_entry(uint32_t number, const preq_log_entry& entry) {
  debug_printf(0, "%4u %10u %7u D%03u 0x%02X 0x%09llX 0x%04X %4u %4u 0x%02X 0x%08X", number,
               entry.submit_time, entry.latency(), entry.drive, entry.opcode, entry.block,
               entry.block_count, entry.outstanding + 1, entry.queued, entry.driver_status,
               entry.request_type);
  if (entry.encryption_flags & 1) {
    debug_printf(0, " %03u 0x%010llX", entry.key_index, entry.tweak_block);
  }
  debug_printf(0, "\n");
}

}  // namespace

void cli_show_lreq(uint32_t argc, char** argv) {
  const std::optional<uint64_t> block = limit_in(argc, argv, "block=");
  if (!prepare(lreq_log, IoPathVars.lrequest_log_enabled, "Logical")) return;
  print_notes(block, "logical");
  debug_printf(0, "   QDep = active host command count (queue depth) when req completed.\n\n");
  const watched_word watch = lreq_log.look().options.watch;
  debug_printf(0,
               "Ref# SubmitTime Latency Vol Cmd  LBA          Count  HCount QDep Stat CPDb ReqType "
               "   %s\n",
               watch.name);
  debug_printf(0,
               "---- ---------- ------- --- ---- ------------ ------ ------ ---- ---- ---- "
               "----------%s\n",
               watch.address ? " ----------" : "");
  throughput host, flushes;
  lreq_log_entry entry;
  for (uint32_t i = 0; !cli_abort_output && lreq_log.read(i, entry); i++) {
    if (is_wanted(entry, block)) print_entry(i, entry, watch.address != nullptr);
    const uint32_t type = entry.request_type;
    const uint32_t blocks =
        type & (req_cache | req_coalesced) ? entry.host_count : entry.block_count;
    if (type & req_host && (entry.command == BMIC_READ || entry.command == BMIC_WRITE)) {
      host.add(entry.completion_time, blocks);
    }
    if ((type & (req_flush | req_foreground)) == req_flush) {
      flushes.add(entry.completion_time, blocks);
    }
  }
  host.print("HOST requests");
  flushes.print("cache FLUSH reqs");
  debug_printf(0, "\n");
}

void cli_show_preq(uint32_t argc, char** argv) {
  const std::optional<uint64_t> block = limit_in(argc, argv, "block=");
  if (!prepare(preq_log, IoPathVars.prequest_log_enabled, "Physical")) return;
  print_notes(block, "physical");
  debug_printf(0, "   QDep = # of outstanding q-tags (queue depth) when req completed.\n\n");
  debug_printf(0,
               "Ref# SubmitTime Latency Drv  Cmd  LBA         Count  QDep ElQD Stat ReqType    DEK "
               "Tweak_LBA\n");
  debug_printf(0,
               "---- ---------- ------- ---- ---- ----------- ------ ---- ---- ---- ---------- --- "
               "------------\n");
  throughput all;
  preq_log_entry entry;
  for (uint32_t i = 0; !cli_abort_output && preq_log.read(i, entry); i++) {
    if (is_wanted(entry, block)) print_entry(i, entry);
    if (entry.opcode == SCSI_READ_10 || entry.opcode == SCSI_WRITE_10 ||
        entry.opcode == SCSI_READ_16 || entry.opcode == SCSI_WRITE_16) {
      all.add(entry.completion_time, entry.block_count);
    }
  }
  all.print("above requests.");
  debug_printf(0, "\n");
}

void cli_show_dma(uint32_t argc, char** argv) {
  const std::optional<uint64_t> type = limit_in(argc, argv, "request=");
  if (type) {
    debug_printf(0, " Limiting log entries to those containing request type 0x%x\n", *type);
  }
  if (!prepare(dma_log, IoPathVars.dma_log_enabled, "DMA")) return;
  if (!type) debug_printf(0, " Displaying entire log (no 'request=' parameter specified)\n");
  debug_printf(0, " DMA request log:\n");
  debug_printf(
      0,
      "Ref# SubmitTime LRequest StatusPt Callback CallSub  Physical DFlg U Cmd Op SeqCnt  "
      "XferFlags   Size        Src/SGC-Ofs-SGL0      Dest1/SGC-Ofs-SGL0     Dest2/CDB_ptr  "
      "    Strip    DEK Tweak_LBA\n");
  debug_printf(0,
               "---- ---------- -------- -------- -------- -------- -------- ---- - --- -- ------  "
               "--------- ------ --------------------- ---------------------- ------------------ "
               "-------- --- ------------\n");
}
