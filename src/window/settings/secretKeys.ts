import {
  hostOfSavedKey,
  isSavedKeyPlaceholder,
  parseSavedKeyPlaceholder,
  SECRET_SLOT_BY_STORE_KEY,
  type SecretSlot,
  type SecretStoreKey,
  savedKeyPlaceholder,
} from '../../shared/config/secretSlots.ts';
import { hostOf } from '../../shared/config/urlUtils.ts';
import type { KeptSettings } from './keptSettings.ts';
import type { SecretFields, SettingsFields } from './settingsState.ts';

type Field = SecretStoreKey | 'cortiClientId';

/** Not a setting: a new value tells the other windows that the service's keys changed. */
export const KEYS_CHANGED_ENTRY = '_secretKeysChanged';

const TYPING_PAUSE = 250;
const FILE_PAUSE = 1000;

const SECRET_FIELDS = Object.keys(SECRET_SLOT_BY_STORE_KEY) as SecretStoreKey[];

/** Hands keys to the service as they are typed. A window itself holds nothing but placeholders. */
export class SecretKeys {
  readonly #settings: KeptSettings;
  readonly #pending = new Map<Field, { timer: ReturnType<typeof setTimeout>; start(): void }>();
  readonly #running = new Map<Promise<void>, Field>();
  #fileTimer: ReturnType<typeof setTimeout> | undefined;
  #refreshes = 0;

  constructor(settings: KeptSettings) {
    this.#settings = settings;
  }

  /**
   * Takes a typed key, an empty text, or the placeholder of another slot whose key is to be used here too. A key that is
   * typed for a server of the user's own belongs to its address.
   */
  set(field: SecretStoreKey, value: string, address = ''): void {
    const { base: slot, save } = SECRET_SLOT_BY_STORE_KEY[field];
    const named = parseSavedKeyPlaceholder(value);
    if (named === slot || (named === null && isSavedKeyPlaceholder(value))) return;
    const filled = named !== null || value.trim() !== '';
    const host = named ? hostOfSavedKey(value) : hostOf(address);
    this.#settings.show({ [field]: filled ? savedKeyPlaceholder(slot, host) : '' });
    const written: [key: string, address?: string] = address ? [value, address] : [value];
    if (named) this.#schedule(field, 0, () => this.#copy(named, slot), 'Failed to copy secret');
    else this.#schedule(field, TYPING_PAUSE, () => this.#settings.service[save](...written));
    this.#accepted();
  }

  setCortiClientId(id: string): void {
    this.#settings.show({ cortiClientId: id });
    this.#schedule('cortiClientId', TYPING_PAUSE, () => this.#settings.service.saveCortiClientId(id));
    this.#accepted();
  }

  /** Settles when the service holds everything typed so far. */
  async flush(): Promise<void> {
    for (const { timer, start } of [...this.#pending.values()]) {
      clearTimeout(timer);
      start();
    }
    await Promise.all(this.#running.keys());
  }

  /** Shows what the service holds now, and answers it. A field whose key is still on its way is left alone. */
  async refresh(): Promise<Readonly<Record<SecretSlot, boolean>>> {
    const { service } = this.#settings;
    const refresh = ++this.#refreshes;
    const [held, hosts, cortiClientId] = await Promise.all([
      service.getSecretKeyStatus(),
      service.getSecretKeyHosts(),
      service.getCortiClientId(),
    ]);
    if (refresh !== this.#refreshes) return held;
    const placeholders = SECRET_FIELDS.map((field) => {
      const { base } = SECRET_SLOT_BY_STORE_KEY[field];
      return [field, held[base] ? savedKeyPlaceholder(base, hosts[base]) : ''];
    });
    const fields: SecretFields & Pick<SettingsFields, 'cortiClientId'> = {
      ...Object.fromEntries(placeholders),
      cortiClientId,
    };
    const busy = new Set([...this.#pending.keys(), ...this.#running.values()]);
    const changed = Object.entries(fields).filter(
      ([field, value]) => !busy.has(field as Field) && this.#settings.state[field as Field] !== value,
    );
    if (changed.length > 0) this.#settings.show(Object.fromEntries(changed));
    return held;
  }

  async #copy(from: SecretSlot, to: SecretSlot): Promise<void> {
    const answer = await this.#settings.service.copySecretKey(from, to);
    if (!answer.success) throw new Error(answer.error);
    if (!answer.saved) throw new Error('There is no key to copy');
  }

  /** A later change of the same field replaces one that has not left yet. */
  #schedule(
    field: Field,
    pause: number,
    write: () => Promise<unknown>,
    failure = 'Failed to persist secret',
  ): void {
    clearTimeout(this.#pending.get(field)?.timer);
    const start = () => {
      this.#pending.delete(field);
      const run: Promise<void> = write().then(
        () => this.#settled(run),
        (error: Error) => {
          this.#warn(failure, error, field);
          this.#settled(run);
          this.#showWhatIsSaved(field);
        },
      );
      this.#running.set(run, field);
    };
    this.#pending.set(field, { timer: setTimeout(start, pause), start });
  }

  #settled(run: Promise<void>): void {
    this.#running.delete(run);
    this.#settings.storage.setItem(KEYS_CHANGED_ENTRY, crypto.randomUUID());
  }

  /** After a failed write, or the field would go on showing a key that the service does not hold. */
  #showWhatIsSaved(field: Field): void {
    if (!this.#pending.has(field)) this.#settings.show({ [field]: '' });
    this.refresh().catch((error: Error) => this.#warn('Failed to ask for saved keys', error, field));
  }

  #accepted(): void {
    dispatchEvent(new Event('api-key-changed'));
    clearTimeout(this.#fileTimer);
    this.#fileTimer = setTimeout(() => {
      this.#settings.service
        .saveAllKeysToEnv()
        .catch((error: Error) => this.#warn('Failed to persist API keys to .env', error));
    }, FILE_PAUSE);
  }

  #warn(message: string, error: Error, provider?: Field): void {
    this.#settings.log.warn(message, { provider, error: error.message }, 'settings');
  }
}
