#include "src/cli/command_line.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cache/cli_cache.h"
#include "src/cli/command_table.h"
#include "src/cli/core_commands.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/queue_display.h"
#include "src/cli/statistics_line.h"
#include "src/core/scatter_gather.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint8_t> cli_abort_output;
std::atomic<bool> cli_command_running;
bool cli_heartbeat_line;

namespace {

constexpr uint32_t line_size = 256;
constexpr uint32_t history_lines = 20;
constexpr uint32_t most_tokens = 32;

constexpr uint32_t slow_start = 15 * timestamps_per_second;

// Input comes in on another thread, after a lock-up without any lock.
enum input_state : uint8_t { input_none, input_arriving, input_pending };
std::atomic<input_state> cli_input_pending;
char cli_input_buffer[line_size];
const char* next_input;

// Guarded by the stack lock, as all that follows.
char cli_history[history_lines][line_size];
uint32_t cli_history_index;   // the line being edited
uint32_t cli_history_browse;  // the line shown last by a cursor key
uint32_t cli_line_length;
char* current_line;
bool cli_escape_state;
uint32_t cli_last_eol;  // the other half of a line end, to be swallowed if it comes next

bool cli_line_ready;  // current_line waits to be run; no input is read meanwhile
uint32_t cli_line_time;
bool cli_line_warned;
bool cli_line_executing;
char cli_exec_buffer[line_size];  // the running line, which its task reads without the lock

enum key : uint32_t {
  key_none = 0,
  key_backspace = 0x08,
  key_line_feed = 0x0A,
  key_return = 0x0D,
  key_escape = 0x1B,
  key_file_separator = 0x1C,
  key_delete = 0x7F,
  // A letter behind an escape character.
  key_up = 0x1B00 + 'A',
  key_down = 0x1B00 + 'B',
  key_left = 0x1B00 + 'D',
};

// What the line editor makes of the next character: key_none when it means nothing to it.
uint32_t key_of(uint8_t character) {
  if (character == key_escape) {
    cli_escape_state = true;
    return key_none;
  }
  uint32_t key = character;
  if (cli_escape_state) {
    if (character == '[') return key_none;
    cli_escape_state = false;
    key += 0x1B00;
  }
  switch (key) {
    case key_up:
    case key_down:
    case key_backspace:
    case key_line_feed:
    case key_return:
      return key;
    case key_delete:
    case key_file_separator:
    case key_left:
      return key_backspace;
  }
  if (key >= ' ' && key < key_delete) return key;
  cli_last_eol = 0;
  return key_none;
}

// What was typed is echoed in one print: a command that runs meanwhile prints, too.
uint32_t unechoed;  // characters at the end of current_line

void echo_then(const char* text) {
  const char* const typed = unechoed != 0 ? current_line + cli_line_length - unechoed : "";
  unechoed = 0;
  if (*typed || *text) debug_printf(0, "%s%s", typed, text);
}

void erase_character() { echo_then("\b \b"); }

void browse_history(uint32_t steps) {
  echo_then("");
  cli_history_browse = (cli_history_browse + steps) % history_lines;
  current_line[0] = 0;
  memmove(current_line, cli_history[cli_history_browse], line_size);
  for (; cli_line_length > 0; --cli_line_length) erase_character();
  debug_printf(0, "%s", current_line);
  cli_line_length = static_cast<uint32_t>(strlen(current_line));
}

void finish_line() {
  echo_then("\n");
  if (cli_line_length == 0) return;
  cli_history_index = (cli_history_index + 1) % history_lines;
  cli_history_browse = cli_history_index;
  cli_history[cli_history_index][0] = 0;
  cli_line_time = OS_timestamp();
  cli_line_warned = false;
  cli_line_ready = true;
}

void handle_key(uint32_t key) {
  const uint32_t other_half = cli_last_eol;
  cli_last_eol = 0;
  if (key == other_half) return;
  switch (key) {
    case key_up:
      return browse_history(history_lines - 1);
    case key_down:
      return browse_history(1);
    case key_backspace:
      if (cli_line_length == 0) return;
      erase_character();
      current_line[--cli_line_length] = 0;
      return;
    case key_return:
      cli_last_eol = key_line_feed;
      return finish_line();
    case key_line_feed:
      cli_last_eol = key_return;
      return finish_line();
  }
  if (cli_line_length == line_size - 1) return;
  unechoed++;
  current_line[cli_line_length++] = static_cast<char>(key);
  current_line[cli_line_length] = 0;
}

// Reads input until a line is complete; the rest waits for a later call.
void edit_line() {
  while (!cli_line_ready && cli_input_pending == input_pending) {
    const auto character = static_cast<uint8_t>(*next_input++);
    if (character == 0) {
      cli_input_pending = input_none;
      return echo_then("");
    }
    current_line = cli_history[cli_history_index];
    if (const uint32_t key = key_of(character); key != key_none) handle_key(key);
  }
}

void warn_of_slow_start() {
  if (cli_line_warned || OS_timestamp() - cli_line_time <= slow_start) return;
  debug_printf(0, "**Bkgnd hasn't started CLI command! (F)orce, (D)iscard, or keep waiting.\n");
  cli_line_warned = true;
}

// Lines that begin with "!" run in the heartbeat, others in the background task, and all in the
// halt loop after a lock-up. Sets cli_heartbeat_line.
bool line_runs_here() {
  if (lockup_code != 0) {
    cli_heartbeat_line = true;
    return true;
  }
  const bool forced = current_line[0] == '!';
  if (current_task() != task_HEARTBEAT) return !forced;
  if (!forced) warn_of_slow_start();
  cli_heartbeat_line = forced;
  return forced;
}

enum class service { idle, busy, line_taken };

service take_line() {
  stack_lock_guard lock;
  edit_line();
  if (!cli_line_ready) return service::idle;
  // A lock-up inside a command never ends that command.
  if (cli_line_executing && lockup_code == 0) return service::busy;
  if (!line_runs_here()) return service::idle;
  cli_line_executing = true;
  memcpy(cli_exec_buffer, current_line, cli_line_length + 1);
  cli_line_length = 0;
  cli_line_ready = false;
  return service::line_taken;
}

bool separates(char character, uint32_t position, bool quoted) {
  switch (character) {
    case 0:
    case '\t':
    case '\n':
    case '\r':
      return true;
    case ' ':
    case ',':
      return !quoted;
    case '!':
      return position == 0;
    default:
      return false;
  }
}

// Cuts the line into its words in place. Quotes stay part of their word.
uint32_t split_line(uint32_t length, char* (&tokens)[most_tokens]) {
  uint32_t count = 0;
  bool quoted = false;
  bool in_token = false;
  for (uint32_t i = 0; i <= length && count < most_tokens; ++i) {
    char& character = cli_exec_buffer[i];
    if (separates(character, i, quoted)) {
      character = 0;
      count += in_token;
      in_token = false;
      continue;
    }
    if (!in_token) tokens[count] = &character;
    in_token = true;
    if (character == '"') quoted = !quoted;
    if (!quoted) character = lower_case(character);
  }
  return count;
}

void cli_execute_line(uint32_t length) {
  cli_abort_output = 0;
  if (length >= 4 && cli_exec_buffer[0] == '/' && cli_exec_buffer[1] == '/') return;
  char* tokens[most_tokens] = {};
  const uint32_t count = split_line(length, tokens);
  cli_command_running = true;
  if (count > 0) cli_run_command(count, tokens);
  cli_command_running = false;
}

void watch_queues() {
  static uint32_t last_watch;
  if (queue_watch_interval == 0 || !IoPathVars.pms_running || !IoPathVars.prequest_log_enabled ||
      !IoPathVars.lrequest_log_enabled) {
    return;
  }
  stack_lock_guard lock;
  const uint32_t now = OS_timestamp();
  const uint32_t passed = now - last_watch;
  if (passed < queue_watch_interval && passed < timestamps_per_second) return;
  queue_watch(now);
  last_watch = now;
}

}  // namespace

