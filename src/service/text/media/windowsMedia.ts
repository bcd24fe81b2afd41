import { failureOf, type MediaControl, type MediaNeeds, runMediaCommand } from './mediaCommand.ts';
import { MEDIA_KEY_SCRIPT, PAUSE_SCRIPT, resumeScript, UNAVAILABLE } from './windowsMediaScripts.ts';

const POWERSHELL_MS = 5000;

/** Asks the system which programs play. Where it does not tell, there is just the media key, which only toggles. */
export class WindowsMedia implements MediaControl {
  readonly #needs: MediaNeeds;
  #paused: readonly string[] | 'by key' = [];

  constructor(needs: MediaNeeds) {
    this.#needs = needs;
  }

  async pause(): Promise<boolean> {
    this.#paused = [];
    const answer = await this.#run(PAUSE_SCRIPT);
    if (answer !== null) {
      this.#paused = answer.split('|').filter(Boolean);
      const found = this.#paused.length > 0;
      this.#log(found ? 'Media paused via GSMTC' : 'GSMTC found no playing sessions', this.#paused);
      return found;
    }
    if (!(await this.#pressKey('Media paused via media key fallback'))) return false;
    this.#paused = 'by key';
    return true;
  }

  async resume(): Promise<boolean> {
    const paused = this.#paused;
    this.#paused = [];
    if (paused.length === 0) return false;
    if (paused !== 'by key' && (await this.#run(resumeScript(paused))) !== null) {
      this.#log('Media resumed via GSMTC', paused);
      return true;
    }
    return this.#pressKey('Media resumed via media key fallback');
  }

  toggle(): Promise<boolean> {
    return this.#pressKey('Media toggled via Windows media key');
  }

  /** What the script prints; null when the system does not let it work. */
  async #run(script: string): Promise<string | null> {
    const outcome = await this.#powershell(script);
    const answer = outcome.stdout.trim();
    if (outcome.code === 0 && answer !== UNAVAILABLE) return answer;
    this.#log('GSMTC unavailable, falling back to media key', failureOf(outcome));
    return null;
  }

  async #pressKey(success: string): Promise<boolean> {
    const { code } = await this.#powershell(MEDIA_KEY_SCRIPT);
    if (code === 0) this.#log(success);
    return code === 0;
  }

  #powershell(script: string) {
    const args = ['-NoProfile', '-NonInteractive', '-Command', script];
    return runMediaCommand(this.#needs, 'powershell.exe', args, { timeoutMs: POWERSHELL_MS });
  }

  #log(message: string, details?: object): void {
    this.#needs.logger.debug(message, details, 'media');
  }
}
