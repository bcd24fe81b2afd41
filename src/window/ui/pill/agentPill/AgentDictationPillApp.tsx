import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { VOICE_PILL_FOOTPRINT } from '../../../../shared/windows/pillFootprint.ts';
import { bridge } from '../../../bridge/index.ts';
import { VoicePillControl } from '../drawing/VoicePillControl.tsx';
import { VoicePanels } from '../panels.ts';
import { PillCancelControl } from '../parts/PillCancelControl.tsx';
import { PillLayer } from '../parts/PillLayer.tsx';
import { NO_ASSISTANT, resolvePillView } from '../pillView.ts';
import { resolveVoicePillDock, resolveVoicePillTravelMs } from '../presentation/pillDock.ts';
import { useListeningEntrancePhase } from '../presentation/useListeningEntrancePhase.ts';
import { useLiveTranscriptPanel } from '../transcript/useLiveTranscriptPanel.ts';
import { useMeetingRecorded } from '../useMeetingRecorded.ts';
import { useMirroredDictation } from './useMirroredDictation.ts';
import '../dictationWindow.css';

type Dictation = ReturnType<typeof useMirroredDictation>;

function useAgentPillTranscript(dictation: Dictation) {
  const transcript = useLiveTranscriptPanel(
    { resizeToContent: bridge.resizeAgentDictationPillToContent, isAssistantOpen: () => false },
    dictation,
  );
  const { showFinalText, close } = transcript;
  const hasWindow = transcript.claimsWindow || transcript.mounted;
  useEffect(() => bridge.onAgentDictationPillFinalTranscript(showFinalText), [showFinalText]);
  useEffect(() => {
    if (!hasWindow) void bridge.resizeAgentDictationPillToContent(null);
  }, [hasWindow]);
  useEffect(() => {
    if (!dictation.interactive) close();
  }, [dictation.interactive, close]);
  return transcript;
}

function labelKeyOf({ isRecording, isProcessing, isPreparing }: Dictation): string {
  if (isRecording) return 'app.mic.recording';
  return isProcessing || isPreparing ? 'app.mic.processing' : 'app.mic.clickToSpeak';
}

/** The pill that shows a plain dictation beside the open assistant. It records nothing: the service relays its clicks. */
export function AgentDictationPillApp() {
  const { t } = useTranslation();
  const dictation = useMirroredDictation();
  const isMeetingRecorded = useMeetingRecorded();
  const { direction, isRecording, isProcessing } = dictation;
  const transcript = useAgentPillTranscript(dictation);
  const [hovered, setHovered] = useState(false);
  const [cancelSkinFused, setCancelSkinFused] = useState(false);
  const pill = useRef<HTMLDivElement>(null);

  const captures = hovered || transcript.mounted;
  useEffect(() => void bridge.setAgentDictationPillInteractivity(captures), [captures]);
  // A window that is put away never sees the pointer leave
  useEffect(() => bridge.onPreviewHide(() => setHovered(false)), []);

  const view = resolvePillView({
    activity: { ...dictation, micCaptureStatus: 'active' },
    hovered: hovered && dictation.interactive,
    entrancePhase: useListeningEntrancePhase(isRecording),
    assistant: NO_ASSISTANT,
    liveTranscript: transcript,
    dictationErrorSuppressed: false,
    panelReturnResizeActive: false,
  });
  const takesClicks = dictation.interactive && view.pillInteractive;
  const activate = view.canReopenLiveTranscript
    ? transcript.reopen
    : () => void bridge.toggleAgentPanelDictation();
  const footprint = VOICE_PILL_FOOTPRINT[view.isCompact ? 'recording' : 'idle'];

  return (
    <div className="dictation-window">
      {(transcript.claimsWindow || transcript.mounted) && (
        <VoicePanels transcript={transcript} processing={isProcessing} direction={direction} />
      )}
      <PillLayer
        dock={resolveVoicePillDock({
          liveTranscriptOpen: transcript.open,
          liveTranscriptEntrancePhase: transcript.entrancePhase,
          assistantOpen: false,
          panelStartPosition: `bottom-${direction}`,
        })}
        travelMs={resolveVoicePillTravelMs(transcript.entrancePhase)}
        suppressed={false}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the pointer only changes how the pill looks */}
        <div
          className="pill-presence"
          data-side={transcript.open ? 'left' : direction}
          onMouseEnter={() => setHovered(true)}
          onMouseLeave={() => setHovered(false)}
        >
          <VoicePillControl
            ref={pill}
            variant={transcript.open ? 'panel' : 'floating'}
            state={view.controlState}
            getAudioLevel={dictation.getAudioLevel}
            expanded={!transcript.open && view.isCompact}
            collapseToLogo={view.collapseToLogo}
            waveformVisible={view.waveformVisible}
            waveformOnlyWhileRecording={transcript.mounted}
            integratedWithPanel={transcript.open}
            liquidFused={cancelSkinFused}
            showExpandChevron={view.canReopenLiveTranscript && hovered}
            isMeetingRecorded={isMeetingRecorded}
            role={takesClicks ? 'button' : 'status'}
            aria-label={t(labelKeyOf(dictation))}
            onClick={takesClicks ? activate : undefined}
          />
          <PillCancelControl
            visible={view.cancelVisible}
            fused={!transcript.open}
            pill={pill}
            pillWidth={footprint.width}
            pillHeight={footprint.height}
            pillState={view.controlState}
            ariaLabel={t(isRecording ? 'app.buttons.cancelRecording' : 'app.buttons.cancelProcessing')}
            onCancel={() => void bridge.cancelAgentPanelDictation()}
            onFusedSkinChange={setCancelSkinFused}
          />
        </div>
      </PillLayer>
    </div>
  );
}
