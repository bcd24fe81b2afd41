// A model may speak of its text before it writes it: "Sure! Here is the German translation:".

/** How it begins to, in the languages of the interface. */
const OPENINGS = [
  "here(?:['’]s| is| are| you)|sure|certainly|of course|absolutely|okay",
  'hier (?:ist|sind|kommt|kommen)|gerne?|natürlich|klar|selbstverständlich',
  'voici|bien sûr|avec plaisir|aquí|claro|por supuesto|aqui|com certeza|ecco|certo|certamente',
  'вот|конечно|разумеется|إليك|بالتأكيد|هذه?',
].join('|');
const OPENING = new RegExp(
  String.raw`^(?:(?:${OPENINGS})(?![\p{L}\p{M}])|好的|当然|當然|以下|这是|這是|はい|もちろん|こちら)`,
  'iu',
);
const TRANSLATION = /translat|übersetz|tradu[cçz]|tradott|перев[её]?д|перевод|翻[译譯訳]|[译譯訳]文|ترجم/iu;
/** What it calls any other text. */
const ITS_TEXT =
  /(?<!\p{L})(?:versi|te[kx]s?t|верси|текст)|fassung|版本|バージョン|文本|文章|テキスト|نسخة|النص|transcri|rewrit|summar|zusammenfass|résumé|resum|riassunt|резюме|摘要|要約|ملخص/iu;

/** Behind the colon of a time or an address stands no blank. */
const FIRST_WORDS = /^[*_#\s]*([^\n:：]{1,120})(?:(:(?=[\s*_"“„«]|$)|：)|[.!](?=\s*\n))[*_]*(\s*)/u;

const tellsOfText = (words: string) => TRANSLATION.test(words) || ITS_TEXT.test(words);

interface Made {
  /** What the answer was made of: whoever wrote that may have begun so himself. Null for a mere order. */
  from: string | null;
  /** The language that was asked for, which a model may write above. */
  language?: string;
}

export function withoutRemark(answer: string, { from, language }: Made): string {
  const [remark = '', words = '', colon, gap = ''] = FIRST_WORDS.exec(answer) ?? [];
  const opens = OPENING.test(words);
  const isLabel = colon !== undefined && (TRANSLATION.test(words) || words === language);
  const isRemark =
    from === null
      ? opens && colon !== undefined && gap.includes('\n')
      : (isLabel || (opens && tellsOfText(words))) && !tellsOfText(from.slice(0, 200));
  return (isRemark && answer.slice(remark.length)) || answer;
}
