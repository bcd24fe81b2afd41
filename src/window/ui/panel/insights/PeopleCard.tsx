/*
 * Lists the people met in a period, each with an avatar, the time spent together and a row of
 * tally marks. The first person sets the scale for everyone: their time decides how much one mark
 * stands for and how wide every row is. The list must therefore arrive with the longest time
 * first, as nothing here sorts it.
 */
import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import {
  formatDurationLong,
  formatDurationShort,
  formatUnits,
  markUnitSeconds,
  personLabel,
} from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { InsightsCard } from './InsightsCard.tsx';

/** With a gap after every fifth. */
const placeOfMark = (mark: number): number => 6 * (mark + Math.floor(mark / 5));

/**
 * Rounds to whole marks but never below one, so 0.3 of a mark still leaves a visible sign of the
 * person.
 */
const wholeMarks = (marks: number): number => Math.max(1, Math.round(marks));

/** Every row has the room of the longest, so that in a narrow card all are squeezed alike. */
function TallyMarks({ marks, most }: { marks: number; most: number }) {
  // Places count from 0, so the place of mark number `most` lies just past the last one and serves
  // as the width. For 20 marks that is 6 × (20 + 4) = 144, while the last mark stands at 6 × (19 +
  // 3) = 132.
  const [count, width] = [wholeMarks(marks), placeOfMark(wholeMarks(most))];
  return (
    <svg
      aria-hidden="true"
      width={width}
      height={20}
      viewBox={`0 0 ${width} 20`}
      preserveAspectRatio="none"
      className="max-w-full fill-foreground rtl:-scale-x-100"
    >
      {Array.from({ length: count }, (_, mark) => placeOfMark(mark)).map((x) => (
        <rect key={x} x={x} width={2.2} height={20} rx={1} />
      ))}
    </svg>
  );
}

export function PeopleCard({ people }: Pick<InsightsDigest, 'people'>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Also protects the lines below, which read the first person without a further check.
  if (!people[0]) return null;
  // With 144,000 seconds for the first person and a unit of 7,200, the longest row has 20 marks of
  // 2 hours each. Everyone else's time is divided by the same unit, so rows can be compared.
  const unit = markUnitSeconds(people[0].seconds);
  const most = people[0].seconds / unit;
  // The headline names the first person and the detail one or two more. With a single person
  // `second` is undefined and the detail is left out.
  const [name, second, third] = people.map(personLabel);
  const detail =
    second && t(third ? 'insights.people.thenTwo' : 'insights.people.thenOne', { second, third });
  return (
    <InsightsCard
      label={t('insights.people.label')}
      headline={t('insights.people.headline', { name })}
      detail={detail}
    >
      <ul className="grid grid-cols-[auto_fit-content(35%)_minmax(0,1fr)_auto] gap-x-3 gap-y-2.5">
        {people.map((person) => (
          <li
            key={person.email ?? person.name}
            className="col-span-full grid grid-cols-subgrid items-center text-[13px]"
          >
            <PersonAvatar email={person.email} displayName={person.name} size={28} />
            <span
              dir="auto"
              title={person.email ?? undefined}
              className="max-w-full justify-self-start truncate"
            >
              {personLabel(person)}
            </span>
            <TallyMarks marks={person.seconds / unit} most={most} />
            <span className="text-end tabular-nums">
              {formatDurationShort(person.seconds * 1000, t, locale)}
              <span className="block kit-note">{formatUnits('meetings', person.meetings, t, locale)}</span>
            </span>
          </li>
        ))}
      </ul>
      <p className="flex items-center gap-1.5 kit-note">
        <TallyMarks marks={1} most={1} />
        {t('insights.people.mark', { duration: formatDurationLong(unit * 1000, t, locale) })}
      </p>
    </InsightsCard>
  );
}
