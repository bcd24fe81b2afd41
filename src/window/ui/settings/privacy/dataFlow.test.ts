/*
 * Runs the path from stored settings to the finished rows: settings with some overrides become
 * lanes, lanes become rows, and the translated text of each row is compared. The words come from
 * the real i18n instance, so a changed translation breaks the test too.
 */
import { expect, it } from 'vitest';
import { getSettings, i18n } from '../../../settings/index.ts';
import { buildJobLanes } from '../../../settings/jobs/jobLanes.ts';
import { buildDataFlowRows } from './dataFlow.ts';

it('names every place that the words of a feature go to', () => {
  const lanes = buildJobLanes({
    ...getSettings(),
    cleanupMode: 'providers',
    useDictationTranslation: true,
    translationMode: 'providers',
    translationProvider: 'groq',
    transcriptionMode: 'self-hosted',
    noteFormattingMode: 'providers',
    noteFormattingProvider: 'orvane',
    useDictationAgent: false,
  });
  // Six rows are expected: an upload that stays local gets no row. In the first row the providers
  // precede the server, whatever the order of the lanes.
  const rows = buildDataFlowRows(lanes, { seesScreen: false, isSynced: true }, i18n.t);
  expect(rows.map(({ label, text, leaves }) => [label, text, leaves])).toEqual([
    ['Dictation and tidy-up', 'Sent to OpenAI and Groq with your keys · Sent to your server', true],
    ['Meeting transcripts', 'Stays on this computer', false],
    ['Meeting summaries', 'Sent to Orvane Cloud · nothing kept', true],
    ['Assistant', 'Off', false],
    ['Chat', 'Stays on this computer', false],
    ['Sync', 'Encrypted here before it leaves', false],
  ]);
});
