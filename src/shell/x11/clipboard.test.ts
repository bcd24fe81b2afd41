/*
 * Tries X11Clipboard against an X server on a virtual desktop, with xclip and further connections
 * of this process as the other programs. The tests share one desktop, one connection and one
 * clipboard, so a test that changes a property of the root window has to put it back for those
 * after it. They go from plain writing and reading, through owners that fall silent, to lent
 * texts, where the order of the questions for TARGETS and UTF8_STRING tells whether a text has
 * been pasted.
 */
import { chmod, copyFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { delay } from '../../shared/async/delay.ts';
import { SECRET_MARKS } from '../../shared/clipboardForms.ts';
import type { ClipboardVisitor } from '../index.ts';
import { X11Clipboard } from './clipboard.ts';
import { SelectionReader } from './selectionReader.ts';
import { XServer } from './server.ts';

let desktop: VirtualDesktop;
let server: XServer;
let clipboard: X11Clipboard;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  server = await XServer.connect();
  clipboard = new X11Clipboard(server);
});
afterAll(async () => {
  // The question marks let this run when beforeAll failed halfway, so that its own error is the
  // one to be seen.
  server?.stop();
  await desktop?.stop();
});

const inBytes = (forms: Record<string, string>) =>
  Object.fromEntries(Object.entries(forms).map(([name, value]) => [name, Buffer.from(value)]));
/**
 * Fetches one form through xclip, a process of its own, so the content really passes through the X
 * server.
 */
const paste = (target: string) =>
  desktop.run('xclip', ['-selection', 'clipboard', '-out', '-target', target]);

/**
 * Collects a promise for each fetch that is reported from now on, so the length of the list counts
 * the fetches.
 */
function heardVisitors(): Array<Promise<ClipboardVisitor | null>> {
  const visitors: Array<Promise<ClipboardVisitor | null>> = [];
  clipboard.onFetched((visitor) => visitors.push(visitor));
  return visitors;
}

it('offers each form of its content to other programs, also what is too large for one piece', async () => {
  // A line has 13 characters but 19 bytes in UTF-8, which makes 950,000 bytes in all. A piece may
  // end in the middle of a letter, so the text must be put together from bytes.
  const text = 'Grüße – 42 €\n'.repeat(50_000);
  const forms = { 'text/html': '<b>Grüße</b>', 'text/rtf': '{\\rtf1}', 'image/png': 'PNG' };
  await clipboard.write({ text, forms: inBytes(forms) });
  expect(await paste('UTF8_STRING')).toBe(text);
  expect([await paste('text/html'), await paste('text/rtf'), await paste('image/png')]).toEqual([
    '<b>Grüße</b>',
    '{\\rtf1}',
    'PNG',
  ]);
  expect(await clipboard.formats()).toEqual(['text/plain', 'text/html', 'text/rtf', 'image/png']);
});

it('reads what another program holds, in both selections', async () => {
  // xclip stays in the background to serve the selection. Its output goes to /dev/null, as it
  // would otherwise keep that of the shell open.
  const copy = (selection: string, target: string, text: string) =>
    desktop.run('sh', [
      '-c',
      `printf '${text}' | xclip -selection ${selection} -target ${target} >/dev/null 2>&1`,
    ]);
  await copy('clipboard', 'text/html', '<i>x</i>');
  await copy('primary', 'UTF8_STRING', 'marked ü');
  await vi.waitFor(async () => {
    // HTML alone comes back among the forms, with no text made up from it, while UTF8_STRING comes
    // back as text.
    expect(await clipboard.read()).toEqual({ forms: inBytes({ 'text/html': '<i>x</i>' }) });
    expect(await clipboard.read('primary')).toEqual({ text: 'marked ü' });
  });
  await clipboard.clear();
  expect([await clipboard.formats(), await clipboard.readText()]).toEqual([[], '']);
});

