import { type ComponentProps, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarAttendee, Contact } from '../../../../shared/bridge/calendarRecords.ts';
import { emailDomain } from '../../../../shared/emailAddress.ts';
import { groupBy } from '../../../../shared/groupBy.ts';
import { hasOwner, peopleCount, type SpeakerRosterEntry } from '../../../../shared/meetings/view/index.ts';
import { bridge } from '../../../bridge/index.ts';
import { attendeeLabel, facesOf } from '../../../meetings/note/noteHeading.ts';
import type { Participants } from '../../../meetings/note/useParticipants.ts';
import { isEmailLike } from '../../../meetings/speakerChoices.ts';
import { Button, IconButton, Input } from '../../kit/controls/index.ts';
import { CloseIcon, UsersIcon } from '../../kit/icons/index.ts';
import { stepAround, useOptionKeys } from '../../kit/keys/useOptionKeys.ts';
import { OptionRow, Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';

const FACES = 2;
const CONTACTS_SHOWN = 5;

/** A search that fails leaves what the last one found. */
function useContacts(query: string): Contact[] {
  const [found, setFound] = useState<Contact[]>([]);
  useEffect(() => {
    let isWanted = true;
    bridge.searchContacts(query).then(
      ({ success, contacts }) => isWanted && success && setFound(contacts),
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [query]);
  return found;
}

function AttendeeRow({ attendee, onRemove }: { attendee: CalendarAttendee; onRemove(): void }) {
  const { t } = useTranslation();
  const name = attendeeLabel(attendee);
  return (
    <li className="group person-row py-0.5 pe-1">
      <PersonAvatar email={attendee.email} displayName={name} size={20} />
      <bdi className="truncate">{name}</bdi>
      {attendee.self && <span className="text-muted-foreground">{t('notes.participants.me')}</span>}
      <IconButton
        label={t('notes.participants.remove', { name })}
        className="ms-auto size-6 opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        onClick={onFirstClick(onRemove)}
      >
        <CloseIcon size={13} />
      </IconButton>
    </li>
  );
}

interface ParticipantsEditorProps {
  participants: Participants;
  /** Those who spoke are shown and counted while nobody is listed. */
  speakers: readonly SpeakerRosterEntry[];
}

/** Somebody who can't be taken away. */
function PresentRow({ name }: { name: string }) {
  return (
    <p className="person-row py-0.5">
      <PersonAvatar email={null} displayName={name} size={20} />
      <bdi className="truncate">{name}</bdi>
    </p>
  );
}

function AttendeeList({ participants, speakers }: ParticipantsEditorProps) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const typed = query.trim().toLowerCase();
  const [wanted, setWanted] = useState<number | null>(null);
  const isTyped = ({ email, display_name }: Contact) => [email, display_name?.toLowerCase()].includes(typed);
  // Until the next ones are found, there are those of fewer letters
  const contacts = useContacts(query.trim())
    .filter(({ email }) => !participants.has(email))
    .filter(({ email, display_name }) => `${email}\n${display_name}`.toLowerCase().includes(typed))
    .sort((one, other) => Number(isTyped(other)) - Number(isTyped(one)));
  const offered = query ? contacts.slice(0, CONTACTS_SHOWN) : [];
  // A whole address is nobody else's
  const isMeant = offered[0] && (isTyped(offered[0]) || !isEmailLike(typed));
  const active = wanted ?? (isMeant ? 0 : -1);
  const byDomain = groupBy(participants.list, ({ email }) => emailDomain(email ?? ''));
  const needsHint = query ? contacts.length === 0 && !query.includes('@') : byDomain.size === 0;
  function add(email: string, displayName: string | null): void {
    participants.add(email, displayName);
    type('');
  }
  function type(text: string): void {
    setQuery(text);
    setWanted(null);
  }
  const { listId, optionId, field } = useOptionKeys({
    count: offered.length,
    active,
    next: (key) => stepAround(key, active, offered.length),
    onMove: setWanted,
    onChoose(index) {
      const known = offered[index];
      if (known) add(known.email, known.display_name);
      else if (query.includes('@')) add(query, null);
    },
  });
  return (
    <>
      <Input
        {...field}
        dir="auto"
        value={query}
        placeholder={t('notes.participants.addPlaceholder')}
        aria-label={t('notes.participants.addAttendees')}
        onChange={({ target }) => type(target.value)}
      />
      <div className="kit-scroll mt-1 max-h-80 empty:hidden">
        <div
          id={listId}
          role="listbox"
          tabIndex={-1}
          aria-label={t('notes.participants.addAttendees')}
          className="empty:hidden"
        >
          {offered.map(({ email, display_name: name }, index) => (
            <OptionRow
              key={email}
              id={optionId(index)}
              isActive={index === active}
              onPointerMove={() => setWanted(index)}
              onClick={() => add(email, name)}
            >
              <PersonAvatar email={email} displayName={name} size={20} />
              <bdi className="truncate">{name || email}</bdi>
            </OptionRow>
          ))}
        </div>
        {needsHint && (
          <p className="px-2.5 py-2 text-muted-foreground text-xs">{t('notes.participants.typeEmail')}</p>
        )}
        {participants.list.length === 0 &&
          speakers.map(({ key, label }) => <PresentRow key={key} name={label} />)}
        {participants.list.length > 0 && !hasOwner(participants.list) && (
          <PresentRow name={t('notes.speaker.you')} />
        )}
        {[...byDomain].map(([domain, attendees]) => (
          <div key={domain}>
            <p className="truncate px-2.5 pt-2 pb-0.5 text-muted-foreground text-xs">
              <bdi dir="ltr">{domain || t('notes.participants.otherDomain')}</bdi>
            </p>
            <ul>
              {attendees.map((attendee) => (
                <AttendeeRow
                  key={attendee.email ?? attendee.displayName}
                  attendee={attendee}
                  onRemove={() => participants.remove(attendee)}
                />
              ))}
            </ul>
          </div>
        ))}
      </div>
    </>
  );
}

/** The first faces, and how many people there were. It opens whatever trigger it is drawn in. */
function NotePeopleButton({
  participants,
  speakers,
  ...trigger
}: ParticipantsEditorProps & ComponentProps<typeof Button>) {
  const { t } = useTranslation();
  const count = peopleCount(
    participants.list,
    speakers.map(({ key }) => key),
  );
  const faces = facesOf(participants.list, speakers).slice(0, FACES);
  const label = count > 0 ? t('notes.editor.peopleCount', { count }) : t('notes.participants.addAttendees');
  return (
    <Button variant="ghost" size="sm" className="note-fact" {...trigger}>
      {faces.length === 0 && <UsersIcon size={13} />}
      <span className="note-faces">
        {faces.map(({ key, email, label: name }) => (
          <PersonAvatar key={key} email={email} displayName={name} size={20} />
        ))}
        {count > FACES && (
          <span aria-hidden="true" className="note-more-faces">
            <bdi>+{count - FACES}</bdi>
          </span>
        )}
      </span>
      {label}
    </Button>
  );
}

/** Shows who was there, and lets the user change that. */
export function ParticipantsEditor(people: ParticipantsEditorProps) {
  const { t } = useTranslation();
  return (
    <Popover>
      <PopoverTrigger asChild>
        <NotePeopleButton {...people} />
      </PopoverTrigger>
      <PopoverContent aria-label={t('notes.editor.participants')} className="w-72 p-1.5">
        <AttendeeList {...people} />
      </PopoverContent>
    </Popover>
  );
}
