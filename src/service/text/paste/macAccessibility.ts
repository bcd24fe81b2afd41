import { translate } from '../../core/i18nMain.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

export interface MacAccessibilityNeeds {
  programs: Pick<OutsidePrograms, 'run'>;
  /** Asks the system whether this application may press keys; it may show its own question when `prompt` is true. */
  isTrusted(prompt: boolean): boolean;
  now?(): number;
}

/** The dialog comes at most this often. */
const ACCESSIBILITY_CHECK_TTL_MS = 5000;

const SETTINGS_PLACES = [
  ['x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility'],
  ['-b', 'com.apple.systempreferences'],
  ['/System/Library/PreferencePanes/Security.prefPane'],
] as const;

const quote = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`;

/** macOS lets only trusted applications press keys in others. */
export class MacAccessibility {
  readonly #needs: MacAccessibilityNeeds;
  readonly #now: () => number;
  #answer = { trusted: false, keptUntil: 0 };

  constructor(needs: MacAccessibilityNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Explains a refusal in a dialog, unless it is asked silently. */
  checkAccessibilityPermissions(silent = false): boolean {
    if (silent) return this.#needs.isTrusted(false);
    if (this.#now() < this.#answer.keptUntil) return this.#answer.trusted;
    const trusted = this.#needs.isTrusted(false);
    this.#answer = { trusted, keptUntil: this.#now() + ACCESSIBILITY_CHECK_TTL_MS };
    if (!trusted) void this.#showAccessibilityDialog();
    return trusted;
  }

  /** Lets the system ask the user. */
  prompt(): boolean {
    return this.#needs.isTrusted(true);
  }

  /** The keys did not arrive, so what the system said before may be out of date. */
  forget(): void {
    this.#answer.keptUntil = 0;
  }

  async #showAccessibilityDialog(): Promise<void> {
    const [message, cancel, open] = ['message', 'cancel', 'openSettings'].map((name) =>
      quote(translate(`macAccessibility.${name}`)),
    );
    // Only a button called "Cancel" cancels without being named so.
    const buttons = `buttons {${cancel}, ${open}} default button ${open} cancel button ${cancel}`;
    const { code } = await this.#needs.programs.run('osascript', [
      '-e',
      `display dialog ${message} ${buttons}`,
    ]);
    if (code === 0) await this.#openSystemSettings();
  }

  async #openSystemSettings(): Promise<void> {
    const { run } = this.#needs.programs;
    for (const place of SETTINGS_PLACES) if ((await run('open', place)).code === 0) return;
    const { error } = await run('open', ['-a', 'System Preferences']);
    if (error) await run('open', ['-a', 'System Settings']);
  }
}