it('does not take the clipboard of a busy program for an empty one', async () => {
  const file = join(desktop.home, 'copied.txt');
  await writeFile(file, 'mine');
  // With -quiet, xclip stays in the foreground, so the process started here is the one that owns
  // the clipboard and can be stopped.
  const owner = desktop.start('xclip', ['-selection', 'clipboard', '-quiet', file]);
  await expect.poll(() => clipboard.readText()).toBe('mine');
  // A stopped program still owns the clipboard but answers nothing, which must not look like a
  // clipboard without content.
  owner.kill('SIGSTOP');
  const reading = clipboard.read();
  await delay(1300);
  owner.kill('SIGCONT');
  expect(await reading).toEqual({ text: 'mine' });
  owner.kill();
});

it('asks a program once more that got busy when it had told its forms', async () => {
  const file = join(desktop.home, 'copied.txt');
  await writeFile(file, 'file:///offer.pdf');
  const form = ['-target', 'text/uri-list'];
  const owner = desktop.start('xclip', ['-selection', 'clipboard', '-quiet', ...form, file]);
  await expect.poll(() => clipboard.formats()).toEqual(['text/uri-list']);
  // Taken before the spy replaces it on the prototype, so that the wrapper below calls the real
  // method and not the spy.
  const { read } = SelectionReader.prototype;
  const telling = vi.spyOn(SelectionReader.prototype, 'read');
  // Holds for a single call. The first question is answered in full, then the owner is stopped, so
  // the silence falls between the list of forms and their content.
  telling.mockImplementationOnce(async function (this: SelectionReader, ...question) {
    const names = await read.apply(this, question);
    owner.kill('SIGSTOP');
    return names;
  });
  const reading = clipboard.read();
  await delay(1300);
  owner.kill('SIGCONT');
  expect(await reading).toEqual({ forms: inBytes({ 'text/uri-list': 'file:///offer.pdf' }) });
  telling.mockRestore();
  owner.kill();
});

it('gives back what was copied in each form that any program may want, and one picture', async () => {
  const files = 'file:///home/sam/offer.pdf\r\n';
  // The names include one with quotes, a space and brackets, which has to come through unchanged.
  const forms = {
    'text/uri-list': files,
    'x-special/gnome-copied-files': `copy\n${files.trim()}`,
    'application/x-cells;name="Cells (XML)"': '=A1+A2',
  };
  const copied = { text: '/home/sam/offer.pdf', forms: inBytes({ ...forms, 'image/png': 'PNG' }) };
  // None of these may come back as a form: there is a PNG already, so the BMP is a second picture,
  // the file transfer is left out, and the password hint turns into isSecret.
  const others = inBytes({
    'image/bmp': 'BMP',
    'application/vnd.portal.filetransfer': 'used up',
    'x-kde-passwordManagerHint': 'secret',
  });
  // A second connection plays the other program, so that the clipboard under test reads from an
  // owner that is not itself.
  const user = await XServer.connect();
  await new X11Clipboard(user).write({ ...copied, forms: { ...copied.forms, ...others } });
  const read = await clipboard.read();
  expect(read).toEqual({ ...copied, isSecret: true });
  // From here on nobody but the clipboard under test can answer, so the pastes below show what it
  // has written itself.
  user.stop();
  await clipboard.write(read);
  expect(await paste('x-special/gnome-copied-files')).toBe('copy\nfile:///home/sam/offer.pdf');
  // KDE hands only the second of its marks on to native programs
  for (const mark of SECRET_MARKS) expect(await paste(mark)).toBe('secret');
});

it('lends a text to every program but those that write down what is copied', async () => {
  // The same program under another name: the two reads below differ in nothing else, so the name
  // must be what decides.
  const history = join(desktop.home, 'qlipper');
  await copyFile('/usr/bin/xclip', history);
  await chmod(history, 0o755);
  const read = (program: string) => desktop.run(program, ['-selection', 'clipboard', '-out']);
  const visitors = heardVisitors();
  await clipboard.lend('spoken', { text: 'copied before' });
  // The length is looked at after the read has ended, so it would include this visit. The history
  // gets the earlier content and is not reported as a visitor.
  expect([await read(history), visitors.length]).toEqual(['copied before', 0]);
  expect([await read('xclip'), visitors.length]).toEqual(['spoken', 1]);
});

