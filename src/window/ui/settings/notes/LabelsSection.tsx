import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelItem } from '../../../../shared/bridge/labelRecords.ts';
import { setAutoApplySetting, useLabelSettings, useLabels } from '../../../labels/labelStore.ts';
import { type LabelActions, useLabelActions } from '../../../labels/useLabelActions.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { MoreIcon } from '../../kit/icons/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';
import { LabelDialogs } from '../../labels/LabelDialogs.tsx';
import { LabelMenu } from '../../labels/LabelMenu.tsx';
import { LabelProposalsDialog } from '../../labels/LabelProposalsDialog.tsx';
import { OPEN_LABEL_REVIEW } from '../settingsNavigation.ts';
import { SettingsButton, SettingsCardSection, SettingsToggleRow } from '../shared/index.ts';

const reviewLabel = (labelId: number) =>
  window.dispatchEvent(new CustomEvent(OPEN_LABEL_REVIEW, { detail: { labelId } }));

function LabelSettingsRow({ label, actions }: { label: LabelItem; actions: LabelActions }) {
  const { t } = useTranslation();
  const hasSuggestions = label.suggested_count > 0;
  const facts = [
    t('notes.spaces.noteCount', { count: label.applied_count }),
    hasSuggestions && t('labels.view.suggestionCount', { count: label.suggested_count }),
    label.kb_space && t('labels.view.space', { space: label.kb_space }),
    !label.auto_apply && t('labels.settings.suggestOnly'),
  ];
  return (
    <CardRow
      lead={<LabelDot color={label.color} size={10} />}
      title={<bdi className="truncate">{label.name}</bdi>}
      description={facts.filter(Boolean).join(' · ')}
    >
      {hasSuggestions && (
        <TextLink onClick={() => reviewLabel(label.id)}>{t('settingsView.notes.review')}</TextLink>
      )}
      <LabelMenu label={label} actions={actions} onReview={() => reviewLabel(label.id)}>
        <SettingsButton square variant="ghost" aria-label={t('labels.tree.actions', { name: label.name })}>
          <MoreIcon size={15} />
        </SettingsButton>
      </LabelMenu>
    </CardRow>
  );
}

export function LabelsSection() {
  const { t } = useTranslation();
  const labels = useLabels();
  const { autoApply } = useLabelSettings();
  const actions = useLabelActions();
  const [isProposing, setIsProposing] = useState(false);
  const waysToALabel = (
    <span className="flex gap-4">
      <TextLink onClick={() => setIsProposing(true)}>{t('labels.tree.fromCalendar')}</TextLink>
      <TextLink onClick={() => actions.openDetails(null)}>{t('labels.settings.new')}</TextLink>
    </span>
  );
  return (
    <SettingsCardSection id="labels" label={t('settingsView.notes.labels')} meta={waysToALabel}>
      <SettingsToggleRow
        id="labels-auto"
        title={t('settingsView.notes.autoApply')}
        description={t('labels.settings.autoApplyHelp')}
        checked={autoApply}
        onChange={setAutoApplySetting}
      />
      {labels.length === 0 && (
        <CardRow
          title={<span className="text-muted-foreground">{t('settingsView.notes.noLabels')}</span>}
          description={t('settingsView.notes.noLabelsDescription')}
        />
      )}
      {labels.map((label) => (
        <LabelSettingsRow key={label.id} label={label} actions={actions} />
      ))}
      <LabelDialogs actions={actions} />
      <LabelProposalsDialog open={isProposing} onOpenChange={setIsProposing} />
    </SettingsCardSection>
  );
}
