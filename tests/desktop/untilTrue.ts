import type { Page } from 'playwright-core';
import { vi } from 'vitest';

const PATIENCE = { timeout: 30_000 };

/** Settles when this expression is true in the page, whose policy lets Playwright's own `waitForFunction` run only once. */
export const untilTrue = (page: Page, expression: string): Promise<void> =>
  vi.waitFor(async () => {
    if (!(await page.evaluate(expression))) throw new Error(`Still not true: ${expression}`);
  }, PATIENCE);
