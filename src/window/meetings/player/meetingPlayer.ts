import { delay } from '../../../shared/async/delay.ts';
import type { MeetingPlaybackResult } from '../../../shared/bridge/meetingRecords.ts';
import { playableUrl } from '../../../shared/meetings/mediaAddress.ts';
import {
  locateInSessions,
  type PlaybackSession,
  playbackTotalSeconds,
  type SessionPosition,
} from '../../../shared/meetings/view/index.ts';
import { bridge } from '../../bridge/index.ts';

export type PlaybackPhase = 'idle' | 'loading' | 'preparing' | 'ready' | 'unavailable';

/** Replaced as a whole at every change. Times are seconds on the note's timeline. */
export interface MeetingPlaybackState {
  phase: PlaybackPhase;
  /** Why it is unavailable. */
  reason: string | null;
  originEpochMs: number | null;
  sessions: readonly PlaybackSession[];
  total: number;
  currentTime: number;
  playing: boolean;
  rate: number;
  /** The user has asked to hear something. The sessions may have been loaded before that. */
  requested: boolean;
  /** Something has played. */
  started: boolean;
}

export interface Stretch {
  start: number;
  /** It pauses there. */
  stopAt?: number;
}

interface PlayerNeeds {
  getPlayback(noteId: number): Promise<MeetingPlaybackResult>;
  createAudio(): HTMLAudioElement;
}

export const INITIAL_STATE: MeetingPlaybackState = {
  phase: 'idle',
  reason: null,
  originEpochMs: null,
  sessions: [],
  total: 0,
  currentTime: 0,
  playing: false,
  rate: 1,
  requested: false,
  started: false,
};

const PREPARING_POLL_MS = 1500;
const PREPARING_MAX_POLLS = 80;

const IN_THIS_PAGE: PlayerNeeds = {
  getPlayback: (noteId) => bridge.getMeetingPlayback(noteId),
  createAudio: () => new Audio(),
};

export const isPlayerBusy = ({ phase }: MeetingPlaybackState): boolean =>
  phase === 'loading' || phase === 'preparing';

const unavailable = (reason: string) => ({ phase: 'unavailable', reason, playing: false }) as const;

function stateAfter(answer: MeetingPlaybackResult | null): Partial<MeetingPlaybackState> {
  if (!answer) return unavailable('error');
  if (answer.status !== 'ready')
    return unavailable(answer.status === 'unavailable' ? answer.reason : 'timeout');
  const sessions = answer.sessions.toSorted((one, other) => one.offsetSeconds - other.offsetSeconds);
  if (sessions.length === 0) return unavailable('no-audio');
  const total = playbackTotalSeconds(sessions);
  return { phase: 'ready', reason: null, originEpochMs: answer.originEpochMs ?? null, sessions, total };
}

/**
 * Plays the recordings of one note as one timeline. It lives outside the views, so that its time reaches only those
 * that show it.
 */
export class MeetingPlayer {
  readonly #noteId: number;
  readonly #needs: PlayerNeeds;
  readonly #listeners = new Set<() => void>();
  #state = INITIAL_STATE;
  /** Ends with each release: whatever was begun before it is heard no more. */
  #life = new AbortController();
  #audio: HTMLAudioElement | null = null;
  #sessionIndex = -1;
  #isPlaced = false;
  #loading: Promise<boolean> | null = null;
  #plays = 0;
  #stopAt: number | undefined;

