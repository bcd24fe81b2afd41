import { expect, it, vi } from 'vitest';
import type { Handlers } from '../../shared/bridge/member.ts';
import type { textInsertionMembers } from '../../shared/bridge/textInsertion.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import { FakeWindow } from '../windows/testing/fakeShell.ts';
import { registerTextChannels, type TextChannelNeeds } from './textChannels.ts';

it('gives texts their turns as they come, though the first waits longer to learn where it goes, and is still being written', async () => {
  const turns: string[] = [];
  const waits = [50, 0];
  const text = {
    platform: 'linux',
    monitor: { activateTargetPid: async () => true, lastTargetPid: null },
    selection: {
      settledTarget: () => new Promise((resolve) => setTimeout(resolve, waits.shift(), null)),
    },
    clipboard: {
      pasteText: async (words: string) => {
        turns.push(words);
        await vi.waitUntil(() => turns.length === 2);
        return { pasted: true };
      },
    },
  };
  const channels = {} as Handlers<typeof textInsertionMembers, ShellWindow>;
  const hub = { handle: (_, handlers) => void Object.assign(channels, handlers) } as Hub;
  registerTextChannels(hub, {
    text,
    corrections: { watchPastedText: () => undefined },
    windows: () => [],
    isOnboardingDemoActive: () => false,
  } as unknown as TextChannelNeeds);
  const pill = new FakeWindow(1, { path: '/' });
  await Promise.all(
    ['The report is ready. ', 'The report goes out today. '].map((words) =>
      channels.pasteText(pill, words, {}),
    ),
  );
  expect(turns).toEqual(['The report is ready. ', 'The report goes out today. ']);
});
