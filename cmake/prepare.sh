# Sourced by ./run and ./test: installs what is missing and builds. Goes to the repository's root.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

install_packages() {
  local wanted missing
  wanted=$(grep -v '^#' packages.txt)
  missing=$(for package in $wanted; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || echo "$package"
  done)
  [ -z "$missing" ] && return
  echo "Installing $(echo "$missing" | wc -l) packages…"
  local as_root=()
  [ "$(id -u)" = 0 ] || as_root=(sudo)
  "${as_root[@]}" apt-get update -qq
  # shellcheck disable=SC2086
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# build PRESET [TARGET…]: quiet when it works, the whole output when it does not.
build() {
  local preset=$1 log
  shift
  log=$(mktemp)
  echo "Building ($preset)…$([ -d "build/$preset" ] || echo " The first time takes some minutes.")"
  if ! { cmake --preset "$preset" && cmake --build "build/$preset" ${1:+--target "$@"}; } >"$log" 2>&1; then
    grep -E 'error:|FAILED|Error' "$log" | head -40 >&2
    echo "The build failed; all of its output is in $log." >&2
    exit 1
  fi
  rm "$log"
}

install_packages
