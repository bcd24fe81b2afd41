import { expect, it } from 'vitest';
import type { Handlers } from '../../shared/bridge/member.ts';
import type { textInsertionMembers } from '../../shared/bridge/textInsertion.ts';
import { silentLogger } from '../../shared/logger.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import { FakeWindow } from '../windows/testing/fakeShell.ts';
import { createText, type TextNeeds } from './createText.ts';
import { FakeClipboard } from './testing/fakeClipboard.ts';
import { aSession, FakePrograms } from './testing/fakePrograms.ts';

it('writes every text that waits for its turn before it ends, and gives the clipboard back', async () => {
  const written: unknown[] = [];
  const clipboard = new FakeClipboard();
  clipboard.held.clipboard = { text: 'copied before' };
  const pressKeys = () => ({ code: written.push(clipboard.held.clipboard.text) > 0 ? 0 : 1 });
  const channels = {} as Handlers<typeof textInsertionMembers, ShellWindow>;
  const text = createText({
    platform: 'win32',
    session: aSession(),
    shell: { clipboard, windows: [] },
    hub: { handle: (_, handlers) => void Object.assign(channels, handlers) } as Hub,
    programs: new FakePrograms({ 'windows-fast-paste.exe': pressKeys }),
    windows: () => ({ input: { now: { onboardingDemoKind: null, screenLocked: false } } }),
    database: {},
    isHotkeyHeld: () => false,
    logger: silentLogger,
  } as unknown as TextNeeds);
  const pill = new FakeWindow(1, { path: '/' });
  const said = ['The report is ready. ', 'The report goes out today. '];
  for (const words of said) void channels.pasteText(pill, words, {});
  await text.stop();
  expect([written, clipboard.held.clipboard]).toEqual([said, { text: 'copied before' }]);
});
