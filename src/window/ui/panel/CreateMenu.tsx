/*
 * Pairs a button that makes a new note at once with a menu that offers a note or an assistant
 * chat. The menu items and its close handler share a ref, which tells a close after a choice from
 * a plain dismissal.
 */
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { newNote, showView } from '../../panel/panelNavigation.ts';
import { Button } from '../kit/controls/index.ts';
import { ChatIcon, ChevronDownIcon, NotebookIcon, PlusIcon } from '../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../kit/menus/index.ts';
import { onFirstClick } from '../kit/onFirstClick.ts';

export function CreateMenu() {
  const { t } = useTranslation();
  /** What was created takes the focus; the menu's button must not take it back. */
  const hasCreated = useRef(false);
  // Wraps an action into a select handler that raises the flag first, so it is already set when
  // the menu closes.
  const create = (make: () => unknown) => () => {
    hasCreated.current = true;
    make();
  };
  return (
    <div className="flex gap-px">
      <Button size="sm" className="h-8 rounded-e-none" onClick={onFirstClick(newNote)}>
        <PlusIcon size={14} />
        <span className="@max-lg:sr-only">{t('notes.list.newNote')}</span>
      </Button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            size="sm"
            className="h-8 rounded-s-none px-1.5"
            aria-label={t('notes.createMenu.chooseType')}
          >
            <ChevronDownIcon size={14} />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent
          align="end"
          sideOffset={6}
          className="min-w-44"
          onCloseAutoFocus={(event) => {
            // After a choice the default return of focus to the trigger is cancelled; after Escape
            // it goes ahead.
            if (hasCreated.current) event.preventDefault();
            // Without this reset, a later dismissal would also lose its return of focus.
            hasCreated.current = false;
          }}
        >
          <DropdownMenuItem onSelect={create(newNote)}>
            <NotebookIcon size={15} />
            {t('notes.createMenu.note')}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem onSelect={create(() => showView('chat'))}>
            <ChatIcon size={15} />
            {t('notes.createMenu.assistantChat')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
