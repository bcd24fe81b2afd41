import type { TFunction } from 'i18next';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../kit/controls/index.ts';
import { SettingsSheetFooter, SheetActions } from '../shared/index.ts';

/** What the picker's main button would do. Without `apply` it cannot be pressed. */
export interface PickerAction {
  label: string;
  apply?: (() => void) | false;
  /** The sheet stays, to show how the action goes on. */
  staysOpen?: boolean;
}

export const doneAction = (t: TFunction): PickerAction => ({
  label: t('settingsView.picker.done'),
  apply: () => undefined,
});

export const pickModelAction = (t: TFunction): PickerAction => ({
  label: t('settingsView.picker.pickModel'),
});

/** The ways out of the picker. */
export interface PickerExits {
  onClose(): void;
  onOpenLibrary(): void;
}

/** The provider could answer nothing yet. */
export const keyFirstAction = (t: TFunction): PickerAction => ({
  label: t('settingsView.picker.keyFirst'),
});

interface PickerFooterProps {
  left?: ReactNode;
  primary?: PickerAction;
  onClose(): void;
}

/** Cancel undoes nothing: what a pane stores at once stays stored. */
export function PickerFooter({ left, primary, onClose }: PickerFooterProps) {
  const { t } = useTranslation();

  function confirm({ apply, staysOpen }: PickerAction): void {
    if (apply) apply();
    if (!staysOpen) onClose();
  }

  return (
    <SettingsSheetFooter>
      {left}
      <SheetActions>
        <Button variant="outline" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        {primary && (
          <Button className="min-w-0 shrink" disabled={!primary.apply} onClick={() => confirm(primary)}>
            <span className="truncate">{primary.label}</span>
          </Button>
        )}
      </SheetActions>
    </SettingsSheetFooter>
  );
}
