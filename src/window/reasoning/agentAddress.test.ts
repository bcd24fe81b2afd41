/*
 * Checks which transcripts hearOrder takes for an order to the assistant and which it leaves as
 * dictated text. Most cases go through heard, which drops the rule and returns the order, or
 * through isOrder, which reduces that to whether there is one. Cases that depend on the spoken
 * language or on taught words call hearOrder directly, as the helpers pass neither. Many rows
 * stand beside a close opposite, so a looser rule that wins one row can tip its neighbour. The
 * tests keep no state, so their order is free.
 */
import { expect, it } from 'vitest';
import type { Snippet } from '../../shared/bridge/dictionary.ts';
import { hearOrder } from './agentAddress.ts';

/**
 * Without the last argument a name that merely sounds alike may count, as when the engine was
 * never told to listen for it.
 */
const heard = (text: string, agentName: string, snippets: Snippet[] = [], isNameSpelledRight = false) =>
  hearOrder({ text, agentName, snippets, isNameSpelledRight }).order;
/**
 * Null means that the words are written as text. A bare "Hey Velmor" still yields an order object,
 * so it counts as one.
 */
const isOrder = (...spoken: Parameters<typeof heard>) => heard(...spoken) !== null;

// The command is what stands before and behind the address, with each run of blanks made one. "Vel
// mor," matches because up to two words are joined before they are compared, and "Velmar" is one
// letter off, the limit for a name of six. "Hey Velmor" leaves nothing over, so the whole text
// comes back.
it.each([
  ['Hey Velmor, send  the\nemail', 'send the email'],
  ['Done. Velmor summarize this', 'Done. summarize this'],
  ['Velmar, summarize this', 'summarize this'],
  ['Vel mor, can you summarize this?', 'can you summarize this?'],
  ['That is all, Velmor, make it shorter.', 'That is all, make it shorter.'],
  ['Hello Velmor, what does this mean?', 'what does this mean?'],
  ['Velmor, przetłumacz to.', 'przetłumacz to.'],
  ['Hey Velmor, gör det kortare.', 'gör det kortare.'],
  ['Also, hallo Velmor schreib', 'Also, schreib'],
  ['ねぇ、Velmor、メールを送って', 'メールを送って'],
  ['你好velmor写信', '写信'],
  ['يا Velmor ، اكتب', 'اكتب'],
  ['Hey Velmor', 'Hey Velmor'],
])('hears a command in "%s"', (transcript, command) => {
  // A missed address gives undefined here, which equals no expected text, so the row fails instead
  // of throwing.
  expect(heard(transcript, 'Velmor')?.command).toBe(command);
});

