import type { OutsidePrograms } from '../outsidePrograms.ts';

export interface MacAccessibilityNeeds {
  programs: Pick<OutsidePrograms, 'run'>;
  /** Asks the system whether this application may press keys; it may show its own question when `prompt` is true. */
  isTrusted(prompt: boolean): boolean;
  now?(): number;
}

/** The dialog comes at most this often. */
const ANSWER_KEPT_MS = 5000;

const MESSAGE = [
  '🔒 Orvane needs Accessibility permissions, but it looks like you may have OLD PERMISSIONS from a previous version.',
  '',
  '❗ COMMON ISSUE: If you\'ve rebuilt/reinstalled Orvane, the old permissions may be "stuck" and preventing new ones.',
  '',
  '🔧 To fix this:',
  '1. Open System Settings → Privacy & Security → Accessibility',
  '2. Look for ANY old "Orvane" entries and REMOVE them (click the - button)',
  '3. Also remove any entries with the name of a program runtime, or with unclear names',
  '4. Click the + button and manually add the NEW Orvane app',
  '5. Make sure the checkbox is enabled',
  '6. Restart Orvane',
  '',
  '⚠️ This is especially common during development when rebuilding the app.',
  '',
  '📝 Without this permission, text will only copy to clipboard (no automatic pasting).',
  '',
  'Would you like to open System Settings now?',
].join('\n');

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
  check(silent = false): boolean {
    if (silent) return this.#needs.isTrusted(false);
    if (this.#now() < this.#answer.keptUntil) return this.#answer.trusted;
    const trusted = this.#needs.isTrusted(false);
    this.#answer = { trusted, keptUntil: this.#now() + ANSWER_KEPT_MS };
    if (!trusted) void this.#explain();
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

  async #explain(): Promise<void> {
    const buttons = 'buttons {"Cancel", "Open System Settings"} default button "Open System Settings"';
    const { code } = await this.#needs.programs.run('osascript', [
      '-e',
      `display dialog ${quote(MESSAGE)} ${buttons}`,
    ]);
    if (code === 0) await this.#openSettings();
  }

  async #openSettings(): Promise<void> {
    const { run } = this.#needs.programs;
    for (const place of SETTINGS_PLACES) if ((await run('open', place)).code === 0) return;
    const { error } = await run('open', ['-a', 'System Preferences']);
    if (error) await run('open', ['-a', 'System Settings']);
  }
}
