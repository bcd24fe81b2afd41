/*
 * Tests the advanced settings page by what a user sees and presses. Each test opens the page with
 * prepared answers of the service, then looks for texts or for the requests that were recorded.
 * What the service tells of its own accord, such as progress or a new update state, is sent with
 * service.push inside act. Covered are the states of an update, the two graphics packs and the
 * choice between cards.
 */
import { act, screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { deferred } from '../../../../shared/async/deferred.ts';
import type { UpdateState } from '../../../../shared/bridge/applicationRecords.ts';
import { NO_UPDATES } from '../../../../shared/updateState.ts';
import { showSettings } from '../testing/showSettings.tsx';

/**
 * The base that each row below overrides in part. Its version is the one that the expected texts
 * name.
 */
const UPDATES: UpdateState = { ...NO_UPDATES, supported: true, unsupportedReason: null, version: '2.0.0' };

it.each<[Partial<UpdateState>, text: RegExp, button: string, request: string]>([
  [{ status: 'error', errorDuring: 'check' }, /Couldn’t check/, 'Check now', 'updatesCheck'],
  [{ status: 'available' }, /2\.0\.0 is available/, 'Download', 'updatesDownload'],
  [{ status: 'error', errorDuring: 'download' }, /didn’t download/, 'Download', 'updatesDownload'],
  [{ status: 'ready' }, /2\.0\.0 is ready/, 'Restart now', 'updatesRestart'],
])('an update that is %j says %s and offers "%s"', async (state, text, button, request) => {
  const update = { ...UPDATES, ...state };
  const { service, press, callsOf } = showSettings('advanced', {
    answers: { updatesGetState: () => update },
  });
  // A window asks only once, and is told from then on
  act(() => service.push('onUpdatesStateChanged', update));
  await screen.findByText(text);
  await press(button);
  // A count of one also shows that the page did not send the request by itself before the press.
  expect(callsOf(request)).toHaveLength(1);
});

it("installs Whisper's pack for the card, and offers another try when it has fallen back", async () => {
  const download = deferred<{ success: boolean }>();
  // One outcome for each press: the first fails at once, the second stays open until
  // download.resolve, which leaves time to push progress in between.
  const outcomes = [Promise.resolve({ success: false, error: 'fetch failed' }), download.promise];
  const absent = { downloaded: false, downloading: false };
  const { service, press, callsOf } = showSettings('advanced', {
    answers: {
      getCudaWhisperStatus: () => ({
        ...absent,
        path: null,
        gpuInfo: { hasNvidiaGpu: true, cudaSupported: true },
      }),
      getVulkanWhisperStatus: () => ({ ...absent, vulkan: { available: true }, hasNvidiaGpu: true }),
      downloadCudaWhisperBinary: () => outcomes.shift() ?? download.promise,
      whisperGpuRetry: () => ({ success: true, willRestart: true }),
      deleteCudaWhisperBinary: () => ({ success: true }),
    },
  });
  await press('Enable GPU');
  await screen.findByText(/Could not reach the download server/);
  await press('Enable GPU');
  // Has to come while the second download is still pending; 4 of 10 bytes are the 40% looked for
  // next.
  act(() => service.push('onCudaDownloadProgress', { downloadedBytes: 4, totalBytes: 10, percentage: 40 }));
  await screen.findByText(/40%/);
  download.resolve({ success: true });
  await screen.findByText('GPU acceleration ready');

  // The fallback arrives after the pack was reported ready, so the row has to replace that text
  // with the offer to retry.
  act(() => service.push('onCudaFallbackNotification'));
  await screen.findByText(/switched to CPU transcription/);
  await press('Retry GPU acceleration');
  await screen.findByText('Activating GPU...');

  await press('Remove');
  await screen.findByRole('button', { name: 'Enable GPU' });
  // Vulkan is available in these answers too, so the empty list shows that neither the failed
  // download nor the fallback made the page fetch the other pack.
  expect(callsOf('downloadVulkanWhisperBinary')).toEqual([]);
});

it("says why the language models' pack did not arrive, but nothing of a download that was cancelled", async () => {
  const outcomes = [
    { success: false, error: 'fetch failed' },
    { success: false, cancelled: true, error: 'Aborted' },
  ];
  const { press } = showSettings('advanced', {
    answers: {
      detectVulkanGpu: () => ({ available: true }),
      getLlamaVulkanStatus: () => ({ supported: true, downloaded: false }),
      downloadLlamaVulkanBinary: () => outcomes.shift() ?? { success: false },
    },
  });
  await press('Enable GPU');
  await screen.findByText(/Could not reach the download server/);
  await press('Enable GPU');
  // The cancelled download brings the invitation back, although its result carries an error text
  // as well.
  await screen.findByText(/Speed up AI processing/);
  await press('Not now');
  // The card leaves in a later render, so its absence has to be waited for.
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Enable GPU' })).toBeNull());
});

it('offers a choice of cards for transcription only where it can use one', async () => {
  // Two cards, because the page offers no choice for fewer.
  const cards = ['one', 'two'].map((uuid, index) => ({ uuid, index, name: uuid, vramMb: 8192 }));
  showSettings('advanced', {
    answers: {
      listGpus: () => cards,
      getCudaWhisperStatus: () =>
        ({ downloaded: false, downloading: false, path: null, gpuInfo: {} }) as never,
      getVulkanWhisperStatus: () =>
        ({ downloaded: false, downloading: false, offered: false, vulkan: { available: true } }) as never,
    },
  });
  await screen.findByText('Graphics card for language models');
  await screen.findByText(/not included/i);
  // Checked only after the two texts above have appeared. Any earlier it would pass merely because
  // the answers had not arrived.
  expect(screen.queryByText('Graphics card for transcription')).toBeNull();
});
