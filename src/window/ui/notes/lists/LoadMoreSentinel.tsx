import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Paging } from '../../../notes/pagedList.ts';
import { Button } from '../../kit/controls/index.ts';

const AHEAD = '0px 0px 600px';

/** Stands at the end of a list, and asks for the next page before the reader gets there. */
export function LoadMoreSentinel({ hasMore, loadingMore, loadMore }: Paging) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const load = useEffectEvent(loadMore);
  useEffect(() => {
    const sentinel = button.current;
    if (!sentinel) return;
    // Only as it comes into reach: a page that keeps failing is not asked for over and over
    const observer = new IntersectionObserver(
      (entries) => hasMore && entries.at(-1)?.isIntersecting && load(),
      {
        root: sentinel.closest('.kit-scroll'),
        rootMargin: AHEAD,
      },
    );
    observer.observe(sentinel);
    return () => observer.disconnect();
  }, [hasMore]);
  if (!hasMore) return null;
  return (
    <Button
      ref={button}
      variant="ghost"
      size="sm"
      className="self-center"
      disabled={loadingMore}
      aria-busy={loadingMore}
      onClick={loadMore}
    >
      {loadingMore ? t('notes.list.loadingMore') : t('notes.list.loadMore')}
    </Button>
  );
}
