import {
  isSavedKeyPlaceholder,
  parseSavedKeyPlaceholder,
  SECRET_SLOT_BY_STORE_KEY,
  type SecretSlot,
  type SecretStoreKey,
  savedKeyPlaceholder,
} from '../../shared/config/secretSlots.ts';
import type { SettingsKeeper } from './settingsKeeper.ts';
import type { SecretFields, SettingsFields } from './settingsState.ts';

type Field = SecretStoreKey | 'cortiClientId';

/** Not a setting: a new value tells the other windows that the service's keys changed. */
export const KEYS_CHANGED_ENTRY = '_secretKeysChanged';

const TYPING_PAUSE = 250;
const FILE_PAUSE = 1000;

const SECRET_FIELDS = Object.keys(SECRET_SLOT_BY_STORE_KEY) as SecretStoreKey[];

/** Hands keys to the service as they are typed. A window itself holds nothing but placeholders. */
export class SecretKeys {
  readonly #settings: SettingsKeeper;
  readonly #pending = new Map<Field, { timer: ReturnType<typeof setTimeout>; start(): void }>();
  readonly #running = new Map<Promise<void>, Field>();
  #fileTimer: ReturnType<typeof setTimeout> | undefined;
  #refreshes = 0;

  constructor(settings: SettingsKeeper) {
    this.#settings = settings;
  }

  /** Takes a typed key, an empty text, or the placeholder of another slot whose key is to be used here too. */
  set(field: SecretStoreKey, value: string): void {
    const { base: slot, save } = SECRET_SLOT_BY_STORE_KEY[field];
    const named = parseSavedKeyPlaceholder(value);
    if (named === slot || (named === null && isSavedKeyPlaceholder(value))) return;
    const filled = named !== null || value.trim() !== '';
    this.#settings.show({ [field]: filled ? savedKeyPlaceholder(slot) : '' });
    if (named) this.#schedule(field, 0, () => this.#copy(named, slot));
    else this.#schedule(field, TYPING_PAUSE, () => this.#settings.service[save](value));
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
    const [held, cortiClientId] = await Promise.all([
      service.getSecretKeyStatus(),
      service.getCortiClientId(),
    ]);
    if (refresh !== this.#refreshes) return held;
    const placeholders = SECRET_FIELDS.map((field) => {
      const { base } = SECRET_SLOT_BY_STORE_KEY[field];
      return [field, held[base] ? savedKeyPlaceholder(base) : ''];
    });
    const fields: SecretFields & Pick<SettingsFields, 'cortiClientId'> = {
      ...Object.fromEntries(placeholders),
      cortiClientId,
    };
    const busy = new Set([...this.#pending.keys(), ...this.#running.values()]);
    const changed = Object.entries(fields).filter(
      ([field, value]) => !busy.has(field as Field) && this.#settings.state[field as Field] !== value,
    );
    if (changed.length > 0) {
      this.#settings.show(Object.fromEntries(changed));
      dispatchEvent(new Event('api-key-changed'));
    }
    return held;
  }

  async #copy(from: SecretSlot, to: SecretSlot): Promise<void> {
    const answer = await this.#settings.service.copySecretKey(from, to);
    if (!answer.success) throw new Error(answer.error);
    if (!answer.saved) throw new Error('There is no key to copy');
  }

  /** A later change of the same field replaces one that has not left yet. */
  #schedule(field: Field, pause: number, write: () => Promise<unknown>): void {
    clearTimeout(this.#pending.get(field)?.timer);
    const start = () => {
      this.#pending.delete(field);
      const run = write()
        .catch((error: Error) => this.#failed(field, error))
        .then(() => {
          this.#running.delete(run);
          this.#settings.storage.setItem(KEYS_CHANGED_ENTRY, crypto.randomUUID());
        });
      this.#running.set(run, field);
    };
    this.#pending.set(field, { timer: setTimeout(start, pause), start });
  }

  /** The field must not go on showing a key that the service does not hold. */
  #failed(field: Field, error: Error): void {
    this.#warn('Failed to persist secret', error, field);
    if (!this.#pending.has(field)) this.#settings.show({ [field]: '' });
    queueMicrotask(() =>
      this.refresh().catch((refusal) => this.#warn('Failed to ask for saved keys', refusal)),
    );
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

  #warn(message: string, error: Error, field?: Field): void {
    this.#settings.log.warn(message, { provider: field, error: error.message }, 'settings');
  }
}
