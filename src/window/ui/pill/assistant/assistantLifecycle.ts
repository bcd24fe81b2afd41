import { delay } from '../../../../shared/async/delay.ts';
import { NewestRequest } from '../../../../shared/async/newestRequest.ts';
import type { AgentSelectionContext } from '../../../../shared/reasoning/agentSelectionContext.ts';
import type { AssistantCommand } from '../../../recording/session/sessionOptions.ts';
import { waitForVisualFrames } from '../../../waitForVisualFrames.ts';

const UNMOUNT_MS = 320;
/** Nobody may report the fade, and the panel must not stay closing for ever. */
const CONTENT_FADE_AT_LAST_MS = 260;

export interface PendingAssistantCommand extends AssistantCommand {
  id: number;
}

interface AssistantState {
  /** From the moment that it asks for its window until its content has faded. */
  claimsWindow: boolean;
  open: boolean;
  /** It was opened beside a user who types elsewhere. */
  leavesKeys: boolean;
  /** It was opened for an answer, and not by hand. */
  answers: boolean;
  /** Its chat exists, maybe unseen. */
  mounted: boolean;
  closing: boolean;
  /** A command waits for the first word of its answer. */
  thinking: boolean;
  /** The chat has a request under way. */
  busy: boolean;
  responseReady: boolean;
  pendingCommand: PendingAssistantCommand | null;
  /** The next opening goes on with it. */
  conversationId: number | null;
  /** It has closed behind an error card, and the window stays the assistant's while that shows. */
  isBehindError: boolean;
}

export interface AssistantLifecycleNeeds {
  /** Settles when the window has the panel's size. */
  makeRoom(): Promise<unknown>;
  /** Ends a command that is still being spoken or transcribed. */
  abandonCommand(): void;
  show(state: AssistantState): void;
}

const AT_REST = { pendingCommand: null, thinking: false, busy: false, responseReady: false } as const;

export const CLOSED_ASSISTANT: AssistantState = {
  ...AT_REST,
  claimsWindow: false,
  open: false,
  leavesKeys: false,
  answers: false,
  mounted: false,
  closing: false,
  conversationId: null,
  isBehindError: false,
};

/** When the assistant's panel opens, thinks and closes. The conversation is its chat's business. */
export class AssistantLifecycle {
  /** What is selected in the answer, for the next spoken command. */
  selection: AgentSelectionContext | null = null;
  /** Ends the answer that the chat is making. */
  cancelAnswer: () => void = () => undefined;
  readonly #needs: AssistantLifecycleNeeds;
  /** Each opening and each closing ends the one before. */
  readonly #moves = new NewestRequest();
  #state = CLOSED_ASSISTANT;
  #commands = 0;
  /** Spoken while the one before them was being answered. */
  #waiting: PendingAssistantCommand[] = [];
  #hasContent = false;

  constructor(needs: AssistantLifecycleNeeds) {
    this.#needs = needs;
  }

  /** Ahead of what is drawn. */
  get claimsWindow(): boolean {
    return this.#state.claimsWindow;
  }

  /** The window grows first, so that the panel is never painted cut off. */
  readonly openPanel = async (): Promise<void> => {
    if (this.claimsWindow) return;
    const goesOn = this.#moves.begin();
    const { isLate = false, delivery } = this.#state.pendingCommand ?? {};
    const leavesKeys = isLate || delivery?.mode === 'paste';
    const answers = this.#state.pendingCommand !== null;
    this.#set({
      ...{ claimsWindow: true, leavesKeys, answers },
      ...{ thinking: false, closing: false, isBehindError: false },
    });
    try {
      await this.#needs.makeRoom();
    } catch {
      if (goesOn()) this.#set({ claimsWindow: false, mounted: this.#state.pendingCommand !== null });
      return;
    }
    if (!goesOn()) return;
    this.#set({ mounted: true });
    await waitForVisualFrames(2);
    if (goesOn()) this.#set({ open: true });
  };

  /** A first command thinks unseen. A follow-up is answered in the open panel, and so is pasted nowhere. */
  readonly handleCommand = (command: AssistantCommand): void => {
    if (this.#state.closing) {
      this.#moves.begin();
      this.#set({ claimsWindow: false, open: false, closing: false, pendingCommand: null });
    }
    this.#waiting.push({ ...command, id: ++this.#commands });
    if (!this.#state.pendingCommand) this.#takeNext();
  };

  readonly handleResponseContent = (): void => {
    if (this.#state.closing) return;
    this.#hasContent = true;
    this.#set({ thinking: false });
    void this.openPanel();
  };

  /** An answer that was pasted into another program never shows the panel. Answers whether it does show. */
  readonly handleCommandSettled = (id: number, { showPanel }: { showPanel: boolean }): boolean => {
    if (id !== this.#state.pendingCommand?.id || this.#state.closing) return false;
    if (showPanel) void this.openPanel();
    this.#takeNext();
    if (!this.claimsWindow && !this.#state.pendingCommand) this.#set({ ...AT_REST, mounted: false });
    return showPanel;
  };

  readonly report = (
    chat: Partial<Pick<AssistantState, 'busy' | 'responseReady' | 'conversationId'>>,
  ): void => {
    this.#hasContent ||= chat.responseReady === true;
    this.#set(chat);
  };

  readonly handleConversationReset = (): void => {
    this.#hasContent = false;
  };

  /** A spoken command has failed. An answer stays under the error's card; an empty panel makes way for it. */
  readonly noteDictationError = ({ recoverAssistant }: { recoverAssistant: boolean }): void => {
    if (recoverAssistant && this.#state.open && !this.#hasContent) void this.#close(true);
  };

  readonly errorHasGone = (): void => {
    if (this.#state.isBehindError) this.#set({ isBehindError: false });
  };

  /** Else the end of a command that is being spoken would open it again. */
  readonly handleClose = (): void => {
    this.#needs.abandonCommand();
    void this.#close(false);
  };

  /** Ends an answer first, and closes then. One that nobody sees yet leaves nothing to close later. */
  readonly handleEscape = (): void => {
    const { busy, open } = this.#state;
    if (busy) this.cancelAnswer();
    if (!busy || !open) this.handleClose();
  };

  readonly completeContentFade = async (): Promise<void> => {
    const { closing, claimsWindow } = this.#state;
    if (!closing || !claimsWindow) return;
    const goesOn = this.#moves.begin();
    this.#hasContent = false;
    this.#set({ ...AT_REST, claimsWindow: false, open: false });
    await delay(UNMOUNT_MS);
    if (goesOn()) this.#set({ ...AT_REST, closing: false, mounted: false });
  };

  #takeNext(): void {
    const [next] = this.#waiting.splice(0, 1);
    const pendingCommand = next ? { ...next, delivery: this.claimsWindow ? null : next.delivery } : null;
    this.#set({ pendingCommand, thinking: next !== undefined, ...(next && { mounted: true }) });
  }

  async #close(isBehindError: boolean): Promise<void> {
    if (this.#state.closing) return;
    this.#waiting = [];
    const goesOn = this.#moves.begin();
    this.#set({ claimsWindow: true, closing: true, isBehindError });
    await delay(CONTENT_FADE_AT_LAST_MS);
    if (goesOn()) await this.completeContentFade();
  }

  #set(change: Partial<AssistantState>): void {
    this.#state = { ...this.#state, ...change };
    this.#needs.show(this.#state);
  }
}
