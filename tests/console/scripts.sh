#!/usr/bin/env bash
# Short scripts for the console, each with its exit status and its last line.
# Usage: scripts.sh CONSOLE
set -uo pipefail
console=$1
failed=0

# run STATUS LAST_LINE OPTIONS, with the script as input; a SCRIPT among the options is a file of it.
# Before its last line the output also has $shows.
run() {
  local status output last lines
  lines=$(cat)
  local directory
  directory=$(mktemp -d)
  [ -z "${keep:-}" ] || cp -r "$keep/." "$directory"
  local options=${3//SCRIPT/$directory/script}
  echo "$lines" >"$directory/script"
  # shellcheck disable=SC2086
  output=$("$console" --dir "$directory" --clock simulated $options <<<"$lines" 2>&1)
  status=$?
  last=${output##*$'\n'}
  if [ "$status" != "$1" ] || [ "$last" != "$2" ] || [[ $output != *"${shows:-}"* ]]; then
    printf 'expected %s, "%s"\n     got %s, "%s" of:\n%s\n\n' "$1" "$2" "$status" "$last" "$lines"
    failed=1
  fi
  made=$directory
  made_before+=("$directory")
}
made_before=()
trap 'rm -rf "${made_before[@]}"' EXIT

run 1 'error: differs at LBA 9' SCRIPT <<'END'
create 0 raid1 0-1 size 10
write 0 0 9 pattern:1
check 0 0 9 pattern:1
check 0 0 10 pattern:1
status
END
run 1 ok '' <<'END'
create 0 raid1 0-1 size 10
check 0 0 10 pattern:1
write 0 010 1 pattern:1
check 0 0xA 1 pattern:1
END

# A disk that hangs holds up neither the status nor the unit.
run 0 '3     4    SIMULATED DISK  4096 MiB  -     unused' SCRIPT <<'END'
create 0 raid5 0-2 size 64
disk 1 hang
status
END

# Freed space is used again.
run 0 '2     raid0  100 MiB   ok     0        -       -        128    on     -' SCRIPT <<'END'
create 0 raid0 0 size 100
create 1 raid0 0
delete 0
create 2 raid0 0 size 100
END
run 1 'error: the disks have no room for 5000 MiB: 4064 are free in one piece' SCRIPT <<'END'
create 0 raid0 0 size 5000
END
run 1 'error: the disks are full' SCRIPT <<'END'
create 0 raid0 0
create 1 raid1 0-1 size 1
END

run 0 '0     raid1  64 MiB  ok     0,1      2       -        128    on     not yet' SCRIPT <<'END'
create 0 raid1 0-1 size 64 spare 3
spare 0 none
spare 0 2
END
# The cache serves a new unit at once: only unit 0 is excluded, and the last byte says that it is on.
run 0 '0000: 01 00 00 00 40 00 00 00 00' SCRIPT <<'END'
create 0 raid0 0 size 64 nocache
create 1 raid0 1 size 64
cmd ctlr 260000000000C1000900 in 9
END
run 1 'error: raid5 needs at least three disks: name more, or take raid1' SCRIPT <<'END'
create 0 raid5 0-1
END
# A unit's spares are not taken away unasked.
run 1 'error: disk 2 is a spare of unit 0' SCRIPT <<'END'
create 0 raid1 0-1 size 64 spare 2
create 1 raid0 2-3 size 64
END
run 1 'error: disk 0 is a member of unit 0' SCRIPT <<'END'
create 0 raid0 0 size 64
create 1 raid1 1-2 size 64 spare 0
END

# A new disk doesn't hang like the one before it.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64
disk 1 hang
write 0 0 1 pattern:1
disk 1 replace
wait 0 degraded 60
wait 0 ok 60
check 0 0 1 pattern:1
END

# What docs/recovery.md and `help accept` describe. First, failed units get their newest data back.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64
write 0 0 131072 pattern:1
disk 0 replace
wait 0 rebuilding 60
disk 1 pull
wait 0 failed 60
stop
disk 0 pull
disk 1 insert
start
check 0 0 131072 pattern:1
disk 0 insert
sleep 20
disk 0 pull
sleep 3
disk 0 insert
wait 0 ok 60
check 0 0 131072 pattern:1
END
run 0 ok SCRIPT <<'END'
create 0 raid5 0-2 size 64
write 0 0 131072 pattern:1
disk 0 pull
wait 0 degraded 60
write 0 0 131072 pattern:2
disk 1 pull
wait 0 failed 60
power cut
disk 1 insert
power on
check 0 0 131072 pattern:2
disk 0 insert
wait 0 ok 60
check 0 0 131072 pattern:2
END
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64 spare 2
write 0 0 131072 pattern:1
disk 0 pull
sleep 60
disk 1 pull
wait 0 degraded 60
write 0 0 131072 pattern:2
disk 2 pull
wait 0 failed 60
disk 2 insert
stop
start
check 0 0 131072 pattern:2
disk 0 replace
disk 1 replace
wait 0 ok 60
check 0 0 131072 pattern:2
END
# With the power on, the spare that alone has the newest data is accepted before older disks are back.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64 spare 2
write 0 0 131072 pattern:1
disk 1 pull
sleep 60
disk 0 pull
sleep 20
write 0 0 131072 pattern:2
disk 2 pull
sleep 5
disk 2 insert
sleep 20
accept 0
check 0 0 131072 pattern:2
power cut
disk 0 insert
disk 1 insert
power on
check 0 0 131072 pattern:2
END
# A good disk was exchanged beside a failed one.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64
create 1 raid1 2-3 size 64
write 0 0 131072 pattern:1
disk 2 pull
wait 1 degraded 60
sleep 1
power cut
disk 0 replace
power on
power cut
disk 0 pull
power on
disk 0 insert
wait 0 rebuilding 60
wait 0 ok 60
check 0 0 131072 pattern:1
END
# The same with the old disk at hand, which is as good as before.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64
create 1 raid1 2-3 size 64
write 0 0 131072 pattern:1
disk 2 pull
wait 1 degraded 60
sleep 1
power cut
disk 0 swap
power on
power cut
disk 0 swap
power on
disk 1 pull
wait 0 degraded 60
check 0 0 131072 pattern:1
END
# The old disk itself is called exchanged, since another was tried in its bay.
run 0 ok SCRIPT <<'END'
create 0 raid1 0-1 size 64 spare 2
create 1 raid0 3 size 64
disk 1 pull
sleep 60
disk 0 hang
write 0 0 131072 pattern:1
disk 2 pull
sleep 3
disk 2 insert
sleep 20
disk 1 swap
sleep 20
power cut
disk 1 swap
power on
power cut
disk 1 pull
power on
check 0 0 131072 pattern:1
disk 1 insert
wait 0 ok 60
check 0 0 131072 pattern:1
END
# It keeps until another day.
run 0 ok SCRIPT <<'END'
create 0 raid0 0-1 size 64
write 0 0 131072 pattern:1
check 0 0 131072 pattern:1
disk 0 swap
END
keep=$made run 0 ok SCRIPT <<'END'
power cut
disk 0 swap
power on
check 0 0 131072 pattern:1
END

run 1 "error: U00 has failed. It needs the disk back that was D001 (bay 2), serial number SIM100001001: \
switch off, put it there, and start. If you can't, read docs/recovery.md." SCRIPT <<'END'
create 0 raid0 0-1 size 64
sleep 20
disk 1 pull
wait 0 failed 60
accept 0
END
# A later unit asks for a disk of its own.
run 1 "error: U00 has failed. It needs the disk back that was D001 (bay 2), serial number SIM100001002: \
switch off, put it there, and start. If you can't, read docs/recovery.md." SCRIPT <<'END'
create 0 raid0 0-1 size 64
sleep 20
disk 1 pull
wait 0 failed 60
delete 0
disk 1 replace
sleep 20
create 0 raid0 0-1 size 64
disk 1 pull
wait 0 failed 60
accept 0
END
# A disk that was rebuilt only in part isn't declared good by mistake.
run 1 "error: U00 has failed. It needs the disk back that was D002 (bay 3), serial number SIM100002001: \
switch off, put it there, and start. If you can't, read docs/recovery.md. \`accept 0 anyway\` goes on with \
data that may be old or damaged." SCRIPT <<'END'
create 0 raid5 0-2 size 64
write 0 0 131072 pattern:1
disk 1 replace
wait 0 rebuilding 60
disk 2 pull
wait 0 failed 60
accept 0
END
keep=$made run 0 ok SCRIPT <<'END'
check 0 0 131072 pattern:1
END
# Nor is a copy with older data, which the controller can't tell from its original.
run 0 '0     raid1  10 MiB  ok     0,1      -       -        128    on     not yet' '--disks 4 --size 64 SCRIPT' <<'END'
disk 3 swap
create 0 raid1 0-1 size 10
END
for bay in 1 3; do
  cp "$made/disk-1" "$made/disk-$bay.kept"
  cp "$made/disk-1.label" "$made/disk-$bay.kept.label"
done
keep=$made run 1 "error: U00 has failed. Leave out all disks that were missing or being rebuilt before: \
\`show events\` names them. Then accept it. \`accept 0 anyway\` goes on with data that may be old or \
damaged." SCRIPT <<'END'
disk 3 swap
sleep 20
disk 0 pull
wait 0 degraded 60
write 0 0 1 pattern:2
disk 1 swap
sleep 20
accept 0
END
# Nobody throws away the disk that alone has the newest data.
shows="D001 may have data that no other disk has" run 0 \
  '3     4    SIMULATED DISK  4096 MiB  -     unused' SCRIPT <<'END'
create 0 raid1 0-1 size 64
disk 0 pull
wait 0 degraded 60
write 0 0 1 pattern:1
power cut
disk 1 pull
disk 0 insert
power on
power cut
disk 1 insert
power on
status
END
# A disk that no unit uses may be all that is left of another server's.
run 1 'error: disk 3 has a part of a unit: add `anyway` to overwrite it' SCRIPT <<'END'
create 0 raid1 0-1 size 64
create 1 raid1 2-3 size 64
disk 3 pull
wait 1 degraded 60
delete 1
disk 3 insert
sleep 20
create 1 raid0 3
END
# A disk that has just come may have a part of a unit. It becomes no spare until that can be read.
run 1 "error: the controller can't use disk 3: see \`status\`. A new one takes 12 seconds." SCRIPT <<'END'
create 0 raid1 0-1 size 64
create 1 raid0 3 size 64
disk 3 pull
wait 1 failed 60
delete 1
disk 3 insert
spare 0 3
END
run 1 "error: disk 3 can't be read" '--disks 4 --size 64 SCRIPT' <<'END'
disk 3 bad 65536 65536
create 0 raid0 3
END
run 1 'error: the unit has failed' SCRIPT <<'END'
create 0 raid0 0-1 size 64
disk 1 pull
wait 0 failed 60
wait 0 ok
END
run 0 '00:00:00  State change, logical drive 0, new state=OK' SCRIPT <<'END'
create 0 raid0 0 size 64
events
events
END
run 0 'Without a time it waits for ever.' SCRIPT <<'END'
help wait
exit
status
END

# Six disks are still six at the next start.
run 0 '0     raid0  100 MiB  ok     4,5      -       -        128    on     -' '--disks 6 SCRIPT' <<'END'
create 0 raid0 4-5 size 100
END
keep=$made run 0 '5     -    SIMULATED DISK  4096 MiB  -     member of unit 0' '--backplane none SCRIPT' <<'END'
status
END
run 1 'error: a disk has 64 MiB at least' '--size 32' </dev/null

# Room behind the end of the smaller disk is none for both.
run 0 '' '--disks 1 --size 64 SCRIPT' </dev/null
keep=$made run 0 '2     raid1  32 MiB  ok     0,1      -       -        128    on     not yet' '--disks 2 --size 256 SCRIPT' <<'END'
create 0 raid0 1 size 100
create 1 raid0 1 size 20
delete 0
create 2 raid1 0-1
END

# The server's management processor sees the same unit.
run 0 '0020: 32 2E 30 32' SCRIPT <<'END'
mailbox ctlr 12 00 00 00 24 00 in 36
END

exit $failed