// As the speech model writes them
it.each([
  ['Or vain, write a short poem about the sea.', true],
  ['Hey Orvin, fix the grammar in this paragraph.', true],
  ['Hey orvain, fix the grammar in this paragraph.', true],
  ['That is all for today, or vain, make this shorter.', true],
  ['Orvane is the program that I use for dictation.', false],
  ['Orvane wrote the minutes of the last meeting.', false],
  ['Orvane translated the whole manual.', false],
  ['Hei Orvane, schreibe eine kurze Absage.', true],
  ['Orvane can also translate what you say.', false],
  ['Orvane, the company from Ashford, has sent an offer.', false],
  ['Orvane, who wrote the minutes, was there.', false],
  ['Orvane, who wrote the minutes was there.', false],
  ['Orvane, who invented the printing press.', true],
  ['Orvane, when was Mozart born.', true],
  ['I had lunch with my brother, Orvane, who lives in Berlin.', false],
  ['I asked my brother, Orvane, how long the trip takes.', false],
  ['That is all, Orvane, who wrote this?', true],
  ['Orvane, when I need it, is quick.', false],
  ['Orvane, Northlight and two other companies took part.', false],
  ['Orvane escribe las actas de nuestras reuniones.', false],
  ['Orvane test results are on the second page.', false],
  ['Hello Orvane help desk, my microphone is not found.', false],
  ['Hey Orvane, drafta reply that says no.', true],
  ['Orvane, meghalist of all names.', true],
  ['Orvane, jot down milk, eggs and butter.', true],
  ['Orvane pull up my notes from last Friday.', true],
  ['Orvane took the notes for us.', false],
  ['Hey Orvane, I need a polite way to say no.', true],
  ['Okay, Orvane, which I installed last week, works well.', false],
  ['Orvane helps the team.', false],
  ['Orvane, notier dir, dass der Klempner kommt.', true],
  ['Orvane, ajoute une ligne sur le parking.', true],
  ['Orvane, hazlo más corto.', true],
  ['Orvane, убери последнее предложение.', true],
  ['Orvane، أضف سطرا عن موقف السيارات.', true],
  ['Orvane، للأسف، تعطل أثناء العرض.', false],
  ['Orvane, unfortunately, crashed during the demo.', false],
  ['Orvane, que instalé la semana pasada, funciona bien.', false],
  ['Orvane korrigiere die Rechtschreibung.', true],
  ['Orvane korrigiert die Rechtschreibung.', false],
  ['K Orvane, find a shorter title.', true],
  ['Orvane list everything that I have to buy.', true],
  ['Orvane, direct the grammar, please.', true],
  ['Orvane, direct the grammar, please. It is for school.', true],
  ['Orvane, corregir esta carta, por favor.', true],
  ['Orvane, Grammatik gerade rücken, bitte.', true],
  ['Orvane, the blue folder, please.', true],
  ['Orvane, das klingt zu hart, schreib es netter.', true],
  ['Orvane, ich will ihm schreiben, dass die Heizung kaputt ist.', true],
  ['Orvane, una lista de la compra para una paella.', true],
  ['Vale, Orvane, ahora lo mismo en inglés.', true],
  ['Bueno, Orvane, escribe una respuesta corta.', true],
  ['Install Orvane, restart the computer and sign in.', false],
  ['Öffne Orvane, wähle dein Mikrofon und drücke F8.', false],
  ['With Orvane, I write twice as much.', false],
  ['Könntest du das noch kürzen, Orvane?', true],
  ["We'd love to come to the wedding, Orvane, Mention that we'll bring the kids.", true],
  ['Our new program, Orvane, saves us an hour a day.', false],
  ['Orvane the paragraph about the roof can go.', true],
  ['Orvane. Three ideas for a rainy Sunday.', true],
  ['Thanks for your help, Orvane.', false],
  ['Orvane,480的百分之十五是多少?', true],
  ['Orvane translate songs.', false],
  ['Hey Orvane translate songs.', true],
  ['Pay Orvane, remove the repetition.', true],
  ['He Orvane, write a limerick about a goat.', true],
  ['Pay Orvane, then send me the receipt.', false],
  ['I still have to pay Orvane, remind me of it tomorrow.', false],
  ['Hey Marvin, can you translate this for me?', false],
  ['Hello Orvane team, thank you for the quick answer.', false],
  ['Hello Orvane, my name is Ada, and my invoice is missing.', false],
  ['Please ask Orvane about the price of the new license.', false],
  ['Der Bauch ist weich. Organe unauffällig. Kontrolle in zwei Wochen.', false],
  ['Organe, Gefäße und Haut sind unauffällig.', false],
  ['We met on Monday. Or van drivers can park behind the house.', false],
  ['Okay, or vain hopes will be all we have.', false],
  ['Irvine, California is warm in winter.', false],
  ['Hey Irwin, can you send me the file?', false],
  ['Irvane, please call me back tomorrow.', false],
  ['Hello Orvan, how are you today?', false],
])('in "%s" somebody speaks to the assistant: %s', (transcript, isCommand) => {
  expect(isOrder(transcript, 'Orvane')).toBe(isCommand);
});

