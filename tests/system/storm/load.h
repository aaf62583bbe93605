// The storm's host: random reads, writes and flushes, each checked against the units' models.
#pragma once

#include <deque>
#include <list>
#include <mutex>
#include <set>

#include "tests/system/storm/dice.h"
#include "tests/system/storm/model.h"

// Ends a seed.
struct broken_promise {
  std::string what;
};

inline void require(bool holds, const std::string& otherwise) {
  if (!holds) throw broken_promise{otherwise};
}

constexpr std::chrono::seconds longest_command{300};

class storm_load {
 public:
  storm_load(std::list<unit_model>& units, uint64_t seed);

  // Commands go to this life from now on.
  void attach(host::Controller& controller) { controller_ = &controller; }
  moment next_moment() { return ++now_; }

  // Sends so many random commands, and leaves the last ones in flight. Ends early without power.
  void run(unsigned commands, bool with_writes = true);
  std::chrono::seconds longest_answer() const;
  // Until nothing is in flight; after a power cut, the commands that it took are settled.
  void drain();

  void read(unit_model& unit, block_span blocks);
  // Waits for the writes that it overlaps.
  void write(unit_model& unit, block_span blocks);
  void synchronize(unit_model& unit);
  void flush_controller();
  void read_everything(unit_model& unit);
  // Small reads all over the unit, few of which come to the same place.
  void read_here_and_there(unit_model& unit, unsigned count);
  // Returns with many small reads and writes under way that share their rows' redundancy.
  void crowd(unit_model& unit);
  void crowd_again(unit_model& unit);  // the same rows
  // Returns with more writes under way than the disks take at once.
  void flood(unit_model& unit);
  void write_into_every_zone(unit_model& unit);
  // The writes that are under way there may fail as if blocks were lost.
  void excuse_writes(const unit_model& unit, block_span blocks);
  // For hosts that leave most of a unit unused.
  void enter_another_zone() { zone_ = dice_.below(zones); }
  void write_into_this_zone(unit_model& unit) { write_into_zone(unit, zone_); }

  // The units that run() doesn't use, while an operator changes them.
  std::set<const unit_model*> left_alone;
  // Called when a write has failed or was lost: its rows are suspect now.
  std::function<void()> on_broken_write;
  // Called for each unit that a failed flush was for.
  std::function<void(unit_model&)> on_failed_flush;
  // Called for each write that has succeeded.
  std::function<void(unit_model&, block_span)> on_write;
  // Called for each read that has failed with a lost block.
  std::function<void(block_span)> on_lost_read = [](block_span) {};
  // While it is set, its owner sends a part of the commands, one at a time.
  host::management_processor* mailbox = nullptr;
  uint64_t sent_by_mailbox = 0;
  uint64_t blocks_checked = 0;
  uint64_t reads_of_lost_blocks = 0;

 private:
  enum class kind : uint8_t { read, write, synchronize, flush_controller };
  struct request {
    kind what;
    unit_model* unit;  // null for the controller
    block_span blocks;
    moment began;  // a write's serial number too
    std::optional<host::buffer> data;
    host::reply answer;
    bool is_excused = false;
  };

  // Threads of the host that submit, side by side, what run() makes up.
  class crew {
   public:
    explicit crew(storm_load& load);
    ~crew();

   private:
    storm_load& load_;
  };
  void submit_for_crew();

  uint64_t within_zone(uint64_t block, uint64_t size);
  void write_into_zone(unit_model& unit, uint64_t zone);
  block_span random_blocks(const unit_model& unit);
  void fragment(host::command& command);
  void send(request request, host::command command);
  void submit(std::list<request>::iterator place, const host::command& command);
  bool takes_mailbox(const host::command& command);
  std::chrono::minutes time_for_lost_blocks() const;
  bool settle_completed();
  void settle_one();
  void settle(const request& done);
  void settle_read(const request& done);
  void settle_write(const request& done);
  void require_lost(const request& failed, block_span blocks);

  std::list<unit_model>& units_;
  dice dice_;
  unsigned depth_;          // the most commands that it leaves in flight
  const uint64_t largest_;  // blocks of a command
  const unsigned threads_;  // in a crew
  const bool stays_in_zone_;
  static constexpr uint64_t zones = 16;  // of a unit
  uint64_t zone_ = 0;
  host::Controller* controller_ = nullptr;
  moment now_ = 0;
  uint64_t next_in_sequence_ = 0;
  struct {
    uint64_t first_row, place_in_strip;
  } crowded_ = {};
  std::list<request> in_flight_;

  std::mutex guard_;  // of the next five
  bool mailbox_is_taken_ = false;
  std::deque<std::list<request>::iterator> completed_;
  std::deque<std::function<void()>> to_submit_;
  unsigned crew_size_ = 0;
  bool crew_is_wanted_ = false;
  host::signal changed_;
};
