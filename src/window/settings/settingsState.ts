import type { SecretStoreKey } from '../../shared/config/secretSlots.ts';
import type { SettingKey, StoredSettings } from './table/index.ts';

export const PROMPT_KIND_LIST = ['cleanup', 'dictationAgent', 'translate', 'chatAgent'] as const;
export type PromptKind = (typeof PROMPT_KIND_LIST)[number];

/** Each is empty or a placeholder for a key that the service holds, never the key. */
export type SecretFields = { readonly [Key in SecretStoreKey]: string };

export interface FieldsNotStored {
  /** No secret, but kept by the service beside them. */
  readonly cortiClientId: string;
  /** What the service has registered; the user's wish is `dictationKey`. */
  readonly activeDictationKey: string | null;
  readonly dictationAgentVisionMode: 'providers';
  readonly gcalConnected: boolean;
  readonly gcalEmail: string;
  readonly mcalConnected: boolean;
  /** Empty: the prompt that comes with the interface language. */
  readonly customPrompts: Readonly<Record<PromptKind, string>>;
}

export type SettingsFields = StoredSettings & SecretFields & FieldsNotStored;

type SettersOf<Fields> = {
  readonly [Key in keyof Fields & string as `set${Capitalize<Key>}`]: (value: Fields[Key]) => void;
};
/** Written together with others, or answering whether the service agreed. */
type KeyWithOwnSetter =
  | 'voiceAgentKey'
  | 'translationKey'
  | 'selectedMicDeviceId'
  | 'selectedMicDeviceLabel'
  | 'transcriptionModelByProvider'
  | 'reasoningModelByProvider';

export interface SettingsActions
  extends SettersOf<Pick<StoredSettings, Exclude<SettingKey, KeyWithOwnSetter>>>,
    SettersOf<SecretFields> {
  setCortiClientId(id: string): void;
  setVoiceAgentKey(hotkeys: string): Promise<boolean>;
  setTranslationKey(hotkeys: string): Promise<boolean>;
  setSelectedMicDevice(deviceId: string, label: string): void;
  setCustomPrompt(kind: PromptKind, prompt: string): void;
}

export type SettingsState = SettingsFields & SettingsActions;
