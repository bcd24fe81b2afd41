import { expect, it, onTestFinished } from 'vitest';
import type { HeardText, TranscriptionItem } from '../../shared/bridge/history.ts';
import { NOTHING_HEARD } from '../../shared/speech/nothingHeard.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { useSettingsStore } from '../settings/index.ts';
import { retryHistoryTranscription } from './retryHistoryTranscription.ts';

const ITEM = {
  id: 7,
  text: '',
  timestamp: '2026-12-01 10:00:00',
  audio_duration_ms: 2000,
} as TranscriptionItem;

/** A home in which the local model always hears this. */
function listen(text: string) {
  const stored: HeardText[] = [];
  const asked: unknown[] = [];
  const service = fakeService({
    getAudioBuffer: (id) => (id === ITEM.id ? new Uint8Array([1, 2, 3]) : null),
    transcribeLocalWhisper: (_audio, options) => {
      asked.push(options);
      return text ? { success: true, text } : { success: false, ...NOTHING_HEARD };
    },
    completeTranscription(_id, heard) {
      stored.push(heard);
      return { success: true, transcription: { ...ITEM, text: heard.text } };
    },
  });
  onTestFinished(service.stop);
  useSettingsStore.setState({
    useLocalWhisper: true,
    localTranscriptionProvider: 'whisper',
    whisperModel: 'base',
    preferredLanguage: 'de-DE',
    translationSourceLanguage: 'fr',
    useCleanupModel: false,
    customDictionary: ['Kowalczyk', 'Zavrel'],
    snippets: [{ trigger: 'my address', replacement: '5 Mill Lane' }],
  });
  return { stored, asked };
}

it('hears a kept recording with the dictionary, the language and the snippets of a dictation', async () => {
  const { stored, asked } = listen('Hey Orvane, send it to my address.');
  expect(await retryHistoryTranscription(ITEM)).toMatchObject({ success: true });
  expect(asked).toEqual([
    {
      model: 'base',
      language: 'de',
      taughtWords: ['Kowalczyk', 'Zavrel', 'my address'],
      assistantName: 'Orvane',
    },
  ]);
  expect(stored).toEqual([
    {
      text: 'Hey Orvane, send it to 5 Mill Lane.',
      rawText: 'Hey Orvane, send it to my address.',
      provider: 'local',
      model: 'base',
    },
  ]);
});

it('leaves a translation as it is where there would be none', async () => {
  const { stored, asked } = listen('Bonjour.');
  const translated = { ...ITEM, route_kind: 'translation' };
  expect(await retryHistoryTranscription({ ...translated, text: 'Hello.' })).toMatchObject({
    success: false,
  });
  expect(stored).toEqual([]);
  await retryHistoryTranscription(translated);
  expect(stored).toMatchObject([{ text: 'Bonjour.' }]);
  expect(asked).toMatchObject([{ language: 'fr' }, { language: 'fr' }]);
});

it.each([
  ['no recording', { ...ITEM, id: 8 }, 'Audio file not found'],
  ['nothing to hear', ITEM, NOTHING_HEARD.message],
])('changes nothing where there is %s', async (_what, item, error) => {
  const { stored } = listen('');
  expect(await retryHistoryTranscription(item)).toMatchObject({ success: false, error });
  expect(stored).toEqual([]);
});
