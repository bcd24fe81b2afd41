import {
  sanitizeWhisperVadConfig,
  type VadField,
  type WhisperVadConfig,
} from '../../../shared/config/whisperVad.ts';
import { resolveVulkanDeviceIndex } from './vulkanDevices.ts';

export type GpuBackend = 'cuda' | 'vulkan';

export interface VoiceActivityOptions {
  vadEnabled?: boolean | undefined;
  vadModelPath?: string | null | undefined;
  vadConfig?: Partial<WhisperVadConfig> | undefined;
}

/** What a server is started with, beside its model. */
export interface WhisperStartOptions extends VoiceActivityOptions {
  useCuda?: boolean;
  useVulkan?: boolean;
  /** -1 means explicitly none. */
  vulkanDeviceIndex?: number;
  threads?: number;
  language?: string;
}

interface ServerArgs extends VoiceActivityOptions {
  modelPath: string;
  port: number;
  threads?: number | null;
  language?: string | undefined;
  vulkanDeviceIndex?: number | null;
}

const VAD_SWITCHES: Readonly<Record<VadField, string>> = {
  threshold: '--vad-threshold',
  minSpeechDurationMs: '--vad-min-speech-duration-ms',
  minSilenceDurationMs: '--vad-min-silence-duration-ms',
  maxSpeechDurationS: '--vad-max-speech-duration-s',
  speechPadMs: '--vad-speech-pad-ms',
  samplesOverlap: '--vad-samples-overlap',
};

/** Voice activity needs its own model; asked for without one, it stays off. */
const usesVoiceActivity = ({ vadEnabled, vadModelPath }: VoiceActivityOptions): boolean =>
  vadEnabled === true && !!vadModelPath;

export function buildWhisperServerArgs(options: ServerArgs): string[] {
  const { modelPath, port, threads, language, vulkanDeviceIndex } = options;
  return [
    ...['--model', modelPath, '--host', '127.0.0.1', '--port', String(port)],
    ...(threads ? ['--threads', String(threads)] : []),
    ...(typeof vulkanDeviceIndex === 'number' && vulkanDeviceIndex >= 0
      ? ['--device', String(vulkanDeviceIndex)]
      : []),
    // Without a language the server assumes English.
    ...['--language', language || 'auto'],
    // By default segments wrap at 60 characters, which splits words in two. Timestamps stay on: without them the
    // server moves on by whole windows of 30 seconds and drops the audio in between.
    ...['--max-len', '4096'],
    ...voiceActivityArgs(options),
  ];
}

function voiceActivityArgs(options: VoiceActivityOptions): string[] {
  if (!usesVoiceActivity(options)) return [];
  const values = Object.entries(sanitizeWhisperVadConfig(options.vadConfig));
  return [
    ...['--vad', '--vad-model', String(options.vadModelPath)],
    ...values.flatMap(([field, value]) => [VAD_SWITCHES[field as VadField], String(value)]),
  ];
}

// Signatures tell whether a running server was started with what a request asks for.

export const getVadSignature = (options: VoiceActivityOptions = {}): string =>
  usesVoiceActivity(options)
    ? `vad:on:${options.vadModelPath}:${JSON.stringify(sanitizeWhisperVadConfig(options.vadConfig))}`
    : 'vad:off';

export const getThreadSignature = (threads: number | null): string => `threads:${threads ?? 'default'}`;

export function getGpuSignature(options: WhisperStartOptions = {}, env = process.env): string {
  if (options.useCuda === true) return 'gpu:cuda';
  if (options.useVulkan !== true) return 'gpu:cpu';
  const index = resolveVulkanDeviceIndex(options.vulkanDeviceIndex, env);
  return `gpu:vulkan:${index !== null && index >= 0 ? index : 'default'}`;
}

export const backendOf = ({ useCuda, useVulkan }: WhisperStartOptions): GpuBackend | null =>
  useCuda === true ? 'cuda' : useVulkan === true ? 'vulkan' : null;
