import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { formatTimecode } from '../../../shared/meetings/transcript/timeline.ts';

interface SpokenTurn extends DiarizationSegment {
  text: string;
}

/** A full stop ends a sentence only before a blank, so that "3.5" stays whole; the CJK marks need none. */
const sentencesOf = (text: string): string[] =>
  text
    .split(/(?<=[.!?…])\s+|(?<=[。！？])|\n/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);

/** For a text without times: each sentence is placed on the audio by its position in the text. */
export function mergeSpeakersWithText(
  turns: readonly DiarizationSegment[],
  text: string,
  duration = 0,
): SpokenTurn[] {
  const [first] = turns;
  if (!first) return [{ speaker: 'speaker_0', text, start: 0, end: duration }];
  const latestEnd = turns.reduce((latest, { end }) => Math.max(latest, end), 0);
  const sentences = sentencesOf(text);
  if (sentences.length === 0) return [{ speaker: first.speaker, text, start: first.start, end: latestEnd }];
  const characters = sentences.reduce((sum, { length }) => sum + length, 0);
  const merged: SpokenTurn[] = [];
  const timeline = new TimeIndex(turns);
  let before = 0;
  for (const sentence of sentences) {
    const moment = ((before + sentence.length / 2) / characters) * (duration || latestEnd || 1);
    const { speaker, start, end } = timeline.nearest(moment) ?? first;
    const last = merged.at(-1);
    if (last?.speaker === speaker)
      Object.assign(last, { text: `${last.text} ${sentence}`, end: Math.max(last.end, end) });
    else merged.push({ speaker, text: sentence, start, end });
    before += sentence.length;
  }
  return merged;
}

export function formatSpeakerTranscript(turns: readonly SpokenTurn[]): string {
  const speakers = [...new Set(turns.map(({ speaker }) => speaker))];
  const nameOf = (speaker: string) =>
    /^speaker_\d+$/.test(speaker) ? `Speaker ${speakers.indexOf(speaker) + 1}` : speaker;
  return turns
    .map(
      ({ speaker, start, end, text }) =>
        `[${nameOf(speaker)}] ${formatTimecode(start)} - ${formatTimecode(end)}\n${text}`,
    )
    .join('\n\n');
}
