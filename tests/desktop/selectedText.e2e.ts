/*
 * Captures, replaces and pastes text in real programs on a virtual desktop, and compares the
 * outcome with the files they write and with the user's clipboard. The desktop starts once, while
 * the module loads, and all tests share it, so each test closes the programs it has opened. A
 * capture first notes the target window and then reads the selection; its status tells whether
 * text is selected, only readable, merely editable or absent. The session id in a find is what a
 * later replacement or paste refers to. Some tests freeze a program with SIGSTOP and let it go on
 * later, to see that a slow answer is waited for.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { X11Shortcuts } from '../../src/shell/x11/shortcuts.ts';
import { HELPER, startTextDesktop, TEXT_MONITOR } from './textDesktop.ts';

const { desktop, text, user, open, windowInFront, press, stop } = await startTextDesktop();
afterAll(stop);
// A known text lies on the clipboard before each test, so a test can tell whether a capture or a
// paste has put back what the user had.
beforeEach(() => user.write({ text: 'copied before' }));

/** What a press of the assistant's hotkey finds. */
async function capture() {
  // The target has to be noted before the selection is read. The test with the hanging program
  // makes the two calls separately, to freeze the program between them.
  await text.captureTarget();
  return text.selection.captureSelectedText({ probeEditable: true });
}
/**
 * A find without a session gives an empty string here and no exception.
 */
const sessionOf = (found: object) => ('sessionId' in found ? String(found.sessionId) : '');
/**
 * A line end that the program writes behind the text is dropped, so that one expectation fits both
 * the saved file and the printed entry.
 */
const content = (file: string) => readFileSync(file, 'utf8').trimEnd();

// The command gets the path of the file as $1. Mousepad edits that file and saves it with Ctrl+S,
// while Zenity prints its entry when Return closes it, and the shell sends that into the file.
it.each([
  ['Mousepad', 'mousepad --disable-server "$1"', ['ctrl+s', 'ctrl+q']],
  ['Zenity', 'zenity --entry > "$1"', ['Return']],
])('replaces what is selected in %s, and writes where nothing is', async (windowClass, command, endKeys) => {
  const file = join(desktop.home, `${windowClass}.txt`);
  await open(windowClass, command, file);
  // The inner await ends with the paste, the outer one once the clipboard is restored. Going on
  // earlier would let the next copy run into that restoring.
  await (await text.clipboard.pasteText('naïve words')).restoreComplete;
  // This selects one word backwards from the end: of "naïve words" it takes "words", hence the
  // five characters below.
  await press('ctrl+shift+Left');
  const selected = await capture();
  expect(selected).toMatchObject({ status: 'selected', text: 'words', characterCount: 5 });
  const { selection } = text;
  expect(await selection.replaceSelectedText(sessionOf(selected), 'Sätze 😀')).toEqual({ success: true });

  // After the replacement nothing is selected and the caret stands behind the new text, so the
  // same capture now answers 'editable', and the exclamation mark lands at the very end.
  const caret = await capture();
  expect(caret).toMatchObject({ status: 'editable' });
  expect(await selection.pasteAtCapturedTarget(sessionOf(caret), '!')).toEqual({ success: true });
  await press(...endKeys);
  await expect.poll(() => content(file)).toBe('naïve Sätze 😀!');
  expect(await user.readText()).toBe('copied before');
});

it('leaves the user what he copies elsewhere meanwhile, and does not take it for the selection', async () => {
  await open('Zenity', 'zenity --entry', join(desktop.home, 'any.txt'));
  const capturing = capture();
  // During a capture the clipboard holds a marker in place of the user's text. The short interval
  // is there to catch that stretch before it is over.
  await expect.poll(() => user.readText(), { interval: 5 }).toContain('ORVANE_SELECTION');
  await delay(300); // the program has been asked to copy by now
  await user.write({ text: 'copied meanwhile' });
  // Nothing is selected in the empty entry, so 'selected' here would mean that the user's new copy
  // was mistaken for the selection. The clipboard must not go back to "copied before" either, as
  // the later copy is the user's own.
  expect(await capturing).toMatchObject({ status: 'editable' });
  expect(await user.readText()).toBe('copied meanwhile');
  await press('Escape');
});

it('waits for the hotkey that is held while the command is spoken', async () => {
  await open('Zenity', 'zenity --entry --entry-text "naïve words"', join(desktop.home, 'any.txt'));
  await press('ctrl+a');
  const server = await XServer.connect();
  // The key is registered over a connection of its own, with a handler that does nothing, so that
  // F9 is a taken hotkey while it is held down.
  await new X11Shortcuts(server).register('F9', () => undefined);
  await desktop.run('xdotool', ['keydown', 'F9']);
  const capturing = capture();
  // The capture starts while F9 is down and has to last beyond these three seconds. It still finds
  // the selection once the key is released.
  await delay(3000);
  await desktop.run('xdotool', ['keyup', 'F9']);
  expect(await capturing).toMatchObject({ status: 'selected', text: 'naïve words' });
  server.stop();
  await press('Escape');
});

it('waits for a program that hangs, and leaves the user what he has copied', async () => {
  const file = join(desktop.home, 'busy.txt');
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  await (await text.clipboard.pasteText('naïve words')).restoreComplete;
  await press('ctrl+a');
  const [, pid = ''] = /PID (\d+)/.exec(await windowInFront()) ?? [];
  // The target is noted while the program still answers, so only the reading of the selection
  // meets it frozen.
  await text.captureTarget();
  process.kill(Number(pid), 'SIGSTOP');
  const capturing = text.selection.captureSelectedText({ probeEditable: true });
  await delay(3000);
  process.kill(Number(pid), 'SIGCONT');
  expect(await capturing).toMatchObject({ status: 'selected', text: 'naïve words' });
  expect(await user.readText()).toBe('copied before');
  await press('ctrl+s', 'ctrl+q');
});

