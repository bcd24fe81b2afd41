#!/bin/sh
# Records what the computer plays, from PulseAudio or PipeWire.
#   probe   answers one JSON object: whether it can
#   start   writes the samples (24 kHz, one channel, 16 bits); its status goes to the error output as JSON lines

# Prints why nothing can be recorded, if so.
obstacle() {
  if ! command -v parec >/dev/null || ! command -v pactl >/dev/null; then
    echo 'parec and pactl are not installed (package pulseaudio-utils).'
  elif ! pactl info >/dev/null 2>&1; then
    echo 'No sound server is running.'
  fi
}

reason=$(obstacle)
case ${1:-} in
probe)
  if [ -n "$reason" ]; then
    printf '{"ok":false,"error":"%s"}\n' "$reason"
  else
    echo '{"ok":true,"supportsSystemAudio":true,"supportsNativeCapture":true,"source":"default-monitor"}'
  fi
  ;;
start)
  if [ -n "$reason" ]; then
    printf '{"type":"error","code":"unavailable","message":"%s"}\n' "$reason" >&2
    exit 1
  fi
  echo '{"type":"start"}' >&2
  # With exec the process keeps the id by which meeting detection knows it as ours.
  # Without a latency the server gathers two seconds of sound before it hands over any.
  exec parec --device=@DEFAULT_MONITOR@ --format=s16le --rate=24000 --channels=1 --latency-msec=40 \
    --client-name=Orvane --stream-name='Meeting sound'
  ;;
*)
  echo "usage: $0 probe|start" >&2
  exit 2
  ;;
esac
