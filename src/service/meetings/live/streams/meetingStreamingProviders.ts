/*
 * Settles which providers may transcribe a meeting and narrows the options to those that stream.
 * The set of allowed names is built once from the registry, and the type guard tests against that
 * same set. The key made from a start's options then tells whether connections that are already
 * open suit it.
 */
import type { CloudRecordingRequest } from '../../../../shared/bridge/cloudSpeech.ts';
import type { MeetingTranscriptionOptions } from '../../../../shared/bridge/meetingRecords.ts';
import type { RealtimeProviderId } from '../../../../shared/bridge/speechSettings.ts';
import {
  hearsMeetingsLive,
  transcriptionProviders,
} from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import type { StreamingClient } from '../../../speech/cloud/streaming/streamingClient.ts';

export interface CloudSpeech {
  createStreamingClient(provider: RealtimeProviderId): Promise<StreamingClient>;
  /** One for each stream. */
  fetchRealtimeTokens(
    provider: RealtimeProviderId,
    streams: number,
    account: { environment?: string; tenant?: string },
  ): Promise<string[]>;
  /** Of one that takes recordings. */
  transcribePiece(wav: Uint8Array, request: CloudRecordingRequest, signal: AbortSignal): Promise<string>;
}

export type StreamingOptions = Omit<MeetingTranscriptionOptions, 'provider'> & {
  provider: RealtimeProviderId;
};

/**
 * A provider with the id abc that hears meetings live enters as abc-realtime. Others yield an
 * empty array, which flatMap flattens away.
 */
export const ALLOWED_MEETING_PROVIDERS: ReadonlySet<string | undefined> = new Set([
  'local',
  'in-pieces',
  ...transcriptionProviders.flatMap(({ id }) => (hearsMeetingsLive(id) ? `${id}-realtime` : [])),
]);

/**
 * Both tests are needed: local is allowed but does not stream, and an unknown name may also end in
 * -realtime.
 */
export const isStreamingOptions = (
  options: MeetingTranscriptionOptions,
): options is MeetingTranscriptionOptions & StreamingOptions =>
  String(options.provider).endsWith('-realtime') && ALLOWED_MEETING_PROVIDERS.has(options.provider);

/** Connections that were opened ahead serve a start only when its key is the same. */
export function getMeetingConnectionKey(options: StreamingOptions): string {
  const { provider, model, language, mode, environment, tenant, keyterms } = options;
  // The fixed order of the fields makes equal options give equal strings, however the caller's
  // object was built.
  return JSON.stringify({ provider, model, language, mode, environment, tenant, keyterms });
}
