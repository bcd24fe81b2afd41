import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../bridge/index.ts';
import { useTextUndo } from '../../notes/useTextUndo.ts';
import type { ToolCall } from '../../reasoning/chat/chatRecords.ts';
import type { ToolName } from '../../reasoning/tools/agentTool.ts';
import { type ToolUndo, undoToolUse } from '../../reasoning/tools/toolUndo.ts';
import { getSettings } from '../../settings/index.ts';
import {
  BoltIcon,
  BookIcon,
  CalendarAvailabilityIcon,
  CalendarPageIcon,
  CheckIcon,
  ChevronDownIcon,
  ClipboardIcon,
  ErrorIcon,
  FileEditIcon,
  FilePlusIcon,
  FileTextIcon,
  FindIcon,
  GlobeIcon,
  type Icon,
} from '../kit/icons/index.ts';
import { ProposalCard } from './ProposalCard.tsx';
import './chat.css';

const TOOL_ICONS = new Map<string, Icon>(
  Object.entries({
    web_search: GlobeIcon,
    search_notes: FindIcon,
    list_folders: FindIcon,
    copy_to_clipboard: ClipboardIcon,
    get_calendar_events: CalendarPageIcon,
    get_calendar_availability: CalendarAvailabilityIcon,
    get_note: FileTextIcon,
    create_note: FilePlusIcon,
    update_note: FileEditIcon,
    get_snippet: BoltIcon,
    update_snippets: BoltIcon,
    update_dictionary: BookIcon,
  } satisfies Record<ToolName, Icon>),
);

function UndoButton({ undo }: { undo: ToolUndo }) {
  const { t } = useTranslation();
  const takeBack = useTextUndo();
  const [isBack, setIsBack] = useState(false);
  if (isBack) return null;
  const work = () => undoToolUse(undo, { bridge, getVocabulary: getSettings });
  return (
    <button
      type="button"
      className="chat-step-undo kit-focusable"
      onClick={async () => setIsBack(await takeBack(work))}
    >
      {t('notes.spaces.undo')}
    </button>
  );
}

export interface ToolCallStepProps {
  call: ToolCall;
  onDecide(callId: string, isAllowed: boolean): void;
}

/** One use of a tool. A result of several lines unfolds. */
export function ToolCallStep({ call, onDecide }: ToolCallStepProps) {
  const { t } = useTranslation();
  const { id, name, status, result, undo, proposal } = call;
  if (proposal) return <ProposalCard proposal={proposal} onDecide={(isAllowed) => onDecide(id, isAllowed)} />;
  const isCopy = name === 'copy_to_clipboard' && status === 'completed';
  const isRunning = status === 'executing';
  const Sign = status === 'error' ? ErrorIcon : isCopy ? CheckIcon : (TOOL_ICONS.get(name) ?? FindIcon);
  // What was stopped has no result
  const ownName = t(`agentMode.tools.${name}Name`, { defaultValue: name });
  const outcome = isCopy ? t('agentMode.tools.copiedToClipboard') : result || ownName;
  const line = (
    <>
      <Sign size={14} />
      <span dir="auto" className={isRunning ? 'kit-shimmer truncate' : 'truncate'} title={outcome}>
        {isRunning ? t(`agentMode.tools.${name}Status`, { defaultValue: name }) : outcome}
      </span>
      {undo && <UndoButton undo={undo} />}
    </>
  );
  const look = { className: 'chat-step', 'data-status': isCopy ? 'copied' : status };
  if (isRunning || !outcome.includes('\n')) return <div {...look}>{line}</div>;
  return (
    <details className="group/step">
      <summary {...look}>
        {line}
        <ChevronDownIcon size={13} className="transition-transform group-open/step:rotate-180" />
      </summary>
      <pre dir="ltr" className="whitespace-pre-wrap py-1.5 ps-5 text-[11px] text-muted-foreground leading-4">
        {outcome}
      </pre>
    </details>
  );
}
