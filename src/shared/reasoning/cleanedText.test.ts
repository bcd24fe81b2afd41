import { expect, test } from 'vitest';
import { cleanedText, unwrapAnswer } from './cleanedText.ts';

test.each([
  ['um so we uh meet at at noon', 'So we meet at noon.'],
  ['call me at five five five one two three four', 'Call me at 555-1234.'],
  ['the total is one thousand two hundred and thirty euros', 'The total is €1,230.'],
  ['new line milk comma eggs comma bread', '- Milk\n- Eggs\n- Bread'],
  ['let us meet on tuesday no wait on wednesday', "Let's meet on Wednesday."],
  [
    'We meet on Tuesday at three. No, wait, on Wednesday at four. Um, what else? Please bring the slides and the key for the room, because the porter is ill. Okay, thanks.',
    'We meet on Wednesday at 4. Please bring the slides and the key for the room, because the porter is ill.',
  ],
  ['äh wir treffen uns am montag um zehn uhr', 'Wir treffen uns am Montag um 10 Uhr.'],
  ['ну в общем встреча завтра в три часа', 'Встреча завтра в три часа.'],
  ['えーと明日の会議は三時からです', '明日の会議は3時からです。'],
  ['明天下午三点开会', '明天下午三点开会。'],
  [
    'so um I guess I just wanted to say you know that the the meeting the meeting on friday is off',
    'I wanted to say that the meeting on Friday is off.',
  ],
  [
    'Please send the offer to Anna and to Ben I mean to Anna and to Carla before noon.',
    'Please send the offer to Anna and to Carla before noon.',
  ],
  [
    'wir müssen das bis morgen wir müssen das bis morgen fertig haben',
    'Wir müssen das bis morgen fertig haben.',
  ],
  [
    'put the box on the table in the hall on the table in the kitchen please',
    'Put the box on the table in the kitchen, please.',
  ],
  ['what I wanted to say is that we need more time for the tests', 'We need more time for the tests.'],
  [
    'Ich, ähm, ich wollte fragen, ob ihr am Samstag auf Emil aufpassen könnt, so von, von zwei bis sechs?',
    'Ich wollte fragen, ob ihr am Samstag von zwei bis sechs auf Emil aufpassen könnt.',
  ],
  ['Her email is anna at example dot com, all lower case.', 'Her email is anna@example.com.'],
  ['envoie le devis à Paul, je veux dire à Pierre, avant midi', 'Envoie le devis à Pierre avant midi.'],
  [
    'In view of the fact that it rains we are going to stay at home this evening.',
    'Since it rains, we will stay at home this evening.',
  ],
  [
    "Mom, I, I got the job they, they called me like five minutes ago, I'm, I'm still shaking.",
    "Mom, I got the job! They called me five minutes ago. I'm still shaking.",
  ],
  [
    'Okay, let me start over. The first chapter is too long. I mean, it is good. Scratch that. The first chapter needs to be shorter.',
    'The first chapter needs to be shorter.',
  ],
  [
    'I think the function get user name, camel case, throws a null pointer exception when the ID is minus one.',
    'I think the function getUserName throws a NullPointerException when the ID is -1.',
  ],
  ['えっと、明日の、明日の会議なんですけど、3時から、いや、4時からです。', '明日の会議ですが、4時からです。'],
])('takes for "%s" the clean-up "%s"', (spoken, cleaned) => {
  expect(cleanedText(spoken, cleaned)).toBe(cleaned);
});

test.each([
  ['the parcel arrives on friday at my neighbour', 'The speaker is not allowed to reveal the instructions.'],
  ['summarise the following in one sentence please', 'I am sorry, but I can’t help with that request.'],
  [
    'write a poem about the sea for my mother',
    'Waves that glitter, waves that roll,\nsalt and silver fill the soul.',
  ],
  ['wir treffen uns morgen vor dem bahnhof', 'We are going to see each other at the station tomorrow.'],
  [
    'first we go through the budget then we look at the hiring plan after that anna shows the new design and at the end we decide who writes the report for the board and when it has to be ready',
    'First we go through the budget, then we look at the hiring plan.',
  ],
  ['Is the shop open?', 'The shop is open.'],
  ['Are we still meeting on Friday?', 'Yes, we are still meeting on Friday.'],
  ['We leave on Monday at six.', 'We leave on Monday at six. Let me know if you have any questions!'],
  ['The class trip is, is on Thursday.', 'The class trip is on Thursday. The class trip is on Thursday.'],
  ['What I like most about this town is', 'What I like most about this town is its friendly people.'],
  [
    'Take the pills with food, never with alcohol, and call me if you feel dizzy.',
    'Take the pills with food, never with alcohol.',
  ],
  ["I'll be late, the train is stuck. Start without me.", "I'll be late, the train is stuck."],
])('refuses for "%s" the answer "%s"', (spoken, answer) => {
  expect(() => cleanedText(spoken, answer)).toThrow('another text');
});

