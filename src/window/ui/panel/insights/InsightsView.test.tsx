/*
 * Draws the whole Insights page against a fake service that answers for the month and throws for
 * other ranges. One test follows the page through its summary, the teaching of a word and a switch
 * to the failing week.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import { localDateKey } from '../../../../shared/insights/analytics.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { getSettings } from '../../../settings/index.ts';
import { InsightsView } from './InsightsView.tsx';

/**
 * Held outside the test so that the hook below can stop the service even when an expectation fails
 * halfway.
 */
let service: ReturnType<typeof fakeService> | undefined;
afterEach(() => service?.stop());

/**
 * The figures are chosen to give round results: 47,000 words in 23,500 seconds are 120 words a
 * minute, and 144,000 seconds are 40 hours. The rhythm fills hours 14 and 15 on days 0 and 1,
 * which reads as Monday to Tuesday, 2 PM to 4 PM.
 */
const MONTH: InsightsDigest = {
  range: 'month',
  start: '',
  end: '',
  you: { words: 47_000, seconds: 23_500 },
  dictation: { words: 0, orvanes: 0, spokenMs: 0, coveredWords: 0 },
  days: [{ date: localDateKey(), youWords: 47_000, dictationWords: 0 }],
  rhythm: Array.from({ length: 7 }, (_, day) =>
    Array.from({ length: 24 }, (_, hour) => (day < 2 && (hour === 14 || hour === 15) ? 600 : 0)),
  ),
  fillers: [{ phrase: 'um', count: 3 }],
  people: [{ name: null, email: 'ops-desk@north.test', meetings: 9, seconds: 144_000 }],
  newWords: [{ word: 'Chloé', count: 4, notes: 2 }],
  corrections: [],
  meetings: {
    count: 9,
    seconds: 144_000,
    oneOnOne: { count: 0, youShare: null },
    group: { count: 9, youShare: 0.25 },
  },
};

test("Insights tells of the month, teaches a word, and never shows the month's figures as the week's", async () => {
  service = fakeService({
    getInsightsDigest: (request) => {
      if (request?.range !== 'month') throw new Error('The database is busy');
      return MONTH;
    },
  });
  const { container } = render(<InsightsView />);
  // This has to come before the sentences are compared, because "All added." appears only once the
  // single new word has been taught.
  fireEvent.click(await screen.findByTitle('Add Chloé to your dictionary'));
  expect(getSettings().customDictionary).toContain('Chloé');
  const sentences = [
    'You spent 40 h in 9 meetings and said 47,000 words yourself.',
    'You passed The Great Gatsby today. Next up, Frankenstein.',
    'You talk the most in the early afternoon. Monday to Tuesday, 2 PM to 4 PM,',
    '120words a minute in meetings, 3× faster than you type',
    'You said 3 filler words.',
    'Oops-desk',
    'Each mark is 2 h of meetings together.',
    'All added.',
    'In group calls you talk 25% of the time.',
  ];
  // Locale formats can contain non-breaking spaces, so every kind of white space is made a plain
  // one first. Neighbouring elements join without a space in `textContent`, hence "120words".
  for (const sentence of sentences) expect(container.textContent?.replace(/\s/g, ' ')).toContain(sentence);

  fireEvent.mouseDown(screen.getByRole('tab', { name: 'Week' }));
  await screen.findByText('Insights couldn’t be read from this device.');
  // Once the week has failed, the month's word count must be gone and not stay beside the error.
  expect(container.textContent).not.toContain('47,000');
});
