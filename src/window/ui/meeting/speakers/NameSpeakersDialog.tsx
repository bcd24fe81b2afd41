/*
 * Lists the speakers that can be named at once, each with a quote from their longest turn, a
 * button to hear it and the ways to name them. The dialog remembers which turn was last started as
 * a sample and combines that with the state of the shared player, so that one row at most shows as
 * playing. Rows report play and stop to the dialog, but take the naming calls from
 * `useSpeakerNaming` themselves. Closing goes through the same stop as the button does.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatPercent } from '../../../../shared/home/index.ts';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  canBeNamedAtOnce,
  type SpeakerRoster,
  type SpeakerRosterEntry,
  shorten,
  speakersWithTurns,
} from '../../../../shared/meetings/view/index.ts';
import { isPlayerBusy, type MeetingPlayer, usePlaybackState } from '../../../meetings/player/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button } from '../../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { CheckIcon } from '../../kit/icons/index.ts';
import { PlayStateGlyph } from './PlayStateGlyph.tsx';
import { ChooseNameButton, SpeakerName } from './SpeakerName.tsx';
import { useSpeakerNaming } from './speakerNaming.ts';

/**
 * The limit given to `shorten` for the quote in a row; the sound that is played isn't cut by it.
 */
const SAMPLE_CHARS = 140;

interface SpeakerNamingRowProps {
  entry: SpeakerRosterEntry;
  /**
   * Undefined when the longest turn isn't among the turns given. The row then has neither quote
   * nor play button, but the speaker can still be named.
   */
  sample: TranscriptTurn | undefined;
  /**
   * Null means that the sample can be played. A text takes the place of the listen button, and
   * shows only if there is a sample.
   */
  whyUnplayable: string | null;
  playing: boolean;
  loading: boolean;
  onPlaySample(sample: TranscriptTurn): void;
  onStopSample(): void;
}

/**
 * Picks the text of the button that opens the name picker. A suggestion comes first, because the
 * row then also has a confirm button and the picker is for everybody else. Without one, a speaker
 * with a resolved name gets "change", and one without gets "choose".
 */
function pickerKey({ suggestedName, resolvedName }: SpeakerRosterEntry): string {
  if (suggestedName) return 'notes.speaker.someoneElse';
  return resolvedName ? 'notes.transcript.changeName' : 'notes.transcript.chooseName';
}

function SpeakerNamingRow({ entry, sample, whyUnplayable, playing, loading, ...row }: SpeakerNamingRowProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { onMap, onConfirm } = useSpeakerNaming();
  // The suggestion goes before the label, so with a suggested "Ana" both the confirm button and
  // the description of the play button speak of Ana.
  const name = entry.suggestedName ?? entry.label;
  return (
    <li className="grid min-w-0 gap-2 rounded-xl border border-border-subtle p-3.5">
      <div className="flex min-w-0 items-center gap-2">
        <SpeakerName entry={entry} readOnly />
        <span className="me-auto flex-none text-muted-foreground text-xs">
          {t('notes.transcript.talkShare', { share: formatPercent(entry.share, locale) })}
        </span>
        {entry.resolvedName && <CheckIcon size={15} className="flex-none text-success" />}
      </div>
      {sample && (
        <p dir="auto" className="text-muted-foreground">
          <q>{shorten(sample.text, SAMPLE_CHARS)}</q>
        </p>
      )}
      <div className="flex flex-wrap items-center justify-end gap-1.5">
        {sample && whyUnplayable && (
          <span className="me-auto text-muted-foreground text-xs">{whyUnplayable}</span>
        )}
        {sample && !whyUnplayable && (
          <Button
            variant="secondary"
            size="sm"
            className="me-auto ps-2"
            aria-description={t(playing ? 'notes.transcript.stopSample' : 'notes.transcript.playSample', {
              name,
            })}
            onClick={() => (playing ? row.onStopSample() : row.onPlaySample(sample))}
          >
            <PlayStateGlyph loading={loading} playing={playing} />
            {t(playing ? 'notes.transcript.stop' : 'notes.transcript.listen')}
          </Button>
        )}
        {entry.suggestedName && (
          <Button size="sm" onClick={() => onConfirm(entry)}>
            <CheckIcon size={13} />
            {t('notes.transcript.confirmName', { name })}
          </Button>
        )}
        <ChooseNameButton
          label={t(pickerKey(entry))}
          current={entry.resolvedName}
          onChoose={(choice) => onMap(entry, choice)}
        />
      </div>
    </li>
  );
}

interface NameSpeakersDialogProps {
  open: boolean;
  onClose(): void;
  roster: SpeakerRoster;
  turns: readonly TranscriptTurn[];
  player: MeetingPlayer;
  /**
   * Handed on to each row unchanged, so one reason stands for all samples.
   */
  whyUnplayable: string | null;
  /** From its start to its end. */
  onPlayTurn(turn: TranscriptTurn): void;
}

/** Plays the longest turn of each voice, so that the user can tell whose it is. */
export function NameSpeakersDialog({
  open,
  roster,
  turns,
  player,
  whyUnplayable,
  ...dialog
}: NameSpeakersDialogProps) {
  const { t } = useTranslation();
  // The id of the turn last started from this dialog, or null. It isn't cleared when a sample ends
  // by itself; the row stops showing as playing then because the player's own state is also asked.
  const [sampleId, setSampleId] = useState<string | null>(null);
  const isPlaying = usePlaybackState(player, ({ playing }) => playing);
  // Busy is read apart from playing, so that a row can show a spinner while its sample is loading.
  const isLoading = usePlaybackState(player, isPlayerBusy);

  function playSample(sample: TranscriptTurn): void {
    // Marks the row before playback is asked for, so the loading state already has a row to appear
    // on. Starting a second sample moves the mark, and the first row goes back to its play button.
    setSampleId(sample.id);
    dialog.onPlayTurn(sample);
  }
  function stopSample(): void {
    // The player is shared with the rest of the meeting view through its prop. It is paused only
    // if a sample was started here, so closing the dialog without having listened leaves other
    // playback alone.
    if (sampleId !== null) player.pause();
    setSampleId(null);
  }
  // Serves as `onOpenChange` and ignores the value it gets: the dialog has no trigger of its own,
  // so a change it asks for is a closing. The sample is stopped first, or it would play on with no
  // button left to stop it.
  function close(): void {
    stopSample();
    dialog.onClose();
  }

  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent className="flex max-h-[80vh] flex-col">
        <DialogHeader>
          <DialogTitle>{t('notes.transcript.nameSpeakers')}</DialogTitle>
          <DialogDescription>{t('notes.transcript.nameSpeakersDescription')}</DialogDescription>
        </DialogHeader>
        <ul className="kit-scroll grid min-h-0 gap-2">
          {speakersWithTurns(roster)
            .filter(canBeNamedAtOnce)
            .map((entry) => (
              <SpeakerNamingRow
                // A speaker's own key changes with their name, and the row would lose the focus
                key={entry.firstTurnId}
                entry={entry}
                sample={turns.find(({ id }) => id === entry.longestTurnId)}
                whyUnplayable={whyUnplayable}
                playing={isPlaying && sampleId === entry.longestTurnId}
                loading={isLoading && sampleId === entry.longestTurnId}
                onPlaySample={playSample}
                onStopSample={stopSample}
              />
            ))}
        </ul>
      </DialogContent>
    </Dialog>
  );
}
