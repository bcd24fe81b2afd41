import type { Page } from 'playwright-core';

/** Answers how to ask where the sound stands that this page started last. Its player is in no document. */
export async function watchPlayback(page: Page) {
  await page.evaluate(`{
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      globalThis.lastPlayed = this;
      return play.call(this);
    };
  }`);
  return () =>
    page.evaluate<{ currentTime: number; duration: number; paused: boolean }>(
      '(({ currentTime = 0, duration = 0, paused = true } = {}) => ({ currentTime, duration, paused }))(globalThis.lastPlayed)',
    );
}
