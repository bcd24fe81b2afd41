import { Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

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
