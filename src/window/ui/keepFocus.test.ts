import { beforeEach, expect, test, vi } from 'vitest';
import { keepFocus } from './keepFocus.ts';
import { isFocusFree } from './kit/keys/freeFocus.ts';

keepFocus();
beforeEach(() => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  document.body.innerHTML = `
    <button>Before</button>
    <section><p><button id="download">Download</button></p><button disabled>Cancel</button><button>Open</button></section>
    <div id="layer"><button>Close</button></div>`;
});

const focused = () => document.activeElement?.textContent;
const untilSettled = () => new Promise((resolve) => setTimeout(resolve, 100));

test('the focus of a button that goes away passes to what stands in its place', async () => {
  const button = document.querySelector<HTMLElement>('#download');
  button?.focus();
  button?.parentElement?.replaceChildren('Downloaded');
  await untilSettled();
  expect([focused(), isFocusFree()]).toEqual(['Open', true]);
  document.querySelector<HTMLElement>('button')?.focus();
  expect(isFocusFree()).toBe(false);
});

test('after a click the space bar does not press what stands in the place of the button that is gone', async () => {
  const next = document.querySelector<HTMLElement>('section > :last-child') ?? document.body;
  const matches = next.matches.bind(next);
  vi.spyOn(next, 'matches').mockImplementation((rule) => rule !== ':focus-visible' && matches(rule));
  const focus = vi.spyOn(next, 'focus');
  const button = document.querySelector<HTMLElement>('#download');
  button?.focus();
  button?.remove();
  await untilSettled();
  expect(focus).toHaveBeenCalledOnce();
  expect([document.activeElement, isFocusFree()]).toEqual([document.body, true]);
});

test('a button that takes no press while it works has the focus again when it is done', async () => {
  const button = document.querySelector<HTMLButtonElement>('#download');
  if (!button) throw new Error('No button');
  button.focus();
  button.disabled = true;
  await Promise.resolve();
  // As a browser does at its next picture
  button.blur();
  button.disabled = false;
  await untilSettled();
  expect(focused()).toBe('Download');
});

test('the focus of a row that is deleted passes to the next one', async () => {
  document.body.innerHTML =
    '<ul><li><button>1</button></li><li><button>2</button></li><li><button>3</button></li></ul>';
  const row = document.querySelectorAll('li')[1];
  row?.querySelector('button')?.focus();
  row?.remove();
  await untilSettled();
  expect(focused()).toBe('3');
});

test('the focus of a text that goes away passes to no other field, which the next keys would change', async () => {
  document.body.innerHTML = '<input><textarea></textarea><button>Folder</button>';
  const text = document.querySelector('textarea');
  text?.focus();
  text?.remove();
  await untilSettled();
  expect(focused()).toBe('Folder');
});

test('the focus of a chat that closes passes to the field that leads to it, and not to an action below', async () => {
  document.body.innerHTML =
    '<main><div><textarea readonly></textarea><button>Draft an email</button></div><section><textarea></textarea></section></main>';
  const chat = document.querySelector('section');
  chat?.querySelector('textarea')?.focus();
  chat?.remove();
  await untilSettled();
  expect(document.activeElement).toBe(document.querySelector('textarea'));
});

test('with a layer the focus goes back to where it was opened, though that is gone too', async () => {
  const opener = document.querySelector<HTMLElement>('#download');
  opener?.focus();
  document.body.insertAdjacentHTML('beforeend', '<div role="menu"><button>Delete</button></div>');
  const menu = document.querySelector('[role=menu]');
  menu?.querySelector('button')?.focus();
  menu?.remove();
  opener?.remove();
  await untilSettled();
  expect(focused()).toBe('Open');
});

test('whoever moves the focus himself is left alone, and so is a layer that closes', async () => {
  const button = document.querySelector<HTMLElement>('#download');
  button?.focus();
  button?.remove();
  document.querySelector<HTMLElement>('button')?.focus();
  await untilSettled();
  expect(focused()).toBe('Before');

  const layer = document.querySelector<HTMLElement>('#layer');
  layer?.querySelector('button')?.focus();
  layer?.remove();
  await untilSettled();
  expect(document.activeElement).toBe(document.body);
});

test('whoever presses a button above his text with the mouse writes on, also after its menu', async () => {
  document.body.innerHTML =
    '<div class="note-head"><button>Label</button></div><textarea class="note-title"></textarea><div role="menu"><input></div>';
  const [button, text] = [document.querySelector('button'), document.querySelector('textarea')];
  const press = (element: Element | null = button) => {
    element?.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }));
    return element?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
  };
  expect(press()).toBe(true);
  text?.focus();
  expect(press()).toBe(false);
  const field = document.querySelector('input');
  field?.focus();
  expect(press(field)).toBe(true);
  button?.focus(); // as a menu does that closes
  await untilSettled();
  expect(document.activeElement).toBe(text);
  text?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }));
  button?.focus();
  await untilSettled();
  expect(document.activeElement).toBe(button);
});
