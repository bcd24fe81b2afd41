/*
 * Renders the history card of the privacy page: whether dictations are kept, how long they and
 * their audio stay, and how much room the audio takes. The switches write straight to the settings
 * store. The two retention selects go through useRetentionChange, which has the bridge count what
 * a new time would delete and puts a question before the write if there is something. The usage
 * rows get their amounts through the bridge as well, and deleting all audio loads both the amount
 * and the history list anew.
 */
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import type { ExpiredHistory } from '../../../../shared/bridge/history.ts';
import { bridge } from '../../../bridge/index.ts';
import { loadTranscriptionHistory } from '../../../home/transcriptionHistoryStore.ts';
import { forMachine } from '../../../machine.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { formatBytes } from '../../kit/texts/amounts.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  SettingsButton,
  SettingsCardSection,
  SettingsSelectRow,
  SettingsToggleRow,
} from '../shared/index.ts';

/**
 * Zero is not among them, since retentionOptions puts it first under a label of its own: "never"
 * for transcripts, "off" for audio.
 */
const RETENTION_DAY_CHOICES = [1, 7, 14, 30, 60, 90];

/** A stored number that is none of the choices is offered too, or the select would show nothing. */
function retentionOptions(zeroLabel: string, current: number, t: TFunction) {
  // With 45 stored, the values offered are 0, 45, 1, 7, 14, 30, 60, 90: the extra one goes in
  // front and isn't sorted in. With 0 or 30 stored, the usual choices do.
  const days =
    current > 0 && !RETENTION_DAY_CHOICES.includes(current)
      ? [current, ...RETENTION_DAY_CHOICES]
      : RETENTION_DAY_CHOICES;
  return [
    { value: 0, label: zeroLabel },
    ...days.map((count) => ({ value: count, label: t('settingsPage.privacy.retentionDays', { count }) })),
  ];
}

/**
 * Until the first answer is there, the amounts count as 0. The row then reads as empty and its
 * button is disabled, so nothing can be deleted before its amount is known.
 */
function AudioStorageRow() {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();
  const { answer, reload } = useServiceAnswer(bridge.getAudioStorageUsage);
  const usage = { count: answer?.fileCount ?? 0, size: formatBytes(answer?.totalBytes ?? 0) };

  const askToDelete = () =>
    confirm({
      title: t('settingsView.privacy.deleteAudioTitle'),
      description:
        t('settingsView.privacy.deleteAudioDescription', usage) +
        (answer?.unheardCount ? t('common.sentenceGap') + t('settingsView.privacy.deleteAudioUnheard') : ''),
      confirmText: t('settingsView.privacy.deleteAudioConfirm'),
      variant: 'destructive',
      // Read again, since a file may have refused to go.
      onConfirm: () =>
        bridge
          .deleteAllAudio()
          .then(reload, reload)
          .then(() => loadTranscriptionHistory()),
    });

  return (
    <CardRow
      id="audio-storage"
      title={t(forMachine('settingsView.privacy.audioMac', 'settingsView.privacy.audioComputer'))}
      description={
        usage.count > 0
          ? t('settingsView.privacy.audioUsage', usage)
          : t('settingsPage.privacy.audioStorageEmpty')
      }
    >
      <SettingsButton variant="danger" disabled={usage.count === 0} onClick={askToDelete}>
        {t('settingsView.privacy.deleteAll')}
      </SettingsButton>
    </CardRow>
  );
}

/** It goes with its notes. */
function MeetingAudioRow() {
  const { t } = useTranslation();
  // Without an answer, the empty object below lets both amounts fall back to 0, and the row reads
  // as empty.
  const { answer } = useServiceAnswer(bridge.getMeetingAudioUsage);
  const { fileCount: count = 0, totalBytes = 0 } = answer ?? {};
  return (
    <CardRow
      id="meeting-audio"
      title={t('settingsView.privacy.audioMeetings')}
      description={
        count > 0
          ? t('settingsView.privacy.audioUsage', { count, size: formatBytes(totalBytes) })
          : t('settingsPage.privacy.audioStorageEmpty')
      }
    />
  );
}

