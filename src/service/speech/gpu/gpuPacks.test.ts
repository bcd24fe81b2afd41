/*
 * Runs the packs against a model host started for each test, from the single download up to the
 * channels that a window calls. The first tests drive the managers in `packs` directly, the next
 * ones lay out the folder of an earlier version by hand, and the last group wires a real
 * `WhisperManager` to a fake hub. All of them share the user data folder of `bed`, so what one
 * step leaves on the disk is what the next one finds. `packs`, `address` and `releases` are set
 * anew before each test.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { startModelHost } from '../../../../tests/servers/modelHost.ts';
import type { BinaryReleases } from '../../../shared/config/binaryReleases.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { SettingKey } from '../../core/environment/persistedKeys.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { getBinaryRelease, resolveBinaryAsset } from '../../core/network/downloads/binaryReleases.ts';
import { whisperTestBed } from '../testing/whisperTestBed.ts';
import { GpuFailures } from '../whisper/gpuFailures.ts';
import { WhisperManager } from '../whisper/whisperManager.ts';
import { GpuBinaryManager, type GpuPackConfig } from './gpuBinaryManager.ts';
import { registerGpuChannels } from './gpuChannels.ts';
import { GpuDetection } from './gpuDetection.ts';
import { GpuPackMigrationNotice } from './gpuPackMigrationNotice.ts';
import { detectOrphanedGpuPacks, migrateLegacyBinDir } from './migrateLegacyBinDir.ts';
import { registerWhisperPackChannels } from './whisperPackChannels.ts';
import { createWhisperPacks, WHISPER_PACKS, type WhisperPacks } from './whisperPacks.ts';

const bed = whisperTestBed();
const LINUX_CUDA = 'whisper-server-linux-x64-cuda';
let packs: WhisperPacks;
let address: string;
let releases: BinaryReleases;

beforeEach(async () => {
  const host = await startModelHost();
  // `void` drops what `close` returns, so the end of a test does not wait for it.
  onTestFinished(() => void host.server.close());
  address = host.address;
  releases = await host.releases();
  // Downloads are resolved against this address; the URL check further down expects it at the
  // front.
  vi.stubEnv('ORVANE_DOWNLOAD_URL', address);
  packs = packsFor('linux-x64');
});

const needsFor = (machine: string) => ({ userData: bed.userData, logger: silentLogger, machine, releases });
/**
 * The platform stays 'linux' whatever the machine, so the Windows packs can be tested on any
 * system. Null comes back for 'darwin' alone, which makes the cast hold here.
 */
const packsFor = (machine: string) => createWhisperPacks(needsFor(machine), 'linux') as WhisperPacks;
const binFiles = (path = '') => readdirSync(join(bed.userData, 'bin', path)).sort();
/**
 * The content of a placed file is its own path. The tests look only at names and presence, so a
 * placed program cannot be run.
 */
function place(path: string): void {
  const file = join(bed.userData, 'bin', path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, path);
}

