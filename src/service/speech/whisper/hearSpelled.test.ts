import { expect, test } from 'vitest';
import { createAbortError } from '../../../shared/async/abortError.ts';
import { hearSpelled } from './hearSpelled.ts';

/** A speech server that hears one text by itself, another with words that it has read, and a last one once it was shown an order. */
async function hear(
  prompt: string,
  alone: string,
  prompted: string,
  sureness = 0.9,
  shown = prompted,
  lastSureness = sureness,
  assistantName = 'Orvane',
) {
  const prompts: (string | undefined)[] = [];
  const answer = await hearSpelled(
    async ({ initialPrompt }) => {
      prompts.push(initialPrompt);
      const text = [alone, prompted, shown][prompts.length - 1] ?? '';
      const probability = prompts.length > 2 ? lastSureness : sureness;
      const words = text.split(/(?=[ .,])|(?<=Or)(?=vane)/).map((word) => ({ word, probability }));
      return { text, segments: [{ words: prompts.length > 1 ? words : [] }] };
    },
    { prompt, assistantName },
  );
  return { text: answer.success && answer.text, prompts };
}

test('the dictionary is read only for the second hearing, what shows how to write for both', async () => {
  const style = '以下是简体中文。 ';
  expect(await hear(`${style}Grafana, Kowalczyk`, 'Ask Kovalchik.', 'Ask Kowalczyk.')).toEqual({
    text: 'Ask Kowalczyk.',
    prompts: [style, `${style}Kowalczyk`],
  });
  // What sounds the same needs no other hearing
  expect(await hear(`${style}Grafana, 王晓明`, '请问一下王小明。', '')).toEqual({
    text: '请问一下王晓明。',
    prompts: [style],
  });
});

test.each([
  [
    'Or vain, prove free this chapter.',
    ' Orvane. Proofread this chapter.',
    0.9,
    'Orvane, Proofread this chapter.',
  ],
  [
    'Or vain, prove free this chapter.',
    ' Orvane. Proofread this chapter.',
    0.6,
    'Or vain, prove free this chapter.',
  ],
  ['orvane write a short letter.', ' Write a short letter.', 0.9, 'orvane write a short letter.'],
  ['Or vain people prove free.', ' Orvane people proofread.', 0.9, 'Orvane people prove free.'],
  [
    'Or then change the way I write.',
    ' Orvane changed the way I write.',
    0.9,
    'Orvane changed the way I write.',
  ],
  ['Or vain list every guest.', ' Orvane lists every guest.', 0.9, 'Orvane list every guest.'],
  ['Or vain lists every guest.', ' Orvane lists every guest.', 0.9, 'Orvane lists every guest.'],
  ['Or vain simplify this text.', ' Orvane simplifies this text.', 0.9, 'Orvane simplify this text.'],
  ['Or vain summaries section two.', ' Orvane summarize section two.', 0.9, 'Orvane summarize section two.'],
  [
    'Or vain, prove free this chapter.',
    ' Orvane. Proofread this chapter. Orvane. Proofread this chapter.',
    0.9,
    'Orvane, prove free this chapter.',
  ],
  [
    'Or vain, prove free this. Then we go home.',
    ' Orvane. Proofread this.',
    0.9,
    'Orvane, prove free this. Then we go home.',
  ],
])(
  'an order is taken as it is heard once the model knows who is called: %s',
  async (alone, prompted, sure, text) => {
    expect((await hear('', alone, prompted, sure)).text).toBe(text);
  },
);

test.each([
  ['Or vain at a line.', ' Orvane at a line.', ' Orvane, add a line.', 0.95, 'Orvane, add a line.'],
  ['Or vain at a loss.', ' Orvane at a loss.', ' Orvane, add a loss.', 0.9, 'Orvane at a loss.'],
  ['Or vain at home.', ' Orvane at home.', ' Orvane at home.', 0.95, 'Orvane at home.'],
  ['Or vain ride home.', ' Orvane. Bride a home.', ' Or a bride home.', 0.95, 'Orvane, Bride a home.'],
  ['Or vain fix it.', ' Orvane fixed it.', ' Orvane, fix it.', 0.95, 'Orvane fixed it.'],
  ['Or vain suggests it.', ' Orvane suggests it.', ' Orvane suggests it.', 0.7, 'Orvane, suggest it.'],
  ['Or vain, forecast it.', ' Orvane. Forecast it.', ' Orvane, format it.', 0.95, 'Orvane, format it.'],
])(
  'an order that sounds like something else must surely be one: %s',
  async (alone, prompted, shown, sure, text) => {
    expect(await hear('', alone, prompted, sure, shown)).toEqual({
      text,
      prompts: ['', 'Orvane.', 'Orvane, add this.'],
    });
  },
);

