import { type ExportNeeds, registerExportChannels } from './export/exportChannels.ts';
import { RunningWork } from './runningWork.ts';
import { registerUploadChannels } from './upload/uploadChannels.ts';
import type { UploadNeeds } from './upload/uploadNeeds.ts';
import { registerUrlChannels } from './url/urlChannels.ts';

export type IoNeeds = Omit<UploadNeeds, 'work'> & ExportNeeds;

/** What comes in and what goes out: files, addresses, the libraries of other tools, and the command line. */
export function createIo(given: IoNeeds) {
  const work = new RunningWork();
  const needs = { ...given, work };
  registerUploadChannels(needs);
  const removeDownloads = registerUrlChannels(needs.hub, needs);
  registerExportChannels(needs);
  return {
    stop: () => work.stop().then(removeDownloads),
  };
}