  constructor(noteId: number, needs = IN_THIS_PAGE) {
    this.#noteId = noteId;
    this.#needs = needs;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getSnapshot = (): MeetingPlaybackState => this.#state;

  /** Answers whether there is something to play. An unavailable player stays so until it is invalidated. */
  async load(): Promise<boolean> {
    const { signal } = this.#life;
    if (signal.aborted) return false;
    if (this.#state.phase === 'ready' || this.#state.phase === 'unavailable')
      return this.#state.phase === 'ready';
    if (!this.#loading) {
      this.#loading = this.#fetchPlayback(signal);
      this.#set({ phase: 'loading' });
    }
    return this.#loading;
  }

  /** Opens the first session as well: a jump into a long file that is not open yet takes a second. */
  async preload(): Promise<void> {
    if (!(await this.load()) || this.#audio || this.#state.phase !== 'ready') return;
    this.#open(0).preload = 'metadata';
  }

  playFrom(start: number, stopAt?: number): Promise<void> {
    return this.play(() => ({ start, stopAt }));
  }

  /** For a stretch whose time is only known with the origin. Of the plays that wait for one load, the last is heard. */
  async play(find: (originEpochMs: number | null) => Stretch | undefined): Promise<void> {
    const play = ++this.#plays;
    this.#set({ requested: true });
    if (!(await this.load()) || play !== this.#plays) return;
    const stretch = find(this.#state.originEpochMs);
    const position = stretch && locateInSessions(this.#state.sessions, stretch.start);
    if (!position) return;
    this.#stopAt = stretch.stopAt;
    this.#startSession(position, true);
  }

  /** Goes on playing, or stays paused. */
  seek(time: number): void {
    if (this.#state.phase !== 'ready') return void this.playFrom(time);
    const position = locateInSessions(this.#state.sessions, time);
    if (!position) return;
    this.#stopAt = undefined;
    this.#startSession(position, this.#state.playing);
  }

  /** Whether a toggle would go on with what is there, and needs no place to begin. */
  get hasPosition(): boolean {
    return this.#isPlaced && this.#state.phase === 'ready';
  }

  toggle(fallbackTime = 0): void {
    const { playing, started, currentTime } = this.#state;
    if (playing) this.pause();
    else if (this.hasPosition) this.#resume();
    else void this.playFrom(started ? currentTime : fallbackTime);
  }

  /** Also takes back a play that still waits. */
  pause(): void {
    this.#plays++;
    this.#stopAt = undefined;
    this.#audio?.pause();
    this.#set({ playing: false });
  }

  setRate(rate: number): void {
    if (this.#audio) this.#audio.playbackRate = rate;
    this.#set({ rate });
  }

  /** For when the note's audio may have changed. */
  invalidate(): void {
    if (this.#state.phase === 'idle' || this.#life.signal.aborted) return;
    this.dispose();
    this.activate();
    this.#set({ ...INITIAL_STATE, rate: this.#state.rate });
  }

  dispose(): void {
    this.#life.abort();
    this.#audio?.pause();
    // Only so does the element let go of its file
    this.#audio?.removeAttribute('src');
    this.#audio?.load();
    this.#audio = null;
    this.#sessionIndex = -1;
    this.#isPlaced = false;
    this.#loading = null;
    this.#stopAt = undefined;
  }

  /** Undoes `dispose`. */
  activate(): void {
    if (this.#life.signal.aborted) this.#life = new AbortController();
  }

  #set(change: Partial<MeetingPlaybackState>): void {
    this.#state = { ...this.#state, ...change };
    for (const listener of this.#listeners) listener();
  }

  async #fetchPlayback(signal: AbortSignal): Promise<boolean> {
    for (let polls = 0; !signal.aborted; polls++) {
      const answer = await this.#needs.getPlayback(this.#noteId).catch(() => null);
      if (signal.aborted) break;
      if (answer?.status !== 'preparing' || polls === PREPARING_MAX_POLLS) {
        this.#set(stateAfter(answer));
        return this.#state.phase === 'ready';
      }
      this.#set({ phase: 'preparing' });
      await delay(PREPARING_POLL_MS);
    }
    return false;
  }

  #ensureAudio(): HTMLAudioElement {
    if (this.#audio) return this.#audio;
    const audio = this.#needs.createAudio();
    const { signal } = this.#life;
    const on = (event: string, handle: () => unknown) => audio.addEventListener(event, handle, { signal });
    on('timeupdate', () => this.#handleTime(audio));
    on('ended', () => this.#handleEnded());
    // At the end of a session the element pauses first, and the end decides
    on('pause', () => audio.ended || this.#set({ playing: false }));
    on('play', () => this.#set({ playing: true, started: true }));
    on('error', () => this.#set(unavailable('error')));
    this.#audio = audio;
    return audio;
  }

  #handleTime(audio: HTMLAudioElement): void {
    const session = this.#state.sessions[this.#sessionIndex];
    if (!session) return;
    const currentTime = session.offsetSeconds + audio.currentTime;
    if (this.#stopAt !== undefined && currentTime >= this.#stopAt) {
      this.#stopAt = undefined;
      audio.pause();
    }
    this.#set({ currentTime });
  }

  /** The time between two sessions is skipped. */
  #handleEnded(): void {
    const index = this.#sessionIndex + 1;
    if (index < this.#state.sessions.length) this.#startSession({ index, offset: 0 }, true);
    else this.#set({ playing: false });
  }

  #open(index: number): HTMLAudioElement {
    const audio = this.#ensureAudio();
    if (index !== this.#sessionIndex) audio.src = playableUrl(this.#state.sessions[index]?.url ?? '');
    this.#sessionIndex = index;
    return audio;
  }

  #startSession({ index, offset }: SessionPosition, plays: boolean): void {
    const session = this.#state.sessions[index];
    if (!session) return;
    const audio = this.#open(index);
    this.#isPlaced = true;
    audio.preload = 'auto';
    audio.playbackRate = this.#state.rate;
    // An element that does not know its file yet keeps the last position given, and begins there
    audio.currentTime = offset;
    this.#set({ currentTime: session.offsetSeconds + offset });
    if (plays) this.#sound(audio);
  }

  #resume(): void {
    this.#stopAt = undefined;
    this.#set({ requested: true });
    this.#sound(this.#ensureAudio());
  }

  /** A play is also refused when the next one has taken its place. */
  #sound(audio: HTMLAudioElement): void {
    audio.play().catch(() => audio === this.#audio && audio.paused && this.#set({ playing: false }));
  }
}
