/*
 * Checks the copy button of a command with a fake service and fake timers, and the gradient ids of
 * two logo marks drawn together.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { I18nextProvider } from 'react-i18next';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { i18n } from '../../../settings/index.ts';
import { AppLogoMark } from '../brand/AppLogoMark.tsx';
import { CopyableCommand } from './index.ts';

// This runs after a failed test too, so that fake timers do not reach the next one.
afterEach(() => vi.useRealTimers());

test('a command is copied without its prompt, and says so for two seconds', async () => {
  vi.useFakeTimers();
  const service = fakeService({ writeClipboard: () => ({ success: true }) });
  render(
    <I18nextProvider i18n={i18n}>
      <CopyableCommand command="sudo apt-get install wtype" />
    </I18nextProvider>,
  );
  // The async `act` lets the promises behind the click settle, so that the button has its new
  // label before the lines below look for it.
  await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Copy command' })));
  expect(service.calls).toEqual([['writeClipboard', 'sudo apt-get install wtype']]);
  // `getByRole` throws when it finds nothing, so the call is a check by itself.
  screen.getByRole('button', { name: 'Copied' });
  await act(() => vi.advanceTimersByTimeAsync(2000));
  screen.getByRole('button', { name: 'Copy command' });
  service.stop();
});

test('two marks on one page never share a gradient', () => {
  const { container } = render(
    <>
      <AppLogoMark />
      <AppLogoMark dark />
    </>,
  );
  const ids = [...container.querySelectorAll('linearGradient')].map(({ id }) => id);
  expect(new Set(ids).size).toBe(2);
  const fills = [...container.querySelectorAll('rect[fill^="url"]')].map((tile) => tile.getAttribute('fill'));
  // The fills have to name the ids in the same order, so that each tile is painted by the gradient
  // of its own mark.
  expect(fills).toEqual(ids.map((id) => `url(#${id})`));
});
