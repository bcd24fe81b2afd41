/*
 * Plays short clips from recorded meetings and publishes what the clip started last is doing. A
 * `toggle` pauses the current player, picks the one kept for the clip's meeting and follows it
 * before it plays, so the store sees its changes from the start. A single subscription feeds the
 * store at a time.
 */
import { createStore } from 'zustand';
import type { VoiceClip } from '../../shared/bridge/speakerRecords.ts';
import { isPlayerBusy, MeetingPlayer, type Stretch } from '../meetings/player/index.ts';

interface SamplePlaybackState {
  /** Names the clip that was started last. */
  key: string;
  playing: boolean;
  loading: boolean;
  unavailable: boolean;
}

/** A live transcript begins with its first line, the recording earlier: the clock ties the two together. */
function stretchOf({ start, end, epochStartMs }: VoiceClip, originEpochMs: number | null): Stretch {
  // Lines and recording may count from different zeros. With `start` 10, `end` 14, `epochStartMs`
  // 1,030,000 and an origin of 1,000,000, the shift is 30 - 10 = 20 and seconds 30 to 34 are
  // played.
  const shift =
    epochStartMs === null || originEpochMs === null ? 0 : (epochStartMs - originEpochMs) / 1000 - start;
  return { start: start + shift, stopAt: end + shift };
}

/** Plays one clip at a time, out of any meeting. */
export class SamplePlayback {
  readonly store = createStore<SamplePlaybackState | null>(() => null);
  readonly #players = new Map<number, MeetingPlayer>();
  #current: { player: MeetingPlayer; stopFollowing(): void } | null = null;

  toggle(key: string, noteId: number, clip: VoiceClip): void {
    // Read before `stop`, since the pause can itself set `playing` to false and a second press
    // would then start the clip again.
    const before = this.store.getState();
    this.stop();
    if (before?.key === key && before.playing) return;
    const player = this.#players.get(noteId) ?? new MeetingPlayer(noteId);
    this.#players.set(noteId, player);
    this.#follow(key, player);
    void player.play((origin) => stretchOf(clip, origin));
  }

  stop(): void {
    this.#current?.player.pause();
  }

  dispose(): void {
    this.#current?.stopFollowing();
    for (const player of this.#players.values()) player.dispose();
    this.#players.clear();
  }

  #follow(key: string, player: MeetingPlayer): void {
    // Without this the former player would go on writing its state under the old key.
    this.#current?.stopFollowing();
    const stopFollowing = player.subscribe(() => {
      const state = player.getSnapshot();
      const { playing, phase } = state;
      this.store.setState({
        key,
        playing,
        loading: isPlayerBusy(state),
        unavailable: phase === 'unavailable',
      });
    });
    this.#current = { player, stopFollowing };
  }
}
