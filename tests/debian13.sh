# A Debian 13 in a folder, for tests that need one of their own. Sourced after common.sh.
# shellcheck shell=bash

# Takes the folder and mmdebstrap's options. The mirror that this machine uses serves that release, too.
make_debian_13() {
  local system=$1 mirror
  shift
  install_packages mmdebstrap
  rm -rf "$system"
  mkdir -p "${system%/*}"
  # Without its lists apt cannot tell whose mirrors it knows
  compgen -G '/var/lib/apt/lists/*Release' >/dev/null || apt-get -q update >/dev/null
  # shellcheck disable=SC2016
  mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Created-By: Packages' 'Label: Debian' 'Component: main' | head -n 1)
  mmdebstrap --mode=root --variant=apt --dpkgopt='path-exclude=/usr/share/man/*' "$@" \
    trixie "$system" "deb $mirror trixie main" &>"$system.log" || {
    tail -n 20 "$system.log" >&2
    stop "Debian 13 could not be set up. The whole log: $system.log"
  }
}
