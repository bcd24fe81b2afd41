/*
 * Connects the import calls of the windows to the code that does the work. The two import services
 * are loaded through dynamic imports when a call first needs them, while the word list picker is
 * imported up front.
 */
import { importMembers } from '../../../shared/bridge/imports.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { onFirstUse } from '../onFirstUse.ts';
import type { GranolaImportNeeds } from './granola/granolaImportService.ts';
import type { MacWhisperNeeds } from './macWhisper/macWhisperImportService.ts';
import { pickWordList, type WordListNeeds } from './pickWordList.ts';

export type ImportChannelNeeds = GranolaImportNeeds & MacWhisperNeeds & WordListNeeds;

export function registerImportChannels(hub: Hub, needs: ImportChannelNeeds): void {
  // Picking and running must reach the same service object, because the previewed rows are kept in
  // it between the two calls.
  const granola = onFirstUse(
    async () => new (await import('./granola/granolaImportService.ts')).GranolaImportService(needs),
  );
  const macWhisper = onFirstUse(
    async () => new (await import('./macWhisper/macWhisperImportService.ts')).MacWhisperImportService(needs),
  );
  // Taken out of the members so that no handler is expected for it here.
  const { showFolderInExplorer: _mirror, ...members } = importMembers;
  hub.handle(members, {
    pickWordList: (window) => pickWordList(needs, window),
    granolaImportPickAndPreview: async (window) => (await granola()).pickAndPreview(window),
    granolaImportRun: async () => (await granola()).run(),
    // Only a literal true asks for detail; missing options or another value count as false.
    macWhisperScan: async (_window, options) =>
      (await macWhisper()).scan({ detail: options?.detail === true }),
    macWhisperImport: async () => (await macWhisper()).start(),
    macWhisperImportCancel: async () => (await macWhisper()).cancel(),
  });
}
