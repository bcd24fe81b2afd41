/*
 * Draws a speaker's dot and name, and opens a popover from the name where it may be changed. The
 * popover first asks about a suggested name if there is one, and otherwise goes straight to the
 * picker. Answers and choices go to the calls from `useSpeakerNaming`, and `onDone` closes the
 * popover. A separate button opens the same picker but hands the choice to its caller, for places
 * that decide themselves what is named.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  canBeNamed,
  canBeNamedAtOnce,
  FIRST_SPEAKER_COLOR,
  type SpeakerRosterEntry,
  savedPersonOf,
} from '../../../../shared/meetings/view/index.ts';
import type { SpeakerChoice } from '../../../../shared/speakers/knownPeople.ts';
import { Button } from '../../kit/controls/index.ts';
import { CheckIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverTrigger } from '../../kit/menus/index.ts';
import { AddContactChip } from './AddContactChip.tsx';
import { SpeakerNamePicker, SpeakerPickerContent } from './SpeakerNamePicker.tsx';
import { useSpeakerNaming } from './speakerNaming.ts';
import './speakers.css';

/**
 * The default applies to undefined, so a name without a roster entry still gets a dot. It is
 * hidden from screen readers, since the name beside it says who is meant.
 */
export const SpeakerDot = ({ color = FIRST_SPEAKER_COLOR }: { color?: string }) => (
  <span aria-hidden="true" className="speaker-dot" style={{ background: color }} />
);

interface NamedSpeaker {
  entry: SpeakerRosterEntry;
  /** Where the name stands, if it is that of one turn. */
  turn?: TranscriptTurn | undefined;
}

interface NamingProps extends NamedSpeaker {
  onDone(): void;
}

/**
 * Joins the picker to the naming calls, and adds a line with the address if the speaker belongs to
 * a saved person.
 */
function Picker({ entry, turn, onDone }: NamingProps) {
  const { t } = useTranslation();
  const naming = useSpeakerNaming();
  // Without a saved person there is no profile id to attach an address to, so the line below the
  // picker is left out.
  const person = savedPersonOf(entry, naming.speakerProfiles, naming.profileIds);
  const choose = (choice: SpeakerChoice) => {
    // The turn goes along, so that the receiver can tell a choice made at one turn from one made
    // for the speaker as a whole. The call isn't awaited, and the popover closes at once.
    void naming.onMap(entry, choice, turn);
    onDone();
  };
  return (
    <>
      <SpeakerNamePicker {...naming} current={entry.resolvedName} onChoose={choose} />
      {person && (
        <div className="flex items-center justify-between gap-2 border-border-subtle border-t py-1.5 ps-4 pe-1.5 text-muted-foreground text-xs">
          <bdi className="truncate">{person.email ?? t('notes.speaker.noEmailYet')}</bdi>
          <AddContactChip person={person} {...naming} />
        </div>
      )}
    </>
  );
}

/** Where there is a guess, that is asked first. */
function Naming({ entry, turn, onDone }: NamingProps) {
  const { t } = useTranslation();
  const { onConfirm, onDismiss } = useSpeakerNaming();
  // Starts as false on each opening, because `SpeakerNamePopover` mounts this only while it is
  // open. A user who went on to the picker and closed it is asked about the guess again next time.
  const [isSomeoneElse, setSomeoneElse] = useState(false);
  // A missing or empty suggestion leads straight to the picker. "Someone else" leads there too
  // without dismissing the suggestion, which only "not them" does.
  if (!entry.suggestedName || isSomeoneElse) return <Picker entry={entry} turn={turn} onDone={onDone} />;
  // Makes a click handler out of either naming call. Both take the entry alone, so an answer to
  // the guess carries no turn, unlike a choice in the picker.
  const answer = (act: typeof onConfirm) => () => {
    void act(entry);
    onDone();
  };
  return (
    <div className="p-3.5">
      <p className="font-medium">{t('notes.speaker.isThisPerson', { name: entry.suggestedName })}</p>
      <p className="mt-0.5 text-muted-foreground text-xs">{t('notes.speaker.suggestionHint')}</p>
      <div className="mt-3 flex flex-wrap gap-1.5">
        <Button size="sm" onClick={answer(onConfirm)}>
          <CheckIcon size={13} />
          {t('notes.speaker.confirm')}
        </Button>
        <Button size="sm" variant="outline" onClick={answer(onDismiss)}>
          {t('notes.speaker.notThem')}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => setSomeoneElse(true)}>
          {t('notes.speaker.someoneElse')}
        </Button>
      </div>
    </div>
  );
}

