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

our_recording() {
  pactl list source-outputs | awk -v line="application.process.id = \"$$\"" \
    '/^Source Output #/ { id = substr($3, 2) } index($0, line) { print id }'
}

# 1 where nothing plays but a screen reader, which speaks to the user alone.
is_reader_alone() {
  pactl list sink-inputs | awk '
    function count() { if (plays) { if (reads) readers++; else others++ } plays = reads = 0 }
    /^Sink Input #/ { count() }
    /Corked: no/ { plays = 1 }
    /application.name = "speech-dispatcher/ { reads = 1 }
    END { count(); print (readers && !others) ? 1 : 0 }'
}

# A screen reader's voice would make a meeting of each note that its user writes.
leave_reader_out() {
  pactl set-source-output-mute "$(our_recording)" "$(is_reader_alone)"
}

# The server leaves a recording with the output that it began on, and moves it to a microphone when that output
# is unplugged. So at each change of the default it is sent after it.
follow_server() {
  # The server may begin it as silent as the last one has ended
  while kill -0 $$ && [ -z "$(our_recording)" ]; do sleep 0.1; done
  leave_reader_out
  while read -r event; do
    case $event in
    *"'change' on server"*) pactl move-source-output "$(our_recording)" @DEFAULT_MONITOR@ ;;
    *' on sink-input '*) leave_reader_out ;;
    esac
  done
}

# Recording from @DEFAULT_MONITOR@ is not the same: older versions of PipeWire know that name only when a recording is
# moved, and otherwise take the microphone without a word.
monitor_of_default_output() {
  echo "$(pactl info | sed -n 's/^Default Sink: //p').monitor"
}

export LC_ALL=C.UTF-8 LANGUAGE=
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
  setpriv --pdeathsig TERM pactl subscribe 2>/dev/null | follow_server >/dev/null 2>&1 &
  # With exec the process keeps the id by which meeting detection knows it as ours.
  # Without a latency the server gathers two seconds of sound before it hands over any.
  exec parec --device="$(monitor_of_default_output)" --format=s16le --rate=24000 --channels=1 --latency-msec=40 \
    --client-name=Orvane --stream-name='Meeting sound'
  ;;
*)
  echo "usage: $0 probe|start" >&2
  exit 2
  ;;
esac