describe('a pack', () => {
  test('is installed whole, with its libraries beside it, and deleted', async () => {
    const reports: number[][] = [];
    // Not awaited on purpose: the second call and the status below must meet a download that is
    // still under way.
    const first = packs.cuda.download((...report) => reports.push(report));
    await expect(packs.cuda.download()).rejects.toThrow('Download already in progress');
    expect(packs.cuda.getStatus()).toEqual({ supported: true, downloaded: false, downloading: true });
    expect(await first).toEqual({ version: '0.0.10' });
    // The last report must have reached the total that the first one named: downloaded and total
    // are then the same number.
    expect(reports.at(-1)).toEqual([reports[0]?.[1], reports[0]?.[1]]);
    expect(binFiles()).toEqual(['whisper-cuda']);
    expect(binFiles('whisper-cuda')).toEqual(['libggml.so.0', LINUX_CUDA]);
    expect(packs.cuda.getBinaryPath()).toBe(join(bed.userData, 'bin/whisper-cuda', LINUX_CUDA));
    // Two files went, the program and the library listed above. Deleting again finds nothing and
    // answers zeros instead of failing.
    expect(await packs.cuda.delete()).toMatchObject({ deletedCount: 2 });
    expect(await packs.cuda.delete()).toEqual({ deletedCount: 0, freedBytes: 0 });
  });

  test('for Windows counts only with the libraries that it needs', async () => {
    const { vulkan } = packsFor('win32-x64');
    await vulkan.download();
    expect(binFiles('whisper-vulkan')).toHaveLength(5);
    // The program itself stays in the folder. One missing entry of `requiredLibraries` is enough
    // for the pack to count as not downloaded.
    rmSync(join(vulkan.binDir, 'vcomp140.dll'));
    expect(vulkan.isDownloaded()).toBe(false);
  });

  test('that fails to arrive leaves the earlier one', async () => {
    await packs.vulkan.download();
    const sha256 = '0'.repeat(64);
    const { tag, assets } = getBinaryRelease('whisper-cpp', releases);
    // Tag and file names stay as they are, so the archive is still found and fetched. Only the
    // comparison of digests can fail.
    const changed = Object.fromEntries(Object.keys(assets).map((name) => [name, sha256]));
    const other = { 'whisper-cpp': { tag, assets: changed } };
    const wrong = new GpuBinaryManager(WHISPER_PACKS.vulkan, { ...needsFor('linux-x64'), releases: other });
    await expect(wrong.download()).rejects.toThrow('Vulkan whisper download failed integrity check (sha256');

    const { assets: known } = WHISPER_PACKS.vulkan;
    // Here the digest is right and the archive is unpacked, but it holds no libmore.so. This
    // reaches the check that comes after the integrity check.
    const asset = { ...known['linux-x64'], requiredLibraries: ['libmore.so'] } as (typeof known)[string];
    const config = { ...WHISPER_PACKS.vulkan, assets: { 'linux-x64': asset } };
    await expect(new GpuBinaryManager(config, needsFor('linux-x64')).download()).rejects.toThrow(
      'Vulkan whisper archive is missing required libraries: libmore.so',
    );
    // Both failing managers have the same `dirName` as the pack installed first. That one must
    // survive them, and no half-finished folder may lie beside it.
    expect(binFiles()).toEqual(['whisper-vulkan']);
    expect(packs.vulkan.isDownloaded()).toBe(true);
  });

  test('is complete by its digest where the host tells no size', async () => {
    // A new response made from the body alone loses the headers, the content length among them.
    // With no size to compare, the digest has to vouch for the file.
    const withoutSize = async (...request: Parameters<typeof fetch>) =>
      new Response((await fetch(...request)).body);
    const needs = { ...needsFor('linux-x64'), fetch: withoutSize };
    expect(await createWhisperPacks(needs, 'linux')?.vulkan.download()).toEqual({ version: '0.0.10' });
  });

  test('is not there for every machine', async () => {
    // The CUDA pack lists win32-x64 and linux-x64 only. Its manager is still created for another
    // machine and refuses at the download, whereas macOS gets no managers at all.
    await expect(packsFor('linux-arm64').cuda.download()).rejects.toThrow(
      'CUDA whisper binaries not available for linux-arm64',
    );
    expect(createWhisperPacks(needsFor('darwin-arm64'), 'darwin')).toBeNull();
  });

  test('can come from a release that tells its digests', async () => {
    const name = `${LINUX_CUDA}.zip`;
    const { url, sha256 } = resolveBinaryAsset('whisper-cpp', name, releases);
    const asset = { name, browser_download_url: url, digest: `sha256:${sha256}` };
    // Taken from the front, one for each request: a release with a digest, the same one without,
    // and an answer that holds no release.
    const answers = [
      { tag_name: 'v2', assets: [asset] },
      { tag_name: 'v2', assets: [{ ...asset, digest: null }] },
      {},
    ];
    // Only the question for the release is answered from the list. The archive itself still comes
    // from the model host through the real `fetch`.
    const release = vi.fn(async (...[at, init]: Parameters<typeof fetch>) =>
      String(at).endsWith('/latest') ? Response.json(answers.shift()) : fetch(at, init),
    );
    const config: GpuPackConfig = {
      ...WHISPER_PACKS.cuda,
      releaseUrl: 'https://releases.test/latest',
      assets: {
        'linux-x64': {
          assetPattern: /-linux-x64-cuda\.zip$/,
          binaryName: LINUX_CUDA,
          outputName: LINUX_CUDA,
        },
      },
    };
    // One manager serves all three downloads. Each has to ask for the release again, even after
    // the first has installed the pack, or the later answers would never be used.
    const pack = new GpuBinaryManager(config, { ...needsFor('linux-x64'), fetch: release });
    expect(await pack.download()).toEqual({ version: 'v2' });
    await expect(pack.download()).rejects.toThrow('The release reported no digest for CUDA whisper');
    await expect(pack.download()).rejects.toThrow('Could not fetch CUDA whisper release info');
  });
});

