/*
 * Drives the player with a fake audio element and a fake answer for the recordings, and checks
 * what is heard and what state is published. The cases follow its life: playing across sessions,
 * plays that compete for one load, preloading, invalidation, giving up and disposal. Waiting
 * between polls is tested with fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { MeetingPlaybackResult } from '../../../shared/bridge/meetingRecords.ts';
import { buildTurns } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { stretchOfTurn } from '../note/useNotePlayback.ts';
import { INITIAL_STATE, MeetingPlayer } from './meetingPlayer.ts';
import { FakeAudio } from './testing/fakeAudio.ts';

const ORIGIN = 1_800_000_000_000;
/**
 * The sessions come in reverse order, so the player has to sort them. They cover 0 to 60 and 100
 * to 160, with a gap between.
 */
const READY: MeetingPlaybackResult = {
  status: 'ready',
  originEpochMs: ORIGIN,
  sessions: [100, 0].map((offsetSeconds) => ({
    id: '',
    url: `from ${offsetSeconds}`,
    offsetSeconds,
    durationSeconds: 60,
  })),
};

function playerOf(answer: () => MeetingPlaybackResult | Promise<MeetingPlaybackResult> = () => READY) {
  const audio = new FakeAudio();
  const getPlayback = vi.fn(async () => answer());
  const player = new MeetingPlayer(1, {
    getPlayback,
    createAudio: () => audio as unknown as HTMLAudioElement,
  });
  return { player, audio, getPlayback };
}

afterEach(() => vi.useRealTimers());

test('plays one session after the other, and pauses where it was told to', async () => {
  const { player, audio } = playerOf();
  await player.playFrom(50, 105);
  expect(audio).toMatchObject({ src: 'from 0', currentTime: 50, paused: false });
  // The end of the first session skips the gap from 60 to 100.
  audio.end();
  expect([audio.src, player.getSnapshot()]).toMatchObject(['from 100', { currentTime: 100, playing: true }]);
  // 5.2 seconds into the session at 100 is 105.2 on the timeline, past the stop at 105.
  audio.reach(5.2);
  expect(player.getSnapshot()).toMatchObject({ currentTime: 105.2, playing: false, total: 160 });
  // Seeking back changes the file but does not start a paused player.
  player.seek(10);
  expect(audio).toMatchObject({ src: 'from 0', currentTime: 10, paused: true });
});

test('of two plays that wait for one load, the second is heard', async () => {
  const { player, audio, getPlayback } = playerOf();
  const play = vi.spyOn(audio, 'play');
  // 110 lies 10 seconds into the session at 100. The first play finds a newer one after the load
  // and gives up.
  await Promise.all([player.playFrom(5), player.playFrom(110)]);
  expect([getPlayback.mock.calls.length, play.mock.calls.length, audio.currentTime]).toEqual([1, 1, 10]);
});

test('a turn that is clicked before the audio is known plays after the opening silence', async () => {
  const { player, audio } = playerOf();
  const segments = [{ id: 'first', text: 'Hello.', source: 'mic', timestamp: ORIGIN + 7000 } as const];
  const [turn] = buildTurns(segments, { mode: 'clean' });
  // The turn starts at 0 by its own count, but its segment was spoken 7 seconds after the audio's
  // origin. That origin is handed over only once the load has answered.
  await player.play((origin) => turn && stretchOfTurn(turn, { segments, audioOrigin: null }, origin));
  expect([turn?.start, audio.currentTime]).toEqual([0, 7]);
});

test('audio that is only preloaded has not been asked for, and a toggle begins where it is told to', async () => {
  const { player, audio } = playerOf();
  await player.preload();
  expect([audio.src, player.getSnapshot().requested]).toEqual(['from 0', false]);
  // Preloading opens a file without placing the player in it, so the toggle uses its fallback
  // time.
  player.toggle(12);
  await vi.waitUntil(() => !audio.paused);
  expect(audio.currentTime).toBe(12);
});

test('an answer from before an invalidation is dropped, with the play that waited for it', async () => {
  const late = deferred<MeetingPlaybackResult>();
  const { player, audio } = playerOf(() => late.promise);
  player.setRate(2);
  const playing = player.playFrom(5);
  // This ends the life in which the load began. The chosen rate survives, and the later `load`
  // asks anew.
  player.invalidate();
  late.resolve(READY);
  await playing;
  expect([player.getSnapshot(), audio.paused]).toEqual([{ ...INITIAL_STATE, rate: 2 }, true]);
  expect(await player.load()).toBe(true);
});

test.each<[string, () => MeetingPlaybackResult | Promise<never>, number]>([
  ['timeout', () => ({ status: 'preparing' }), 81],
  ['error', () => Promise.reject(new Error('gone')), 1],
  ['no-audio', () => ({ ...READY, sessions: [] }), 1],
  ['build-failed', () => ({ status: 'unavailable', reason: 'build-failed' }), 1],
])('gives up with the reason %s, and does not ask again', async (reason, answer, requests) => {
  vi.useFakeTimers();
  const { player, getPlayback } = playerOf(answer);
  // The load waits on fake timers, so they have to run alongside it.
  await Promise.all([player.load(), vi.runAllTimersAsync()]);
  await player.playFrom(0);
  expect([player.getSnapshot().reason, getPlayback.mock.calls.length]).toEqual([reason, requests]);
});

test('a disposed player stops asking', async () => {
  vi.useFakeTimers();
  const { player, getPlayback } = playerOf(() => ({ status: 'preparing' }));
  const loading = player.load();
  // Long enough for the first answer, but short of the next poll, so the player is disposed while
  // it waits.
  await vi.advanceTimersByTimeAsync(100);
  player.dispose();
  await vi.runAllTimersAsync();
  expect([await loading, getPlayback.mock.calls.length]).toEqual([false, 1]);
});
