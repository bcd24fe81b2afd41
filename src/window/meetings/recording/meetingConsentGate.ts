import type { ConsentMode } from '../../../shared/bridge/notes.ts';
import { bridge } from '../../bridge/index.ts';
import {
  getConsentPrefs,
  isConsentConfirmationPending,
  markConsentAcknowledged,
  requestConsentConfirmation,
} from '../../notes/consentHelperStore.ts';
import { i18n } from '../../settings/index.ts';
import {
  accountConsentPolicy,
  type ConsentAccount,
  consentStartDecision,
  effectiveConsent,
  noteConsentAcknowledgment,
} from './meetingConsent.ts';

export interface ConsentGateRequest {
  noteId: number | null;
  /** Only a meeting gets the card. A team that requires consent requires it for every recording. */
  meetingContext: boolean;
}

export interface ConsentCardRequest {
  noteId: number | null;
  message: string;
  autoCopy: boolean;
  policy: ConsentMode;
}

export interface ConsentGateResult {
  proceed: boolean;
  /** An earlier start still has the dialog open. */
  busy?: true;
  /** To put up once the recording runs. */
  card: ConsentCardRequest | null;
}

const BUSY: ConsentGateResult = { proceed: false, busy: true, card: null };

/** A failing service must not quietly lift a team's policy. */
let lastKnownAccount: ConsentAccount | null = null;

/** Every start of a recording into a note passes here first. */
export async function ensureMeetingConsent({
  noteId,
  meetingContext,
}: ConsentGateRequest): Promise<ConsentGateResult> {
  if (isConsentConfirmationPending()) return BUSY;
  const [account, note] = await Promise.all([
    bridge.accountGetState().catch(() => lastKnownAccount),
    noteId === null ? null : bridge.getNote(noteId).catch(() => null),
  ]);
  lastKnownAccount = account;
  const effective = effectiveConsent({
    prefs: getConsentPrefs(),
    policy: accountConsentPolicy(account),
    defaultMessage: i18n.t('consent.defaultMessage'),
  });
  const { message, autoCopy, orgName, mode: policy } = effective;
  const decision = consentStartDecision({
    effective,
    meetingContext,
    acknowledgment: noteConsentAcknowledgment(note),
  });
  if (decision.action === 'start') {
    return { proceed: true, card: decision.showCard ? { noteId, message, autoCopy, policy } : null };
  }
  if (isConsentConfirmationPending()) return BUSY;
  const proceed = await requestConsentConfirmation({ noteId, message, orgName });
  if (proceed) await markConsentAcknowledged(noteId, 'required');
  return { proceed, card: null };
}
