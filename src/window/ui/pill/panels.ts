import type { AssistantFooterPhase } from './presentation/assistantFooter.ts';
import type { LiveTranscriptEntrancePhase } from './presentation/liveTranscriptEntrance.ts';

/** What the pill has to know of the panels that can open above it. */
export interface AssistantPanel {
  open: boolean;
  /** Still on screen, if only to play its exit. */
  mounted: boolean;
  closing: boolean;
  thinking: boolean;
  busy: boolean;
  footerPhase: AssistantFooterPhase;
  openPanel(): void;
}

export interface LiveTranscriptPanel {
  open: boolean;
  mounted: boolean;
  entrancePhase: LiveTranscriptEntrancePhase;
  /** The user closed it while its dictation went on. */
  manuallyCollapsed: boolean;
  reopen(): void;
}

const nothing = () => undefined;

export const noAssistantPanel: AssistantPanel = {
  open: false,
  mounted: false,
  closing: false,
  thinking: false,
  busy: false,
  footerPhase: 'pill',
  openPanel: nothing,
};

export const noLiveTranscript: LiveTranscriptPanel = {
  open: false,
  mounted: false,
  entrancePhase: 'idle',
  manuallyCollapsed: false,
  reopen: nothing,
};