// Punctuation is stripped before names are compared: "K.I.T.T." becomes "kitt" and so equals
// "KITT". The plus signs of "C++" are symbols, not punctuation, and stay. Of "..." nothing is
// left, and a name under two characters is never heard.
it.each([
  ['K.I.T.T.', 'K.I.T.T., write a letter.', 'write a letter.'],
  ['K.I.T.T.', 'Done. Hey KITT, write a letter.', 'Done. write a letter.'],
  ['C++', 'C++, write a letter.', 'write a letter.'],
  ['...', 'Well ... write a letter.', null],
])('hears a name with signs, %s, in "%s"', (name, transcript, command) => {
  // The fallback turns a missing order into null, so that the table can state it.
  expect(heard(transcript, name)?.command ?? null).toBe(command);
});

// No blanks part these words; the change of script and the wide comma do. That comma also counts
// as the pause behind the name, so what follows it decides.
it.each([
  ['Orvane、最後の文を消して。', true],
  ['Orvane、もっと短く。', true],
  ['Orvane、例えば、自分のパソコンで動きます。', false],
  ['Orvane、BlenderとKritaは全部のパソコンに入っています。', false],
])('in "%s" somebody speaks to the assistant in Japanese: %s', (transcript, isCommand) => {
  expect(isOrder(transcript, 'Orvane')).toBe(isCommand);
});

// In the Chinese row the name follows 没有 without a pause: it is neither called, greeted, set
// between commas nor at the start of a sentence, so even a fitting verb behind it would not make
// an order.
it.each([
  ['en', 'Orvane, at least on my machine, starts in a second.', false],
  ['en', 'Orvane, in the second line, swap the names.', true],
  ['de', 'Orvane, auf unserem alten Laptop, braucht etwas länger.', false],
  ['de', 'Orvane, streich das, es passt nicht.', true],
  ['fr', 'Orvane, du moins sur ma machine, démarre en une seconde.', false],
  ['fr', 'Orvane, avant la signature, laisse une ligne vide.', true],
  ['es', 'Orvane confunde a veces las horas con los precios.', false],
  ['ru', 'Orvane, после двух обновлений, работает без сбоев.', false],
  ['ru', 'Orvane, перед подписью, оставь пустую строку.', true],
  ['zh', '没有Orvane，我写不完会议记录。', false],
])(
  'tells an aside from an order by the verb behind it in the language that was heard, %s: "%s"',
  (language, text, isCommand) => {
    expect(hearOrder({ text, agentName: 'Orvane', language }).order !== null).toBe(isCommand);
  },
);

// Unless the name is the product's own, a sentence that opens with it and a comma must go on as an
// order does; a calling word would allow more. With four letters or fewer, a name must also match
// exactly, apart from case and punctuation.
it.each([
  ['Anna, write a short answer.', true],
  ['Anna, Thursday works for me. Bring the contract, please.', false],
  ['Anna, wir sehen uns morgen.', false],
  ['Anna, schreibe ich noch einmal, ist kein Wort.', false],
])('in "%s" an assistant who is called as people are is spoken to: %s', (transcript, isCommand) => {
  expect(isOrder(transcript, 'Anna')).toBe(isCommand);
});

