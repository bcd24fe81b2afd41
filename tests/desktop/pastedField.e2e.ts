/*
 * Checks what is noticed of a user's edits in a field after a paste. `paste` puts text into the
 * program in front, starts the monitor and learns from the log whether it found a field to watch.
 * The tests then type real keys and compare the values that the monitor reports, which gather in
 * `edits` and are cleared before each test.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it } from 'vitest';
import { extractCorrections } from '../../src/service/text/learning/extractCorrections.ts';
import { startTextDesktop } from './textDesktop.ts';

const { desktop, text, log, open, press, windowInFront, stop } = await startTextDesktop();
afterAll(stop);

const edits: string[] = [];
text.monitor.on('text-edited', ({ newFieldValue }) => edits.push(newFieldValue));
// Emptied in place, because the listener above pushes into this very array.
beforeEach(() => void edits.splice(0));

const file = join(desktop.home, 'any.txt');
/** Pastes as a dictation does. Answers whether the field is watched from then on. */
async function paste(content: string): Promise<boolean> {
  await (await text.clipboard.pasteText(content)).restoreComplete;
  // Only what is logged from here on counts, or an earlier "Watching" would answer for this paste.
  const from = log.length;
  text.monitor.startMonitoring(content);
  const said = () => log.slice(from).join();
  await expect.poll(said).toMatch(/Watching the field|No target element/);
  return said().includes('Watching');
}
/**
 * `pgrep` fails when nothing matches, so an empty answer means that no such child process is left.
 */
const helpers = () => desktop.run('pgrep', ['-P', `${process.pid}`, '-f', 'text-monitor']).catch(() => '');

it.each([
  ['Mousepad', 'mousepad --disable-server "$1"', ['ctrl+s', 'ctrl+q']],
  ['Zenity', 'zenity --entry', ['Escape']],
])(
  'sees in %s how a word is corrected, until the field is emptied',
  async (windowClass, command, endKeys) => {
    await open(windowClass, command, file);
    const said = 'ask about the recipt';
    await paste(said);
    // "recipt" shrinks to "reci", grows to "recii", shrinks to "rec" and ends as "receipt". The
    // detour gives half-finished words that must not be learned.
    await press('BackSpace', 'BackSpace', 'i', 'BackSpace', 'BackSpace', 'e', 'i', 'p', 't');
    await expect.poll(() => edits.at(-1)).toBe('ask about the receipt');
    expect(extractCorrections(said, edits.at(-1) ?? '', [])).toEqual(['receipt']);
    await press('ctrl+a', 'Delete');
    await expect.poll(helpers).toBe('');
    // The emptied field ends the watching and is not reported as an edit.
    expect(edits.at(-1)).toBe('ask about the receipt');
    await press(...endKeys);
  },
);

it.each([
  ['a password', 'Zenity', 'zenity --password', ['Escape']],
  ['a terminal', 'XTerm', 'xterm -e cat', ['ctrl+c']],
])('never reads %s', async (_, windowClass, command, endKeys) => {
  await open(windowClass, command, file);
  expect(await paste('Mar1a!tomorrow')).toBe(false);
  await press(...endKeys);
});

it('does not make a program go through all that it shows', async () => {
  // Makes 60,000 list entries, each "a", next to one text field.
  const list = `"--list-values=$(yes 'a|' | head -n 60000 | tr -d '\\n')"`;
  await open('Zenity', `zenity --forms --add-entry=Name --add-list=List ${list}`, file);
  const pid = await desktop.run('xdotool', ['getactivewindow', 'getwindowpid']);
  const workedSeconds = () => {
    // The entries from 13 on are the user and system time in ticks, taken as 100 a second.
    // Splitting at spaces works as long as the program's name has none.
    const [user, system] = readFileSync(`/proc/${pid.trim()}/stat`, 'utf8').split(' ').slice(13);
    return (Number(user) + Number(system)) / 100;
  };
  // A first paste keeps one-time costs out of the measurement, which counts Zenity's processor
  // time, not the time that passes.
  await (await text.clipboard.pasteText('said')).restoreComplete;
  const before = workedSeconds();
  expect(await paste(' and done')).toBe(true);
  expect(workedSeconds() - before).toBeLessThan(1);
  await press('Escape');
});

it('stays with the field that was pasted into', async () => {
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  await paste('call maria tomorrow');
  await open('Zenity', 'zenity --entry', `${file}-2`);
  await press('a', 'b', 'Escape');
  // x must not be typed before Mousepad has the focus again.
  await expect.poll(windowInFront).toContain('CLASS Mousepad');
  await press('x');
  // Compares the whole list, so a report of the "ab" typed into Zenity would fail it.
  await expect.poll(() => edits).toEqual(['call maria tomorrowx']);
});
