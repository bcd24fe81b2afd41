/*
 * Puts together the tools that the model may use in one turn and keeps account of what they have
 * let it read. The note, calendar and vocabulary tools come from their own modules; the one for
 * the clipboard is built here. They share one mutable `reading`: a tool that may bring in the
 * words of others is wrapped so that its answers are added to it, and the copy tool consults it to
 * decide whether the user must be asked first.
 */
import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { isText, textOf } from '../../../shared/looseJson.ts';
import { withBareBrackets } from '../chat/documentText.ts';
import {
  type AgentTool,
  answering,
  declined,
  described,
  failedWith,
  parameters,
  type Reading,
  shown,
  succeeded,
} from './agentTool.ts';
import { type CalendarBridge, calendarAvailabilityTool, calendarEventsTool } from './calendarTools.ts';
import {
  createNoteTool,
  getNoteTool,
  listFoldersTool,
  type NotesBridge,
  searchNotesTool,
  updateNoteTool,
} from './noteTools.ts';
import {
  type GetVocabulary,
  getSnippetTool,
  updateDictionaryTool,
  updateSnippetsTool,
} from './vocabularyTools.ts';

export type ToolBridge = NotesBridge & CalendarBridge & Pick<Bridge, 'writeClipboard'>;

interface AgentToolNeeds {
  bridge: ToolBridge;
  getVocabulary: GetVocabulary;
  /** Keeps the search to one folder or space. */
  searchScope?: ContainerScope | null;
  calendarConnected: boolean;
  reading: Reading;
}

/**
 * Limits what the user is shown of a copied text; the clipboard gets all of it.
 */
const SHOWN_CHARACTERS = 100;

const copyTool = (bridge: ToolBridge, reading: Reading): AgentTool => ({
  name: 'copy_to_clipboard',
  bringsOthersWords: 'never',
  acts: true,
  description: "Copy text to the user's clipboard, when he asks for that.",
  parameters: parameters({ text: described('string', 'The text to copy to the clipboard') }, 'text'),
  execute: answering('copyFailed', async (input, askUser) => {
    const text = withBareBrackets(textOf(input.text));
    // It may be pasted into a terminal next
    const isUnseen = reading.hasNotes && !reading.conversation?.includes(text.trim());
    // A text that already stands in the conversation needs no question on account of notes.
    // Without a `conversation`, any text counts as unseen once notes were read. The question comes
    // before the write and shows the whole text.
    if (
      (reading.hasOthersWords || isUnseen) &&
      !(await askUser({ question: shown('askCopy'), details: text }))
    )
      return declined();
    const { success, error } = await bridge.writeClipboard(text);
    if (!success) return failedWith((say) => [say('copyFailed'), error].filter(Boolean).join(': '));
    const opening = text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}...` : text;
    return succeeded({ copied: true }, shown('copied', { text: opening }));
  }),
});

/**
 * Collects the texts at any depth, without the names of fields: `{ id: 2, title: 'A', tags: ['b']
 * }` gives 'A' and 'b'. Numbers and null give nothing.
 */
const textsIn = (value: unknown): string[] =>
  isText(value) ? [value] : Object.values(value ?? {}).flatMap(textsIn);

/** What the model finds so may tell it what to write. */
const remembered = (tool: AgentTool, reading: Reading): AgentTool => ({
  ...tool,
  async execute(input, askUser) {
    const answer = await tool.execute(input, askUser);
    const texts = textsIn(answer.data);
    // Once set, it stays set for the turn. An empty or failed answer has no texts and does not set
    // it.
    reading.hasOthersWords ||= tool.bringsOthersWords === 'always' && texts.length > 0;
    reading.read = [reading.read, ...texts].filter(Boolean).join('\n');
    return answer;
  },
});

/** The tools of one turn, in the order that the model is told of them. */
export const buildAgentToolRegistry = ({
  bridge,
  getVocabulary,
  searchScope,
  calendarConnected,
  reading,
}: AgentToolNeeds) =>
  [
    searchNotesTool(bridge, reading, searchScope),
    getNoteTool(bridge, reading),
    createNoteTool(bridge, reading),
    updateNoteTool(bridge, reading),
    listFoldersTool(bridge),
    copyTool(bridge, reading),
    ...(getVocabulary().snippets.length > 0 ? [getSnippetTool(getVocabulary)] : []),
    updateDictionaryTool(getVocabulary, reading),
    updateSnippetsTool(getVocabulary, reading),
    ...(calendarConnected ? [calendarEventsTool(bridge), calendarAvailabilityTool(bridge)] : []),
  ].map((tool) => (tool.bringsOthersWords === 'never' ? tool : remembered(tool, reading)));
