/*
 * Drives the retention selects of the privacy page against a fixed count of expired history, and
 * checks that a time which deletes something is stored only after its warning was confirmed. A
 * case cancels first, then chooses again and confirms.
 */
import { screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { getSettings } from '../../../settings/index.ts';
import { showSettings } from '../testing/showSettings.tsx';

it.each([
  [
    'Delete transcripts after',
    '1 day',
    /deletes 31 dictations/,
    'Delete dictations',
    'transcriptRetentionDays',
    31,
  ],
  [
    'Delete transcripts after',
    '1 day',
    /deletes the figures of older dictations/,
    'Delete',
    'transcriptRetentionDays',
    0,
  ],
  [
    'Keep dictation audio for',
    '1 day',
    /deletes 4 audio files, 3 KB/,
    'Delete audio',
    'audioRetentionDays',
    0,
  ],
] as const)(
  'asks before "%s" takes a time that deletes something',
  async (row, option, warning, yes, setting, dictations) => {
    const { user } = showSettings('privacy', {
      answers: {
        // With 31 dictations the question names them. With 0 it falls through to the 31 counters.
        // The audio case depends on recordings alone, whose 3072 bytes read as 3 KB.
        countExpiredHistory: () => ({
          dictations,
          counters: 31,
          recordings: { fileCount: 4, totalBytes: 3072 },
        }),
      },
    });
    const before = getSettings()[setting];
    const choose = async () => {
      await user.click(await screen.findByRole('combobox', { name: row }));
      await user.click(await screen.findByRole('option', { name: option }));
      await screen.findByText(warning);
    };
    await choose();
    await user.click(screen.getByRole('button', { name: 'Cancel' }));
    expect(getSettings()[setting]).toBe(before);
    await choose();
    // The warning is open here, so the setting must not change before the answer.
    expect(getSettings()[setting]).toBe(before);
    await user.click(screen.getByRole('button', { name: yes }));
    await waitFor(() => expect(getSettings()[setting]).toBe(1));
  },
);
