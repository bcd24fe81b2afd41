import { createHash } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { PRODUCT_SLUG, readBrandEnv } from '../../../shared/brand.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { mayExecute } from '../../core/processes/binaryResolver.ts';
import { platformToken, programName, resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import { runYtDlp, type YtDlpRun } from './runYtDlp.ts';

export const YT_DLP_NAME = programName(`yt-dlp-${platformToken()}`);

const UPDATE_THROTTLE_MS = 86_400_000;
const UPDATE_TIMEOUT_MS = 120_000;
/** Its makers call the stable channel prone to break when a site changes. */
const UPDATE_ARGS = ['--update-to', 'nightly'];

interface YtDlpNeeds {
  logger: Logger;
  cacheDir?: string;
  findShipped?(): string | null;
}

const defaultCacheDir = () =>
  readBrandEnv('YTDLP_CACHE_DIR', process.env) ?? join(homedir(), '.cache', PRODUCT_SLUG, 'yt-dlp');
const digestOf = (path: string): string => createHash('sha256').update(readFileSync(path)).digest('hex');

/**
 * yt-dlp must update itself to follow the video site, and the one that comes with the application cannot be written.
 * So a copy runs. It is trusted while it is what was copied, or what its own update left.
 */
export class YtDlpCopy {
  readonly #logger: Logger;
  readonly #findShipped: () => string | null;
  readonly #folder: string;
  readonly #copy: string;
  readonly #digestFile: string;
  readonly #stampFile: string;
  #isUpdating = false;
  #runs = 0;
  /** Time and size of the copy when its digest last matched: hashing 40 MB holds everything up. */
  #verified: string | null = null;

  constructor({
    logger,
    cacheDir = defaultCacheDir(),
    findShipped = () => resolveBinaryPath(YT_DLP_NAME),
  }: YtDlpNeeds) {
    this.#logger = logger;
    this.#findShipped = findShipped;
    this.#folder = cacheDir;
    this.#copy = join(cacheDir, YT_DLP_NAME);
    this.#digestFile = `${this.#copy}.sha256`;
    this.#stampFile = join(cacheDir, '.last-update');
  }

  /** Never a file that is half replaced. */
  program(): string | null {
    const shipped = this.#findShipped();
    if (this.#isUpdating && shipped) return shipped;
    return mayExecute(this.#copy) && this.#isIntact() ? this.#copy : shipped;
  }

  seed(): void {
    const shipped = this.#findShipped();
    if (!shipped || existsSync(this.#copy)) return;
    const partial = `${this.#copy}.tmp-${process.pid}`;
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      attempt(() => chmodSync(this.#folder, 0o700), undefined);
      copyFileSync(shipped, partial);
      chmodSync(partial, 0o755);
      renameSync(partial, this.#copy);
      this.#recordDigest();
    } catch (failure) {
      attempt(() => rmSync(partial), undefined);
      this.#warn('Failed to seed yt-dlp from bundle', failure);
    }
  }

  /** No update begins meanwhile. */
  async run(run: YtDlpRun): Promise<string> {
    const program = this.program();
    if (!program) throw new Error('yt-dlp binary not found in resources/bin');
    this.#runs++;
    return runYtDlp(program, run).finally(() => this.#runs--);
  }

  /** Once a day unless it is forced. Never fails. */
  async update(signal: AbortSignal, { force = false } = {}): Promise<void> {
    const triedAt = attempt(() => statSync(this.#stampFile).mtimeMs, 0);
    if (this.#isUpdating || this.#runs > 0 || (!force && Date.now() - triedAt < UPDATE_THROTTLE_MS)) return;
    if (!this.#seedIntact() && !this.#seedIntact()) return;
    this.#isUpdating = true;
    try {
      await runYtDlp(this.#copy, { args: UPDATE_ARGS, timeoutMs: UPDATE_TIMEOUT_MS, signal });
      this.#recordDigest();
    } catch (failure) {
      this.#warn('yt-dlp self-update error', failure);
    } finally {
      this.#isUpdating = false;
      attempt(() => writeFileSync(this.#stampFile, String(Date.now())), undefined);
    }
  }

  /** A copy that was changed is gone afterwards, so a second call puts a fresh one in its place. */
  #seedIntact(): boolean {
    this.seed();
    return existsSync(this.#copy) && this.#isIntact();
  }

  #recordDigest(): void {
    this.#verified = null;
    writeFileSync(this.#digestFile, digestOf(this.#copy));
  }

  #isIntact(): boolean {
    this.#verified = attempt(() => {
      const { mtimeMs, size } = statSync(this.#copy);
      const state = `${mtimeMs} ${size}`;
      return state === this.#verified ||
        readFileSync(this.#digestFile, 'utf8').trim() === digestOf(this.#copy)
        ? state
        : null;
    }, null);
    if (this.#verified) return true;
    for (const path of [this.#copy, this.#digestFile]) attempt(() => rmSync(path), undefined);
    this.#logger.warn('yt-dlp cache failed checksum verification; discarded', { path: this.#copy });
    return false;
  }

  #warn(message: string, failure: unknown): void {
    this.#logger.warn(message, { error: messageOf(failure) });
  }
}
