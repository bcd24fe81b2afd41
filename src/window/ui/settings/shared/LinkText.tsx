import { TextLink } from '../../kit/texts/index.ts';

/** A translated sentence in which the words between `<link>` and `</link>` lead somewhere. */
export function LinkText({ text, onClick }: { text: string; onClick(): void }) {
  const [, before, words, after] = /^(.*?)<link>(.*?)<\/link>(.*)$/s.exec(text) ?? [];
  if (words === undefined) return text;
  return (
    <>
      {before}
      <TextLink onClick={onClick}>{words}</TextLink>
      {after}
    </>
  );
}
