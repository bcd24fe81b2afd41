/*
 * Sets up the translation of dictated text: whether it runs, into which languages, from which one,
 * and with what model and instructions. The store holds a list of target languages and,
 * separately, the active one; `TranslationTargets` changes the two together so that they stay in
 * step. The section itself reads the active target to warn when there is none, and the lane to
 * name the model.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MAX_TRANSLATION_TARGETS, useSettingsStore } from '../../../settings/index.ts';
import { lacksModel, scopeLane } from '../../../settings/jobs/jobLanes.ts';
import { jobLabel } from '../../../settings/jobs/jobs.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { GlobeIcon } from '../../kit/icons/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { PromptStudioDialog } from '../prompts/PromptStudio.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  ChangeLink,
  LinkText,
  SettingsCardSection,
  SettingsToggleRow,
  SettingsWarningStrip,
  sheetCaption,
} from '../shared/index.ts';
import { LanguageChips } from '../widgets/LanguageChips.tsx';
import { LanguageSelector } from '../widgets/LanguageSelector.tsx';

function TranslationTargets({ disabled }: { disabled: boolean }) {
  const {
    translationTargets: targets,
    translationTargetLanguage: active,
    setTranslationTargets,
    setTranslationTargetLanguage,
  } = useSettingsStore();

  // A language that was just added becomes the active one: with 'de' and 'fr' listed, adding 'es'
  // appends it and translates into 'es' from then on.
  function add(code: string): void {
    setTranslationTargets([...targets, code]);
    setTranslationTargetLanguage(code);
  }

  // Removing a language that isn't active leaves the active one alone.
  function remove(code: string): void {
    const others = targets.filter((target) => target !== code);
    setTranslationTargets(others);
    // The first remaining language takes over: from 'de', 'fr', 'es' with 'fr' active, removing
    // 'fr' makes 'de' active. After the last one is removed the active target is empty, which
    // brings up the warning in `TranslationSection`.
    if (code === active) setTranslationTargetLanguage(others[0] ?? '');
  }

  // The limit is handed to the chips as `most`, since `add` doesn't count.
  return (
    <LanguageChips
      codes={targets}
      most={MAX_TRANSLATION_TARGETS}
      disabled={disabled}
      active={active}
      onPick={setTranslationTargetLanguage}
      onAdd={add}
      onRemove={remove}
    />
  );
}

export function TranslationSection() {
  const { t } = useTranslation();
  const { navigate, openPicker } = useSettingsNavigation();
  const state = useSettingsStore();
  // Supplies the model's name for the row title and the warning that tells `ChangeLink` whether a
  // model is missing.
  const lane = scopeLane(state, 'dictationTranslation');
  const [isEditing, setEditing] = useState(false);
  // Disables the rows instead of hiding them, so the user sees what is set before turning
  // translation on.
  const isOff = !state.useDictationTranslation;
  // Shared by the model picker and the instructions dialog.
  const caption = sheetCaption(
    t('settingsView.pages.dictation'),
    t('settingsView.dictation.steps.translateLower'),
  );

  // The missing-target warning waits until translation is on, as an empty target does no harm
  // before that.
  return (
    <SettingsCardSection
      id="translation"
      label={t('settingsView.dictation.translate')}
      meta={
        <LinkText
          text={t('settingsView.dictation.translateMeta')}
          onClick={() => navigate({ page: 'shortcuts', anchor: 'translation-shortcut' })}
        />
      }
    >
      <SettingsToggleRow
        id="translate-toggle"
        title={t('settingsView.dictation.translateToggle')}
        description={t('settingsView.dictation.translateToggleDescription')}
        checked={!isOff}
        onChange={state.setUseDictationTranslation}
      />
      <CardRow
        id="translate-into"
        disabled={isOff}
        title={t('settingsView.dictation.translateInto')}
        description={t('settingsView.dictation.translateIntoDescription', { max: MAX_TRANSLATION_TARGETS })}
      >
        <TranslationTargets disabled={isOff} />
      </CardRow>
      {!isOff && !state.translationTargetLanguage && (
        <SettingsWarningStrip>{t('dictationTranslation.targetLanguageMissing')}</SettingsWarningStrip>
      )}
      <CardRow
        id="translate-source"
        disabled={isOff}
        title={t('settingsView.dictation.translateFrom')}
        description={t('settingsView.dictation.translateFromDescription')}
      >
        <LanguageSelector
          icon={GlobeIcon}
          disabled={isOff}
          ariaLabel={t('settingsView.dictation.translateFrom')}
          value={state.translationSourceLanguage}
          onChange={state.setTranslationSourceLanguage}
        />
      </CardRow>
      <CardRow
        id="translate-model"
        disabled={isOff}
        title={
          lane.model
            ? t('settingsView.dictation.translateModel', { model: lane.model })
            : t('settingsView.dictation.translateModelNone')
        }
        description={t('settingsView.dictation.translateModelDescription')}
      >
        <ChangeLink
          step={jobLabel('translation', t)}
          isMissing={lacksModel(lane.warning)}
          disabled={isOff}
          onClick={() => openPicker('dictationTranslation', caption, 'translation')}
        />
        <TextLink disabled={isOff} onClick={() => setEditing(true)}>
          {t('settingsView.dictation.editInstructions')}
        </TextLink>
      </CardRow>
      <PromptStudioDialog
        kind="translate"
        open={isEditing}
        onOpenChange={setEditing}
        eyebrow={caption}
        description={t('settingsView.instructions.translate')}
      />
    </SettingsCardSection>
  );
}
