import { useEffect, useLayoutEffect, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';
import {
  type DictationActivity,
  LiveTranscript,
  type LiveTranscriptNeeds,
  NO_TRANSCRIPT,
} from './liveTranscript.ts';

export type LiveTranscriptPanel = ReturnType<typeof useLiveTranscriptPanel>;

/** The needs are read once. */
export function useLiveTranscriptPanel(
  needs: Omit<LiveTranscriptNeeds, 'show'>,
  { isRecording, isProcessing, isAssistantVoice }: DictationActivity,
) {
  const [state, show] = useState(NO_TRANSCRIPT);
  const [transcript] = useState(() => new LiveTranscript({ ...needs, show }));
  useEffect(() => transcript.listen(bridge), [transcript]);
  useLayoutEffect(
    () => transcript.follow({ isRecording, isProcessing, isAssistantVoice }),
    [transcript, isRecording, isProcessing, isAssistantVoice],
  );
  const { requestHeight, close, collapse, reopen, holdFinal, showFinalText, dismissForError } = transcript;
  return { ...state, requestHeight, close, collapse, reopen, holdFinal, showFinalText, dismissForError };
}
