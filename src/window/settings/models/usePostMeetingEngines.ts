import { readLocalEngines, useLocalEngines } from './localEngines.ts';
import { useQwenAsrDownloads } from './useQwenAsrDownloads.ts';

/** What can transcribe a meeting again on this computer, and the downloads of what is still missing. */
export const usePostMeetingEngines = () => ({
  ...useLocalEngines(),
  ...useQwenAsrDownloads(readLocalEngines),
});
