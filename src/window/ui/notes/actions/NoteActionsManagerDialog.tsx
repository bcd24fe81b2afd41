import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ActionItem } from '../../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { hasDraft } from '../../../drafts.ts';
import { inBackground } from '../../../inBackground.ts';
import { actionTexts } from '../../../notes/actions/actionTexts.ts';
import { useNoteActions } from '../../../notes/actions/noteActionsStore.ts';
import { actionPlace, useActionForm } from '../../../notes/actions/useActionForm.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { Dialog, DialogContent, DialogTitle } from '../../kit/dialogs/index.ts';
import { PlusIcon, SparklesIcon, TrashIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { useUndoToast } from '../../kit/toasts/index.ts';
import { ActionFields, BuiltInTag, SaveActionButton } from './ActionFields.tsx';

/** Without an action it makes a new one. `onDone` gets the one to show next. */
function ActionEditor({ action, onDone }: { action?: ActionItem; onDone(actionId: number | null): void }) {
  const { t } = useTranslation();
  const form = useActionForm(action);
  const name = useRef<HTMLInputElement>(null);
  const isNew = !action;
  useEffect(() => {
    if (isNew) name.current?.focus();
  }, [isNew]);
  const cancel = () => {
    form.discard();
    onDone(action?.id ?? null);
  };
  const save = () => form.save().then((saved) => saved && onDone(saved.id));
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-2 p-5">
      <h3 className="mb-1 font-medium text-sm">
        {isNew ? t('notes.actions.addAction') : t('notes.actions.editAction')}
      </h3>
      <ActionFields form={form} nameRef={name} />
      <div className="mt-2 flex justify-end gap-2">
        {form.reset && (
          <Button variant="ghost" size="sm" className="me-auto" onClick={form.reset}>
            {t('common.reset')}
          </Button>
        )}
        {(isNew || form.isChanged) && (
          <Button variant="ghost" size="sm" onClick={cancel}>
            {t('notes.actions.cancel')}
          </Button>
        )}
        <SaveActionButton form={form} onSave={save}>
          {isNew ? t('notes.actions.save') : t('notes.actions.update')}
        </SaveActionButton>
      </div>
    </div>
  );
}

function ActionRow({
  action,
  isSelected,
  onSelect,
}: {
  action: ActionItem;
  isSelected: boolean;
  onSelect(): void;
}) {
  const { t } = useTranslation();
  const offerUndo = useUndoToast();
  const bringBack = async () => {
    const { name, description, prompt, icon, sort_order } = action;
    const made = await bridge.createAction(name, description, prompt, icon);
    if (made.action) await bridge.updateAction(made.action.id, { sort_order });
  };
  const remove = async () => {
    const { success } = await bridge.deleteAction(action.id);
    if (success) offerUndo(t('common.removed', { name: action.name }), bringBack);
  };
  return (
    <li className="flex items-center rounded-lg pe-1.5 hover:bg-(--kit-hover) has-aria-[current=true]:bg-surface-3">
      <button
        type="button"
        aria-current={isSelected}
        className="kit-focusable flex h-8.5 min-w-0 flex-1 items-center gap-2 rounded-lg px-2.5"
        onClick={onSelect}
      >
        <SparklesIcon size={14} className="flex-none text-muted-foreground" />
        <bdi className="truncate">{actionTexts(action, t).name}</bdi>
      </button>
      {action.is_builtin ? (
        <BuiltInTag />
      ) : (
        <IconButton
          label={t('notes.context.delete')}
          className="size-6 hover:text-destructive"
          onClick={() => inBackground(remove(), 'Failed to delete an action', 'notes')}
        >
          <TrashIcon size={13} />
        </IconButton>
      )}
    </li>
  );
}

function ActionsManager() {
  const { t } = useTranslation();
  const actions = useNoteActions();
  // Whoever left in the middle of a text finds it again
  const [choice, setChoice] = useState<number | 'new' | null>(hasDraft(actionPlace()) ? 'new' : null);
  const selected =
    choice === 'new'
      ? undefined
      : (actions.find(({ id }) => (choice === null ? hasDraft(actionPlace(id)) : id === choice)) ??
        actions[0]);
  const startNew = () => setChoice('new');
  return (
    <>
      <div className="flex w-2/5 max-w-66 flex-none flex-col border-border-subtle border-e bg-background">
        <div className="flex items-center justify-between p-3 ps-4.5">
          <DialogTitle className="p-0 text-lg">{t('notes.actions.manageTitle')}</DialogTitle>
          <IconButton label={t('notes.actions.addAction')} onClick={startNew}>
            <PlusIcon size={16} />
          </IconButton>
        </div>
        {actions.length === 0 && (
          <p className="px-4.5 text-muted-foreground">{t('notes.actions.noActions')}</p>
        )}
        <ul className="kit-scroll flex flex-col gap-px px-2 pb-2">
          {actions.map((action) => (
            <ActionRow
              key={action.id}
              action={action}
              isSelected={action === selected}
              onSelect={() => setChoice(action.id)}
            />
          ))}
        </ul>
      </div>
      {selected || choice === 'new' ? (
        <ActionEditor key={selected?.id} action={selected} onDone={setChoice} />
      ) : (
        <EmptyStateCard
          icon={SparklesIcon}
          title={t('notes.actions.emptyEditorTitle')}
          description={t('notes.actions.emptyEditorDescription')}
          className="flex-1 border-0"
        >
          <Button size="sm" onClick={startNew}>
            {t('notes.actions.addAction')}
          </Button>
        </EmptyStateCard>
      )}
    </>
  );
}

export const NoteActionsManagerDialog = (state: { open: boolean; onOpenChange(open: boolean): void }) => (
  <Dialog {...state}>
    <DialogContent
      isLong
      aria-describedby={undefined}
      className="flex h-125 max-w-3xl gap-0 overflow-hidden p-0"
    >
      <ActionsManager />
    </DialogContent>
  </Dialog>
);
