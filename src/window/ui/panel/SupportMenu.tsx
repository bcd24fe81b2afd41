import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { DOCUMENTATION_URL, ISSUES_URL } from '../../publicPages.ts';
import { BookIcon, BugIcon } from '../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../kit/menus/index.ts';

async function openSupportLink(address: string): Promise<void> {
  try {
    const { success, error } = await bridge.openExternal(address);
    if (!success) await logger.error('Failed to open URL', { error }, 'support');
  } catch (error) {
    await logger.error('Error opening URL', { error: messageOf(error) }, 'support');
  }
}

/** Its child is the button that opens it. */
export function SupportMenu({ children }: { children: ReactElement }) {
  const { t } = useTranslation();
  const [documentation, issues] = [DOCUMENTATION_URL, ISSUES_URL];
  if (!documentation || !issues) return null;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-52">
        <DropdownMenuItem onSelect={() => openSupportLink(documentation)}>
          <BookIcon size={15} />
          {t('support.documentation')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => openSupportLink(issues)}>
          <BugIcon size={15} />
          {t('support.submitBug')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
