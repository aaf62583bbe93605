# Installs what the build needs and this machine lacks, by Debian package name. Arguments name
# further packages.
set -euo pipefail
missing=()
for package in g++ cmake ccache ninja-build libgtest-dev libgmock-dev libbenchmark-dev "$@"; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
  sudo=$([ "$(id -u)" = 0 ] || echo sudo)
  $sudo apt-get update -qq
  $sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq "${missing[@]}"
fi
