import type { AccountState, TeamSummary } from '../bridge/accountRecords.ts';
import { fieldsOf, textOrNull } from '../looseJson.ts';

/** In UTF-16 code units. */
export const TEAM_NAME_MAX = 100;

export type ConsentOrg = NonNullable<AccountState['lastConsentOrg']>;

const asksForConsent = (consent: unknown) => consent === 'remind' || consent === 'required';

/** Reads a stored team record. Null without a name. */
export function teamFrom(record: unknown): TeamSummary | null {
  const { id, name, role, policy } = fieldsOf(record);
  if (typeof name !== 'string') return null;
  const { consent, consentText, retentionDays } = fieldsOf(policy);
  return {
    id: textOrNull(id),
    name,
    role: role === 'admin' ? role : 'member',
    policy: {
      consent: asksForConsent(consent) ? consent : 'off',
      consentText: textOrNull(consentText),
      retentionDays: Number.isInteger(retentionDays) ? Number(retentionDays) : null,
    },
  };
}

/** What a device keeps of the `team` of a cloud's answer: nothing about its other members. */
export function summarizeTeam(view: unknown): TeamSummary | null {
  const { org, role } = fieldsOf(view);
  return teamFrom({ ...fieldsOf(org), role });
}

/** Null for a team that leaves consent to each member. */
export function consentOrgFrom(record: unknown): ConsentOrg | null {
  const { id, name, policy } = fieldsOf(record);
  const { consent, consentText } = fieldsOf(policy);
  if (!asksForConsent(consent)) return null;
  return {
    id: textOrNull(id),
    name: textOrNull(name),
    policy: { consent, consentText: textOrNull(consentText) },
  };
}
