/*
 * Drives the toasts through a small page inside ToastProvider, with DictationErrorToast as the
 * error card and a fake service to answer the bridge. Page hands its toast function out through
 * raise, so a test can raise a notice directly, while service.push plays an event from the service
 * and service.calls records what was asked of it. Each test calls openPage first, because raise
 * and service are unset until then.
 */
import { act, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { I18nextProvider } from 'react-i18next';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { i18n } from '../../../settings/index.ts';
import { type ToastOptions, ToastProvider, useToast } from '../../kit/toasts/index.ts';
import { DictationErrorToast } from './DictationErrorToast.tsx';
import { useMainProcessNotifications } from './useMainProcessNotifications.tsx';
import { useSpokenToasts } from './useSpokenToasts.ts';

let service: ReturnType<typeof fakeService>;
let raise: (options: ToastOptions) => string;
function Page() {
  const { toast, dismiss, newestToast } = useToast();
  raise = toast;
  useMainProcessNotifications({ toast, dismiss, t: i18n.t });
  useSpokenToasts({ newestToast, dismiss });
  return null;
}
function openPage(answers: Parameters<typeof fakeService>[0] = {}) {
  service = fakeService(answers);
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider errorCard={DictationErrorToast}>
        <Page />
      </ToastProvider>
    </I18nextProvider>,
  );
}
afterEach(() => service.stop());

/**
 * A button that has only an icon is named by its aria label.
 */
const buttons = () => screen.queryAllByRole('button').map((button) => button.textContent || button.ariaLabel);

test('an error can be copied, and a text without a title is no error to copy', async () => {
  openPage({ writeClipboard: () => ({ success: true }) });
  act(() => void raise({ description: 'No microphone', variant: 'destructive' }));
  expect(buttons()).toEqual(['Close']);
  act(() => void raise({ title: 'Failed', description: 'code 7', variant: 'destructive' }));
  await userEvent.click(screen.getByLabelText('Copy error'));
  // With both texts given, the description alone reaches the clipboard.
  expect(service.calls).toContainEqual(['writeClipboard', 'code 7']);
});

test('a screen reader is told of the buttons that answer a notice, and of no others', async () => {
  openPage({ tellScreenReader: () => null });
  // Takes the newest announcement, because each notice can add another call; index 1 is the first
  // argument after the name.
  const told = () => service.calls.findLast(([name]) => name === 'tellScreenReader')?.[1];
  act(() => void raise({ title: 'Failed', description: 'code 7', variant: 'destructive' }));
  expect(told()).toEqual({ title: 'Failed', details: 'code 7', buttons: [] });
  act(() => service.push('onCorrectionsLearned', ['Grafana']));
  expect(told()).toMatchObject({ buttons: ['Undo'] });
});

test('an action ends its error card unless it says otherwise, and a double click acts once', async () => {
  openPage();
  const onClick = vi.fn();
  const retry = { label: 'Retry', icon: 'retry', dismissOnClick: false, onClick } as const;
  act(() => void raise({ title: 'Failed', presentation: 'dictation-error', actions: [retry] }));
  await userEvent.click(screen.getByText('Retry'));
  expect(onClick).toHaveBeenCalledOnce();
  // A vanished card would give undefined, which toBeNull rejects, so this also proves that the
  // card still stands.
  expect(screen.queryByRole('alert')?.closest('[data-exiting]')).toBeNull();
  act(
    () =>
      void raise({ title: 'Failed', presentation: 'dictation-error', actions: [{ label: 'Ok', onClick }] }),
  );
  // Retry used the same mock, and its click must not count below.
  onClick.mockClear();
  // The first click dismisses the card, which stays in the page while it exits. The second finds
  // toast.isExiting set and returns before it reaches onClick.
  await userEvent.dblClick(screen.getByText('Ok'));
  expect(onClick).toHaveBeenCalledOnce();
  expect(screen.queryByRole('alert')?.closest('[data-exiting]')).not.toBeNull();
});

test('each loss of the GPU can be mended by itself, as often as it takes', async () => {
  // The first retry fails and the second succeeds. Each call shifts one answer off, so the length
  // left tells how many were asked.
  const answers = [false, true];
  openPage({ whisperGpuRetry: () => ({ success: answers.shift() ?? false, willRestart: false }) });
  act(() => {
    service.push('onCudaFallbackNotification');
    service.push('onGpuFallbackNotification');
  });
  const [first] = screen.getAllByText('Retry GPU');
  await userEvent.click(first as HTMLElement);
  // One answer left means that the failing retry has been asked; both notices must then still
  // offer theirs.
  await waitFor(() => expect(answers).toHaveLength(1));
  expect(screen.getAllByText('Retry GPU')).toHaveLength(2);
  await userEvent.click(first as HTMLElement);
  // Success removes the notice whose button was clicked and leaves the other one.
  await waitFor(() => expect(screen.getAllByText('Retry GPU')).toHaveLength(1));
});

test('learned words are named and can be taken back', async () => {
  openPage({ undoLearnedCorrections: () => ({ success: true }) });
  // An empty list of words must raise no notice, so no button appears.
  act(() => service.push('onCorrectionsLearned', []));
  expect(buttons()).toEqual([]);
  act(() => service.push('onCorrectionsLearned', ['Kubernetes', 'Grafana']));
  expect(screen.getByText('Added “Kubernetes”, “Grafana” to your dictionary')).toBeDefined();
  await userEvent.click(screen.getByText('Undo'));
  expect(service.calls).toContainEqual(['undoLearnedCorrections', ['Kubernetes', 'Grafana']]);
  await waitFor(() => expect(screen.queryByText('Undo')).toBeNull());
});

test('hotkeys are named as the service names them', () => {
  openPage();
  // The angle brackets show that names come through unescaped: i18next escapes interpolated values
  // by default, which would turn them into entities on the screen.
  act(() => service.push('onHotkeyFallbackUsed', { original: 'Ctrl+<A>', fallback: 'F8' }));
  expect(
    screen.getByText('“Ctrl+<A>” was unavailable. Using “F8” instead. You can change this in Settings.'),
  ).toBeDefined();
});
