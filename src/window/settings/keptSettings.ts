import type { Bridge } from '../../shared/bridge/index.ts';
import type { SecretStoreKey } from '../../shared/config/secretSlots.ts';
import type { Logger } from '../../shared/logger.ts';
import type { SettingsFields, SettingsState } from './settingsState.ts';
import type { SettingKey, StoredSettings } from './table/index.ts';

export interface SettingsNeeds {
  readonly storage: Storage;
  readonly service: Bridge;
  readonly log: Pick<Logger, 'info' | 'warn'>;
}

/** One window's settings, as the actions on them see them. */
export interface KeptSettings extends SettingsNeeds {
  readonly state: SettingsState;
  readonly secretKeys: {
    set(field: SecretStoreKey, value: string, address?: string): void;
    setCortiClientId(id: string): void;
  };
  /** Changes this window's state alone. */
  show(change: Partial<SettingsFields>): void;
  /** Writes the entries in the order given, then changes the state once. Answers what was kept. */
  keep(change: Partial<StoredSettings>): Partial<StoredSettings>;
  /** What a plain setter does: keeps the value and tells the service where the table says so. */
  change(key: SettingKey, value: unknown): void;
}
