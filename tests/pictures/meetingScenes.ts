/*
 * Describes the pictures of a recorded meeting, from its summary to the dialogs that its
 * transcript opens. Each scene goes through the Meetings row of the notes to one meeting and one
 * of its tabs. The transcript scenes share a wrapper that waits for the speakers' region and then
 * runs the scene's own act. Where a result or an organisation's policy is needed, the scene brings
 * canned answers for the bridge.
 */
import type { Page } from 'playwright-core';
import type { SpeakerCorrection } from '../../src/shared/bridge/speakerRecords.ts';
import { openNotes } from './panelScenes.ts';
import type { Scene } from './scene.ts';

const press = (panel: Page, name: string | RegExp) => panel.getByRole('button', { name }).first().click();

/**
 * Goes by the Meetings row, then the meeting's title, then the tab. The title is a parameter
 * because the face without a summary needs another meeting, `Northlight`.
 */
async function openMeeting(panel: Page, tab: string, title = 'Kitchen for the Lindqvists'): Promise<void> {
  await openNotes(panel, /^Meetings/);
  await press(panel, title);
  await panel.getByRole('tab', { name: tab }).click();
}

async function choose(panel: Page, entry: string): Promise<void> {
  await press(panel, 'More actions');
  await panel.getByRole('menuitem', { name: entry }).click();
}

/**
 * An act may press things in the transcript at once, since it runs only after the region is there.
 * Without a size the studio uses its usual one.
 */
const inTranscript = (name: string, act: Scene['show'], size?: Scene['size']): Scene => ({
  name: `meeting-${name}`,
  size,
  async show(panel, orvane) {
    await openMeeting(panel, 'Transcript');
    await panel.getByRole('region', { name: 'Who spoke when' }).waitFor();
    await act(panel, orvane);
  },
});

/**
 * Pausing again keeps the playback from moving on while the picture is taken. Here the last button
 * of that name is pressed, unlike in `press`, which takes the first.
 */
async function playAndPause(panel: Page): Promise<void> {
  await press(panel, 'Play from 00:12');
  await panel.getByRole('button', { name: 'Pause' }).last().click();
}

/**
 * Stands in for the reply to `setSpeakerMapping`, so the renaming in the scene does not reach the
 * stored speakers. The counts agree with the notes: one switched and one to review make the two
 * listed. The names must be those that the scene presses and types.
 */
const CORRECTION: SpeakerCorrection = {
  id: 1,
  fromName: 'Ana Ruiz',
  toName: 'Zoe Park',
  switched: 1,
  review: 1,
  notes: [
    { noteId: 1, title: 'Weekly planning', createdAt: '2025-03-10 09:00:00', action: 'review' },
    { noteId: 2, title: 'Call about the hall', createdAt: '2025-03-03 09:00:00', action: 'switched' },
  ],
};

export const MEETING_SCENES: Scene[] = [
  { name: 'meeting-summary', show: (panel) => openMeeting(panel, 'Summary') },
  { name: 'meeting-without-summary', show: (panel) => openMeeting(panel, 'Summary', 'Northlight') },
  inTranscript('transcript', (panel) => panel.getByText('a metre and ten').hover()),
  inTranscript('playing', playAndPause, [1600, 900]),
  inTranscript('narrow', async (panel, { desktop }) => {
    // Only now: in a narrow window an open note hides the tree
    await desktop.run('xdotool', ['windowsize', await desktop.window('orvane-control-panel'), '460', '800']);
    await playAndPause(panel);
  }),
  inTranscript('find', async (panel) => {
    // The typing names no field, so it relies on this shortcut having moved the focus to the
    // search.
    await panel.keyboard.press('Control+f');
    await panel.keyboard.type('oak');
    await panel.keyboard.press('Enter');
  }),
  inTranscript('rename', (panel) => press(panel, 'Rename Speaker 3')),
  inTranscript('name-speakers', (panel) => press(panel, 'Name speakers')),
  inTranscript('people', (panel) => press(panel, '3 people')),
  inTranscript('menu', (panel) => press(panel, 'More actions')),
  inTranscript('select', async (panel) => {
    await choose(panel, 'Select turns');
    // Counts from zero, so this is the second turn.
    await panel.getByRole('button', { name: 'Select this turn' }).nth(1).click();
  }),
  {
    ...inTranscript('correction', async (panel) => {
      // The line break at the end of the typed name is sent as Enter. The pattern for the last
      // button is anchored because a plain `View` would match any part of a name in any case,
      // `Review` included.
      await press(panel, 'Rename Ana Ruiz');
      await panel.keyboard.type('Zoe Park\n');
      await press(panel, /^View$/);
    }),
    answers: { setSpeakerMapping: { success: true, correction: CORRECTION }, updateNote: { success: true } },
  },
  {
    ...inTranscript('consent', async (panel) => {
      // The dialog depends on the answer below, in which the organisation requires consent.
      await press(panel, 'Resume');
      await panel.getByRole('dialog').waitFor();
    }),
    answers: {
      accountGetState: { lastConsentOrg: { name: 'Harbour Works', policy: { consent: 'required' } } },
    },
  },
  inTranscript('reprocess', async (panel) => {
    await choose(panel, 'Reprocess');
    await panel.getByRole('group', { name: 'What to redo' }).waitFor();
  }),
];
