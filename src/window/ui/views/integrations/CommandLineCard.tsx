/*
 * Introduces the command line access in a card with two halves, which stand side by side in a wide
 * container and one above the other in a narrow one. The button leads to the "cli" part of the
 * settings, where the setup is done. The command is handed on as plain text: nothing here runs it
 * or reads the file it names, and the leading ~ is left for a shell to expand.
 */
import { useTranslation } from 'react-i18next';
import { PRODUCT_NAME } from '../../../../shared/brand.ts';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { AppLogoGlyph } from '../../kit/brand/AppLogoGlyph.tsx';
import { IconTile } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { TerminalIcon } from '../../kit/icons/index.ts';
import { CopyableCommand } from '../../kit/page/index.ts';

export function CommandLineCard() {
  const { t } = useTranslation();
  return (
    <div className="grid @2xl:grid-cols-2 grid-cols-1 gap-x-8 gap-y-4 p-4">
      <div>
        <div className="mb-3 flex gap-1.5">
          <span className="grid size-8 place-items-center rounded-lg bg-foreground text-background">
            <AppLogoGlyph title={PRODUCT_NAME} className="size-4" />
          </span>
          <IconTile icon={TerminalIcon} />
        </div>
        <h3 className="font-medium">{t('integrations.cli.title')}</h3>
        <p className="kit-note">{t('integrations.cli.description')}</p>
        <Button size="sm" variant="outline" className="mt-3" onClick={() => openSettings('cli')}>
          {t('integrations.cli.setUp')}
        </Button>
      </div>
      <div className="flex flex-col gap-2">
        <CopyableCommand label={t('integrations.cli.bridge.label')} command="cat ~/.orvane/cli-bridge.json" />
        <p className="kit-note">{t('integrations.cli.bridge.description')}</p>
      </div>
    </div>
  );
}
