import { Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { type DigestSentence, formatDigestValue } from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';

const MARKED_NAME = /\ue000(\w+)\ue001/;

/** A text with drawn parts, in the places that its language gives them. */
export function RichTranslation({
  text,
  nodes,
  count,
}: {
  text: string;
  nodes: Record<string, ReactNode>;
  count?: number;
}) {
  const { t } = useTranslation();
  const marks = Object.fromEntries(Object.keys(nodes).map((name) => [name, `\ue000${name}\ue001`]));
  return (
    t(text, { ...marks, count })
      .split(MARKED_NAME)
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a sentence have nothing but their place
      .map((piece, index) => <Fragment key={index}>{index % 2 ? nodes[piece] : piece}</Fragment>)
  );
}

export const SUMMARY_TEXT =
  'mt-3 max-w-3xl text-pretty font-display text-[21px] text-muted-foreground leading-[31px]';

/** A paragraph in which every figure stands out. */
export function DigestSentences({ sentences }: { sentences: readonly DigestSentence[] }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  if (sentences.length === 0) return null;
  const figuresOf = ({ values }: DigestSentence) =>
    Object.entries(values).map(([name, value]) => [
      name,
      <b key={name} className="inline-block font-normal text-foreground tabular-nums">
        {formatDigestValue(value, t, locale)}
      </b>,
    ]);
  return (
    <p className={SUMMARY_TEXT}>
      {sentences.map((sentence, index) => (
        <Fragment key={sentence.key}>
          {index > 0 && ' '}
          <RichTranslation text={sentence.key} nodes={Object.fromEntries(figuresOf(sentence))} />
        </Fragment>
      ))}
    </p>
  );
}
