/*
 * Checks the Voices page without a window or a service: the reducer, the payload of a naming, the
 * keys and the texts of a card. Most state tests run a list of actions through `stateAfter` from
 * the initial state and look only at the outcome. Cards come from `card`, whose defaults each test
 * overrides where it matters. The texts are compared in English, through the real translations.
 */
import { describe, expect, it } from 'vitest';
import type { VoiceCandidates, VoiceCluster } from '../../shared/bridge/speakerRecords.ts';
import type { Translate } from '../../shared/translate.ts';
import { i18n } from '../settings/index.ts';
import {
  applyPayloadFor,
  initialVoicesState,
  type VoicesAction,
  voicesProgress,
  voicesReducer,
} from './voiceDirectoryModel.ts';
import { commandForKey } from './voiceKeys.ts';
import { evidenceLine, meetingDateRange } from './voiceTexts.ts';

const t: Translate = (key, values) => i18n.t(key, values ?? {});

/**
 * Two members, keyed `1:speaker_0` and `2:speaker_0`, and a `meetingCount` of 2, so that the card
 * is visible without `toggleOnce`.
 */
const card = (id: string, more: Partial<VoiceCluster> = {}): VoiceCluster => ({
  id,
  members: [1, 2].map((noteId) => ({
    noteId,
    speakerId: 'speaker_0',
    noteTitle: '',
    date: null,
    talkSeconds: 1,
    clip: null,
  })),
  meetingCount: 2,
  talkSeconds: 2,
  firstDate: null,
  lastDate: null,
  samples: [],
  cohesion: null,
  lowCohesion: false,
  anchor: null,
  candidates: { invitees: [], profile: null, macWhisper: [] },
  prefill: null,
  ...more,
});
/**
 * One card for each letter: `cards('abc')` gives the ids a, b and c in that order.
 */
const cards = (ids: string) => [...ids].map((id) => card(id));
const stateAfter = (...actions: VoicesAction[]) => actions.reduce(voicesReducer, initialVoicesState);

describe('the focus', () => {
  // The rows are a card with a follower, the last card, the only card, and a list in which nothing
  // of the old one is left. In the first, b stood at position 1, and position 1 of the remaining
  // a, c, d is c.
  it.each([
    ['abcd', 'b', 'acd', 'c'],
    ['abcd', 'd', 'abc', 'c'],
    ['a', 'a', '', null],
    ['a', 'a', 'x', 'x'],
  ])('in %s goes from the confirmed %s, which leaves "%s", to %s', (before, id, left, activeId) => {
    const confirmed = { type: 'confirmed', id, noteIds: [1], clusters: cards(left) } as const;
    expect(
      stateAfter({ type: 'loaded', clusters: cards(before) }, { type: 'focus', id }, confirmed).activeId,
    ).toBe(activeId);
  });

  it('stays within the visible cards', () => {
    const loaded: VoicesAction = {
      type: 'loaded',
      clusters: [...cards('ab'), card('once', { meetingCount: 1 })],
    };
    // Further than any list here is long, so it ends on the last visible card.
    const far: VoicesAction = { type: 'move', delta: 9 };
    expect(stateAfter(loaded, { type: 'move', delta: -1 }).activeId).toBe('a');
    // The card `once` is in the list but hidden, so b is the last that can be reached.
    expect(stateAfter(loaded, far).activeId).toBe('b');
    expect(stateAfter(loaded, { type: 'toggleOnce' }, far).activeId).toBe('once');
    // Hiding the focused card names no card as gone, so the focus goes to the first visible one
    // and not to a neighbour.
    expect(stateAfter(loaded, { type: 'toggleOnce' }, far, { type: 'toggleOnce' }).activeId).toBe('a');
  });
});

it('counts what was named and skipped, and takes it back on an undo', () => {
  // The drafts of a and c and the open member list of a are there to show what goes when card a
  // leaves the list.
  const handled: VoicesAction[] = [
    { type: 'loaded', clusters: cards('abc') },
    { type: 'draft', id: 'a', patch: { name: 'Ann' } },
    { type: 'draft', id: 'c', patch: { name: 'Cy' } },
    { type: 'toggleMembers', id: 'a' },
    { type: 'confirmed', id: 'a', noteIds: [1, 2], clusters: cards('bc') },
    { type: 'skipped', id: 'b', clusters: cards('c') },
  ];
  // One named, one skipped and c still to do make 3, the number of cards at the start.
  expect(voicesProgress(stateAfter(...handled))).toEqual({ named: 1, total: 3, remaining: 1 });
  const undone: VoicesAction = {
    type: 'undone',
    kind: 'apply',
    clusters: cards('ac'),
    focusId: 'a',
    noteIds: [1, 2],
  };
  // The same undo twice: the second finds `named` at 0 and must not take it below.
  const state = stateAfter(...handled, undone, undone);
  // Taking back a naming leaves the count of skipped cards alone, so that stays at 1.
  expect(state).toMatchObject({ activeId: 'a', named: 0, skipped: 1, namedNoteIds: [], membersOpenId: null });
  // The draft of a went when its card was confirmed and does not return with the card; c was
  // listed throughout and keeps its own.
  expect(Object.keys(state.drafts)).toEqual(['c']);
});

