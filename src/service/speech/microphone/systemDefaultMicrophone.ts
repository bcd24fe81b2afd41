import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { SystemDefaultMicrophoneInfo } from '../../../shared/bridge/systemAccess.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { resolveBundledBinary } from '../../core/processes/binaryResolver.ts';
import { runProgram } from '../../core/processes/runProgram.ts';
import { WINDOWS_DEFAULT_INPUT_ARGS } from './windowsDefaultInput.ts';

const COMMAND_TIMEOUT_MS = 3000;
const OUTPUT_LIMIT = 256 * 1024;
/** A busy moment must not leave the answer missing for the rest of the run. */
const FAILURE_RETRY_MS = 30_000;

interface Device {
  name: string;
  nativeId?: string;
}

/** Answers what a program printed; fails when it did not end well. */
export type RunFile = (program: string, ...args: string[]) => Promise<string>;

type ResolveBinary = (name: string, scope: string) => string | null;

const runFile: RunFile = async (program, ...args) => {
  const { code, stdout, stderr, error } = await runProgram(program, args, {
    timeoutMs: COMMAND_TIMEOUT_MS,
    outputLimit: OUTPUT_LIMIT,
  });
  if (code !== 0) throw error ?? new Error(stderr.trim() || `${program} ended with ${code}`);
  return stdout.trim();
};

function parseWpctlResult(output: string): Device | null {
  const value = (keys: string) => output.match(new RegExp(`^[\\s*]*(?:${keys})\\s*=\\s*"([^"]*)"`, 'm'))?.[1];
  const nativeId = value('node\\.name');
  const name = value('node\\.description|device\\.description') || nativeId;
  return name ? { name, ...(nativeId && { nativeId }) } : null;
}

interface PulseSource {
  name: string;
  description?: string;
  properties?: Record<string, string>;
}

function parsePactlSources(json: string, defaultSource: string): Device | null {
  const sources = JSON.parse(json) as PulseSource[];
  const source = sources.find(({ name }) => name === defaultSource);
  if (!source) return null;
  const name = source.description || source.properties?.['device.description'] || source.name;
  return { name, nativeId: source.name };
}

async function findOnLinux(run: RunFile): Promise<Device | null> {
  // Without PipeWire's session manager there is still the sound server that it stands in for.
  const inspected = await run('wpctl', 'inspect', '@DEFAULT_AUDIO_SOURCE@').catch(() => '');
  const device = parseWpctlResult(inspected);
  if (device) return device;
  const defaultSource = await run('pactl', 'get-default-source');
  if (!defaultSource) return null;
  return parsePactlSources(await run('pactl', '--format=json', 'list', 'sources'), defaultSource);
}

/** Reads the record with a device's name and id that a program of ours has printed last. */
function parseJsonResult(output: string): Device | null {
  const line = output.trim().split(/\r?\n/).at(-1) || 'null';
  const { name, id } = Object(JSON.parse(line)) as { name?: unknown; id?: unknown };
  if (typeof name !== 'string' || !name.trim()) return null;
  return { name: name.trim(), ...(typeof id === 'string' && id && { nativeId: id }) };
}

async function findOnMac(run: RunFile, resolveBinary: ResolveBinary): Promise<Device | null> {
  const helper = resolveBinary('macos-mic-listener', 'audio');
  return helper ? parseJsonResult(await run(helper, '--print-default-input')) : null;
}

async function findOnWindows(run: RunFile): Promise<Device | null> {
  const system = process.env.SystemRoot;
  const folder = system ? `${system}\\System32\\WindowsPowerShell\\v1.0\\` : '';
  return parseJsonResult(await run(`${folder}powershell.exe`, ...WINDOWS_DEFAULT_INPUT_ARGS));
}

interface ResolverNeeds {
  platform: Platform;
  logger: Logger;
  run?: RunFile;
  resolveBinary?: ResolveBinary;
  now?(): number;
}

/**
 * Which input the system uses by default, by its name. A look-up is too slow for the moment a hotkey is pressed, so
 * the answer is kept until a window asks for a new one, for which whoever else asks then waits, too.
 */
export function createSystemDefaultMicrophoneResolver(needs: ResolverNeeds) {
  const { platform, logger, run = runFile, resolveBinary = resolveBundledBinary, now = Date.now } = needs;
  const find = { linux: findOnLinux, darwin: findOnMac, win32: findOnWindows }[platform];
  let known: SystemDefaultMicrophoneInfo | null = null;
  let knownAt = 0;

  const lookUp = singleFlight(async () => {
    const device = await find(run, resolveBinary).catch((error) => {
      logger.debug(
        'Failed to resolve the system default microphone',
        { platform, error: String(error) },
        'audio',
      );
      return null;
    });
    known = device
      ? { ...device, platform, source: 'system' }
      : { name: '', platform, source: 'unavailable' };
    knownAt = now();
    return known;
  });

  return async ({ refresh = false } = {}): Promise<SystemDefaultMicrophoneInfo> => {
    if (refresh) known = null;
    const isFresh = known?.source === 'system' || now() - knownAt < FAILURE_RETRY_MS;
    return known && isFresh ? known : lookUp();
  };
}
