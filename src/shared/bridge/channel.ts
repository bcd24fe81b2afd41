import type { Member, Naming } from './member.ts';

/** Brand names stay one word. Each window and the service name hundreds of channels when they start. */
const CAPITALS_WITHIN_A_WORD = /(?<=Open)AI|(?<=[Aa]ssembly)A[Ii]|(?<=[Mm]ac)W(?=hisper)/g;

/** Splits only after a lower-case letter or a digit: `getMD5Hash` is "get-md5-hash". */
const kebabCase = (name: string): string =>
  name
    .replace(CAPITALS_WITHIN_A_WORD, (letters) => letters.toLowerCase())
    .replace(/([a-z0-9])([A-Z])/g, '$1-$2')
    .toLowerCase();

/** The channel that a member's messages travel on; null when it is answered in the window. */
export function channelOf(name: string, member: Member): string | null {
  if (member.kind === 'local') return null;
  const { channel, prefix }: Naming = member;
  if (channel !== undefined) return channel;
  const asks = member.kind === 'request' || member.kind === 'send';
  const words = kebabCase(asks ? name : name.replace(/^on/, ''));
  return prefix === undefined ? words : `${prefix}-${words}`;
}
