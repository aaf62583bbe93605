// Bad days. Disks fail, are pulled by mistake, tried in other bays and mixed up, shelves lose their
// power, and the units' common spare is taken off their lists: two to six such mishaps, and an
// operator who does what docs/recovery.md says, and only that, by what the controller and the
// labels of the disks tell him. Afterwards every newest block is back, if enough disks that had it
// were there.
#pragma once

#include <set>

#include "tests/system/storm/journey.h"
#include "tests/system/storm/newest_data.h"

class BadDay : public Journey {
 public:
  BadDay(uint64_t seed, tally& counts)
      : Journey(seed, counts, all_disks, {},
                has_namesakes(seed) ? host::drive_set{3, 4, 8} : host::drive_set{}),
        has_namesakes_(has_namesakes(seed)),
        exchanges_spares_(seed % 3 == 0 && !has_namesakes_),
        first_mishaps_(
            in_turn<mishap>(seed, {&BadDay::disk_fails, &BadDay::disk_dies_in_rebuild,
                                   &BadDay::disk_is_pulled_by_mistake, &BadDay::shelf_loses_power,
                                   &BadDay::shelf_is_switched_on_late, &BadDay::disks_are_mixed_up,
                                   &BadDay::power_is_cut, &BadDay::spare_is_taken_off_a_list})) {}

 private:
  static constexpr unsigned all_disks = 14;
  static constexpr unsigned spare = 7;
  static constexpr unsigned bays_of_shelf = 4;

  static constexpr const char* old_data = "it returns old data";

  static bool has_namesakes(uint64_t seed) { return dice(seed).one_in(8); }

  struct owned_array : travelling_array {
    newest_data data;
    bool can_be_had = true;          // as far as the mishaps go
    bool may_have_old_data = false;  // a mirror that started without its newest data
    bool serves_old_data = false;    // the next start can't know, and may keep to the same disks
    std::set<unsigned> up_to_date;   // served when the host last wrote, or were rebuilt since
    unsigned attempts = 0;           // of the operator to bring it back
    bool given_up = false;
  };

  void travel() override;
  void begin_day();
  void own(travelling_array array);
  host::reply set_spares(const owned_array& each, const host::drive_set& bays);

  // What happens.
  using mishap = void (BadDay::*)();
  mishap next_mishap();
  void befall();
  void disk_fails();
  void disk_dies_in_rebuild();
  void disk_is_pulled_by_mistake();
  void shelf_loses_power();
  void shelf_is_switched_on_late();
  void disks_are_mixed_up();
  void other_disk_is_tried();
  void power_is_cut();
  void wrong_disk_is_replaced();
  void spare_is_taken_off_a_list();
  unsigned some_disk();
  host::drive_set disks_of_some_shelf();
  void pass_time();
  void put_back_under_power(unsigned disk);

  // The host.
  void use_arrays();
  bool goes_on_without_spare(const owned_array& each);
  void write_anew(owned_array& each);
  // Empty when it returns the newest data. Anything but these or, where that may be, older data
  // fails the test.
  std::string trouble_with(owned_array& each);
  bool has_older_data(const owned_array& each);

  // Of a missing unit: nothing.
  host::unit_status status_of(const owned_array& each);
  host::unit_layout layout_of(const owned_array& each);
  host::drive_set disks_in_service(const owned_array& each);
  // A spare may have failed.
  bool has_whole_members(const owned_array& each);

  // What is true, whatever the controller says.
  bool can_be_had(const owned_array& each, const host::drive_set& disks);
  bool can_be_had(const owned_array& each);
  void note_losses();
  void offer_to_other_units(unsigned disk, unsigned bay);
  void expect_data_kept();
  void check_units();

  // The operator (bad_day_operator.cpp).
  void follow_page();
  bool take_next_step();
  void look_for(owned_array& missing);
  void put_old_disk_back(const owned_array& waiting);
  void serve_other_half(owned_array& mirror);
  void bring_back(const std::vector<owned_array*>& failed);
  bool has_all_disks_back(const owned_array& failed);
  void accept(owned_array& failed);
  bool has_disks_of_last_write(const owned_array& failed);
  host::drive_set disks_with_old_data(const owned_array& array);
  void accept_without_old_disks(owned_array& failed);
  std::string advice_about(const owned_array& failed);
  void give_up(owned_array& failed);
  bool is_made_whole(const owned_array& degraded);
  void replace_disk_in(unsigned bay);
  bool is_in_use(unsigned bay);
  void start_with_own_disks(const host::drive_set& left_out = {});
  void label_disks_of_whole_units();
  void label_rebuilt_disks(owned_array& array);

  // Hands.
  std::optional<unsigned> disk_in(unsigned bay) const;
  void switch_off();
  void start_again();
  void put_into(unsigned disk, unsigned bay);
  void put_new_disk_into(unsigned bay);
  void wake(unsigned disk);

  const bool has_namesakes_;
  const bool exchanges_spares_;        // a spare takes a member's place for good
  std::vector<mishap> first_mishaps_;  // while all is well, in this order
  std::vector<owned_array> arrays_;
  // By disk, on its label.
  std::vector<const owned_array*> owner_ = std::vector<const owned_array*>(all_disks);
  std::vector<unsigned> home_ = std::vector<unsigned>(all_disks, nowhere);
  host::drive_set new_disks_;   // or used ones that nobody needs
  std::set<unsigned> hanging_;  // until their power is switched
  std::set<unsigned> dead_;
  std::set<unsigned> lost_;  // nobody can put them back
  std::set<unsigned> inserted_again_;
  std::set<unsigned> made_spares_;  // in the bay of a missing spare, whatever they had
};