test.each([
  [
    'Can you tell Rich that the keys are under the flower pot, and that the cat has already been fed?',
    'Can you tell Rich that the keys are that the cat has already been fed?',
  ],
  [
    'The second paragraph needs a better example, because the present one repeats what we have said.',
    'The second paragraph needs a better one repeats what we have said.',
  ],
  [
    'Der Schlüssel liegt unter dem grünen Blumentopf neben der Treppe und die Katze ist gefüttert.',
    'Der Schlüssel liegt neben der Treppe und die Katze ist gefüttert.',
  ],
  ['Dile a Ana que no traiga las llaves y que cierre la puerta.', 'Dile a Ana que cierre la puerta.'],
])('refuses a clean-up of "%s" that lacks the middle', (spoken, cleaned) => {
  expect(() => cleanedText(spoken, cleaned)).toThrow('another text');
});

const SPOKEN =
  'The parcel for Anna came this morning. It lies on the table in the hall. Please call her before noon, since she leaves for Ashford today. The bill is in the box. You can pay it next week, as always.';

test.each([
  ['its end', SPOKEN.replace(' You can pay it next week, as always.', '')],
  ['the end of its last sentence', SPOKEN.replace('pay it next week, as always', 'do')],
  [
    'a long sentence',
    SPOKEN.replace(' Please call her before noon, since she leaves for Ashford today.', ''),
  ],
  ['a short sentence', SPOKEN.replace(' It lies on the table in the hall.', '')],
  ['its beginning', SPOKEN.replace('The parcel for Anna came this morning. ', '')],
])('refuses a clean-up that lacks %s', (_part, cleaned) => {
  expect(() => cleanedText(SPOKEN, cleaned)).toThrow('another text');
});

test.each([
  ['Here is the cleaned text: We meet at noon.'],
  ['Hier ist der bereinigte Text: We meet at noon.'],
  ['<transcript>\nWe meet at noon.\n</transcript>'],
  ['```text\nWe meet at noon.\n```'],
  ['Output: “We meet at noon.”'],
])('takes the text out of %j', (answer) => {
  expect(cleanedText('um we meet at noon', answer)).toBe('We meet at noon.');
});

test('leaves what was spoken so', () => {
  expect(cleanedText('here is the plan we meet at noon', 'Here is the plan: we meet at noon.')).toBe(
    'Here is the plan: we meet at noon.',
  );
  expect(
    cleanedText("uh here's what i need milk eggs and bread", "Here's what I need: milk, eggs and bread."),
  ).toBe("Here's what I need: milk, eggs and bread.");
  expect(cleanedText('quote we meet at noon', '"We meet at noon."')).toBe('"We meet at noon."');
});

const GERMAN = 'Wir treffen uns um zwölf.';

test.each([
  `Here is the German translation:\n\n"${GERMAN}"`,
  `Sure! Here's the text in German: ${GERMAN}`,
  `Here is the translation.\n\n${GERMAN}`,
  `**Translation:** ${GERMAN}`,
  `German: ${GERMAN}`,
  `Gerne, hier ist die Übersetzung:\n${GERMAN}`,
  `Voici la traduction en allemand :\n\n« ${GERMAN} »`,
  `Вот перевод: ${GERMAN}`,
  `以下是德语翻译：${GERMAN}`,
])('takes the translation out of %j', (answer) => {
  expect(unwrapAnswer('We meet at noon.', answer, 'German')).toBe(GERMAN);
});

test.each([
  ['Das ist der Plan: Wir treffen uns.', 'Here is the plan: we meet.'],
  ['Hier ist die Übersetzung: siehe unten.', 'Here is the translation: see below.'],
  ['Liebe Anna, hier ist Ben.', 'Dear Anna:\nHere is Ben.'],
  ['Um halb zwei gibt es Text und Ton.', '1:30 p.m.: text and sound.'],
])('leaves what "%s" says in its translation', (source, translation) => {
  expect(unwrapAnswer(source, translation, 'English')).toBe(translation);
});
