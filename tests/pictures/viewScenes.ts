// The Dictionary, Voices and Integrations pages, beyond the face that each opens with.
import type { Page } from 'playwright-core';
import type { MacWhisperScanResult } from '../../src/shared/bridge/importRecords.ts';
import { goTo, type Scene } from './scene.ts';
import { changeStorage } from './studio.ts';

/**
 * The width at which the pages are shown in their narrow form.
 */
const NARROW: Scene['size'] = [460, 800];

const press = (panel: Page, name: string | RegExp) => panel.getByRole('button', { name }).first().click();

/** With this list in place of the stored one, until the page is loaded again. */
async function openDictionary(panel: Page, tab: string, list?: [key: string, entries: unknown[]]) {
  await goTo(panel, 'Dictionary');
  // A word of the stored list shows that the page has read it, so the list given below replaces it
  // and does not come too early.
  await panel.getByText('mezzanine').waitFor();
  await panel.getByRole('tab', { name: tab }).click();
  // The write also sends a storage event, so the page takes up the new list without a reload,
  // which would start it afresh.
  if (list) await changeStorage(panel, list[0], JSON.stringify(list[1]));
}

/**
 * Unticks the last member without confirming, so the choice is on show and the stored voices are
 * left alone.
 */
async function openMembers(panel: Page): Promise<void> {
  await goTo(panel, 'Voices');
  await press(panel, 'Not the same person');
  await panel.getByRole('checkbox').last().uncheck();
}

/**
 * The page has to begin without an account, so a scene that uses this sets `gcalAccounts` to an
 * empty list. Naming the key in the scene's `storage` has a second effect: the studio removes it
 * before the next scene, and with it the accounts written here.
 */
async function manageCalendar(panel: Page): Promise<void> {
  await goTo(panel, 'Integrations');
  // Shows that the page has drawn itself without accounts, before two are written as if by another
  // window. Only then is `Manage` pressed.
  await panel.getByRole('button', { name: 'Connect Google Calendar' }).waitFor();
  const accounts = ['sam@harbour.example', 'orders@harbour.example'].map((email) => ({ email }));
  await changeStorage(panel, 'gcalAccounts', JSON.stringify(accounts));
  await press(panel, 'Manage');
}

/**
 * Runs from `Fitting 1` to `Fitting 5000`.
 */
const MANY_WORDS = Array.from({ length: 5000 }, (_, index) => `Fitting ${index + 1}`);
/**
 * Stored as JSON under `voicesLastDecision`, and only for `voices-members`; the narrow scene goes
 * the same way without it.
 */
const LAST_NAMING = { kind: 'apply', id: 1, name: 'Mei Tanaka', noteIds: [1, 2, 3] };

/**
 * The numbers are made to agree, so change them together. 211 meetings with both tracks and 3
 * without audio make 214; with 18 memos and 6 files that is 238, and less the one duplicate 237
 * are left to import. The duplicate is the single entry in `skipped`. The 285 minutes are two for
 * each of the 142.5 hours.
 */
const LIBRARY: MacWhisperScanResult = {
  installed: true,
  counts: {
    meetings: 214,
    meetingsWithBothTracks: 211,
    meetingsMissingAudio: 3,
    voiceMemos: 18,
    files: 6,
    duplicates: 1,
    toImport: 237,
  },
  range: { from: '2025-02-03T09:00:00Z', to: '2026-09-18T15:30:00Z' },
  toImportHours: 142.5,
  estimatedProcessingMinutes: 285,
  skipped: [
    {
      key: 'meeting:1',
      kind: 'meeting',
      title: 'Weekly planning',
      startedAt: '2026-03-02T09:00:00Z',
      durationSeconds: 1800,
      reason: 'duplicate',
    },
  ],
};
/**
 * The scan goes together with the platform, so the page finds both a Mac and a library on it.
 */
const ON_A_MAC: Scene['answers'] = { getPlatform: 'darwin', macWhisperScan: LIBRARY };

/**
 * Scenes that need a list of their own pass it to `openDictionary`, while those about voices and
 * calendars share one function between a usual and a narrow window.
 */
export const VIEW_SCENES: Scene[] = [
  {
    name: 'dictionary-empty',
    show: (panel) => openDictionary(panel, 'Dictionary', ['customDictionary', []]),
  },
  {
    name: 'dictionary-overfull-narrow',
    size: NARROW,
    show: (panel) => openDictionary(panel, 'Dictionary', ['customDictionary', MANY_WORDS]),
  },
  {
    name: 'dictionary-import',
    async show(panel) {
      await openDictionary(panel, 'Dictionary');
      await press(panel, 'Import words');
      // Mixes a comma, a line break and a tab, the last of them in the middle of a word. Nothing
      // confirms the import, so the text stays in the field.
      await panel.getByRole('textbox', { name: 'Import words' }).fill('dovetail, Tanaka, tenon\nrab\tbet');
      await panel.getByText('Northlight').hover();
    },
  },
  {
    name: 'snippets',
    async show(panel) {
      await openDictionary(panel, 'Snippets');
      await panel.getByRole('textbox').fill('opening hours');
      await panel.keyboard.press('Enter');
    },
  },
  { name: 'snippets-empty', show: (panel) => openDictionary(panel, 'Snippets', ['snippets', []]) },
  {
    name: 'snippets-edit',
    async show(panel) {
      await openDictionary(panel, 'Snippets');
      await press(panel, 'Edit sign off');
    },
  },
  { name: 'voices-members', storage: { voicesLastDecision: JSON.stringify(LAST_NAMING) }, show: openMembers },
  { name: 'voices-narrow', size: NARROW, show: openMembers },
  {
    name: 'voices-picker',
    async show(panel) {
      await goTo(panel, 'Voices');
      // Anchored at both ends, so a longer name that only begins with this word does not match.
      await press(panel, /^Choose$/);
    },
  },
  { name: 'integrations-connected', storage: { gcalAccounts: '[]' }, show: manageCalendar },
  {
    name: 'integrations-narrow',
    size: NARROW,
    answers: ON_A_MAC,
    storage: { gcalAccounts: '[]' },
    show: manageCalendar,
  },
  {
    name: 'integrations-library',
    answers: ON_A_MAC,
    async show(panel) {
      await goTo(panel, 'Integrations');
      await press(panel, 'Import');
      // Opens the part about what was left out, for which `LIBRARY` carries its one skipped
      // meeting.
      await panel.getByText(/^Left out/).click();
    },
  },
];
