/*
 * Runs the real listener program once for each hotkey name and judges its exit status and output.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { resolveBundledBinary } from '../../core/processes/binaryResolver.ts';

/**
 * The outcome for a name that was understood: the program gets past its argument and ends for want
 * of a display. An unknown name ends with status 2 before that.
 */
const WITHOUT_DISPLAY = { status: 0, stdout: 'NO_PERMISSION\n' };

// A hotkey that the shell binds and the listener refuses costs the user hold-to-talk
test.each([
  ['Control+Super', WITHOUT_DISPLAY],
  ['Alt+Scrolllock', WITHOUT_DISPLAY],
  ['Control+num5', WITHOUT_DISPLAY],
  ['Control+,', WITHOUT_DISPLAY],
  ['Control+MediaPlayPause', WITHOUT_DISPLAY],
  ['Shift+MediaPreviousTrack', WITHOUT_DISPLAY],
  ['Control+Nonsense', { status: 2, stdout: '' }],
])('the listener reads %s', (hotkey, outcome) => {
  const program = String(resolveBundledBinary('linux-key-listener', 'ptt'));
  expect(spawnSync(program, [hotkey], { env: {}, encoding: 'utf8' })).toMatchObject(outcome);
});
