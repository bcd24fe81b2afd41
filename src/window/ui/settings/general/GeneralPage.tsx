/*
 * Renders the general page of the settings: theme, interface language, startup, notifications and
 * typing speed. Most controls take their value and setter straight from the settings store and
 * keep no copy. Two rows need state of their own: launch at login is read from and written to the
 * system through the bridge, and the typing speed keeps a draft while it is being edited. Links in
 * the page lead on to the dictation and meeting pages.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { UiLanguage } from '../../../../shared/uiLanguage.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { forMachine } from '../../../machine.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  LinkText,
  SettingsButton,
  SettingsCardSection,
  SettingsCodeInput,
  SettingsPageHeader,
  SettingsSelectRow,
  SettingsToggleRow,
  SettingsWarningStrip,
} from '../shared/index.ts';
import { ThemePicker } from './ThemePicker.tsx';

/** Each in its own language, so that it is found by whoever cannot read the present one. */
const UI_LANGUAGE_NAMES: Readonly<Record<UiLanguage, string>> = {
  en: 'English',
  ar: 'العربية',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  pt: 'Português',
  it: 'Italiano',
  ru: 'Русский',
  ja: '日本語',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
};
/**
 * Keeps the order in which the names are written above, so that is the order of the menu.
 */
const UI_LANGUAGE_OPTIONS = Object.entries(UI_LANGUAGE_NAMES).map(([value, label]) => ({ value, label }));

/**
 * Used both as the attributes of the input and as the range check in `type`. The step guides only
 * the browser's own controls: a typed 63 is accepted.
 */
const TYPING_SPEED = { min: 10, max: 150, step: 5 };

/** The system keeps this one, so the switch shows only what was read back from it. */
function LaunchAtLoginRow() {
  const { t } = useTranslation();
  // Until an answer has come, `autoStart` may be empty: the switch then shows off and stays locked
  // until the reading is settled.
  const {
    answer: autoStart,
    isSettled,
    reload,
  } = useServiceAnswer(bridge.getAutoStartEnabled, 'Failed to get auto-start status');
  // Locks the switch from the write until the new state has been read back, so that two changes
  // cannot overlap.
  const [isWriting, setWriting] = useState(false);

  async function change(enabled: boolean): Promise<void> {
    setWriting(true);
    try {
      // Reads the state again instead of assuming `enabled`, since the system may answer that
      // approval is still required. Without success nothing is reloaded, and the switch stays at
      // the last state read.
      if ((await bridge.setAutoStartEnabled(enabled)).success) await reload();
    } catch (error) {
      void logger.error('Failed to set auto-start', { error: messageOf(error) }, 'settings');
    }
    // Reached after a failure too, because the error is caught above; otherwise the switch would
    // stay locked.
    setWriting(false);
  }

  return (
    <>
      <SettingsToggleRow
        id="launch-at-login"
        title={t('settingsView.general.startup.launchAtLogin')}
        description={t(
          forMachine(
            'settingsView.general.startup.launchAtLoginMac',
            'settingsView.general.startup.launchAtLoginComputer',
          ),
        )}
        checked={autoStart?.enabled ?? false}
        locked={!isSettled || isWriting}
        onChange={change}
      />
      {autoStart?.requiresApproval && (
        <SettingsWarningStrip
          action={
            <SettingsButton onClick={() => bridge.openLoginItemsSettings()}>
              {t('settingsPage.general.startup.needsApproval.action')}
            </SettingsButton>
          }
        >
          {t('settingsPage.general.startup.needsApproval.description')}
        </SettingsWarningStrip>
      )}
    </>
  );
}

/**
 * Lets the field hold text that is not yet a valid speed, while the store receives only numbers
 * within the range.
 */
