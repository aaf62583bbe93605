#!/usr/bin/env bash
# Holds the headers to the order of the rooms in ARCHITECTURE.md: a header includes only headers of
# its own row of the table and of the rows above it.
set -euo pipefail
cd "$(dirname "$0")/.."
grep -r --include='*.h' '^#include "' src hal_ostrel project_ostrel | awk -F'[:"]' '
  function row_of(path,   room) {
    for (room = path; !(room in row); ) {
      if (!sub(/\/[^\/]*$/, "", room)) { print path " is in no room of ARCHITECTURE.md"; exit failed = 1 }
    }
    return row[room]
  }
  FILENAME == "ARCHITECTURE.md" {
    if (/^## /) in_table = /^## Rooms/
    if (!in_table || !/^\| `/) next
    rows++
    cell = substr($0, 1, index(substr($0, 2), "|"))
    while (match(cell, /`[^`]*`/)) {
      name = substr(cell, RSTART + 1, RLENGTH - 2)
      cell = substr(cell, RSTART + RLENGTH)
      if (name ~ /^\//) { sub(/\/[^\/]*$/, "", last); name = last name }
      row[last = name] = rows
    }
    next
  }
  row_of($3) > row_of($1) { print $1 " includes " $3 ", which stands below it"; failed = 1 }
  END { exit failed }
' ARCHITECTURE.md -
