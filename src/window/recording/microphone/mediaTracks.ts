const TRACK_READY_TIMEOUT_MS = 600;

/** A suspended input can come back muted and yield nothing but silence; a new one may still be waking up. */
export function waitForTrackReady(track: MediaStreamTrack | undefined): Promise<boolean> {
  if (track?.readyState !== 'live') return Promise.resolve(false);
  if (!track.muted) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = () => {
      clearTimeout(timer);
      track.removeEventListener('unmute', settle);
      track.removeEventListener('ended', settle);
      resolve(track.readyState === 'live' && !track.muted);
    };
    const timer = setTimeout(settle, TRACK_READY_TIMEOUT_MS);
    track.addEventListener('unmute', settle);
    track.addEventListener('ended', settle);
  });
}

export function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** What the log tells of the microphone that a recording has opened. */
export function describeMicrophone(stream: MediaStream) {
  const [track] = stream.getAudioTracks();
  const { deviceId, sampleRate, channelCount } = track?.getSettings() ?? {};
  const { label, muted, readyState } = track ?? {};
  return { label, deviceId: deviceId?.slice(0, 20), sampleRate, channelCount, muted, readyState };
}
