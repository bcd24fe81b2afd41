import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { clusterItems, MAX_ITEMS } from '../../../shared/speakers/grouping/clusterItems.ts';
import { resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { killProcess } from '../../core/processes/stopProcess.ts';
import type { VoiceDirectoryRecords } from '../../storage/speakers/voiceDirectoryRecords.ts';
import type { DirectoryItem } from './directoryItems.ts';
import { refuse } from './voiceDirectoryError.ts';

/** Fewer are grouped before a process has started. */
const FEW = 500;

export interface GroupingNeeds {
  records?: Pick<VoiceDirectoryRecords, 'readGroups' | 'keepGroups'> | undefined;
  signal?: AbortSignal | undefined;
  /** Awaited after each step here. What it throws ends the work. */
  onYield?: (() => Promise<void>) | undefined;
  onProgress?(phase: 'comparing' | 'grouping', done: number, total: number): void;
}

type GroupingMessage =
  { groups: number[][] } | { phase: 'comparing' | 'grouping'; done: number; total: number };

/** More cannot be compared. Saved people stay, and so do the newest voices, which come last. */
export function comparable(
  voices: readonly DirectoryItem[],
  anchors: readonly DirectoryItem[],
): DirectoryItem[] {
  const people = anchors.slice(0, MAX_ITEMS / 2);
  return [...voices.slice(-(MAX_ITEMS - people.length)), ...people];
}

/** Of all that decides who belongs together. */
function signatureOf(items: readonly DirectoryItem[]): string {
  const hash = createHash('sha1');
  for (const { key, lowEvidence, vector, notes, invitees, splits } of items) {
    hash.update(
      JSON.stringify([key, lowEvidence, [...notes], invitees && [...invitees], [...(splits ?? [])]]),
    );
    hash.update(new Uint8Array(vector.buffer, vector.byteOffset, vector.byteLength));
  }
  return hash.digest('hex');
}

/** Years of meetings take minutes, in which the service has dictations to write. */
async function groupElsewhere(
  script: string,
  items: readonly DirectoryItem[],
  { signal, onProgress }: GroupingNeeds,
): Promise<number[][]> {
  const child = launchChild(process.execPath, [script], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    endsWithService: true,
  });
  const stop = () => killProcess(child, 'SIGKILL');
  signal?.addEventListener('abort', stop, { once: true });
  let groups: number[][] | null = null;
  child.on('message', (message: GroupingMessage) => {
    if ('groups' in message) groups = message.groups;
    else onProgress?.(message.phase, message.done, message.total);
  });
  try {
    const closed = once(child, 'close');
    child.send(
      items.map(({ key, kind, vector, lowEvidence, notes, profiles, invitees, splits }) => ({
        key,
        kind,
        vector,
        lowEvidence,
        notes,
        profiles,
        invitees,
        splits,
      })),
    );
    await closed;
  } finally {
    signal?.removeEventListener('abort', stop);
  }
  if (signal?.aborted) refuse('cancelled');
  if (!groups) throw new Error('The voices could not be grouped');
  return groups;
}

/** Groups items into people, as lists of their positions. What was found once is known until a voice changes. */
export async function groupVoices(
  items: readonly DirectoryItem[],
  needs: GroupingNeeds,
): Promise<number[][]> {
  const signature = signatureOf(items);
  const known = needs.records?.readGroups(signature);
  if (known) return known;
  const script = items.length > FEW ? resolveBinaryPath('engines/groupVoices.mjs') : null;
  const groups = script ? await groupElsewhere(script, items, needs) : await clusterItems(items, needs);
  needs.records?.keepGroups(signature, groups);
  return groups;
}
