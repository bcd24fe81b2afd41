export {
  applyChineseScript,
  type ChineseScript,
  type ChineseScriptPreference,
  mergeWhisperPrompt,
  resolveChineseScriptTarget,
} from './chineseScript.ts';
export {
  matchesDictionaryPrompt,
  payloadSendsDictionaryBias,
} from './dictionaryEcho.ts';
export {
  dictionaryKeywords,
  dictionaryPromptLimit,
  trimDictionaryPrompt,
  WHISPER_DECODER_PROMPT_CHARS,
} from './dictionaryPrompt.ts';
export { getBaseLanguageCode, getLanguageInstruction, getLanguageLabel } from './languageSupport.ts';
export {
  expandSnippets,
  findSnippetTriggerRanges,
  getDictionaryHintWords,
  type SnippetTriggerRange,
} from './snippets.ts';
