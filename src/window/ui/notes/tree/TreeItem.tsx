import { type ComponentProps, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fileManagerName } from '../../../notes/fileManagerName.ts';
import { isStop, type TreeRow } from '../../../notes/tree/treeRows.ts';
import { type NotesTreeModel, useIsShown } from '../../../notes/tree/useNotesTree.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { type ButtonProps, IconButton, NameInput } from '../../kit/controls/index.ts';
import { ChevronRightIcon, FolderOpenIcon, type Icon, MoreIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import './tree.css';

export interface RowProps<Row extends TreeRow = TreeRow> {
  row: Row;
  tree: NotesTreeModel;
}

interface TreeItemProps extends RowProps, ComponentProps<'div'> {
  /** Buttons at the end of the row, seen while the pointer or the focus is on it. */
  actions?: ReactNode;
}

/** A right click anywhere on a row does what its menu button does, which takes a press and no click. */
function openMenu(event: MouseEvent<HTMLElement>): void {
  const button = event.currentTarget.querySelector('[aria-haspopup=menu]');
  if (!button) return;
  event.preventDefault();
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }));
}

/** What all rows have in common: their place among the others, the focus and the keys. */
export function TreeItem({ row, tree, actions, className, children, ...props }: TreeItemProps) {
  const item = useRef<HTMLDivElement>(null);
  // Dozens of menus that nobody has come near would make each drawing of the tree slow
  const [wasNear, setWasNear] = useState(!isStop(row));
  const { wantedKey, focusRow } = tree;
  const { dragOverKey, dropSuccessKey } = tree.drag.dragState;
  useEffect(() => {
    if (wantedKey !== row.key) return;
    (isStop(row) ? item.current : item.current?.querySelector('button'))?.focus();
    focusRow(null);
  }, [wantedKey, row, focusRow]);

  return (
    <div
      ref={item}
      role="treeitem"
      aria-level={row.parent ? 2 : 1}
      // A screen reader would go to what is selected, away from the text that has the focus
      aria-current={useIsShown(row) ? 'page' : undefined}
      tabIndex={tree.tabKey === row.key ? 0 : -1}
      data-drop={dragOverKey === row.key ? 'over' : dropSuccessKey === row.key ? 'done' : undefined}
      className={classNames('notes-tree-row kit-focusable', className)}
      onPointerMove={() => setWasNear(true)}
      onFocus={() => {
        setWasNear(true);
        tree.setFocusedKey(row.key);
      }}
      onContextMenu={openMenu}
      onClick={() => tree.activate(row)}
      onKeyDown={(event) => isStop(row) && tree.pressKey(event, row)}
      onPaste={(event) => tree.paste(event, row)}
      {...props}
    >
      {children}
      {actions && wasNear && (
        // Clicks in their menus come through here as well, and are not meant for the row
        <span role="none" className="notes-tree-actions" onClick={(event) => event.stopPropagation()}>
          {actions}
        </span>
      )}
    </div>
  );
}

/** The icon gives way to an arrow while the pointer is on its row. */
export const Twisty = ({
  icon: Sign,
  size = 15,
  ...props
}: ComponentProps<'span'> & { icon: Icon; size?: number }) => (
  <span aria-hidden="true" className="notes-tree-twisty" {...props}>
    <Sign size={size} />
    <ChevronRightIcon size={13} />
  </span>
);

/** Stands in the place of a row while that gets its name. */
export const NameRow = ({ label, ...props }: ComponentProps<typeof NameInput> & { label: string }) => (
  <div role="treeitem" tabIndex={-1} aria-level={1} aria-label={label}>
    <NameInput aria-label={label} placeholder={label} className="h-7 rounded-lg px-2" {...props} />
  </div>
);

export const RowButton = (props: ButtonProps & { label: string }) => (
  <IconButton className="size-6 rounded-md" {...props} />
);

export function RowMenu({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <RowButton label={t('common.actions')}>
          <MoreIcon size={14} />
        </RowButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="min-w-48">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** Whether every note is a Markdown file too. */
export const useHasNoteFiles = (): boolean => useSettingsStore(({ noteFilesEnabled }) => noteFilesEnabled);

export function ShowFileItem({ onSelect }: { onSelect(): void }) {
  const { t } = useTranslation();
  return (
    <DropdownMenuItem onSelect={onSelect}>
      <FolderOpenIcon size={15} />
      {t('notes.context.showInFileManager', { manager: fileManagerName() })}
    </DropdownMenuItem>
  );
}

/** A row's name for a screen reader, which does not see the number at its end. */
export function useCountedName(name: string, count: number): string {
  const { t } = useTranslation();
  return count > 0 ? `${name}, ${t('notes.spaces.noteCount', { count })}` : name;
}
