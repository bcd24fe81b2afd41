import { useTranslation } from 'react-i18next';
import type { NoteLabelLink } from '../../../../shared/bridge/labelRecords.ts';
import { chipKind, sortNoteLinks } from '../../../labels/labelChips.ts';
import { evidenceText, formatReasonList } from '../../../labels/labelReasons.ts';
import { useNoteLabelLinks } from '../../../labels/labelStore.ts';
import { type NoteLabelCommands, useNoteLabelCommands } from '../../../labels/useNoteLabelCommands.ts';
import { openLabel } from '../../../panel/panelNavigation.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { CloseIcon, TagIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { LabelChip } from '../../labels/LabelChip.tsx';
import { LabelPickerPopover } from '../../labels/LabelPicker.tsx';

interface LinkProps {
  link: NoteLabelLink;
  commands: NoteLabelCommands;
}

/**
 * Its card follows it in the page, so the Tab key leads from the chip to the card's buttons. Once answered it makes way
 * for the next one, which a double click must not answer too.
 */
function LabelSuggestionChip({ link, commands }: LinkProps) {
  const { t } = useTranslation();
  const { name } = link;
  const signals = link.reason?.signals ?? [];
  return (
    <div className="group relative flex">
      <LabelChip
        name={name}
        color={link.color}
        kind="suggested"
        onKeyDown={({ key }) => (key === 'Backspace' || key === 'Delete') && void commands.reject(link)}
      />
      <div className="absolute start-0 top-full z-30 hidden pt-1.5 group-focus-within:block group-hover:block">
        <fieldset
          aria-label={t('labels.suggestion.cardLabel', { name })}
          className="kit-surface w-64 min-w-0 p-3"
        >
          <p>{formatReasonList(signals, t) || t('labels.suggestion.noReason', { name })}</p>
          <p className="mt-0.5 text-muted-foreground text-xs">
            {signals[0] && evidenceText(signals[0], name, t)}
          </p>
          <div className="mt-2.5 flex gap-1.5">
            <Button
              size="sm"
              className="min-w-0 shrink"
              onClick={onFirstClick(() => commands.apply(link.label_id))}
            >
              <span className="truncate">{t('labels.suggestion.confirm', { name })}</span>
            </Button>
            <Button size="sm" variant="ghost" onClick={onFirstClick(() => commands.reject(link))}>
              {t('labels.suggestion.dismiss')}
            </Button>
          </div>
        </fieldset>
      </div>
    </div>
  );
}

function NoteLabelChip({ link, commands }: LinkProps) {
  const { t } = useTranslation();
  const { name, label_id: labelId } = link;
  const kind = chipKind(link);
  const reasons = (kind === 'auto' && formatReasonList(link.reason?.signals ?? [], t)) || undefined;
  return (
    <div className="flex items-center">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <LabelChip name={name} color={link.color} kind={kind} title={reasons} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="max-w-72">
          {reasons && (
            <p className="px-2.5 py-1.5 text-muted-foreground text-xs">
              {t('labels.chip.autoBecause', { reasons })}
            </p>
          )}
          {kind === 'auto' && (
            <DropdownMenuItem onSelect={() => commands.apply(labelId)}>
              {t('labels.chip.keep')}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onSelect={() => openLabel(labelId)}>
            {t('labels.chip.open', { name })}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem className="kit-row-destructive" onSelect={() => commands.reject(link)}>
            {t('labels.chip.remove')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {kind === 'auto' && (
        <IconButton
          label={t('labels.chip.removeAria', { name })}
          className="size-6"
          onClick={onFirstClick(() => commands.reject(link))}
        >
          <CloseIcon size={12} />
        </IconButton>
      )}
    </div>
  );
}

export function NoteHeaderLabels({ noteId }: { noteId: number }) {
  const { t } = useTranslation();
  const links = sortNoteLinks(useNoteLabelLinks(noteId));
  const commands = useNoteLabelCommands(noteId);
  return (
    <fieldset
      aria-label={t('labels.header.group')}
      className="flex min-w-0 flex-wrap items-center gap-1 has-[.label-chip]:ps-1.5"
    >
      {links.map((link) => {
        const Chip = link.state === 'suggested' ? LabelSuggestionChip : NoteLabelChip;
        return <Chip key={link.label_id} link={link} commands={commands} />;
      })}
      <LabelPickerPopover
        attachedIds={links.filter(({ state }) => state === 'applied').map(({ label_id }) => label_id)}
        onPick={({ id, name }, wasAttached) =>
          wasAttached ? commands.reject({ label_id: id, name, state: 'applied' }) : commands.apply(id)
        }
      >
        <Button variant="ghost" size="sm" className="note-fact" aria-label={t('labels.header.addAria')}>
          <TagIcon size={13} />
          {t('labels.header.add')}
        </Button>
      </LabelPickerPopover>
    </fieldset>
  );
}