/**
 * The trigger shows the name as its text, while its accessible label says what pressing it does.
 * The children have to be a string because they are also put into that label.
 */
function SpeakerNamePopover({ entry, turn, children }: NamedSpeaker & { children: string }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const { suggestedName } = entry;
  // With a suggestion the label asks the same question as the popover. Otherwise it offers to
  // rename the name shown.
  const label = suggestedName
    ? t('notes.speaker.isThisPerson', { name: suggestedName })
    : t('notes.speaker.renameAria', { name: children });
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        dir="auto"
        aria-label={label}
        data-guess={entry.suggestedName}
        className="speaker-name kit-focusable"
      >
        {children}
      </PopoverTrigger>
      {isOpen && (
        <SpeakerPickerContent aria-label={label}>
          <Naming entry={entry} turn={turn} onDone={() => setOpen(false)} />
        </SpeakerPickerContent>
      )}
    </Popover>
  );
}

/** A speaker's colour and name. Where the name can be changed, it is the button for that. */
export function SpeakerName({
  entry,
  turn,
  readOnly,
}: Omit<NamedSpeaker, 'entry'> & { entry: SpeakerRosterEntry | undefined; readOnly: boolean }) {
  const { t } = useTranslation();
  // Without an entry the name reads as unknown, and it can't be pressed. With the label "Speaker
  // 2" and the suggestion "Ana", both go into the "perhaps" text below.
  const speaker = entry?.label ?? t('notes.speaker.unknown');
  // A guess never stands in the place of who it may be
  const name = entry?.suggestedName
    ? t('notes.speaker.perhaps', { speaker, name: entry.suggestedName })
    : speaker;
  // A name at a single turn is tested with `canBeNamed`. One that stands for the speaker as a
  // whole is tested with `canBeNamedAtOnce`, the test by which the naming dialog also filters its
  // rows.
  const isNameable = turn ? canBeNamed : canBeNamedAtOnce;
  return (
    <span className="flex min-w-0 items-center gap-2">
      <SpeakerDot color={entry?.color} />
      {entry && !readOnly && isNameable(entry) ? (
        <SpeakerNamePopover entry={entry} turn={turn}>
          {name}
        </SpeakerNamePopover>
      ) : (
        <bdi data-guess={entry?.suggestedName} className="speaker-name">
          {name}
        </bdi>
      )}
    </span>
  );
}

interface ChooseNameProps {
  label: string;
  current?: string | undefined;
  icon?: ReactNode;
  variant?: 'default' | 'outline';
  onChoose(choice: SpeakerChoice): void;
}

/**
 * Takes profiles and participants from `useSpeakerNaming` but never maps a name itself. The naming
 * dialog uses it for one speaker and the selection bar for many turns, and each says in `onChoose`
 * what the choice applies to.
 */
export function ChooseNameButton({ label, current, icon, variant = 'outline', onChoose }: ChooseNameProps) {
  const naming = useSpeakerNaming();
  const [isOpen, setOpen] = useState(false);
  const choose = (choice: SpeakerChoice) => {
    // Closes before reporting, so the popover goes away whatever the caller does with the choice.
    setOpen(false);
    onChoose(choice);
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button size="sm" variant={variant}>
          {icon}
          {label}
        </Button>
      </PopoverTrigger>
      <SpeakerPickerContent aria-label={label}>
        <SpeakerNamePicker {...naming} current={current} onChoose={choose} />
      </SpeakerPickerContent>
    </Popover>
  );
}
