import { useLayoutEffect, useRef, useState } from 'react';
import { getListeningEntranceTimeline, type ListeningEntrancePhase } from './listeningEntrance.ts';

/** Runs the entrance at each start of a recording. What happens around it later does not start it again. */
export function useListeningEntrancePhase(
  isRecording: boolean,
  options: { afterAssistantFooterHandoff?: boolean } = {},
): ListeningEntrancePhase {
  const [phase, setPhase] = useState<ListeningEntrancePhase>('idle');
  const latest = useRef(options);
  latest.current = options;

  useLayoutEffect(() => {
    if (!isRecording) {
      setPhase('idle');
      return;
    }
    const { expandAtMs, settleAtMs, waveformAtMs } = getListeningEntranceTimeline(latest.current);
    setPhase('thinking');
    const timers = [
      setTimeout(setPhase, expandAtMs, 'expanding'),
      setTimeout(setPhase, settleAtMs, 'settled'),
      setTimeout(setPhase, waveformAtMs, 'waveform'),
    ];
    return () => timers.forEach(clearTimeout);
  }, [isRecording]);
  return phase;
}
