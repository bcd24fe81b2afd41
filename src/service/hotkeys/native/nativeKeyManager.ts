import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { resolveBundledBinary } from '../../core/processes/binaryResolver.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { killProcess } from '../../core/processes/stopProcess.ts';

/** The listener programs, in the order tried. A Mac has a listener of another kind. */
const PROGRAMS: Record<Platform, readonly string[]> = {
  linux: [`linux-key-listener-${process.arch}`, 'linux-key-listener'],
  win32: ['windows-key-listener.exe'],
  darwin: [],
};

/** As the log calls them. */
const LISTENER_NAMES: Record<Platform, string> = {
  linux: 'Linux key listener',
  win32: 'Windows key listener',
  darwin: '',
};

/** A listener that dies more often than this within a minute is not started again. */
const RESTARTS = { most: 3, withinMs: 60_000 };

interface NativeKeyEvents {
  'key-down': [hotkey: string];
  'key-up': [hotkey: string];
  /** Another key has come while it is held. */
  'key-joined': [hotkey: string];
  ready: [];
  /** It cannot be kept running. Once until a listener is started again. */
  failed: [error: Error];
  /** The program is missing; told once. */
  unavailable: [error: Error];
  /** This desktop shows its keys to nobody. */
  'permission-denied': [];
}

interface NativeKeyManagerNeeds {
  platform: Platform;
  logger: Logger;
  findProgram?: (name: string) => string | null;
}

/** Runs one small program for each watched hotkey, which sees the key whichever window has the focus. */
export class NativeKeyManager extends EventEmitter<NativeKeyEvents> {
  readonly #needs: NativeKeyManagerNeeds;
  readonly #listeners = new Map<string, ChildProcess>();
  readonly #held = new Set<string>();
  #restartTimes: number[] = [];
  #hasReportedError = false;
  #hasReportedUnavailable = false;

  constructor(needs: NativeKeyManagerNeeds) {
    super();
    this.#needs = needs;
  }

  isAvailable(): boolean {
    return this.#resolveListenerBinary() !== null;
  }

  /** Watches exactly these hotkeys from now on. Running listeners stay. */
  setKeys(hotkeys: readonly string[]): void {
    const wanted = new Set(PROGRAMS[this.#needs.platform].length > 0 ? hotkeys : []);
    for (const hotkey of this.#listeners.keys()) if (!wanted.has(hotkey)) this.#stop(hotkey);
    const missing = [...wanted].filter((hotkey) => !this.#listeners.has(hotkey));
    if (missing.length === 0) return;
    const program = this.#resolveListenerBinary();
    if (program !== null) for (const hotkey of missing) this.#start(program, hotkey);
    else if (!this.#hasReportedUnavailable) {
      this.#hasReportedUnavailable = true;
      this.emit('unavailable', new Error(`${this.#name} binary not found`));
    }
  }

  stop(): void {
    this.setKeys([]);
  }

  get #name(): string {
    return LISTENER_NAMES[this.#needs.platform];
  }

  #resolveListenerBinary(): string | null {
    const { platform, logger } = this.#needs;
    const find = this.#needs.findProgram ?? ((name) => resolveBundledBinary(name, 'ptt', { logger }));
    for (const name of PROGRAMS[platform]) {
      const path = find(name);
      if (path !== null) return path;
    }
    return null;
  }

  #start(program: string, hotkey: string): void {
    const child = launchChild(program, [hotkey], {
      stdio: ['ignore', 'pipe', 'pipe'],
      endsWithService: true,
    });
    this.#hasReportedError = false;
    this.#listeners.set(hotkey, child);
    createInterface(child.stdout as Readable).on('line', (line) =>
      this.#handleOutputLine(line.trim(), hotkey),
    );
    createInterface(child.stderr as Readable).on('line', (line) =>
      this.#needs.logger.debug('Key listener', { hotkey, line }, 'ptt'),
    );
    child.on('error', (error) => {
      if (this.#forget(hotkey, child)) this.#reportError(error);
    });
    child.on('close', (code, signal) => {
      if (!this.#forget(hotkey, child)) return;
      // Nobody would see the release of a key that is down now
      if (this.#held.has(hotkey)) this.#handleOutputLine('KEY_UP', hotkey);
      if (code === 0) return;
      if (this.#mayRestart()) this.#start(program, hotkey);
      else {
        this.#reportError(new Error(`${this.#name} exited with code ${code} signal ${signal}`));
      }
    });
  }

  #mayRestart(): boolean {
    const now = Date.now();
    this.#restartTimes = [...this.#restartTimes.filter((time) => now - time < RESTARTS.withinMs), now];
    return this.#restartTimes.length <= RESTARTS.most;
  }

  /** Forgotten first, so that its end is known to be asked for. */
  #stop(hotkey: string): void {
    const child = this.#listeners.get(hotkey);
    this.#listeners.delete(hotkey);
    this.#held.delete(hotkey);
    killProcess(child);
  }

  /** False for a listener that was stopped or replaced: its late end changes nothing. */
  #forget(hotkey: string, child: ChildProcess): boolean {
    return this.#listeners.get(hotkey) === child && this.#listeners.delete(hotkey);
  }

  #handleOutputLine(line: string, hotkey: string): void {
    if (line === 'KEY_DOWN') this.#held.add(hotkey);
    if (line === 'KEY_UP') this.#held.delete(hotkey);
    if (line === 'KEY_DOWN') this.emit('key-down', hotkey);
    else if (line === 'KEY_UP') this.emit('key-up', hotkey);
    else if (line === 'KEY_JOINED') this.emit('key-joined', hotkey);
    else if (line === 'READY') this.emit('ready');
    else if (line === 'NO_PERMISSION') this.emit('permission-denied');
    else if (line !== '') this.#needs.logger.debug('Key listener', { hotkey, line }, 'ptt');
  }

  #reportError(error: Error): void {
    if (this.#hasReportedError) return;
    this.#hasReportedError = true;
    this.emit('failed', error);
  }
}