function TypingSpeedRow() {
  const { t } = useTranslation();
  const { typingWordsPerMinute, setTypingWordsPerMinute } = useSettingsStore();
  /** Ends with the speed that it belongs to, which another window may change. */
  const [typed, setTyped] = useState<{ text: string; speed: number } | null>(null);

  // With 60 stored, typing 6 gives the draft `{ text: '6', speed: 60 }`: the field shows 6 and the
  // store keeps 60. Going on to 65 stores 65 and drafts the same speed. If another window then
  // sets 70, the draft no longer matches and the field shows 70.
  function type(text: string): void {
    // An emptied field gives 0, which is out of range, so it can be cleared while editing without
    // storing anything. A fraction is rounded: 62.4 is stored as 62, while the field keeps the
    // typed text until it loses focus.
    const speed = Math.round(Number(text));
    // Both comparisons are false for NaN, so text that is not a number is refused as well.
    const isPlausible = speed >= TYPING_SPEED.min && speed <= TYPING_SPEED.max;
    // A refused text is tied to the speed in the store, since the draft is shown only while the
    // two are equal.
    setTyped({ text, speed: isPlausible ? speed : typingWordsPerMinute });
    if (isPlausible) setTypingWordsPerMinute(speed);
  }

  // Leaving the field drops the draft, so a refused entry gives way to the stored speed.
  return (
    <CardRow
      id="typing-speed"
      title={t('settingsView.general.insights.typingSpeed')}
      description={t('settingsView.general.insights.typingSpeedDescription')}
    >
      <SettingsCodeInput
        type="number"
        inputMode="numeric"
        {...TYPING_SPEED}
        aria-label={t('settingsView.general.insights.typingSpeed')}
        className="w-14 text-center tabular-nums [&::-webkit-inner-spin-button]:hidden"
        value={typed?.speed === typingWordsPerMinute ? typed.text : typingWordsPerMinute}
        onChange={(event) => type(event.target.value)}
        onBlur={() => setTyped(null)}
      />
      <span className="kit-note">{t('settingsView.general.insights.wordsPerMinute')}</span>
    </CardRow>
  );
}

/**
 * The setters are passed on as they are, so a change goes directly to the store and comes back as
 * the new value.
 */
export function GeneralPage() {
  const { t } = useTranslation();
  // Used by the two links in the texts, each of which names a page and the section to go to on it.
  const { navigate } = useSettingsNavigation();
  const state = useSettingsStore();

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.general')}
        description={t('settingsView.general.description')}
      />
      <SettingsCardSection id="appearance" label={t('settingsView.general.appearance')}>
        <ThemePicker value={state.theme} onChange={state.setTheme} />
      </SettingsCardSection>
      <SettingsCardSection id="language" label={t('settingsView.general.language')}>
        <SettingsSelectRow
          id="ui-language"
          title={t('settingsView.general.uiLanguage')}
          description={
            <LinkText
              text={t('settingsView.general.uiLanguageDescription')}
              onClick={() => navigate({ page: 'dictation', anchor: 'mic-language' })}
            />
          }
          options={UI_LANGUAGE_OPTIONS}
          value={state.uiLanguage}
          onValueChange={state.setUiLanguage}
        />
      </SettingsCardSection>
      <SettingsCardSection
        id="startup"
        label={t('settingsView.general.startup.title')}
        // Desktops without a tray have no other way out
        meta={<TextLink onClick={() => bridge.quitApp()}>{t('tray.quit')}</TextLink>}
      >
        <LaunchAtLoginRow />
        <SettingsToggleRow
          id="start-minimized"
          title={t('settingsView.general.startup.startMinimized')}
          description={t(
            forMachine(
              'settingsView.general.startup.startMinimizedMac',
              'settingsView.general.startup.startMinimizedComputer',
            ),
          )}
          checked={state.startMinimized}
          onChange={state.setStartMinimized}
        />
      </SettingsCardSection>
      <SettingsCardSection
        id="notifications"
        label={t('settingsView.general.notifications.title')}
        meta={
          <LinkText
            text={t('settingsView.general.notifications.meetingAlertsIn')}
            onClick={() => navigate({ page: 'meetings', anchor: 'starting' })}
          />
        }
      >
        <SettingsToggleRow
          id="allow-notifications"
          title={t('settingsView.general.notifications.allow')}
          description={t('settingsView.general.notifications.allowDescription')}
          checked={state.notificationsEnabled}
          onChange={state.setNotificationsEnabled}
        />
      </SettingsCardSection>
      <SettingsCardSection id="insights" label={t('settingsView.general.insights.title')}>
        <TypingSpeedRow />
      </SettingsCardSection>
    </>
  );
}
