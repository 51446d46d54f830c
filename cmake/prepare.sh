# Sourced by all scripts that build Plom: changes to the repository's root, installs missing packages and defines
# `build`.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

# install_packages FILE: installs the Debian packages that FILE lists, unless they are there.
install_packages() {
  local wanted missing
  wanted=$(grep -v '^#' "$1")
  missing=$(for package in $wanted; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || echo "$package"
  done)
  [ -z "$missing" ] && return
  local as_root=()
  if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || { echo "Packages are missing. Root has to install them: apt-get install" $missing >&2; exit 1; }
    as_root=(sudo)
  fi
  echo "Installing $(echo "$missing" | wc -l) packages…" >&2
  "${as_root[@]}" apt-get update -qq
  # shellcheck disable=SC2086
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# build PRESET [TARGET…]: prints one line, and the errors if the build fails. Writes only to stderr, because the caller
# may start a program next whose stdout is used.
build() {
  local preset=$1 log made_in fresh=
  shift
  log=$(mktemp)
  made_in=$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "build/$preset/CMakeCache.txt" 2>/dev/null || true)
  [ -z "$made_in" ] || [ "$made_in" -ef "build/$preset" ] || fresh=--fresh  # the repository was moved or copied since the last build
  echo "Building ($preset)…$([ -d "build/$preset" ] || echo " The first time takes some minutes.")" >&2
  if ! { cmake --preset "$preset" $fresh && cmake --build "build/$preset" ${1:+--target "$@"}; } >"$log" 2>&1; then
    grep -E 'error:|FAILED|Error' "$log" | head -40 >&2
    echo "The build failed; all of its output is in $log." >&2
    exit 1
  fi
  rm "$log"
}

install_packages packages.txt
