// Whether the expanders of each box fit together. Declared in bay_checks.h.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/expanders.h"
#include "src/encl/common/bay_checks.h"
#include "src/encl/common/boxes.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/lpram_record.h"

namespace {

struct box_expanders {
  uint32_t number_bays_reserved;
  uint8_t fan_out;
  uint8_t present;
  struct mirror {
    uint32_t mirror1;  // 0: free
    uint32_t mirror2;
  } mirror_list[8];
};

}  // namespace

FIELD_TABLE(box_expanders::mirror, FIELD(mirror1), FIELD(mirror2));
FIELD_TABLE(box_expanders, FIELD(number_bays_reserved), FIELD(fan_out), FIELD(present),
            FIELD(mirror_list));

namespace {

struct expander_work {
  box_expanders boxes[box_count];
};

class expander_checker {
 public:
  expander_checker(expander_work& work, uint8_t (&results)[box_count], check_output output)
      : boxes_(work.boxes), results_(results), prints_(output == check_output::printed) {}

  bool run() {
    for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
      if (is_expander(device) && pal_device(device).DevPresStatus == 1) take_expander(device);
    }
    for (uint32_t box = 0; box < box_count; box++)
      if (boxes_[box].present || sas_enclosure[box].present) check_box(box);
    check_devices();
    if (drives_in_boxes_ > bays_)
      complain(box_count, "Too many drives %u for bays %u\n", drives_in_boxes_, bays_);
    if (prints_) print_totals();
    return good_;
  }

 private:
  template <class... Arguments>
  void complain(uint32_t box, const char* format, const Arguments&... arguments) {
    log_alert(format, arguments...);
    good_ = false;
    if (box < box_count) results_[box] |= expander_check_failed;
  }

  void take_expander(uint32_t expander) {
    const uint32_t box = drive_params[expander].box_index;
    if (box >= box_count) return complain(box, "D%03u is not in a box, %u\n", expander, box);
    if (!sas_enclosure[box].present)
      return complain(box, "D%03u is not in a present box, %u\n", expander, box);
    box_expanders& seen = boxes_[box];
    const bool fans_out = expander_info(expander).Flags & expander_in_fan_out_box;
    if (seen.present && fans_out != (seen.fan_out != 0)) {
      complain(box,
               fans_out ? "D%03u is a fan-out enclosure but another expander is not, box=%u\n"
                        : "D%03u is a not fan-out enclosure but another expander is, box=%u\n",
               expander, box);
    }
    seen.fan_out |= fans_out;
    seen.present = 1;
    take_mirror(expander, box);
  }

  void take_mirror(uint32_t expander, uint32_t box) {
    box_expanders& seen = boxes_[box];
    const uint32_t partner = find_expander_in_same_box(expander);
    const bool alone = partner >= device_not_found;
    if (!alone && partner > expander) return check_mirror(expander, partner, box);
    seen.number_bays_reserved += expander_info(expander).NumPersistEntries;
    for (box_expanders::mirror& entry : seen.mirror_list) {
      if (entry.mirror1 == 0) {
        entry = {expander, alone ? 0 : partner};
        return;
      }
      const bool is_taken = !alone && (names(entry, expander) || names(entry, partner));
      if (!is_taken) continue;
      return complain(box,
                      "D%03u or D%03u is already in a mirror with another expander, mirror1=D%03u, "
                      "mirror2=D%03u\n",
                      expander, partner, entry.mirror1, entry.mirror2);
    }
    complain_of_count(expander, partner, box);
  }

  static bool names(const box_expanders::mirror& entry, uint32_t expander) {
    return entry.mirror1 == expander || entry.mirror2 == expander;
  }

  // The partner has a higher index, and so was seen before.
  void check_mirror(uint32_t expander, uint32_t partner, uint32_t box) {
    for (const box_expanders::mirror& entry : boxes_[box].mirror_list) {
      if (entry.mirror1 != partner) continue;
      if (entry.mirror2 == expander) return;
      return complain(box,
                      "D%03u is already in a mirror with another expander, mirror=D%03u, "
                      "mirror1=D%03u, mirror2=D%03u\n",
                      expander, partner, entry.mirror1, entry.mirror2);
    }
    complain_of_count(expander, partner, box);
  }

