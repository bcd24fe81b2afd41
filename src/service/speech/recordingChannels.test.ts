import { expect, it } from 'vitest';
import { silentLogger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import type { RecordingSafe } from '../storage/history/recordingSafe.ts';
import { registerRecordingChannels } from './recordingChannels.ts';

const segment = { buffer: new Uint8Array([1]), mimeType: 'audio/webm' };

it.each([
  ['nothing', undefined, 'Invalid audio segment count'],
  ['one piece', [segment], 'Invalid audio segment count'],
  ['too many', Array(101).fill(segment), 'Invalid audio segment count'],
  ['a piece without sound', [segment, { mimeType: 'audio/webm' }], 'Invalid audio segment'],
])('joins no %s', async (_what, segments, error) => {
  const { hub, call } = fakeHub();
  registerRecordingChannels(hub, {} as RecordingSafe, silentLogger);
  expect(await call('mergeAudioSegments', segments)).toEqual({ success: false, error });
});
