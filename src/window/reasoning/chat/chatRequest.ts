// Everything that a model is sent for one turn of a chat.
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import type { FoundNote, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { localMoment } from '../../../shared/notes/localMoment.ts';
import { buildAgentRequestText, isOthersText } from '../../../shared/reasoning/agentSelectionContext.ts';
import { isCloudChatProvider, supportsWebSearch } from '../../../shared/reasoning/chatRouting.ts';
import type { CloudAccount } from '../../../shared/reasoning/orvaneCloud.ts';
import { hasCalendar } from '../../calendar/hasCalendar.ts';
import { getAgentName, type ResolvedLLMConfig, type SettingsState } from '../../settings/index.ts';
import { appendScreenContextSuffix, resolvePrompt } from '../prompts.ts';
import { endpointOf } from '../scopes/scopeInference.ts';
import type { AgentTool, Reading } from '../tools/agentTool.ts';
import { buildAgentToolRegistry, type ToolBridge } from '../tools/agentTools.ts';
import { nameOf, noteReading, passageOf, type ReadNote, wholeTextOf } from '../tools/noteTools.ts';
import {
  type ChatImageAttachment,
  type ChatRequest,
  type ChatTurn,
  deedsOf,
  isExcuse,
  type Message,
  ownWordsOf,
} from './chatRecords.ts';
import { DATA_INSTRUCTION, mentionNotes, quoteNote, turnsWithNotes } from './noteData.ts';
import { collectNoteLinks } from './noteLinks.ts';

const REMEMBERED_MESSAGES = 20;
const RELATED_NOTES = 5;
const LONGEST_SEARCH_MS = 3000;
/** Some two minutes of talk. */
const LAST_CHARACTERS = 2000;
/** Smaller models call tools wrongly, or when they should simply answer. */
const TOOLS_FROM_BILLIONS = 4;

const WEB_SEARCH_INSTRUCTION =
  'Use web_search for current events, facts that you are unsure of, and whatever needs up-to-date information.';

/** Sent with the next question, an order that the user has stopped would be followed after all. */
const UNANSWERED = 'I was stopped before I answered that.';
const GO_ON = 'Your answer ended there, before its end. Finish it, and do nothing a second time.';

const DOCUMENT_INSTRUCTION =
  'Your answer is typed where the user is writing, as plain text: without Markdown, unless the user asks for it, without a word about what you have looked up, and without placeholders: leave out what you cannot know. What he says before his request stands there already, right before your answer: go on from there, and never repeat it.';

export interface ChatQuestion {
  text: string;
  /** The answer is typed into another program. */
  isForDocument?: boolean | undefined;
  /** With the question as its last message, or with what the model has done before its answer broke off. */
  history: readonly Message[];
  /** What the view says about the note or folder that it shows. */
  noteContext?: string;
  /** Those that it speaks of. */
  shownNotes?: readonly ReadNote[];
  searchScope?: ContainerScope | null;
  attachment?: ChatImageAttachment | null;
  /** The model takes none. */
  withoutTools?: boolean;
}

const calendarContext = (): string =>
  `Current local date and time: ${localMoment(new Date().toISOString())}. IANA time zone: ${Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'}.`;

function agentSystemPrompt(
  settings: SettingsState,
  tools: AgentTool[],
  { user }: CloudAccount,
  { webSearch, isForDocument }: { webSearch: boolean } & Pick<ChatQuestion, 'isForDocument'>,
): string {
  const prompt = [
    resolvePrompt(isForDocument ? 'dictationAgent' : 'chatAgent', settings, getAgentName()),
    isForDocument && DOCUMENT_INSTRUCTION,
    webSearch && WEB_SEARCH_INSTRUCTION,
    DATA_INSTRUCTION,
    user?.name && `The user's name is ${user.name}.`,
    tools.some(({ name }) => name === 'get_calendar_availability') && calendarContext(),
  ];
  return prompt.filter(Boolean).join('\n\n');
}

/** The question goes on without them when the search fails. */
const relatedNotes = ({ text, searchScope: scope }: ChatQuestion, bridge: ToolBridge): Promise<FoundNote[]> =>
  bridge
    .semanticSearchNotes(text, RELATED_NOTES, scope?.spaceId ?? null, scope?.folderId ?? null)
    .catch(() => []);

function textOfTurn(message: Message): string {
  const { content, isAwaited, unfinished, selectedContext } = message;
  const said = isExcuse(message) ? '' : buildAgentRequestText(content, selectedContext);
  // Whatever a model does not know to be done, it does again
  const isUntold = !said || isAwaited || unfinished;
  return [said, ...(isUntold ? deedsOf(message) : [])].filter(Boolean).join('\n\n');
}

/** Strict models refuse a chat that the assistant begins, a message without text, and two of one speaker in a row. */
function turnsOf({ history, attachment }: ChatQuestion): ChatTurn[] {
  const turns: Array<{ role: Message['role']; content: string }> = [];
  for (const message of history.slice(-REMEMBERED_MESSAGES)) {
    const { role } = message;
    const text = textOfTurn(message);
    const before = turns.at(-1);
    if (!text.trim() || (!before && role === 'assistant')) continue;
    if (before?.role === 'assistant' && role === before.role) {
      before.content += `\n\n${text}`;
      continue;
    }
    if (before?.role === role) turns.push({ role: 'assistant', content: UNANSWERED });
    turns.push({ role, content: text });
  }
  if (turns.at(-1)?.role === 'assistant') turns.push({ role: 'user', content: GO_ON });
  return turns.map((turn): ChatTurn => {
    if (!attachment || turn !== turns.at(-1)) return turn;
    return {
      role: 'user',
      content: [
        { type: 'text', text: turn.content },
        { type: 'image', ...attachment },
      ],
    };
  });
}

/** A folder is searched in, and may hold a single note. */
const shownNoteOf = ({ searchScope, shownNotes = [] }: ChatQuestion) =>
  searchScope ? undefined : shownNotes[0]?.id;

/** Those that somebody else has written, or may have told the model to write. */
const othersWordsOf = ({ content, hasOthersWords, selectedContext, pasted }: Message): string[] => [
  ...(pasted ? [pasted] : []),
  ...(selectedContext && isOthersText(selectedContext) ? [selectedContext.text] : []),
  ...(hasOthersWords ? [content] : []),
];

/** Whose words the conversation holds. A question that is sent once more keeps what its tools have found. */
function readInto(reading: Reading, question: ChatQuestion, notes: string): void {
  const { history, attachment } = question;
  const others = history.flatMap(othersWordsOf);
  // A picture may show a page or a mail
  reading.hasOthersWords ||= Boolean(attachment) || others.length > 0;
  reading.hasSeenMore ||= Boolean(attachment);
  reading.read = [reading.read, notes, ...others].filter(Boolean).join('\n');
  const said = history.filter(({ role }) => role === 'user').map(ownWordsOf);
  reading.question = said.at(-1) ?? '';
  reading.said = said.join('\n');
  reading.conversation = history.map(({ content }) => content).join('\n');
}

/** The meeting that is being recorded, unless the question is about one note. Older ones may be named like it, and found first. */
async function runningMeeting(question: ChatQuestion, bridge: ToolBridge): Promise<NoteItem | null> {
  const { searchScope: scope } = question;
  const id = shownNoteOf(question) === undefined && (await bridge.getRecordedNoteId());
  const note = id ? await bridge.getNote(id) : null;
  const isInScope = scope?.folderId
    ? note?.folder_id === scope.folderId
    : !scope || note?.space_id === scope.spaceId;
  return isInScope ? note : null;
}

/** A provider gets its words only when a question has its model read them. */
function describeRunning(note: NoteItem, isReadByTool: boolean): string {
  const [latest, text] = isReadByTool
    ? ['get_note has what was said in it, and the latest is in the last transcript_part.', '']
    : ['This is the latest of it:', wholeTextOf(note).slice(-LAST_CHARACTERS)];
  return `The user is in this meeting right now. ${latest}\n${quoteNote({ ...note, title: nameOf(note) }, text)}`;
}

/** Those that the view shows, that the next order may call "it", and that may help. */
function notesFor(question: ChatQuestion, related: readonly FoundNote[], hasTools: boolean): string {
  const shown = shownNoteOf(question);
  const { toolCalls = [] } = question.history.findLast((message) => message.toolCalls) ?? {};
  const notes = [
    shown && 'The user is viewing this note:',
    question.noteContext,
    hasTools && mentionNotes(collectNoteLinks(toolCalls, '')),
    ...related
      .filter(({ id }) => id !== shown)
      .map((note) => quoteNote({ ...note, title: nameOf(note) }, passageOf(note))),
  ];
  return notes.filter(Boolean).join('\n\n');
}

const forSmallModel = (tool: AgentTool): AgentTool[] =>
  tool.plainly ? [{ ...tool, description: tool.plainly }] : [];

const billionsOf = (model: string) => Number(/[-:]([\d.]+)b/i.exec(model)?.[1] ?? 0);

export interface ChatRequestNeeds {
  bridge: ToolBridge;
  getSettings(): SettingsState;
  getAccountState(): Promise<CloudAccount>;
  reading: Reading;
}

export async function buildChatRequest(
  question: ChatQuestion,
  scope: ResolvedLLMConfig,
  { bridge, getSettings, getAccountState, reading }: ChatRequestNeeds,
): Promise<ChatRequest> {
  const settings = getSettings();
  const { mode, model, disableThinking } = scope;
  const provider = mode === 'local' ? 'local' : scope.provider;
  const mayTakeTools = isCloudChatProvider(provider) || billionsOf(model) >= TOOLS_FROM_BILLIONS;
  const hasTools = mayTakeTools && !question.withoutTools;
  const registry = hasTools
    ? buildAgentToolRegistry({
        bridge,
        getVocabulary: getSettings,
        searchScope: question.searchScope,
        calendarConnected: hasCalendar(settings),
        reading,
      })
    : [];
  const tools = provider === 'local' ? registry.flatMap(forSmallModel) : registry;
  const webSearch = hasTools && mode === 'providers' && supportsWebSearch(provider, model);
  const search = relatedNotes(question, bridge);
  // The first one loads its model, and whoever has tools can search himself
  const related = await (tools.length > 0 ? answerWithin(search, LONGEST_SEARCH_MS, []) : search);
  const running = await runningMeeting(question, bridge).catch(() => null);
  const isReadByTool = tools.length > 0 && provider !== 'local';
  const notes = [
    notesFor(question, related, tools.length > 0),
    running && describeRunning(running, isReadByTool),
  ]
    .filter(Boolean)
    .join('\n\n');
  readInto(reading, question, notes);
  await noteReading(reading, bridge, [
    ...(question.shownNotes ?? []),
    ...related,
    ...(running ? [running] : []),
  ]);
  const prompt = agentSystemPrompt(settings, tools, await getAccountState(), { ...question, webSearch });
  const systemPrompt = question.attachment ? appendScreenContextSuffix(prompt, settings.uiLanguage) : prompt;
  return {
    provider,
    model,
    turns: [...(notes ? turnsWithNotes(notes) : []), ...turnsOf(question)],
    tools,
    config: { ...endpointOf(scope), systemPrompt, disableThinking, webSearch },
  };
}
