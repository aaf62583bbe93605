// One storm. Its seed picks the units, the load and the faults; then everything must heal.
//
// The faults stay within the units' redundancy: at most one impaired member in a RAID 5 or a mirror
// pair. A gentle storm also never lets a member go while a block is unreadable or parity suspect,
// so every block stays exact. A wild one does, and the models know which blocks that may cost.
//
// In most storms an operator changes the units meanwhile, and more may be lost than one of them
// bears. Such a unit may fail, but never return other data, until the operator deletes it.
#pragma once

#include <list>
#include <map>

#include "tests/system/fixtures/module_board.h"
#include "tests/system/fixtures/unit_fixture.h"
#include "tests/system/storm/array.h"
#include "tests/system/storm/load.h"
#include "tests/system/storm/tally.h"
#include "tests/system/storm/timings.h"

enum class board : uint8_t { as_shipped, with_cache_module };

class StormRun : public UnitTest {
 public:
  StormRun(const host::machine_options& machine, tally& counts, board kind = board::as_shipped);

  void TestBody() override;
  // For the wall clock, where a replaced disk or a time-out takes too long.
  void short_storm();

 private:
  static constexpr unsigned disk_count = 8;
  static constexpr uint64_t data_blocks = 5120;  // that units may have of each disk
  static constexpr auto time_to_take_in_a_disk = std::chrono::seconds{20} + longest_start;
  static constexpr uint32_t smallest_module = 8, largest_module = 24;  // MiB

  // What the storm knows of the disk in a bay.
  struct bay_record {
    uint64_t first_contents = 0;  // the number of its pattern
    host::nanoseconds touched_at{};
    // It was plugged in and has no fault: from then on it must not count as failed.
    std::optional<host::nanoseconds> taken_in_by;
    size_t log_before = 0;                        // the log's length then
    std::optional<uint64_t> rules_before_errors;  // applied, when it was given errors
    // When its contents were first lost since it was whole; 0 if a spare may have copied them.
    moment lost_at = 0;
    bool is_new = false;                 // put in since it was whole
    std::vector<block_span> used_areas;  // that a unit has, or had
    bool is_ailing = false;              // it predicts its failure
    bool loses_blocks = false;           // of its cache, in its next flushes
  };

  // storm.cpp
  static host::server_options server_for(const host::machine_options& machine);
  static uint32_t physical_blocks_for(const host::machine_options& machine);
  // In some storms the units lie around the first block that a short command can't reach.
  static uint64_t first_data_block_for(const host::machine_options& machine);
  static bool is_gentle(const host::machine_options& machine);
  // Before they give a block up. Rows that are lost would take such disks for ever.
  static bool disks_try_for_long(const host::machine_options& machine);
  void blow(const std::function<void()>& weather);
  void set_up();
  void miss_caches();
  unsigned make_units(unsigned first_disk);
  unit_model& take_in_unit(uint8_t number);
  static std::string text_of(const host::unit_layout& unit);
  void note_use(const disk_array& array);
  void note_area(unsigned number, const host::unit_layout& layout);
  void inherit_faults(disk_array& array);
  void find_sore_blocks(disk_array& array);
  // A disk that hangs holds the change up, and until it has ended, caches may still be on.
  void set_drive_flags(bool disk_caches, host::nanoseconds limit = longest_command);
  bool is_in_use(unsigned number) const;
  uint64_t end_of_data() const { return first_data_block_ + data_blocks; }
  uint64_t whole_physical_blocks(uint64_t blocks) const {
    return (blocks + physical_blocks_ - 1) / physical_blocks_ * physical_blocks_;
  }
  void scribble_on(unsigned number);
  void begin_life();
  void note(const std::string& what, const std::string& detail = "");
  void note(const std::string& what, unsigned disk) { note(what, "disk " + std::to_string(disk)); }
  void tell(const std::string& step);
  static bool soon(host::nanoseconds limit, const std::function<bool()>& condition,
                   host::nanoseconds step = std::chrono::milliseconds(100));
  host::disk& member(const disk_array& array, unsigned position) {
    return server.drive(array.members[position]);
  }
  host::unit_status status_of(const disk_array& array) { return unit(array.unit.number).status(); }

