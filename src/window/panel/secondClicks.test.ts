import { userEvent } from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { followSecondClicks } from './secondClicks.ts';

let stop: () => void;
let clicks: string[];
const element = <Name extends keyof HTMLElementTagNameMap>(tag: Name, text = '') => {
  const made = document.body.appendChild(document.createElement(tag));
  made.append(text);
  made.addEventListener('click', () => clicks.push(text));
  return made;
};

beforeEach(() => {
  document.body.replaceChildren();
  clicks = [];
  stop = followSecondClicks();
});
afterEach(() => stop());

test('the words after a double click go where its first click has put the caret', async () => {
  const text = element('input');
  const button = element('button', 'New note');
  button.addEventListener('click', ({ detail }) => detail === 1 && text.focus());
  await userEvent.dblClick(button);
  await userEvent.keyboard('two words');
  expect(text.value).toBe('two words');
});

test('a button that has come under the pointer is not pressed by the second click, but by the next one', async () => {
  const user = userEvent.setup();
  const [record, stopRecording] = [element('button', 'Record'), element('button', 'Stop')];
  const once = '[MouseLeft]';
  await user.pointer([
    { target: record, keys: once },
    { target: stopRecording, keys: once },
  ]);
  expect(clicks).toEqual(['Record']);
  await userEvent.click(stopRecording);
  expect(clicks).toEqual(['Record', 'Stop']);
});

test('what the first click has opened stays open, and a word can still be marked', async () => {
  const label = element('button', 'Label');
  const folder = element('div', 'Folder');
  folder.setAttribute('role', 'treeitem');
  for (const opened of [label, folder]) {
    opened.setAttribute('aria-expanded', 'true');
    await userEvent.dblClick(opened);
  }
  await userEvent.dblClick(element('p', 'Word'));
  expect(clicks).toEqual(['Label', 'Folder', 'Word', 'Word']);
});

test('a menu that opens at the press, and closes at one beside it, hears of one press', async () => {
  const pressed = vi.fn();
  document.addEventListener('pointerdown', pressed);
  const more = element('button', 'More');
  // As menus do, so that no "mousedown" follows
  more.addEventListener('pointerdown', (press) => press.preventDefault());
  const once = '[MouseLeft]';
  await userEvent.pointer([
    { target: more, keys: once },
    { target: document.body, keys: once },
  ]);
  expect(pressed).toHaveBeenCalledTimes(1);
  document.removeEventListener('pointerdown', pressed);
});
