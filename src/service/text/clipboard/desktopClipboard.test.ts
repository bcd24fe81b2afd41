import { expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { delay } from '../../../shared/async/delay.ts';
import { allForms, GIVEN_BACK, LENT, lentContent, SECRET_MARKS } from '../../../shared/clipboardForms.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { type Answers, aSession, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { openDesktopClipboard } from './openDesktopClipboard.ts';

const PICTURE = Buffer.from([137, 80, 78, 71, 255, 0]);

/** The two clipboards of a Wayland session: the shell reaches that of X11 programs, `wl-copy` that of native ones. */
function aDesktop(wayland: Partial<LinuxSessionInfo>, native: ClipboardContent | null) {
  const shell = new FakeClipboard();
  const paste: Answers[string] = (args) => {
    const offered = {
      'text/plain': native?.text,
      ...Object.fromEntries(
        Object.entries(native?.forms ?? {}).map(([name, bytes]) => [
          name,
          Buffer.from(bytes).toString('latin1'),
        ]),
      ),
    };
    const types = Object.entries(offered).filter(([, value]) => value);
    if (args.includes('--list-types')) return { stdout: types.map(([type]) => `${type}\n`).join('') };
    const value = args.includes('text') ? native?.text : types.find(([type]) => args.includes(type))?.[1];
    return value ? { stdout: value } : failed;
  };
  const programs = new FakePrograms(native ? { 'wl-copy': {}, 'wl-paste': paste } : {});
  const session = aSession(wayland)();
  const clipboard = openDesktopClipboard(session, { platform: 'linux', clipboard: shell, programs });
  return { shell, programs, clipboard };
}

const PLASMA_6 = { desktop: 'kde', kdeVersion: 6 } as const;
const PLASMA_5 = { desktop: 'kde', kdeVersion: 5 } as const;
const SWAY = { desktop: 'sway' } as const;

it.each([
  ['GNOME', { desktop: 'gnome' } as const, 'shell', 'shell'],
  ['Plasma 6', PLASMA_6, 'shell', 'native'],
  ['Plasma 5', PLASMA_5, 'native', 'native'],
  ['sway', SWAY, 'native', 'native'],
])('writes and reads on %s where both kinds of programs agree', async (_, session, writes, reads) => {
  const { shell, programs, clipboard } = aDesktop(session, { text: 'native' });
  shell.held.clipboard = { text: 'shell' };
  expect([await clipboard.readText(), await clipboard.save()]).toEqual([reads, { text: reads }]);
  programs.runs.length = 0;
  await clipboard.lendText('dictated', {});
  const isShell = shell.held.clipboard.text === 'dictated';
  // A text stands in no command line, which others can read
  const native = { runs: ['wl-copy --type text/plain'], inputs: ['dictated'] };
  expect([isShell, { runs: programs.runs, inputs: programs.inputs }]).toEqual(
    writes === 'shell' ? [true, { runs: [], inputs: [] }] : [false, native],
  );
});

it.each([true, false])(
  'lets a program that had the clipboard notice that it has lost it: %s',
  async (hadAnother) => {
    const { shell, clipboard } = aDesktop({ isWayland: false }, null);
    shell.lend = async () => hadAnother;
    vi.useFakeTimers();
    const isLent = vi.fn();
    const lending = clipboard.lendText('dictated', { text: 'cells' }).then(isLent);
    await vi.advanceTimersByTimeAsync(90);
    expect(isLent.mock.calls.length).toBe(hadAnother ? 0 : 1);
    await vi.runAllTimersAsync();
    vi.useRealTimers();
    await lending;
  },
);

it('lends a text on GNOME only once the desktop has its own copy, so that its next fetch is for the program in front', async () => {
  const { shell, clipboard } = aDesktop({ desktop: 'gnome' }, null);
  const isLent = vi.fn();
  const lending = clipboard.lendText('dictated', {}).then(isLent);
  await delay(50);
  expect(isLent).not.toHaveBeenCalled();
  shell.fetch({ isDesktop: true });
  await lending;
  clipboard.expectPaste(null);
  expect(await clipboard.untilArrived(0)).toBe(false);
  shell.fetch({ isDesktop: true });
  expect(await clipboard.untilArrived(1000)).toBe(true);
});

it('asks on Plasma 6 for another try soon, as the user may have copied what is offered, and then waits for a busy desktop', async () => {
  const { programs, clipboard } = aDesktop(PLASMA_6, null);
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  programs.answers['linux-clipboard'] = () => {
    vi.setSystemTime(Date.now() + 100);
    return { stdout: Date.now() > 3000 ? LENT : 'text/plain' };
  };
  await expect(clipboard.lendText('dictated', {})).rejects.toThrow('not offer');
  const gaveUpAt = Date.now();
  await clipboard.lendText('dictated', {});
  expect([gaveUpAt < 1000, Date.now()]).toEqual([true, 3100]);
});

it('marks a text on GNOME only once the desktop hands it on, so that no key pastes what was marked before', async () => {
  const { shell, clipboard } = aDesktop({ desktop: 'gnome' }, null);
  const [noticed, isMarked] = [deferred<void>(), vi.fn()];
  shell.untilNoticed = () => noticed.promise;
  const marking = clipboard.lendPrimarySelection('dictated').then(isMarked);
  await delay(50);
  expect([isMarked.mock.calls.length, shell.held.primary]).toEqual([0, { text: 'dictated' }]);
  noticed.resolve();
  await marking;
});

it('says that it cannot know whether a text has arrived where no program may keep the clipboard', async () => {
  const { clipboard } = aDesktop({ desktop: 'other' }, null);
  await clipboard.lendText('dictated', {});
  clipboard.expectPaste(null);
  expect(await clipboard.untilArrived(1000)).toBeNull();
});

it('never takes a lent text for the user’s own that a busy desktop still hands out', async () => {
  const native: ClipboardContent = { text: 'mine' };
  const { clipboard } = aDesktop(PLASMA_6, native);
  const mine = await clipboard.save();
  await clipboard.lendText('dictated', mine);
  Object.assign(native, lentContent('dictated'));
  expect(await clipboard.save()).toEqual({ text: 'mine' });
  Object.assign(native, { text: 'copied since', forms: {} });
  expect(await clipboard.save()).toEqual({ text: 'copied since' });
});

it('knows a lent text that a busy desktop hands out under the names of what was copied before', async () => {
  const { programs, clipboard } = aDesktop(PLASMA_6, null);
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  let text = 'mine';
  programs.answers['linux-clipboard'] = ([question]) => {
    vi.setSystemTime(Date.now() + 100);
    return { stdout: question === '--list' ? 'text/plain' : `text/plain\n${text.length}\n${text}` };
  };
  const mine = await clipboard.save();
  await expect(clipboard.lendText('dictated', mine)).rejects.toThrow('not offer');
  text = 'copied since';
  expect(await clipboard.save()).toEqual({ text });
  text = 'dictated';
  expect(await clipboard.save()).toEqual({ text: 'mine' });
});

it.each([
  ['what was lent', [LENT, ...SECRET_MARKS], true],
  ['nothing, as a busy desktop does', [], true],
  ['a picture', ['image/png'], false],
  ['a password that was lent before', ['text/plain', ...SECRET_MARKS], false],
])(
  'knows on Plasma 6 whether a text is still lent when native programs are offered %s',
  async (_, names, isLent) => {
    const { programs, clipboard } = aDesktop(PLASMA_6, null);
    programs.answers['linux-clipboard'] = { stdout: LENT };
    await clipboard.lendText('dictated', {});
    programs.answers['linux-clipboard'] = { stdout: names.join('\n') };
    expect(await clipboard.isLent()).toBe(isLent);
  },
);

it.each([
  ['Plasma 6', PLASMA_6],
  ['Plasma 5', PLASMA_5],
  ['sway', SWAY],
])('gives a password back on %s as the secret that it was, whatever writes it', async (_, session) => {
  const native: ClipboardContent = { text: 'pass', forms: { 'x-kde-passwordManagerHint': PICTURE } };
  const { shell, clipboard } = aDesktop(session, native);
  const saved = await clipboard.save();
  await clipboard.lendText('dictated', saved);
  await clipboard.restore(saved);
  expect(shell.held.clipboard).toEqual({ text: 'pass', isSecret: true });
});

it('leaves no empty line in the history of a clipboard on which nothing stood, and no word on it', async () => {
  const { shell, clipboard } = aDesktop(PLASMA_6, null);
  await clipboard.restore({});
  const offered = allForms(shell.held.clipboard);
  expect(offered.map(([name]) => name)).toEqual(expect.arrayContaining([...SECRET_MARKS, GIVEN_BACK]));
  expect(offered.filter(([name, { length }]) => length > 0 && !SECRET_MARKS.includes(name))).toEqual([]);
});

it('gives a picture back that a native program copied', async () => {
  const picture = { forms: { 'image/png': PICTURE } };
  const { programs, clipboard } = aDesktop(SWAY, picture);
  const saved = await clipboard.save();
  expect(saved).toEqual(picture);
  await clipboard.restore(saved);
  expect([programs.runs.at(-1), programs.inputs]).toEqual(['wl-copy --type image/png', [PICTURE]]);
});

it('gives a clipboard of sway back in all its forms, and keeps what passes it out of histories', async () => {
  const { programs, clipboard } = aDesktop(SWAY, null);
  const copied = {
    'text/plain': '/Übung.txt',
    'x-special/gnome-copied-files': 'cut\nfile:///%C3%9Cbung.txt',
  };
  const written = Object.entries(copied).map(
    ([name, value]) => `${name}\n${Buffer.byteLength(value)}\n${value}`,
  );
  const answers = {
    '--list': Object.keys(copied).join('\n'),
    '--read': written.join(''),
    '--lend': 'LENT\n',
  };
  programs.answers['linux-clipboard'] = ([question]) => ({
    stdout: Buffer.from(answers[question as keyof typeof answers] ?? '').toString('latin1'),
  });
  const saved = await clipboard.save();
  expect(saved).toEqual({
    text: '/Übung.txt',
    forms: { 'x-special/gnome-copied-files': Buffer.from('cut\nfile:///%C3%9Cbung.txt') },
  });
  await clipboard.lendText('dictated', saved);
  await clipboard.restore(saved);
  const [lent, back] = programs.inputs.map(String);
  expect([lent, back]).toEqual(Array(2).fill(expect.stringContaining('x-kde-passwordManagerHint')));
  expect([lent?.includes('dictated'), back?.includes(written[1] as string)]).toEqual([true, true]);
  const marks = [GIVEN_BACK, ...SECRET_MARKS].filter((name) => back?.includes(name));
  answers['--list'] = [...Object.keys(copied), ...marks].join('\n');
  expect(await clipboard.save()).toEqual(saved);
});

it('writes through the page that asked where no program can', async () => {
  const { shell, clipboard } = aDesktop(SWAY, null);
  const evaluate = vi.fn(async () => undefined);
  await clipboard.writeText('"); alert("', { destroyed: false, evaluate } as unknown as ShellWindow);
  expect(evaluate).toHaveBeenCalledWith('navigator.clipboard.writeText("\\"); alert(\\"")');
  expect(shell.held.clipboard.text).toBe('"); alert("');
});

it('asks a busy desktop twice, and never takes its silence for an empty clipboard', async () => {
  const { programs, clipboard } = aDesktop(PLASMA_6, { text: 'mine' });
  const answer = programs.answers['wl-paste'] as (args: readonly string[]) => object;
  let silences = 1;
  programs.answers['wl-paste'] = (args) => (silences-- > 0 ? hung : answer(args));
  expect(await clipboard.save()).toEqual({ text: 'mine' });
  silences = 2;
  await expect(clipboard.save()).rejects.toThrow('does not hand out the clipboard');
});
