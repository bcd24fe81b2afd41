/*
 * Runs hearSpelled against a made-up speech server and checks two things: the text that comes out,
 * and the prompts that the server was asked with. The number of prompts tells whether a second
 * hearing was needed, and their wording which names it was for. The server goes by the order of
 * the calls and not by the sound, so the first question gets the doubtful text and a later one the
 * surer text.
 */
import { expect, test } from 'vitest';
import { createAbortError } from '../../../shared/async/abortError.ts';
import { hearSpelled } from './hearSpelled.ts';

/** A speech server that hears one text by itself, and another with names that it has read. It isn't sure of the first. */
async function hear(
  taughtWords: string[],
  alone: string,
  prompted = '',
  assistantName = 'Orvane',
  style = '',
) {
  const prompts: (string | undefined)[] = [];
  const answer = await hearSpelled(
    async ({ initialPrompt }) => {
      prompts.push(initialPrompt);
      // The prompt has been pushed already, so a length of 1 is the first hearing. At 0.5 its
      // words are open to doubt, and at 0.9 the second hearing can win.
      const [text, probability] = prompts.length > 1 ? [prompted, 0.9] : [alone, 0.5];
      // Splits before each blank, so that the words carry it in front and together give the text
      // again.
      const words = text.split(/(?= )/).map((word) => ({ word, probability }));
      return { text, segments: [{ words, avg_logprob: Math.log(probability) }] };
    },
    { style, taughtWords, assistantName },
  );
  return { text: answer.success && answer.text, prompts };
}

test('the dictionary is read only for the second hearing, what shows how to write for both', async () => {
  const style = '以下是简体中文。';
  // Grafana is missing from the second prompt because nothing that was heard sounds like it.
  expect(await hear(['Grafana', 'Kowalczyk'], ' Ask Kovalchik.', ' Ask Kowalczyk.', 'Orvane', style)).toEqual(
    {
      text: 'Ask Kowalczyk.',
      prompts: [style, `${style} Kowalczyk`],
    },
  );
  // What sounds the same needs no other hearing
  expect(await hear(['Grafana', 'Keycloak'], ' Ask for the Key Cloak.', '', 'Blue Finch')).toEqual({
    text: 'Ask for the Keycloak.',
    prompts: [''],
  });
});

test.each([
  ['Orvane', 'Or they at a line.', 'Orvane, add a line.'],
  ['Blue Finch', 'Blue fin at a line.', 'Blue Finch, add a line.'],
])('whoever may have called %s is heard again with that in mind: %s', async (name, alone, prompted) => {
  // The prompt begins with a blank because the style is empty and the blank behind it stays. No
  // dictionary word was listed, so no full stop stands before the call.
  expect(await hear([], ` ${alone}`, ` ${prompted}`, name)).toEqual({
    text: prompted,
    prompts: ['', ` ${name}, add this.`],
  });
});

test('the name of a firm is no list of names', async () => {
  // Were the entry split at its comma, "Smith" could be taken for a taught "Smyth" and written so.
  const text = 'We wrote to Smith. Ask Smith, Jonas and Co.';
  expect((await hear(['Smyth, Jonas & Co'], ` ${text}`)).text).toBe(text);
});

test('names and an order are heard in one go', async () => {
  const heard = await hear(['Grafana', 'Kowalczyk'], ' Or they ask Kovalchik.', ' Orvane, ask Kowalczyk.');
  // Dictionary words come first and the call last, joined by a full stop, so one more question
  // serves both.
  expect(heard).toEqual({ text: 'Orvane, ask Kowalczyk.', prompts: ['', ' Kowalczyk. Orvane, add this.'] });
});

test.each([
  ['german', 'Hier ist die Rechnung.', 'Hier ist die Rechnung.'],
  ['english', 'She has Tachycardia.', 'She has tachycardia.'],
])('words that were taught in small letters are written in %s: %s', async (language, text, written) => {
  // The language in the answer decides: German nouns keep their capital although "rechnung" was
  // taught in small letters, while the English word loses it.
  const ask = async () => ({ text, language });
  expect(await hearSpelled(ask, { taughtWords: ['rechnung', 'tachycardia'] })).toMatchObject({
    text: written,
  });
});

test('what was heard stays where the server ends before it has heard it again, and not where the user does', async () => {
  // No style is given, so the first prompt is empty and gets an answer. Only the second hearing
  // has a prompt, and fails.
  const hearUntil = (failure: Error) =>
    hearSpelled(
      async ({ initialPrompt }) => {
        if (initialPrompt) throw failure;
        return { text: 'Or vain, list it.' };
      },
      { assistantName: 'Orvane' },
    );
  expect(await hearUntil(new Error('whisper-server ended'))).toMatchObject({ text: 'Or vain, list it.' });
  // An abort has to be passed on; if it were treated like a server that ended, the user would
  // still get the text that he had stopped.
  await expect(hearUntil(createAbortError())).rejects.toThrow('aborted');
});
