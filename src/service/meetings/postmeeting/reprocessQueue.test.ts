/*
 * Runs the queue and the requests against an archive in a scratch folder, with passes that stay
 * open until a test settles them or their signal aborts. The bed's mutable world decides whether a
 * meeting records and whether the helper is there, and the queue reads it anew at each check.
 * Tests mostly compare the pushed states in order, so they wait for a pass to begin before they
 * settle it and for the chain to be idle before they look at the end. The last test drives the
 * status alone with a clock of its own.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type Deferred, deferred } from '../../../shared/async/deferred.ts';
import type {
  MeetingReprocessStateEvent,
  ReprocessEngine,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import type { JobResult } from '../pass/reprocessMeetingNote.ts';
import { rawTrack, scratchFolder, tones } from '../testing/madeAudio.ts';
import { QueueStatus } from './queueStatus.ts';
import { ReprocessQueue } from './reprocessQueue.ts';
import { ReprocessRequests } from './reprocessRequests.ts';
import { WrapUps } from './wrapUps.ts';

/**
 * Polls until the result is truthy and hands it back, so an undefined pass or a false condition
 * means that it keeps waiting.
 */
const until = <Found>(find: () => Found) => vi.waitUntil(find, { interval: 5 });
const DONE = { call: 1, afterCall: 0, splitNoteId: null };
const BOTH = { redo: { words: true, speakers: true } };

/** Notes 1 and 2 have whole audio, and 3 only half of it. */
async function queueBed() {
  const archive = new MeetingAudioArchive({ root: scratchFolder(), getFFmpegPath: () => null });
  for (const id of [1, 2, 3]) {
    // Spreading false adds nothing, so note 3 gets no word about its system audio and is later
    // refused for coverage. The queue itself does not check coverage and would run it.
    await archive.archive(id, {
      mic: { ...rawTrack(tones(1), 1), ...(id < 3 && { systemAudio: 'none' as const }) },
    });
  }
  const { hub, pushed } = fakeHub();
  // The closures below read these fields at the time of the call, so a test can start a recording
  // or remove the helper midway.
  const world = { recording: null as number | null, hasHelper: true, unwritten: [] as number[] };
  const passes: Array<Deferred<JobResult> & { noteId: number; resumesFrom: string | null }> = [];
  const wrapUps = new WrapUps();
  const common = {
    archive,
    canRunPass: () => world.hasHelper,
    canTellSpeakers: () => world.hasHelper,
    isNoteRecording: (noteId: number) => world.recording === noteId,
    log: () => undefined,
  };
  const queue = new ReprocessQueue({
    ...common,
    wrapUps,
    lacksWords: (noteId) => world.unwritten.includes(noteId),
    runPass(noteId, { signal, resumesFrom = null }) {
      const pass = { ...deferred<JobResult>(), noteId, resumesFrom };
      // Stands in for a pass that obeys its signal. Without the rejection an aborted pass would
      // stay open, and stop would wait for it without end.
      signal?.addEventListener('abort', () => pass.reject(new Error('Cancelled')));
      passes.push(pass);
      return pass.promise;
    },
    onDone: () => undefined,
    isAnyRecording: () => world.recording !== null,
    titleOf: (noteId) => `Note ${noteId}`,
    push: hub.push,
    logger,
    recordingCheckMs: 5,
  });
  // Also ends a pass or a recording poll that a failed test has left behind.
  onTestFinished(() => queue.stop());
  const listed = [
    { id: 'whisper:base' },
    { id: 'whisper:tiny', unavailableReason: 'not-downloaded' },
  ] as ReprocessEngine[];
  const engines = { ...common, listEngines: () => listed, listDiarizers: () => [] };
  // The busy part in brackets is what the queue pushed along with the state, so these strings also
  // show whether the transcript was free at that moment.
  const states = () =>
    pushed
      .filter(([name]) => name === 'onMeetingReprocessState')
      .map(([, event]) => event as MeetingReprocessStateEvent)
      .map(({ noteId, state, busy }) => `${noteId} ${state} (${busy})`);
  const pass = (index: number) => until(() => passes[index]);
  return {
    archive,
    world,
    passes,
    wrapUps,
    queue,
    states,
    pass,
    requests: new ReprocessRequests({ ...common, engines, queue }),
  };
}

