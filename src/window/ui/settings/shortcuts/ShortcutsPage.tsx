import { useTranslation } from 'react-i18next';
import { useSettingsStore } from '../../../settings/index.ts';
import { LanguagesIcon, MicrophoneIcon, SparklesIcon, VideoIcon } from '../../kit/icons/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  BIDI_VALUE,
  BidiText,
  LinkText,
  SettingsCard,
  SettingsFootnote,
  SettingsIconTile,
  SettingsPageHeader,
  SettingsPageSection,
  SettingsWarningStrip,
} from '../shared/index.ts';
import { ShortcutSlotRow } from './ShortcutSlotRow.tsx';
import { useShortcutSlots } from './useShortcutSlots.ts';

export function ShortcutsPage() {
  const { t } = useTranslation();
  const { navigate } = useSettingsNavigation();
  const { modeInfo, ...slots } = useShortcutSlots();
  const isHeld = useSettingsStore((state) => state.activationMode === 'push');
  const hyprland = modeInfo.hyprlandConfigStatus;

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.shortcuts')}
        description={t('settingsView.shortcuts.description')}
      />
      <SettingsPageSection id="slots">
        {hyprland && !hyprland.canWrite && (
          <SettingsCard>
            <SettingsWarningStrip>
              <BidiText
                text={t('settingsPage.general.hotkey.hyprlandConfigWriteWarningDescription', {
                  path: BIDI_VALUE,
                })}
                value={hyprland.path}
              />
            </SettingsWarningStrip>
          </SettingsCard>
        )}
        <SettingsCard>
          <ShortcutSlotRow
            id="dictation-shortcut"
            slot={slots.dictation}
            lead={<SettingsIconTile icon={MicrophoneIcon} />}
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
            lead={<SettingsIconTile icon={SparklesIcon} />}
            title={t('settingsView.shortcuts.assistant')}
            description={t('settingsView.shortcuts.assistantDescription')}
          />
          <ShortcutSlotRow
            id="translation-shortcut"
            slot={slots.translation}
            lead={<SettingsIconTile icon={LanguagesIcon} />}
            title={t('settingsView.shortcuts.translate')}
            description={t('settingsView.shortcuts.translateDescription')}
          />
          <ShortcutSlotRow
            id="meeting-shortcut"
            slot={slots.meeting}
            lead={<SettingsIconTile icon={VideoIcon} />}
            title={t('settingsView.shortcuts.meeting')}
            description={t('settingsView.shortcuts.meetingDescription')}
          />
        </SettingsCard>
        {modeInfo.isUsingNativeShortcut && (
          <SettingsFootnote>{t('settingsView.shortcuts.nativeNote')}</SettingsFootnote>
        )}
        {modeInfo.consent === 'given' && <SettingsFootnote>{t('hotkeyConsent.changes')}</SettingsFootnote>}
        {modeInfo.isUsingHyprland && (
          <SettingsFootnote>{t('settingsPage.general.hotkey.hyprlandUnbindDescription')}</SettingsFootnote>
        )}
      </SettingsPageSection>
    </>
  );
}
