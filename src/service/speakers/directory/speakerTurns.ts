import type { VoiceClip } from '../../../shared/bridge/speakerRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { isEpochStamp } from '../../../shared/meetings/transcript/segmentFields.ts';
import { toTimeline } from '../../../shared/meetings/transcript/timeline.ts';
import { roundTo } from '../../../shared/roundTo.ts';
import type { Transcript } from '../storedTranscript.ts';

export const CLIP_MAX_SECONDS = 12;
const CLIP_TEXT_MAX = 160;
const MAX_TURN_GAP_SECONDS = 8;
const MAX_TURN_SECONDS = 90;

export interface SpeakerTalk {
  talkSeconds: number;
  /** The start of the speaker's longest turn. */
  clip: VoiceClip | null;
}

interface Turn {
  speaker: string;
  /** Epoch milliseconds of second 0; infinite where that is the start of the audio. */
  origin: number;
  start: number;
  end: number;
  text: string;
  /** Its lines' own lengths, without the pauses between them. */
  spoken: number;
}

/** A resumed note holds two until its next pass: rebuilt lines in seconds, then live ones in epoch milliseconds. */
function clocksOf(transcript: Transcript): Iterable<Transcript> {
  let isLive = false;
  return groupBy(transcript, ({ timestamp }) => {
    isLive = timestamp === undefined ? isLive : isEpochStamp(timestamp);
    return isLive;
  }).values();
}

/** Cut as the note's own view cuts them, so that a clip is a turn that the note shows. */
function turnsOf(transcript: Transcript): Turn[] {
  const origin = transcript.reduce(
    (earliest, { timestamp = 0 }) => (isEpochStamp(timestamp) ? Math.min(earliest, timestamp) : earliest),
    Number.POSITIVE_INFINITY,
  );
  const turns: Turn[] = [];
  let open = null as Turn | null;
  for (const { speaker, start, end, text } of toTimeline(transcript)) {
    if (!speaker || !text?.trim()) {
      open = null;
      continue;
    }
    if (
      open?.speaker !== speaker ||
      start - open.end >= MAX_TURN_GAP_SECONDS ||
      end - open.start > MAX_TURN_SECONDS
    ) {
      open = { speaker, origin, start, end, text: '', spoken: 0 };
      turns.push(open);
    }
    open.end = Math.max(open.end, end);
    open.text += ` ${text}`;
    open.spoken += end - start;
  }
  return turns;
}

function clipOf({ origin, start, end, text }: Turn): VoiceClip {
  const words = text.replace(/\s+/g, ' ').trim();
  return {
    start: roundTo(3, start),
    end: roundTo(3, Math.min(end, start + CLIP_MAX_SECONDS)),
    epochStartMs: Number.isFinite(origin) ? Math.round(origin + start * 1000) : null,
    text: words.length > CLIP_TEXT_MAX ? `${words.slice(0, CLIP_TEXT_MAX).trimEnd()}…` : words,
  };
}

export function speakerTurns(transcript: Transcript): Map<string, SpeakerTalk> {
  const turns = [...clocksOf(transcript)].flatMap(turnsOf);
  const talkOf = (speaker: string): SpeakerTalk => {
    const own = turns.filter((turn) => turn.speaker === speaker);
    // What lies before 0 was said before the kept audio begins.
    const playable = own.filter(({ start, end }) => start >= 0 && end > start);
    const [longest] = playable.sort((a, b) => b.end - b.start - (a.end - a.start));
    const seconds = own.reduce((sum, { spoken }) => sum + spoken, 0);
    return { talkSeconds: roundTo(1, seconds), clip: longest ? clipOf(longest) : null };
  };
  return new Map(
    [...new Set(turns.map(({ speaker }) => speaker))].map((speaker) => [speaker, talkOf(speaker)]),
  );
}
