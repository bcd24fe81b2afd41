/*
 * Offers words that the user has said but may not have in the dictionary, and corrections of words
 * that were heard wrongly, each with a button that teaches the right spelling. Teaching writes to
 * the settings and also notes the word in the card's own state, which is what makes the offer
 * vanish at once.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import { counted, formatCount } from '../../../../shared/home/index.ts';
import { getSettings, useUiLocale } from '../../../settings/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { ArrowRightIcon, PlusIcon } from '../../kit/icons/index.ts';
import { InsightsCard } from './InsightsCard.tsx';

export function WordsCard({ newWords, corrections }: Pick<InsightsDigest, 'newWords' | 'corrections'>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Kept in lower case and only for as long as the card stays mounted. The digest passed in still
  // holds the taught words, so without this list they would remain on offer.
  const [taught, setTaught] = useState<string[]>([]);
  if (newWords.length + corrections.length === 0) return null;
  // Ignores case and serves both lists, so teaching "Chloé" as a new word also hides a correction
  // to "chloé".
  const isOpen = (word: string) => !taught.includes(word.toLowerCase());
  const teach = (word: string) => {
    // The dictionary gets the word as it is spelt; lower case is only for the comparison.
    getSettings().updateCustomDictionary({ add: [word] });
    setTaught([...taught, word.toLowerCase()]);
  };
  // Filtered anew at each drawing. When it runs empty although there were new words, the note that
  // all are added takes the place of the buttons.
  const open = newWords.filter(({ word }) => isOpen(word));
  // Counts all the new words, not just the open ones, so the headline does not change while the
  // user teaches them one by one.
  const all = counted(newWords.length, locale);
  // With corrections alone the card has a headline of its own and no detail. The rows for
  // corrections are keyed by both spellings, since one name can have been heard in several ways;
  // teaching it removes all of those rows.
  const heading =
    all.count > 0
      ? { headline: t('insights.words.headline', all), detail: t('insights.words.detail', all) }
      : { headline: t('insights.words.headlineFix') };
  return (
    <InsightsCard label={t('insights.words.label')} {...heading}>
      <div className="flex flex-wrap gap-2 empty:hidden">
        {open.map(({ word, count }) => (
          <Button
            key={word}
            variant="outline"
            size="sm"
            title={t('insights.words.add', { word })}
            onClick={() => teach(word)}
          >
            {word}
            <span className="font-normal text-muted-foreground">×{formatCount(count, locale)}</span>
            <PlusIcon size={12} />
          </Button>
        ))}
        {all.count > 0 && open.length === 0 && <p className="kit-note">{t('insights.words.allAdded')}</p>}
      </div>
      {corrections
        .filter(({ name }) => isOpen(name))
        .map(({ heard, name, count }) => (
          <div
            key={`${heard}|${name}`}
            className="flex items-center gap-3 border-border-subtle border-t pt-3"
          >
            <div className="min-w-0 flex-1">
              <p className="flex flex-wrap items-center gap-2 text-sm">
                <s className="text-muted-foreground decoration-accent">{heard}</s>
                <ArrowRightIcon size={12} className="rtl:-scale-x-100" />
                {name}
              </p>
              <p className="kit-note">{t('insights.words.heard', counted(count, locale))}</p>
            </div>
            <Button size="sm" onClick={() => teach(name)}>
              {t('insights.words.teach')}
            </Button>
          </div>
        ))}
    </InsightsCard>
  );
}
