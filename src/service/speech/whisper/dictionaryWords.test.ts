import { expect, test } from 'vitest';
import { takeSpelling, wordsToHearAgain } from './dictionaryWords.ts';

const DICTIONARY =
  'Grafana, Keycloak, Zavrel, Kowalczyk, Orvane, TensorFlow, Asana, Hofmann, Кузнецов, my signature';

test.each([
  ['The grey fan a page and key cloak do not open.', 'Grafana, Keycloak'],
  ['Please ask Zavril whether tensor flow works.', 'Zavrel, TensorFlow'],
  ['Пожалуйста, спросите Завреля и Кузнецова.', 'Zavrel'],
  ['Please ask Zavrel for My signature.', ''],
  ['Can you send it again?', ''],
  ['I will be late.', ''],
  ['今日は晴れです。', DICTIONARY],
])('what is to be heard again of "%s" is "%s"', (text, words) => {
  expect(wordsToHearAgain(text, DICTIONARY)).toBe(words);
});

test.each([
  ['a name', 'Send it to Orvain, please.', 'send it to Orvane please', 'Send it to Orvane, please.'],
  [
    'a name in several words',
    'I talk to a son of yesterday.',
    'I talk to Asana yesterday.',
    'I talk to Asana yesterday.',
  ],
  ['no other word', 'What about Hoffman?', 'Wadjabat, Hofmann', 'What about Hofmann?'],
  ['nothing twice', 'I met Hoffman.', 'I met Hofmann. I met Hofmann.', 'I met Hofmann.'],
  ['nothing that comes of the dictionary', 'Not today.', 'Not today. Grafana, Keycloak', 'Not today.'],
  ['all in a script without letters', '今日は。', '今日は晴れです。', '今日は晴れです。'],
])('the second hearing changes %s', (_what, text, second, result) => {
  expect(takeSpelling(text, second, DICTIONARY)).toBe(result);
});
