import { existsSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ParakeetModelInfo } from '../../../shared/config/modelRegistry/modelEntries.ts';
import { parakeetModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { getRequiredModelFiles } from '../../../shared/speech/parakeetModelInfo.ts';
import { requireDiskSpace } from '../../core/network/downloads/diskSpace.ts';
import { partialSizeOf } from '../../core/network/downloads/downloadFile.ts';
import type { ModelLayout } from '../models/speechModelStore.ts';
import { installModel } from './installModel.ts';

const MEGABYTE = 1_000_000;
/** Free space that a download asks for, as a multiple of its size: the archive and what it unpacks to. */
const SPACE_RESERVE = 2.5;

/** Of the largest file. Some models keep their weights beside the encoder. */
const weightOf = (folder: string): number =>
  ['encoder.int8.onnx.data', 'encoder.int8.onnx']
    .map((file) => statSync(join(folder, file), { throwIfNoEntry: false })?.size)
    .find((size) => size !== undefined) ?? 0;

/** A sherpa model is a folder, which comes as an archive. */
export const parakeetLayout = (rows = parakeetModels): ModelLayout<ParakeetModelInfo> => ({
  engine: 'parakeet',
  rows,
  invalidId: 'Invalid Parakeet model',
  nameOf: (id) => id,
  isModel: (_name, isFolder) => isFolder,
  isComplete: (folder, id) => getRequiredModelFiles(id).every((file) => existsSync(join(folder, file))),
  sizeOf: weightOf,
  async install({ id, entry, modelsFolder, fetchTo, beginInstalling, logger }) {
    const archive = join(modelsFolder, `${id}.tar.bz2`);
    const size = entry.expectedSizeBytes ?? entry.sizeMb * MEGABYTE;
    const missingBytes = size * SPACE_RESERVE - (await partialSizeOf(archive));
    await requireDiskSpace(modelsFolder, missingBytes, 'packedModel');
    try {
      await fetchTo(archive);
      beginInstalling();
    } catch (failure) {
      await rm(archive, { force: true });
      throw failure;
    }
    await installModel({ model: id, archive, modelsFolder, extractDir: entry.extractDir, logger });
  },
});
