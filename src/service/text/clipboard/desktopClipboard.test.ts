import { expect, it, vi } from 'vitest';
import type { ShellWindow } from '../../../shell/index.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { aSession, FakePrograms } from '../testing/fakePrograms.ts';
import { DesktopClipboard } from './desktopClipboard.ts';

function onWayland(session: object, answers: string[]) {
  const programs = new FakePrograms(Object.fromEntries(answers.map((name) => [name, {}])));
  const shell = new FakeClipboard();
  const needs = { platform: 'linux', session: aSession(session), clipboard: shell, programs } as const;
  return { programs, shell, clipboard: new DesktopClipboard(needs) };
}

it.each([
  ['KDE', { isKde: true }, ['xclip -selection clipboard', 'wl-copy --primary --type text/plain']],
  ['GNOME', { isGnome: true }, ['wl-copy --type text/plain', 'wl-copy --primary --type text/plain']],
])('reaches both clipboards of %s, with the text in no command line', async (_, session, runs) => {
  const { programs, shell, clipboard } = onWayland(session, ['wl-copy', 'xclip', 'xsel']);
  await clipboard.writeText('secret');
  await clipboard.writePrimarySelection('secret');
  expect([programs.runs, programs.inputs]).toEqual([runs, ['secret', 'secret']]);
  expect(shell.held.clipboard).toEqual({ text: 'secret' });
});

it('writes through the page that asked where no program can', async () => {
  const { clipboard } = onWayland({}, []);
  const evaluate = vi.fn(async () => undefined);
  await clipboard.writeText('"); alert("', { destroyed: false, evaluate } as unknown as ShellWindow);
  expect(evaluate).toHaveBeenCalledWith('navigator.clipboard.writeText("\\"); alert(\\"")');
});
