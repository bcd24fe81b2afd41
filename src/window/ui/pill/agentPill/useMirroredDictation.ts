import { useCallback, useEffect, useRef, useState } from 'react';
import type { AgentDictationPillState } from '../../../../shared/bridge/windowRecords.ts';
import { bridge } from '../../../bridge/index.ts';

const AT_FIRST: AgentDictationPillState = {
  lifecycle: 'idle',
  interactive: true,
  horizontalDirection: 'left',
};

/** The other pill's dictation as the service tells it. Its level draws nothing anew. */
export function useMirroredDictation() {
  const [state, setState] = useState(AT_FIRST);
  const level = useRef<number>(null);

  useEffect(() => {
    const mirror = (told: AgentDictationPillState) => {
      if (told.lifecycle !== 'recording') level.current = null;
      setState(told);
    };
    const stops = [
      bridge.onAgentDictationPillStateChanged(mirror),
      bridge.onAgentDictationPillAudioLevelChanged((told) => {
        level.current = told;
      }),
    ];
    // Without an answer the next push tells it
    bridge.getAgentDictationPillState().then(mirror, () => undefined);
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  return {
    direction: state.horizontalDirection,
    interactive: state.interactive,
    isRecording: state.lifecycle === 'recording',
    isProcessing: state.lifecycle === 'processing',
    isPreparing: state.lifecycle === 'preparing',
    isAssistantVoice: false,
    getAudioLevel: useCallback(() => level.current, []),
  };
}
