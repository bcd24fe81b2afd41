import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { textOf } from '../../../shared/looseJson.ts';
import {
  type AgentTool,
  answering,
  described,
  failedWith,
  parameters,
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
}

const SHOWN_CHARACTERS = 100;

const copyTool = (bridge: ToolBridge): AgentTool => ({
  name: 'copy_to_clipboard',
  description: "Copy text to the user's system clipboard.",
  instruction: 'Use copy_to_clipboard when the user asks for something to be copied.',
  parameters: parameters({ text: described('string', 'The text to copy to the clipboard') }, 'text'),
  execute: answering('copyFailed', async (input) => {
    const text = textOf(input.text);
    const { success, error } = await bridge.writeClipboard(text);
    if (!success) return failedWith((say) => [say('copyFailed'), error].filter(Boolean).join(': '));
    const opening = text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}...` : text;
    return succeeded(null, shown('copied', { text: opening }));
  }),
});

/** The tools of one turn, in the order that the model is told of them. */
export const buildAgentToolRegistry = ({
  bridge,
  getVocabulary,
  searchScope,
  calendarConnected,
}: AgentToolNeeds) => [
  searchNotesTool(bridge, searchScope),
  getNoteTool(bridge),
  createNoteTool(bridge),
  updateNoteTool(bridge),
  listFoldersTool(bridge),
  copyTool(bridge),
  ...(getVocabulary().snippets.length > 0 ? [getSnippetTool(getVocabulary)] : []),
  updateDictionaryTool(getVocabulary),
  updateSnippetsTool(getVocabulary),
  ...(calendarConnected ? [calendarEventsTool(bridge), calendarAvailabilityTool(bridge)] : []),
];
