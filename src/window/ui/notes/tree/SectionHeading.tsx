import type { ComponentProps } from 'react';
import type { LabelsRow, SpaceRow } from '../../../notes/tree/treeRows.ts';
import { type Icon, PlusIcon } from '../../kit/icons/index.ts';
import { RowButton, type RowProps, TreeItem, Twisty } from './TreeItem.tsx';

interface SectionHeadingProps
  extends RowProps<SpaceRow | LabelsRow>,
    Omit<ComponentProps<'div'>, 'onToggle'> {
  title: string;
  icon: Icon;
  onToggle(): void;
  /** What its button adds to the section. */
  addition: string;
  onAdd(): void;
}

export function SectionHeading(props: SectionHeadingProps) {
  const { row, title, icon, onToggle, addition, onAdd, ...others } = props;
  return (
    <TreeItem
      row={row}
      aria-label={title}
      aria-expanded={row.isExpanded}
      className="notes-tree-heading"
      actions={
        <RowButton label={addition} onClick={onAdd}>
          <PlusIcon size={14} />
        </RowButton>
      }
      {...others}
    >
      <button type="button" aria-expanded={row.isExpanded} className="kit-focusable" onClick={onToggle}>
        <Twisty icon={icon} size={13} />
        <span className="kit-eyebrow truncate">{title}</span>
      </button>
    </TreeItem>
  );
}
