import type { ProgramOutcome } from '../../core/processes/runProgram.ts';
import { failureOf, type MediaControl, type MediaNeeds, runMediaCommand } from './mediaCommand.ts';

const COMMANDS = { play: '0', pause: '1' } as const;

/**
 * The system tells only its own programs what plays, so its `perl` loads our adapter. Without that there is just the
 * media key, which starts what rests as readily as it pauses what plays.
 */
export class MacMedia implements MediaControl {
  readonly #needs: MediaNeeds;
  #paused: 'by adapter' | 'by key' | null = null;

  constructor(needs: MediaNeeds) {
    this.#needs = needs;
  }

  async pause(): Promise<boolean> {
    this.#paused = null;
    const isPlaying = await this.#isPlaying();
    if (isPlaying === false) {
      this.#log('Adapter reports no media playing');
      return false;
    }
    if (isPlaying && (await this.#send('pause'))) this.#paused = 'by adapter';
    else if (await this.toggle()) this.#paused = 'by key';
    return this.#paused !== null;
  }

  async resume(): Promise<boolean> {
    const paused = this.#paused;
    this.#paused = null;
    if (paused === null) return false;
    return (paused === 'by adapter' && (await this.#send('play'))) || this.toggle();
  }

  /** Presses the media key. */
  async toggle(): Promise<boolean> {
    const helper = this.#needs.programs.helper('macos-media-remote');
    if (helper === null) return false;
    const outcome = await runMediaCommand(this.#needs, helper, ['--media-key-toggle']);
    if (outcome.code === 0) this.#log('Media key sent via CGEvent helper');
    else this.#log('CGEvent media-key helper failed', failureOf(outcome));
    return outcome.code === 0;
  }

  /** Null when it cannot be told. */
  async #isPlaying(): Promise<boolean | null> {
    const outcome = await this.#runAdapter('get', '--no-artwork');
    if (outcome === null) return null;
    if (outcome.code !== 0) {
      this.#log('Adapter get failed, falling back to media key', failureOf(outcome));
      return null;
    }
    try {
      return Boolean(JSON.parse(outcome.stdout)?.playing);
    } catch {
      return null;
    }
  }

  async #send(command: keyof typeof COMMANDS): Promise<boolean> {
    const outcome = await this.#runAdapter('send', COMMANDS[command]);
    if (outcome?.code === 0) {
      this.#log(command === 'pause' ? 'Media paused via adapter' : 'Media resumed via adapter');
      return true;
    }
    this.#log(`Adapter send ${command} failed, falling back to media key`, outcome && failureOf(outcome));
    return false;
  }

  async #runAdapter(...args: string[]): Promise<ProgramOutcome | null> {
    const { programs } = this.#needs;
    const script = programs.resource('mediaremote-adapter.pl');
    const framework = programs.resource('MediaRemoteAdapter.framework');
    if (script === null || framework === null) return null;
    return runMediaCommand(this.#needs, '/usr/bin/perl', [script, framework, ...args]);
  }

  #log(message: string, details?: object | null): void {
    this.#needs.logger.debug(message, details, 'media');
  }
}
