/*
 * Decides from plain values, without reading a service or store, whether a recording may start and
 * whether the consent card is shown. The team's policy and the user's preferences are combined
 * into one effective setting. That setting is then weighed against the stamp on the note and
 * against whether the recording belongs to a meeting.
 */
import type { AccountState } from '../../../shared/bridge/accountRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { ConsentMode } from '../../../shared/bridge/notes.ts';
import { type ConsentPrefs, normalizeConsentMessage } from '../../../shared/meetings/consentCard.ts';

/** What the user's team asks for. */
export interface OrgConsentPolicy {
  mode: ConsentMode;
  text: string | null;
  orgName: string | null;
}

export interface EffectiveConsent {
  mode: ConsentMode;
  /** The card appears when a meeting's recording starts. */
  helperOn: boolean;
  /** By the team: the user can change neither the switch nor the text. */
  locked: boolean;
  /** No recording starts before the user has confirmed. */
  required: boolean;
  autoCopy: boolean;
  message: string;
  orgName: string | null;
}

/**
 * A note may carry a time without a policy; such a stamp keeps the card away but does not meet a
 * team's requirement.
 */
export interface ConsentAcknowledgment {
  at: string | null;
  policy: string | null;
}

export const NOT_ACKNOWLEDGED: ConsentAcknowledgment = { at: null, policy: null };

export type ConsentStartDecision = { action: 'start'; showCard: boolean } | { action: 'confirm' };

type Team = { name?: string | null; policy?: { consent?: string; consentText?: string | null } };
export type ConsentAccount = Partial<Pick<AccountState, 'org' | 'lastConsentOrg'>>;
type ConsentNote = Pick<NoteItem, 'consent_acknowledged_at' | 'consent_acknowledged_policy'>;

export function orgConsentPolicy(team: Team | null | undefined): OrgConsentPolicy {
  const mode = team?.policy?.consent;
  // A missing team or an unknown mode counts as off, and its text and name are dropped with it.
  if (mode !== 'remind' && mode !== 'required') return { mode: 'off', text: null, orgName: null };
  // Blank text becomes null, so that the message can fall back to the user's own.
  return { mode, text: team?.policy?.consentText?.trim() || null, orgName: team?.name?.trim() || null };
}

/** The last known policy holds only while the team itself cannot be read. */
export const accountConsentPolicy = (account: ConsentAccount | null | undefined): OrgConsentPolicy =>
  orgConsentPolicy(account?.org ?? account?.lastConsentOrg);

export function effectiveConsent({
  prefs,
  policy,
  defaultMessage,
}: {
  prefs: ConsentPrefs;
  policy: OrgConsentPolicy;
  defaultMessage: string;
}): EffectiveConsent {
  const locked = policy.mode !== 'off';
  // The message is the team's text under a policy, else the user's own, else the default: a
  // reminding team without text leaves a user's "Mine" in place. Copying stays the user's choice
  // even when the rest is locked.
  return {
    mode: policy.mode,
    helperOn: locked || prefs.enabled,
    locked,
    required: policy.mode === 'required',
    autoCopy: prefs.autoCopy,
    message: (locked && policy.text) || normalizeConsentMessage(prefs.message).trim() || defaultMessage,
    orgName: locked ? policy.orgName : null,
  };
}

export const noteConsentAcknowledgment = (note: ConsentNote | null | undefined): ConsentAcknowledgment =>
  note?.consent_acknowledged_at
    ? { at: note.consent_acknowledged_at, policy: note.consent_acknowledged_policy || null }
    : NOT_ACKNOWLEDGED;

export function consentStartDecision({
  effective,
  meetingContext,
  acknowledgment,
}: {
  effective: EffectiveConsent;
  meetingContext: boolean;
  acknowledgment: ConsentAcknowledgment;
}): ConsentStartDecision {
  // A stamp made under "remind" is not enough here. The check ignores meetingContext, so a plain
  // note has to be confirmed too.
  if (effective.required && acknowledgment.policy !== 'required') return { action: 'confirm' };
  // Here a stamp under whatever policy suffices to hide the card.
  return { action: 'start', showCard: meetingContext && acknowledgment.at === null && effective.helperOn };
}

/**
 * Either sign is enough: a note tied to a calendar event counts whatever its type.
 */
export const isMeetingNoteForConsent = (
  note?: Pick<NoteItem, 'note_type' | 'calendar_event_id'> | null,
): boolean => note?.note_type === 'meeting' || Boolean(note?.calendar_event_id);
