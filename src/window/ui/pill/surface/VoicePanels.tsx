/*
 * Gives the one surface to either the assistant or the live transcript. The open and mounted flags
 * of both go through a single resolver, and the resulting mode picks the label, hides or shows the
 * chat and decides whether the transcript view is rendered. Wanted heights flow back to the
 * transcript, and the end of the closing fade to the assistant's lifecycle.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { HorizontalDirection } from '../../../../shared/windows/pillPosition.ts';
import type { AssistantPanel } from '../assistant/useAssistantPanel.ts';
import { resolveLiveTranscriptEntrancePresentation } from '../presentation/liveTranscriptEntrance.ts';
import { resolveVoicePanelCorePresentation } from '../presentation/pillSurface.ts';
import { LiveTranscriptPanelView } from '../transcript/LiveTranscriptPanelView.tsx';
import type { LiveTranscriptPanel } from '../transcript/useLiveTranscriptPanel.ts';
import { VoiceModePanelCore } from './VoiceModePanelCore.tsx';

interface VoicePanelsProps {
  transcript: LiveTranscriptPanel;
  /** A plain dictation is being worked on. */
  processing: boolean;
  direction: HorizontalDirection;
  /**
   * Without it, its open and mounted flags count as false and the children are not rendered.
   */
  assistant?: AssistantPanel;
  /** The assistant's chat. */
  children?: ReactNode;
}

/** The surface above a pill, with whichever of the two panels has it. */
export function VoicePanels({ transcript, processing, direction, assistant, children }: VoicePanelsProps) {
  const { t } = useTranslation();
  // The mode can be the transcript while the assistant is still mounted. The chat is then hidden
  // and not unmounted, so its React state outlasts the dictation.
  const { mode, open } = resolveVoicePanelCorePresentation({
    assistantOpen: assistant?.open ?? false,
    assistantMounted: assistant?.mounted ?? false,
    liveTranscriptOpen: transcript.open,
    liveTranscriptMounted: transcript.mounted,
  });
  return (
    <VoiceModePanelCore
      mode={mode}
      open={open}
      closing={assistant?.closing}
      stage={resolveLiveTranscriptEntrancePresentation(transcript.entrancePhase).coreStage}
      horizontalDirection={direction}
      label={t(mode === 'assistant' ? 'settingsPage.agentConfig.title' : 'transcriptionPreview.label')}
      measurementRevision={transcript.measurementText}
      onPreferredHeightChange={transcript.requestHeight}
      onClosingFadeComplete={assistant?.lifecycle.completeContentFade}
    >
      {assistant?.mounted && (
        // A dictation may need the surface while an answer is still made unseen
        <div className="panel-surface-chat" hidden={mode !== 'assistant'}>
          {children}
        </div>
      )}
      {mode === 'live-transcript' && (
        <LiveTranscriptPanelView transcript={transcript} processing={processing} />
      )}
    </VoiceModePanelCore>
  );
}
