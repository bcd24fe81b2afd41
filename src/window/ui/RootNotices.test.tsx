/*
 * Checks that withdrawals recorded before the notices are mounted appear as toasts, ask for the
 * dictation panel, and do not appear again at a second mount.
 */
import { render, screen } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { recordWithdrawal } from '../settings/index.ts';
import { ToastProvider } from './kit/toasts/index.ts';
import { RootNotices } from './RootNotices.tsx';

const show = () =>
  render(
    <ToastProvider>
      <RootNotices />
    </ToastProvider>,
  );

it('tells once what took the place of a withdrawn model, and where speakers are still told apart', async () => {
  const service = fakeService({});
  onTestFinished(service.stop);
  recordWithdrawal({ provider: 'OpenAI', from: 'GPT-4.1', to: 'GPT-5.6 Terra' });
  recordWithdrawal({ provider: 'OpenAI', lost: 'speakers' });
  const { unmount } = show();
  await screen.findByText('OpenAI is retiring GPT-4.1. Orvane now uses GPT-5.6 Terra.');
  await screen.findByText(/^OpenAI can’t tell speakers apart\. Mistral/);
  expect(service.calls.map(([name]) => name)).toContain('showDictationPanel');
  unmount();
  // A new ToastProvider holds no earlier toasts, so an empty screen here means that the first
  // mount has already taken both records out of the store.
  show();
  expect(screen.queryByRole('status')).toBeNull();
});
