/*
 * Tests the voice directory mostly through its requests, on a test bed with a database, made
 * meetings and made voice vectors. The flow is much the same throughout: add meetings, build the
 * cards, act on one of them, then look at the labels in the notes or at the next build. Expected
 * results name notes by number, so the order in which a test makes its meetings matters. The last
 * two tests call `clearLeader` and `speakerTurns` directly.
 */
import { describe, expect, it, vi } from 'vitest';
import type { VoiceCluster, VoiceDirectoryResult } from '../../../shared/bridge/speakerRecords.ts';
import { like, voice } from '../testing/madeVectors.ts';
import { speakersTestBed } from '../testing/speakersTestBed.ts';
import { clearLeader } from './rankCandidates.ts';
import { speakerTurns } from './speakerTurns.ts';

const bed = speakersTestBed();
const [ANN, BO] = [voice(0), voice(1)];

/**
 * Unwraps an answer that should succeed. A refusal is thrown with its error text, so the test
 * fails with the reason and not on a missing field.
 */
async function done<Fields>(asked: Promise<VoiceDirectoryResult<Fields>>): Promise<Fields> {
  const answer = await asked;
  if (!answer.success) throw new Error(answer.error);
  return answer;
}
const cards = async (force = false) =>
  (await done(bed.ask('voiceDirectoryBuild', { force }))).directory.clusters;
/**
 * Reduces cards to the notes they hold. The notes are sorted within a card, while the order of the
 * cards is kept and is part of what is tested.
 */
const notesOf = (clusters: VoiceCluster[] | null) =>
  clusters?.map(({ members }) => members.map(({ noteId }) => noteId).sort());
/**
 * Runs a build, as an action needs the id of a card that exists. Without any card the id is empty.
 */
const firstCard = async () => (await cards())[0]?.id ?? '';
const member = (noteId: number) => ({ noteId, speakerId: 'speaker_0' });
const times = (count: number, make: () => number) => Array.from({ length: count }, make);

describe('two voices', () => {
  // Lines without an end have no measurable length, so none of them counts as a long turn.
  const short = { lines: { endTimestamp: undefined } };
  const inviting = (...names: string[]) => ({ invited: names.map((name) => `${name}@firm.test`) });

  // Each row gives the cosine of the two voices, the options of both meetings and the number of
  // cards expected. The pairs 0.71 and 0.73, and 0.77 and 0.79, lie on either side of the limits
  // for ordinary and for scant speech. In the last three rows the voices are nearly equal, so the
  // calendars decide; an invitation through a list rules nobody out.
  it.each([
    ['that are alike enough', 0.73, {}, {}, 1],
    ['that are not', 0.71, {}, {}, 2],
    ['of which one said little', 0.77, short, {}, 2],
    ['that said little but are very alike', 0.79, short, short, 1],
    ['with nobody in common', 0.99, inviting('a', 'b'), inviting('c'), 2],
    ['with somebody in common', 0.99, inviting('a', 'b'), inviting('a', 'c'), 1],
    ['of which one came through a list', 0.99, inviting('a'), inviting('c', 'team'), 1],
  ])('%s (%d)', async (_, cosine, first, second, count) => {
    bed.meeting([ANN], first);
    bed.meeting([like(ANN, cosine, 2)], second);
    expect(await cards()).toHaveLength(count);
  });

  // Meeting 1 has the same voice twice and gives two cards, because two speakers of one meeting
  // are never joined. The other meetings add none: a named speaker, one on the microphone, an
  // all-zero vector beside one of the wrong length, and a deleted note.
  it('of one meeting are two people, and named, deleted or broken ones are nobody', async () => {
    bed.meeting([ANN, ANN]);
    bed.meeting([ANN], { lines: { speakerName: 'Ann' } });
    bed.meeting([ANN], { lines: { source: 'mic' } });
    bed.meeting([new Float32Array(16), ANN.slice(0, 4)]);
    bed.database.deletedNotes.deleteNotes([bed.meeting([ANN])]);
    expect(notesOf(await cards())).toEqual([[1], [1]]);
  });

  // Notes 1 and 2 share a, and notes 1 and 3 share b, but 2 and 3 share nobody. Once 1 and 2 are
  // together, note 3 can no longer join, though the voices are identical.
  it('stay apart from a third that fits only one of their calendars', async () => {
    for (const names of [
      ['a', 'b'],
      ['a', 'c'],
      ['b', 'd'],
    ])
      bed.meeting([ANN], inviting(...names));
    expect(notesOf(await cards())).toEqual([[1, 2], [3]]);
  });
});