it('confirms with the edited pre-fill, also after the service has changed its mind, and without the unticked', () => {
  const prefilled = card('a', { prefill: { name: 'Ann ', email: null, profileId: 4, source: 'profile' } });
  // Editing only the email copies the suggested name and profile into the draft, which is why they
  // survive the second `loaded`, whose card has no pre-fill. Member 1 is toggled twice and ends up
  // ticked, member 2 once and stays out.
  const state = stateAfter(
    { type: 'loaded', clusters: [prefilled] },
    { type: 'draft', id: 'a', patch: { email: ' Ann@A.test' } },
    ...['1:speaker_0', '2:speaker_0', '1:speaker_0'].map(
      (key) => ({ type: 'toggleMember', id: 'a', key }) as const,
    ),
    { type: 'loaded', clusters: cards('a') },
  );
  // The name is trimmed, and the email is trimmed and put in lower case, only here; the draft
  // holds what was typed.
  expect(applyPayloadFor(state, card('a'))).toEqual({
    clusterId: 'a',
    name: 'Ann',
    email: 'ann@a.test',
    profileId: 4,
    excludeMembers: [{ noteId: 2, speakerId: 'speaker_0' }],
    includedNoteIds: [1],
  });
});

// Enter confirms from a text field but is left to a focused button, and a space is left to the
// text. Digits count from 1 and samples from 0, so 3 plays index 2. Escape belongs to an open
// popover first, and a key held with a modifier is no command.
it.each([
  [{ key: 'Enter', inText: true }, { type: 'confirm' }],
  [{ key: 'Enter', onControl: true }, null],
  [{ key: ' ', inText: true }, null],
  [
    { key: '3', onControl: true },
    { type: 'play', index: 2 },
  ],
  [{ key: 'Escape', inText: true }, { type: 'stop' }],
  [{ key: 'Escape', inPopover: true }, null],
  [{ key: 'k' }, { type: 'move', delta: -1 }],
  [{ key: 'j', metaKey: true }, null],
])('reads the key %o as %o', (press, command) => expect(commandForKey(press)).toEqual(command));

describe('the texts of a card', () => {
  // A similarity of 0.806 is shown rounded, as 81%.
  const profile = {
    profileId: 1,
    name: 'Ann',
    email: null,
    similarity: 0.806,
    margin: 0.2,
    anchored: false,
    strong: true,
  };
  const invitees = ['Bo', 'Cy'].map((name) => ({ email: name, name, profileId: null, count: 4, total: 5 }));
  const macWhisper = [{ name: 'Di', count: 1, total: 1 }];

  // With a pre-fill, the line explains its source even when other candidates exist. Without one,
  // the profile comes before the invitees, and these before the MacWhisper names.
  it.each<[NonNullable<VoiceCluster['prefill']>['source'] | null, Partial<VoiceCandidates>, string]>([
    ['profile', { profile, invitees }, 'Sounds like Ann, a 81% match'],
    ['invitee', { profile, invitees }, 'Invited to 4 of these 5 meetings'],
    ['macwhisper', { profile, macWhisper }, 'Called Di in MacWhisper in 1 of 1 meeting'],
    [null, { profile, invitees }, 'Might be Ann, a 81% match'],
    [null, { invitees, macWhisper }, 'Invited: Bo (4 of 5), Cy (4 of 5)'],
    [null, {}, 'No calendar or name hints. Listen, then type a name.'],
  ])('give the evidence for a pre-fill from %s', (source, candidates, line) => {
    const prefill = source && { name: '', email: null, profileId: null, source };
    // The empty candidates of the default card fill in the kinds that a row leaves out.
    expect(
      evidenceLine(card('a', { prefill, candidates: { ...card('a').candidates, ...candidates } }), t),
    ).toBe(line);
  });

  // No dates give no text, two times on one day give a single date, and a date that cannot be read
  // is shown as its raw day part.
  it.each([
    [null, null, ''],
    ['2025-03-05T12:00:00', '2025-03-05T13:00:00', 'Mar 5, 2025'],
    ['2025-03-05T12:00:00', '2025-13-45T12:00:00', 'Mar 5, 2025 to 2025-13-45'],
  ])('give the dates %s and %s', (first, last, text) =>
    expect(meetingDateRange(first, last, 'en', t)).toBe(text),
  );
});
