/** As much of an audio element as a player touches. */
export class FakeAudio extends EventTarget {
  src = '';
  preload = '';
  currentTime = 0;
  playbackRate = 1;
  paused = true;
  ended = false;

  async play(): Promise<void> {
    this.paused = false;
    // Cleared as it plays again, since the player ignores a pause while `ended` is true.
    this.ended = false;
    this.dispatchEvent(new Event('play'));
  }

  pause(): void {
    this.paused = true;
    this.dispatchEvent(new Event('pause'));
  }

  load(): void {}

  removeAttribute(): void {
    this.src = '';
  }

  reach(seconds: number): void {
    this.currentTime = seconds;
    this.dispatchEvent(new Event('timeupdate'));
  }

  end(): void {
    // Set before the pause, as the player expects: its pause listener then leaves the decision to
    // the `ended` event that follows.
    this.ended = true;
    this.pause();
    this.dispatchEvent(new Event('ended'));
  }
}
