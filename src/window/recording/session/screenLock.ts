/** What shows while the screen is locked, nobody sees. */
export class ScreenLock {
  #isOn = false;
  #waiting: Array<() => void> = [];

  get isOn(): boolean {
    return this.#isOn;
  }

  change(isOn: boolean): void {
    this.#isOn = isOn;
    if (isOn) return;
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const act of waiting) act();
  }

  whenOff(act: () => void): void {
    if (this.#isOn) this.#waiting.push(act);
    else act();
  }
}
