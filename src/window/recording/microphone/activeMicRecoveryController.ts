/*
 * Watches the microphone of a running recording and swaps in another when its track ends, stays
 * muted or drops out of the device list, or when a followed default moves. Track events, device
 * changes and the retry timer all lead to recover, which runs one attempt per watch: acquire a
 * stream, let onRecovered move the recording, then listen to the new track. State lives in a Watch
 * object that start creates and stop detaches. Code that resumes after an await compares its watch
 * with the current one, so late results of a stopped watch do not change the status.
 */
import type { MicCaptureStatus } from '../types.ts';
import { stopTracks } from './mediaTracks.ts';

const DEFAULT_DEBOUNCE_MS = 250;
const DEFAULT_MUTE_GRACE_MS = 800;
const DEFAULT_RETRY_MS = 2000;

export type MicRecoveryReason =
  'start' | 'ended' | 'muted' | 'devicechange' | 'devicechange-ended' | 'retry' | 'recorder-stopped';

/** What an enumeration tells of the inputs that are there. */
export interface AudioInputSnapshot {
  /**
   * Identifies the first audio input of the list by id, group and label together, so a default
   * entry that keeps its id but points to another device still gives a new key. Empty when there
   * is no input.
   */
  defaultKey: string;
  deviceIds: ReadonlySet<string>;
  groupIds: ReadonlySet<string>;
}

type DeviceEntry = Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'groupId' | 'label'>;

export function describeAudioInputs(devices: readonly DeviceEntry[] = []): AudioInputSnapshot {
  const inputs = devices.filter(({ kind }) => kind === 'audioinput');
  const [first] = inputs;
  // Empty ids are dropped, so an empty string can never match in either set.
  const idsOf = (field: 'deviceId' | 'groupId') =>
    new Set(inputs.map((input) => input[field]).filter(Boolean));
  return {
    defaultKey: first ? [first.deviceId, first.groupId, first.label].join('\0') : '',
    deviceIds: idsOf('deviceId'),
    groupIds: idsOf('groupId'),
  };
}

/** A live track that names no device counts as present: some enumerations withhold ids. */
export function activeTrackIsAvailable(
  track: MediaStreamTrack | undefined,
  inputs: AudioInputSnapshot,
): boolean {
  // A missing track and an ended one are both unavailable, whatever the list says.
  if (track?.readyState !== 'live') return false;
  const { deviceId, groupId } = track.getSettings();
  if (!deviceId && !groupId) return true;
  // Either match is enough. An id the track lacks becomes an empty string, which the sets do not
  // contain.
  return inputs.deviceIds.has(deviceId ?? '') || inputs.groupIds.has(groupId ?? '');
}

interface ActiveMicRecoveryNeeds {
  mediaDevices: Pick<MediaDevices, 'enumerateDevices' | 'addEventListener' | 'removeEventListener'>;
  acquire: (reason: MicRecoveryReason) => Promise<MediaStream>;
  /** Moves the recording onto the replacement and lets go of the stream before it. */
  onRecovered: (replacement: MediaStream, previous: MediaStream, reason: MicRecoveryReason) => Promise<void>;
  onStatusChange: (status: MicCaptureStatus) => void;
  debounceMs?: number;
  muteGraceMs?: number;
  retryMs?: number;
}

type Timer = ReturnType<typeof setTimeout>;

/** One microphone under watch, from a start to its stop. */
interface Watch {
  stream: MediaStream;
  readonly followDefault: boolean;
  inputs: AudioInputSnapshot;
  /**
   * The running replacement, or null between attempts. It belongs to the watch, so a new start is
   * not held up by an attempt of the one before.
   */
  attempt: Promise<boolean> | null;
  stopListening: () => void;
  debounce?: Timer;
  muteGrace?: Timer;
  retry?: Timer;
}

/** Replaces the microphone of a running recording when it ends, falls silent, vanishes or is no longer the default. */
export class ActiveMicRecoveryController {
  readonly #needs: Required<ActiveMicRecoveryNeeds>;
  #status: MicCaptureStatus = 'inactive';
  #watch: Watch | null = null;

