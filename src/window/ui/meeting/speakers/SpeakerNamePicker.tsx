import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarAttendee } from '../../../../shared/bridge/calendarRecords.ts';
import { mailboxOf } from '../../../../shared/emailAddress.ts';
import type { SpeakerChoiceProfile } from '../../../../shared/meetings/view/index.ts';
import {
  type PersonEntry,
  personFromAttendee,
  personFromProfile,
  type SpeakerChoice,
} from '../../../../shared/speakers/knownPeople.ts';
import { findSpeakerChoices, isEmailLike, personFromEmail } from '../../../meetings/speakerChoices.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, Input, Label } from '../../kit/controls/index.ts';
import { PlusIcon } from '../../kit/icons/index.ts';
import { isEnter } from '../../kit/keys/isEnter.ts';
import { PopoverContent } from '../../kit/menus/index.ts';
import './speakers.css';

interface SpeakerNamePickerProps {
  speakerProfiles: readonly SpeakerChoiceProfile[];
  participants: readonly CalendarAttendee[];
  onChoose(choice: SpeakerChoice): void;
}

interface SpeakerNameFormProps {
  person: PersonEntry;
  onBack(): void;
  onSave(name: string): void;
}

export function SpeakerNameForm({ person, onBack, onSave }: SpeakerNameFormProps) {
  const { t } = useTranslation();
  const id = useId();
  const [typed, setTyped] = useState(person.name);
  const name = typed.trim();
  return (
    <form
      data-name-form
      className="grid gap-2 p-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (name) onSave(name);
      }}
      onKeyDown={(event) => event.key === 'Escape' && onBack()}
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

interface PersonRowProps {
  name: string | null;
  detail?: string | null;
  before?: ReactNode;
  onClick(): void;
}

const PersonRow = ({ name, detail, before, onClick }: PersonRowProps) => (
  <button type="button" className="person-row" onClick={onClick}>
    {before}
    <bdi className="truncate">{name}</bdi>{' '}
    {detail && <bdi className="flex-1 truncate text-end text-muted-foreground text-xs">{detail}</bdi>}
  </button>
);

const Section = ({ title, children }: { title: string; children: ReactNode[] }) =>
  children.length > 0 && (
    <fieldset className="min-w-0">
      <legend className="kit-eyebrow px-2.5 pt-2 pb-1">{title}</legend>
      {children}
    </fieldset>
  );

/** Finds a name among the invited and the saved voices, or takes a new one. */
export function SpeakerNamePicker({ speakerProfiles, participants, onChoose }: SpeakerNamePickerProps) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const [person, setPerson] = useState<PersonEntry | null>(null);
  const { attendees, known, newcomer, isNameTaken, named } = findSpeakerChoices(
    query,
    participants,
    speakerProfiles,
  );
  const hint = t('notes.speaker.nameOrEmailPlaceholder');

  function create(): void {
    if (!newcomer) return;
    setQuery('');
    if (isEmailLike(newcomer)) setPerson(personFromEmail(newcomer.toLowerCase()));
    else onChoose({ name: newcomer, email: null, profileId: null, isNamesake: isNameTaken });
  }

  if (person) {
    const save = (name: string) => {
      setPerson(null);
      onChoose({ name, email: person.email, profileId: person.profileId });
    };
    return <SpeakerNameForm person={person} onBack={() => setPerson(null)} onSave={save} />;
  }
  return (
    <div className="p-1.5">
      <Input
        autoFocus
        dir="auto"
        value={query}
        placeholder={hint}
        aria-label={hint}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={(event) => {
          if (!isEnter(event)) return;
          // The focus may be back on the button that opened this before the key is through
          event.preventDefault();
          if (named) onChoose(named);
          else create();
        }}
      />
      <Section title={t('notes.speaker.meetingAttendees')}>
        {attendees.map((attendee) => (
          <PersonRow
            key={attendee.email ?? attendee.displayName}
            name={attendee.displayName || attendee.email}
            detail={attendee.displayName && attendee.email}
            onClick={() => setPerson(personFromAttendee(attendee, speakerProfiles))}
          />
        ))}
      </Section>
      <Section title={t('notes.speaker.knownSpeakers')}>
        {known.map((profile) => (
          <PersonRow
            key={profile.id ?? profile.display_name}
            name={profile.display_name}
            detail={profile.email}
            onClick={() => setPerson(personFromProfile(profile))}
          />
        ))}
      </Section>
      {newcomer && (
        <div className="mt-1">
          <PersonRow
            before={
              <span className="flex flex-none items-center gap-1.5 text-muted-foreground">
                <PlusIcon size={14} />
                {t('notes.speaker.createNewPrefix')}{' '}
              </span>
            }
            name={isEmailLike(newcomer) ? mailboxOf(newcomer) : newcomer}
            detail={isEmailLike(newcomer) ? newcomer.toLowerCase() : null}
            onClick={create}
          />
        </div>
      )}
      {attendees.length + known.length === 0 && !newcomer && (
        <p className="px-2.5 py-3 text-center text-muted-foreground text-xs">{hint}</p>
      )}
    </div>
  );
}

/** The popover around a picker. Escape in the name form leads back to the list, and no further. */
export const SpeakerPickerContent = ({ className, ...props }: ComponentProps<typeof PopoverContent>) => (
  <PopoverContent
    collisionPadding={8}
    className={classNames('kit-scroll max-h-(--radix-popper-available-height) w-80 p-0', className)}
    onEscapeKeyDown={(event) => {
      if (event.target instanceof Element && event.target.closest('[data-name-form]')) event.preventDefault();
    }}
    {...props}
  />
);
