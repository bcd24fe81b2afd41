import { useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import type { SessionOptions } from '../../recording/session/sessionOptions.ts';
import { type AudioRecording, useAudioRecording } from '../../recording/session/useAudioRecording.ts';
import { useAssistantPanel } from './assistant/useAssistantPanel.ts';
import { AssistantChatPanel, VoicePanels } from './panels.ts';
import type { useResizeCoordinator } from './sizing/useResizeCoordinator.ts';
import { useLiveTranscriptPanel } from './transcript/useLiveTranscriptPanel.ts';

function abandonCommand(session: AudioRecording): void {
  if (!session.isAssistantVoice) return;
  if (session.isRecording || session.isPreparing) session.cancelRecording();
  else if (session.isProcessing) session.cancelProcessing();
}

/** The window's dictation, joined to the two panels that can open above its pill. */
export function useDictationWithPanels(
  options: SessionOptions,
  sizes: ReturnType<typeof useResizeCoordinator>,
  showsError: boolean,
) {
  const latestSession = useRef<AudioRecording>(null);
  const assistant = useAssistantPanel(
    {
      makeRoom: () => sizes.requestMainWindowSize('ASSISTANT'),
      abandonCommand: () => latestSession.current && abandonCommand(latestSession.current),
    },
    showsError,
  );
  const { lifecycle } = assistant;
  const [assistantOpenRef] = useState(() => ({
    get current() {
      return lifecycle.claimsWindow;
    },
  }));

  const session: AudioRecording = useAudioRecording({
    ...options,
    assistantOpenRef,
    onAssistantCommand: lifecycle.handleCommand,
    getAssistantSelectionContext: () => lifecycle.selection,
    onDictationError(error) {
      lifecycle.noteDictationError(error);
      liveTranscript.dismissForError();
    },
    onShowTranscript: (text) =>
      lifecycle.claimsWindow
        ? bridge.showAgentDictationFinalTranscript(text)
        : liveTranscript.showFinalText(text),
  });
  latestSession.current = session;
  const liveTranscript = useLiveTranscriptPanel(
    { resizeToContent: sizes.resizeToContent, isAssistantOpen: () => lifecycle.claimsWindow },
    session,
  );

  // While the user speaks, and while the window grows
  const expectsAssistant = session.isAssistantVoice || assistant.claimsWindow;
  useEffect(() => {
    if (expectsAssistant) for (const part of [VoicePanels, AssistantChatPanel]) part.preload();
  }, [expectsAssistant]);

  return { session, assistant, liveTranscript };
}
