/*
 * Shows how fast the user talks compared with typing, and which filler words they used. The two
 * halves are independent: either can be missing, a rule parts them only when both are there, and
 * without both the card is not drawn.
 */
import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import { formatCount, talkingPace, typingSpeed } from '../../../../shared/home/index.ts';
import { sumOf } from '../../../../shared/sumOf.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { Bars, InsightsCard } from './InsightsCard.tsx';

/**
 * Talking has to be at least this many times as fast as typing before the caption says so: a ratio
 * of 1.05 keeps the plain caption.
 */
const FASTER_FROM = 1.1;
/**
 * Limits the lines listed, not the total above them, which counts every filler. The first ones in
 * the digest's order are taken.
 */
const MOST_FILLERS = 5;
/**
 * The keys are the sources that `talkingPace` can name, so a new source needs its pair of captions
 * here.
 */
const CAPTIONS = {
  meetings: { plain: 'insights.talk.pace.meetings', faster: 'insights.talk.pace.meetingsFaster' },
  dictation: { plain: 'insights.talk.pace.dictation', faster: 'insights.talk.pace.dictationFaster' },
};

function Pace({ source, wpm, typing }: { source: keyof typeof CAPTIONS; wpm: number; typing: number }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Both bars are measured against the faster speed, which fills its track. At 120 words a minute
  // against 40 the ratio is 3, and the bars get shares of 1 and a third. `typing` must be above
  // zero.
  const [ratio, scale] = [wpm / typing, Math.max(wpm, typing)];
  // Rounded to one decimal for the caption only, so 2.96 reads as 3. The choice of caption below
  // uses the exact ratio.
  const times = formatCount(Math.round(ratio * 10) / 10, locale);
  const bar = (key: string, speed: number) => ({
    key,
    label: t(key),
    share: speed / scale,
    value: formatCount(speed, locale),
  });
  return (
    <div className="space-y-2">
      <p className="flex items-center gap-3 pb-2 text-[13px] text-muted-foreground">
        <b className="font-display font-normal text-5xl text-foreground tabular-nums">
          {formatCount(wpm, locale)}
        </b>
        {t(CAPTIONS[source][ratio >= FASTER_FROM ? 'faster' : 'plain'], { times })}
      </p>
      <Bars
        bars={[bar('insights.talk.talking', wpm), { ...bar('insights.talk.typing', typing), faint: true }]}
      />
    </div>
  );
}

export function TalkCard({ digest, typingWpm }: { digest: InsightsDigest; typingWpm: number }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const pace = talkingPace(digest);
  const total = sumOf(digest.fillers, ({ count }) => count);
  // The total is 0 for an empty list, so a period without fillers needs no test of its own.
  if (!pace && total === 0) return null;
  return (
    <InsightsCard label={t('insights.talk.label')}>
      {pace && <Pace {...pace} typing={typingSpeed(typingWpm)} />}
      {pace && total > 0 && <hr className="border-border-subtle" />}
      {total > 0 && (
        <div className="space-y-1.5 text-[13px]">
          <p className="text-muted-foreground">
            <RichTranslation
              text="insights.talk.fillers"
              count={total}
              nodes={{ value: <b className="text-foreground">{formatCount(total, locale)}</b> }}
            />
          </p>
          {digest.fillers.slice(0, MOST_FILLERS).map(({ phrase, count }) => (
            <p key={phrase} className="flex items-baseline gap-2 tabular-nums">
              <s className="decoration-accent">{phrase}</s>
              <span className="flex-1 border-border-hover border-b border-dotted" />
              {formatCount(count, locale)}
            </p>
          ))}
        </div>
      )}
    </InsightsCard>
  );
}
