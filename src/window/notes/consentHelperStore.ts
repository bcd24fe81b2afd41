// Helps the user to tell the other people in a meeting that it is being recorded.
import { create } from 'zustand';
import type { ConsentMode } from '../../shared/bridge/notes.ts';
import {
  type ConsentCardEvent,
  type ConsentCardState,
  type ConsentConfirmRequest,
  type ConsentPrefs,
  DEFAULT_CONSENT_PREFS,
  normalizeConsentMessage,
  reduceConsentCard,
} from '../../shared/meetings/consentCard.ts';
import { bridge } from '../bridge/index.ts';
import { copyText } from '../copyText.ts';
import { readFlag, readPreference, writePreference } from '../preferences.ts';

interface ConsentHelperState {
  prefs: ConsentPrefs;
  card: ConsentCardState | null;
  /** Shown by the host until it is answered. */
  confirm: ConsentConfirmRequest | null;
}

export const useConsentHelperStore = create<ConsentHelperState>()(() => ({
  prefs: {
    enabled: readFlag('consentHelperEnabled', DEFAULT_CONSENT_PREFS.enabled),
    autoCopy: readFlag('consentHelperAutoCopy', DEFAULT_CONSENT_PREFS.autoCopy),
    message: normalizeConsentMessage(readPreference('consentHelperMessage')),
  },
  card: null,
  confirm: null,
}));

const { getState, setState } = useConsentHelperStore;
let answerConfirmation: ((isConfirmed: boolean) => void) | null = null;
let hosts = 0;

const changeCard = (event: ConsentCardEvent) =>
  setState(({ card }) => ({ card: reduceConsentCard(card, event) }));

export const getConsentPrefs = (): ConsentPrefs => getState().prefs;

export function setConsentPrefs(change: Partial<ConsentPrefs>): void {
  const merged = { ...getConsentPrefs(), ...change };
  const prefs = { ...merged, message: normalizeConsentMessage(merged.message) };
  writePreference('consentHelperEnabled', prefs.enabled);
  writePreference('consentHelperAutoCopy', prefs.autoCopy);
  writePreference('consentHelperMessage', prefs.message);
  setState({ prefs });
}

export function showConsentCard({
  autoCopy,
  policy = 'off',
  ...card
}: Pick<ConsentCardState, 'noteId' | 'message'> & { autoCopy: boolean; policy?: ConsentMode }): void {
  changeCard({ type: 'show', ...card, policy });
  if (autoCopy) void copyConsentMessage();
}

/** A card that was replaced or dismissed during the copy is not marked by it. */
export async function copyConsentMessage(): Promise<boolean> {
  const { card } = getState();
  if (!card) return false;
  const isCopied = await copyText(card.message);
  if (getState().card !== card) return isCopied;
  changeCard({ type: isCopied ? 'copied' : 'copyFailed' });
  if (isCopied) await markConsentAcknowledged(card.noteId, card.policy);
  return isCopied;
}

export const dismissConsentCard = (): void => changeCard({ type: 'dismiss' });

/** Without a note, whatever card is shown goes. */
export const endConsentCardForRecording = (noteId: number | null): void =>
  changeCard({ type: 'recordingEnded', noteId });

/** Never fails: a missing stamp must not keep a meeting from being recorded. */
export async function markConsentAcknowledged(
  noteId: number | null,
  policy: ConsentMode = 'off',
): Promise<void> {
  if (noteId !== null) await bridge.markNoteConsent(noteId, { policy }).catch(() => undefined);
}

/** For a view that can show the dialog. Answers its release; with the last host a waiting request is declined. */
export function registerConsentConfirmationHost(): () => void {
  hosts += 1;
  return () => {
    hosts = Math.max(0, hosts - 1);
    if (hosts === 0) resolveConsentConfirmation(false);
  };
}

export const isConsentConfirmationPending = (): boolean => answerConfirmation !== null;

/** Declined at once where nobody can ask, or while another request waits. */
export async function requestConsentConfirmation(confirm: ConsentConfirmRequest): Promise<boolean> {
  if (hosts === 0 || isConsentConfirmationPending()) return false;
  return new Promise((resolve) => {
    answerConfirmation = resolve;
    setState({ confirm });
  });
}

export function resolveConsentConfirmation(isConfirmed: boolean): void {
  const answer = answerConfirmation;
  answerConfirmation = null;
  setState({ confirm: null });
  answer?.(isConfirmed);
}
