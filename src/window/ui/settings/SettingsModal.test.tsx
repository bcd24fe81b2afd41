import { act, screen, waitFor, within } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { FolderItem } from '../../../shared/bridge/noteRecords.ts';
import type { YdotoolStatus } from '../../../shared/bridge/textInsertion.ts';
import { NO_TELEMETRY } from '../../../shared/telemetry/telemetryState.ts';
import { NO_UPDATES } from '../../../shared/updateState.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { SETTINGS_SEARCH_INDEX } from './search/searchIndex.ts';
import { searchSettings } from './search/searchSettings.ts';
import { SETTINGS_PAGES } from './settingsPages.ts';
import { SETTINGS_PAGE_IDS } from './settingsTargets.ts';
import { showSettings } from './testing/showSettings.tsx';

const place = (page: string, anchor: string) =>
  document.querySelector<HTMLElement>(`[data-settings-page="${page}"] [data-settings-anchor="${anchor}"]`);
const currentPage = () => document.querySelector('[aria-current="page"]')?.textContent;

it.each([
  ['mic', ['Microphone', 'Keep the microphone ready', 'Permissions']],
  ['DELETE  audio', ['Delete all dictation audio?', 'Keep dictation audio for']],
  ['sign in', ['Account']],
  ['delete everything', ['Reset Orvane']],
  ['appéarance', ['Appearance']],
  [
    'your server',
    ['How dictation runs', 'Translation model', 'How the assistant runs', 'Chat', 'Summaries and titles'],
  ],
  ['   ', []],
])('finds for "%s" the best titles first', (query, titles) => {
  expect(searchSettings(query, SETTINGS_SEARCH_INDEX, i18n.t).map(({ title }) => title)).toEqual(titles);
});

