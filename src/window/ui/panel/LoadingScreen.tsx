import { useTranslation } from 'react-i18next';
import { PRODUCT_NAME } from '../../../shared/brand.ts';
import { AppLogoGlyph } from '../kit/brand/AppLogoGlyph.tsx';
import { SpinnerIcon } from '../kit/icons/index.ts';

/** Gone in a moment. A screen reader that had begun to read it would say nothing at the first key. */
export function LoadingScreen() {
  const { t } = useTranslation();
  return (
    <div
      aria-hidden="true"
      className="flex h-screen flex-col items-center justify-center gap-4 bg-background"
    >
      <AppLogoGlyph title={PRODUCT_NAME} className="h-10" />
      <SpinnerIcon size={18} className="text-faint motion-safe:animate-spin" />
      <p className="text-[13px] text-muted-foreground">{t('common.loading')}</p>
    </div>
  );
}