test('passes run one at a time, and however one ends its note is free', async () => {
  const { queue, states, pass } = await queueBed();
  // The second request for note 2 finds it waiting already and adds nothing, which is why the
  // total below is 3.
  for (const id of [1, 2, 2, 3]) queue.queueMeetingReprocess(id);
  const first = await pass(0);
  expect(queue.getReprocessQueueStatus()).toMatchObject({
    queued: 2,
    total: 3,
    current: { noteId: 1, title: 'Note 1' },
  });
  // No recording has begun, so the rejection counts as a failure and does not put the note back in
  // the line.
  first.reject(new Error('No memory'));
  (await pass(1)).resolve({ skipped: 'no-words' });
  (await pass(2)).resolve(DONE);
  await queue.chain.idle();

  expect(states()).toEqual([
    ...['1 queued (queued)', '2 queued (queued)', '3 queued (queued)'],
    ...['1 running (running)', '1 failed (null)', '2 running (running)', '2 skipped (null)'],
    ...['3 running (running)', '3 done (null)'],
  ]);
  expect(queue.getReprocessQueueStatus()).toMatchObject({
    queued: 0,
    current: null,
    done: 1,
    skipped: 1,
    failed: 1,
  });
});

test('a recording sends the running pass back into the line until its audio is archived', async () => {
  const { world, wrapUps, passes, queue, states, pass } = await queueBed();
  queue.queueMeetingReprocess(1);
  await pass(0);
  world.recording = 1;
  // The third state is the second 'queued'. Its busy part is null because note 1 itself is
  // recording, and a recording owns its transcript.
  await until(() => states().length === 3);
  const archiving = deferred<void>();
  let passesMeanwhile = 0;
  // Tracked before the recording ends, so there is no gap in which the queue sees neither a
  // recording nor a wrap-up and begins the pass early.
  void wrapUps.track(archiving.promise.then(() => (passesMeanwhile = passes.length)));
  const idle = vi.spyOn(wrapUps, 'idle');
  world.recording = null;
  // Shows that the queue has moved on from polling the recording to waiting for the wrap-up; only
  // then may the archiving end.
  await until(() => idle.mock.calls.length > 0);
  archiving.resolve();
  (await pass(1)).resolve(DONE);
  await queue.chain.idle();

  expect(passesMeanwhile).toBe(1);
  expect(states().slice(2)).toEqual(['1 queued (null)', '1 running (running)', '1 done (null)']);
});

test('requests during a pass make one more, which runs the last of them and can be cancelled', async () => {
  const { archive, world, passes, queue, requests, states, pass } = await queueBed();
  requests.requestMeetingReprocess(1, BOTH);
  const first = await pass(0);
  // The running note has left the waiting map, so this request adds a second ticket. The next one
  // finds that ticket waiting and merely replaces the stored request.
  requests.requestMeetingReprocess(1, { ...BOTH, numSpeakers: 3 });
  requests.requestMeetingReprocess(1, { ...BOTH, numSpeakers: 12, language: 'english' });
  // The language is missing because 'english' is not a valid choice and was dropped without a
  // refusal.
  expect(archive.read(1)?.pendingRequest).toEqual({
    ...BOTH,
    numSpeakers: 12,
    id: expect.any(String),
    requestedAt: expect.any(String),
  });
  expect(queue.cancelMeetingReprocess(1)).toEqual({ success: false, reason: 'running' });

  // Holds the second ticket back so that it can still be cancelled. The pass must be resolved in
  // the same turn, or the queue's check would see the recording and abort it.
  world.recording = 2;
  first.resolve(DONE);
  await until(() => states().includes('1 done (queued)'));
  expect([queue.cancelMeetingReprocess(1), queue.cancelMeetingReprocess(1)]).toEqual([
    { success: true },
    { success: false, reason: 'not-queued' },
  ]);
  await queue.chain.idle();
  // Note 1 is no longer unprocessed, since cancelling marks it as skipped. Notes 2 and 3 were not
  // queued here.
  expect([passes.length, states().at(-1), archive.unprocessedNoteIds()]).toEqual([
    1,
    '1 cancelled (null)',
    [2, 3],
  ]);
});

test('a restored note gets the pass that passed it over, and only that one', async () => {
  const { archive, queue, states, pass } = await queueBed();
  queue.queueMeetingReprocess(1);
  // A null result counts as skipped without a reason and leaves the note unprocessed, so a restore
  // can queue it again.
  (await pass(0)).resolve(null);
  await queue.chain.idle();
  archive.markReprocessed(2);
  // The second 1 is held already and 2 has been processed, so one new pass comes of these four
  // calls.
  for (const id of [1, 1, 2, 9]) queue.noteRestored(id);
  const running = await pass(1);
  queue.noteRestored(1);
  running.resolve(DONE);
  await queue.chain.idle();
  expect(states().slice(2)).toEqual([
    '1 skipped (null)',
    '1 queued (queued)',
    '1 running (running)',
    '1 done (null)',
  ]);
});

