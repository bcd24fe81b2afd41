import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { forMachine } from '../../../machine.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import type { JobLane } from '../../../settings/jobs/jobLanes.ts';
import { jobLabel } from '../../../settings/jobs/jobs.ts';
import {
  engineLogoId,
  postMeetingFallbackText,
  resolvePostMeetingEngineChoice,
} from '../../../settings/jobs/postMeetingEngines.ts';
import { CardBlock, CardRow } from '../../kit/cards/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { EnginesPending, type PostMeetingEngines } from '../pickers/localModelRows.tsx';
import { LaneRow, RadioButton, SettingsCardSection, SettingsWarningStrip } from '../shared/index.ts';
import { buildPostMeetingChoices, type PostMeetingCard } from './postMeetingCards.ts';

interface MeetingChoiceCardsProps {
  cards: readonly PostMeetingCard[];
  value: string;
  onChange(engine: ReprocessEngine): void;
  label: string;
}

const MeetingChoiceCards = ({ cards, value, onChange, label }: MeetingChoiceCardsProps) => (
  <div role="radiogroup" aria-label={label} className="grid grid-cols-3 gap-2.5">
    {cards.map(({ engine, title, model, detail, disabled }) => (
      <RadioButton
        key={engine.id}
        checked={engine.id === value}
        disabled={disabled}
        onClick={() => onChange(engine)}
        className="flex flex-col gap-1.5 rounded-[10px] border border-border p-3 text-start hover:border-border-hover disabled:pointer-events-none disabled:opacity-50 aria-checked:border-foreground"
      >
        <span className="flex items-center justify-between gap-2 font-medium">
          {title}
          <span className="settings-radio" data-checked={engine.id === value} />
        </span>
        <span className="flex gap-1.5 text-xs">
          <ProviderLogo id={engineLogoId(engine)} />
          <bdi>{model}</bdi>
        </span>
        <span className="kit-note">{detail}</span>
      </RadioButton>
    ))}
  </div>
);

export function PostMeetingSection({
  lane,
  list,
  onOpenPicker,
}: {
  lane: JobLane;
  list: PostMeetingEngines;
  onOpenPicker(): void;
}) {
  const { t } = useTranslation();
  const { postMeetingEngineId } = useSettingsStore();
  const { engines, downloads } = list;
  const choice = resolvePostMeetingEngineChoice(engines, postMeetingEngineId);
  const cards = buildPostMeetingChoices(engines ?? [], downloads, t);
  const fallback = postMeetingFallbackText(choice, t);

  return (
    <SettingsCardSection id="post-meeting" label={t('settingsView.meetings.clean.title')}>
      <CardRow
        title={t('settingsView.meetings.clean.row')}
        description={t(
          forMachine(
            'settingsView.meetings.clean.rowDescriptionMac',
            'settingsView.meetings.clean.rowDescriptionComputer',
          ),
        )}
      />
      {(!engines || cards.length > 0) && (
        <CardBlock className="min-h-[118px] border-t-0 pt-0.5">
          {engines ? (
            <MeetingChoiceCards
              label={t('settingsView.meetings.clean.row')}
              cards={cards}
              value={choice.chosenId}
              onChange={list.choose}
            />
          ) : (
            <EnginesPending loadFailed={list.loadFailed} />
          )}
        </CardBlock>
      )}
      {engines && !cards.some(({ engine }) => engine.id === choice.chosenId) && (
        <LaneRow
          id="post-meeting-model"
          lane={lane}
          title={t('settingsView.meetings.clean.other', { model: choice.label })}
          description={cards.length > 0 ? t('settingsView.meetings.clean.otherDescription') : ''}
          step={jobLabel('postMeeting', t)}
          onChange={onOpenPicker}
        />
      )}
      {fallback && <SettingsWarningStrip>{fallback}</SettingsWarningStrip>}
    </SettingsCardSection>
  );
}
