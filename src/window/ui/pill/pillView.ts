/*
 * Turns the facts about the dictation, the pointer, the assistant's panel and the live transcript
 * into one flat description of the pill. Everything here is computed from the arguments, with no
 * state kept between calls. The raw activity gives a basic pill state and is also narrowed to what
 * this pill owns. The entrance, the voice look and the suppression work from the narrowed
 * recording and processing flags, while agent mode, the transcript offer and the interaction take
 * the raw ones.
 */
import type { DictationState } from '../../recording/session/dictationSession.ts';
import type { AssistantPanel } from './assistant/useAssistantPanel.ts';
import type { VoicePillControlState } from './drawing/VoicePillControl.tsx';
import { resolveAssistantFooterPresentation } from './presentation/assistantFooter.ts';
import {
  type ListeningEntrancePhase,
  resolveListeningEntrancePresentation,
} from './presentation/listeningEntrance.ts';
import {
  resolveVoicePillInteraction,
  shouldOfferLiveTranscriptReopen,
} from './presentation/pillInteraction.ts';
import {
  resolvePillVisualSuppression,
  shouldSuppressPillForAssistantActions,
} from './presentation/pillSuppression.ts';
import { resolveAgentModeActive, resolveVoiceActivityPresentation } from './presentation/voiceActivity.ts';
import type { LiveTranscriptState } from './transcript/liveTranscriptCard.ts';

/** What a pill has to know of the assistant's panel. */
export type AssistantFacts = Pick<
  AssistantPanel,
  'open' | 'mounted' | 'closing' | 'thinking' | 'busy' | 'footerPhase'
>;

/**
 * With the footer phase at 'pill' the footer counts as showing the pill, so an absent assistant
 * neither suppresses it nor collapses it to the logo.
 */
export const NO_ASSISTANT: AssistantFacts = {
  open: false,
  mounted: false,
  closing: false,
  thinking: false,
  busy: false,
  footerPhase: 'pill',
};

type Activity = Pick<
  DictationState,
  'isRecording' | 'isProcessing' | 'isPreparing' | 'isAssistantVoice' | 'micCaptureStatus'
>;

/** What the pill is doing, before any panel has a say in how it looks. */
export type VoicePillState = Exclude<VoicePillControlState, 'thinking'>;

function resolveVoicePillState(activity: Activity, hovered: boolean): VoicePillState {
  const { isRecording, isProcessing, isPreparing, micCaptureStatus } = activity;
  // Matters only during a recording: with none running, a lost microphone leaves the pill at
  // 'idle' or 'hover'.
  const isMicrophoneLost = micCaptureStatus === 'reconnecting' || micCaptureStatus === 'unavailable';
  if (isRecording) return isMicrophoneLost ? 'unavailable' : 'recording';
  // Tested before the pointer, so hovering never hides work in progress. Preparing and processing
  // look the same from here on.
  if (isProcessing || isPreparing) return 'processing';
  return hovered ? 'hover' : 'idle';
}

/** The dictation that this pill shows; a plain one beside the open assistant belongs to the agent pill. */
export function resolveOwnActivity(activity: Activity, assistant: AssistantFacts) {
  // A closing panel already gives plain dictation back to this pill, before `open` has to turn
  // false.
  const ownsVoice = !assistant.open || assistant.closing || activity.isAssistantVoice;
  return {
    isRecording: activity.isRecording && ownsVoice,
    isProcessing: activity.isProcessing && ownsVoice,
  };
}

export function resolveAssistantVoiceState({ isAssistantVoice, isRecording, isProcessing }: Activity) {
  // Recording wins if both flags are set. A plain dictation gives 'idle' even while it runs.
  if (isAssistantVoice && isRecording) return 'listening';
  return isAssistantVoice && isProcessing ? 'transcribing' : 'idle';
}

interface PillViewFacts {
  activity: Activity;
  hovered: boolean;
  entrancePhase: ListeningEntrancePhase;
  assistant: AssistantFacts;
  liveTranscript: Pick<LiveTranscriptState, 'mounted' | 'manuallyCollapsed'>;
  /** The window changes its size around the pill. */
  dictationErrorSuppressed: boolean;
  panelReturnResizeActive: boolean;
}

/** How the pill looks and what it takes, from all that happens in its window. */
export function resolvePillView(facts: PillViewFacts) {
  const { activity, hovered, assistant, liveTranscript } = facts;
  const { isRecording, isProcessing, isPreparing, isAssistantVoice } = activity;
  const pillState = resolveVoicePillState(activity, hovered);
  const own = resolveOwnActivity(activity, assistant);
  const voice = resolveVoiceActivityPresentation({
    ...own,
    isAssistantVoice,
    assistantThinking: assistant.thinking || assistant.busy,
  });
  const entrance = resolveListeningEntrancePresentation({
    isRecording: own.isRecording,
    phase: facts.entrancePhase,
  });
  const footer = resolveAssistantFooterPresentation(assistant.footerPhase);
  // Taken from the owned flags, so a plain dictation beside an open assistant does not count. Once
  // the panel is closing it does, which keeps the pill in sight during the exit.
  const hasLiveActivity = own.isRecording || own.isProcessing;
  // `pillState` comes from the raw flags and could say 'recording' for a dictation this pill does
  // not own, so with the assistant open only the pointer decides.
  const restingState = assistant.open ? (hovered ? 'hover' : 'idle') : pillState;
  // The order is the rule: a lost microphone goes first, because the entrance would report
  // 'recording' for the same facts. The voice look comes next, and the resting state fills in when
  // neither has an answer. For a plain transcription `pillState` is 'processing', yet the voice
  // look makes the control 'thinking'.
  const controlState: VoicePillControlState =
    pillState === 'unavailable' ? pillState : (entrance.activeState ?? voice.activeState ?? restingState);

  return {
    pillState,
    controlState,
    isAgentThinking: voice.isAgentThinking,
    isCompact: own.isRecording ? entrance.compactPill : voice.compactPill,
    collapseToLogo: entrance.collapseToLogo || footer.collapsePillToLogo,
    waveformVisible: entrance.waveformVisible,
    agentMode: resolveAgentModeActive({
      isAssistantVoice,
      isRecording,
      isProcessing: isProcessing || isPreparing,
      assistantPanelMounted: assistant.mounted,
    }),
    canReopenLiveTranscript:
      !assistant.mounted &&
      !liveTranscript.mounted &&
      shouldOfferLiveTranscriptReopen({
        manuallyCollapsed: liveTranscript.manuallyCollapsed,
        isRecording,
        isProcessing,
        isAssistantVoice,
      }),
    ...resolveVoicePillInteraction({
      assistantMounted: assistant.mounted,
      liveTranscriptMounted: liveTranscript.mounted,
      isRecording,
      isProcessing,
      isHovered: hovered,
    }),
    suppressed: resolvePillVisualSuppression({
      dictationErrorSuppressed: facts.dictationErrorSuppressed,
      assistantActionsSuppressed: shouldSuppressPillForAssistantActions({
        assistantOpen: assistant.open,
        footerPillVisible: footer.pillVisible,
        assistantClosing: assistant.closing,
        hasLiveActivity,
      }),
      assistantClosing: assistant.closing,
      panelReturnResizeActive: facts.panelReturnResizeActive,
      hasLiveActivity,
    }),
  };
}
