import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Settles when this expression is true in the page, whose policy lets no script evaluate a text again and again. */
export const untilTrue = (page: Page, expression: string): Promise<void> =>
  expect.poll(() => page.evaluate(expression).then(Boolean)).toBe(true);