test('without the helper no note stays locked through a meeting, and a later one finds only what has no words', async () => {
  const { archive, world, queue, states } = await queueBed();
  Object.assign(world, { hasHelper: false, recording: 2, unwritten: [3] });
  queue.queueMeetingReprocess(1);
  // Read without waiting: lacking the helper, the queue lets go of the note within the call, even
  // though a meeting records.
  expect([states().at(-1), queue.transcriptBusyState(1)]).toEqual(['1 skipped (null)', null]);
  queue.queueMeetingReprocess(3);
  // Note 1 was marked as skipped, but 3 has unwritten words and stays open for a later start; 2
  // was never queued.
  expect(archive.unprocessedNoteIds()).toEqual([2, 3]);
});

test('a quit ends the running pass and leaves its note for the next start', async () => {
  const { archive, passes, queue, states, pass } = await queueBed();
  queue.queueMeetingReprocess(1);
  queue.queueMeetingReprocess(2);
  await pass(0);
  await queue.stop();
  // No state follows 'running', because a pass that ends through the quit is neither finished nor
  // marked. Note 2 gives up its turn without starting.
  expect([passes.length, states().at(-1), archive.unprocessedNoteIds()]).toEqual([
    1,
    '1 running (running)',
    [1, 2, 3],
  ]);
  const begunAt = archive.beginPass(1);
  expect([passes[0]?.resumesFrom, Date.parse(begunAt ?? '')]).toEqual([null, expect.any(Number)]);
  archive.markReprocessed(1);
  expect(archive.beginPass(1)).toBeNull();
});

// Rows pass the checks before their own, so their order follows that of the checks. A words value
// of 1 is not true, and an engine of null is looked up like an unknown id, unlike one left out.
test.each<[number, unknown, object]>([
  [0, BOTH, { reason: 'invalid-note' }],
  [1, null, { reason: 'invalid-request' }],
  [1, { redo: { words: 1 } }, { reason: 'nothing-to-redo' }],
  [1, { ...BOTH, engineId: null }, { reason: 'unknown-engine' }],
  [1, { ...BOTH, engineId: 'whisper:tiny' }, { reason: 'not-downloaded' }],
  [1, { ...BOTH, diarizerId: 'other:one' }, { reason: 'unknown-diarizer' }],
  [1, { ...BOTH, numSpeakers: 13 }, { reason: 'invalid-speaker-count' }],
  [2, BOTH, { reason: 'recording' }],
  [9, BOTH, { reason: 'no-audio' }],
  [3, BOTH, { reason: 'coverage', coverage: 'missing-system-track' }],
])('note %d with the request %j is refused: %j', async (noteId, wanted, refusal) => {
  const { world, requests, states } = await queueBed();
  world.recording = 2;
  // The empty list shows that a refused request does not reach the queue.
  expect([requests.requestMeetingReprocess(noteId, wanted as never), states()]).toEqual([
    { success: false, ...refusal },
    [],
  ]);
});

test('the estimate takes the pace of the passes that finished, and begins anew with the next batch', () => {
  let now = 0;
  const status = new QueueStatus(() => now);
  // Three times 300 seconds at the default pace of 1/30 give the 30 seconds expected below.
  for (const id of [1, 2, 3]) status.queued(id, 300);
  expect(status.snapshot()).toMatchObject({
    total: 3,
    audioSecondsLeft: 900,
    etaSeconds: 30,
    measured: false,
  });
  status.started(1);
  now = 60_000;
  status.finished(1, 'done');
  status.started(2);
  now = 200_000;
  // Note 2 has run for 140 seconds where 60 were expected, so it adds nothing, and note 3 adds 300
  // times 0.2.
  expect(status.snapshot()).toMatchObject({ secondsPerAudioHour: 720, etaSeconds: 60, measured: true });
  status.finished(2, 'skipped');
  status.cancelled(3);
  // A cancelled note leaves the total, and the skipped pass has not changed the pace.
  expect(status.snapshot()).toMatchObject({ total: 2, etaSeconds: 0, secondsPerAudioHour: 720 });
  status.queued(4, 0);
  expect(status.snapshot()).toMatchObject({ total: 1, done: 0, measured: false });
});
