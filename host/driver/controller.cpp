#include "host/driver/controller.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "host/kernel/kernel.h"
#include "host/kernel/memory.h"
#include "host/kernel/race_watch.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"

namespace host {

using namespace std::chrono_literals;

constexpr nanoseconds longest_command = 1h;
constexpr nanoseconds longest_command_after_lockup = 3s;

struct awaited_command {
  signal changed;
  std::atomic<bool> finished = false;
  reply answer;
};

// Whether a growing log contains the text. `searched` is where the next look begins: a line may
// come in pieces, so it stays a text's length before the end.
static bool appears(std::string_view text, const std::string& log, size_t& searched) {
  if (log.find(text, searched) != log.npos) return true;
  if (log.size() >= searched + text.size()) searched = log.size() - text.size() + 1;
  return false;
}

struct Controller::slot {
  enum class state : uint8_t { free, in_flight, completing } state = state::free;
  CommandList_struct* list = nullptr;
  uint32_t list_elements = 0;  // that `list` has room for
  uint8_t* error = nullptr;
  uint32_t error_length = 0;
  std::optional<buffer> data;
  reply answer;
  completion done;

  slot() : error(static_cast<uint8_t*>(hand_out_memory(64, 16))) {
    make_list(command_list_elements);
  }
  ~slot() {
    take_back_memory(list);
    take_back_memory(error);
  }
  slot(const slot&) = delete;
  slot& operator=(const slot&) = delete;

