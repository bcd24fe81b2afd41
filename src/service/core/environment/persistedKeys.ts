import { SECRET_KEYS } from '../../../shared/config/secretSlots.ts';

/** What is no secret of the settings file. */
export const SETTING_KEYS = [
  'LOCAL_TRANSCRIPTION_PROVIDER',
  'PARAKEET_MODEL',
  'DICTATION_LANGUAGE',
  'SPOKEN_LANGUAGES',
  'LOCAL_WHISPER_MODEL',
  'CLEANUP_PROVIDER',
  'LOCAL_CLEANUP_MODEL',
  'DICTATION_AGENT_PROVIDER',
  'LOCAL_DICTATION_AGENT_MODEL',
  'LLAMA_GPU_BACKEND',
  'LLAMA_VULKAN_ENABLED',
  'DICTATION_KEY',
  'VOICE_AGENT_KEY',
  'TRANSLATION_KEY',
  'MEETING_KEY',
  'ACTIVATION_MODE',
  'FLOATING_ICON_AUTO_HIDE',
  'PANEL_START_POSITION',
  'START_MINIMIZED',
  'UI_LANGUAGE',
  'WHISPER_CUDA_ENABLED',
  'WHISPER_VULKAN_ENABLED',
  'WHISPER_VULKAN_DEVICE',
  'WHISPER_GPU_FAILED',
  'TRANSCRIPTION_GPU_UUID',
  'INTELLIGENCE_GPU_UUID',
] as const;

/** Stands in the settings file as long as the user wants a debug log. A level from the shell is not written there. */
export const LOG_LEVEL_KEY = 'ORVANE_LOG_LEVEL';

export type SettingKey = (typeof SETTING_KEYS)[number];
/** Older names that the service still reads and never writes. */
export type RetiredSettingKey = 'REASONING_PROVIDER' | 'LOCAL_REASONING_MODEL';
export type SecretKey = (typeof SECRET_KEYS)[number];
export type PersistedKey = SecretKey | SettingKey;

/** What the settings file may keep, in the order of its lines. */
export const PERSISTED_KEYS: readonly PersistedKey[] = [...SECRET_KEYS, ...SETTING_KEYS];

const SECRET_KEY_SET = new Set<string>(SECRET_KEYS);
export const isSecretKey = (key: string): key is SecretKey => SECRET_KEY_SET.has(key);

/** Credentials and settings of providers that are no longer supported. */
export const RETIRED_ENTERPRISE_SECRET_KEYS = [
  'BEDROCK_ACCESS_KEY_ID',
  'BEDROCK_SECRET_ACCESS_KEY',
  'BEDROCK_SESSION_TOKEN',
  'AZURE_OPENAI_API_KEY',
  'VERTEX_API_KEY',
] as const;
export const RETIRED_ENTERPRISE_SETTING_KEYS = [
  'BEDROCK_REGION',
  'BEDROCK_PROFILE',
  'AZURE_OPENAI_ENDPOINT',
  'AZURE_OPENAI_DEPLOYMENT',
  'AZURE_OPENAI_API_VERSION',
  'VERTEX_PROJECT',
  'VERTEX_LOCATION',
] as const;
