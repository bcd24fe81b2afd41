import { useTranslation } from 'react-i18next';
import { Spinner } from '../kit/page/index.ts';

/** In the place of a page's content. */
export function Loading() {
  const { t } = useTranslation();
  return (
    <p role="status" className="flex items-center justify-center gap-2 py-12 kit-note">
      <Spinner />
      {t('controlPanel.loading')}
    </p>
  );
}
