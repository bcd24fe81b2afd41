import { expect, test } from 'vitest';
import { withoutSigns } from './heardWords.ts';
import { namesToHearAgain, spellNames, takeNames } from './taughtNames.ts';

const NAMES =
  'Grafana, Keycloak, Zavrel, Kowalczyk, TensorFlow, Asana, Hofmann, OKR, Кузнецов, 王晓明, Ostrowski, Kettering and Sons'.split(
    ', ',
  );
/** What the model knows by itself. */
const KNOWN = new Set(
  'a the key cloak is here cook hill Baker have it ask in hall met or they then tell me'.split(' '),
);
const TAUGHT = { names: [...NAMES, 'Cook', 'Baker'], assistantName: 'Orvane', known: KNOWN };

/** What a model hears that is so sure of each of its words. */
const heard = (text: string, ...sureness: number[]) => ({
  text,
  sureness: new Map(text.split(' ').map((word, at) => [withoutSigns(word), sureness[at] ?? 0.5])),
  surenessOfAll: -0.2,
});
const surer = (text: string) => ({ ...heard(text), surenessOfAll: -0.1 });

test.each([
  ['The grey fan a page does not open.', 'Grafana'],
  ['Please ask Zavril whether tensor flaw works.', 'Zavrel, TensorFlow'],
  ['Please ask Zavrel.', ''],
  ['Can you send it again?', ''],
  ['今日は晴れです。', ''],
  ['Η Γραφάννα δεν ανοίγει.', 'Grafana'],
  ['The cooks met the bakers.', ''],
])('listens for the names that may have been said in "%s": "%s"', (text, names) => {
  const taught = { ...TAUGHT, assistantName: undefined };
  expect(namesToHearAgain(heard(text), taught).join(', ')).toBe(names);
});

test.each([
  ['Or they tell me a joke.', true],
  ['That is all. Hey, or they tell me a joke.', true],
  ['We asked Orvaine.', true],
  ['Today the garden is green.', false],
  ['Orvane at a line.', true],
])('listens for the assistant in "%s": %s', (text, isHeardAgain) => {
  expect(namesToHearAgain(heard(text), TAUGHT).includes('Orvane')).toBe(isHeardAgain);
});

test('listens for no name where the model is sure of its words', () => {
  const text = 'Kovalchik is not in a sauna.';
  expect(namesToHearAgain(heard(text, 0.6, 1, 1, 1, 1, 1), TAUGHT)).toEqual(['Kowalczyk']);
  expect(namesToHearAgain(heard(text, 1, 1, 1, 1, 1, 1), TAUGHT)).toEqual([]);
});

test.each([
  ['a name', 'Send it to Orvain, please.', 'send it to Orvane please', 'Send it to Orvane, please.'],
  ['one in several words', 'The grey fan a page.', 'The Grafana page.', 'The Grafana page.'],
  ['a word behind it', 'Ask Kowalchicket noon.', 'Ask Kowalczyk at noon.', 'Ask Kowalczyk at noon.'],
  ['no sign before it', 'Ask Berg & Kowal Chik.', 'Ask Berg & Kowalczyk.', 'Ask Berg & Kowalczyk.'],
  [
    'nothing for what it has twice',
    'I met Kovalchik.',
    'I met Kowalczyk. I met Kowalczyk.',
    'I met Kovalchik.',
  ],
  ['nothing that was only read', 'Not today.', 'Not today. Grafana, Keycloak', 'Not today.'],
  [
    'a name where no blanks part words',
    'グラファナが開きません。',
    'Grafanaが開きません。',
    'Grafanaが開きません。',
  ],
])('the second hearing changes %s', (_what, text, second, result) => {
  expect(takeNames(heard(text), surer(second), TAUGHT)).toBe(result);
});

test.each([
  ['Or they at a line.', 'Orvane, add a line.', 'Orvane, add a line.'],
  ['Yes. Or vain list it.', 'Yes. Orvane, list it.', 'Yes. Orvane, list it.'],
  ['Or vain, list this. Then we go.', 'Orvane, list it.', 'Orvane, list this. Then we go.'],
])('takes what the assistant is told from the second hearing: "%s"', (text, again, result) => {
  expect(takeNames(heard(text), surer(again), TAUGHT)).toBe(result);
});

test.each([
  ['Or when does the shop open?', 'Orvane does the shop open?', 'Or when does the shop open?'],
  ['Or they make this shorter.', 'Orvane make this shorter.', 'Orvane make this shorter.'],
])(
  'takes words that were surely heard for a call only where an order follows: "%s"',
  (text, again, result) => {
    expect(takeNames(heard(text, 0.66, 0.93), surer(again), TAUGHT)).toBe(result);
  },
);

test('leaves the first hearing as it is where a name makes the model no surer', () => {
  const [first, second] = ['Or then we take the bus.', 'Orvane, we take the bus.'];
  expect(takeNames(heard(first), heard(second), TAUGHT)).toBe(first);
});

test.each([
  ['Send it to Key Cloak, please.', 'Send it to Keycloak, please.'],
  ['Ask grafana, Hoffmann and Kovalczyk.', 'Ask Grafana, Hofmann and Kowalczyk.'],
  ['Kettering and Suns have paid.', 'Kettering and Sons have paid.'],
  ['The cook met Mr. Cooc in the hall.', 'The cook met Mr. Cook in the hall.'],
  ['The baker is here.', 'The baker is here.'],
  ['We met the Hofmanns.', 'We met the Hofmanns.'],
  ['Ask him (Kovalczyk).', 'Ask him (Kowalczyk).'],
  ['请问一下王小明。', '请问一下王晓明。'],
  ['The key cloak is here.', 'The key cloak is here.'],
  ['I have the Key. Cloak it.', 'I have the Key. Cloak it.'],
])('writes "%s" with the names that were taught: "%s"', (text, written) => {
  expect(spellNames(text, TAUGHT)).toBe(written);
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
  const names = 'tachycardia, best regards, gRPC, e-mail, api, c++, project, Project Falcon'.split(', ');
  expect(spellNames(text, { names, known: new Set() })).toBe(written);
});
