/*
 * Joins digest sentences into one paragraph, with the figures formatted for the interface language
 * and set in the foreground colour.
 */
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { type DigestSentence, formatDigestValue } from '../../../shared/home/index.ts';
import { useUiLocale } from '../../settings/index.ts';
import { RichTranslation } from '../kit/texts/RichTranslation.tsx';

const SUMMARY_TEXT =
  'mt-3 max-w-3xl text-pretty font-display text-[21px] text-muted-foreground leading-[31px]';

/** A paragraph in which every figure stands out. */
export function DigestSentences({ sentences }: { sentences: readonly DigestSentence[] }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Avoids an empty paragraph that would still take up its margin.
  if (sentences.length === 0) return null;
  // Builds pairs of placeholder name and element, which `Object.fromEntries` turns into the nodes
  // for the translation. The sentence's `key` is both translation text and React key, so it must
  // not repeat within a digest.
  const figuresOf = ({ values }: DigestSentence) =>
    Object.entries(values).map(([name, value]) => [
      name,
      <b
        key={name}
        className="whitespace-nowrap font-normal text-foreground tabular-nums [unicode-bidi:isolate]"
      >
        {formatDigestValue(value, t, locale)}
      </b>,
    ]);
  return (
    <p className={SUMMARY_TEXT}>
      {sentences.map((sentence, index) => (
        <Fragment key={sentence.key}>
          {index > 0 && t('common.sentenceGap')}
          <RichTranslation text={sentence.key} nodes={Object.fromEntries(figuresOf(sentence))} />
        </Fragment>
      ))}
    </p>
  );
}
