import { join } from 'node:path';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import {
  isSavedKeyPlaceholder,
  SECRET_SLOTS,
  type SecretSlotRow,
} from '../../../shared/config/secretSlots.ts';
import { START_SETTINGS } from '../../../shared/config/startSettings.ts';
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import type { Logger } from '../../../shared/logger.ts';
import { normalizeUiLanguage, type UiLanguage } from '../../../shared/uiLanguage.ts';
import type { PillStartPosition } from '../../../shared/windows/pillPosition.ts';
import type { HandedKeys } from '../secrets/handedKeys.ts';
import { SealedFiles } from '../secrets/sealedFiles.ts';
import type { SecretCrypto } from '../secrets/secretCrypto.ts';
import { SecretKeyStore } from '../secrets/secretKeyStore.ts';
import {
  EnvironmentFile,
  formatEnvironment,
  isSettingValue,
  parseEnvironment,
  readEnvironmentSync,
  withoutKeys,
} from './environmentFile.ts';
import {
  isSecretKey,
  LOG_LEVEL_KEY,
  PERSISTED_KEYS,
  type PersistedKey,
  type RetiredSettingKey,
  SETTING_KEYS,
  type SettingKey,
} from './persistedKeys.ts';

type Saved = { success: true };
const SAVED: Saved = { success: true };

/** A full disk has room again at some time. */
const WRITE_AGAIN_MS = 5000;

/** No control writes it. The file keeps what was typed there, and a start that is given another number goes by that. */
const THREADS_KEY = 'WHISPER_THREADS';

const PILL_START_POSITIONS: readonly PillStartPosition[] = ['bottom-right', 'center', 'bottom-left'];

interface EnvironmentManagerNeeds {
  userData: string;
  crypto: SecretCrypto;
  logger: Logger;
  env?: Record<string, string | undefined>;
  handedKeys?: HandedKeys;
}

type SecretAccessors = { [Row in SecretSlotRow as Row['get']]: () => string } & {
  [Row in SecretSlotRow as Row['save']]: (value: string) => Saved;
};

