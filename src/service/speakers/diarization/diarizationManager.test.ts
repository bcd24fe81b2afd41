/*
 * Runs the manager against small shell scripts that take the place of the diarizer programs, and
 * the model store against a local download host. Each test works in a temporary folder of its own,
 * which holds programs, models, the call and the archives to publish. The first group follows a
 * run from launch to turns, time limit, cancelling and pid file. The second follows downloads from
 * the offer to the finished folder, including failure, cancelling and deletion.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { startModelHost } from '../../../../tests/servers/modelHost.ts';
import type { DiarizationDownloadProgress } from '../../../shared/bridge/speakerRecords.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { platformToken } from '../../core/processes/helperPrograms.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { DiarizationManager, type DiarizationNeeds } from './diarizationManager.ts';
import { DiarizationModels, MODEL_FILES, PUBLISHED_MODELS } from './diarizationModels.ts';

/**
 * Filled before each test, so helpers must read it when called, not while the groups are being set
 * up.
 */
let home = '';
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvane-diarization-test-'));
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/**
 * The mode makes the file executable, without which the scripts could not be launched as programs.
 */
function write(path: string, content = ''): string {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), content, { mode: 0o755 });
  return join(home, path);
}

describe('a diarizer', () => {
  const TURN = { start: 0.5, end: 2, speaker: 'speaker_00' };
  // Only the middle line is a turn: after trimming, its 0.500 becomes 0.5. The first line has no
  // times, and the last has words after the speaker.
  const OPEN = 'echo "Started"; echo " 0.500 -- 2 speaker_00"; echo "3 -- 4 speaker_01 and more"';

  function diarizer(scripts: { open: string; macOs?: string }, needs: Partial<DiarizationNeeds> = {}) {
    write(`bin/sherpa-onnx-diarize-${platformToken(needs.platform)}`, `#!/bin/sh\n${scripts.open}`);
    write('bin/macos-fluid-diarizer', `#!/bin/sh\n${scripts.macOs}`);
    // Empty files are enough, as the model store only asks whether they exist.
    for (const file of Object.values(MODEL_FILES)) write(`bin/diarization-models/${file}`);
    const [models, pidFiles] = [
      new DiarizationModels({ logger, resources: home }),
      new SidecarPidFiles(home),
    ];
    const manager = new DiarizationManager({
      models,
      pidFiles,
      logger,
      folders: { resources: home, source: home },
      ...needs,
    });
    return { manager, pidFiles, wav: write('call.wav') };
  }

  // The `$4` stands outside the single quotes, so the shell fills in the fourth argument. With
  // `--input`, the path, `--num-speakers` and 3, the second segment ends at 3, which proves that
  // the count was passed on. The first segment has no length and must be dropped, as must the
  // extra field `x`.
  const MACOS = `echo loading; echo '{"segments":[{"start":1,"end":1,"speaker":"speaker_0"},{"start":1,"end":'$4',"speaker":"speaker_1","x":1}]}'`;
  it.each([
    ['linux', { open: OPEN, macOs: MACOS }, [TURN]],
    ['linux', { open: `${OPEN}; exit 3` }, []],
    ['darwin', { open: OPEN, macOs: MACOS }, [{ start: 1, end: 3, speaker: 'speaker_1' }]],
    ['darwin', { open: OPEN, macOs: 'echo no json' }, [TURN]],
  ] as const)(
    'on %s answers only well-formed turns of a run that ended well (%#)',
    async (platform, scripts, turns) => {
      const { manager, wav } = diarizer(scripts, { platform });
      expect(await manager.diarize(wav, { numSpeakers: 3 })).toEqual(turns);
    },
  );

  it('that hangs is ended by its time limit', async () => {
    // The script prints a good turn before it sleeps, so the empty answer shows that output of an
    // unfinished run is thrown away.
    const { manager, pidFiles, wav } = diarizer({ open: `${OPEN}; sleep 60` }, { timeLimitMs: 50 });
    expect(await manager.diarize(wav)).toEqual([]);
    // The answer does not wait for the process to end, so the pid file may be cleared a little
    // later.
    await expect.poll(() => pidFiles.readAll()).toEqual([]);
  });

  it('that still runs is the one in the pid file, until the application quits', async () => {
    // With `exec` the sleep takes over the shell's process, so the noted pid is the one that has
    // to be stopped.
    const { manager, pidFiles, wav } = diarizer({ open: 'exec sleep 60' });
    const cancelling = new AbortController();
    const lasting = manager.diarize(wav);
    // Needs no wait: `diarize` launches the child and notes its pid before it first gives up
    // control.
    const noted = pidFiles.readAll();
    const cancelled = manager.diarize(wav, { signal: cancelling.signal });
    cancelling.abort();
    expect(await cancelled).toEqual([]);
    // The second run had overwritten the file. Once its child exits, the pid of the first, which
    // still lives, is written back.
    await expect.poll(() => pidFiles.readAll()).toEqual(noted);
    await manager.shutdown();
    expect([await lasting, pidFiles.readAll()]).toEqual([[], []]);
  });
});

