import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { SpeakerCorrection } from '../../../shared/bridge/speakerRecords.ts';
import { personFromAttendee } from '../../../shared/speakers/knownPeople.ts';
import { i18n } from '../../settings/index.ts';
import { requestNoteMoment, takeNoteMoment } from '../noteMoment.ts';
import { findSpeakerChoices } from '../speakerChoices.ts';
import { whenItHappened } from './noteHeading.ts';
import { correctionToastTitle, mergeSpeakerCorrections, undoResultToast } from './speakerCorrections.ts';
import { useSummaryLoaderPhase } from './summaryLoader.ts';

afterEach(() => vi.useRealTimers());

const correction = (id: number, action: 'switched' | 'review'): SpeakerCorrection => ({
  id,
  fromName: 'Ana',
  toName: 'Mei',
  switched: 0,
  review: 0,
  [action]: 1,
  notes: [{ noteId: 7, title: '', createdAt: '', action }],
});

test('the corrections of one renaming are told as one', () => {
  const notice = mergeSpeakerCorrections([correction(1, 'review'), null, correction(2, 'switched')]);
  expect(notice).toMatchObject({ ids: [1, 2], notes: [{ noteId: 7, action: 'switched' }] });
  const titleOf = (counts: object) => notice && correctionToastTitle({ ...notice, ...counts }, i18n.t, 'en');
  expect([{}, { switched: 0, review: 1200 }, { switched: 0, review: 0 }].map(titleOf)).toEqual([
    'Also fixed in 1 other meeting · 1 to review',
    '1,200 other meetings to review',
    null,
  ]);
});

const BUSY = { success: false, error: 'TRANSCRIPT_BUSY' } as const;
const GONE = { success: false, error: 'not-found' } as const;
const undone = (restored: number, skipped: number) => ({
  success: true as const,
  restored,
  skipped,
  noteIds: [],
});

test.each([
  [[BUSY], 'A transcript is being rebuilt. Try again when it’s done.', undefined],
  [[null, undone(0, 1)], 'Couldn’t undo the change', undefined],
  [[BUSY, undone(2, 0)], 'Other meetings put back', undefined],
  [[GONE], 'Other meetings put back', undefined],
  [[undone(0, 3)], 'Other meetings put back', 'Kept 3 names you changed since'],
])('an undo that is answered %j says: %s', (answers, title, description) => {
  const toast = undoResultToast(answers, i18n.t, 'en');
  expect([toast.title, toast.description]).toEqual([title, description]);
});

test('the picker shows five of a kind, and offers to create nobody whose address it knows', () => {
  const profiles = [...'abcde', ''].map((letter, id) => ({
    id,
    display_name: `Ana${letter}`,
    email: `${letter}@x.test`,
  }));
  const offered = (query: string) => findSpeakerChoices(query, [], profiles);
  expect([offered('ANA').known.length, offered('a@x.test').newcomer, offered('Mei ').newcomer]).toEqual([
    5,
    null,
    'Mei',
  ]);
  const invited = (email: string) =>
    personFromAttendee({ email, displayName: null, responseStatus: null, self: false }, profiles);
  expect([invited('B@x.test'), invited('mei.tanaka@x.test')]).toMatchObject([
    { name: 'Anab', profileId: 1, currentName: 'Anab' },
    { name: 'Mei Tanaka', profileId: null },
  ]);
});

test.each<[string, string | undefined, (string | null)?]>([
  ['angus', 'Angus Wood'],
  ['WOOD ', 'Angus Wood'],
  ['Clara', 'Clara Bell'],
  ['Clara S', 'Clara Stone'],
  ['Ann', undefined],
  ['lar', undefined],
  ['Robert', 'Robert'],
  ['Ali', 'Ali Khan'],
  ['ali khan', 'Ali Khan', null],
  ['dan', 'Dana Reed'],
  ['Jose', 'José', null],
  ['', undefined],
])('"%s" and Enter names %s', (query, name, created = query.trim() || null) => {
  const invited = ['Clara Bell', 'Clara Stone', 'Robert Fenn ', null].map((displayName) => ({
    displayName,
    email: displayName ? `${displayName}@x.test` : 'angus.wood@x.test',
    responseStatus: null,
    self: false,
  }));
  const profiles = [
    { id: 1, display_name: 'Robert', email: null },
    { id: 2, display_name: 'Ali Khan', email: null, isHere: true },
    { id: 3, display_name: 'Dana Reed', email: null },
    { id: 4, display_name: 'José', email: null, isHere: true },
  ];
  const { likely, newcomer } = findSpeakerChoices(query, invited, profiles);
  expect(likely?.person.name).toBe(name);
  // Somebody else of that name can still be made
  expect(newcomer).toBe(created);
});

test.each([
  [250, { waiting: 260 }],
  [350, { waiting: 300, visible: 500, leaving: 180 }],
])('with the first words after %i ms, the loader goes through %j', (textAt, expected) => {
  vi.useFakeTimers({ now: 0 });
  const { result, rerender } = renderHook((hasText) => useSummaryLoaderPhase(0, hasText), {
    initialProps: false,
  });
  const lasted: Record<string, number> = {};
  while (result.current !== 'done') {
    lasted[result.current] = (lasted[result.current] ?? 0) + 10;
    rerender(Date.now() >= textAt);
    act(() => vi.advanceTimersByTime(10));
  }
  expect(lasted).toEqual(expected);
});

test.each([
  ['of its words, also once its event has been moved', '2026-03-03T11:00:00Z', 9, '2026-03-03T09:00:00.000Z'],
  ['of its event before a word was said', '2026-03-03T11:00:00Z', null, '2026-03-03T11:00:00.000Z'],
  ['of its note without either', null, null, '2026-03-03T08:00:00.000Z'],
])('a meeting bears the time %s', (_case, event, spokenAt, time) => {
  const spoken = spokenAt && Date.UTC(2026, 2, 3, spokenAt);
  expect(whenItHappened(event, spoken, '2026-03-03 08:00:00').date?.toISOString()).toBe(time);
});

test('a requested moment is taken once, by its own note, and within a minute', () => {
  vi.useFakeTimers();
  const moment = { noteId: 1, start: 5 };
  requestNoteMoment(moment);
  expect([2, 1, 1].map(takeNoteMoment)).toEqual([null, moment, null]);
  requestNoteMoment(moment);
  vi.advanceTimersByTime(60_001);
  expect(takeNoteMoment(1)).toBeNull();
});
