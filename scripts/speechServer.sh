# Gives the application a local speech server that fits the machine. Sourced after common.sh.
# shellcheck shell=bash

# With a speech model on the machine the real server is built. Without one a small English recogniser takes its place,
# with a models folder of its own, so that the first dictation works at once.
models=${ORVANE_CACHE_ROOT:-${XDG_CACHE_HOME:-$HOME/.cache}/orvane}
small_recogniser=$PWD/build/small-recogniser

# What was downloaded while the small recogniser stood in belongs to the real server.
adopt_downloaded_models() {
  local folder whole=(-mindepth 1 -maxdepth 1 -size +0 -not -name '*.tmp' -not -name 'temp-extract-*')
  for folder in "$small_recogniser"/cache/*-models; do
    [ -n "$(find "$folder" "${whole[@]}" -print -quit 2>/dev/null)" ] || continue
    mkdir -p "$models/${folder##*/}"
    find "$folder" "${whole[@]}" -exec mv -n -t "$models/${folder##*/}" {} +
  done
}

has_speech_model() {
  adopt_downloaded_models
  compgen -G "$models/*models/*" >/dev/null
}

prepare_speech_server() {
  if has_speech_model; then
    scripts/buildWhisperServer.sh
    return
  fi
  say 'No speech model is on this machine yet: a small English recogniser stands in until one is there.'
  export ORVANE_RESOURCES=$small_recogniser
  export ORVANE_CACHE_ROOT=$ORVANE_RESOURCES/cache
  if stale "$ORVANE_RESOURCES/bin/whisper-server" tests/servers src/shared; then
    npx tsx tests/servers/installSmallRecogniser.ts "$ORVANE_RESOURCES" >/dev/null
  fi
  mkdir -p "$ORVANE_CACHE_ROOT/whisper-models"
  touch "$ORVANE_CACHE_ROOT/whisper-models/ggml-base.bin"
}