  // faults.cpp
  void strike();
  bool tries_for_too_long(unsigned number);
  void make_blocks_unreadable(disk_array& array);
  void have_repaired(unit_model& unit, unsigned position, uint64_t offset);
  std::optional<unsigned> choose_victim(disk_array& array);
  std::optional<unsigned> choose_member(disk_array& array);
  bool all_can_lose(unsigned number) const;
  bool is_hurt(unsigned number) const;
  void hurt(unsigned number);
  void impair(disk_array& array);
  void give_errors(unsigned number);
  void hang(unsigned number);
  void pull(unsigned number);
  void pull_under_load(disk_array& array, unsigned number);
  void lose_cache_of(unsigned number);
  void lose_unflushed(unit_model& unit);
  void unplug(unsigned number);
  void tamper_while_off(disk_array& array);
  void account_for_damage();
  void account_for_write(unit_model& unit, block_span blocks);
  bool is_only_hurt_disk(unsigned number) const;

  // power.cpp
  void restart_cleanly();
  void shut_down();
  void power_off_after_stop();
  bool shut_down_in_rebuild(disk_array& array);
  bool prepare_for_cut();
  void cut_power();
  void cut_power_in_rebuild(disk_array& array);
  host::drive_set disks_besides(unsigned number) const;
  void hold_saves(const host::drive_set& disks);
  bool any_is_held(const host::drive_set& disks);
  void release(const host::drive_set& disks);
  void cut_save(const host::drive_set& late);
  void cut_power_in_save(const disk_array& array);
  void leave_out_for_a_life(disk_array& array);
  void cut_power_before_failure_is_saved(disk_array& array);
  void cut_power_in_start();
  void power_off();
  void take_in_members(disk_array& array, const host::drive_set& members);
  static std::optional<unsigned> returned_member(const disk_array& array,
                                                 const host::unit_layout& layout);
  bool follow_layouts();
  void follow_disks();
  void power_on();
  void settle_in();

  // hardware.cpp
  static bool has_stubborn_disks(const host::machine_options& machine);
  static void choose_hardware(host::server_options& options);
  bool disks_have_caches() const { return disk_caches_ || has_stubborn_disks_; }
  bool wear_out(disk_array& array);

  // operator.cpp
  static bool never_happens() { return false; }
  // False when it can't be done to this array now.
  using step = bool (StormRun::*)(disk_array&);
  static const std::vector<step> operator_steps;
  void take_next_of(std::vector<step>& steps);
  bool begin_rebuild(disk_array& array);
  // No disk of `spared` is pulled meanwhile.
  void carry_out(const host::command& order, const std::function<bool()>& is_done,
                 const std::function<void()>& follow, const disk_array* spared = nullptr,
                 const std::function<bool()>& may_be_refused = never_happens);
  bool is_fit(unsigned number);
  host::drive_set idle_disks();
  bool is_member(unsigned number) const;
  block_span find_room(const host::drive_set& disks);
  uint8_t free_number();
  host::drive_set choose_spare(const host::drive_set& members);
  bool make_unit(disk_array& array);
  bool delete_unit(disk_array& array);
  void delete_returned_units();
  void forget_unit(disk_array& array);
  bool grow_unit(disk_array& array);
  bool change_spare(disk_array& array);
  bool renumber_units(disk_array& array);
  bool split_mirror(disk_array& array);
  disk_array& take_in_half(unit_model& kept, uint8_t number);
  bool join_mirror(disk_array& array);
  bool make_mistakes(disk_array& array);
  bool keep_wrong_half(disk_array& array);
  bool set_cache(disk_array& array);
  bool switch_disk_caches(disk_array& array);
  void fall_asleep_under_load(disk_array& array);
  bool shut_down_asleep(disk_array& array);
  bool sleep_and_resume(disk_array& array);
  void fall_asleep();
  void wake_up();
  bool rescan(disk_array& array);
  bool work_beside_damage(disk_array& array);
  std::optional<unsigned> put_spare_to_work(disk_array& array);
  bool dismiss_serving_spare(disk_array& array);
  bool lose_serving_spare(disk_array& array);
  bool predict_failure(disk_array& array);
  bool lose_two_in_turn(disk_array& array);
  bool lose_too_much(disk_array& array);
  bool lose_source_of_rebuild(disk_array& array);
  bool lose_needed_member(disk_array& array, const std::string& what);
  bool has_unit_beside(const disk_array& array) const;
  bool lose_all_at_once(disk_array& array);

