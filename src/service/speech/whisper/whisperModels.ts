import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { WhisperModelInfo } from '../../../shared/config/modelRegistry/modelEntries.ts';
import { whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { requireDiskSpace } from '../../core/network/downloads/diskSpace.ts';
import { validateFileSize } from '../../core/network/downloads/downloadedFiles.ts';
import { partialSizeOf } from '../../core/network/downloads/downloadFile.ts';
import { smallRecogniserFolder } from '../models/modelDirectories.ts';
import type { ModelLayout } from '../models/speechModelStore.ts';

/** Free space that a download asks for, as a multiple of its size. */
const SPACE_RESERVE = 1.2;

/** A whisper model is one file. */
export const whisperLayout = (rows = whisperModels): ModelLayout<WhisperModelInfo> => ({
  engine: 'whisper',
  rows,
  invalidId: 'Invalid model name',
  nameOf: (_id, { fileName }) => fileName,
  isModel: (name, isFolder) => !isFolder && name.endsWith('.bin'),
  isComplete: existsSync,
  sizeOf: (path) => statSync(path).size,
  // What is downloaded meanwhile has its size, and is used from the next start on.
  isStandIn: (path) => smallRecogniserFolder() !== undefined && statSync(path).size === 0,
  async install({ entry, modelsFolder, fetchTo }) {
    const path = join(modelsFolder, entry.fileName);
    const missingBytes = entry.expectedSizeBytes * SPACE_RESERVE - (await partialSizeOf(path));
    await requireDiskSpace(modelsFolder, missingBytes, 'model');
    await fetchTo(path);
    await validateFileSize(path, entry.expectedSizeBytes);
  },
});