/** Takes a time at once only where that deletes nothing. */
function useRetentionChange() {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();
  const { setTranscriptRetentionDays, setAudioRetentionDays } = useSettingsStore();

  // The setter runs at once or from onConfirm, never before the question is answered. As the
  // selects show the stored value, cancelling leaves them where they were.
  const change = async (days: number, choose: (days: number) => void, ask: AskAboutOlder) => {
    // The count depends on the chosen days, so it is fetched anew for each choice above zero. Zero
    // asks nothing and goes straight to the setter.
    const question = days > 0 ? ask(await bridge.countExpiredHistory(days)) : null;
    if (question) confirm({ ...question, variant: 'destructive', onConfirm: () => choose(days) });
    else choose(days);
  };

  return {
    // Dictations take precedence: with 31 dictations and 31 counters the question speaks of the
    // dictations. With 0 and 31 it speaks of the figures, and with 0 and 0 the result is false, so
    // the time is taken without a question.
    changeTranscriptDays: (chosen: number) =>
      change(chosen, setTranscriptRetentionDays, ({ dictations: count, counters }) => {
        if (count > 0)
          return {
            title: t('settingsView.privacy.olderHistoryTitle'),
            description: t('settingsView.privacy.olderHistoryDescription', { count }),
            confirmText: t('settingsView.privacy.olderHistoryConfirm'),
          };
        // The comparison yields false and not 0, which is what AskAboutOlder allows for "nothing
        // to ask".
        return (
          counters > 0 && {
            title: t('settingsView.privacy.olderInsightsTitle'),
            description: t('settingsView.privacy.olderInsightsDescription'),
            confirmText: t('notes.context.delete'),
          }
        );
      }),
    // Looks at the recordings alone. With 4 files of 3072 bytes the question names 4 files and 3
    // KB. With no files the new time is stored at once, even if older dictations exist.
    changeAudioDays: (chosen: number) =>
      change(
        chosen,
        setAudioRetentionDays,
        ({ recordings: { fileCount: count, totalBytes } }) =>
          count > 0 && {
            title: t('settingsView.privacy.olderAudioTitle'),
            description: t('settingsView.privacy.deleteAudioDescription', {
              count,
              size: formatBytes(totalBytes),
            }),
            confirmText: t('settingsView.privacy.deleteAudioConfirm'),
          },
      ),
  };
}

/**
 * Turns the count of what is older than the chosen time into the texts of a question, or into
 * false where there is nothing to ask. The caller adds the destructive variant and the action.
 */
type AskAboutOlder = (
  older: ExpiredHistory,
) => { title: string; description: string; confirmText: string } | false;

export function HistorySection() {
  const { t } = useTranslation();
  const { changeTranscriptDays, changeAudioDays } = useRetentionChange();
  const state = useSettingsStore();
  const { dataRetentionEnabled: isKept, transcriptRetentionDays, audioRetentionDays } = state;
  // Keeping cancelled dictations takes both the history and at least one day of audio. With
  // audioRetentionDays at 0 the toggle is disabled and its description says what it needs, while
  // the stored choice stays visible. The audio select itself doesn't depend on the history being
  // on.
  const canKeepCancelled = isKept && audioRetentionDays > 0;

  return (
    <SettingsCardSection id="history" label={t('settingsView.privacy.history')}>
      <SettingsToggleRow
        id="keep-history"
        title={t('settingsView.privacy.keepHistory')}
        description={t('settingsView.privacy.keepHistoryDescription')}
        checked={isKept}
        onChange={state.setDataRetentionEnabled}
      />
      <SettingsSelectRow
        id="transcript-retention"
        disabled={!isKept}
        title={t('settingsView.privacy.deleteAfter')}
        description={
          isKept ? t('settingsView.privacy.deleteAfterDescription') : t('settingsView.privacy.needsHistory')
        }
        options={retentionOptions(t('settingsView.privacy.never'), transcriptRetentionDays, t)}
        value={transcriptRetentionDays}
        onValueChange={changeTranscriptDays}
      />
      <SettingsSelectRow
        id="audio-retention"
        title={t('settingsView.privacy.keepAudio')}
        description={t('settingsView.privacy.keepAudioDescription')}
        options={retentionOptions(t('settingsView.privacy.audioOff'), audioRetentionDays, t)}
        value={audioRetentionDays}
        onValueChange={changeAudioDays}
      />
      <SettingsToggleRow
        id="save-discarded"
        disabled={!canKeepCancelled}
        title={t('settingsView.privacy.keepCancelled')}
        description={
          canKeepCancelled
            ? t('settingsView.privacy.keepCancelledDescription')
            : t('settingsView.privacy.keepCancelledNeeds')
        }
        checked={state.saveDiscardedTranscriptions}
        onChange={state.setSaveDiscardedTranscriptions}
      />
      <AudioStorageRow />
      <MeetingAudioRow />
    </SettingsCardSection>
  );
}
