import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';

/** Groq refuses prompts over 896 characters, and counts them otherwise than we do. */
const GROQ_PROMPT_CHARS = 890;
const WHISPER_PROMPT_CHARS = 900;
/** These models read a prompt of any length; a huge one would crowd out the audio. */
const TRANSCRIBE_PROMPT_CHARS = 8000;

/** How much of a list of terms a whisper model reads at most; of a longer one it keeps the end. */
export const WHISPER_DECODER_PROMPT_CHARS = 550;

const groqAddress = transcriptionProviders.find(({ id }) => id === 'groq')?.baseUrl ?? '';
const GROQ_HOST = new URL(groqAddress).host;

/** How many characters of prompt a request may carry. */
export function dictionaryPromptLimit({
  provider = '',
  endpoint = '',
  model = '',
}: {
  provider?: string;
  endpoint?: string;
  model?: string;
}): number {
  if (provider === 'groq' || endpoint.includes(GROQ_HOST)) return GROQ_PROMPT_CHARS;
  return model.toLowerCase().startsWith('gpt-4o') ? TRANSCRIBE_PROMPT_CHARS : WHISPER_PROMPT_CHARS;
}

interface TrimmedPrompt {
  readonly prompt: string | null;
  readonly originalLength: number;
  readonly truncated: boolean;
}

/** Cuts between two entries, so that no word is sent half spelled. */
export function trimDictionaryPrompt(prompt: string | null, limit: number): TrimmedPrompt {
  const originalLength = prompt?.length ?? 0;
  if (!prompt || originalLength <= limit) return { prompt, originalLength, truncated: false };
  const cut = prompt.slice(0, limit);
  const lastComma = cut.lastIndexOf(',');
  return { prompt: lastComma > 0 ? cut.slice(0, lastComma) : cut, originalLength, truncated: true };
}

/** One angle bracket or line break in any of them would have the whole request refused. */
export const dictionaryKeywords = (words: readonly string[]): string[] =>
  words.map((word) => word.replace(/[<>]/g, '').replace(/\s+/g, ' ').trim()).filter(Boolean);
