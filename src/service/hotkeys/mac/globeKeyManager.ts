import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import type { Logger } from '../../../shared/logger.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { killProcess, waitForClose } from '../../core/processes/stopProcess.ts';
import type { MacNativeListenerConfig } from '../hotkeyManager.ts';
import { resolveListenerBinary } from './globeListener.ts';

const MAX_RESTART_ATTEMPTS = 3;
const RESTART_DELAY_MS = 1000;
/** After this long a listener has proved itself. */
const RESTART_RESET_MS = 10_000;
const PREFERENCE_RECOVERY_TIMEOUT_MS = 2000;
const PREFERENCE_RECOVERY_TERMINATION_TIMEOUT_MS = 1000;

/** `FN_DOWN`, `RIGHT_MOD_UP:RightOption`, `MODIFIER_UP:option`, `MOUSE_BUTTON_DOWN:MouseButton4` */
const LINE = /^(FN|RIGHT_MOD|MODIFIER|MOUSE_BUTTON)_(DOWN|UP)(?::\s*(.+))?$/;

interface GlobeKeyEvents {
  /** `GLOBE`, a right-hand modifier or a side button of the mouse. */
  'key-down': [hotkey: string];
  'key-up': [hotkey: string];
  /** Another key was pressed with the Globe key, which was meant as a modifier then. */
  'globe-interrupted': [];
  'modifier-up': [modifier: string];
  /** The listener is off for the rest of this run. */
  failed: [error: Error];
}

export interface GlobeKeyManagerNeeds {
  userData: string;
  logger: Logger;
  /** Throws a text for the user when there is none. */
  findProgram?(): string;
  watchHelperProcess?(child: ChildProcess, name: string): unknown;
}

/**
 * Runs the program that sees what the shell of a Mac cannot bind: the Globe key, one modifier alone and the side
 * buttons of the mouse. It also keeps the system's own action for the Globe key away, and needs the user's permission.
 */
export class GlobeKeyManager extends EventEmitter<GlobeKeyEvents> {
  readonly #needs: GlobeKeyManagerNeeds;
  readonly #preferenceStatePath: string;
  #config: MacNativeListenerConfig = { mouseButtons: [], suppressGlobeAction: false };
  #listener: ChildProcess | null = null;
  #restarts = 0;
  #nextStart: NodeJS.Timeout | undefined;
  #isBlocked = false;

  constructor(needs: GlobeKeyManagerNeeds) {
    super();
    this.#needs = needs;
    this.#preferenceStatePath = join(needs.userData, 'globe-preference-state.json');
  }

