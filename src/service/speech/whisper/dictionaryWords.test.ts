import { expect, it, test } from 'vitest';
import { callsAssistant } from './assistantCall.ts';
import { takeSpelling, wordsToHearAgain } from './dictionaryWords.ts';
import { spellNames } from './taughtSpelling.ts';

const DICTIONARY =
  'Grafana, Keycloak, Zavrel, Kowalczyk, Orvane, TensorFlow, Asana, Hofmann, OKR, Кузнецов, 王晓明, my signature';

test.each([
  ['The grey fan a page and key cloak do not open.', 'Grafana, Keycloak'],
  ['Please ask Zavril whether tensor flow works.', 'Zavrel, TensorFlow'],
  ['Пожалуйста, спросите Завреля и Кузнецова.', 'Zavrel'],
  ['Please ask Zavrel for My signature.', ''],
  ['Can you send it again?', ''],
  ['I will be late.', ''],
  ['Or tell me the o k r.', 'OKR'],
  ['Or tell me later.', ''],
  ['今日は晴れです。', ''],
  ['グラファナが開きません。', 'Grafana'],
  ['请问一下王小明。', '王晓明'],
  ['Η Γραφάνα δεν ανοίγει.', 'Grafana'],
  ['Or van rental is cheaper on weekdays.', ''],
])('what is to be heard again of "%s" is "%s"', (text, words) => {
  expect(wordsToHearAgain({ text, sureness: [] }, DICTIONARY)).toBe(words);
});

it('hears no ordinary word again, though somebody is called by it', () => {
  const heard = { text: 'The cooks met Kowalchik.', sureness: [0.5, 0.5, 0.5, 0.5] };
  expect(wordsToHearAgain(heard, 'Cook, Kowalczyk', '', new Set(['cook']))).toBe('Kowalczyk');
});

it('reads the name of the assistant last', () => {
  const heard = { text: 'Or vain, write to Hoffman.', sureness: [] };
  expect(wordsToHearAgain(heard, DICTIONARY, 'Orvane')).toBe('Hofmann, Orvane');
});

it('hears no word again that the model is sure of', () => {
  const heard = { text: 'Hoffman is not in a son of.', sureness: [0.6, 1, 0.9, 1, 0.9, 0.8, 0.9] };
  expect(wordsToHearAgain(heard, DICTIONARY)).toBe('Hofmann');
});

it('does not listen for the assistant where the model is sure of another word', () => {
  const heard = (sure: number) => ({ text: 'Or then, check the oil.', sureness: [0.4, sure, 0.9, 1, 1] });
  expect([0.8, 0.95].map((sure) => wordsToHearAgain(heard(sure), '', 'Orvane'))).toEqual(['Orvane', '']);
});

it('listens for the assistant behind any words that the model doubts', () => {
  const heard = (sure: number) => ({ text: 'For they turn this around.', sureness: [0.3, sure, 0.9, 1, 1] });
  expect([0.3, 0.9].map((sure) => wordsToHearAgain(heard(sure), '', 'Orvane'))).toEqual(['Orvane', '']);
});

test.each([
  ['Or then, write a short letter.', 'Orvane'],
  ['Or then at a short letter.', 'Orvane'],
  ['Orvane, and the date.', 'Orvane'],
  ['Orvane writes and the dog sleeps.', ''],
  ['That is all. Hey, or they tell me a joke.', 'Orvane'],
  ['Or then we can meet on Thursday.', ''],
  ['Or van, make your choice.', ''],
  ['Peter, write a short letter.', ''],
])('listens for the assistant in "%s": "%s"', (text, words) => {
  expect(wordsToHearAgain({ text, sureness: [] }, '', 'Orvane')).toBe(words);
});

