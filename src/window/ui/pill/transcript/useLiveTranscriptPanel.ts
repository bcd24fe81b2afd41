/*
 * Ties one transcript card to a component's life. The card keeps the logic and calls show with
 * each new state, which renders the component; the dictation's activity flows the other way
 * through follow.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';
import {
  type DictationActivity,
  LiveTranscriptCard,
  type LiveTranscriptCardNeeds,
  NO_TRANSCRIPT,
} from './liveTranscriptCard.ts';

export type LiveTranscriptPanel = ReturnType<typeof useLiveTranscriptPanel>;

/** The needs are read once. */
export function useLiveTranscriptPanel(
  needs: Omit<LiveTranscriptCardNeeds, 'show'>,
  { isRecording, isProcessing, isAssistantVoice }: DictationActivity,
) {
  const [state, show] = useState(NO_TRANSCRIPT);
  // The initializer runs for the first render only, so the same card serves all later ones.
  const [transcript] = useState(() => new LiveTranscriptCard({ ...needs, show }));
  useEffect(() => transcript.listen(bridge), [transcript]);
  // A layout effect, so the old words are cleared before the browser paints the new recording.
  useLayoutEffect(
    () => transcript.follow({ isRecording, isProcessing, isAssistantVoice }),
    [transcript, isRecording, isProcessing, isAssistantVoice],
  );
  // These are arrow functions held in fields, so they keep their card when taken off it and stay
  // the same between renders.
  const { requestHeight, close, collapse, reopen, holdFinal, showFinalText, dismissForError } = transcript;
  return { ...state, requestHeight, close, collapse, reopen, holdFinal, showFinalText, dismissForError };
}
