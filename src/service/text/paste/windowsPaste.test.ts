import { expect, it } from 'vitest';
import { lentText } from '../testing/fakeClipboard.ts';
import { type Answers, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { WindowsPaste } from './windowsPaste.ts';

const press = async (answers: Answers, targetWindow: string | null = null) => {
  const programs = new FakePrograms(answers);
  const outcome = await new WindowsPaste(programs)
    .press({ text: 'secret', targetWindow, ...lentText })
    .then((keys) => keys.method)
    .catch(({ message }: Error) => message);
  return { outcome, runs: programs.runs };
};

it('brings the window back with the helper', async () => {
  expect(await press({ 'windows-fast-paste.exe': {} }, '0x1a')).toEqual({
    outcome: 'sendinput',
    runs: ['windows-fast-paste.exe --restore-window 0x1a'],
  });
});

it.each<Answers>([{}, { 'windows-fast-paste.exe': failed }, { 'windows-fast-paste.exe': hung }])(
  'asks PowerShell once where the helper cannot: %j',
  async (answers) => {
    const { outcome, runs } = await press({ ...answers, 'powershell.exe': {} });
    expect(outcome).toBe('powershell');
    expect(runs.filter((run) => run.startsWith('powershell'))).toEqual([
      expect.stringContaining("SendWait('^v')"),
    ]);
  },
);

it.each<[Answers, string]>([
  [{ 'powershell.exe': failed }, 'Windows paste failed with code 1.'],
  [{ 'powershell.exe': hung }, 'Paste operation timed out.'],
  [{}, 'Windows paste failed: powershell.exe is missing.'],
])('tells the user to paste by hand: %j', async (answers, reason) => {
  const byHand = 'Text is copied to clipboard - please paste manually with Ctrl+V.';
  expect((await press(answers)).outcome).toBe(`${reason} ${byHand}`);
});