it('lends nothing over what somebody has copied since a moment', async () => {
  await clipboard.write({ text: 'old' });
  // The moment is still the current one, so this lending goes through.
  await clipboard.lend('spoken', { text: 'old' }, await clipboard.moment());
  // Taken before the other program copies, and so out of date by the time of the next lending.
  const moment = await clipboard.moment();
  await desktop.run('sh', ['-c', 'printf new | xclip -selection clipboard >/dev/null 2>&1']);
  // It ends before the one that it leaves behind has the clipboard
  await expect.poll(() => clipboard.readText()).toBe('new');
  await expect(clipboard.lend('spoken', { text: 'old' }, moment)).rejects.toThrow('Another program');
  // The refusal must come before anything is taken over: the newer copy is still there.
  expect(await clipboard.readText()).toBe('new');
});

it('tells which program fetches a text, and whether that is the window manager', async () => {
  const program = await XServer.connect();
  const { CLIPBOARD, UTF8_STRING } = program.atoms;
  const visitors = heardVisitors();
  const fetch = () => new SelectionReader(program).read(CLIPBOARD, UTF8_STRING);
  // The window manager names a window of its own in this property of the root window. The value is
  // kept to be put back at the end, or 0 if there was none.
  const [manager = 0] = await server.numbers(server.root, '_NET_SUPPORTING_WM_CHECK');
  const nameManager = (window: number) =>
    server.setNumbers(server.root, '_NET_SUPPORTING_WM_CHECK', 'WINDOW', [window]);
  await clipboard.lend('spoken', {});
  await fetch();
  // The fetching connection belongs to the test itself, hence its own process id.
  const visitor = { process: process.pid, name: expect.stringMatching(/./), isDesktop: false };
  expect(await visitors[0]).toEqual(visitor);
  // No window needs to be created: an id from AllocID already lies in the range that the X server
  // gave to this connection, which now passes for the window manager.
  nameManager(program.x.AllocID());
  await fetch();
  expect(await visitors[1]).toEqual({ ...visitor, isDesktop: true });
  nameManager(manager);
  program.stop();
});

it('knows when the window manager has learned of what is marked', async () => {
  const program = await XServer.connect();
  const { PRIMARY, TARGETS } = program.atoms;
  const look = () => new SelectionReader(program).read(PRIMARY, TARGETS);
  const [manager = 0] = await server.numbers(server.root, '_NET_SUPPORTING_WM_CHECK');
  const nameManager = (window: number) =>
    server.setNumbers(server.root, '_NET_SUPPORTING_WM_CHECK', 'WINDOW', [window]);
  const hasNoticed = vi.fn();
  // The waiting begins before the text is marked, so that no look can come too early to be
  // noticed.
  const noticed = clipboard.untilNoticed('primary', 10_000).then(hasNoticed);
  await clipboard.write({ text: 'spoken' }, 'primary');
  // A look by an ordinary program, which must not end the waiting. The same look does so below,
  // once the connection passes for the window manager.
  await look();
  await delay(100);
  expect(hasNoticed).not.toHaveBeenCalled();
  nameManager(program.x.AllocID());
  await look();
  await noticed;
  nameManager(manager);
  program.stop();
});

it('knows that a browser which has looked at a text is still to paste it, however busy it is', async () => {
  const browser = await XServer.connect();
  const reader = new SelectionReader(browser);
  const { CLIPBOARD, TARGETS, UTF8_STRING } = browser.atoms;
  await clipboard.lend('spoken', {});
  // Asks for the forms, fetches the text and asks once more: the browser has looked, but the page
  // has not taken the text yet. A further fetch and question, below, complete the paste.
  for (const target of [TARGETS, UTF8_STRING, TARGETS]) await reader.read(CLIPBOARD, target);
  const hasRead = vi.fn();
  const reading = clipboard.untilRead(10_000).then(hasRead);
  await delay(300);
  expect(hasRead).not.toHaveBeenCalled();
  for (const target of [UTF8_STRING, TARGETS]) await reader.read(CLIPBOARD, target);
  await reading;
  browser.stop();
});