  // service.cpp
  static const std::vector<step> tool_steps;
  void carry_out(const host::command& order,
                 const std::function<bool()>& may_be_refused = never_happens);
  host::command changed_parameters();
  bool change_settings(disk_array& array);
  bool label_unit(disk_array& array);
  bool reset_devices(disk_array& array);
  bool inject_resets(disk_array& array);
  bool reset_controller(disk_array& array);
  host::nanoseconds time_lost_by_disks();
  bool scan_for_changes(disk_array& array);
  bool use_mailbox(disk_array& array);
  bool run_diagnostics(disk_array& array);
  bool flash_disk(disk_array& array);
  bool sleep_in_flash(disk_array& array);
  bool live_through_flash(disk_array& array, bool sleeps);
  void begin_life_in_flash(const host::disk& disk);
  bool watch_load(disk_array& array);
  bool monitor_disks(disk_array& array);
  bool use_debug_line(disk_array& array);

  // healing.cpp
  void flush();
  void drain_module();
  bool rewrite_damaged_rows(disk_array& array);
  bool mend_units_on(unsigned number);
  void end_faults(unsigned number);
  void repair_disks(disk_array& array);
  void change_disk(disk_array& array, unsigned number);
  void plug_in_again(unsigned number, host::nanoseconds later);
  void put_in_new_disk(unsigned number);
  void expect_to_be_taken_in(unsigned number);
  host::nanoseconds all_are_taken_in_by() const;
  void allow_more_time(host::nanoseconds time);
  bool catch_rebuild(const disk_array& array);
  void load_during_rebuild(const disk_array& array);
  void load_while_disks_settle();
  bool holds_up_others(const disk_array& lost) const;
  void delete_units(const std::function<bool(const disk_array&)>& are_doomed);
  void heal(disk_array& array);
  void heal_everything();
  void finish_healing(disk_array& array);
  void wait_until_whole(disk_array& array);
  void write_into_initialisation(const disk_array& array);
  void scan(uint32_t passes);

  // checks.cpp
  host::scan_report scan_report_of(const unit_model& model);
  std::vector<uint8_t> identity_of(uint8_t number);
  bool is_whole(const disk_array& array) { return status_of(array).is_whole(); }
  void check_states();
  host::nanoseconds time_to_notice_a_loss() const;
  void watch_failure(const disk_array& array, unsigned number);
  void check_light(const disk_array& array, unsigned number);
  void read_everything();
  void prove_redundancy();
  void break_an_array();
  void check_refuses(const disk_array& array);

  // redundancy.cpp
  void check_quiet_units();
  void check_disks(const disk_array& array);
  void check_data(const disk_array& array);
  void check_redundancy(const disk_array& array);
  void check_untouched(unsigned number);

  std::optional<module_board> module_;
  uint32_t module_mib_ = smallest_module;
  tally& counts_;
  dice dice_;
  std::list<unit_model> units_;
  std::list<disk_array> arrays_;  // one for each unit
  uint16_t ids_ = 0;              // of units, so far
  storm_load load_;
  std::vector<step> next_operator_steps_, next_tool_steps_;
  const uint32_t physical_blocks_;  // blocks in one that the disks can write alone
  const uint64_t first_data_block_;
  bool disk_caches_;
  const bool has_stubborn_disks_;      // their caches stay on, whatever they are told
  bool spares_are_exchanged_ = false;  // by some unit, now or earlier
  bool deletion_was_missed_ = false;
  bool spares_for_ailing_ = false;  // stand in for disks that predict their failure
  const bool gentle_;
  const bool skips_unused_zones_;  // in rebuilds, which a new configuration doesn't do
  bay_record bays_[disk_count];
  host::nanoseconds held_up_until_{};  // no limit of time runs out before
  uint64_t scribbles_ = 0;
  std::string story_;
};
