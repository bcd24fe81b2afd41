/*
 * Shows how many turns are selected, with a picker that assigns them to one person and a button
 * that clears the selection. It holds no state: the count comes in, and both actions go back to
 * the caller.
 */
import { useTranslation } from 'react-i18next';
import type { SpeakerChoice } from '../../../../shared/speakers/knownPeople.ts';
import { Button } from '../../kit/controls/index.ts';
import { UserIcon } from '../../kit/icons/index.ts';
import { ChooseNameButton } from './SpeakerName.tsx';

interface SelectedSpeakersBarProps {
  /** Of turns. */
  count: number;
  /**
   * Gets the choice straight from the picker. The bar doesn't clear the selection afterwards, so
   * that is left to the caller.
   */
  onAssign(choice: SpeakerChoice): void;
  onClear(): void;
}

export function SelectedSpeakersBar({ count, onAssign, onClear }: SelectedSpeakersBarProps) {
  const { t } = useTranslation();
  return (
    <div className="note-floating flex items-center gap-1.5 self-center py-1.5 ps-4 pe-1.5">
      <span role="status" className="me-2 font-medium text-[13px]">
        {t('notes.speaker.selected', { count })}
      </span>
      <ChooseNameButton
        variant="default"
        icon={<UserIcon size={13} />}
        label={t('notes.speaker.assignTo')}
        onChoose={onAssign}
      />
      <Button variant="ghost" size="sm" onClick={onClear}>
        {t('notes.speaker.deselectAll')}
      </Button>
    </div>
  );
}
