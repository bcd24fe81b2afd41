/*
 * Draws the two small lines under a note: its speakers with their share of the talk, and badges
 * that count what the meeting holds. Both lines have a fixed height and vanish when empty. The
 * note list computes row heights from the same badgesOf, so a change to when or how high a line
 * shows must be made in both places.
 */
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelNoteDetails, LabelRowSpeaker } from '../../../../shared/bridge/labelRecords.ts';
import { clamp } from '../../../../shared/clamp.ts';
import { assignSpeakerColors } from '../../../../shared/meetings/transcript/speakerPalette.ts';
import { FIRST_SPEAKER_COLOR, personInitials } from '../../../../shared/meetings/view/speakerRoster.ts';

/**
 * Speakers past this number are summed up as a count.
 */
const SPEAKERS_SHOWN = 4;

/** What does not fit on the one line is left out whole. */
const LINE =
  'mt-1.5 flex h-5 flex-wrap items-center gap-1.5 overflow-hidden text-[11px] text-muted-foreground empty:hidden';

/**
 * The order here is the order on screen. The constant tuple keeps the literal names, which lets
 * badgesOf index the details with them.
 */
const BADGES = [
  ['chapters', 'labels.row.chapters'],
  ['openActions', 'labels.row.openActions'],
  ['pins', 'labels.row.pins'],
  ['unnamed', 'labels.row.unnamed'],
] as const;

function RowSpeaker({
  speaker: { you, name, number, share },
  color,
}: {
  speaker: LabelRowSpeaker;
  color: string;
}) {
  const { t } = useTranslation();
  // Stays empty for a speaker without a name. The text then falls back on a number or a general
  // word, while the initials are made from nothing rather than from that fallback.
  const known = you ? t('notes.speaker.you') : name;
  const shown =
    known ?? (number === null ? t('notes.speaker.them') : t('notes.speaker.label', { n: number }));
  // The share is a fraction: 0.256 becomes 26, and 1.2 is held at 100. The bar is drawn at least
  // 2% wide, so a share of 0 still leaves a sliver while the spoken text says 0.
  const percent = Math.round(100 * clamp(share, 0, 1));
  const spoken = t('labels.row.share', { name: shown, percent });
  return (
    <span title={spoken} className="label-speaker" style={{ '--speaker-c': color } as CSSProperties}>
      <span aria-hidden="true" className="label-speaker-disc">
        {personInitials(known ?? '')}
      </span>
      <bdi aria-hidden="true" className="max-w-20 truncate">
        {name?.split(/\s+/)[0] ?? shown}
      </bdi>
      <span className="label-speaker-bar">
        <span style={{ width: `${Math.max(percent, 2)}%` }} />
      </span>
      <span className="sr-only">{spoken}</span>
    </span>
  );
}

/**
 * Missing details and counts of 0 give no badge, so an empty result means that the line takes no
 * room.
 */
export const badgesOf = (details: LabelNoteDetails | undefined) =>
  BADGES.flatMap(([fact, text]) => (details?.[fact] ? { fact, text, count: details[fact] } : []));

/** A line on who spoke and how much, and one on what the meeting holds. */
export function LabelRowFacts({ details }: { details: LabelNoteDetails }) {
  const { t } = useTranslation();
  const { speakers } = details;
  // Colors are assigned over all speakers, before the cut to those shown, so the hidden ones take
  // part too.
  const colors = assignSpeakerColors(speakers.map(({ key }) => key));
  // Six speakers give 2 more; three give -1, which shows no count.
  const more = speakers.length - SPEAKERS_SHOWN;
  return (
    <>
      <span className={LINE}>
        {speakers.slice(0, SPEAKERS_SHOWN).map((speaker) => (
          <RowSpeaker
            key={speaker.key}
            speaker={speaker}
            color={colors.get(speaker.key) ?? FIRST_SPEAKER_COLOR}
          />
        ))}
        {more > 0 && <span>{t('labels.row.moreSpeakers', { count: more })}</span>}
      </span>
      <span className={LINE}>
        {badgesOf(details).map(({ fact, text, count }) => (
          <span key={fact} className="label-badge" data-dashed={fact === 'unnamed' || undefined}>
            {t(text, { count })}
          </span>
        ))}
      </span>
    </>
  );
}
