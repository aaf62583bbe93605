#include "src/cli/print/host_time.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/cli/print/debug_print.h"

firmware_clock fw_clock;
spin_lock fw_clock_lock;

namespace {

constexpr uint32_t pack_date(uint32_t year, uint32_t month, uint32_t day) {
  return year << 16 | month << 8 | day;
}

constexpr uint32_t second_of_day(uint32_t hour, uint32_t minute, uint32_t second) {
  return hour * 3600 + minute * 60 + second;
}

constexpr uint32_t days_in_month(uint32_t year, uint32_t month) {
  const bool is_leap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
  if (month == 2) return is_leap ? 29 : 28;
  return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

constexpr bool is_possible(uint32_t year, uint32_t month, uint32_t day) {
  return year >= 1 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 &&
         day <= days_in_month(year, month);
}

void store_clock(uint32_t date, uint32_t seconds) {
  spin_guard guard(fw_clock_lock);
  fw_clock.date = date;
  fw_clock.seconds = seconds;
}

}  // namespace

firmware_clock host_time_read() {
  spin_guard guard(fw_clock_lock);
  return fw_clock;
}

void host_time_set(uint32_t century, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                   uint32_t minute, uint32_t second) {
  if (century > 99 || year > 99 || !is_possible(century * 100 + year, month, day) || hour > 23 ||
      minute > 59 || second > 59) {
    return;
  }
  const uint32_t date = pack_date(century * 100 + year, month, day);
  const uint32_t seconds = second_of_day(hour, minute, second);
  const firmware_clock before = host_time_read();
  if (before.date == date && before.seconds == seconds) return;
  if (before.date != 0) {
    debug_printf(0, "RTC changed by ymd=%d, hms=%d\n", date - before.date,
                 seconds - before.seconds);
  }
  store_clock(date, seconds);
  char text[20];
  host_time_format(text, sizeof text);
  debug_printf(0, "Host: Time is %s\n", text);
}

void host_time_format(char* destination, uint32_t room) {
  // The heartbeat, which advances the clock, ends with the stack.
  date_and_time now;
  if (threads_stop_requested && OS_get_local_time(&now) == 0) {
    store_clock(pack_date(now.year, now.month, now.day),
                second_of_day(now.hour, now.minute, now.second));
  }
  const firmware_clock clock = host_time_read();
  char text[20];
  bounded_snprintf(text, sizeof text, "%04u-%02u-%02u %02u:%02u:%02u", clock.date >> 16,
                   clock.date >> 8 & 0xFF, clock.date & 0xFF, clock.seconds / 3600,
                   clock.seconds / 60 % 60, clock.seconds % 60);
  if (destination) {
    bounded_snprintf(destination, room, "%s", text);
  } else {
    debug_printf(0, "%s", text);
  }
}
