import { messageOf } from '../../../shared/messageOf.ts';

/** The system, ffmpeg and yt-dlp all say it in the same words. */
export const isDiskFull = (failure: unknown): boolean => /no space left on device/i.test(messageOf(failure));