test('a file without a digest is never fetched, nor offered', () => {
  // Without `releases` the manager falls back on the records of the program itself, which offer no
  // CUDA pack here.
  const unpublished = createWhisperPacks(
    { userData: bed.userData, logger: silentLogger, machine: 'linux-x64' },
    'linux',
  );
  expect([unpublished?.cuda.isOffered(), packs.cuda.isOffered()]).toEqual([false, true]);
  for (const name of ['other.zip', 'whisper-server-linux-x64-cpu.zip']) {
    // The call throws at once and returns no promise, so it has to be wrapped in a function.
    expect(() => resolveBinaryAsset('whisper-cpp', name)).toThrow(`No pinned sha256 for whisper-cpp ${name}`);
  }
  expect(resolveBinaryAsset('whisper-cpp', `${LINUX_CUDA}.zip`, releases).url).toBe(
    `${address}/whisper-cpp/0.0.10/${LINUX_CUDA}.zip`,
  );
});

describe('packs of an earlier version', () => {
  test('get folders of their own, or are removed where their libraries are mixed up', () => {
    // All in one folder, as earlier versions left them. The CUDA pack has a `libPattern`, so its
    // program is deleted and reported. The Vulkan pack for Linux has none and moves to
    // whisper-vulkan. libggml.so.0 matches the CUDA pattern and goes, while 'other' matches
    // nothing and stays.
    for (const file of [LINUX_CUDA, 'libggml.so.0', 'whisper-server-linux-x64-vulkan', 'other']) place(file);
    const heal = () => migrateLegacyBinDir(Object.values(packs), silentLogger);
    // The second run finds no program in the old place and reports nothing, so the migration can
    // run at every start.
    expect([heal(), heal()]).toEqual([['CUDA whisper'], []]);
    expect(binFiles()).toEqual(['other', 'whisper-vulkan']);
    expect(packs.vulkan.isDownloaded()).toBe(true);
  });

  test('are told of once each', () => {
    const notice = new GpuPackMigrationNotice(bed.userData);
    // The pack is supported, is not on the disk and its variable reads 'true': all three are
    // needed for it to count as missing.
    const missing = () =>
      detectOrphanedGpuPacks([{ manager: packs.cuda, enabledEnvVar: 'ON' }], { ON: 'true' });
    notice.record(['CUDA whisper']);
    // The name is already pending from `record`. Writing goes through a set, so it is still listed
    // once.
    notice.recordOnce(missing());
    expect(notice.read()).toEqual({ packs: ['CUDA whisper'] });
    notice.clear();
    // `clear` removes only the pending file. The name is still in the list of those told, so there
    // is no news to record.
    notice.recordOnce(missing());
    expect(notice.read()).toBeNull();
    // For Linux the program alone makes the pack count as downloaded, as no libraries are required
    // there.
    place(`whisper-cuda/${LINUX_CUDA}`);
    expect(missing()).toEqual([]);
  });
});

