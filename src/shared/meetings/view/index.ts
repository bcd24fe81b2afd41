export * from './meetingTimes.ts';
export * from './noteTabs.ts';
export * from './playbackSessions.ts';
export * from './readableTranscript.ts';
export * from './speakerEdits.ts';
export * from './speakerRoster.ts';
export * from './transcriptMeta.ts';
export * from './transcriptRows.ts';
