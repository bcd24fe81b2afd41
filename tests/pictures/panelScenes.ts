/*
 * Describes the pictures of the control panel's main views: the sidebar, the search, and the notes
 * with their folders, menus and narrow layouts. Scenes go to a view through the sidebar and, for
 * the notes, on through a row of the tree. `openNotes` is shared with the label and meeting
 * scenes, so a change to what it waits for reaches those as well. Stored settings or canned
 * answers set up the faces that clicks alone would not bring.
 */
import type { Page } from 'playwright-core';
import { goTo, type Scene } from './scene.ts';

/**
 * Each text serves twice: it finds the button in the sidebar and, in lower case, names the scene,
 * so `Insights` gives `insights`.
 */
const VIEWS = ['Insights', 'Chat', 'Upload', 'Dictionary', 'Voices', 'Integrations'];

const treeRow = (panel: Page, name: string | RegExp) => panel.getByRole('treeitem', { name }).first();

/**
 * Waits for the text of a note before it touches the tree, so that the row is clicked on a page
 * that has loaded. Without a row the note that is open stays in front.
 */
export async function openNotes(panel: Page, row?: string | RegExp): Promise<void> {
  await goTo(panel, 'Notes');
  await panel.getByRole('textbox', { name: 'Note text' }).first().waitFor();
  if (row) await treeRow(panel, row).click();
}

/**
 * Returns only when the expected entry is listed. An empty query shows what the search offers
 * before anything is typed, as in the `search` scene, which expects `Lentil soup`; `work` must
 * find `Workshop`.
 */
async function search(panel: Page, query: string, found: string): Promise<void> {
  await panel.getByRole('button', { name: 'Search notes' }).click();
  await panel.getByRole('combobox').fill(query);
  await panel.getByRole('option', { name: found }).first().waitFor();
}

export const PANEL_SCENES: Scene[] = [
  ...VIEWS.map((view): Scene => ({ name: view.toLowerCase(), show: (panel) => goTo(panel, view) })),
  {
    name: 'sidebar-peeking',
    storage: { sidebarCollapsed: 'true' },
    // The sidebar stays collapsed in storage and the pointer alone brings the peek. The studio
    // moves the pointer to the corner before each scene, so this does not carry over.
    show: (panel) => panel.getByRole('button', { name: 'Expand sidebar' }).hover(),
  },
  { name: 'search', show: (panel) => search(panel, '', 'Lentil soup') },
  { name: 'search-found', show: (panel) => search(panel, 'work', 'Workshop') },
  {
    name: 'notes-introduction',
    storage: { notesOnboardingComplete: 'false' },
    answers: { getNoteViewCounts: { meetings: 0, notes: 0, deleted: 0 } },
    async show(panel) {
      await goTo(panel, 'Notes');
      await panel.getByText('Generate Notes').waitFor();
    },
  },
  { name: 'note', show: (panel) => openNotes(panel) },
  { name: 'note-wide', size: [1600, 900], show: (panel) => openNotes(panel) },
  { name: 'note-narrow', size: [460, 800], show: (panel) => openNotes(panel) },
  {
    name: 'note-menu',
    async show(panel) {
      await openNotes(panel, 'Books to read');
      // The button is looked for inside the row, so the menu is the one of this note and not of a
      // neighbour.
      await treeRow(panel, 'Books to read').getByRole('button').click();
      await panel.getByRole('menuitem', { name: 'Move to folder' }).click();
    },
  },
  {
    name: 'meeting',
    async show(panel) {
      await openNotes(panel, /^Meetings/);
      await panel.getByRole('button', { name: 'Weekly planning' }).first().click();
    },
  },
  { name: 'notes-all', show: (panel) => openNotes(panel, /^Notes/) },
  { name: 'notes-folder', show: (panel) => openNotes(panel, /^Workshop/) },
  { name: 'notes-folder-empty', show: (panel) => openNotes(panel, /^Videos/) },
  {
    name: 'notes-add-existing',
    async show(panel) {
      await openNotes(panel, /^Videos/);
      await panel.getByRole('button', { name: 'Add existing' }).click();
      // Ticks the note without confirming, so the folder stays empty for the scenes that show it
      // so.
      await panel.getByRole('checkbox', { name: 'Supplier shortlist' }).check();
    },
  },
  { name: 'notes-deleted', show: (panel) => openNotes(panel, /^Recently deleted/) },
  {
    name: 'notes-actions',
    async show(panel) {
      await openNotes(panel);
      // `exact` keeps longer names that contain these words from matching.
      await panel.getByRole('button', { name: 'AI actions', exact: true }).click();
    },
  },
  {
    name: 'notes-folder-narrow',
    size: [460, 800],
    show: async (panel) => {
      await openNotes(panel);
      // In a window this narrow the open note stands in front, and going back brings the list.
      await panel.getByRole('button', { name: 'Back to notes' }).click();
    },
  },
  { name: 'settings', show: (panel) => goTo(panel, 'Settings') },
];
