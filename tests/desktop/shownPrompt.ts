import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Orvane } from './orvane.ts';

/** The question whether to record a meeting. It moves away from under a click while it comes in. */
export async function shownPrompt(orvane: Pick<Orvane, 'waitFor' | 'window'>): Promise<Page> {
  await orvane.waitFor('Meeting prompt visible');
  const page = await orvane.window('meeting-notification');
  await expect
    .poll(() => page.getByRole('region').evaluate((card) => getComputedStyle(card).opacity))
    .toBe('1');
  return page;
}