  /** A running listener takes it up in place: a new one would miss keys meanwhile. */
  setConfiguration({ mouseButtons, suppressGlobeAction }: MacNativeListenerConfig): void {
    const config = { mouseButtons: [...mouseButtons].sort(), suppressGlobeAction };
    const line = JSON.stringify(config);
    if (line === JSON.stringify(this.#config)) return;
    this.#config = config;
    if (!this.#listener) return;
    if (this.#listener.stdin?.writable) this.#listener.stdin.write(`${line}\n`);
    else {
      this.stop();
      this.start();
    }
  }

  start(): void {
    if (this.#listener) return;
    try {
      if (this.#isBlocked) {
        throw new Error('Globe listener blocked because preference recovery could not be terminated');
      }
      this.#follow(launchChild(this.#findProgram(), this.#arguments(), { endsWithService: true }));
    } catch (error) {
      this.#fail(error as Error);
    }
  }

  stop(): void {
    clearTimeout(this.#nextStart);
    const listener = this.#listener;
    // Forgotten first, so that its end is known to be asked for
    this.#listener = null;
    killProcess(listener);
  }

  /** A listener that crashed has left the user's setting for the Globe key changed. Never rejects. */
  async restoreLeftoverSystemPreference(): Promise<void> {
    const { logger } = this.#needs;
    if (!existsSync(this.#preferenceStatePath)) return;
    try {
      const args = [
        '--globe-preference-state',
        this.#preferenceStatePath,
        '--restore-leftover-globe-preference',
      ];
      const recovery = launchChild(this.#findProgram(), args, { stdio: 'ignore' });
      recovery.on('error', (error) =>
        logger.warn('Preference recovery failed', { error: error.message }, 'hotkey'),
      );
      if (await waitForClose(recovery, PREFERENCE_RECOVERY_TIMEOUT_MS)) return;
      killProcess(recovery, 'SIGKILL');
      // Two programs must not change the setting at once
      this.#isBlocked = !(await waitForClose(recovery, PREFERENCE_RECOVERY_TERMINATION_TIMEOUT_MS));
      const outcome = this.#isBlocked
        ? `Preference recovery helper did not exit within ${PREFERENCE_RECOVERY_TERMINATION_TIMEOUT_MS}ms after SIGKILL`
        : 'Preference recovery helper was terminated after timing out';
      logger.warn(outcome, undefined, 'hotkey');
    } catch (error) {
      logger.warn('Preference recovery skipped', { error: String(error) }, 'hotkey');
    }
  }

  #findProgram(): string {
    const { findProgram, logger } = this.#needs;
    return findProgram ? findProgram() : resolveListenerBinary(logger);
  }

  #arguments(): string[] {
    const { mouseButtons, suppressGlobeAction } = this.#config;
    return [
      ...(mouseButtons.length > 0 ? [mouseButtons.join(',')] : []),
      '--globe-preference-state',
      this.#preferenceStatePath,
      ...(suppressGlobeAction ? ['--suppress-system-globe-action'] : []),
    ];
  }

  #follow(listener: ChildProcess): void {
    const { logger, watchHelperProcess } = this.#needs;
    this.#listener = listener;
    watchHelperProcess?.(listener, 'macos-globe-listener');
    const isCurrent = () => this.#listener === listener;
    const proved = setTimeout(() => {
      if (this.#restarts > 0) logger.debug('Sustained uptime — restart counter reset', undefined, 'hotkey');
      this.#restarts = 0;
    }, RESTART_RESET_MS);
    // It may end before it has read what it is told
    listener.stdin?.on('error', () => undefined);
    createInterface(listener.stdout as Readable).on('line', (line) => isCurrent() && this.#read(line.trim()));
    createInterface(listener.stderr as Readable).on('line', (line) => {
      if (isCurrent() && line.includes('Failed to create event monitor')) this.#fail(new Error(line.trim()));
      else logger.warn('Non-fatal stderr output', { line }, 'hotkey');
    });
    listener.on('error', (error) => isCurrent() && this.#fail(error));
    listener.on('close', (code, signal) => {
      clearTimeout(proved);
      if (!isCurrent()) return;
      this.#listener = null;
      this.#ended(code, signal);
    });
  }

  /** A clean end means that the system took the view of the keys away, as it does over a sleep. */
  #ended(code: number | null, signal: NodeJS.Signals | null): void {
    if (signal === 'SIGINT' || signal === 'SIGTERM') return;
    if (code === 0 && this.#restarts < MAX_RESTART_ATTEMPTS) {
      this.#restarts += 1;
      const attempts = { attempt: this.#restarts, of: MAX_RESTART_ATTEMPTS };
      this.#needs.logger.warn('Globe key listener ended and is started again', attempts, 'hotkey');
      this.#nextStart = setTimeout(() => this.start(), RESTART_DELAY_MS);
      return;
    }
    const text =
      code === 0
        ? `Globe key listener keeps exiting unexpectedly (${MAX_RESTART_ATTEMPTS} restarts failed). Try restarting Orvane.`
        : `Globe key listener exited with code ${code} signal ${signal}`;
    this.#fail(new Error(text));
  }

  #read(line: string): void {
    const [, event, phase, name = ''] = LINE.exec(line) ?? [];
    const hotkey = event === 'FN' ? 'GLOBE' : name;
    if (line === 'FN_INTERRUPTED') this.emit('globe-interrupted');
    else if (hotkey === '') return;
    else if (event === 'MODIFIER') this.emit('modifier-up', hotkey.toLowerCase());
    else this.emit(phase === 'DOWN' ? 'key-down' : 'key-up', hotkey);
  }

  #fail(error: Error): void {
    this.stop();
    this.#needs.logger.error('GlobeKeyManager error', error);
    this.emit('failed', error);
  }
}