// Voice 4 has a cosine of 0.84 with voice 5. If the made offsets are at right angles, it has about
// 0.86 × 0.96 = 0.83 with each single voice of Ann, so the pair 4 and 5 comes first. Against the
// middle of Ann's three voices it reaches about 0.85, and there it belongs in the end. Voice 5
// cannot follow, since its calendar shares nobody with theirs.
it('brings a voice home that the order of merges had stranded', async () => {
  const stranded = like(ANN, 0.86, 2);
  for (const apart of [5, 6, 7]) bed.meeting([like(ANN, 0.96, apart)], { invited: ['ann@firm.test'] });
  bed.meeting([stranded]);
  bed.meeting([like(stranded, 0.84, 3)], { invited: ['cy@firm.test'] });
  expect(notesOf(await cards())).toEqual([[1, 2, 3, 4], [5]]);
});

describe('a card', () => {
  it('tells of its meetings, and plays their longest turns', async () => {
    bed.meeting([ANN, BO]);
    // The negated vector is as unlike BO as can be, so only Ann recurs. She is the second speaker
    // here, which is why her sample starts at 20 seconds.
    bed.meeting([BO.map((part) => -part), like(ANN, 0.8, 2)]);
    const [card] = await cards();
    // The id is compared in full, so it has to come out the same for the same data on every run.
    expect(card).toMatchObject({
      id: 'vc_ds4zmho9917t_2',
      meetingCount: 2,
      talkSeconds: 40,
      cohesion: { min: 0.8, mean: 0.8 },
      samples: [
        { noteId: 1, start: 0, end: 10, text: 'Turn 0', epochStartMs: null },
        { noteId: 2, start: 20, end: 30 },
      ],
      prefill: null,
    });
    // The centroid serves the ranking and must not leave with the answer.
    expect(Object.keys(card ?? {})).not.toContain('centroid');
    // Ann is the one recurring voice; BO and its opposite are each heard once.
    const summary = { voices: 3, recurring: 1, recurringMeetings: 2, meetings: 2, once: 2 };
    expect(await bed.ask('voiceDirectorySummary')).toEqual({ success: true, summary });
  });

  it('takes the invitee that a bigger card has left, and a known voice before any', async () => {
    // Ann's card has five meetings and claims her address in all of them. Bo's two meetings invite
    // both, which would be a tie, but with Ann's address spent Bo leads with 2 of 2.
    times(2, () => bed.meeting([ANN, BO], { invited: ['ann@firm.test', 'bo@firm.test'] }));
    times(3, () => bed.meeting([ANN], { invited: ['ann@firm.test'] }));
    const prefills = async () => (await cards()).map(({ prefill }) => `${prefill?.source} ${prefill?.name}`);
    expect(await prefills()).toEqual(['invitee ann', 'invitee bo']);
    bed.person('Bo Berg', like(BO, 0.9, 2));
    // This profile has Ann's address but a wholly different voice. The first card may then no
    // longer claim that address, and its pre-fill disappears.
    bed.person('Ann Lee', voice(3), 'ann@firm.test');
    expect(await prefills()).toEqual(['undefined undefined', 'profile Bo Berg']);
  });

  it("offers an imported name, but never the user's own", async () => {
    const imported = (noteId: number, speakerNames: string[]) =>
      bed.database
        .sql('UPDATE notes SET transcript_meta = ? WHERE id = ?')
        .run(JSON.stringify({ importedFrom: { speakerNames } }), noteId);
    // The name "Myself" stands in four of four meetings, and four is the least number from which
    // an owner's name is inferred. The first two meetings share a voice and spell its name
    // differently, yet count as one name.
    for (const [at, name] of ['Ann', 'ann', 'Cy', 'Di'].entries())
      imported(bed.meeting([at < 2 ? ANN : voice(at)]), ['Myself', name]);
    // Either spelling may be shown, depending on which meeting is looked at first.
    expect((await cards())[0]).toMatchObject({
      candidates: { macWhisper: [{ count: 2, total: 2 }] },
      prefill: { name: expect.stringMatching(/^ann$/i), source: 'macwhisper' },
    });
  });
});

