import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import { installSmallRecogniser } from '../../../../tests/servers/installSmallRecogniser.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { platformToken } from '../../core/processes/helperPrograms.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { isProcessAlive } from '../../core/processes/sidecarReaper.ts';
import type { GpuBackend } from '../whisper/whisperServerArgs.ts';
import type { WhisperServerNeeds } from '../whisper/whisperServerManager.ts';

/** A second of silence in the shape that is sent as it is: 16 kHz, one channel, 16 bits. */
export const clip = Buffer.concat([
  Buffer.from('RIFF\x24\x7d\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x80\x3e\0\0\0\x7d\0\0\x02\0\x10\0', 'latin1'),
  Buffer.from('data\0\x7d\0\0', 'latin1'),
  Buffer.alloc(32_000),
]);

/** A machine of its own for each test, with the stand-in as the speech server. It answers `cpu` to everything. */
export function whisperTestBed() {
  const bed = {
    userData: '',
    /** Of a model that is there. */
    model: '',
    /** Every process that was launched. */
    launched: [] as number[],
    needs: {} as WhisperServerNeeds,
    firstPort: 20_000 + (process.pid % 1200) * 10,
    /** What the newest process was told to listen on. */
    port: 0,
    installPack,
  };
  let resources: string;
  let bundledServer: string;

  beforeAll(async () => {
    resources = mkdtempSync(join(tmpdir(), 'orvane-whisper-test-'));
    bundledServer = await installSmallRecogniser(resources);
  });
  afterAll(() => rmSync(resources, { recursive: true, force: true }));

  beforeEach(() => {
    bed.userData = mkdtempSync(join(resources, 'user-'));
    vi.stubEnv('HOME', bed.userData);
    vi.stubEnv('ORVANE_CACHE_ROOT', join(bed.userData, 'cache'));
    vi.stubEnv('ORVANE_RESOURCES', resources);
    vi.stubEnv('SMALL_RECOGNISER_ANSWER', 'cpu');
    for (const name of ['WHISPER_THREADS', 'WHISPER_VULKAN_DEVICE', 'WHISPER_GPU_FAILED'])
      vi.stubEnv(name, '');
    bed.model = join(bed.userData, 'cache/whisper-models/ggml-base.bin');
    mkdirSync(dirname(bed.model), { recursive: true });
    writeFileSync(bed.model, '');
    bed.launched = [];
    bed.needs = {
      logger: silentLogger,
      userData: bed.userData,
      pidFiles: new SidecarPidFiles(bed.userData),
      portRange: [bed.firstPort, bed.firstPort + 3],
      watchHelperProcess({ pid, spawnargs }) {
        bed.launched.push(Number(pid));
        bed.port = Number(/--port[ =](\d+)/.exec(spawnargs.join(' '))?.[1]);
      },
    };
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    expect(bed.launched.filter(isProcessAlive)).toEqual([]);
  });

  /** A graphics server: the stand-in with more in its environment and with lines it prints before it starts. */
  function installPack(backend: GpuBackend, environment = '', printed = '', server = bundledServer): void {
    const program = join(bed.userData, `bin/whisper-${backend}/whisper-server-${platformToken()}-${backend}`);
    mkdirSync(dirname(program), { recursive: true });
    const start = `exec env SMALL_RECOGNISER_ANSWER=${backend} ${environment} ${server}`;
    writeFileSync(program, `#!/bin/sh\ncat >&2 <<'LINES'\n${printed}\nLINES\n${start} "$@"\n`);
    chmodSync(program, 0o755);
  }
  return bed;
}