/**
 * The service's own settings: what it needs before any window exists, and the provider keys. Settings live in the
 * process environment, where each part of the service reads them, and in one file. Built once: its files are read
 * only here, so a value that was just saved is never replaced by an older one.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the accessors are installed below, from the table that types them
export class EnvironmentManager {
  readonly file: EnvironmentFile;
  /** Hears why settings or keys could not be written. They are written again until that works. */
  onUnwritten: (failure: unknown) => void = () => undefined;
  /** Hears of stored keys that a closed keychain had kept back. */
  onKeysOpened: () => void = () => undefined;
  readonly #env: Record<string, string | undefined>;
  readonly #logger: Logger;
  /** The one sealing of the service, also for the secrets of other areas. */
  readonly crypto: SecretCrypto;
  readonly #sealedFiles: SealedFiles;
  readonly #secrets: SecretKeyStore;
  readonly #catchUp = singleFlight(async () => {
    await this.#secrets.catchUp();
    this.onKeysOpened();
  });
  #keysOpened: Promise<void> | null = null;
  #writeAgain: NodeJS.Timeout | undefined;

  constructor({ userData, crypto, logger, env = process.env, handedKeys = {} }: EnvironmentManagerNeeds) {
    this.#env = env;
    this.#logger = logger;
    this.file = new EnvironmentFile(join(userData, '.env'));
    for (const [key, value] of readEnvironmentSync(this.file.path)) {
      if (key !== THREADS_KEY || !env[key]) env[key] = value;
    }
    this.crypto = crypto;
    this.#sealedFiles = new SealedFiles(userData, crypto);
    this.#secrets = new SecretKeyStore({
      env,
      handedKeys,
      logger,
      sealedFiles: this.#sealedFiles,
      rewriteSettings: () => this.saveAllKeysToEnvFile(),
      removeSettingLines: (keys) => this.#removeLines(keys),
      writeLater: (failure, write) => void this.#writeLater(failure, write),
    });
    crypto.onOpened(() => void this.#catchUp());
  }

  /** For the process that takes this one's place. */
  get unsealedKeys(): HandedKeys {
    return this.#secrets.unsealed;
  }

  /** Whether a key that is saved now is still there after a restart. */
  canKeepSecrets(): Promise<boolean> {
    return this.crypto.isAvailable();
  }

  /**
   * Seals the keys of an older settings file and opens the sealed ones, once. The keychain may ask the user for a
   * password meanwhile, so only who needs a key waits for it. Where it refused, it is asked again.
   */
  async init(): Promise<void> {
    this.#keysOpened ??= this.#secrets.init();
    await this.#keysOpened;
    if (this.#secrets.awaitsKeychain && (await this.crypto.isAvailable())) await this.#catchUp();
  }

  getKey(key: PersistedKey): string {
    return (isSecretKey(key) ? this.#secrets.get(key) : this.#env[key]) || '';
  }

  /** A window's placeholder for a key never overwrites that key. */
  saveKey(key: PersistedKey, value: string | null | undefined): Saved {
    if (isSavedKeyPlaceholder(value)) return SAVED;
    if (isSecretKey(key)) this.#secrets.save(key, value ?? '');
    else this.#setVariable(key, value);
    return SAVED;
  }

  /** Takes over several settings at once; null removes one. The file is written only when something changed. */
  syncStartupEnv(changes: { readonly [Key in SettingKey | RetiredSettingKey]?: string | null }): void {
    const changed = Object.entries(changes).filter(
      ([key, value]) => (value ?? '') !== (this.#env[key] ?? ''),
    );
    if (changed.length === 0) return;
    for (const [key, value] of changed) this.#setVariable(key, value);
    const synced = Object.fromEntries(changed);
    this.#logger.debug('Synced startup env vars', synced, 'environment');
    this.#writeSoon('Failed to persist startup env vars to .env', synced);
  }

  /** Writes the present values when its turn comes, so a burst of changes ends with the latest. */
  async saveAllKeysToEnvFile(): Promise<Saved & { path: string }> {
    await this.file.edit(async (text) => {
      const standing = parseEnvironment(text ?? '');
      const secrets = await this.#secrets.plainLines(standing);
      return formatEnvironment([
        ...PERSISTED_KEYS.map((key) => [key, isSecretKey(key) ? secrets.get(key) : this.#env[key]] as const),
        [LOG_LEVEL_KEY, standing.get(LOG_LEVEL_KEY)],
        [THREADS_KEY, standing.get(THREADS_KEY)],
      ]);
    });
    return { success: true, path: this.file.path };
  }

  /** Takes one key's lines away and leaves all others, those typed by hand too. */
  removeKeyFromEnvFile(key: string): Promise<void> {
    return this.#removeLines([key]);
  }

  async clearAllPersistedData(): Promise<Saved> {
    for (const key of SETTING_KEYS) delete this.#env[key];
    await Promise.all([this.file.remove(), this.#secrets.clear()]);
    return SAVED;
  }

  /** Settles when everything saved so far is on disk. */
  async idle(): Promise<void> {
    await Promise.all([this.file.idle(), this.#sealedFiles.idle()]);
  }

  getDictationKey(): string {
    return this.getKey('DICTATION_KEY');
  }
  saveDictationKey(hotkeys: string): Saved {
    return this.#saveSetting('DICTATION_KEY', hotkeys);
  }

  /** Takes over the hotkey of the older voice-agent window. */
  getVoiceAgentKey(): string {
    const legacy = this.#env.CHAT_AGENT_KEY;
    if (legacy && !this.getKey('VOICE_AGENT_KEY')) {
      delete this.#env.CHAT_AGENT_KEY;
      this.saveVoiceAgentKey(legacy);
    }
    return this.getKey('VOICE_AGENT_KEY');
  }
  saveVoiceAgentKey(hotkeys: string): Saved {
    return this.#saveSetting('VOICE_AGENT_KEY', hotkeys);
  }

  getTranslationKey(): string {
    return this.getKey('TRANSLATION_KEY');
  }
  saveTranslationKey(hotkeys: string): Saved {
    return this.#saveSetting('TRANSLATION_KEY', hotkeys);
  }

  getMeetingKey(): string {
    return this.getKey('MEETING_KEY');
  }
  saveMeetingKey(hotkeys: string): Saved {
    return this.#saveSetting('MEETING_KEY', hotkeys);
  }

  getActivationMode(): ActivationMode {
    const stored = this.getKey('ACTIVATION_MODE') || START_SETTINGS.activationMode;
    return stored === 'push' ? stored : 'tap';
  }
  saveActivationMode(mode: string): Saved {
    return this.#saveSetting('ACTIVATION_MODE', mode === 'push' ? 'push' : 'tap');
  }

  getFloatingIconAutoHide(): boolean {
    return this.#flag('FLOATING_ICON_AUTO_HIDE', START_SETTINGS.floatingIconAutoHide);
  }
  saveFloatingIconAutoHide(on: boolean): Saved {
    return this.#saveSetting('FLOATING_ICON_AUTO_HIDE', String(on));
  }

  getStartMinimized(): boolean {
    return this.#flag('START_MINIMIZED', START_SETTINGS.startMinimized);
  }
  saveStartMinimized(on: boolean): Saved {
    return this.#saveSetting('START_MINIMIZED', String(on));
  }

  getPanelStartPosition(): PillStartPosition {
    const stored = this.getKey('PANEL_START_POSITION');
    return PILL_START_POSITIONS.find((position) => position === stored) ?? START_SETTINGS.panelStartPosition;
  }
  savePanelStartPosition(position: string): Saved {
    return this.#saveSetting('PANEL_START_POSITION', position);
  }

  /** Empty when neither a language nor a fallback is known. */
  getUiLanguage(fallback = ''): UiLanguage | '' {
    const language = this.getKey('UI_LANGUAGE') || fallback;
    return language && normalizeUiLanguage(language);
  }
  saveUiLanguage(language: string): Saved & { language: UiLanguage } {
    const normalized = normalizeUiLanguage(language);
    return { ...this.#saveSetting('UI_LANGUAGE', normalized), language: normalized };
  }

  getCortiClientId(): string {
    return this.getKey('CORTI_CLIENT_ID');
  }
  saveCortiClientId(id: string): Saved {
    return this.saveKey('CORTI_CLIENT_ID', id);
  }

  #flag(key: SettingKey, usual: boolean): boolean {
    return (this.getKey(key) || String(usual)) === 'true';
  }

  #setVariable(key: string, value: string | null | undefined): void {
    if (!value) delete this.#env[key];
    else if (isSettingValue(value)) this.#env[key] = value;
    else throw new Error(`The setting ${key} must be one short line of text`);
  }

  #saveSetting(key: SettingKey, value: string): Saved {
    this.saveKey(key, value);
    this.#writeSoon('Failed to write the settings file:');
    return SAVED;
  }

  #writeSoon(...failure: unknown[]): void {
    this.saveAllKeysToEnvFile().catch((error) => {
      this.#logger.error(...failure, error);
      clearTimeout(this.#writeAgain);
      this.#writeAgain = this.#writeLater(error, () => this.#writeSoon(...failure));
    });
  }

  #writeLater(failure: unknown, write: () => void): NodeJS.Timeout {
    this.onUnwritten(failure);
    return setTimeout(write, WRITE_AGAIN_MS).unref();
  }

  #removeLines(keys: readonly string[]): Promise<void> {
    return this.file.edit((text) => {
      const kept = withoutKeys(text ?? '', keys);
      return kept === (text ?? '') ? null : kept;
    });
  }
}

export interface EnvironmentManager extends SecretAccessors {}

for (const { get, save, env } of SECRET_SLOTS) {
  Object.defineProperties(EnvironmentManager.prototype, {
    [get]: {
      value(this: EnvironmentManager) {
        return this.getKey(env);
      },
    },
    [save]: {
      value(this: EnvironmentManager, value: string) {
        return this.saveKey(env, value);
      },
    },
  });
}
