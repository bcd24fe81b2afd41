/*
 * Leads the control panel to the states of the chat that are to be pictured: a conversation, its
 * search, a missing model, and the chat over or beside a meeting and about a folder. Each scene
 * clicks its way there as a user would, and most end by waiting for something that appears last.
 */
import type { Page } from 'playwright-core';
import { openNotes } from './panelScenes.ts';
import { goTo, type Scene } from './scene.ts';

/**
 * The table is part of the conversation's content, so waiting for it shows that the messages are
 * rendered and not just the page around them.
 */
async function openConversation(panel: Page): Promise<void> {
  await goTo(panel, 'Chat');
  await panel.getByRole('button', { name: 'What is still open' }).click();
  await panel.getByRole('table').waitFor();
}

/**
 * Leaves the chat open over the meeting, which `chat-beside-meeting` then docks.
 */
async function askMeeting(panel: Page): Promise<void> {
  await openNotes(panel);
  await panel.getByRole('button', { name: 'Search notes' }).click();
  await panel.getByRole('option', { name: 'Weekly planning' }).first().click();
  await panel.getByPlaceholder('Ask about this meeting').click();
  await panel.getByText('What did we decide?').waitFor();
}

export const CHAT_SCENES: Scene[] = [
  { name: 'chat-conversation', show: openConversation },
  { name: 'chat-narrow', size: [460, 800], storage: { sidebarCollapsed: 'true' }, show: openConversation },
  {
    name: 'chat-search',
    async show(panel) {
      await goTo(panel, 'Chat');
      await panel.getByRole('button', { name: 'Search chats' }).click();
      await panel.getByRole('option').first().waitFor();
    },
  },
  {
    name: 'chat-without-model',
    // Sending is what brings up the offer to choose a model.
    async show(panel) {
      await goTo(panel, 'Chat');
      await panel.getByPlaceholder('Type a message').fill('What is still open?');
      await panel.keyboard.press('Enter');
      await panel.getByRole('button', { name: 'Choose a model' }).waitFor();
    },
  },
  { name: 'chat-over-meeting', show: askMeeting },
  {
    name: 'chat-beside-meeting',
    async show(panel) {
      await askMeeting(panel);
      await panel.getByRole('button', { name: 'Dock to sidebar' }).click();
      await panel.getByRole('button', { name: 'Switch conversation' }).click();
    },
  },
  {
    name: 'chat-about-folder',
    async show(panel) {
      await openNotes(panel, /^Ideas/);
      await panel.getByRole('button', { name: 'Catch me up' }).waitFor();
    },
  },
];
