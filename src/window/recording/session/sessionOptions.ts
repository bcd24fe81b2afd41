import type { OnboardingDemoEvent } from '../../../shared/bridge/onboarding.ts';
import type { ScreenContextImage } from '../../../shared/bridge/systemAccess.ts';
import type { AssistantResponseDelivery } from '../../reasoning/chat/assistantResponseDelivery.ts';
import type { ToastOptions } from '../../ui/kit/toasts/index.ts';
import type { AgentSelectionContext, CleanupFailure } from '../types.ts';

export interface AssistantCommand {
  text: string;
  /** What it begins with, and stands in the user's text already. */
  dictated?: string;
  attachment: { image: string; mediaType: ScreenContextImage['mediaType'] } | null;
  selectedContext?: AgentSelectionContext | null;
  /** It was answered already. */
  answer?: string;
  /** The key of what there is to know beside the answer. */
  remark?: string;
  /** The user has gone on with something else. */
  isLate?: true;
  delivery?: AssistantResponseDelivery | null;
}

/** What the window around a dictation session does for it. Each may change at any time. */
export interface SessionOptions {
  toast(options: ToastOptions): void;
  /** A recording was cancelled. */
  offerUndo?(title: string, undo: () => void): void;
  /** A push of the service has been passed on to the dictation. */
  onToggle?(): void;
  onAssistantCommand?(command: AssistantCommand): void;
  /** The first run answers commands in its own demo. */
  onOnboardingAssistantCommand?(command: AssistantCommand): void;
  dismissDictationError?(): void;
  onDictationError?(error: { recoverAssistant: boolean }): void;
  /** What is selected in the open assistant panel. */
  getAssistantSelectionContext?(): AgentSelectionContext | null;
  onShowTranscript?(text: string): void;
  onDemoEvent?(event: Omit<OnboardingDemoEvent, 'demoId'>): void;
  /** The text was delivered, but a language model could not clean it up. */
  onCleanupFailure?(failure: CleanupFailure): void;
  assistantOpenRef?: { readonly current: boolean };
}