  constructor(needs: ActiveMicRecoveryNeeds) {
    this.#needs = {
      debounceMs: DEFAULT_DEBOUNCE_MS,
      muteGraceMs: DEFAULT_MUTE_GRACE_MS,
      retryMs: DEFAULT_RETRY_MS,
      ...needs,
    };
  }

  get started(): boolean {
    return this.#watch !== null;
  }

  get status(): MicCaptureStatus {
    return this.#status;
  }

  async start(stream: MediaStream, { followDefault = true } = {}): Promise<void> {
    // Removes the listeners and timers of an earlier watch before a new one takes its place.
    this.stop();
    const watch: Watch = {
      stream,
      followDefault,
      inputs: describeAudioInputs(),
      attempt: null,
      stopListening: () => undefined,
    };
    this.#watch = watch;
    this.#needs.mediaDevices.addEventListener('devicechange', this.#onDeviceChange);
    // Done before the first await, so a track that ends or mutes during the enumeration is
    // noticed.
    this.#listenTo(watch, stream, false);
    await this.#refreshInputs(watch);
    // During the enumeration the watch may have been stopped or replaced, or a recovery may have
    // begun; the status is then theirs to set.
    if (watch !== this.#watch || watch.attempt) return;
    const track = trackOf(watch);
    if (track?.readyState === 'live') {
      this.#setStatus('active');
    } else {
      this.#setStatus('unavailable');
      void this.recover('start');
    }
  }

  stop(): void {
    const watch = this.#watch;
    // Cleared first, so that an attempt still waiting for a stream finds it is no longer current
    // and closes what it gets. The attempt itself is not cancelled.
    this.#watch = null;
    if (watch) {
      this.#needs.mediaDevices.removeEventListener('devicechange', this.#onDeviceChange);
      watch.stopListening();
      clearTimeout(watch.debounce);
      clearTimeout(watch.retry);
    }
    this.#setStatus('inactive');
  }

  /** Answers whether the microphone was replaced. Requests during an attempt share its outcome. */
  recover(reason: MicRecoveryReason): Promise<boolean> {
    const watch = this.#watch;
    if (!watch) return Promise.resolve(false);
    // The first reason wins: if 'muted' arrives while 'ended' is being handled, it gets the same
    // promise. Clearing the field afterwards allows the next attempt.
    watch.attempt ??= this.#replace(watch, reason).finally(() => {
      watch.attempt = null;
    });
    return watch.attempt;
  }

  async #replace(watch: Watch, reason: MicRecoveryReason): Promise<boolean> {
    // This attempt takes the place of a scheduled retry, which would otherwise start another one
    // later.
    clearTimeout(watch.retry);
    this.#setStatus('reconnecting');
    let replacement: MediaStream | null = null;
    try {
      replacement = await this.#needs.acquire(reason);
      if (replacement.getAudioTracks().length === 0) throw new Error('No audio track returned');
      // The watch still holds the old stream here, which is how onRecovered gets both.
      if (watch === this.#watch) await this.#needs.onRecovered(replacement, watch.stream, reason);
      // Checked again because a stop may come during acquire or during onRecovered. Nobody watches
      // the replacement then, so it is closed.
      if (watch !== this.#watch) {
        stopTracks(replacement);
        return false;
      }
      this.#listenTo(watch, replacement, true);
      // Renews the known default, so that the next device change is compared with the state after
      // the swap.
      await this.#refreshInputs(watch);
      if (watch === this.#watch) this.#setStatus('active');
      return true;
    } catch {
      // Also reached when onRecovered rejects; the acquired stream must not keep a microphone
      // open.
      if (replacement) stopTracks(replacement);
      if (watch === this.#watch) {
        this.#setStatus('unavailable');
        // Every failed attempt of a current watch schedules the next one, so this goes on until
        // one succeeds or the watch stops.
        watch.retry = setTimeout(() => void this.recover('retry'), this.#needs.retryMs);
      }
      return false;
    }
  }

  #listenTo(watch: Watch, stream: MediaStream, isReplacement: boolean): void {
    // Detaches the old track before the stream changes, so its later events cannot start a
    // recovery.
    watch.stopListening();
    watch.stream = stream;
    const track = trackOf(watch);
    const onEnded = () => void this.recover('ended');
    const openedAt = performance.now();
    // The user has muted every microphone that is muted as soon as it opens, and another one would be no better.
    const isForGood = () => isReplacement && performance.now() - openedAt < this.#needs.muteGraceMs;
    // With the default of 800, a replacement muted 50 milliseconds after opening is left alone.
    // Muted at 900, it gets the usual grace and is replaced at 1700 if still muted. The first
    // stream has no such exception.
    const onMute = () => isForGood() || this.#awaitUnmute(watch);
    const onUnmute = () => clearTimeout(watch.muteGrace);
    track?.addEventListener('ended', onEnded);
    track?.addEventListener('mute', onMute);
    track?.addEventListener('unmute', onUnmute);
    // An event from before the listeners were there does not come again.
    if (track?.muted) onMute();
    watch.stopListening = () => {
      clearTimeout(watch.muteGrace);
      track?.removeEventListener('ended', onEnded);
      track?.removeEventListener('mute', onMute);
      track?.removeEventListener('unmute', onUnmute);
    };
  }

  #awaitUnmute(watch: Watch): void {
    clearTimeout(watch.muteGrace);
    watch.muteGrace = setTimeout(() => {
      if (trackOf(watch)?.muted) void this.recover('muted');
    }, this.#needs.muteGraceMs);
  }

  /**
   * An arrow function in a field keeps this bound and gives addEventListener and
   * removeEventListener the same reference, without which stop could not remove it.
   */
  readonly #onDeviceChange = (): void => {
    const watch = this.#watch;
    if (!watch) return;
    clearTimeout(watch.debounce);
    watch.debounce = setTimeout(() => void this.#evaluateDevices(watch), this.#needs.debounceMs);
  };

  async #evaluateDevices(watch: Watch): Promise<void> {
    // Read before the refresh, which overwrites the inputs.
    const previousDefault = watch.inputs.defaultKey;
    const refreshed = await this.#refreshInputs(watch);
    if (watch !== this.#watch) return;
    const track = trackOf(watch);
    if (!refreshed) {
      // Without a new list the track's own state is the one thing left to judge by.
      if (track?.readyState === 'ended') void this.recover('devicechange-ended');
      return;
    }
    const defaultMoved = watch.followDefault && watch.inputs.defaultKey !== previousDefault;
    // In the unavailable state any device change is worth an attempt at once, ahead of the
    // scheduled retry.
    if (defaultMoved || this.#status === 'unavailable' || !activeTrackIsAvailable(track, watch.inputs)) {
      void this.recover('devicechange');
    }
  }

  /** A failed enumeration keeps what was known. */
  async #refreshInputs(watch: Watch): Promise<boolean> {
    try {
      watch.inputs = describeAudioInputs(await this.#needs.mediaDevices.enumerateDevices());
      return true;
    } catch {
      return false;
    }
  }

  #setStatus(status: MicCaptureStatus): void {
    // Repeats are swallowed, so onStatusChange hears of real changes alone.
    if (status === this.#status) return;
    this.#status = status;
    this.#needs.onStatusChange(status);
  }
}

const trackOf = ({ stream }: Watch): MediaStreamTrack | undefined => stream.getAudioTracks()[0];
