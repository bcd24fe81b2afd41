import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';

/** The card is drawn before its window shows. */
const READY_DELAY_MS = 50;

interface PromptSource {
  /** Hears of a prompt that the service sends to a page which was too slow to ask. */
  subscribe(deliver: (data: MeetingNotificationData) => void): () => void;
  fetchPending(): Promise<MeetingNotificationData | null>;
  onData(data: MeetingNotificationData): void;
  onVisible(): void;
  onReady(): void;
}

/** Obtains the prompt that the window is for, by whichever way comes first, and reports when it may be shown. */
export function subscribeMeetingNotificationData(source: PromptSource): () => void {
  let isWaiting = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function deliver(data: MeetingNotificationData | null): void {
    if (!data || !isWaiting) return;
    isWaiting = false;
    source.onData(data);
    timer = setTimeout(() => {
      source.onVisible();
      source.onReady();
    }, READY_DELAY_MS);
  }
  const unsubscribe = source.subscribe(deliver);
  source.fetchPending().then(deliver, () => undefined);
  return () => {
    isWaiting = false;
    clearTimeout(timer);
    unsubscribe();
  };
}
