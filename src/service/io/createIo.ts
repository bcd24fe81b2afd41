import { messageOf } from '../../shared/messageOf.ts';
import { type InstallerNeeds, registerCliInstallerChannels } from './cli/installerChannels.ts';
import type { OpenCliBridgeNeeds } from './cli/openCliBridge.ts';
import { type ExportNeeds, registerExportChannels } from './export/exportChannels.ts';
import { type ImportChannelNeeds, registerImportChannels } from './import/importChannels.ts';
import { RunningWork } from './runningWork.ts';
import { registerUploadChannels } from './upload/uploadChannels.ts';
import type { UploadNeeds } from './upload/uploadNeeds.ts';
import { registerUrlChannels } from './url/urlChannels.ts';

type IoNeeds = Omit<
  UploadNeeds & ExportNeeds & ImportChannelNeeds & InstallerNeeds & OpenCliBridgeNeeds,
  'work' | 'enqueueReprocess'
>;

/** What comes in and what goes out: files, addresses, the libraries of other tools, and the command line. */
export function createIo(given: IoNeeds) {
  const { hub, meetings, logger } = given;
  const needs = { ...given, work: new RunningWork() };
  const enqueueReprocess = (noteId: number) => meetings.postMeeting.queue.queueMeetingReprocess(noteId);
  registerUploadChannels(needs);
  const removeDownloads = registerUrlChannels(hub, needs);
  registerExportChannels(needs);
  registerImportChannels(hub, { ...needs, enqueueReprocess });
  registerCliInstallerChannels(needs);
  let bridge: Promise<{ stop(): Promise<void> } | null> | undefined;

  return {
    /** The application runs without the bridge where that cannot start. */
    start(): void {
      bridge ??= import('./cli/openCliBridge.ts')
        .then(({ openCliBridge }) => openCliBridge(needs))
        .catch((failure) => {
          logger.error('CLI bridge failed to start', messageOf(failure));
          return null;
        });
    },
    async stop(): Promise<void> {
      // Its callers hear that the application has gone, not that some work of theirs was cancelled
      await (await bridge)?.stop();
      await needs.work.stop().then(removeDownloads);
    },
  };
}
