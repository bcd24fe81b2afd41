/*
 * Builds the card for the microphone and the spoken language. The picker and the level meter meet
 * only through the settings store: a choice in one reaches the other as a new device id. The
 * preferred language steers the rows beneath it, since some of them matter only while the language
 * is detected. A warning appears when the local model doesn't know a chosen language.
 */
import { useTranslation } from 'react-i18next';
import { parakeetModels } from '../../../../shared/config/modelRegistry/speechModels.ts';
import { forMachine } from '../../../machine.ts';
import { usePanelShown } from '../../../panel/usePanelShown.ts';
import { jobRoute, MIC_WARM_HOLD_CHOICES, useSettingsStore } from '../../../settings/index.ts';
import { languagesNotHeard } from '../../../speech/languagesNotHeard.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { GlobeIcon } from '../../kit/icons/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  LinkText,
  SettingsCardSection,
  SettingsSelectRow,
  SettingsWarningStrip,
  sheetCaption,
} from '../shared/index.ts';
import { LanguageSelector } from '../widgets/LanguageSelector.tsx';
import { spokenLanguageName } from '../widgets/languageOptions.ts';
import { SpokenLanguages } from '../widgets/SpokenLanguages.tsx';
import { MicrophoneLevelMeter } from './MicrophoneLevelMeter.tsx';
import { MicrophonePicker } from './MicrophonePicker.tsx';

/**
 * Pairs of the stored value and the key of its label, in the order shown. `as const` keeps them as
 * literal types instead of plain strings.
 */
const CHINESE_SCRIPTS = [
  ['as-transcribed', 'settings.language.chineseScriptAsTranscribed'],
  ['simplified', 'settings.language.chineseScriptSimplified'],
  ['traditional', 'settings.language.chineseScriptTraditional'],
] as const;

/** Whoever chooses a language is told there that his model doesn't know it. */
function LanguageWarning() {
  const { t, i18n } = useTranslation();
  const { openPicker } = useSettingsNavigation();
  const settings = useSettingsStore();
  const { mode, model } = jobRoute(settings, 'dictation');
  // The codes become names in the language of the interface, not in the language they stand for.
  const names = languagesNotHeard(settings, model).map((code) => spokenLanguageName(code, i18n.language));
  // Stays silent for models that don't run locally. The return comes after the hooks, which React
  // needs called in the same order on each render.
  if (mode !== 'local' || names.length === 0) return null;
  const text = t('settingsView.dictation.languageNotHeard', {
    model: parakeetModels[model]?.name,
    languages: new Intl.ListFormat(i18n.language).format(names),
  });
  // Built from the same texts as the transcribe step in the page's summary, so the picker opens
  // under the same caption from both places.
  const caption = sheetCaption(
    t('settingsView.pages.dictation'),
    t('settingsView.dictation.steps.transcribeLower'),
  );
  return (
    <SettingsWarningStrip>
      <LinkText text={text} onClick={() => openPicker('dictation', caption, 'dictation')} />
    </SettingsWarningStrip>
  );
}

/**
 * `active` tells whether the page is in use; the meter needs more than that before it may open the
 * microphone.
 */
export function MicrophoneSection({ active }: { active: boolean }) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  // Combined with `active`, so that the microphone isn't held open by the meter while the panel is
  // out of sight.
  const isPanelShown = usePanelShown();
  // With 'auto' the list of spoken languages appears and the Chinese script can be chosen. With a
  // fixed language the list is gone, while the script row stays, disabled, and says why.
  const isDetected = state.preferredLanguage === 'auto';

  // The saved device id goes to the meter only in 'specific' mode, because the store keeps it when
  // the user switches to another mode. An empty id means the default input.
  return (
    <SettingsCardSection id="mic-language" label={t('settingsView.dictation.micAndLanguage')}>
      <CardRow
        id="microphone"
        title={t('settingsView.dictation.mic.title')}
        description={t('settingsView.dictation.mic.description')}
      >
        <MicrophoneLevelMeter
          active={active && isPanelShown}
          deviceId={state.microphoneSelectionMode === 'specific' ? state.selectedMicDeviceId : ''}
          label={t('settingsView.dictation.mic.level')}
        />
        <MicrophonePicker label={t('settingsView.dictation.mic.title')} />
      </CardRow>
      <SettingsSelectRow
        id="mic-warm"
        title={t('settingsView.dictation.mic.warm')}
        description={t(
          forMachine('settingsView.dictation.mic.warmMac', 'settingsView.dictation.mic.warmComputer'),
        )}
        options={MIC_WARM_HOLD_CHOICES.map((value) => ({
          value,
          label: t(`microphoneSettings.warmHold.options.${value}`),
        }))}
        value={state.micWarmHoldSeconds}
        onValueChange={state.setMicWarmHoldSeconds}
      />
      <CardRow
        id="spoken-language"
        title={t('settingsView.dictation.language')}
        description={t('settingsView.dictation.languageDescription')}
      >
        <LanguageSelector
          icon={GlobeIcon}
          ariaLabel={t('settingsView.dictation.language')}
          value={state.preferredLanguage}
          onChange={state.setPreferredLanguage}
        />
      </CardRow>
      {isDetected && (
        <CardRow
          nested
          id="spoken-languages"
          title={t('settingsView.dictation.spokenLanguages')}
          description={t('settingsView.dictation.spokenLanguagesDescription')}
        >
          <SpokenLanguages />
        </CardRow>
      )}
      <LanguageWarning />
      <SettingsSelectRow
        nested
        id="chinese-script"
        disabled={!isDetected}
        title={t('settingsView.dictation.chineseScript')}
        description={
          isDetected
            ? t('settingsView.dictation.chineseScriptDescription')
            : t('settingsView.dictation.chineseScriptNeedsAuto')
        }
        options={CHINESE_SCRIPTS.map(([value, key]) => ({ value, label: t(key) }))}
        value={state.chineseScriptPreference}
        onValueChange={state.setChineseScriptPreference}
      />
    </SettingsCardSection>
  );
}