  void make_list(uint32_t elements) {
    if (list) take_back_memory(list);
    list_elements = elements;
    list = static_cast<CommandList_struct*>(hand_out_memory(
        offsetof(CommandList_struct, sg) + elements * sizeof(scatter_gather_element), 16));
  }
  void fill(const command& command, uint64_t tag);
  void read_error();
};

void Controller::slot::fill(const command& command, uint64_t tag) {
  std::vector<scatter_gather_element> elements;
  if (command.elements) {
    elements = *command.elements;
  } else if (command.data && command.data->size() > 0) {
    elements.push_back(
        {command.data->bus_address(), static_cast<uint32_t>(command.data->size()), 0});
  }
  if (elements.size() > list_elements) make_list(static_cast<uint32_t>(elements.size()));

  data = command.data;
  answer = {};
  error_length = command.error_length;
  std::memset(error, 0, 64);

  CommandList_struct& out = *list;
  std::memset(list, 0, offsetof(CommandList_struct, sg));
  out.sg_count = command.sg_count.value_or(static_cast<uint8_t>(elements.size()));
  out.sg_total = command.sg_total.value_or(static_cast<uint16_t>(elements.size()));
  out.tag = tag;
  std::copy(command.lun.begin(), command.lun.end(), out.lun);
  out.cdb_length = static_cast<uint8_t>(std::min<size_t>(command.cdb.size(), 16));
  std::copy_n(command.cdb.begin(), out.cdb_length, out.cdb);
  out.type = command.type;
  out.timeout = command.timeout;
  out.error_address = bus_address(error);
  out.error_length = command.error_length;
  if (!elements.empty()) {
    std::memcpy(reinterpret_cast<uint8_t*>(list) + offsetof(CommandList_struct, sg),
                elements.data(), elements.size() * sizeof(scatter_gather_element));
  }
}

void Controller::slot::read_error() {
  error_information found;
  std::memcpy(&found, error, sizeof found);
  answer.error_written = true;
  answer.command_status = found.command_status;
  answer.scsi_status = found.scsi_status;
  answer.residual = found.residual;
  std::memcpy(answer.info.data(), error + 8, 8);
  const size_t length = std::min<size_t>(found.sense_length, sizeof found.sense);
  answer.sense.assign(found.sense, found.sense + length);
}

Controller* Controller::current_ = nullptr;

Controller::Controller(Server& server) : server_(server) {
  current_ = this;
  if (!server.log_file().empty()) log_file_.open(server.log_file(), std::ios::app);
  for (uint32_t i = slot_count; i-- > 0;) free_slots_.push_back(i);
  slots_.resize(slot_count);
  if (!server_.kernel().powered()) server_.kernel().power_on();
  // The firmware brings up the drives that are there now.
  for (const auto& ahci : server.ahci()) ahci->reset();
  server_.kernel().on_print = [this](std::string_view text) { print(text); };
  server_.kernel().find_command_buffer = [this](uint64_t tag, uint32_t kind) {
    return find_command_buffer(tag, kind);
  };
  server_.logic().on_interrupt = [this] {
    call([this](const ts_interface& entries) {
      (server_.line_interrupts() ? entries.hal_line_interrupt : entries.hal_msix_interrupt)(
          nullptr, 0, 0, 0);
    });
  };
  for (const auto& ahci : server_.ahci()) {
    ahci_contexts_.push_back(adapter_context(*ahci));
    ahci->on_interrupt = [this] {
      bool wanted = false;
      call([&](const ts_interface& entries) { wanted = entries.PAL_API_Interrupt(0, 0, 0, 0); });
      return wanted;
    };
  }
  fill_tables();
}

Controller::~Controller() {
  if (state_ != state::dead) cut_power();
  while (starting_) sleep_for(1ms);
  server_.logic().on_interrupt = nullptr;
  for (const auto& ahci : server_.ahci()) ahci->on_interrupt = nullptr;
  server_.kernel().on_print = nullptr;
  server_.kernel().find_command_buffer = nullptr;
  current_ = nullptr;
}

void Controller::fill_tables() {
  call([this](const ts_interface& entries) {
    entries.fill_os_service_table(
        [](void* table, uint64_t a, uint64_t, uint64_t) -> uint64_t {
          reinterpret_cast<Server*>(a)->kernel().fill(*static_cast<os_services*>(table));
          return 0;
        },
        reinterpret_cast<uintptr_t>(&server_), 0, 0);
    entries.fill_host_service_table(
        [](void* table, uint64_t, uint64_t, uint64_t) -> uint64_t {
          host_services& services = *static_cast<host_services*>(table);
          services = {};
          services.HOST_register_pal_root = [](PAL_ROOT* root, uint32_t) -> uint32_t {
            current_->hand_over_controllers(root);
            return 0;
          };
          services.HOST_get_adapter_table = [](host_adapter_table* out) -> uint32_t {
            enter_waiting_service("asks for the adapter table");
            *out = current_->server_.adapter_table();
            return 0;
          };
          services.HOST_complete_command = [](void*, uint32_t tag) { current_->complete(tag); };
          services.HOST_platform_info_ready = []() -> uint32_t { return 1; };
          services.HOST_platform_info_prepare = [] {};
          services.HOST_map_orom_region = [](uint64_t) -> uint32_t { return 0; };
          services.HOST_get_platform_record = [](uint32_t type, void* buffer,
                                                 uint32_t* length) -> uint32_t {
            enter_waiting_service("asks for a platform record");
            return platform_record(type, buffer, length);
          };
          services.HOST_new_adapter_count = []() -> uint32_t { return 0; };
          services.HOST_trigger_rescan = [] { enter_waiting_service("asks for a rescan"); };
          return 0;
        },
        0, 0, 0);
  });
}

// On the stack's own thread. Drives of a controller that came later would never be found.
void Controller::hand_over_controllers(PAL_ROOT* root) {
  const ts_interface& entries = library_.entries();
  for (host_adapter_context& context : ahci_contexts_) {
    PAL_ROOT* const adapter = entries.VmDriver_AddDevice(root);
    const uint32_t board_id = static_cast<ahci_controller*>(context.host)->options().board_id;
    if (adapter) entries.VmDriver_CallInitRoutine(adapter, &context, board_id);
  }
}

bool Controller::call(const std::function<void(const ts_interface&)>& code) {
  return server_.kernel().call_stack([&] { code(library_.entries()); });
}

bool Controller::start(nanoseconds limit) {
  state_ = state::started;
  if (server_.processor()) server_.processor()->lay_out();
  // On a thread of its own: a stack that locks up in there never returns.
  starting_ = true;
  server_.kernel().spawn("start", [this] {
    call([](const ts_interface& entries) { entries.ts_start(); });
    starting_ = false;
  });
  for (const nanoseconds end = now() + limit; starting_ || !ready(); sleep_for(10ms)) {
    if (now() > end || waits_are_over() || !server_.kernel().powered()) return false;
  }
  return true;
}

bool Controller::ready() {
  bool answer = false;
  call([&](const ts_interface& entries) { answer = entries.ts_is_started(); });
  return answer;
}

bool Controller::stop() {
  constexpr uint8_t stop_stack = 9;  // the server stays on
  const auto tasks_are_gone = [this] { return server_.kernel().threads().empty(); };
  const bool flushed =
      tasks_are_gone() || write_management(BMIC_FLUSH_CACHE, {0, stop_stack, 0, 0}).good();
  for (const nanoseconds end = now() + 5min; !tasks_are_gone(); sleep_for(10ms)) {
    if (now() > end || locked_up_ || waits_are_over()) cut_power();
    if (!server_.kernel().powered()) return false;
  }
  if (!server_.kernel().powered()) return false;
  for (const auto& ahci : server_.ahci()) ahci->reset();
  races::observe(&races::the_host);
  call([](const ts_interface& entries) { entries.free_os_resources(0, 0, 0, 0); });
  reinterpret_cast<uint32_t (*)()>(library_.symbol("DllUnload"))();
  state_ = state::stopped;
  return flushed;
}

bool Controller::running() const { return state_ == state::started && server_.kernel().powered(); }

void Controller::cut_power() {
  server_.kernel().cut_power();
  state_ = state::dead;
  fail_open_commands();
}

void Controller::fail_open_commands() {
  for (uint32_t i = 0; i < slot_count; i++) {
    slot* const open = slots_[i].get();
    if (!open || open->state == slot::state::free) continue;
    open->answer = {};
    open->answer.lost = true;
    if (open->state == slot::state::in_flight) open->done(open->answer);
    open->state = slot::state::free;
    free_slots_.push_back(i);
  }
}

uint32_t Controller::take_slot() {
  uint32_t index = slot_count;
  wait_until(slot_freed_, [&] {
    const std::lock_guard guard(slots_guard_);
    if (free_slots_.empty()) return false;
    index = free_slots_.back();
    free_slots_.pop_back();
    return true;
  });
  if (!slots_[index]) slots_[index] = std::make_unique<slot>();
  return index;
}

void Controller::submit(const command& command, completion done) {
  const uint32_t index = take_slot();
  slot& slot = *slots_[index];
  slot.fill(command, static_cast<uint64_t>(index + 1) << 2);
  slot.done = std::move(done);
  {
    const std::lock_guard guard(slots_guard_);
    slot.state = slot::state::in_flight;
  }
  races::observe(&slot);
  // The command may complete before the call returns.
  call([&](const ts_interface& entries) { entries.SubmitCissRequest(slot.list, 0, 0, 0); });
}

void Controller::complete(uint32_t tag) {
  if (the_scheduler().current().spin_locks > 0)
    complain_of_thread("completes a command while it holds a spin lock");
  const uint32_t index = (tag >> 2) - 1;
  slot* slot = nullptr;
  {
    const std::lock_guard guard(slots_guard_);
    if (index < slot_count && slots_[index] && slots_[index]->state == slot::state::in_flight) {
      slot = slots_[index].get();
      slot->state = slot::state::completing;
    } else {
      complaints_ += "completed a command that isn't in flight: tag " + std::to_string(tag) + "\n";
      return;
    }
  }
  races::publish(slot);
  races::publish(&races::the_host);
  if (tag & tag_error_written) slot->read_error();
  const reply answer = slot->answer;
  const completion done = std::move(slot->done);
  {
    const std::lock_guard guard(slots_guard_);
    slot->state = slot::state::free;
    free_slots_.push_back(index);
  }
  slot_freed_.notify_all();
  // Last: whoever waits for the command finds it gone.
  done(answer);
}

void* Controller::find_command_buffer(uint64_t tag, uint32_t kind) {
  const uint64_t index = (tag >> 2) - 1;
  const std::lock_guard guard(slots_guard_);
  if (index >= slot_count || !slots_[index] || slots_[index]->state == slot::state::free) {
    return nullptr;
  }
  slot& slot = *slots_[index];
  if (kind == command_error_buffer) return slot.error_length ? slot.error : nullptr;
  return slot.data ? slot.data->data() : nullptr;
}

pending_reply Controller::begin(const command& command) {
  // The completing thread may still be in notify_all() when the waiting one goes on.
  const auto pending = std::make_shared<awaited_command>();
  submit(command, [pending](const reply& answer) {
    pending->answer = answer;
    pending->finished = true;
    pending->changed.notify_all();
  });
  return pending;
}

reply Controller::await(const pending_reply& pending) {
  const nanoseconds begin = now();
  const auto finished = [&] { return pending->finished.load(); };
  while (!wait_until(pending->changed, finished, 250ms)) {
    if (!server_.kernel().powered()) cut_power();
    if (waits_are_over() ||
        now() - begin > (locked_up_ ? longest_command_after_lockup : longest_command)) {
      return {.lost = true};
    }
  }
  races::observe(&races::the_host);
  return pending->answer;
}

reply Controller::read_management(uint8_t code, buffer& data, std::vector<uint8_t> cdb_2_to_5) {
  cdb_2_to_5.resize(4);
  const size_t length = data.size();
  return run(
      {.cdb = {SCSI_BMIC_DATA_IN, 0, cdb_2_to_5[0], cdb_2_to_5[1], cdb_2_to_5[2], cdb_2_to_5[3],
               code, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length), 0},
       .data = data});
}

