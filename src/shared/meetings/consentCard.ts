import type { ConsentMode } from '../bridge/notes.ts';

export const CONSENT_MESSAGE_MAX = 2000;

/** How the user wants to be helped to tell the others that a meeting is recorded. */
export interface ConsentPrefs {
  enabled: boolean;
  /** The message is copied as soon as the card shows. */
  autoCopy: boolean;
  /** The user's own words; empty for the standard ones. */
  message: string;
}

export const DEFAULT_CONSENT_PREFS: ConsentPrefs = { enabled: true, autoCopy: false, message: '' };

export interface ConsentCardState {
  noteId: number | null;
  message: string;
  /** In force when the card appeared; a copy stamps the note with it. */
  policy: ConsentMode;
  status: 'shown' | 'copied' | 'copyFailed';
}

export type ConsentCardEvent =
  | ({ type: 'show' } & Omit<ConsentCardState, 'status'>)
  | { type: 'copied' | 'copyFailed' | 'dismiss' }
  | { type: 'recordingEnded'; noteId: number | null };

/** What the dialog shows that a team's policy puts before a recording. */
export interface ConsentConfirmRequest {
  noteId: number | null;
  message: string;
  orgName: string | null;
}

export const normalizeConsentMessage = (message: unknown): string =>
  typeof message === 'string' ? message.slice(0, CONSENT_MESSAGE_MAX) : '';

export function reduceConsentCard(
  card: ConsentCardState | null,
  event: ConsentCardEvent,
): ConsentCardState | null {
  switch (event.type) {
    case 'show':
      return { noteId: event.noteId, message: event.message, policy: event.policy, status: 'shown' };
    case 'dismiss':
      return null;
    case 'recordingEnded':
      return event.noteId === null || event.noteId === card?.noteId ? null : card;
    default:
      return card && { ...card, status: event.type };
  }
}
