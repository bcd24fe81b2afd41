import { mailboxOf } from '../emailAddress.ts';
import { parseJson, recordsOf, textOf } from '../looseJson.ts';

interface Participant {
  name: string | null;
  email: string | null;
  self: boolean;
}

/** Shorter ones, such as "info", belong to too many people. */
const MIN_OWN_MAILBOX_LENGTH = 5;

const filled = (value: unknown): string | null => textOf(value).trim() || null;

/** Who a note lists, from its stored text or the parsed value. The user's mailbox name counts at any domain. */
export function buildParticipants(stored: unknown, selfEmails: Iterable<string> = []): Participant[] {
  const own = [...selfEmails].map((address) => address.trim().toLowerCase());
  const ownMailboxes = own.map(mailboxOf).filter(({ length }) => length >= MIN_OWN_MAILBOX_LENGTH);
  const isOwn = (address: string) => own.includes(address) || ownMailboxes.includes(mailboxOf(address));
  return recordsOf(typeof stored === 'string' ? parseJson(stored) : stored).flatMap((entry) => {
    const name = filled(entry.displayName) ?? filled(entry.name);
    const email = filled(entry.email);
    const self = entry.self === true || (email !== null && isOwn(email.toLowerCase()));
    return name || email ? [{ name, email, self }] : [];
  });
}