describe('a window', () => {
  let whisper: WhisperManager;
  let channels: ReturnType<typeof fakeHub>;

  // Builds everything behind the channels anew. A test may call it again to replace what
  // `beforeEach` set up, as the one without packs does.
  function open(installable: WhisperPacks | null): void {
    whisper = new WhisperManager(bed.needs);
    whisper.setGpuBinaryManagers(installable ?? {});
    channels = fakeHub();
    const environment = {
      // Settings go straight into `process.env`, where the tests read them back. A null becomes an
      // empty string, which no longer equals 'true'.
      syncStartupEnv: (changes: { readonly [Key in SettingKey]?: string | null }) => {
        for (const [key, value] of Object.entries(changes)) vi.stubEnv(key, value ?? '');
      },
    };
    const logger = silentLogger;
    const { push } = channels.hub;
    const needs = {
      packs: installable,
      notice: new GpuPackMigrationNotice(bed.userData),
      whisper,
      gpuFailures: new GpuFailures({ logger, settings: environment, whisper, push }),
      environment,
      detection: new GpuDetection({ platform: 'darwin', environment: {}, logger, graphics: async () => [] }),
      logger,
    };
    // Both sets of channels register on the same hub with the same needs, so a choice made through
    // one is seen by the other.
    registerGpuChannels(channels.hub, needs);
    registerWhisperPackChannels(channels.hub, needs);
  }
  // Runs after the outer `beforeEach`, so `packs` already belongs to this test.
  beforeEach(() => open(packs));
  afterEach(() => whisper.stopServer());
  // The channels answer before the new server is up, so the state has to be polled. A backend of
  // null stands for a server without a graphics card.
  const serverRunsOn = (gpuBackend: string | null) =>
    vi.waitFor(() => expect(whisper.getServerStatus()).toMatchObject({ running: true, gpuBackend }));

  test('installs and removes a pack, and the loaded model moves with it', async () => {
    // Both backends are marked as failed. Installing the Vulkan pack must clear its own mark and
    // leave 'cuda' standing.
    vi.stubEnv('WHISPER_GPU_FAILED', 'vulkan,cuda');
    await whisper.startServer('base');
    expect(await channels.call('downloadVulkanWhisperBinary')).toEqual({ success: true, willRestart: true });
    await serverRunsOn('vulkan');
    expect(process.env).toMatchObject({ WHISPER_VULKAN_ENABLED: 'true', WHISPER_GPU_FAILED: 'cuda' });
    expect(await channels.call('getVulkanWhisperStatus')).toMatchObject({
      downloaded: true,
      gpuFailed: false,
    });
    // One file, since the Vulkan pack for Linux is a program without libraries.
    expect(await channels.call('deleteVulkanWhisperBinary')).toEqual({ success: true, deletedCount: 1 });
    await serverRunsOn(null);
  });

  // `remove` returns early when the CUDA folder does not exist. The server is not stopped, so one
  // launch is all there is, and neither the setting nor the failure mark is touched.
  test('that deletes a CUDA pack which is not there changes nothing', async () => {
    vi.stubEnv('WHISPER_CUDA_ENABLED', 'true');
    vi.stubEnv('WHISPER_GPU_FAILED', 'cuda');
    await whisper.startServer('base');
    expect(await channels.call('deleteCudaWhisperBinary')).toMatchObject({
      success: false,
      deleted_count: 0,
    });
    expect(process.env).toMatchObject({ WHISPER_CUDA_ENABLED: 'true', WHISPER_GPU_FAILED: 'cuda' });
    expect([whisper.getServerStatus().running, bed.launched.length]).toEqual([true, 1]);
  });

  test('that cancels the CUDA pack is told so', async () => {
    const download = channels.call('downloadCudaWhisperBinary');
    // The download begins only after the installer has dealt with the server, and cancelling
    // before that would find nothing to cancel. The loop gives way to microtasks only, so nothing
    // on the way there may wait for a timer or for input.
    while (!packs.cuda.getStatus().downloading) await null;
    expect(channels.call('cancelCudaWhisperDownload')).toMatchObject({ success: true });
    expect(await download).toEqual({ success: false, error: 'Download cancelled by user' });
  });

  test('hears of a card that failed, and can have it tried again', async () => {
    bed.installPack('cuda', 'SMALL_RECOGNISER_TROUBLE=exit-early');
    whisper.setGpuBinaryManagers({ cuda: { isDownloaded: () => true } });
    // The CUDA server exits early, and the start still succeeds on the fallback. What remains is
    // the mark, one message to the windows and options that leave CUDA out.
    await whisper.startServer('base', whisper.resolveGpuStartOptions());
    expect(process.env.WHISPER_GPU_FAILED).toBe('cuda');
    expect(channels.pushed).toEqual([['onCudaFallbackNotification']]);
    expect(whisper.resolveGpuStartOptions().useCuda).toBe(false);
    // A working program takes the place of the failing one. Retrying lifts the mark and brings the
    // server back on CUDA.
    bed.installPack('cuda');
    expect(await channels.call('whisperGpuRetry')).toEqual({ success: true, willRestart: true });
    await serverRunsOn('cuda');
  });

  test('chooses a card by its identifier, and nothing else becomes a setting', async () => {
    const choose = (purpose: unknown, id: unknown) => channels.call('setGpuDeviceIndex', purpose, id);
    expect(await choose('transcription', 'GPU-1a-2b')).toEqual({ success: true });
    // A line break, a small prefix, a prefix with nothing behind it and a number are each refused,
    // and the earlier choice stays.
    for (const id of ['GPU-1\nLD_PRELOAD=/tmp/x', 'gpu-1', 'GPU-', 7]) {
      expect(await choose('transcription', id)).toEqual({ success: false });
    }
    expect(await choose('other', 'GPU-1')).toEqual({ success: false });
    // An unknown purpose is no error when reading: it gives an empty string, like one without a
    // choice.
    const chosen = () =>
      ['transcription', 'intelligence', 'x'].map((purpose) => channels.call('getGpuDeviceIndex', purpose));
    expect(chosen()).toEqual(['GPU-1a-2b', '', '']);
    await choose('transcription', '');
    expect(chosen()).toEqual(['', '', '']);
  });

  test('without packs to install is told so', async () => {
    open(null);
    expect(await channels.call('downloadCudaWhisperBinary')).toEqual({
      success: false,
      error: 'CUDA not supported on this platform',
    });
    // `gpuFailed` is absent here, because without packs there is no backend that could have
    // failed.
    expect(await channels.call('getCudaWhisperStatus')).toEqual({
      downloaded: false,
      downloading: false,
      offered: false,
      path: null,
      gpuInfo: { hasNvidiaGpu: false },
    });
    expect(channels.call('cancelVulkanWhisperDownload')).toEqual({ success: false });
    // Asking, cancelling and a refused download must not create the folder.
    expect(existsSync(join(bed.userData, 'bin'))).toBe(false);
  });
});
