/*
 * Lists the open actions of one label under the notes they come from, where each can be ticked off
 * or opened at its moment in the note. The tab asks the bridge for the groups and keeps the answer
 * in state. A row stores its own tick and reports back only once that has succeeded; the tab then
 * takes the action out of its state and tells the parent. A tick that could not be stored leaves
 * the groups as they were.
 */
import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelOpenAction, LabelOpenActionGroup } from '../../../../shared/bridge/labelRecords.ts';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import { bridge } from '../../../bridge/index.ts';
import { formatStoredTime } from '../../../labels/page/labelSummary.ts';
import { markActionDone } from '../../../labels/page/markActionDone.ts';
import { useLabelAnswer } from '../../../labels/useLabelAnswer.ts';
import { requestNoteMoment } from '../../../meetings/noteMoment.ts';
import { openNoteInTree } from '../../../notes/store/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button, Checkbox } from '../../kit/controls/index.ts';
import { AllDoneIcon, ArrowRightIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { useToast } from '../../kit/toasts/index.ts';

interface OpenActionsTabProps {
  labelId: number;
  /** How many of the label's meetings can have no actions yet. */
  withoutInsights: number;
  /**
   * Called after an action was stored as done and taken off the list, so not at the click, and not
   * when storing failed.
   */
  onTicked(): void;
}

/**
 * One array for the life of the module: a literal in the call below would be a new reference with
 * each render.
 */
const NONE: LabelOpenActionGroup[] = [];

/**
 * The note tree wants snake_case keys, so the group's fields are renamed here.
 */
const openNote = ({ noteId, spaceId, folderId }: LabelOpenActionGroup) =>
  openNoteInTree({ id: noteId, space_id: spaceId, folder_id: folderId });

/**
 * Returns new arrays and leaves the old state untouched, as React needs. With note 7 holding a and
 * b, and note 9 holding c, taking c from note 9 leaves only note 7, because a group without
 * actions goes too. Both ids must match, so an equal action id in another note stays.
 */
const withoutAction = (groups: LabelOpenActionGroup[], noteId: number, actionId: string) =>
  groups
    .map((group) =>
      group.noteId === noteId
        ? { ...group, actions: group.actions.filter(({ id }) => id !== actionId) }
        : group,
    )
    .filter(({ actions }) => actions.length > 0);

function ActionRow({
  group,
  action,
  onDone,
}: {
  group: LabelOpenActionGroup;
  action: LabelOpenAction;
  onDone(): void;
}) {
  const { t } = useTranslation();
  const { toast } = useToast();
  // Set before the answer is known, and taken back only on failure. After success the row leaves
  // the list, so nothing has to reset it.
  const [isTicked, setIsTicked] = useState(false);
  const { id, text, start, owner } = action;
  const time = formatTimecode(start);

  async function tick(): Promise<void> {
    setIsTicked(true);
    // The row stays struck through and disabled during the wait, which keeps a second tick from
    // being sent. Success ends here, and the lines below run only when the result is falsy.
    if (await markActionDone(group.noteId, id)) return onDone();
    setIsTicked(false);
    toast({ title: t('labels.actions.couldNotSave'), variant: 'destructive' });
  }

  function jump(): void {
    // The moment is requested first, so that the request already stands when the note begins to
    // open.
    requestNoteMoment({ noteId: group.noteId, actionId: id, start });
    openNote(group);
  }

  return (
    <li className="flex items-start gap-3 ps-3">
      <Checkbox
        aria-label={t('labels.actions.markDone', { text })}
        checked={isTicked}
        disabled={isTicked}
        className="mt-2"
        onChange={tick}
      />
      <div className="wrap-anywhere min-w-0 flex-1 py-1.5 leading-5">
        <bdi className={isTicked ? 'text-muted-foreground line-through' : undefined}>{text}</bdi>
        {owner && (
          <p className="text-muted-foreground text-xs">{t('labels.actions.owner', { name: owner })}</p>
        )}
      </div>
      <Button
        size="sm"
        variant="ghost"
        aria-label={t('labels.actions.openAtAria', { title: group.title || t('notes.list.untitled'), time })}
        className="tabular-nums"
        onClick={jump}
      >
        {time}
        <ArrowRightIcon size={12} className="rtl:rotate-180" />
      </Button>
    </li>
  );
}

export function OpenActionsTab({ labelId, withoutInsights: count, onTicked }: OpenActionsTabProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Keeps its identity until labelId changes, so the hook gets a new question for another label
  // and not for every render.
  const ask = useCallback(() => bridge.getLabelOpenActions(labelId), [labelId]);
  const [groups, setGroups] = useLabelAnswer(ask, NONE);

  function takeOff(noteId: number, actionId: string): void {
    // The updater works on the latest groups, so two ticks that finish close together both take
    // effect. Without an answer there is nothing to filter, and the empty value is passed on as it
    // is.
    setGroups((shown) => shown && withoutAction(shown, noteId, actionId));
    onTicked();
  }

  // True only for an answer that is empty. Before there is one, the optional chain gives
  // undefined, this test fails, and the map below renders nothing instead of a false "all done".
  if (groups?.length === 0) {
    const why = count > 0 ? t('labels.actions.emptyNoInsights', { count }) : t('labels.actions.emptyAllDone');
    return <EmptyStateCard icon={AllDoneIcon} title={t('labels.actions.emptyTitle')} description={why} />;
  }
  return groups?.map((group) => (
    <section key={group.noteId} className="border-border-subtle py-3 not-first:border-t">
      <h2 className="mb-1 flex items-baseline gap-2.5 px-3">
        <button
          type="button"
          className="kit-focusable truncate rounded-sm font-medium text-[13.5px] hover:underline"
          onClick={() => openNote(group)}
        >
          <bdi>{group.title || t('notes.list.untitled')}</bdi>
        </button>
        <span className="flex-none text-muted-foreground text-xs">
          {formatStoredTime(group.when, locale)}
        </span>
      </h2>
      <ul>
        {group.actions.map((action) => (
          <ActionRow
            key={action.id}
            group={group}
            action={action}
            onDone={() => takeOff(group.noteId, action.id)}
          />
        ))}
      </ul>
    </section>
  ));
}