it('has a place for everything that the search finds, and no text without its words', async () => {
  const diarizer = { provider: 'fluid', model: 'm', label: 'One', downloaded: true, maxSpeakers: null };
  const { user, service } = showSettings('general', {
    answers: {
      listReprocessEngines: () => [],
      listDiarizationEngines: () => [
        { ...diarizer, id: 'a:b' },
        { ...diarizer, id: 'a:c' },
      ],
      telemetryGetState: () => ({
        ...NO_TELEMETRY,
        crashReportsAvailable: true,
        usageStatisticsAvailable: true,
      }),
      cliInstallStatus: () => ({
        platform: 'linux',
        supported: true,
        installed: false,
        packaged: false,
        stale: false,
        conflict: false,
        target: '',
        dir: '',
        launcher: '',
        onPath: true,
        pathHint: null,
        mcpConfig: { mcpServers: { orvane: { command: 'orvane', args: [] } } },
      }),
      updatesGetState: () => ({ ...NO_UPDATES, supported: true }),
    },
  });
  await waitFor(() => expect(service.calls).toContainEqual(['updatesGetState']));
  // The rows of the account page depend on who is signed in.
  for (const page of SETTINGS_PAGE_IDS.filter((id) => id !== 'account')) {
    await user.click(screen.getByRole('button', { name: i18n.t(`settingsView.pages.${page}`) }));
    const entries = SETTINGS_SEARCH_INDEX.filter((entry) => entry.page === page);
    await waitFor(() => expect(entries.filter(({ anchor }) => !place(page, anchor))).toEqual([]));
    expect(document.body.textContent).not.toMatch(/\{\{|<link>|__ORVANE|settings(View|Page)\./);
  }
});

it('goes to a hit by keys, and lets Escape clear the query before it closes the dialog', async () => {
  const { user, onOpenChange } = showSettings('nowhere');
  expect(currentPage()).toBe('General');
  await user.keyboard('{Control>}f{/Control}mic{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{Enter}');
  expect(currentPage()).toBe('Dictation');
  expect(place('dictation', 'mic-warm')?.className).toContain('settings-search-hit');

  await user.keyboard('zzz');
  screen.getByText('No settings match.');
  await user.keyboard('{Escape}');
  expect([currentPage(), onOpenChange.mock.calls]).toEqual(['Dictation', []]);
  await user.keyboard('{Escape}');
  expect(onOpenChange).toHaveBeenCalledWith(false);
});

it('leaves the way to the other pages open when one throws', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(SETTINGS_PAGES.account, 'Page').mockImplementation(() => {
    throw new Error('Torn');
  });
  onTestFinished(() => void vi.restoreAllMocks());
  const { press } = showSettings('account');
  screen.getByText('Torn');
  await press('Privacy');
  expect([currentPage(), screen.queryByText('Torn')]).toEqual(['Privacy', null]);
});

it('waits for a place that appears only once the service has answered', async () => {
  const { user } = showSettings('general');
  await user.keyboard('{Control>}f{/Control}cloud providers{Enter}');
  await waitFor(() => expect(place('models', 'providers')?.className).toContain('settings-search-hit'));
});

it('tells the service of the notifications, and falls back to tapping when keys cannot be watched', async () => {
  const { press, service, callsOf } = showSettings('general', { settings: { activationMode: 'push' } });
  await press('Allow notifications', 'switch');
  expect(callsOf('syncNotificationPreferences')).toMatchObject([[{ notificationsEnabled: false }]]);
  act(() => service.push('onLinuxPttPermissionDenied'));
  await screen.findByText('Hold to talk needs extra setup');
  expect(getSettings().activationMode).toBe('tap');
});

it('lets users quit whose desktop has no tray', async () => {
  const { press, callsOf } = showSettings('general');
  await press('Quit Orvane');
  expect(callsOf('quitApp')).toHaveLength(1);
});

it('takes only a plausible typing speed, and shows the stored one again afterwards', async () => {
  const { user } = showSettings('general');
  const field = screen.getByRole<HTMLInputElement>('spinbutton');
  await user.tripleClick(field);
  await user.keyboard('555');
  expect([getSettings().typingWordsPerMinute, field.value]).toEqual([55, '555']);
  act(() => getSettings().setTypingWordsPerMinute(70)); // another window
  expect(field.value).toBe('70');
  await user.keyboard('{Backspace}{Tab}');
  expect(field.value).toBe('70');
});

it.each([
  ['anthropic', 'claude-sonnet-5', 'Claude Sonnet 5', 0],
  ['groq', 'openai/gpt-oss-120b', 'Off', 1],
])('says whether the assistant can see the screen with a model of %s', (provider, model, shown, notices) => {
  const dictationAgent = { dictationAgentProvider: provider, dictationAgentModel: model };
  showSettings('assistant', {
    settings: { voiceAgentScreenContext: true, dictationAgentMode: 'providers', ...dictationAgent },
  });
  const step = screen.getByText('With a screenshot').closest('li');
  expect(step?.textContent).toContain(shown);
  expect(screen.queryAllByText(/^Only cloud models that can read images/)).toHaveLength(notices);
});

it('lets a voice-detection number be typed whole before it is made valid', async () => {
  const { user, press } = showSettings('advanced');
  await press('Show');
  const field = screen.getByRole('spinbutton', { name: 'Minimum silence duration (ms)' });
  for (const [typed, stored] of [
    ['300{Enter}', 300],
    ['2500{Tab}', 2000],
  ] as const) {
    await user.tripleClick(field);
    await user.keyboard(typed);
    expect(getSettings().whisperVadMinSilenceDurationMs).toBe(stored);
  }
});

it('switches note files off again when their folder cannot be written', async () => {
  const { press, callsOf } = showSettings('notes', {
    settings: { noteFilesPath: '/root/notes' },
    answers: {
      noteFilesSetEnabled: (enabled) =>
        enabled ? { success: false, error: 'Permission denied' } : { success: true },
    },
  });
  await press('Also save notes as files', 'switch');
  await screen.findByText('Permission denied');
  expect([getSettings().noteFilesEnabled, callsOf('noteFilesSetEnabled')]).toEqual([
    false,
    [
      [true, '/root/notes'],
      [false, '/root/notes'],
    ],
  ]);
});

it('imports from Granola after a preview, and says why a file was refused', async () => {
  const picks = [
    { canceled: false, success: false, error: 'EMPTY_FILE' },
    { canceled: false, success: true, total: 3, newCount: 2, duplicateCount: 1 },
  ];
  // Others read "Imported", so they went elsewhere
  const folder = { id: 2, name: 'Meetings', is_default: 1 } as FolderItem;
  const { press } = showSettings('notes', {
    answers: {
      granolaImportPickAndPreview: () => picks.shift() ?? { canceled: true },
      granolaImportRun: () => ({ success: true, imported: 0, skipped: 3, folder }),
    },
  });
  await press('Choose file');
  await screen.findByText('The file is empty.');
  await press('OK');
  await press('Choose file');
  await press('Import 2 notes');
  await screen.findByText('Imported 0 notes into the “Meetings” folder. Skipped 3 duplicates.');
});

it('shows the audio that is really left after deleting all of it', async () => {
  const usages = [{ fileCount: 3, totalBytes: 4096, unheardCount: 1 }];
  const { press } = showSettings('privacy', {
    answers: {
      getAudioStorageUsage: () => usages.shift() ?? { fileCount: 1, totalBytes: 1536, unheardCount: 0 },
      deleteAllAudio: () => ({ deleted: 2 }),
    },
  });
  await screen.findByText('3 files · 4 KB');
  await press('Delete all…');
  await screen.findByText(/Transcripts stay.*Some of these dictations have no text yet/);
  await press('Delete audio');
  await screen.findByText('1 file · 1.5 KB');
});

it('says what a reset left behind, and restarts once that has been read', async () => {
  const { press, callsOf } = showSettings('advanced', {
    answers: { cleanupApp: () => ({ success: false, message: '', errors: ['DB file: busy'] }) },
  });
  await press('Reset…');
  await press('Delete everything');
  await screen.findByText(/DB file: busy/);
  expect(callsOf('relaunchApp')).toEqual([]);
  await press('OK');
  await waitFor(() => expect(callsOf('relaunchApp')).toHaveLength(1));
});

it('shows a refused permission to type into other programs, with the way back', async () => {
  const { press } = showSettings('dictation', {
    answers: {
      getYdotoolStatus: () => ({ isLinux: true, isWayland: true }) as YdotoolStatus,
      checkTypingAccess: () => ({ permission: 'refused', askedBy: 'kde' }),
      requestTypingAccess: () => ({ permission: 'granted', askedBy: 'kde' }),
    },
  });
  await screen.findByText(/your text waits on the clipboard/);
  await press('Allow');
  await screen.findByText('Your words appear where your cursor is.');
});

it('shows a Wayland desktop what it lacks for pasting, and how to get it', async () => {
  const present = {
    hasYdotool: true,
    hasYdotoold: true,
    daemonRunning: true,
    hasService: true,
    hasGroup: true,
    hasUdevRule: true,
  };
  const missing = {
    hasWtype: false,
    hasUinput: false,
    isNixOS: false,
    isKde: false,
    isWlroots: false,
    hasXclip: false,
    hasXsel: false,
  };
  const status = { isLinux: true, isWayland: true, ...present, ...missing };
  const { user, press } = showSettings('dictation', { answers: { getYdotoolStatus: () => status } });
  const row = (
    await screen.findByText('Rule present but not active. A reboot should fix it.')
  ).closest<HTMLElement>('.kit-card-row');
  await user.click(within(row ?? document.body).getByRole('button', { name: 'Guide' }));
  await screen.findByText('If reloading didn’t help, reboot');
  await user.keyboard('{Escape}');
  status.hasUinput = true;
  await press('Re-check');
  await screen.findByText('Auto-paste is ready to go.');
});
