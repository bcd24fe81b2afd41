import type { ChatActivity } from './chatTurns.ts';

/** What outlives the closing of the assistant's panel: its next opening goes on with the same conversation. */
export const closeAssistantSessionState = ({ conversationId }: { conversationId?: number | null }) => ({
  conversationId: conversationId ?? null,
  pendingCommand: null,
  thinking: false,
  busy: false,
  responseReady: false,
});

export const resolveAssistantPanelBusy = (chat: ChatActivity & { submissionInFlight: boolean }): boolean =>
  chat.submissionInFlight || chat.activeToolName !== '' || chat.agentState !== 'idle';

/** A newer command may have taken its place. */
export const discardPendingAssistantCommand = <Command extends { id: unknown }>(
  pending: Command | null,
  id: Command['id'],
): Command | null => (pending?.id === id ? null : pending);

interface Restoration {
  conversationId: number;
  loadConversation(id: number): Promise<unknown>;
  onReady(): void;
  onReset(): void;
  onError(error: unknown): void;
  /** False once the panel has closed. */
  isActive?(): boolean;
}

/** A conversation that cannot be loaded gives way to a new one, so the panel never shows half of it. */
export async function restoreAssistantConversation(
  panel: Restoration,
): Promise<'restored' | 'reset' | 'inactive'> {
  const failure = await panel.loadConversation(panel.conversationId).then(
    () => null,
    (error: unknown) => ({ error }),
  );
  if (panel.isActive?.() === false) return 'inactive';
  if (failure) {
    panel.onError(failure.error);
    panel.onReset();
  }
  panel.onReady();
  return failure ? 'reset' : 'restored';
}
