/*
 * Draws an invitation to write a first snippet beside a list of translated examples. The examples
 * go through SnippetLine, which is exported so that stored snippets can be drawn the same way.
 * Nothing is saved here: the button only calls onBegin, and the owner decides what follows.
 */
import { useTranslation } from 'react-i18next';
import type { Snippet } from '../../../../shared/bridge/dictionary.ts';
import { Card } from '../../kit/cards/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { PlusIcon } from '../../kit/icons/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';

/**
 * Each id is completed to two translation keys, so "intro" needs both "introTrigger" and
 * "introText" under dictionary.snippets.examples. The ids also serve as React keys and must stay
 * unique.
 */
const SNIPPET_EXAMPLE_IDS = ['linkedin', 'rewrite', 'intro', 'signoff'];

/**
 * Returns a fragment, so the parent has to supply the flex row. The trigger takes at most half the
 * width, which leaves room for the replacement, and each text sits in its own bdi so that its
 * direction cannot reorder its neighbours.
 */
export const SnippetLine = ({ trigger, replacement }: Snippet) => (
  <>
    <bdi className="max-w-1/2 flex-none truncate rounded-md bg-surface-3 px-2 py-0.5 font-medium">
      {trigger}
    </bdi>
    <span aria-hidden="true" className="text-muted-foreground rtl:-scale-x-100">
      →
    </span>
    <bdi className="truncate text-muted-foreground">{replacement}</bdi>
  </>
);

/** Shows what snippets are for while there are none. */
export function SnippetsIntroduction({ onBegin }: { onBegin(): void }) {
  const { t } = useTranslation();
  return (
    <Card className="grid @2xl:grid-cols-2 grid-cols-1 items-center gap-8 p-7">
      <div>
        <h2 className="text-balance font-display text-[26px]/8 tracking-tight">
          <RichTranslation
            text="dictionary.snippets.emptyTitle"
            nodes={{
              accent: <span className="text-accent">{t('dictionary.snippets.emptyTitleAccent')}</span>,
            }}
          />
        </h2>
        <p className="mt-2 mb-5 text-pretty text-muted-foreground">
          {t('dictionary.snippets.emptyDescription')}
        </p>
        <Button onClick={onBegin}>
          <PlusIcon size={14} />
          {t('dictionary.snippets.new')}
        </Button>
      </div>
      <ul className="flex flex-col gap-3 rounded-xl border border-border-subtle bg-background p-4 text-xs">
        {SNIPPET_EXAMPLE_IDS.map((id) => (
          <li key={id} className="flex items-center gap-2">
            <SnippetLine
              trigger={t(`dictionary.snippets.examples.${id}Trigger`)}
              replacement={t(`dictionary.snippets.examples.${id}Text`)}
            />
          </li>
        ))}
      </ul>
    </Card>
  );
}
