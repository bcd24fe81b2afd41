/*
 * Checks the grouping of voices from outside: a set of 600 goes to a child process, the result is
 * kept under a signature of the items, and an abort ends the work. The made voices take three
 * people by turns, so the remainder of a position divided by 3 tells whose voice it is. The last
 * test covers the cut that keeps a set within what can be compared.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installEngines } from '../../../../tests/servers/installEngines.ts';
import { MAX_ITEMS } from '../../../shared/speakers/grouping/clusterItems.ts';
import { like, voice } from '../testing/madeVectors.ts';
import type { VoiceItem } from './directoryItems.ts';
import { comparable, groupVoices } from './groupVoices.ts';

/** One voice in each of so many meetings, of three people by turns. */
const voices = (count: number): VoiceItem[] =>
  Array.from({ length: count }, (_, noteId) => ({
    ...{ kind: 'voice', key: `v:${noteId}:a`, noteId, speakerId: 'a', rawNorm: 1, lowEvidence: false },
    vector: like(voice(noteId % 3), 0.95, 4 + (noteId % 5)),
    ...{ notes: new Set([noteId]), profiles: 0, invitees: null, splits: undefined },
  }));

test('many voices are grouped in a process of their own, once', async () => {
  const resources = mkdtempSync(join(tmpdir(), 'orvane-voices-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(resources, { recursive: true });
  });
  await installEngines(resources, 'groupVoices');
  vi.stubEnv('ORVANE_RESOURCES', resources);
  const kept = new Map<string, number[][]>();
  const records = {
    readGroups: (signature: string) => kept.get(signature) ?? null,
    keepGroups: (signature: string, groups: number[][]) => void kept.set(signature, groups),
  };
  const phases = new Set<string>();
  const onYield = vi.fn();
  const needs = { records, onYield, onProgress: (phase: string) => void phases.add(phase) };
  const groups = await groupVoices(voices(600), needs);
  // Of 600 voices each person has 200, and one remainder in a group means that nobody else got in.
  expect(groups.map((group) => [group.length, new Set(group.map((at) => at % 3)).size])).toEqual(
    Array(3).fill([200, 1]),
  );
  // The phases arrive as messages from the child. `onYield` is not handed to it, so it stays
  // uncalled.
  expect([[...phases], onYield.mock.calls]).toEqual([['comparing', 'grouping'], []]);
  phases.clear();
  // No phase is reported this time, because the groups come from `kept` before a process is
  // started.
  expect([await groupVoices(voices(600), needs), phases.size]).toEqual([groups, 0]);

  const stop = new AbortController();
  // The call runs up to its first wait at once, so the abort listener is in place before `abort`
  // fires.
  const stopped = groupVoices(voices(3000), { signal: stop.signal });
  stop.abort();
  await expect(stopped).rejects.toThrow('cancelled');
});

test('of more voices than can be compared the newest are', () => {
  // Five anchors leave room for MAX_ITEMS - 5 voices. Of MAX_ITEMS + 10 the first 15 go, and
  // `many[15]` leads.
  const many = voices(MAX_ITEMS + 10);
  const compared = comparable(many, many.slice(0, 5));
  expect([compared.length, compared[0]]).toEqual([MAX_ITEMS, many[15]]);
});
