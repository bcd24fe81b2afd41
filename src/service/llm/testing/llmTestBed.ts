import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { makeLanguageModel } from '../../../../tests/servers/models/languageModel.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { ModelDefinition } from '../../../shared/config/modelRegistry/modelEntries.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { LocalModelDownloadStatus } from '../../../shared/speech/localModelDownloadStatus.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { OnnxWorkerClient } from '../../core/onnx/onnxWorkerClient.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { SidecarRegistry } from '../../core/processes/sidecarRegistry.ts';
import { LlamaVulkanManager } from '../../speech/gpu/llamaVulkanManager.ts';
import { createLlm, type LlmNeeds } from '../createLlm.ts';

/** `scripts/test` builds it. */
const REAL_SERVER = join(applicationFolders().source, 'resources/bin/llama-server');
const WINDOW = { loading: false } as ShellWindow;

const row = (id: string, more: Partial<ModelDefinition> = {}): ModelDefinition => ({
  id,
  name: id.toUpperCase(),
  description: '',
  descriptionKey: '',
  size: '',
  sizeBytes: 2_000_000,
  fileName: `${id}.gguf`,
  quantization: '',
  contextLength: 131_072,
  hfRepo: 'maker/models',
  ...more,
});
const drafter = { draftHfRepo: 'maker/drafts', draftFileName: 'draft.gguf', draftSizeBytes: 2_000_000 };
const MODELS = [row('one'), row('two'), row('drafted', drafter), row('huge', { sizeBytes: 1e18 })];

/** The whole area on a machine of its own, which is gone after the test. */
export function llmTestBed(more: Partial<LlmNeeds> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'orvane-llm-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('ORVANE_CACHE_ROOT', join(home, 'cache'));
  vi.stubEnv('ORVANE_RESOURCES', home);
  const { hub, callFrom, pushed } = fakeHub();
  const ports = [0, 4].map((offset) => 20_000 + (process.pid % 1200) * 10 + offset) as [number, number];
  const pids: number[] = [];
  const settings: object[] = [];
  const basics = { logger: silentLogger, userData: home };
  const onnx = new OnnxWorkerClient(basics);
  const llm = createLlm({
    ...basics,
    hub,
    onnx,
    pidFiles: new SidecarPidFiles(home),
    sidecars: new SidecarRegistry(basics),
    downloads: new LocalModelDownloadStatus(),
    vulkanPack: new LlamaVulkanManager({
      ...basics,
      machine: 'linux-x64',
      ...(more.fetch && { fetch: more.fetch }),
    }),
    environment: { syncStartupEnv: (changes) => void settings.push(changes) },
    catalogue: [{ id: 'maker', name: 'Maker', baseUrl: 'https://hub.test', models: MODELS }],
    portRange: ports,
    vectorPortRange: [ports[1] + 1, ports[1] + 4],
    totalMemoryBytes: 32 * 2 ** 30,
    controlPanel: () => WINDOW,
    trackTelemetry: () => undefined,
    watchHelperProcess: (child) => pids.push(Number(child.pid)),
    ...more,
  });
  onTestFinished(async () => {
    await Promise.all([llm.shutDown(), onnx.stop()]);
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });

  function write(path: string, content: string | Buffer): void {
    mkdirSync(join(home, path, '..'), { recursive: true });
    writeFileSync(join(home, path), content, { mode: 0o755 });
  }
  /** The real server on one thread, after these lines of a script. */
  function installServer(backend: 'cpu' | 'vulkan', first = ''): void {
    const path = backend === 'cpu' ? 'bin/llama-server' : 'bin/llama-vulkan/llama-server-vulkan';
    write(
      path,
      `#!/bin/sh\necho ${backend} "$*" >>${home}/starts\n${first}\nexec ${REAL_SERVER} "$@" --threads 1\n`,
    );
  }
  installServer('cpu');

  return {
    llm,
    home,
    /** Of every server that was launched. */
    pids,
    settings,
    pushed,
    write,
    installServer,
    call: async (name: string, ...values: unknown[]) => Object(await callFrom(WINDOW, name, ...values)),
    installModel: (id: string, answer: string, contextLength?: number) =>
      write(`cache/models/${id}.gguf`, makeLanguageModel(answer, contextLength)),
    /** Such as `vulkan 16384 draft`. */
    starts: () =>
      attempt(() => readFileSync(join(home, 'starts'), 'utf8').trim().split('\n'), []).map((line) =>
        [line.split(' ')[0], /--ctx-size (\d+)/.exec(line)?.[1], /--model-(draft)/.exec(line)?.[1]]
          .join(' ')
          .trim(),
      ),
  };
}
