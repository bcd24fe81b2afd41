import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import { meetingTitleExcerpts, sanitizeGeneratedTitle } from '../../../shared/notes/generatedTitle.ts';
import { type SettingsFields, selectResolvedNoteFormatting } from '../../settings/index.ts';
import type { ReasoningService } from '../reasoningService.ts';
import { endpointOf } from '../scopes/scopeInference.ts';

const TITLE_INPUT_CHARACTERS = 2000;

const NOTE_PROMPT =
  'Generate a concise 3-8 word title for these notes, in their language. Return ONLY the title text, nothing else — no quotes, no prefix, no explanation.';
const MEETING_PROMPT =
  'These are excerpts from a meeting transcript, in order. Write a 3-7 word title, in the language of the transcript, naming what the meeting was about: its main business topics or decisions. Ignore greetings and small talk such as weather, weekends, travel or health. Return ONLY the title text, nothing else. No quotes, no prefix, no explanation.';

export interface NoteModel {
  model: string;
  config: ReasoningConfig;
}

/** The model that writes about notes, and what keeps it from doing so. */
export function resolveNoteModel(settings: SettingsFields) {
  const selection = selectResolvedNoteFormatting(settings);
  const config: ReasoningConfig = {
    inferenceScope: 'noteFormatting',
    ...endpointOf(selection),
    temperature: 0.3,
    disableThinking: settings.noteFormattingDisableThinking,
  };
  const lacksEndpoint = selection.mode === 'self-hosted' && !config.lanUrl;
  return { selection, model: selection.model, config, lacksEndpoint };
}

/** Empty when the model gives no title, for whatever reason. */
type GenerateTitle = (
  models: Pick<ReasoningService, 'processText'>,
  text: string,
  target: NoteModel,
) => Promise<string>;

const generateTitle =
  (systemPrompt: string, excerptOf: (text: string) => string): GenerateTitle =>
  (models, text, { model, config }) => {
    const orvane = config.orvane && { ...config.orvane, purpose: 'title' };
    return models
      .processText(excerptOf(text), model, null, { ...config, systemPrompt, orvane })
      .then(sanitizeGeneratedTitle, () => '');
  };

export const generateNoteTitle = generateTitle(NOTE_PROMPT, (text) => text.slice(0, TITLE_INPUT_CHARACTERS));
export const generateMeetingTitle = generateTitle(MEETING_PROMPT, meetingTitleExcerpts);
