// The page of a meeting with 5,000 turns.
import type { Page } from 'playwright-core';
import { madeText, numbers } from '../../tests/data/madeText.ts';
import { launchOrvane } from '../../tests/desktop/orvane.ts';
import { startVirtualDesktop } from '../../tests/desktop/virtualDesktop.ts';
import { repeated, untilPainted } from './controlPanel.ts';
import type { Figure } from './figure.ts';

const TURNS = 5000;
const RUNS = 7;
/**
 * At 60 frames a second this is the 5 s that the figure's name speaks of.
 */
const SCROLLED_FRAMES = 300;
const PIXELS_A_FRAME = 60;

export function madeTranscript(): string {
  const random = numbers(11);
  // Turn 5 has remainder 1, so it comes from the system as speaker_0 and lasts from 15 to 17.8 s.
  // That leaves 0.2 s before turn 6, and no two turns overlap.
  const lines = Array.from({ length: TURNS }, (_, turn) => ({
    text: madeText(random, 20 + random() * 160),
    source: turn % 4 === 0 ? 'mic' : 'system',
    speaker: turn % 4 === 0 ? 'you' : `speaker_${(turn % 4) - 1}`,
    timestamp: turn * 3,
    endTimestamp: turn * 3 + 2.8,
  }));
  return JSON.stringify(lines);
}

/** The time from each frame to the next, while the list moves as under a fast wheel. */
const framesOfScrolling = (panel: Page) =>
  panel.evaluate<number[]>(`(async () => {
    const list = document.querySelector('.transcript');
    const frame = () => new Promise(requestAnimationFrame);
    const lengths = [];
    for (let last = await frame(); lengths.length < ${SCROLLED_FRAMES}; ) {
      list.scrollTop += ${PIXELS_A_FRAME};
      const now = await frame();
      lengths.push(now - last);
      last = now;
    }
    return lengths;
  })()`);

export async function longTranscriptFigures(): Promise<Figure[]> {
  const desktop = await startVirtualDesktop();
  try {
    const orvane = await launchOrvane(desktop, { panel: true, storage: { notesOnboardingComplete: 'true' } });
    const { note } = await orvane.bridge.saveNote('Conference', '');
    await orvane.bridge.updateNote(note?.id ?? 0, { transcript: madeTranscript() });
    // Gives each run another note to go to, so that opening the long one is a real change of page.
    await orvane.bridge.saveNote('Short', 'A line.');
    const panel = await orvane.window('control-panel');
    const open = (title: string) => panel.getByRole('treeitem', { name: title }).click();
    await panel.getByRole('navigation').getByRole('button', { name: 'Notes' }).click();

    // The short note has to be on show before the clock starts. Otherwise a turn left from the run
    // before could match the selector at once, and the opening would seem to take no time.
    const openings = await repeated(RUNS, async () => {
      await open('Short');
      await panel.getByText('A line.').waitFor();
      return untilPainted(panel, 'click', `document.querySelector('.turn')`, () => open('Conference'));
    });
    // Uses the transcript that the last opening left in view. Nothing scrolls back between runs,
    // so each goes on 300 × 60 = 18,000 pixels from where the one before ended, as far as the list
    // reaches. A run counts only its slowest frame.
    const longestFrames = await repeated(RUNS, async () => Math.max(...(await framesOfScrolling(panel))));
    await orvane.quit();
    return [
      { name: 'Opening a transcript of 5,000 turns', unit: 'ms', aim: 300, values: openings },
      { name: 'Longest frame in 5 s of scrolling it', unit: 'ms', aim: 32, values: longestFrames },
    ];
  } finally {
    await desktop.stop();
  }
}