it('sees a field also while its program is too busy to say so at once', async () => {
  await open('Zenity', 'zenity --entry', join(desktop.home, 'any.txt'));
  const [, pid = ''] = /PID (\d+)/.exec(await windowInFront()) ?? [];
  process.kill(Number(pid), 'SIGSTOP');
  // The probe starts while Zenity is frozen and gets its answer only after SIGCONT, so it must not
  // report a missing field in the meantime.
  const probing = desktop.run(TEXT_MONITOR, ['--probe-editable']);
  await delay(1000);
  process.kill(Number(pid), 'SIGCONT');
  expect(await probing).toBe('EDITABLE 0 0\n');
  await press('Escape');
});

it('finds it on the accessibility bus as well, where Wayland tells nothing, but no password', async () => {
  // A run that fails becomes the text 'no answer', which can be compared like any other output.
  const ask = (question: string) => desktop.run(HELPER, [question]).catch(() => 'no answer');
  const select = async (command: string) => {
    await open('Zenity', command, join(desktop.home, 'any.txt'));
    await (await text.clipboard.pasteText('naïve words')).restoreComplete;
    await press('ctrl+a');
  };
  await select('zenity --entry');
  // The process id comes from the helper's own answer and serves both the expected lines below and
  // the signals.
  const [, pid] = /^TARGET ATSPI (\d+)\n$/.exec(await ask('--atspi-target')) ?? [];
  const encoded = Buffer.from('naïve words').toString('base64');
  const selection = () => ask('--atspi-selection');
  // The selected text comes as Base64 behind the process id. It is polled, since the bus may learn
  // of a new selection a little after the key press.
  await expect.poll(selection).toBe(`ATSPI_SELECTED ${pid} ${encoded}\n`);
  // End drops the selection but leaves the caret in the field, which the helper tells apart from
  // having no answer at all.
  await press('End');
  await expect.poll(selection).toBe(`ATSPI_NONE ${pid}\n`);
  // Even a frozen program is named by its process id, as silent. It has to go on before Escape,
  // which it could not handle otherwise.
  process.kill(Number(pid), 'SIGSTOP');
  expect(await ask('--atspi-target')).toBe(`SILENT ATSPI ${pid}\n`);
  process.kill(Number(pid), 'SIGCONT');
  await press('Escape');
  await select('zenity --password');
  expect(await selection()).toBe('no answer');
  await press('Escape');
  // What is marked there is no text to the bus, and only a copy tells it
  await open('Zenity', 'zenity --list --column=Wood oak beech', join(desktop.home, 'any.txt'));
  // The helper's output is sent to stderr, so stdout holds nothing but its exit status. That pins
  // the status to 1, which 'no answer' would not show.
  const code = () => desktop.run('sh', ['-c', `${HELPER} --atspi-selection >&2; echo $?`]);
  await expect.poll(code).toBe('1\n');
  await press('Escape');
});

it('replaces nothing once the user has selected something else', async () => {
  const file = join(desktop.home, 'changed.txt');
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  await (await text.clipboard.pasteText('one two')).restoreComplete;
  await press('ctrl+shift+Left');
  const selected = await capture();
  // At the capture "two" was selected, now it is all of "one two". The replacement has to notice
  // the difference and refuse, so the saved file stays as it was.
  await press('ctrl+a');
  expect(await text.selection.replaceSelectedText(sessionOf(selected), 'three')).toEqual({
    success: false,
    code: 'selection_changed',
  });
  await press('ctrl+s', 'ctrl+q');
  await expect.poll(() => content(file)).toBe('one two');
});

it.each([
  [
    'a view without a caret',
    'Zenity',
    'echo "only read" | zenity --text-info',
    ['ctrl+a'],
    'Escape',
    'only read\n',
  ],
  [
    'a terminal, which copies nothing for that',
    'XTerm',
    `xterm -e sh -c 'yes "error 404" | head -n 40; exec cat'`,
    [],
    'ctrl+d',
    'error 404',
  ],
])('finds what is marked in %s, to be asked about', async (_, windowClass, command, keys, endKey, marked) => {
  await open(windowClass, command, join(desktop.home, 'any.txt'));
  await press(...keys);
  // Only the terminal has no keys in the table, as its text is marked with the mouse. A triple
  // click marks a whole line, and the forty equal lines make sure that one of them lies under the
  // pointer.
  if (keys.length === 0) {
    const window = (await desktop.run('xdotool', ['getactivewindow'])).trim();
    await desktop.run('xdotool', [
      'mousemove',
      '--window',
      window,
      '20',
      '100',
      'click',
      '--repeat',
      '3',
      '1',
    ]);
  }
  // The whole capture is repeated until the marked text turns up, as the program may still be
  // drawing or marking at the first attempt.
  await expect.poll(capture).toMatchObject({ status: 'readable', text: expect.stringContaining(marked) });
  expect(await user.readText()).toBe('copied before');
  await press(endKey);
});

it.each([
  ['a terminal', 'XTerm'],
  ['a window that nobody would take for one', 'Editor'],
])('never ends the program that runs in %s', async (_, windowClass) => {
  const file = join(desktop.home, 'terminal.txt');
  // With -class the same terminal poses as 'Editor', so the name of the window does not give it
  // away.
  await open(windowClass, `xterm -class ${windowClass} -e sh -c 'cat > "$1"' sh "$1"`, file);
  expect(await capture()).toMatchObject({ status: 'none' });
  // A copy key that reached the terminal as Ctrl+C would have ended cat, and the "a" typed here
  // would never get into the file.
  await press('a', 'Return', 'ctrl+d');
  await expect.poll(() => content(file)).toMatch(/a$/);
});
