export * from './meetingPlayer.ts';
export * from './useMeetingPlayer.ts';