bool cli_refused_in_forced_context() {
  if (lockup_code == 0 && !cli_heartbeat_line) return false;
  debug_printf(0, "   Sorry that CLI command is disallowed in lock-up & forced contexts\n");
  return true;
}

uint32_t cli_pass_thru_input(lreq_struct* request) {
  if (!request) return 1;
  if (cli_input_pending != input_none) return 2;
  char text[line_size] = {};
  if (copy_sg_data(*request, text, line_size - 1, 0, copy_from_list | copy_by_processor)) return 1;
  return cli_take_input(text);
}

uint32_t cli_take_input(const char* text) {
  input_state state = input_none;
  if (!cli_input_pending.compare_exchange_strong(state, input_arriving)) return 2;
  bounded_snprintf(cli_input_buffer, line_size, "%s", text);
  next_input = cli_input_buffer;
  const bool comment = text[0] == '/' && text[1] == '/';
  if (comment) debug_printf(0, "%s\n", text);
  cli_input_pending = comment ? input_none : input_pending;
  return 0;
}

void cli_poll() {
  switch (take_line()) {
    case service::busy:
      return;
    case service::line_taken: {
      // In the lock state in which the caller came: commands that wait or touch shared records see
      // to the lock themselves.
      cli_execute_line(static_cast<uint32_t>(strlen(cli_exec_buffer)));
      stack_lock_guard lock;
      cli_heartbeat_line = false;
      cli_line_executing = false;
      break;
    }
    case service::idle:
      break;
  }
  if (lockup_code != 0) return;
  watch_queues();
  cli_bump_stats();
  cli_cache_watch();
}
