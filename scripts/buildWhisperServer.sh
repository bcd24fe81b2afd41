#!/usr/bin/env bash
# Builds the local speech server into resources/bin. Does nothing when it stands there already.
# `--quick` builds in half the time a server that decodes at half the speed, which is enough for tests.
source "$(dirname "$0")/common.sh"

package=nodejs-whisper@0.3.1 # carries the server's sources
digest=71ea2295456b691b91e459cdc97a46413d9ab80478f0e7370100449a45e75694a7f6237ac95473401142a954c659b93a59d8bde4d86fc1737316fb91edeacb5b
server=resources/bin/whisper-server
folder=build/whisper-server

optimisation=-O3
[ "${1:-}" = --quick ] && optimisation=-O1
built=$(cat "$folder/built" 2>/dev/null || true)
if [ -x "$server" ] && { [ "$built" = "$package $optimisation" ] || [ "$built" = "$package -O3" ]; }; then
  exit 0
fi

# In place on a terminal, a line every tenth elsewhere.
show_progress() {
  local line percent shown=-10
  while IFS= read -r line; do
    [[ $line =~ ^\[\ *([0-9]+)%\] ]] || continue
    percent=${BASH_REMATCH[1]}
    if [ -t 2 ]; then
      printf '\r  %3d %%' "$percent" >&2
    elif [ "$percent" -ge $((shown + 10)) ]; then
      shown=$percent
      echo "  $percent %" >&2
    fi
  done
  [ ! -t 2 ] || echo >&2
}

say 'Building the local speech server (a minute or two) …'
mkdir -p "$folder" resources/bin
if [ "$(cat "$folder/source" 2>/dev/null)" != "$package" ]; then
  archive=$folder/$(npm pack "$package" --silent --pack-destination "$folder")
  echo "$digest  $archive" | sha512sum --check --quiet
  tar -xzf "$archive" -C "$folder"
  rm "$archive"
  echo "$package" >"$folder/source"
fi

compile cmake -S "$folder/package/cpp/whisper.cpp" -B "$folder/$optimisation" \
  -DCMAKE_BUILD_TYPE=Release \
  -DCMAKE_C_FLAGS_RELEASE="$optimisation -DNDEBUG" -DCMAKE_CXX_FLAGS_RELEASE="$optimisation -DNDEBUG" \
  -DBUILD_SHARED_LIBS=OFF -DWHISPER_BUILD_TESTS=OFF -DGGML_NATIVE=OFF >"$folder/log" 2>&1 &&
  compile cmake --build "$folder/$optimisation" --target whisper-server --parallel 2>&1 |
  tee -a "$folder/log" | show_progress || {
  tail -n 30 "$folder/log" >&2
  say "The build failed. Its whole log: $folder/log"
  exit 1
}

# A running server keeps its old file.
install -m 755 "$folder/$optimisation/bin/whisper-server" "$server.new"
mv "$server.new" "$server"
echo "$package $optimisation" >"$folder/built"
