import { useTranslation } from 'react-i18next';
import { useToast } from '../../ui/kit/toasts/index.ts';

/** Tells, by the key of its text, that something was not done. */
export function useRefusalToast(): (key: string) => void {
  const { t } = useTranslation();
  const { toast } = useToast();
  return (key) => void toast({ title: t(key), variant: 'destructive' });
}
