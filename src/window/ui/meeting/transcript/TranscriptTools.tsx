import { type KeyboardEvent, type Ref, useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptMode } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import type { NoteFind } from '../../../meetings/note/useNoteFind.ts';
import { Button, IconButton, SegmentedControl } from '../../kit/controls/index.ts';
import { ChevronDownIcon, ChevronUpIcon, CloseIcon, FindIcon, SparklesIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';

const MODES = [
  { value: 'clean', label: 'notes.transcript.clean', hint: 'notes.transcript.cleanHint' },
  { value: 'verbatim', label: 'notes.transcript.verbatim', hint: 'notes.transcript.verbatimHint' },
] as const;

interface TranscriptToolsProps {
  mode: TranscriptMode;
  onModeChange(mode: TranscriptMode): void;
  /** Null while it has no words. */
  find: NoteFind | null;
  addChapters: { busy: boolean; onClick(): void } | null;
}

export function TranscriptTools({ mode, onModeChange, find, addChapters }: TranscriptToolsProps) {
  const { t } = useTranslation();
  return (
    <div className="ms-auto flex items-center gap-1">
      {addChapters && (
        <Button variant="ghost" size="sm" disabled={addChapters.busy} onClick={addChapters.onClick}>
          {addChapters.busy ? <Spinner /> : <SparklesIcon size={13} />}
          {t(addChapters.busy ? 'notes.transcript.addingChapters' : 'notes.transcript.addChapters')}
        </Button>
      )}
      <SegmentedControl
        label={t('notes.transcript.modeAria')}
        value={mode}
        options={MODES.map(({ value, label, hint }) => ({ value, label: t(label), hint: t(hint) }))}
        onChange={onModeChange}
      />
      {find && (
        <IconButton
          label={t('notes.transcript.findAria')}
          variant={find.isOpen ? 'secondary' : 'ghost'}
          aria-pressed={find.isOpen}
          onClick={find.isOpen ? find.close : find.open}
        >
          <FindIcon size={15} />
        </IconButton>
      )}
    </div>
  );
}

interface NoteFindBarProps {
  find: NoteFind;
  /** What it searches. */
  label: string;
  /** How many matches the shown text has. */
  total: number;
  inputRef: Ref<HTMLInputElement>;
  onClose(): void;
}

export function NoteFindBar({ find, label, total, inputRef, onClose }: NoteFindBarProps) {
  const { t } = useTranslation();
  const countId = useId();
  const { query } = find;
  function followKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    if (event.key === 'Escape') onClose();
    else find.step(event.shiftKey ? -1 : 1, total);
  }
  const count = total
    ? t('notes.transcript.findCount', { current: Math.min(find.index, total - 1) + 1, count: total })
    : t('notes.transcript.findNone');
  return (
    <search className="note-strip mt-2 gap-0.5 bg-surface-1 py-0.5 pe-0.5 focus-within:border-border-hover">
      <FindIcon size={14} className="me-1.5 flex-none" />
      <input
        ref={inputRef}
        // biome-ignore lint/a11y/noAutofocus: the user has just asked for it
        autoFocus={find.takesFocus}
        dir="auto"
        value={query}
        placeholder={label}
        aria-label={label}
        aria-describedby={countId}
        className="h-8 min-w-0 flex-1 text-[13px] text-foreground outline-none placeholder:text-faint"
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => find.setQuery(target.value)}
        onKeyDown={followKey}
      />
      <span id={countId} aria-live="polite" className="mx-2 flex-none tabular-nums">
        {query.trim() && count}
      </span>
      <IconButton
        label={t('notes.transcript.findPrev')}
        disabled={!total}
        onClick={() => find.step(-1, total)}
      >
        <ChevronUpIcon size={15} />
      </IconButton>
      <IconButton
        label={t('notes.transcript.findNext')}
        disabled={!total}
        onClick={() => find.step(1, total)}
      >
        <ChevronDownIcon size={15} />
      </IconButton>
      <IconButton label={t('notes.transcript.findClose')} onClick={onClose}>
        <CloseIcon size={15} />
      </IconButton>
    </search>
  );
}
