import type { ChildProcess } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { AccessStatus } from '../../../shared/bridge/systemAccess.ts';
import { detailsOf } from '../../../shared/codedError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import { compareVersions } from '../../../shared/speech/parakeetCapability.ts';
import { getMacOSVersion } from '../../core/processes/systemVersion.ts';
import { type CaptureCallbacks, CaptureHelper } from './captureHelper.ts';
import { findHelper, type HelperDialect, type HelperNeeds, HelperRun, makeExecutable } from './helperRun.ts';

interface TapNeeds extends HelperNeeds {
  userData: string;
  watchHelperProcess?(child: ChildProcess, name: string): unknown;
  systemVersion?: string;
  arch?: string;
}

type PermissionStatus = 'granted' | 'denied' | 'unknown';

interface Access {
  granted: boolean;
  status: AccessStatus;
  error?: string;
}

const HELPER = 'macos-audio-tap';
const DEFAULT_CHUNK_MS = 100;
const ARGUMENTS = ['--sample-rate', MEETING_STREAM_SAMPLE_RATE, '--chunk-ms', DEFAULT_CHUNK_MS].map(String);
const PERMISSION_FILE = '.system-audio-permission';
const MACH_O_64 = 0xfeedfacf;
const ARCH_CPU_TYPE: Record<string, number> = { arm64: 0x0100000c, x64: 0x01000007 };
const UNSUPPORTED: Access = { granted: false, status: 'unsupported' };

const CAPTURE: HelperDialect = {
  tag: 'AudioTapManager',
  startTimeoutMs: 3000,
  stopTimeoutMs: 5000,
  endsBy: 'signal',
  timedOut: 'Timed out starting macOS audio tap. Check System Audio permissions.',
  failed: 'macOS audio tap failed',
  exitedBeforeStart: (how) => `macOS audio tap exited before start ${how}.`,
  exitedUnexpectedly: ({ how }) => `macOS audio tap exited unexpectedly ${how}.`,
};

/** The user has a minute to answer the system's question. */
const PROBE: HelperDialect = {
  ...CAPTURE,
  startTimeoutMs: 60_000,
  exitedBeforeStart: (how) => `macOS audio tap exited ${how}`,
};

/** Why this file cannot run on this processor, told from its first eight bytes. */
export function findArchMismatch(head: Buffer, arch: string): string | null {
  if (head.length < 8 || head.readUInt32LE(0) !== MACH_O_64) {
    return 'macOS audio tap binary is not a valid 64-bit Mach-O file.';
  }
  if (!(arch in ARCH_CPU_TYPE) || head.readInt32LE(4) === ARCH_CPU_TYPE[arch]) return null;
  return `macOS audio tap binary architecture mismatch: binary does not match ${arch}. Reinstall the app or rebuild the helper for ${arch}.`;
}

/** The computer's sound on macOS, and whether the user allows recording it. */
export class AudioTapManager extends CaptureHelper {
  readonly #needs: TapNeeds;
  #permission: PermissionStatus | undefined;
  #request: Promise<Access> | null = null;

  constructor(needs: TapNeeds) {
    super({
      dialect: CAPTURE,
      logger: needs.logger,
      commandLine: async () => ({ program: this.prepareProgram(), args: ARGUMENTS }),
      onLaunch: (child) => needs.watchHelperProcess?.(child, HELPER),
    });
    this.#needs = needs;
  }

  isSupported(): boolean {
    if (this.#needs.platform !== 'darwin') return false;
    return compareVersions(this.#needs.systemVersion ?? getMacOSVersion() ?? '0', '14.2') >= 0;
  }

  getPermissionStatus(): PermissionStatus {
    this.#permission ??= this.#readPermission();
    return this.process ? 'granted' : this.#permission;
  }

  checkAccess(): Access {
    if (!this.isSupported()) return UNSUPPORTED;
    const status = this.getPermissionStatus();
    return { granted: status === 'granted', status };
  }

  /** Runs the helper once, so that the system asks the user. Never fails. */
  async requestAccess(): Promise<Access> {
    if (!this.isSupported()) return UNSUPPORTED;
    if (this.process) return this.#remember('granted');
    this.#request ??= this.#probeForAccess().finally(() => {
      this.#request = null;
    });
    return this.#request;
  }

  override async start(callbacks: CaptureCallbacks): Promise<void> {
    if (!this.isSupported())
      throw new Error('macOS 14.2 or later is required for native system audio capture.');
    // Two helpers must not hold the tap together.
    await this.#request;
    try {
      await super.start(callbacks);
      this.#remember('granted');
    } catch (error) {
      if (detailsOf(error).code === 'permission_denied') this.#remember('denied');
      throw error;
    }
  }

  protected prepareProgram(): string {
    const path = findHelper(HELPER, this.#needs);
    if (!path) throw new Error('macOS audio tap binary not found. Build the helper before packaging.');
    const head = attempt(() => readFileSync(path).subarray(0, 8), null);
    if (!head)
      this.#needs.logger.warn('[AudioTapManager] Could not verify binary architecture', {}, 'meeting');
    const mismatch = head && findArchMismatch(head, this.#needs.arch ?? process.arch);
    if (mismatch) throw new Error(mismatch);
    return makeExecutable(path);
  }

  async #probeForAccess(): Promise<Access> {
    let run: HelperRun | undefined;
    try {
      const { logger } = this.#needs;
      run = new HelperRun({
        program: this.prepareProgram(),
        args: ARGUMENTS,
        dialect: PROBE,
        listener: {},
        logger,
      });
      await run.started;
      return this.#remember('granted');
    } catch (error) {
      return this.#refusal(error, run?.child);
    } finally {
      await run?.stop();
    }
  }

  #refusal(failure: unknown, child: ChildProcess | undefined): Access {
    const error = messageOf(failure);
    if (detailsOf(failure).code === 'permission_denied') return { ...this.#remember('denied'), error };
    if (error === PROBE.timedOut) return { granted: false, status: 'unknown' };
    if (!child || child.killed) return { granted: false, status: 'unknown', error };
    // It ended without a word, so what was known before still holds.
    const status = this.checkAccess().status === 'denied' ? 'denied' : 'unknown';
    return { granted: false, status, ...(child.exitCode ? { error } : {}) };
  }

  #readPermission(): PermissionStatus {
    const word = attempt(() => readFileSync(join(this.#needs.userData, PERMISSION_FILE), 'utf8').trim(), '');
    return word === 'granted' || word === 'denied' ? word : 'unknown';
  }

  #remember(status: 'granted' | 'denied'): Access {
    this.#permission = status;
    attempt(() => writeFileSync(join(this.#needs.userData, PERMISSION_FILE), status), undefined);
    return { granted: status === 'granted', status };
  }
}
