import { useTranslation } from 'react-i18next';
import { useSettingsStore } from '../../../settings/index.ts';
import { Card, IconTile } from '../../kit/cards/index.ts';
import { LanguagesIcon, MicrophoneIcon, SparklesIcon, VideoIcon } from '../../kit/icons/index.ts';
import { Footnote, TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import { LinkText, SettingsPageHeader, SettingsPageSection, SettingsWarningStrip } from '../shared/index.ts';
import { ShortcutSlotRow } from './ShortcutSlotRow.tsx';
import { useShortcutSlots } from './useShortcutSlots.ts';

export function ShortcutsPage() {
  const { t } = useTranslation();
  const { navigate } = useSettingsNavigation();
  const { modeInfo, ...slots } = useShortcutSlots();
  const isHeld = useSettingsStore((state) => state.activationMode === 'push');
  const hasTargetLanguage = useSettingsStore((state) => state.translationTargetLanguage !== '');
  const hyprland = modeInfo.hyprlandConfigStatus;
  /** Only the dictation's own key can be held. */
  const tapped = (description: string) => `${description} ${t('settingsView.dictation.tapDescription')}`;

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.shortcuts')}
        description={t('settingsView.shortcuts.description')}
      />
      <SettingsPageSection id="slots">
        {hyprland && !hyprland.canWrite && (
          <Card>
            <SettingsWarningStrip>
              <RichTranslation
                text="settingsPage.general.hotkey.hyprlandConfigWriteWarningDescription"
                nodes={{ path: <bdi dir="ltr">{hyprland.path}</bdi> }}
              />
            </SettingsWarningStrip>
          </Card>
        )}
        <Card>
          <ShortcutSlotRow
            id="dictation-shortcut"
            slot={slots.dictation}
            lead={<IconTile icon={MicrophoneIcon} />}
            title={t('settingsView.shortcuts.dictate')}
            description={
              <LinkText
                text={
                  isHeld ? t('settingsView.shortcuts.dictateHold') : t('settingsView.shortcuts.dictateTap')
                }
                onClick={() => navigate({ page: 'dictation', anchor: 'shortcut' })}
              />
            }
          />
          <ShortcutSlotRow
            id="assistant-shortcut"
            slot={slots.voiceAgent}
            lead={<IconTile icon={SparklesIcon} />}
            title={t('settingsView.shortcuts.assistant')}
            description={tapped(t('settingsView.shortcuts.assistantDescription'))}
          />
          <ShortcutSlotRow
            id="translation-shortcut"
            slot={slots.translation}
            lead={<IconTile icon={LanguagesIcon} />}
            title={t('settingsView.shortcuts.translate')}
            description={tapped(t('settingsView.shortcuts.translateDescription'))}
          />
          {slots.translation.keys.length > 0 && !hasTargetLanguage && (
            <SettingsWarningStrip>
              <TextLink onClick={() => navigate({ page: 'dictation', anchor: 'translation' })}>
                {t('dictationTranslation.targetLanguageMissing')}
              </TextLink>
            </SettingsWarningStrip>
          )}
          <ShortcutSlotRow
            id="meeting-shortcut"
            slot={slots.meeting}
            lead={<IconTile icon={VideoIcon} />}
            title={t('settingsView.shortcuts.meeting')}
            description={t('settingsView.shortcuts.meetingDescription')}
          />
        </Card>
        {modeInfo.isUsingNativeShortcut && <Footnote>{t('settingsView.shortcuts.nativeNote')}</Footnote>}
        {modeInfo.consent === 'given' && <Footnote>{t('hotkeyConsent.changes')}</Footnote>}
        {modeInfo.isUsingHyprland && (
          <Footnote>{t('settingsPage.general.hotkey.hyprlandUnbindDescription')}</Footnote>
        )}
      </SettingsPageSection>
    </>
  );
}
