import { chmod, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { compareAppVersions } from '../../shared/appVersion.ts';
import type { Logger } from '../../shared/logger.ts';
import { requireDiskSpace } from '../core/network/downloads/diskSpace.ts';
import { downloadFile, USER_AGENT } from '../core/network/downloads/downloadFile.ts';
import { type Release, readRelease } from './release.ts';
import type { UpdateConfig } from './updateConfig.ts';
import type { UpdateClient } from './updateManager.ts';

const DESCRIPTION = 'latest-linux.yml';
const ANSWER_TIMEOUT_MS = 30_000;

interface AppImageUpdaterNeeds {
  config: UpdateConfig;
  /** The file that runs now and that a release replaces. */
  appImage: string;
  version: string;
  logger: Logger;
}

/** Replaces the AppImage that the program was started from. What runs from the old file goes on undisturbed. */
export class AppImageUpdater implements UpdateClient {
  readonly #needs: AppImageUpdaterNeeds;
  /** Beside the AppImage, so that it takes its place in one step. */
  readonly #next: string;
  #found: Release | null = null;
  #isDownloaded = false;

  constructor(needs: AppImageUpdaterNeeds) {
    this.#needs = needs;
    this.#next = join(dirname(needs.appImage), `.${basename(needs.appImage)}.next`);
  }

  async check(): Promise<string | null> {
    const { config, version } = this.#needs;
    const response = await fetch(config.feedUrl + DESCRIPTION, {
      headers: { 'User-Agent': USER_AGENT },
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`The feed answered with HTTP ${response.status}`);
    const release = readRelease(text, config.publicKey);
    this.#found = compareAppVersions(release.version, version) > 0 ? release : null;
    return this.#found && release.version;
  }

  async download(onProgress: (percent: number) => void): Promise<void> {
    if (!this.#found) throw new Error('No release was found');
    const { config, logger } = this.#needs;
    const { path, size, sha512 } = this.#found;
    await requireDiskSpace(dirname(this.#next), size);
    // The rest of a download that ended with the application may be of another release
    await rm(`${this.#next}.tmp`, { force: true });
    await downloadFile(new URL(path, config.feedUrl).href, this.#next, {
      expectedSize: size,
      sha512,
      logger,
      onProgress: (received) => onProgress((100 * received) / size),
    });
    this.#isDownloaded = true;
  }

  async install(): Promise<boolean> {
    if (!this.#isDownloaded) return false;
    this.#isDownloaded = false;
    const { appImage } = this.#needs;
    try {
      // An application that the user has deleted while it ran must not come back
      const { mode } = await stat(appImage);
      await chmod(this.#next, mode);
      await rename(this.#next, appImage);
      return true;
    } catch (error) {
      await rm(this.#next, { force: true });
      throw error;
    }
  }
}