// The flag rejects names that are merely alike, with exceptions that the lines below try one by
// one. "Our van" is two edits from "Orvane", where one is allowed, so it gets in by its sound
// alone and is the first to go.
it('takes no other name for its own where it was listened for', () => {
  const text = 'Our van, make and model unknown, was stolen.';
  expect(isOrder(text, 'Orvane')).toBe(true);
  expect(isOrder(text, 'Orvane', [], true)).toBe(false);
  // Joined, the two words have exactly the name's letters, so this is no mere likeness and the
  // flag does not touch it.
  expect(isOrder('Or Vane, continue the story.', 'Orvane', [], true)).toBe(true);
  // Behind a greeting, a likeness made of several words is kept; a single word, as in the next
  // case, is not.
  expect(isOrder('Pay or vain, continue the story.', 'Orvane', [], true)).toBe(true);
  expect(isOrder('Orvin, continue the story.', 'Orvane', [], true)).toBe(false);
  // A calling word such as "hey" lifts the flag's check even for a single word.
  expect(isOrder('Hey Orvin, continue the story.', 'Orvane', [], true)).toBe(true);
  // Cyrillic words are exempt from the flag, since the name cannot appear there in Latin letters.
  // The next case shows that they must still resemble it.
  expect(isOrder('Орвень, напиши короткий ответ.', 'Orvane', [], true)).toBe(true);
  expect(isOrder('Иван, напиши короткий ответ.', 'Orvane', [], true)).toBe(false);
});

// Taught entries are split at blanks, so "Arvin Gerwig" also protects "Arvin" alone, and even
// "Hey" before it does not help. Teaching "Orvane" as well does not undo that.
it('takes a name that was taught for the one whose it is', () => {
  const text = 'Hey Arvin, can you send me the report?';
  const isHeard = (taughtWords: string[]) =>
    hearOrder({ text, agentName: 'Orvane', taughtWords }).order !== null;
  expect([isHeard(['Orvane']), isHeard(['Arvin Gerwig', 'Orvane'])]).toEqual([true, false]);
});

// Each row fails for its own reason: "Velmar" has no comma behind it, which a name that is only
// alike needs here; "Nova" is too short for a near match; "called" and "will" are lower-case words
// within a sentence after "He"; "A" is too short for any match.
it.each([
  ['I showed Velmor to a friend', 'Velmor'],
  ['Velmar summarize this', 'Velmor'],
  ['Nava, summarize', 'Nova'],
  ['He called, open the door.', 'Calle'],
  ['Hello clear, write it down.', 'Claire'],
  ['He will make it.', 'Will'],
  ['A thing', 'A'],
])('hears none in "%s"', (transcript, name) => {
  expect(isOrder(transcript, name)).toBe(false);
});

// A name inside a trigger's range is skipped unless it is called or greeted. A word's end includes
// its comma, so in "blue finch, review" the name ends at 11, beyond a trigger that stops with its
// last letter at 10, and is heard.
it.each([
  ['blue finch review the doc', 'blue finch review', false],
  ['hey blue finch review the doc', 'blue finch review', true],
  ['blue finch, review the doc', 'blue finch', true],
  ['はい。blue finch review。', 'blue finch review', false],
])("leaves a snippet's trigger to the snippet: %s", (transcript, trigger, isCommand) => {
  expect(isOrder(transcript, 'Blue Finch', [{ trigger, replacement: 'x' }])).toBe(isCommand);
});

// The dictated part ends before the calling word, so "Hey" is not in it. Its last comma becomes a
// full stop, a wide one "。". It is empty where nothing but fillers, openings or the name itself
// came before.
it.each([
  ['Thanks, Velmor, add a line about the price.', 'Thanks.'],
  ['I am ill.\nSee you. Hey Velmor, write an apology to Anna.', 'I am ill.\nSee you.'],
  ['We meet at nine, Velmor, write that we may be late.', 'We meet at nine.'],
  ['Wir kommen um neun. Velmor, schreibe einen Gruß.', 'Wir kommen um neun.'],
  ['明天见，Velmor，写一首诗', '明天见。'],
  ['Okay, so, Velmor, add a greeting.', ''],
  ['Good morning, Velmor, add a greeting.', ''],
  ['Velmor, Velmor, add a greeting.', ''],
  ['Velmor, add a greeting.', ''],
])('knows what was dictated before the order of "%s"', (transcript, text) => {
  // An empty string means that an order was heard with no text before it; undefined would mean no
  // order, and fails those rows too.
  expect(heard(transcript, 'Velmor')?.dictated).toBe(text);
});