// Here "ask" is a question for the forms and "fetch" one for the text. Each row has a single
// fetch, so the questions around it decide: three before and one after mean that the text was
// taken, while two before and one after leave it open.
it.each([
  ['a field of the browser itself has taken', 'ask ask ask fetch ask', true],
  ['a page without a field has left', 'ask ask fetch ask ask ask', false],
  ['a page with keys of its own has left', 'ask fetch ask', false],
  ['a page is still to take', 'ask ask fetch ask', false],
])('knows a text that %s', async (_, steps, isRead) => {
  const browser = await XServer.connect();
  const reader = new SelectionReader(browser);
  const { CLIPBOARD, TARGETS, UTF8_STRING } = browser.atoms;
  await clipboard.lend('spoken', {});
  for (const step of steps.split(' ')) await reader.read(CLIPBOARD, step === 'ask' ? TARGETS : UTF8_STRING);
  expect(await clipboard.untilRead(100)).toBe(isRead);
  browser.stop();
});

it('goes on waiting for a page that is at work', async () => {
  const browser = await XServer.connect();
  const reader = new SelectionReader(browser);
  const { CLIPBOARD, TARGETS, UTF8_STRING } = browser.atoms;
  // An endless loop keeps a processor busy, as a page does that computes.
  const page = desktop.start('sh', ['-c', 'while :; do :; done']);
  await clipboard.lend('spoken', {});
  for (const target of [TARGETS, UTF8_STRING, TARGETS]) await reader.read(CLIPBOARD, target);
  // The text is fetched again after 2000 ms, well past the 100 given first but within the 5000
  // given second, so the answer must still be true.
  const reading = clipboard.untilRead(100, 5000);
  await delay(2000);
  await reader.read(CLIPBOARD, UTF8_STRING);
  const cameBackAt = Date.now();
  expect(await reading).toBe(true);
  // It drops the text when the clipboard changes before it has read all of it
  expect(Date.now() - cameBackAt).toBeGreaterThan(400);
  page.kill();
  browser.stop();
});

it('takes no answer that comes late for the one that it waits for', async () => {
  const slow = await XServer.connect();
  const { CLIPBOARD, STRING, UTF8_STRING } = slow.atoms;
  const owner = slow.x.AllocID();
  slow.x.CreateWindow(owner, slow.root, 0, 0, 1, 1, 0, 0, 1, 0, {});
  slow.x.SetSelectionOwner(owner, CLIPBOARD);
  // Requests of two connections have no fixed order. Without this wait, the reader could ask
  // before the clipboard has its new owner.
  await slow.sync();
  // Holds the answer to the first question until the second one comes.
  let overdue = () => {};
  slow.listen('SelectionRequest', ({ requestor, property, target, selection, time }) => {
    const answer = () => {
      // The content has to be in the property before the notification goes out, as the reader
      // fetches it when it hears of it.
      slow.x.ChangeProperty(
        0,
        requestor,
        property,
        target,
        8,
        Buffer.from(target === STRING ? 'new' : 'late'),
      );
      const event = { time, requestor, selection, target, property };
      slow.x.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', ...event });
    };
    if (target === STRING) {
      // The late answer goes out first and the right one 50 ms after it. A reader that took
      // whatever notification comes next would end with "late" or with nothing.
      overdue();
      setTimeout(answer, 50);
    } else overdue = answer;
  });
  const reader = new SelectionReader(server);
  // Null here means that the reader has given up waiting, so the held answer is overdue when the
  // next question is asked.
  expect(await reader.read(CLIPBOARD, UTF8_STRING)).toBeNull();
  expect((await reader.read(CLIPBOARD, STRING))?.toString()).toBe('new');
  slow.stop();
});
