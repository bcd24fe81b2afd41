/*
 * Searches people by name or email and reports one choice, either a listed person or a new one.
 * Attendees, saved voices and the row for a newcomer share one run of indexes, which ties the
 * keyboard, the highlight and the option ids together. Clicking a person, or creating one from an
 * email, swaps the list for a form in which the name can be edited before it is reported. Enter on
 * a listed person reports it directly. The popover around it works with that form, so that Escape
 * goes back one step at a time.
 */
import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarAttendee } from '../../../../shared/bridge/calendarRecords.ts';
import { mailboxOf } from '../../../../shared/emailAddress.ts';
import type { SpeakerChoiceProfile } from '../../../../shared/meetings/view/index.ts';
import type { PersonEntry, SpeakerChoice } from '../../../../shared/speakers/knownPeople.ts';
import {
  findSpeakerChoices,
  isEmailLike,
  type PersonOption,
  personFromEmail,
} from '../../../meetings/speakerChoices.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, Input, Label } from '../../kit/controls/index.ts';
import { PlusIcon } from '../../kit/icons/index.ts';
import { isEscape } from '../../kit/keys/composedKeys.ts';
import { stepAround, useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import { OptionRow, PopoverContent } from '../../kit/menus/index.ts';
import './speakers.css';

interface SpeakerNamePickerProps {
  speakerProfiles: readonly SpeakerChoiceProfile[];
  /**
   * Invited people, who are searched together with the saved voices and listed before them.
   */
  participants: readonly CalendarAttendee[];
  /** The name that is to be changed. */
  current?: string | undefined;
  onChoose(choice: SpeakerChoice): void;
}

interface SpeakerNameFormProps {
  person: PersonEntry;
  onBack(): void;
  onSave(name: string): void;
}

/**
 * Edits the name of one person before it is chosen; the email is only shown. If the person has a
 * `currentName` and the trimmed text differs from it, a warning says that the rename applies
 * everywhere. Typing "Ana " over "Ana" gives no warning, since the space is trimmed first.
 */
export function SpeakerNameForm({ person, onBack, onSave }: SpeakerNameFormProps) {
  const { t } = useTranslation();
  const id = useId();
  // Taken from the person once, on mounting. The picker unmounts the form on back and on save, so
  // another person starts with their own name.
  const [typed, setTyped] = useState(person.name);
  const name = typed.trim();
  return (
    <form
      data-name-form
      className="grid gap-2 p-3"
      onSubmit={(event) => {
        event.preventDefault();
        // A name of nothing but spaces trims to an empty string and is never saved; the save
        // button is disabled for the same case.
        if (name) onSave(name);
      }}
      onKeyDown={(event) => isEscape(event) && onBack()}
    >
      <Label htmlFor={id}>{t('notes.speaker.nameLabel')}</Label>
      <Input
        id={id}
        autoFocus
        dir="auto"
        value={typed}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => setTyped(target.value)}
      />
      {person.email && (
        <p dir="ltr" className="truncate text-muted-foreground text-xs">
          {person.email}
        </p>
      )}
      {person.currentName && name !== person.currentName && (
        <p className="text-warning text-xs">
          {t('notes.speaker.renameEverywhere', { name: person.currentName })}
        </p>
      )}
      <div className="mt-1 flex justify-end gap-1.5">
        <Button type="button" variant="ghost" size="sm" onClick={onBack}>
          {t('notes.speaker.back')}
        </Button>
        <Button size="sm" disabled={!name}>
          {t('notes.speaker.save')}
        </Button>
      </div>
    </form>
  );
}

const Detail = ({ children }: { children: string }) => (
  <bdi className="flex-1 truncate text-end text-muted-foreground text-xs">{children}</bdi>
);

/**
 * Renders nothing for an empty list, so no heading stands without rows. That needs the children to
 * be an array, which is why the rows come in straight from `map`.
 */
const Section = ({ title, children }: { title: string; children: ReactNode[] }) =>
  children.length > 0 && (
    <fieldset className="min-w-0">
      <legend className="kit-eyebrow px-2.5 pt-2 pb-1">{title}</legend>
      {children}
    </fieldset>
  );

