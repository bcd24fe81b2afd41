/*
 * Describes the pictures of labels as data: each entry names a scene and drives the control panel
 * until the wanted face stands. Several entries share one builder, which opens the Harbour team
 * label and then carries out a list of presses in order. The others find their own way through the
 * tree, the settings or the search.
 */
import type { Page } from 'playwright-core';
import { openNotes } from './panelScenes.ts';
import { goTo, type Scene } from './scene.ts';

/**
 * Takes the first match, because Playwright refuses to click when a name fits several elements.
 */
const press = (
  panel: Page,
  name: string | RegExp,
  role: 'button' | 'tab' | 'menuitem' | 'checkbox' = 'button',
) => panel.getByRole(role, { name }).first().click();

/** The page of the label that has most to show, and then these presses. */
const labelPage = (
  name: string,
  ...presses: Array<[name: string | RegExp, role?: Parameters<typeof press>[2]]>
): Scene => ({
  name,
  async show(panel) {
    await openNotes(panel);
    // In a narrow window the tree has made way for the open note
    await panel.getByRole('treeitem', { name: /^Harbour team/ }).dispatchEvent('click');
    // This note stands on the label's page, so the presses that follow do not land on the page
    // before it.
    await panel.getByRole('button', { name: 'Kitchen for the Lindqvists' }).waitFor();
    // Strictly in order, as a later press can need what an earlier one opened: `label-details`
    // opens the actions menu and only then finds its menu item.
    for (const step of presses) await press(panel, ...step);
  },
});

export const LABEL_SCENES: Scene[] = [
  labelPage('label', ['What it learns from']),
  { ...labelPage('label-narrow'), size: [760, 700] },
  {
    ...labelPage('label-compact', [/^Suggested/, 'tab'], ['Select all', 'checkbox']),
    storage: { 'labels.view.compactHeader': 'true' },
  },
  labelPage('label-actions', [/^Open actions/, 'tab'], ['Actions for Harbour team']),
  labelPage('label-editing', ['Edit'], ['Select Opening day', 'checkbox'], ['Anyone']),
  labelPage('label-details', ['Actions for Harbour team'], ['Set knowledge base space', 'menuitem']),
  labelPage('label-review', ['Review 1 suggestion']),
  {
    name: 'label-menu',
    async show(panel) {
      await openNotes(panel);
      await panel.getByRole('treeitem', { name: /^Suppliers/ }).hover();
      await press(panel, 'Actions for Suppliers');
      await press(panel, 'Color', 'menuitem');
    },
  },
  {
    name: 'label-picker',
    async show(panel) {
      await openNotes(panel);
      await press(panel, 'Add a label');
      // Nothing confirms the letter, so the picker stays open.
      await panel.getByRole('combobox', { name: 'Find or create a label' }).fill('r');
    },
  },
  {
    name: 'label-settings',
    async show(panel) {
      await goTo(panel, 'Settings');
      await panel
        .getByRole('region', { name: 'Settings' })
        .getByRole('button', { name: /^Notes/ })
        .click();
      await press(panel, 'Start from your calendar');
      // The press does not wait for what it brings, so the scene waits for this text itself.
      await panel.getByText('northlight.example appears').waitFor();
    },
  },
  {
    name: 'label-search',
    async show(panel) {
      await press(panel, 'Search notes');
      await panel.getByRole('combobox').fill('label:harb');
      await panel.getByRole('option', { name: 'Opening day' }).waitFor();
    },
  },
];
