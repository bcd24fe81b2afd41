# Gives the application the local servers that fit the machine. Sourced after common.sh.
# shellcheck shell=bash

models=${ORVANE_CACHE_ROOT:-${XDG_CACHE_HOME:-$HOME/.cache}/orvane}
small_recogniser=$PWD/build/small-recogniser
model_host=${ORVANE_DOWNLOAD_URL:-https://huggingface.co}

# What was downloaded while the small recogniser stood in belongs to the real server.
adopt_downloaded_models() {
  local model
  for model in "$small_recogniser"/whisper-models/*.bin; do
    [ -s "$model" ] || continue
    mkdir -p "$models/whisper-models"
    mv -n "$model" "$models/whisper-models/"
  done
}

has_speech_model() {
  compgen -G "$models/whisper-models/*.bin" >/dev/null || compgen -G "$models/parakeet-models/*/tokens.txt" >/dev/null
}

# Any answer counts: a host of the user's own need not have a front page.
model_host_answers() { curl --silent --head --max-time 4 --output /dev/null "$model_host/"; }

# Lets the speech server skip silence, for users who ask for that. Without it the server hears everything.
fetch_voice_activity_model() {
  local name=ggml-silero-v5.1.2.bin digest=29940d98d42b91fbd05ce489f3ecf7c72f0a42f027e4875919a28fb4c04ea2cf
  local model=resources/bin/whisper-vad/$name address=$model_host/ggml-org/whisper-vad/resolve/main/$name
  [ -z "${ORVANE_DOWNLOAD_URL:-}" ] || address=$model_host/models/${digest:0:12}/$name
  [ ! -e "$model" ] || return 0
  curl --silent --fail --location --max-time 120 --create-dirs --output "$model.$$" "$address" &&
    echo "$digest  $model.$$" | sha256sum --check --status && mv "$model.$$" "$model" || rm -f "$model.$$"
}

# Only where no speech model is and none can be had does a small English recogniser take the real server's place.
speech_model_can_be_had() {
  adopt_downloaded_models
  has_speech_model || model_host_answers
}

prepare_speech_server() {
  if speech_model_can_be_had; then
    fetch_voice_activity_model &>/dev/null &
    scripts/buildWhisperServer.sh
    return
  fi
  say 'No speech model is on this machine, and none can be downloaded now: a small English recogniser stands in.'
  install_packages "${recogniser_packages[@]}"
  export ORVANE_SMALL_RECOGNISER=$small_recogniser
  if stale "$small_recogniser/bin/whisper-server" tests/servers src/shared; then
    npx tsx tests/servers/installSmallRecogniser.ts "$small_recogniser" >/dev/null
  fi
  mkdir -p "$small_recogniser/whisper-models"
  touch "$small_recogniser/whisper-models/ggml-base.bin"
}

# Takes minutes, so it goes on beside the running application, with what the user's work leaves over. In a session of
# its own the kernel would give it an equal share of the processor, whatever its priority.
prepare_language_model_server() {
  (nohup nice -n 19 ionice -c 3 -t scripts/buildLlamaServer.sh </dev/null &>>build/llama-server.out &)
}
