import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { jobLabel } from '../../../settings/jobs/jobs.ts';
import { Button } from '../../kit/controls/index.ts';
import { useToast } from '../../kit/toasts/index.ts';
import { ModelPickerDialog } from '../../settings/pickers/ModelPickerDialog.tsx';
import { type SettingsNavigation, SettingsNavigationContext } from '../../settings/settingsNavigation.ts';

/** The settings' own picker, for notes alone. It opens where they run now: on this computer for who has chosen that. */
export function NotesModelChoice() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const [isOpen, setOpen] = useState(false);
  const request = useMemo(
    () => (isOpen ? { job: 'noteFormatting' as const, eyebrow: jobLabel('summary', t) } : null),
    [isOpen, t],
  );
  const navigation: SettingsNavigation = {
    navigate: ({ page }) => openSettings(page),
    openPicker: () => setOpen(true),
    confirm: () => undefined,
    alert: ({ title, description }) => toast({ title, description, variant: 'destructive' }),
  };
  return (
    <SettingsNavigationContext value={navigation}>
      <Button variant="outline" size="sm" className="self-start" onClick={() => setOpen(true)}>
        {t('settingsView.picker.title')}
      </Button>
      <ModelPickerDialog
        request={request}
        onClose={() => setOpen(false)}
        onOpenLibrary={() => {
          setOpen(false);
          openSettings('models');
        }}
      />
    </SettingsNavigationContext>
  );
}