reply Controller::write_management(uint8_t code, const std::vector<uint8_t>& data) {
  return run({.cdb = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, 0, code,
                      static_cast<uint8_t>(data.size() >> 8), static_cast<uint8_t>(data.size()), 0},
              .data = buffer(data)});
}

std::string Controller::cli(std::string_view line, nanoseconds limit) {
  constexpr size_t chunk_size = 255;
  const bool was_innocent = server_.kernel().complaints().empty();
  size_t begin;
  {
    const std::lock_guard guard(log_guard_);
    begin = log_.size();
  }
  // The line after ours is unknown to the stack: its complaint tells that ours is done.
  const std::string end_mark = "end_of_line_" + std::to_string(++cli_lines_);
  const std::string input = std::string(line) + "\n" + end_mark + "\n";
  const nanoseconds deadline = now() + limit;
  for (size_t at = 0; at < input.size();) {
    const std::string part = input.substr(at, chunk_size);
    std::vector<uint8_t> chunk(part.begin(), part.end());
    chunk.resize(chunk_size + 1);
    if (write_management(BMIC_CLI_PASS_THRU, chunk).good()) {
      at += part.size();
    } else if (now() > deadline || waits_are_over() || !server_.kernel().powered()) {
      return "";
    } else {
      sleep_for(10ms);  // the stack hasn't read the part before
    }
  }
  const std::string complaint = "Unknown CLI command, " + end_mark;
  size_t searched = begin;
  const auto done = [&] {
    const std::lock_guard guard(log_guard_);
    return appears(complaint, log_, searched);
  };
  while (!wait_until(printed_, done, 250ms) && now() < deadline && !waits_are_over()) {
  }
  // `test hang` is there to keep a processor for too long: the complaint about it is expected.
  if (line.starts_with("test hang") && was_innocent) server_.kernel().forget_complaints();

  // Leave out the echoes of both lines.
  const std::lock_guard guard(log_guard_);
  std::string text = log_.substr(begin);
  if (const size_t end = text.find(complaint); end != text.npos)
    text.erase(text.rfind('\n', end) + 1);
  // The end mark may have been read, and echoed, while the line still ran.
  if (const size_t echo = text.find(end_mark); echo != text.npos) {
    const size_t line_start = text.rfind('\n', echo) + 1;
    const size_t from = text[line_start] == '[' && text[echo - 2] == ']' ? line_start : echo;
    text.erase(from, echo + end_mark.size() + 1 - from);
  }
  if (const size_t echo = text.find(line); echo != std::string::npos) {
    text.erase(0, text.find('\n', echo) + 1);
  }
  return text;
}

void Controller::print(std::string_view text) {
  if (text.find("Waiting for CLI input") != text.npos) locked_up_ = true;
  {
    const std::lock_guard guard(log_guard_);
    log_ += text;
    if (log_file_.is_open()) log_file_ << text << std::flush;
  }
  printed_.notify_all();
}

std::string Controller::log() const {
  const std::lock_guard guard(log_guard_);
  return log_;
}

std::string Controller::new_log() {
  const std::lock_guard guard(log_guard_);
  const std::string text = log_.substr(log_read_);
  log_read_ = log_.size();
  return text;
}

bool Controller::wait_for_log(std::string_view text, nanoseconds limit) {
  size_t searched = 0;
  return wait_until(
      printed_,
      [&] {
        const std::lock_guard guard(log_guard_);
        return appears(text, log_, searched);
      },
      limit);
}

uint32_t Controller::commands_in_flight() const {
  const std::lock_guard guard(slots_guard_);
  return slot_count - static_cast<uint32_t>(free_slots_.size());
}

std::string Controller::complaints() const {
  std::string all = server_.kernel().complaints();
  for (const auto& ahci : server_.ahci()) all += ahci->complaints();
  const std::lock_guard guard(slots_guard_);
  return all + complaints_;
}

}  // namespace host
