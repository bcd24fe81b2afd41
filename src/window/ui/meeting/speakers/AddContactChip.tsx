/*
 * Offers a button that opens a small form for the email address of one person. What is typed is
 * brought to one form on each render, and that value drives the validity check, the search for
 * another holder and the save. If somebody else holds the address, the form warns and turns its
 * button destructive, but still lets the user go on.
 */
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SpeakerChoiceProfile } from '../../../../shared/meetings/view/index.ts';
import { isEmailLike } from '../../../meetings/speakerChoices.ts';
import { Button, Input } from '../../kit/controls/index.ts';
import { MailIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';

interface AddContactChipProps {
  /**
   * The id is required here, since it is what `onAttachEmail` is called with.
   */
  person: SpeakerChoiceProfile & { id: number };
  /** An address that one of them has makes the two one person. */
  speakerProfiles: readonly SpeakerChoiceProfile[];
  onAttachEmail(profileId: number, email: string): unknown;
}

/** Gives a saved voice its address, or another one. */
export function AddContactChip({ person, speakerProfiles, onAttachEmail }: AddContactChipProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  const email = typed.trim().toLowerCase();
  // Profiles without an id are passed over, and so is the person, whose own address must not raise
  // the warning. A missing address gives undefined, which never equals the typed string.
  const holder = speakerProfiles.find(
    (other) => other.id !== undefined && other.id !== person.id && other.email?.toLowerCase() === email,
  );
  const label = t(person.email ? 'notes.speaker.changeContact' : 'notes.speaker.addContact');
  function save(event: FormEvent): void {
    event.preventDefault();
    // The same test disables the submit button, and here it keeps an incomplete address from being
    // passed on by whatever submits the form.
    if (!isEmailLike(email)) return;
    // The result isn't awaited, so the popover closes at once, whatever comes of the call.
    onAttachEmail(person.id, email);
    setOpen(false);
  }
  return (
    <Popover
      open={isOpen}
      onOpenChange={(opens) => {
        // Runs when the trigger or the popover itself asks for a change, and fills the field with
        // the stored address. Saving and cancelling set the state directly and skip this, so their
        // text stays in the field until the next opening replaces it.
        setOpen(opens);
        setTyped(person.email ?? '');
      }}
    >
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm">
          <MailIcon size={13} />
          {label}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={label} className="w-64">
        <form className="grid gap-2" onSubmit={save}>
          <bdi className="truncate font-medium">{person.display_name}</bdi>
          <Input
            dir="ltr"
            value={typed}
            aria-label={label}
            placeholder={t('notes.speaker.emailPlaceholder')}
            onChange={({ target }) => setTyped(target.value)}
          />
          {holder && (
            <p role="alert" className="text-warning text-xs">
              {t('notes.speaker.merge.warning', { name: person.display_name, other: holder.display_name })}
            </p>
          )}
          <div className="flex justify-end gap-1.5">
            <Button type="button" variant="ghost" size="sm" onClick={() => setOpen(false)}>
              {t('notes.speaker.cancel')}
            </Button>
            <Button size="sm" variant={holder ? 'destructive' : 'default'} disabled={!isEmailLike(email)}>
              {t(holder ? 'notes.speaker.merge.confirm' : 'notes.speaker.save')}
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  );
}
