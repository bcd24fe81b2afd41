import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEmailLike } from '../../../meetings/speakerChoices.ts';
import { Button, Input } from '../../kit/controls/index.ts';
import { MailIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';

interface AddContactChipProps {
  profile: { id: number; display_name: string };
  onAttachEmail(profileId: number, email: string): unknown;
}

/** Gives a saved voice its address. */
export function AddContactChip({ profile, onAttachEmail }: AddContactChipProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [email, setEmail] = useState('');
  function save(event: FormEvent): void {
    event.preventDefault();
    if (!isEmailLike(email)) return;
    onAttachEmail(profile.id, email.trim().toLowerCase());
    setOpen(false);
  }
  return (
    <Popover
      open={isOpen}
      onOpenChange={(opens) => {
        setOpen(opens);
        if (!opens) setEmail('');
      }}
    >
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm">
          <MailIcon size={13} />
          {t('notes.speaker.addContact')}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t('notes.speaker.addContact')} className="w-64">
        <form className="grid gap-2" onSubmit={save}>
          <bdi className="truncate font-medium">{profile.display_name}</bdi>
          <Input
            dir="ltr"
            value={email}
            aria-label={t('notes.speaker.addContact')}
            placeholder={t('notes.speaker.emailPlaceholder')}
            onChange={({ target }) => setEmail(target.value)}
          />
          <div className="flex justify-end gap-1.5">
            <Button type="button" variant="ghost" size="sm" onClick={() => setOpen(false)}>
              {t('notes.speaker.cancel')}
            </Button>
            <Button size="sm" disabled={!isEmailLike(email)}>
              {t('notes.speaker.save')}
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  );
}
