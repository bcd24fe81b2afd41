import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { setAutoApplySetting, useLabelSettings, useLabels } from '../../../labels/labelStore.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';
import { OPEN_LABEL_REVIEW } from '../settingsNavigation.ts';
import {
  SettingsCardSection,
  SettingsPageRow,
  SettingsTextLink,
  SettingsToggleRow,
} from '../shared/index.ts';

const reviewLabel = (labelId: number) =>
  window.dispatchEvent(new CustomEvent(OPEN_LABEL_REVIEW, { detail: { labelId } }));

function LabelSettingsRow({ label }: { label: LabelItem }) {
  const { t } = useTranslation();
  const hasSuggestions = label.suggested_count > 0;
  const facts = [
    t('notes.spaces.noteCount', { count: label.applied_count }),
    hasSuggestions && t('labels.view.suggestionCount', { count: label.suggested_count }),
    label.kb_space && t('labels.view.space', { space: label.kb_space }),
    !label.auto_apply && t('labels.settings.suggestOnly'),
  ];
  return (
    <SettingsPageRow
      lead={<LabelDot color={label.color} size={10} />}
      title={<bdi className="truncate">{label.name}</bdi>}
      description={facts.filter(Boolean).join(' · ')}
    >
      {hasSuggestions && (
        <SettingsTextLink onClick={() => reviewLabel(label.id)}>
          {t('settingsView.notes.review')}
        </SettingsTextLink>
      )}
    </SettingsPageRow>
  );
}

export function LabelsSection() {
  const { t } = useTranslation();
  const labels = useLabels();
  const { autoApply } = useLabelSettings();
  return (
    <SettingsCardSection id="labels" label={t('settingsView.notes.labels')}>
      <SettingsToggleRow
        id="labels-auto"
        title={t('settingsView.notes.autoApply')}
        description={t('labels.settings.autoApplyHelp')}
        checked={autoApply}
        onChange={setAutoApplySetting}
      />
      {labels.length === 0 && (
        <SettingsPageRow
          title={<span className="text-muted-foreground">{t('settingsView.notes.noLabels')}</span>}
          description={t('settingsView.notes.noLabelsDescription')}
        />
      )}
      {labels.map((label) => (
        <LabelSettingsRow key={label.id} label={label} />
      ))}
    </SettingsCardSection>
  );
}
