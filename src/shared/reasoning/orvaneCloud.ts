// The maker's cloud writes summaries and titles and answers chats for a signed-in user, who needs no key for it.
import type { AccountState } from '../bridge/accountRecords.ts';
import type { NoteItem } from '../bridge/noteRecords.ts';
import { fieldsOf, isRecord, parseJson, textOf } from '../looseJson.ts';

export const ORVANE_CLOUD_SELECTION = {
  mode: 'providers',
  provider: 'orvane',
  model: 'orvane-cloud',
} as const;
export const ORVANE_CLOUD_MAX_TOKENS = 2048;

export const isOrvaneCloudSelection = ({ mode, provider }: { mode: string; provider: string }): boolean =>
  mode === ORVANE_CLOUD_SELECTION.mode && provider === ORVANE_CLOUD_SELECTION.provider;

function orvaneCloudBaseUrl(apiBase: string | null | undefined): string | null {
  const base = apiBase?.trim().replace(/\/+$/, '');
  return base ? `${base}/v1/ai` : null;
}

export function orvaneCloudChatUrl(apiBase: string | null | undefined): string | null {
  const base = orvaneCloudBaseUrl(apiBase);
  return base && `${base}/chat/completions`;
}

export interface OrvaneContext {
  note: string;
  purpose: 'summary' | 'title';
}

export const orvaneCloudHeaders = ({ note, purpose }: { note?: string; purpose: string }) => ({
  ...(note && { 'X-Orvane-Note': note }),
  'X-Orvane-Purpose': purpose,
});

/** Undefined for a scope that does not use the cloud. */
export async function orvaneContextFor(
  selection: { mode: string; provider: string },
  noteId: number,
  purpose: OrvaneContext['purpose'],
  loadNote: (id: number) => Promise<Pick<NoteItem, 'client_note_id'> | null>,
): Promise<OrvaneContext | undefined> {
  if (!isOrvaneCloudSelection(selection)) return undefined;
  const note = await loadNote(noteId).catch(() => null);
  return { note: note?.client_note_id?.trim() || `local-${noteId}`, purpose };
}

export type CloudAccount = Pick<AccountState, 'available' | 'apiBaseUrl' | 'signedIn'> &
  Partial<Pick<AccountState, 'user'>>;

export function orvaneCloudReadiness(account: CloudAccount): 'unavailable' | 'signedOut' | 'ready' {
  if (!account.available || !orvaneCloudBaseUrl(account.apiBaseUrl)) return 'unavailable';
  return account.signedIn ? 'ready' : 'signedOut';
}

/** What a view can offer the user. */
export type OrvaneAction = 'use' | 'signIn';

const ACTIONS = { ready: 'use', signedOut: 'signIn', unavailable: undefined } as const;
export const orvaneCloudAction = (account: CloudAccount): OrvaneAction | undefined =>
  ACTIONS[orvaneCloudReadiness(account)];

const FAILURES = {
  ORVANE_SIGNED_OUT: {
    message: 'Sign in to use Orvane Cloud.',
    messageKey: 'orvaneCloud.errors.signedOut',
    orvaneAction: 'signIn',
  },
  ORVANE_RATE_LIMITED: {
    message: 'Orvane Cloud is busy. Try again in a minute.',
    messageKey: 'orvaneCloud.errors.busy',
  },
  ORVANE_UNAVAILABLE: {
    message: 'This build has no Orvane Cloud address.',
    messageKey: 'orvaneCloud.errors.unavailable',
  },
} as const;

export interface OrvaneCloudError extends Error {
  code: keyof typeof FAILURES;
  status?: number;
  messageKey: string;
  orvaneAction?: OrvaneAction;
}

const orvaneCloudError = (code: OrvaneCloudError['code'], status?: number): OrvaneCloudError =>
  Object.assign(new Error(FAILURES[code].message), FAILURES[code], {
    name: 'OrvaneCloudError',
    code,
    status,
  });

export function isOrvaneCloudError(value: unknown): value is OrvaneCloudError {
  const { code, messageKey } = fieldsOf(value);
  return textOf(code).startsWith('ORVANE_') && typeof messageKey === 'string';
}

/** The address below which a signed-in user's requests go; fails for everybody else. */
export function requireOrvaneCloud(account: CloudAccount): string {
  const base = account.available && orvaneCloudBaseUrl(account.apiBaseUrl);
  if (!base) throw orvaneCloudError('ORVANE_UNAVAILABLE');
  if (!account.signedIn) throw orvaneCloudError('ORVANE_SIGNED_OUT');
  return base;
}

const BUSY_CODES: ReadonlySet<unknown> = new Set(['rate_limited', 'upstream_error', 'not_configured']);

/** A failure that the user can do nothing about is answered as it is. */
export function mapOrvaneCloudError(failure: unknown): unknown {
  if (isOrvaneCloudError(failure)) return failure;
  const { lastError } = fieldsOf(failure);
  const facts = isRecord(lastError) ? lastError : fieldsOf(failure);
  const status = [facts.status, facts.statusCode].find((value) => typeof value === 'number');
  const body = typeof facts.responseBody === 'string' ? parseJson(facts.responseBody) : facts.responseBody;
  if (facts.code === 'ORVANE_SIGNED_OUT' || status === 401)
    return orvaneCloudError('ORVANE_SIGNED_OUT', status);
  const isBusy = status === 429 || BUSY_CODES.has(fieldsOf(fieldsOf(body).error).code);
  return isBusy ? orvaneCloudError('ORVANE_RATE_LIMITED', status) : failure;
}
