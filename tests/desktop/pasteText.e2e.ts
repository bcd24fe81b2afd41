/*
 * Pastes text into real programs on a virtual desktop and reads back what they saved, and what
 * became of the clipboard. `text` is the side under test, while `user` stands for whoever copied
 * something before. `pasteText` settles once the text has been pasted, and its `restoreComplete`
 * once the clipboard has been dealt with. The tests share one desktop and build on each other's
 * order: most close their window again, one waits until none is in front, and the last one stops
 * `text` for good.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import type { ClipboardContent } from '../../src/shell/index.ts';
import { Keyboard } from '../../src/shell/x11/keyboard.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { X11Shortcuts } from '../../src/shell/x11/shortcuts.ts';
import { HELPER, KEY_LISTENER, startTextDesktop } from './textDesktop.ts';

/** As X11 counts the key. */
const CONTROL = 37;
/**
 * Holds characters of two, three and four bytes in UTF-8 (ü, €, 😀) and a line break.
 */
const TEXT = 'Grüße aus Orvane – 42 € 😀\nund eine zweite Zeile';
const { desktop, text, user, open, press, windowInFront, disconnect, stop } = await startTextDesktop();
afterAll(stop);

/**
 * The window stays open, so the tests that call this one after another share it. `cat` swallows
 * whatever is pasted.
 */
async function openAnyProgram(): Promise<void> {
  if ((await windowInFront()) === '') await open('XTerm', 'xterm -e cat', join(desktop.home, 'any.txt'));
}

/** Millions of bytes are compared at once this way, not one by one. */
const asText = ({ text, forms = {} }: ClipboardContent) => ({
  text,
  ...Object.fromEntries(
    Object.entries(forms).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64')]),
  ),
});

/**
 * Drops the line break that a program adds at the end. While the file does not exist this throws,
 * and `expect.poll` tries again.
 */
const content = (file: string) => readFileSync(file, 'utf8').trimEnd();

// The keys save and close. In Zenity, Ctrl+Tab leaves the text area, where a plain Tab would be
// typed; in XTerm, Ctrl+D on an empty line ends `cat`.
it.each([
  ['Mousepad', 'mousepad --disable-server "$1"', ['ctrl+s', 'ctrl+q']],
  ['Zenity', 'zenity --text-info --editable > "$1"', ['ctrl+Tab', 'Tab', 'Return']],
  // It knows no Ctrl+Shift+V
  ['XTerm', `xterm -e sh -c 'cat > "$1"' sh "$1"`, ['Return', 'ctrl+d']],
])(
  'brings umlauts, emoji and line breaks into %s, twice in a row',
  async (windowClass, command, saveKeys) => {
    await user.write({ text: 'copied before' });
    const file = join(desktop.home, `${windowClass}.txt`);
    await open(windowClass, command, file);
    // The second call does not wait for the first, so the two have to queue up by themselves, in
    // order.
    await Promise.all([text.clipboard.pasteText(`${TEXT}\n`), text.clipboard.pasteText(TEXT)]);
    await text.clipboard.idle();
    await press(...saveKeys);
    await expect.poll(() => content(file)).toBe(`${TEXT}\n${TEXT}`);
    // The second paste must not take the first dictated text for what the user had copied.
    expect(await user.readText()).toBe('copied before');
  },
);

/** Whether keys count only once they have been held for a while. */
const makeKeysSlow = (are: boolean) =>
  desktop.run('python3', [
    '-c',
    `from ctypes import *
x11 = CDLL('libX11.so.6')
x11.XOpenDisplay.restype = c_void_p
display = c_void_p(x11.XOpenDisplay(None))
core_keyboard, slow_keys = 0x100, 2
x11.XkbChangeEnabledControls(display, core_keyboard, slow_keys, ${are ? 'slow_keys' : 0})
x11.XSync(display, 0)`,
  ]);

/** While the letter that goes with it is down, but does not count yet. */
async function brushKeyAfterControl(): Promise<void> {
  // Polls every 10 ms, as Control is down only briefly during the paste.
  const server = await XServer.connect();
  await expect.poll(() => new Keyboard(server).isDown(CONTROL), { interval: 10 }).toBe(true);
  server.stop();
  // Pressed and released at once, x is not held long enough to count, so the field must end up
  // without it.
  await desktop.run('xdotool', ['keydown', 'x', 'keyup', 'x']);
}

it.each([
  ['', false],
  [', and who brushes another one meanwhile', true],
])('pastes also for a user whose keys count only once they are held%s', async (_, isBrushed) => {
  const file = join(desktop.home, 'slow.txt');
  await open('Zenity', 'zenity --entry > "$1"', file);
  await makeKeysSlow(true);
  // Slow keys go off even when the paste fails; otherwise the short Return below and the keys of
  // later tests would not count.
  const pasted = text.clipboard.pasteText('dictated').finally(() => makeKeysSlow(false));
  if (isBrushed) await brushKeyAfterControl();
  await pasted;
  await press('Return');
  await expect.poll(() => content(file)).toBe('dictated');
});

