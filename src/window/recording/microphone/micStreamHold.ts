import { stopTracks } from './mediaTracks.ts';

interface MicStreamHoldNeeds {
  holdSeconds: number;
  /** The countdown belongs after a dictation: one longer than the hold must not lose its master. */
  isBusy: () => boolean;
  onHoldChange: (active: boolean) => void;
  createStream: (tracks: MediaStreamTrack[]) => MediaStream;
}

/**
 * Keeps one master stream open for a while after a dictation, so that the next one gets the microphone
 * at once. Recordings own clones only: stopping one never ends the master, nor the other way round.
 */
export class MicStreamHold {
  readonly #needs: MicStreamHoldNeeds;
  #holdSeconds: number;
  #master: { stream: MediaStream; key: string } | null = null;
  #countdown: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: MicStreamHoldNeeds) {
    this.#needs = needs;
    this.#holdSeconds = needs.holdSeconds;
  }

  get active(): boolean {
    return this.#master !== null;
  }

  setHoldSeconds(seconds: number): void {
    this.#holdSeconds = seconds;
    if (seconds > 0) this.touch();
    else this.drop();
  }

  /** Null when the caller must open the device itself. */
  acquireClone(key: string): MediaStream | null {
    if (!this.#master) return null;
    const [track] = this.#master.stream.getAudioTracks();
    if (track?.readyState !== 'live' || track.muted || this.#master.key !== key) {
      this.drop();
      return null;
    }
    this.touch();
    return this.#needs.createStream([track.clone()]);
  }

  /** Takes a freshly opened stream as the new master and answers the stream to record from. */
  adoptAndClone(stream: MediaStream, key: string): MediaStream {
    const [track] = stream.getAudioTracks();
    if (this.#holdSeconds <= 0 || !track) return stream;
    const wasActive = this.active;
    if (this.#master) stopTracks(this.#master.stream);
    this.#master = { stream, key };
    if (!wasActive) this.#needs.onHoldChange(true);
    this.touch();
    return this.#needs.createStream([track.clone()]);
  }

  /** Restarts the countdown to the release. */
  touch(): void {
    clearTimeout(this.#countdown);
    if (!this.#master || this.#holdSeconds === Number.POSITIVE_INFINITY) return;
    this.#countdown = setTimeout(() => {
      if (this.#needs.isBusy()) this.touch();
      else this.drop();
    }, this.#holdSeconds * 1000);
  }

  drop(): void {
    clearTimeout(this.#countdown);
    if (!this.#master) return;
    stopTracks(this.#master.stream);
    this.#master = null;
    this.#needs.onHoldChange(false);
  }
}