test('an order counts where the first hearing has lost it in words that begin like the name, and nothing else does', async () => {
  const heard = 'Or they incorrect my spelling.';
  expect((await hear('', heard, ' Orvane, correct my spelling.')).text).toBe('Orvane, correct my spelling.');
  expect((await hear('', heard, ' Orvane incorrect my spelling.')).text).toBe(heard);
});

test('an order behind a name that the model doubts counts if a whole window makes it sure', async () => {
  const hearAs = (sure: number) =>
    hear('', 'For vain, list it.', ' Orvane, list it.', 0.5, ' Orvane, list it.', sure);
  expect((await hearAs(0.8)).text).toBe('Orvane, list it.');
  expect((await hearAs(0.6)).text).toBe('For vain, list it.');
});

test.each([
  [
    'Orvane',
    'Yes. Or vain at a line.',
    ' Yes. Orvane at a line.',
    ' Yes, add a line.',
    'Yes. Orvane at a line.',
  ],
  ['Orvane', 'Or vain costs a lot.', ' Orvane costs a lot.', ' Orvane costs a lot.', 'Orvane costs a lot.'],
  [
    'Orvane',
    'Or vain at Kowalchik.',
    ' Orvane at Kowalczyk.',
    ' Orvane, add Kowalchik.',
    'Orvane, add Kowalczyk.',
  ],
  [
    'Blue Finch',
    'Blue fin at a line.',
    ' Blue Finch at a line.',
    ' Blue Finch, add a line.',
    'Blue Finch, add a line.',
  ],
])('what was said stays whole when %s is shown an order: %s', async (name, alone, prompted, shown, text) => {
  const sure = shown.includes('costs') ? 0.7 : 0.98;
  expect((await hear('Kowalczyk', alone, prompted, sure, shown, sure, name)).text).toBe(text);
});

test.each([
  ['german', 'Hier ist die Rechnung.', 'Hier ist die Rechnung.'],
  ['english', 'She has Tachycardia.', 'She has tachycardia.'],
])('words that were taught in small letters are written in %s: %s', async (language, text, written) => {
  const ask = async () => ({ text, language });
  expect(await hearSpelled(ask, { prompt: 'rechnung, tachycardia' })).toMatchObject({ text: written });
});

test('a sentence may end in the name', async () => {
  const heard = await hear('', 'We all like or vain. It is quick.', ' We all like Orvane. It is quick.');
  expect(heard.text).toBe('We all like Orvane. It is quick.');
});

test('who is asked about the assistant is not taken for it', async () => {
  const heard = 'Ivan, ask Orvane about it.';
  expect((await hear('', heard, ' Orvane, ask Orvane about it.', 0.5)).text).toBe(heard);
});

test('an order that was heard without the rest replaces nothing', async () => {
  const heard = 'For vain, list it. Then we all go home.';
  const again = ' Orvane, list it. Then we all go home.';
  expect((await hear('', heard, again, 0.5, ' Orvane, list it.', 0.9)).text).toBe(heard);
});

test('an order stays where the second hearing has read other names alone', async () => {
  const heard = await hear('Kowalczyk', 'Orvane write to Kovalchik.', ' Or vain write to Kowalczyk.');
  expect(heard).toEqual({ text: 'Orvane write to Kowalczyk.', prompts: ['', 'Kowalczyk'] });
});

test('what was heard stays where the server ends before it has heard it again, and not where the user does', async () => {
  const hearUntil = (failure: Error) =>
    hearSpelled(
      async ({ initialPrompt }) => {
        if (initialPrompt) throw failure;
        return { text: 'Or vain, list it.' };
      },
      { assistantName: 'Orvane' },
    );
  expect(await hearUntil(new Error('whisper-server ended'))).toMatchObject({ text: 'Or vain, list it.' });
  await expect(hearUntil(createAbortError())).rejects.toThrow('aborted');
});