it.each([1500, 8000])('waits with the old clipboard for a program that hangs for %i ms', async (hangsMs) => {
  await user.write({ text: 'copied before' });
  const file = join(desktop.home, 'busy.txt');
  await open('Zenity', 'zenity --entry > "$1"', file);
  const pid = Number(await desktop.run('xdotool', ['getactivewindow', 'getwindowpid']));
  // A stopped program handles neither keys nor the clipboard until SIGCONT. Were the old content
  // back by then, the field would fetch "copied before" instead of "dictated".
  process.kill(pid, 'SIGSTOP');
  const pasting = text.clipboard.pasteText('dictated');
  await delay(hangsMs);
  process.kill(pid, 'SIGCONT');
  await (await pasting).restoreComplete;
  await press('Return');
  await expect.poll(() => content(file)).toBe('dictated');
  expect(await user.readText()).toBe('copied before');
});

it('knows the dialog in which a file gets its name', async () => {
  await open('Mousepad', 'mousepad --disable-server "$1"', join(desktop.home, 'unnamed.txt'));
  const shown = async () => [await windowInFront(), await desktop.run(HELPER, ['--atspi-target'])].join();
  expect(await shown()).not.toContain('FILE_DIALOG');
  await press('ctrl+shift+s');
  // Both answers, joined by a comma, must end with the line FILE_DIALOG: that of the window in
  // front and that of the helper.
  await expect.poll(shown).toMatch(/FILE_DIALOG\n,.*\nFILE_DIALOG\n$/);
  await press('Escape', 'ctrl+q');
});

it('takes no program for a terminal whose name merely holds that of one', async () => {
  const file = join(desktop.home, 'postman.txt');
  await open('Postman', 'zenity --class Postman --entry > "$1"', file);
  await (await text.clipboard.pasteText('one')).restoreComplete;
  await user.write({ text: ' two' });
  // Listens before the helper starts, so that the fetch cannot be missed. Return has to wait for
  // it, as it closes the entry.
  const isFetched = new Promise((resolve) => user.onFetched(resolve));
  await desktop.run(HELPER);
  await isFetched;
  await press('Return');
  await expect.poll(() => content(file)).toBe('one two');
});

it.each(['image/jpeg', 'image/bmp'])('gives back a copied picture of the type %s', async (type) => {
  await open('Zenity', 'zenity --entry', join(desktop.home, 'any.txt'));
  // Three bytes that are no real picture: they come back equal only if nobody converts them.
  const picture = { forms: { [type]: Buffer.from([1, 2, 3]) } };
  await user.write(picture);
  await (await text.clipboard.pasteText('words')).restoreComplete;
  expect(await user.read()).toEqual(picture);
  await press('Escape');
});

it('puts the text in place of what is selected', async () => {
  const file = join(desktop.home, 'selected.txt');
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  await (await text.clipboard.pasteText('one two')).restoreComplete;
  // Selects the last word, so "one two" becomes "one three".
  await press('ctrl+shift+Left');
  await (await text.clipboard.pasteText('three')).restoreComplete;
  await press('ctrl+s', 'ctrl+q');
  await expect.poll(() => content(file)).toBe('one three');
});

it('runs nothing that it pastes at a shell prompt', async () => {
  const folder = join(desktop.home, 'shell');
  // The prompt itself sets the window title, so the title appears only once bash is ready for
  // input.
  await open('XTerm', String.raw`env PS1='\e]2;at the prompt\a' xterm -e bash --norc -i`, folder);
  await desktop.window('at the prompt'); // from here on the shell tells a pasted line from a typed one
  await text.clipboard.pasteText(`touch ${folder}-1\ntouch ${folder}-2\n`);
  await text.clipboard.idle();
  expect([existsSync(`${folder}-1`), existsSync(`${folder}-2`)]).toEqual([false, false]);
  // One Return now runs both lines, which shows that the text had arrived and was merely held at
  // the prompt.
  await press('Return');
  await expect.poll(() => existsSync(`${folder}-2`)).toBe(true);
  await press('ctrl+d');
});

it('pastes with any keyboard layout', async () => {
  const file = join(desktop.home, 'layouts.txt');
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  // The letter V is on another key in Dvorak, and the Russian layout has no Latin V at all.
  for (const layout of ['dvorak', 'ru', 'fr']) {
    await desktop.run('setxkbmap', [layout]);
    await (await text.clipboard.pasteText(`${layout} `)).restoreComplete;
  }
  // Back to the usual layout, for the shortcuts below and for later tests.
  await desktop.run('setxkbmap', ['us']);
  await press('ctrl+s', 'ctrl+q');
  await expect.poll(() => content(file)).toBe('dvorak ru fr');
});