describe('the models', () => {
  let host: Awaited<ReturnType<typeof startModelHost>>;
  beforeEach(async () => {
    host = await startModelHost();
    vi.stubEnv('ORVANE_DOWNLOAD_URL', host.address);
  });
  afterEach(() => void host.server.close());

  // An archive with another file in it downloads well but holds no model. Without `hasVad` the
  // host is never given that file, so fetching it fails.
  function onOffer({ packed = MODEL_FILES.segmentation as string, hasVad = true } = {}) {
    write(`packed/${packed}`, 'turns');
    const published = {
      segmentation: host.publish(
        PUBLISHED_MODELS.segmentation,
        execFileSync('tar', ['-cjf', '-', '-C', join(home, 'packed'), '.']),
      ),
      embedding: host.publish(PUBLISHED_MODELS.embedding, Buffer.from('voices')),
      vad: hasVad ? host.publish(PUBLISHED_MODELS.vad, Buffer.from('speech')) : PUBLISHED_MODELS.vad,
    };
    const models = new DiarizationModels({
      logger,
      modelsDir: join(home, 'models'),
      resources: null,
      published,
    });
    // A set folds repeated progress into one entry for each stage and keeps the order in which
    // they first came.
    const heard = new Set<string>();
    const download = () =>
      models.downloadModels(({ type, stage }: DiarizationDownloadProgress) => heard.add(stage ?? type));
    return { models, heard, download };
  }

  it('are downloaded once for all who ask, and deleted again', async () => {
    const { models, heard, download } = onOffer();
    const requests = vi.fn();
    host.server.on('request', requests);
    // The two calls share one download, yet the listener of the second hears it all. The later
    // third call finds every file and sends no request, hence three requests for three files.
    await Promise.all([models.downloadModels(), download()]);
    await download();
    expect([...heard]).toEqual(['segmentation', 'extracting', 'embedding', 'vad', 'complete']);
    expect([requests.mock.calls.length, readFileSync(models.pathOf('segmentation'), 'utf8')]).toEqual([
      3,
      'turns',
    ]);
    await models.deleteModels();
    expect(readdirSync(models.getModelsDir())).toEqual([]);
  });

  it('serve to diarize also without the one for voice activity', async () => {
    const { models, download } = onOffer({ hasVad: false });
    expect(await download()).toMatchObject({ success: true });
    expect([models.isModelDownloaded(), models.isComplete()]).toEqual([true, false]);
  });

  it('fail over an archive without the model, and leave nothing behind', async () => {
    const { models, heard, download } = onOffer({ packed: 'README' });
    await expect(download()).rejects.toThrow('Segmentation model extraction failed: model.onnx not found');
    expect([heard.has('error'), readdirSync(models.getModelsDir())]).toEqual([true, []]);
  });

  it('stop coming when the user cancels', async () => {
    const { models, heard, download } = onOffer();
    expect(models.cancelDownload()).toEqual({ success: false, error: 'No active download to cancel' });
    // Cancelling from inside the first request makes sure that a download is under way at that
    // moment.
    host.server.once('request', () => models.cancelDownload());
    await expect(download()).rejects.toThrow('Download interrupted by user');
    expect(heard.has('error')).toBe(false);
  });
});