describe('confirming a card', () => {
  it('names its meetings and keeps the excluded one apart; an undo takes all of it back', async () => {
    // The lines start with a suggested name, so the test can tell whether the excluded meeting
    // keeps its suggestion and whether the undo restores the others.
    const notes = times(3, () =>
      bed.meeting([ANN], { lines: { suggestedName: 'Cy', speakerStatus: 'suggested' } }),
    );
    const [before, transcripts] = [await cards(), notes.map(bed.transcript)];
    // The spaces around the name and the capital in the address are there on purpose: the name is
    // stored trimmed and the address in lower case.
    const naming = {
      clusterId: await firstCard(),
      name: ' Ann ',
      email: 'Ann@firm.test',
      excludeMembers: [member(3)],
    };
    const applied = await done(bed.ask('voiceDirectoryApply', naming));
    // The excluded member comes back as a card of its own, so it can still be named.
    expect(applied).toMatchObject({ mapped: 2, notes: 2, leftOver: { members: [member(3)] } });
    expect(notes.flatMap(bed.labels)).toEqual(['Ann', 'Ann', 'Cy?']);
    expect(await bed.ask('getSpeakerProfiles')).toMatchObject([{ email: 'ann@firm.test', sample_count: 2 }]);
    await bed.settle();
    expect(bed.running.pushed.filter(([name]) => name === 'onNoteUpdated')).toHaveLength(2);

    const undo = () => bed.ask('voiceDirectoryUndo', { kind: 'apply', id: applied.applyId });
    // The undo hands back the very cards from before, and the forced build below must arrive at
    // the same ones from the data.
    expect(await undo()).toEqual({ success: true, notes: 2, clusters: before });
    expect([notes.map(bed.transcript), await bed.ask('getSpeakerProfiles')]).toEqual([transcripts, []]);
    expect(await cards(true)).toEqual(before);
    // An undo is used up once it has run.
    expect(await undo()).toEqual({ success: false, error: 'not-found' });
    await bed.settle();
  });

  it('gives a known person the new name in earlier meetings too, until it is undone', async () => {
    const earlier = bed.meeting([ANN]);
    await done(bed.ask('voiceDirectoryApply', { clusterId: await firstCard(), name: 'Bo' }));
    bed.meeting([ANN]);
    // Profile 1 is the person saved by the first naming. Giving its id with another name renames
    // that person, which reaches the earlier note as well.
    const naming = { clusterId: await firstCard(), name: 'Bodil Lund', profileId: 1 };
    const { applyId } = await done(bed.ask('voiceDirectoryApply', naming));
    expect(bed.labels(earlier)).toEqual(['Bodil Lund']);
    await done(bed.ask('voiceDirectoryUndo', { kind: 'apply', id: applyId }));
    expect(bed.labels(earlier)).toEqual(['Bo']);
    await bed.settle();
  });

  it('is undone after a restart, but for all that the user has changed since', async () => {
    // At a cosine of 0.5 this profile is too unlike to be matched by voice. The naming finds it by
    // its name, whatever the case, and creates no second person.
    const ann = bed.person('ann', like(ANN, 0.5, 2));
    const [saved, renamed] = [bed.meeting([ANN]), bed.meeting([ANN])];
    const { applyId, profileId } = await done(
      bed.ask('voiceDirectoryApply', { clusterId: await firstCard(), name: 'Ann' }),
    );
    expect(profileId).toBe(ann.id);
    await bed.settle();
    // The first note is edited with no fields given and is still undone. The second gets another
    // name by hand, which the undo must respect.
    bed.edit(saved);
    bed.edit(renamed, { speakerName: 'Cy' });
    bed.database.speakers.attachEmailToProfile(ann.id, 'ann@firm.test');

    bed.restart();
    // The record of the naming outlives the restart but the earlier cards do not, hence `clusters:
    // null`. One note is counted, as the renamed one is left alone.
    expect(await bed.ask('voiceDirectoryUndo', { kind: 'apply', id: applyId })).toEqual({
      success: true,
      notes: 1,
      clusters: null,
    });
    expect([saved, renamed].flatMap(bed.labels)).toEqual(['(unnamed)', 'Cy']);
    // The profile gets its old values back, except for the address that was attached after the
    // naming.
    expect(bed.database.speakers.getProfile(ann.id)).toEqual({
      ...ann,
      email: 'ann@firm.test',
      updated_at: expect.any(String),
    });
    await bed.settle();
  });

  it('is undone by a record that tells the positions of the lines', async () => {
    const noteId = bed.meeting([ANN]);
    const { applyId } = await done(
      bed.ask('voiceDirectoryApply', { clusterId: await firstCard(), name: 'Ann' }),
    );
    const records = bed.database.sql<string>('SELECT members FROM voice_directory_applies').pluck().get();
    const [member] = JSON.parse(records ?? '[]');
    // Rewrites the stored record so that it points to lines by position, with no line ids. The
    // undo must still find the lines.
    const segments = member.segments.map((line: object, index: number) => ({ ...line, index, id: null }));
    bed.database
      .sql('UPDATE voice_directory_applies SET members = ?')
      .run(JSON.stringify([{ ...member, segments }]));
    await done(bed.ask('voiceDirectoryUndo', { kind: 'apply', id: applyId }));
    expect(bed.labels(noteId)).toEqual(['(unnamed)']);
    await bed.settle();
  });

  // Each row holds the expected error, the fields that differ from a valid request, and optionally
  // something that happens between the build and the naming.
  it.each<[string, object, (() => unknown)?]>([
    ['invalid', { name: '  ' }],
    ['invalid', { clusterId: 7 }],
    ['stale', { clusterId: 'vc_gone' }],
    ['no-members', { excludeMembers: [member(1), { noteId: -1 }, null] }],
    ['no-members', {}, () => bed.database.speakers.setSpeakerMapping(1, 'speaker_0', null, 'Cy')],
    ['TRANSCRIPT_BUSY', {}, () => bed.busy.add(1)],
    ['profile-missing', { profileId: 9 }],
    [
      'email-in-use',
      { profileId: 1, email: 'cy@firm.test' },
      () => [bed.person('Bo', BO), bed.person('Cy', BO, 'cy@firm.test')],
    ],
  ])('is refused as %s with %o', async (error, request, meanwhile) => {
    bed.meeting([ANN]);
    // The id is fetched before `meanwhile` runs, so the request rests on a card that may be out of
    // date by then. The fields of the row come last and override the valid ones.
    const naming = { clusterId: await firstCard(), name: 'Ann', ...request };
    meanwhile?.();
    expect(await bed.ask('voiceDirectoryApply', naming)).toEqual({ success: false, error });
    // A refused request must leave the transcript as it was.
    expect(bed.labels(1)).toEqual(['(unnamed)']);
  });
});

