import { existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { BinaryReleases } from '../../../shared/config/binaryReleases.ts';
import type { Logger } from '../../../shared/logger.ts';
import { resolveBinaryAsset, verifySha256 } from '../../core/network/downloads/binaryReleases.ts';
import { requireDiskSpace } from '../../core/network/downloads/diskSpace.ts';
import { cleanupStaleDownloads } from '../../core/network/downloads/downloadedFiles.ts';
import { downloadFile } from '../../core/network/downloads/downloadFile.ts';
import { extractArchive, findFile, findFiles } from '../../core/network/downloads/extractArchive.ts';
import { findReleaseAsset, type ReleaseAsset } from '../../core/network/downloads/findReleaseAsset.ts';
import { platformToken } from '../../core/processes/helperPrograms.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';

/** Free space that an install asks for, as a multiple of the archive. */
const DISK_SPACE_MULTIPLIER = 2.5;
const FALLBACK_ASSET_SIZE = 100_000_000;

/** A server's archive for one kind of machine. */
export interface PackAsset {
  /** Its exact name in the release. */
  assetName?: string;
  /** What its name looks like, where that changes with the release. */
  assetPattern?: RegExp;
  /** Roughly, in bytes. */
  approxSize?: number;
  /** The server's name in the archive. */
  binaryName: string;
  /** And in the pack's folder. */
  outputName: string;
  /** Files that belong beside the server. */
  libPattern?: RegExp;
  /** The server does not start without these. */
  requiredLibraries?: readonly string[];
}

export interface GpuPackConfig {
  /** As messages call it. */
  name: string;
  /** Each pack has a folder of its own: packs bring different libraries of the same name. */
  dirName: string;
  /** A component of the pinned releases. */
  binaryRelease?: string;
  /** In its place, the address of a release's record, which tells the digests. */
  releaseUrl?: string;
  /** By platform and processor, such as `linux-x64`. */
  assets: Readonly<Record<string, PackAsset>>;
}

export interface GpuPackNeeds {
  userData: string;
  logger: Logger;
  fetch?: typeof fetch;
  releases?: BinaryReleases;
  /** The machine to choose for, unless it is this one. */
  machine?: string;
}

type OnProgress = (downloadedBytes: number, totalBytes: number) => void;

/** A build of a local server for graphics cards, which the user can download. Its folder is complete or absent. */
export class GpuBinaryManager {
  readonly config: GpuPackConfig;
  readonly #needs: GpuPackNeeds;
  readonly #machine: string;
  #cancelling: AbortController | null = null;

  constructor(config: GpuPackConfig, needs: GpuPackNeeds) {
    this.config = config;
    this.#needs = needs;
    this.#machine = needs.machine ?? platformToken();
  }

  get binRoot(): string {
    return join(this.#needs.userData, 'bin');
  }
  get binDir(): string {
    return join(this.binRoot, this.config.dirName);
  }
  /** Null where there is no build for this machine. */
  get asset(): PackAsset | null {
    return this.config.assets[this.#machine] ?? null;
  }

  getBinaryPath(): string | null {
    const { asset, binDir } = this;
    const files = asset ? [asset.outputName, ...(asset.requiredLibraries ?? [])] : [];
    const [program] = files.map((file) => join(binDir, file));
    return program && files.every((file) => existsSync(join(binDir, file))) ? program : null;
  }

  isDownloaded(): boolean {
    return this.getBinaryPath() !== null;
  }

  isSupported(): boolean {
    return this.asset !== null;
  }

  isDownloading(): boolean {
    return this.#cancelling !== null;
  }

  /** False where a download must fail: no build for this machine is published. */
  isOffered(): boolean {
    const { asset, config } = this;
    return asset !== null && (!!config.releaseUrl || attempt(() => !!this.#findPinned(asset), false));
  }

  getStatus(): { supported: boolean; downloaded: boolean; downloading: boolean } {
    return {
      supported: this.isSupported(),
      downloaded: this.isDownloaded(),
      downloading: this.isDownloading(),
    };
  }

  /** Installs the pack anew. Whatever fails, an earlier installation stays. */
  async download(onProgress?: OnProgress): Promise<{ version: string }> {
    const { asset, config } = this;
    if (this.#cancelling) throw new Error('Download already in progress');
    if (!asset) throw new Error(`${config.name} binaries not available for ${this.#machine}`);
    this.#cancelling = new AbortController();
    try {
      return await this.#install(asset, this.#cancelling.signal, onProgress);
    } finally {
      this.#cancelling = null;
    }
  }

  /** Answers whether a download ran. One that is being unpacked goes on. */
  cancelDownload(): boolean {
    this.#cancelling?.abort();
    return this.isDownloading();
  }

  async delete(): Promise<{ deletedCount: number; freedBytes: number }> {
    const { binDir, config } = this;
    if (!this.asset || !existsSync(binDir)) return { deletedCount: 0, freedBytes: 0 };
    const files = await readdir(binDir);
    const sizes = await Promise.all(files.map(async (file) => (await stat(join(binDir, file))).size));
    await rm(binDir, { recursive: true, force: true });
    const freed = { deletedCount: files.length, freedBytes: sizes.reduce((sum, size) => sum + size, 0) };
    this.#needs.logger.info(`${config.name} binary deleted`, freed);
    return freed;
  }

  async #install(
    asset: PackAsset,
    signal: AbortSignal,
    onProgress?: OnProgress,
  ): Promise<{ version: string }> {
    const { config, binRoot, binDir } = this;
    const { logger, fetch } = this.#needs;
    await mkdir(binRoot, { recursive: true });
    await cleanupStaleDownloads(binRoot, logger);
    const archive = await this.#findArchive(asset);
    const size = archive.size ?? asset.approxSize ?? FALLBACK_ASSET_SIZE;
    await requireDiskSpace(binRoot, size * DISK_SPACE_MULTIPLIER);
    logger.info(`${config.name} binary download starting`, { ...archive, size });

    // On the volume of the pack's folder, under a name that the next cleanup takes away.
    const staging = join(binRoot, `temp-extract-stage-${config.dirName}`);
    try {
      await withPrivateFolder('gpu-pack', async (folder) => {
        const path = join(folder, basename(archive.name));
        // The digest decides whether the file is whole: the configured size is rounded.
        const options = { logger, signal, ...(fetch && { fetch }), ...(onProgress && { onProgress }) };
        await downloadFile(archive.url, path, options);
        await verifySha256(path, archive.sha256, `${config.name} download`);
        const unpacked = join(folder, 'unpacked');
        await extractArchive(path, unpacked, logger);
        await this.#stage(asset, unpacked, staging);
      });
      await rm(binDir, { recursive: true, force: true });
      await rename(staging, binDir);
    } finally {
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
    logger.info(`${config.name} binary installed`, { version: archive.version, path: this.getBinaryPath() });
    return { version: archive.version };
  }

  async #findArchive(asset: PackAsset): Promise<ReleaseAsset> {
    const { name, releaseUrl } = this.config;
    if (!releaseUrl) return this.#findPinned(asset);
    return findReleaseAsset(name, releaseUrl, asset.assetName ?? asset.assetPattern ?? '', this.#needs.fetch);
  }

  #findPinned({ assetName = '' }: PackAsset): ReleaseAsset {
    const { binaryRelease = '' } = this.config;
    const { tag, ...asset } = resolveBinaryAsset(binaryRelease, assetName, this.#needs.releases);
    return { ...asset, version: tag };
  }

  /** Lays the server and its libraries side by side, however deep they lie in the archive. */
  async #stage(
    { binaryName, outputName, libPattern, requiredLibraries = [] }: PackAsset,
    unpacked: string,
    staging: string,
  ): Promise<void> {
    const program = await findFile(unpacked, binaryName);
    if (!program) throw new Error(`${binaryName} not found in archive`);
    const libraries = libPattern ? await findFiles(unpacked, libPattern) : [];
    const names = libraries.map((path) => basename(path));
    const missing = requiredLibraries.filter((library) => !names.includes(library));
    if (missing.length > 0) {
      throw new Error(`${this.config.name} archive is missing required libraries: ${missing.join(', ')}`);
    }
    await rm(staging, { recursive: true, force: true });
    await mkdir(staging);
    await copyToDisk(program, join(staging, outputName));
    for (const library of libraries) await copyToDisk(library, join(staging, basename(library)));
  }
}

/** After a power cut, a program that was only in memory would be there without its content. */
async function copyToDisk(from: string, to: string): Promise<void> {
  await copyFile(from, to);
  await chmod(to, 0o755);
  const file = await open(to, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
