#include "host/console/session.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <utility>

namespace console {

using namespace host;

namespace {

std::atomic<bool> ctrl_c_came;
std::atomic<bool> must_end;
pthread_t reading_thread;

void on_signal(int number) {
  (number == SIGINT ? ctrl_c_came : must_end) = true;
  // Only a signal to the reading thread ends its read.
  if (!pthread_equal(pthread_self(), reading_thread)) pthread_kill(reading_thread, number);
}

unsigned disks_in(const std::string& directory) {
  unsigned count = 0;
  while (std::filesystem::exists(directory + "/disk-" + std::to_string(count))) count++;
  return count;
}

unsigned disk_count_of(const session_options& options) {
  constexpr unsigned usual_disks = 4;
  if (options.disks) return *options.disks;
  const unsigned found = disks_in(options.directory);
  return found ? found : usual_disks;
}

server_options server_with(const session_options& options, unsigned disks) {
  server_options result{.machine = {.clock = options.clock, .seed = options.seed},
                        .directory = options.directory};
  if (disks > 8) {
    result.ahci = {{.board_id = board_8_6_split_a, .ports = 8},
                   {.board_id = board_8_6_split_b, .ports = 6, .implemented = 0x3F}};
  }
  // "events" shows the stack's count of seconds, which people expect to begin at 0.
  result.machine.first_timestamp = 5 * ticks_per_second;
  result.management_processor = true;
  result.disks.assign(disks, {.size = options.disk_mib * MiB});
  if (options.backplanes != backplane_kind::none) result.backplanes.assign(4, options.backplanes);
  return result;
}

struct code_name {
  uint8_t code;
  const char* name;
};
constexpr code_name sense_keys[] = {{0x0, "no sense"},        {0x1, "recovered error"},
                                    {0x2, "not ready"},       {0x3, "medium error"},
                                    {0x4, "hardware error"},  {0x5, "illegal request"},
                                    {0x6, "unit attention"},  {0x7, "data protect"},
                                    {0xB, "aborted command"}, {0xE, "miscompare"}};
constexpr code_name sense_codes[] = {{0x04, "the unit isn't ready"},
                                     {0x11, "unrecovered read error"},
                                     {0x1D, "miscompare during verify"},
                                     {0x20, "invalid command"},
                                     {0x21, "block out of range"},
                                     {0x24, "invalid field in the command"},
                                     {0x25, "no such unit"},
                                     {0x26, "invalid field in the parameters"},
                                     {0x27, "write protected"},
                                     {0x28, "the unit has changed"},
                                     {0x29, "a reset occurred"},
                                     {0x3A, "no medium"},
                                     {0x3E, "the unit has failed"},
                                     {0x43, "the data could not be moved"},
                                     {0x68, "the unit isn't available"}};

std::string name_in(std::span<const code_name> names, const char* kind, uint8_t code) {
  const auto found = std::ranges::find(names, code, &code_name::code);
  if (found != names.end()) return found->name;
  char text[24];
  std::snprintf(text, sizeof text, "%s %02Xh", kind, code);
  return text;
}

}  // namespace

directory_lock::directory_lock(const std::string& directory) {
  std::filesystem::create_directories(directory);
  const int file = open((directory + "/lock").c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0644);
  if (file < 0) throw failure{"can't write in " + directory};
  if (flock(file, LOCK_EX | LOCK_NB) != 0) throw failure{"another console uses " + directory};
}

session::session(const session_options& options)
    : directory_(options.directory),
      lock_(options.directory),
      disks_(disk_count_of(options)),
      server_(server_with(options, disks_)) {}

Controller& session::controller() {
  if (!controller_) throw failure{"the controller is off"};
  return *controller_;
}

void session::start() {
  if (controller_) throw failure{"the controller is on"};
  controller_ = std::make_unique<Controller>(server_);
  controller_->waits_are_over = interrupted;
  if (!controller_->start()) throw failure{"the controller doesn't get ready: see `log`"};
}

void session::stop(nanoseconds limit) {
  controller().waits_are_over = [end = now() + limit] { return interrupted() || now() > end; };
  const bool clean = controller().stop();
  end_life();
  if (clean) return;
  throw failure{"the stop wasn't clean: all units waited for a disk, or the end of " + directory_ +
                "/log tells why"};
}

void session::cut_power() {
  controller().cut_power();
  end_life();
}

void session::end_life() {
  unread_log_ += controller_->new_log();
  controller_.reset();
}

std::string session::new_log() {
  if (controller_) unread_log_ += controller_->new_log();
  return std::exchange(unread_log_, {});
}

void catch_interrupts() {
  reading_thread = pthread_self();
  struct sigaction action = {};
  action.sa_handler = on_signal;
  for (const int number : {SIGINT, SIGTERM, SIGHUP, SIGPIPE}) sigaction(number, &action, nullptr);
}

bool interrupted() { return ctrl_c_came || must_end; }

bool asked_to_terminate() { return must_end; }

void forget_interrupts() { ctrl_c_came = must_end = false; }

void fail_if_interrupted() {
  if (interrupted()) throw failure{"interrupted"};
}

std::string sense_in_words(const reply& answer) {
  if (answer.sense.empty()) return answer.text();
  return name_in(sense_keys, "sense key", answer.sense_key()) + ": " +
         name_in(sense_codes, "code", answer.asc());
}

}  // namespace console