it('keeps split voices apart and skipped ones away through every build, until that is undone', async () => {
  times(3, () => bed.meeting([ANN]));
  const clusterId = await firstCard();
  // A split without members would change nothing and is refused.
  expect(await bed.ask('voiceDirectorySplit', { clusterId, members: [] })).toEqual({
    success: false,
    error: 'nothing-to-split',
  });
  const { splitId, parts } = await done(bed.ask('voiceDirectorySplit', { clusterId, members: [member(2)] }));
  expect(notesOf(parts)).toEqual([[1, 3], [2]]);
  // The second part, which holds note 2 alone, is the one skipped.
  const { skipId, clusters } = await done(bed.ask('voiceDirectorySkip', { clusterId: parts[1]?.id ?? '' }));
  expect(notesOf(clusters)).toEqual([[1, 3]]);

  // The old card would bring the skipped voice back with it.
  expect(await bed.ask('voiceDirectoryUndo', { kind: 'split', id: splitId })).toEqual({
    success: true,
    clusters: null,
  });
  // The split is undone, but the skip still holds, so note 2 stays away from the new build too.
  expect(notesOf(await cards())).toEqual([[1, 3]]);
  await done(bed.ask('voiceDirectoryUndo', { kind: 'skip', id: skipId }));
  // With the split and the skip both undone, all three voices are in one card again, from which
  // another one can be split off. The forced build shows that the split is kept with the data and
  // not just in the last result.
  await done(bed.ask('voiceDirectorySplit', { clusterId: await firstCard(), members: [member(1)] }));
  expect(notesOf(await cards(true))).toEqual([[2, 3], [1]]);
});

it('reads only the transcripts that have changed since the last build', async () => {
  const [, changed] = times(3, () => bed.meeting([ANN]));
  const read = vi.spyOn(bed.database.voiceDirectory, 'readTranscript');
  await cards();
  bed.edit(changed ?? 0, { text: 'Other words' });
  await cards();
  // The first build reads all three transcripts. What follows those three calls must be a single
  // read, of the edited note.
  expect(read.mock.calls.slice(3)).toEqual([[changed]]);
});

