import { logger } from '../logger.ts';

export type ChineseScript = 'simplified' | 'traditional';
export type ChineseScriptPreference = ChineseScript | 'as-transcribed';

const HAN = /\p{Script=Han}/u;
const KANA_OR_HANGUL = /[\u3040-\u30FF\u31F0-\u31FF\uFF66-\uFF9F\u1100-\u11FF\u3130-\u318F\uAC00-\uD7AF]/;

/** Characters that Japanese does not write. A text without any of them may be Japanese in kanji alone. */
const CHINESE_ONLY = new RegExp(
  `[${[
    '这们吗简软网语汉习说发东车门问间书见长爱据实认让给还过边达选进运远违连迟适应际标亲亿优仅从众气请谢听读卖产业电备复历压类总处线',
    '证验权转导报记试计机传云丰动务场图库录页价关规办觉坏变删乐广设',
    '這們嗎體說發據實讓邊遲應氣條聽讀寫賣兒經廣樂觀號國學會產歷壓總處證驗權轉傳豐圖錄價關辦覺壞變刪',
  ].join('')}]`,
);

export const isChineseText = (text: string): boolean => !KANA_OR_HANGUL.test(text) && CHINESE_ONLY.test(text);

/** The script that a text has to end up in. An explicit language decides it; the preference needs a Chinese text. */
export function resolveChineseScriptTarget(
  language: string,
  preference: ChineseScriptPreference,
  text = '',
): ChineseScript | null {
  if (language === 'zh-CN') return 'simplified';
  if (language === 'zh-TW') return 'traditional';
  const isDetected = language === '' || language === 'auto';
  return isDetected && preference !== 'as-transcribed' && isChineseText(text) ? preference : null;
}

const PROMPT_BIAS: Readonly<Record<ChineseScript, string>> = {
  simplified: '以下是简体中文。语言、学习、软件、网络。',
  traditional: '以下是繁體中文。語言、學習、軟體、網路。',
};

/** What a whisper model is given to read before it listens. */
export const mergeWhisperPrompt = (
  dictionaryPrompt: string | null,
  target: ChineseScript | null,
): string | null =>
  [target && PROMPT_BIAS[target], dictionaryPrompt?.trim()].filter(Boolean).join(' ') || null;

type Converters = Readonly<Record<ChineseScript, (text: string) => string>>;

async function loadConverters(): Promise<Converters> {
  const { Converter } = await import('opencc-js');
  return {
    simplified: Converter({ from: 'twp', to: 'cn' }),
    traditional: Converter({ from: 'cn', to: 'twp' }),
  };
}

/** The converters come with large dictionaries, so they load when the first Chinese text needs them. */
export function createScriptConversion(load: () => Promise<Converters>) {
  let converters: Promise<Converters> | null = null;
  const loadOnce = () => {
    converters ??= load().catch((error) => {
      converters = null;
      throw error;
    });
    return converters;
  };
  return async (text: string, target: ChineseScript | null): Promise<string> => {
    if (!target || !HAN.test(text)) return text;
    try {
      return (await loadOnce())[target](text);
    } catch (error) {
      void logger.warn('Chinese text keeps its script', { error: String(error) }, 'transcription');
      return text;
    }
  };
}

export const applyChineseScript = createScriptConversion(loadConverters);
