# Gives the application a local speech server that fits the machine. Sourced after common.sh.
# shellcheck shell=bash

# With a speech model on the machine the real server is built. Without one a small English recogniser takes its place,
# with a models folder of its own, so that the first dictation works at once.
has_speech_model() {
  compgen -G "${ORVANE_CACHE_ROOT:-${XDG_CACHE_HOME:-$HOME/.cache}/orvane}/*models/*" >/dev/null
}

prepare_speech_server() {
  if has_speech_model; then
    scripts/buildWhisperServer.sh
    return
  fi
  export ORVANE_RESOURCES=$PWD/build/small-recogniser
  export ORVANE_CACHE_ROOT=$ORVANE_RESOURCES/cache
  if stale "$ORVANE_RESOURCES/bin/whisper-server" tests/servers src/shared; then
    npx tsx tests/servers/installSmallRecogniser.ts "$ORVANE_RESOURCES" >/dev/null
  fi
  mkdir -p "$ORVANE_CACHE_ROOT/whisper-models"
  touch "$ORVANE_CACHE_ROOT/whisper-models/ggml-base.bin"
}