it('builds once for unchanged data, shares a running build, and can be cancelled', async () => {
  bed.database.operation('Making meetings', () => times(70, () => bed.meeting([ANN])));
  // Counts finished builds by the progress that is pushed, so an answer from an earlier result
  // does not add to it.
  const builds = () => bed.running.pushed.filter(([, progress]) => Object(progress).phase === 'done').length;
  // The second request forces a build but arrives while the first is running, so both get the same
  // one.
  await Promise.all([cards(), cards(true)]);
  await done(bed.ask('voiceDirectorySkip', { clusterId: await firstCard() }));
  // The skip and its undo cancel each other out, and the next request needs no new build.
  await done(bed.ask('voiceDirectoryUndo', { kind: 'skip', id: 1 }));
  await cards();
  expect(builds()).toBe(1);

  const cancelled = bed.ask('voiceDirectoryBuild', { force: true });
  // The build is not awaited before the cancel, as it has to be still running. A second cancel
  // finds nothing to stop.
  expect(await bed.ask('voiceDirectoryCancel')).toEqual({ success: true, cancelled: true });
  expect(await cancelled).toEqual({ success: false, error: 'cancelled' });
  expect(await bed.ask('voiceDirectoryCancel')).toEqual({ success: true, cancelled: false });
  // The cancelled build leaves the earlier directory usable, and the count of finished builds
  // stays at 1.
  expect([(await cards()).length, builds()]).toEqual([1, 1]);
});

it('counts the voices without a build while none has changed, whatever is typed, also after a restart', async () => {
  const notes = times(3, () => bed.meeting([ANN]));
  const counted = await bed.ask('voiceDirectorySummary');
  bed.restart();
  // Typed content is no part of what the voices depend on, so the summary stays valid and no
  // progress is pushed.
  bed.database.notes.updateNote(notes[0] ?? 0, { content: 'Typed' });
  expect(await bed.ask('voiceDirectorySummary')).toEqual(counted);
  expect(bed.running.pushed).toEqual([]);
  bed.meeting([BO]);
  expect(await bed.ask('voiceDirectorySummary')).toMatchObject({ summary: { voices: 2 } });
});

// A sole entry still has to reach the share: 7 of 10 is below 0.8. In the last row both cover
// everything, but the lead is 0 where 1 is needed.
it.each([
  [[4, 3], 5, true],
  [[8, 7], 10, false],
  [[7], 10, false],
  [[1, 1], 1, false],
])('sees a clear leader in %o of %d meetings: %s', (counts, total, leads) => {
  expect(
    clearLeader(
      counts.map((count) => ({ count })),
      total,
    ) !== null,
  ).toBe(leads);
});

it('cuts clips as the note cuts its turns, on either clock', () => {
  const ORIGIN = 1_700_000_000_000;
  const line = (speaker: string, start: number, end: number, text = 'word') =>
    ({
      speaker,
      text,
      source: 'system',
      timestamp: ORIGIN + start * 1000,
      endTimestamp: ORIGIN + end * 1000,
    }) as const;
  // The gap from 1 to 9 is exactly the 8 seconds that end a turn, while 10 to 17.9 stays below.
  // Speaker a so has the turns 0 to 1 and 9 to 30; the clip takes the longer one, cut to 12
  // seconds. Talk leaves out the pause: 1 + 1 + 12.1 = 14.1. Speaker b's line has no length and
  // gives no clip.
  const turns = speakerTurns([
    line('a', 0, 1),
    line('a', 9, 10, 'x'.repeat(200)),
    line('a', 17.9, 30),
    line('b', 30, 30),
  ]);
  expect(Object.fromEntries(turns)).toEqual({
    a: {
      talkSeconds: 14.1,
      clip: { start: 9, end: 21, epochStartMs: ORIGIN + 9000, text: `${'x'.repeat(160)}…` },
    },
    b: { talkSeconds: 0, clip: null },
  });

  // This line counts in seconds and the next in epoch milliseconds, so they are cut as separate
  // timelines. Talk adds up over both, 4 + 2 = 6, and the longer turn becomes the clip, with no
  // epoch start because it lies on the audio's own clock.
  const rebuilt = { ...line('a', 0, 1), timestamp: 3, endTimestamp: 7 };
  expect(speakerTurns([rebuilt, line('a', 0, 2)]).get('a')).toEqual({
    talkSeconds: 6,
    clip: { start: 3, end: 7, epochStartMs: null, text: 'word' },
  });
});
