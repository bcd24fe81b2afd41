import type { Member, Naming } from './member.ts';

/** Brand names that stay one word. */
const compounds: ReadonlyArray<readonly [RegExp, string]> = [
  [/OpenAI/g, 'Openai'],
  [/AssemblyA[Ii]/g, 'Assemblyai'],
  [/assemblyA[Ii]/g, 'assemblyai'],
  [/MacWhisper/g, 'Macwhisper'],
  [/macWhisper/g, 'macwhisper'],
];

/** Splits only after a lower-case letter or a digit: `getMD5Hash` is "get-md5-hash". */
function kebabCase(name: string): string {
  let words = name;
  for (const [compound, word] of compounds) words = words.replace(compound, word);
  return words.replace(/([a-z0-9])([A-Z])/g, '$1-$2').toLowerCase();
}

/** The channel that a member's messages travel on; null when it is answered in the window. */
export function channelOf(name: string, member: Member): string | null {
  if (member.kind === 'local') return null;
  const { channel, prefix }: Naming = member;
  if (channel !== undefined) return channel;
  const asks = member.kind === 'request' || member.kind === 'send';
  const words = kebabCase(asks ? name : name.replace(/^on/, ''));
  return prefix === undefined ? words : `${prefix}-${words}`;
}
