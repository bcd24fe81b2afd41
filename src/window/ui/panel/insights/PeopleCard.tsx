import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import {
  formatDurationLong,
  formatDurationShort,
  formatUnits,
  markUnitSeconds,
  personHue,
  personLabel,
} from '../../../../shared/home/index.ts';
import { personInitials } from '../../../../shared/meetings/view/speakerRoster.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { SMALL_PRINT } from '../home/parts.tsx';
import { InsightsCard } from './InsightsCard.tsx';

/** With a gap after every fifth. */
const placeOfMark = (mark: number): number => 6 * (mark + Math.floor(mark / 5));

function TallyMarks({ marks }: { marks: number }) {
  const count = Math.max(1, Math.round(marks));
  const width = placeOfMark(count);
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
  if (!people[0]) return null;
  const unit = markUnitSeconds(people[0].seconds);
  const [name, second, third] = people.map(personLabel);
  const detail =
    second && t(third ? 'insights.people.thenTwo' : 'insights.people.thenOne', { second, third });
  return (
    <InsightsCard
      label={t('insights.people.label')}
      headline={t('insights.people.headline', { name })}
      detail={detail}
    >
      <ul className="space-y-2.5">
        {people.map((person) => (
          <li key={person.email ?? person.name} className="flex items-center gap-3 text-[13px]">
            <span
              aria-hidden="true"
              className="grid size-7 flex-none place-items-center rounded-full font-medium text-[10px] text-white"
              style={{ background: `hsl(${personHue(person.email || personLabel(person))} 38% 32%)` }}
            >
              {personInitials(personLabel(person).replace(/[._-]/g, ' '), 2)}
            </span>
            <span title={person.email ?? undefined} className="w-28 flex-none truncate">
              {personLabel(person)}
            </span>
            <span className="min-w-0 flex-1">
              <TallyMarks marks={person.seconds / unit} />
            </span>
            <span className="flex-none text-end tabular-nums">
              {formatDurationShort(person.seconds * 1000, t, locale)}
              <span className={`block ${SMALL_PRINT}`}>
                {formatUnits('meetings', person.meetings, t, locale)}
              </span>
            </span>
          </li>
        ))}
      </ul>
      <p className={`flex items-center gap-1.5 ${SMALL_PRINT}`}>
        <TallyMarks marks={1} />
        {t('insights.people.mark', { duration: formatDurationLong(unit * 1000, t, locale) })}
      </p>
    </InsightsCard>
  );
}