test.each([
  ['a name', 'Send it to Orvain, please.', 'send it to Orvane please', 'Send it to Orvane, please.'],
  [
    'a name in several words',
    'I talk to a son of yesterday.',
    'I talk to Asana yesterday.',
    'I talk to Asana yesterday.',
  ],
  ['a name that comes in two parts', 'Ask Kowalchik.', 'Ask Kowal czyk.', 'Ask Kowalczyk.'],
  ['one in parts that were heard twice', 'Ask Kowal Czyk.', 'Ask Kowal Czyk.', 'Ask Kowalczyk.'],
  [
    'a name that the next word is glued to',
    'Open the grey fan of page now.',
    'Open the Grafanapage now.',
    'Open the Grafana page now.',
  ],
  ['nothing of the word behind it', 'Ask Galbrace will.', 'Ask Grafanas will.', 'Ask Galbrace will.'],
  ['no name that swallows a word', 'Ask Tensor Flowhamburg.', 'Ask TensorFlow.', 'Ask Tensor Flowhamburg.'],
  ['no word that is written behind it', 'Or vain, format it.', 'Orvane.4 Mac it.', 'Orvane, format it.'],
  ['what was said behind its full stop', 'Open Orvaine.com.', 'Open Orvane.com.', 'Open Orvane.com.'],
  ['no capital but its own', 'Or they say it.', 'Orvane. Say it.', 'Orvane say it.'],
  [
    'a word that was heard as its end',
    'Ask Kowalchicket noon.',
    'Ask Kowalczyk at noon.',
    'Ask Kowalczyk at noon.',
  ],
  ['no sign before a name', 'Ask Berg & Kowal Czyk.', 'Ask Berg & Kowal Czyk.', 'Ask Berg & Kowalczyk.'],
  ['no other word', 'What about Hoffman?', 'Wadjabat, Hofmann', 'What about Hofmann?'],
  ['nothing twice', 'I met Hoffman.', 'I met Hofmann. I met Hofmann.', 'I met Hofmann.'],
  ['nothing that comes of the dictionary', 'Not today.', 'Not today. Grafana, Keycloak', 'Not today.'],
  ['nothing else where no blanks part the words', '今日は。', '今日は晴れです。', '今日は。'],
  ['a name there', 'グラファナが開きません。', 'Grafanaが開きません。', 'Grafanaが開きません。'],
])('the second hearing changes %s', (_what, text, second, result) => {
  expect(takeSpelling({ text, sureness: [] }, second, DICTIONARY)).toBe(result);
});

it('keeps a sure word that the second hearing has left out beside a name', () => {
  const heard = { text: 'Send cow all chick at noon.', sureness: [0.9, 0.3, 0.4, 0.8, 0.9, 0.9] };
  expect(takeSpelling(heard, 'Send Kowalczyk noon.', DICTIONARY)).toBe('Send Kowalczyk at noon.');
});

test.each([
  ['Orvane, translate this.', true],
  ['That is all. Hey Orvane, translate this.', true],
  ['Orvane write a letter.', true],
  ['Orvane test results are here.', false],
  ['We asked Orvane, write it down.', false],
  ['Orvane writes a letter.', false],
])('calls the assistant in "%s": %s', (text, isCalled) => {
  expect(callsAssistant(text, 'Orvane')).toBe(isCalled);
});

const KNOWN = new Set('the key cloak is here cook hill brand have it ask in hall met'.split(' '));

test.each([
  ['Send it to Key Cloak, please.', 'Send it to Keycloak, please.'],
  ['Ask grafana, Hoffmann and Kovalczyk.', 'Ask Grafana, Hofmann and Kowalczyk.'],
  ['Kettering and Suns have paid.', 'Kettering and Sons have paid.'],
  ['The cook met Mr. Cooc in the hall.', 'The cook met Mr. Cook in the hall.'],
  ['It is a new brand.', 'It is a new brand.'],
  ['We met the Hofmanns.', 'We met the Hofmanns.'],
  ['My appointment with Astrofsky is at noon.', 'My appointment with Ostrowski is at noon.'],
  ['Ask Astrofski.', 'Ask Astrofski.'],
  ['Ask him (Kovalczyk).', 'Ask him (Kowalczyk).'],
  ['请问一下王小明。', '请问一下王晓明。'],
  ['Send it to Hoofman Brandt.', 'Send it to Hofmann Brandt.'],
  ['It is with Straffski.', 'It is with Ostrowski.'],
  ['The key cloak is here.', 'The key cloak is here.'],
  ['Ask Ada Fenn.', 'Ask Ada Fenn.'],
  ['I have the Key. Cloak it.', 'I have the Key. Cloak it.'],
])('writes "%s" with the names of the dictionary: "%s"', (text, written) => {
  const dictionary = `${DICTIONARY}, Grant, Cook, Hill, Brandt, Ostrowski, Kettering and Sons`;
  const heard = { known: KNOWN, doubted: new Set(['to', 'Hoofman', 'Brandt', 'Astrofsky', 'Straffski']) };
  expect(spellNames(text, dictionary, heard)).toBe(written);
});

test.each([
  ['She has Tachycardia, and no Best Regards.', 'She has tachycardia, and no best regards.'],
  ['tachycardia? "tachycardia."', 'Tachycardia? "Tachycardia."'],
  ['It is over. tachycardia was not seen.', 'It is over. Tachycardia was not seen.'],
  ['Send it early, e.g. e-mail it.', 'Send it early, e.g. e-mail it.'],
  ['We met Rita, and gRPC is fine.', 'We met Rita, and gRPC is fine.'],
  ['Send an E-mail about the API in C++.', 'Send an e-mail about the API in C++.'],
  ['The Project is Project Falcon.', 'The project is Project Falcon.'],
])('writes "%s" with the capitals that were taught: "%s"', (text, written) => {
  expect(
    spellNames(text, 'tachycardia, best regards, gRPC, e-mail, api, c++, project, Project Falcon', {
      known: new Set(),
      doubted: new Set(),
    }),
  ).toBe(written);
});
