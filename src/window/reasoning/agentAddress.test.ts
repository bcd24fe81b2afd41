import { expect, it } from 'vitest';
import { detectAgentName, stripAgentAddress } from './agentAddress.ts';

it.each([
  ['Hey Velmor, send  the\nemail', 'auto', 'send the email'],
  ['Done. Velmor summarize this', 'en', 'Done. summarize this'],
  ['Velmar summarize this', 'en', 'summarize this'],
  ['Vel mor summarize this', 'en', 'summarize this'],
  ['Also, hallo Velmor schreib', 'de-AT', 'Also, schreib'],
  ['ねぇ、Velmor、メールを送って', 'ja', 'メールを送って'],
  ['你好velmor写信', 'zh-TW', '写信'],
  ['يا Velmor ، اكتب', 'ar', 'اكتب'],
  ['Hey Velmor', 'en', 'Hey Velmor'],
])('hears a command in "%s"', (transcript, language, command) => {
  expect(detectAgentName(transcript, 'Velmor', language)).toBe(true);
  expect(stripAgentAddress(transcript, 'Velmor', language)).toBe(command);
});

it.each([
  ['I showed Velmor to a friend', 'Velmor'],
  ['Vilmar summarize', 'Velmor'],
  ['Nava summarize', 'Nova'],
  ['A thing', 'A'],
  ['Also, hallo Velmor schreib', 'Velmor'],
  ['ねぇ、Velmor、メールを送って', 'Velmor'],
])('hears none in "%s"', (transcript, name) => {
  expect(detectAgentName(transcript, name, 'auto')).toBe(false);
});

it.each([
  ['blue finch review the doc', 'blue finch review', 'en', false],
  ['hey blue finch review the doc', 'blue finch review', 'en', true],
  ['blue finch, review the doc', 'blue finch', 'en', true],
  ['はい。blue finch review。', 'blue finch review', 'ja', false],
])("leaves a snippet's trigger to the snippet: %s", (transcript, trigger, language, isCommand) => {
  expect(detectAgentName(transcript, 'Blue Finch', language, [{ trigger, replacement: 'x' }])).toBe(
    isCommand,
  );
});