  void complain_of_count(uint32_t expander, uint32_t partner, uint32_t box) {
    complain(box, "box=%u has too many mirrors or expanders, for D%03u, mirror=D%03u\n", box,
             expander, partner);
  }

  void check_box(uint32_t index) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    const box_expanders& seen = boxes_[index];
    const uint32_t reserved = seen.number_bays_reserved;
    if (box.protocol == box_SES && box.bay_count != reserved) {
      log_info("box=%u, SES bay count=%u but number reserved=%u\n", index, box.bay_count, reserved);
      if (box.bay_count < reserved && !seen.fan_out) {
        debug_printf(0,
                     " - not a bug if the expander doesn't follow the spec then it's the "
                     "controller fixing the expander bug\n");
      } else {
        good_ = false;
        results_[index] |= expander_check_failed;
      }
    }
    found_boxes_++;
    bays_ += box.bay_count;
    if (!prints_) return;
    debug_printf(0, "Box %u:\n", index);
    if (encl_is_sideband_box(index)) {
      debug_printf(0, "  Enclosure Protocol = %s\n",
                   encl_protocol_name(&box.protocol, sizeof box.protocol));
    } else {
      cli_print_record(seen);
    }
  }

  // Counts all devices, but reports only the first that is wrong.
  void check_devices() {
    const uint32_t last = std::min<uint32_t>(PALMGR.MaxDriveIndex, MAX_BMIC_DRIVES - 1);
    bool goes_on = true;
    for (uint32_t device = 0; device <= last; device++) {
      if (pal_device(device).DevPresStatus != 1) continue;
      const bool is_drive = drive_params[device].drive_present != 0;
      drives_ += is_drive;
      drives_in_boxes_ += is_drive && drive_params[device].box_index < box_count;
      non_disks_ += drive_params[device].non_disk_device_present != 0;
      if (goes_on) goes_on = check_parents(device) && check_serial_number(device, last);
    }
  }

  bool check_parents(uint32_t device) {
    const uint32_t box = drive_params[device].box_index;
    for (const uint32_t path : present_paths(pal_device(device))) {
      const uint32_t parent = pal_device(device).Path[path].ParentDevIndex;
      if (parent > last_management_device || drive_params[parent].box_index == box) continue;
      complain(box, "D%03u is not in same box %u as parent D%03u %u\n", device, box, parent,
               drive_params[parent].box_index);
      return false;
    }
    return true;
  }

  bool check_serial_number(uint32_t device, uint32_t last) {
    const auto& serial = drive_params[device].serial_number;
    for (uint32_t other = device + 1; serial[0] && other <= last; other++) {
      if (pal_device(other).DevPresStatus != 1 ||
          memcmp(serial, drive_params[other].serial_number, sizeof serial) != 0)
        continue;
      complain(drive_params[device].box_index, "D%03u is the same as D%03u\n", device, other);
      return false;
    }
    return true;
  }

  void print_totals() const {
    debug_printf(0, "Max Drive Index        = D%03u\n", PALMGR.MaxDriveIndex);
    debug_printf(0, "Max Persistent Entries = %u\n", PALMGR.PersistentEntries);
    debug_printf(0, "Total Bay Count        = %u\n", bays_);
    debug_printf(0, "Total Drive Count      = %u\n", drives_);
    debug_printf(0, "Total Box Count        = %u\n", found_boxes_);
    if (non_disks_) debug_printf(0, "Non-disk end device count = %u\n", non_disks_);
  }

  box_expanders (&boxes_)[box_count];
  uint8_t (&results_)[box_count];
  const bool prints_;
  bool good_ = true;
  uint32_t bays_ = 0, found_boxes_ = 0, drives_ = 0, drives_in_boxes_ = 0, non_disks_ = 0;
};

}  // namespace

bool encl_expander_check(uint8_t (&results)[box_count], check_output output) {
  const lpram_record<expander_work> work;
  stack_lock_guard lock;
  return expander_checker(*work, results, output).run();
}
