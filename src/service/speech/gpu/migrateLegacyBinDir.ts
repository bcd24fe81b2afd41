import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { GpuBinaryManager, PackAsset } from './gpuBinaryManager.ts';

interface SupportedPack {
  pack: GpuBinaryManager;
  asset: PackAsset;
}

/**
 * Earlier versions laid every pack into one folder, where they overwrote each other's libraries. Moves a pack that has
 * none into a folder of its own and removes the others. Answers the names of those, which the user has to download
 * again. Never fails.
 */
export function migrateLegacyBinDir(packs: readonly GpuBinaryManager[], logger: Logger): string[] {
  const supported = packs.flatMap((pack) => (pack.asset ? [{ pack, asset: pack.asset }] : []));
  const removed = supported.flatMap((one) =>
    healPack(one, logger) === 'removed' ? one.pack.config.name : [],
  );
  const [first] = packs;
  if (first) removeLibraries(first.binRoot, supported);
  return removed;
}

function healPack({ pack, asset }: SupportedPack, logger: Logger): 'removed' | 'kept' {
  const { name } = pack.config;
  const legacy = join(pack.binRoot, asset.outputName);
  try {
    if (!existsSync(legacy)) return 'kept';
    if (asset.libPattern) {
      rmSync(legacy);
      logger.info(`${name} legacy install removed (needs re-download)`);
      return 'removed';
    }
    if (pack.isDownloaded()) rmSync(legacy);
    else {
      mkdirSync(pack.binDir, { recursive: true });
      renameSync(legacy, join(pack.binDir, asset.outputName));
      logger.info(`${name} migrated`, { folder: pack.binDir });
    }
  } catch (failure) {
    logger.warn(`${name} legacy migration failed`, { error: String(failure) });
  }
  return 'kept';
}

/** Nobody can tell any more whose they were. */
function removeLibraries(binRoot: string, packs: readonly SupportedPack[]): void {
  try {
    for (const entry of readdirSync(binRoot, { withFileTypes: true })) {
      const isLibrary = packs.some(({ asset }) => asset.libPattern?.test(entry.name));
      if (entry.isFile() && isLibrary) rmSync(join(binRoot, entry.name), { force: true });
    }
  } catch {
    // No pack was ever installed.
  }
}

/** Packs that are switched on and not there: an earlier version removed them without a word. */
export const detectOrphanedGpuPacks = (
  packs: ReadonlyArray<{ manager: GpuBinaryManager; enabledEnvVar: string }>,
  environment: Environment = process.env,
): string[] =>
  packs
    .filter(({ manager, enabledEnvVar }) => {
      const { supported, downloaded } = manager.getStatus();
      return supported && !downloaded && environment[enabledEnvVar] === 'true';
    })
    .map(({ manager }) => manager.config.name);