it('lets go of no key that the user holds, with which he may speak the next dictation', async () => {
  const [file, heard] = [join(desktop.home, 'modifiers.txt'), join(desktop.home, 'heard.txt')];
  const keys = () => readFileSync(heard, 'utf8').trim().split('\n');
  const listener = desktop.start('sh', ['-c', 'exec "$1" Control+Super >"$2"', 'sh', KEY_LISTENER, heard]);
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  await expect.poll(keys).toEqual(['READY']);
  await desktop.run('xdotool', ['keydown', 'ctrl', 'keydown', 'super']);
  const pasted = text.clipboard.pasteText('not lost');
  await delay(700);
  // A KEY_UP here would mean that the paste had released the user's keys in order to press its
  // own.
  expect(keys()).toEqual(['READY', 'KEY_DOWN']);
  await desktop.run('xdotool', ['keyup', 'super', 'keyup', 'ctrl']);
  await (await pasted).restoreComplete;
  listener.kill();
  await press('ctrl+s', 'ctrl+q');
  await expect.poll(() => content(file)).toBe('not lost');
});

it('waits until a held hotkey is let go, as no other program gets a key before', async () => {
  const file = join(desktop.home, 'held.txt');
  await open('Mousepad', 'mousepad --disable-server "$1"', file);
  const server = await XServer.connect();
  // In X11 a held key that is grabbed sends the whole keyboard to the program that grabbed it, so
  // Mousepad would miss a paste before the release.
  await new X11Shortcuts(server).register('F8', () => undefined);
  await desktop.run('xdotool', ['keydown', 'F8']);
  const pasted = text.clipboard.pasteText('not lost');
  await delay(300);
  await desktop.run('xdotool', ['keyup', 'F8']);
  await (await pasted).restoreComplete;
  server.stop();
  await press('ctrl+s', 'ctrl+q');
  await expect.poll(() => content(file)).toBe('not lost');
});

it('says so when the program in front takes no text, and leaves it on the clipboard', async () => {
  await user.write({ text: 'copied before' });
  await open('Zenity', 'zenity --info --text none', join(desktop.home, 'any.txt'));
  await expect(text.clipboard.pasteText(TEXT)).rejects.toThrow('the program in front took no text');
  // Here the old content does not come back: the clipboard keeps the text that found no field.
  expect(await user.readText()).toBe(TEXT);
  await press('Escape');
});

it('leaves the text on the clipboard when no program is in front', async () => {
  await user.write({ text: 'copied before' });
  // Needs the windows of the earlier tests to be gone.
  await expect.poll(windowInFront).toBe('');
  await expect(text.clipboard.pasteText(TEXT)).rejects.toThrow(
    /^Text copied to the clipboard, but no program was in front/,
  );
  expect(await user.readText()).toBe(TEXT);
});

it('takes the window to which Xfce gives the keys that nobody wants for no program', async () => {
  // Replaces the running window manager, also for the tests that follow.
  desktop.start('xfwm4', ['--replace']);
  const focused = () => desktop.run('xdotool', ['getwindowfocus', 'getwindowname']);
  await expect.poll(focused).toBe('Xfwm4\n');
  expect(await windowInFront()).toBe('');
});

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
it.each<[string, ClipboardContent]>([
  ['formatted text', { text: 'bold', forms: { 'text/html': Buffer.from('<b>bold</b>') } }],
  ['a picture', { forms: { 'image/png': PICTURE } }],
  ['a large picture', { forms: { 'image/png': Buffer.concat([PICTURE, Buffer.alloc(3_000_000, 7)]) } }],
])('gives %s on the clipboard back', async (_, copied) => {
  await openAnyProgram();
  await user.write(copied);
  const { restoreComplete } = await text.clipboard.pasteText(TEXT);
  // Until `restoreComplete` settles, the clipboard still holds the dictated text.
  expect(await user.readText()).toBe(TEXT);
  await restoreComplete;
  expect(asText(await user.read())).toEqual(asText(copied));
});

it('keeps what the user copies or marks meanwhile', async () => {
  await openAnyProgram();
  await user.write({ text: 'marked' }, 'primary');
  const first = await text.clipboard.pasteText(TEXT);
  await first.restoreComplete;
  expect(await user.readText('primary')).toBe('marked');
  const second = await text.clipboard.pasteText(TEXT);
  // Copied between the paste and the restoring, which must then leave the newer content alone.
  await user.write({ text: 'copied since' });
  await second.restoreComplete;
  expect(await user.readText()).toBe('copied since');
});

it('leaves the user his clipboard when the application ends', async () => {
  await openAnyProgram();
  const files = { 'text/uri-list': 'file:///a\r\n', 'x-special/gnome-copied-files': 'cut\nfile:///a' };
  const forms = Object.entries({ ...files, 'image/png': 'P'.repeat(600_000) });
  const copied = {
    text: '/a',
    forms: Object.fromEntries(forms.map(([name, value]) => [name, Buffer.from(value)])),
  };
  await user.write(copied);
  await text.clipboard.pasteText(TEXT);
  // `restoreComplete` was not awaited, so the end may come before the old content is back. X11
  // content is served by its owner and goes when that owner disconnects, hence the read after
  // `disconnect`. Nothing can be pasted after this, so the test stays last.
  await text.stop();
  disconnect();
  await expect.poll(async () => asText(await user.read())).toEqual(asText(copied));
});