/** Finds a name among the invited and the saved voices, or takes a new one. Enter takes what is highlighted. */
export function SpeakerNamePicker({
  speakerProfiles,
  participants,
  current,
  onChoose,
}: SpeakerNamePickerProps) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  // The row that the user moved to by key or pointer. Null means that none was, and the picker's
  // own proposal is highlighted.
  const [wanted, setWanted] = useState<number | null>(null);
  // While this is set, the name form stands in place of the list.
  const [person, setPerson] = useState<PersonEntry | null>(null);
  const { attendees, known, likely, newcomer, isNameTaken } = findSpeakerChoices(
    query,
    participants,
    speakerProfiles,
    current,
  );
  // The order has to match the order on screen, because a row's index is its place in this array.
  // The newcomer comes after everybody, at `people.length`.
  const people = [...attendees, ...known];
  const count = people.length + (newcomer ? 1 : 0);
  // What Enter takes if the user hasn't moved: the likely person, else the newcomer, else nothing.
  // With two attendees, three saved voices and a newcomer, `count` is 6 and the newcomer has index
  // 5; if the second saved voice is likely, the highlight starts at 3. With neither, it is -1 and
  // no row is highlighted.
  const unasked = likely ? people.indexOf(likely) : newcomer ? people.length : -1;
  // Index 0 is a real choice, so only null may fall back to the proposal; `||` would lose the
  // first row.
  const active = wanted ?? unasked;
  const hint = t('notes.speaker.nameOrEmailPlaceholder');

  // New text gives new results, and an index chosen in the old list could point at somebody else.
  // The highlight therefore goes back to the proposal.
  function type(text: string): void {
    setQuery(text);
    setWanted(null);
  }
  // Takes the newcomer in one of two ways. An email still lacks a chosen name, so the form opens
  // with a person made from the address in lower case. A plain name is reported at once, without
  // email or profile, and `isNamesake` tells the caller if that name is already taken.
  function create(): void {
    if (!newcomer) return;
    // Clears the search, so coming back from the form shows the unfiltered list. `newcomer` still
    // holds the value from this render, so it can be used below.
    type('');
    if (isEmailLike(newcomer)) setPerson(personFromEmail(newcomer.toLowerCase()));
    else onChoose({ name: newcomer, email: null, profileId: null, isNamesake: isNameTaken });
  }
  const { listId, optionId, field } = useOptionKeys({
    count,
    active,
    // Steps start from the row highlighted now, even if that is only the proposal, so the first
    // arrow key moves on from there.
    next: (key) => stepAround(key, active, count),
    onMove: setWanted,
    onChoose(index) {
      // An index past the people is the newcomer's row and finds nobody here, so it goes to
      // `create`. With no highlight the index is -1, which finds nobody either and fails the check
      // below, so nothing is chosen.
      const chosen = people[index]?.person;
      if (chosen) onChoose(chosen);
      else if (index >= 0) create();
    },
  });

  // All hooks have run by this point, so returning early for the form keeps their order.
  if (person) {
    // Only the name comes from the form. The email and profile id stay those of the person, so
    // renaming a saved voice with profile 1 still reports profile 1. The form is closed before the
    // choice goes out.
    const save = (name: string) => {
      setPerson(null);
      onChoose({ name, email: person.email, profileId: person.profileId });
    };
    return <SpeakerNameForm person={person} onBack={() => setPerson(null)} onSave={save} />;
  }

  // One index serves as key, option id and highlight, so it has to be the place in the shared
  // order and not the place within a section. Moving the pointer sets the same state as the arrow
  // keys, which keeps a single row highlighted.
  const row = (index: number, choose: () => void, content: ReactNode) => (
    <OptionRow
      key={index}
      id={optionId(index)}
      isActive={index === active}
      onPointerMove={() => setWanted(index)}
      onClick={choose}
    >
      {content}
    </OptionRow>
  );
  // Attendees can pass their `map` index as it is, while saved voices add `attendees.length` to
  // theirs. A click opens the name form for the person. The email is left out where the label
  // already is that email.
  const personRow = ({ label, person: listed }: PersonOption, index: number) =>
    row(
      index,
      () => setPerson(listed),
      <>
        <bdi className="truncate">{label}</bdi>{' '}
        {listed.email && listed.email !== label && <Detail>{listed.email}</Detail>}
      </>,
    );
  return (
    <div className="p-1.5">
      <Input
        autoFocus
        {...field}
        dir="auto"
        value={query}
        placeholder={hint}
        aria-label={hint}
        onChange={({ target }) => type(target.value)}
      />
      <div
        id={listId}
        role="listbox"
        tabIndex={-1}
        aria-label={hint}
        className="empty:hidden"
        onMouseDown={(event) => event.preventDefault()}
      >
        <Section title={t('notes.speaker.meetingAttendees')}>{attendees.map(personRow)}</Section>
        <Section title={t('notes.speaker.knownSpeakers')}>
          {known.map((option, index) => personRow(option, attendees.length + index))}
        </Section>
        {newcomer && (
          <div className="mt-1">
            {row(
              people.length,
              create,
              <>
                <span className="flex flex-none items-center gap-1.5 text-muted-foreground">
                  <PlusIcon size={14} />
                  {t('notes.speaker.createNewPrefix')}{' '}
                </span>
                <bdi className="truncate">{isEmailLike(newcomer) ? mailboxOf(newcomer) : newcomer}</bdi>{' '}
                {isEmailLike(newcomer) && <Detail>{newcomer.toLowerCase()}</Detail>}
              </>,
            )}
          </div>
        )}
      </div>
      {count === 0 && <p className="px-2.5 py-3 text-center text-muted-foreground text-xs">{hint}</p>}
    </div>
  );
}

/** The popover around a picker. Escape in the name form leads back to the list, and no further. */
export const SpeakerPickerContent = ({ className, ...props }: ComponentProps<typeof PopoverContent>) => (
  <PopoverContent
    collisionPadding={8}
    className={classNames('kit-scroll max-h-(--radix-popper-available-height) w-80 p-0', className)}
    onEscapeKeyDown={(event) => {
      // Preventing the default keeps the popover open, while the form's own key handler goes back
      // to the list. Escape anywhere else closes the popover as usual. The props are spread after
      // this handler, so a caller who passes `onEscapeKeyDown` replaces it.
      if (event.target instanceof Element && event.target.closest('[data-name-form]')) event.preventDefault();
    }}
    {...props}
  />
);
