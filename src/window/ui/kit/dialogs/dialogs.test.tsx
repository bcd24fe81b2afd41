import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { type ComponentProps, type ComponentType, useState } from 'react';
import { I18nextProvider } from 'react-i18next';
import { expect, onTestFinished, test, vi } from 'vitest';
import { followSecondClicks } from '../../../panel/secondClicks.ts';
import { i18n } from '../../../settings/i18n.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../menus/index.ts';
import { ConfirmDialog, Dialog, DialogContent, DialogTitle, useDialogs } from './index.ts';

function ask(props: Partial<ComponentProps<typeof ConfirmDialog>> = {}) {
  const calls: string[] = [];
  const note = (name: string) => (value?: unknown) =>
    void calls.push(value === undefined ? name : `${name} ${value}`);
  const dialog = (open: boolean) => (
    <I18nextProvider i18n={i18n}>
      <ConfirmDialog
        open={open}
        title={open ? 'Delete the note?' : ''}
        onOpenChange={note('open')}
        onConfirm={note('confirm')}
        onCancel={note('cancel')}
        {...props}
      />
    </I18nextProvider>
  );
  const { rerender } = render(dialog(true));
  return { calls, close: () => rerender(dialog(false)) };
}
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test.each<[how: string, answer: () => unknown, calls: string[]]>([
  ['the confirm button', () => press('Confirm'), ['confirm', 'open false']],
  ['the cancel button', () => press('Cancel'), ['cancel', 'open false']],
  ['the close button', () => press('Close'), ['open false']],
  ['Escape', () => fireEvent.keyDown(document.body, { key: 'Escape' }), ['open false']],
])('a question is answered by %s', (_how, answer, expected) => {
  const { calls } = ask();
  answer();
  expect(calls).toEqual(expected);
});

test.each<[kind: string, props: Parameters<typeof ask>[0], focused: string]>([
  ['plain', {}, 'Confirm'],
  ['destructive', { variant: 'destructive' }, 'Cancel'],
  ['not yet answerable', { confirmDisabled: true }, 'Cancel'],
  ['longer', { children: <input aria-label="Name" /> }, 'Name'],
])('a %s question opens with the focus where Enter does no harm', (_kind, props, focused) => {
  ask(props);
  const element = document.activeElement;
  expect(element?.getAttribute('aria-label') ?? element?.textContent).toBe(focused);
});

test('a dialog that fades away keeps its text and hears no second press', () => {
  const style = document.createElement('style');
  style.textContent =
    '[data-state="open"] { animation-name: enter } [data-state="closed"] { animation-name: leave }';
  document.head.append(style);
  const { calls, close } = ask();
  press('Confirm');
  close();
  expect(screen.getByRole('heading').textContent).toBe('Delete the note?');
  press('Confirm');
  expect(calls).toEqual(['confirm', 'open false']);
  style.remove();
});

test('a new question keeps nothing of the one before', () => {
  const { result } = renderHook(useDialogs);
  const onConfirm = () => undefined;
  const { showConfirmDialog, hideConfirmDialog } = result.current;
  act(() =>
    showConfirmDialog({ title: 'Delete?', variant: 'destructive', confirmText: 'Delete', onConfirm }),
  );
  act(() => showConfirmDialog({ title: 'Continue?', onConfirm }));
  expect(result.current.confirmDialog).toEqual({ open: true, title: 'Continue?', onConfirm });
  act(() => hideConfirmDialog());
  expect(result.current.confirmDialog).toMatchObject({ open: false, title: '' });
  expect(result.current.showConfirmDialog).toBe(showConfirmDialog);
});

function Asking() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Choose</DialogTitle>
          <input type="checkbox" />
        </DialogContent>
      </Dialog>
    </>
  );
}
const Choosing = () => (
  <Popover modal>
    <PopoverTrigger>Open</PopoverTrigger>
    <PopoverContent>
      <input type="checkbox" />
    </PopoverContent>
  </Popover>
);

test.each<[kind: string, Layer: ComponentType, under: string]>([
  ['dialog', Asking, '.kit-dialog-overlay'],
  ['popover', Choosing, 'html'],
])('a %s that two clicks have opened stays open, also at the next key', async (_kind, Layer, under) => {
  vi.useFakeTimers();
  onTestFinished(followSecondClicks());
  onTestFinished(() => void vi.useRealTimers());
  render(<Layer />);
  async function click(on: Element, detail: number) {
    fireEvent.pointerDown(on, { button: 0 });
    fireEvent.mouseDown(on, { detail });
    fireEvent.click(on, { detail });
    await act(() => vi.advanceTimersByTimeAsync(100));
  }
  await click(screen.getByRole('button'), 1);
  await click(document.querySelector(under) as Element, 2);
  // As the space bar does it
  fireEvent.click(screen.getByRole('checkbox'));
  await act(() => vi.advanceTimersByTimeAsync(100));
  screen.getByRole('checkbox');
});
