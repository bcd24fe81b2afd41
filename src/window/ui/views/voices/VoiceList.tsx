/*
 * Draws the visible cards in slices and steers them by keyboard. A key press is boiled down to
 * plain facts, turned into a command by commandForKey and carried out on the review. When that
 * changes the active card, the new id comes back through the store and an effect moves the focus
 * there. Scrolling near the end, or moving the active card further down, lengthens the slice.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/shallow';
import { visibleCards } from '../../../voices/voiceDirectoryModel.ts';
import { commandForKey, type VoicesKeyPress } from '../../../voices/voiceKeys.ts';
import type { VoiceReview } from '../../../voices/voiceReview.ts';
import { isFocusFree } from '../../kit/keys/freeFocus.ts';
import { LAYER } from '../../kit/layers.ts';
import { VoiceClusterCard } from './VoiceClusterCard.tsx';

/** There may be thousands of cards. They are drawn so many ahead of where the user is. */
const CARDS_AHEAD = 20;

/**
 * The search goes from the target upwards, so a press on an icon within a button still counts as
 * on the button. A checkbox is an input but takes no text, so it counts as a control.
 */
function pressOf({ key, metaKey, ctrlKey, altKey, target }: KeyboardEvent): VoicesKeyPress {
  const isIn = (selector: string) => target instanceof Element && target.closest(selector) !== null;
  return {
    key,
    metaKey,
    ctrlKey,
    altKey,
    inText: isIn('input:not([type=checkbox]), textarea, [contenteditable]'),
    onControl: isIn('button, a, [type=checkbox], [role=option], [role=menuitem]'),
    inPopover: isIn(`[data-voice-picker], ${LAYER}`),
  };
}

function obeyKey(review: VoiceReview, event: KeyboardEvent): void {
  // While an input method is composing, Enter and the like belong to it and must not confirm a
  // voice.
  const command = event.nativeEvent.isComposing ? null : commandForKey(pressOf(event));
  // Stopping needs no active card, and it leaves the key's default action in place.
  if (command?.type === 'stop') review.playback.stop();
  if (!command || command.type === 'stop') return;
  event.preventDefault();
  const { clusters, activeId } = review.store.getState();
  const card = clusters.find(({ id }) => id === activeId);
  if (command.type === 'move') review.dispatch(command);
  // A key that is held down would name one voice after another, unheard
  else if (!card || event.repeat) return;
  else if (command.type === 'play') review.playSample(card, command.index);
  else review.confirmByKey(card);
}

/** The sidebar's row keeps the focus when it opens this page, and no key would reach a card. */
const isAdrift = (focused: Element | null): boolean =>
  isFocusFree() || Boolean(focused?.closest('.panel-sidebar, .toasts'));

/** The focus follows the active card, but never leaves a field of that card or other work outside the list. */
function focusCard(list: HTMLElement, cardId: string): void {
  // Comparing the dataset spares escaping the id for use in a selector.
  const item = [...list.querySelectorAll<HTMLElement>('[data-cluster-id]')].find(
    ({ dataset }) => dataset.clusterId === cardId,
  );
  const card = item?.querySelector('section');
  const focused = document.activeElement;
  if (!card || !(isAdrift(focused) || (list.contains(focused) && !card.contains(focused)))) return;
  // A plain focus would jump to the card at once and leave nothing for the smooth scroll.
  card.focus({ preventScroll: true });
  card.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

function ListEnd({ onNear }: { onNear(): void }) {
  // A new function at each render makes React disconnect the old observer and start another, which
  // reports straight away. If the end is still in view after more cards were added, it therefore
  // asks again.
  const watch = (end: HTMLElement | null) => {
    const observer = new IntersectionObserver(([seen]) => seen?.isIntersecting && onNear());
    if (end) observer.observe(end);
    return () => observer.disconnect();
  };
  return <div ref={watch} className="h-40" />;
}

export function VoiceList({ review }: { review: VoiceReview }) {
  const { t } = useTranslation();
  const cards = useStore(review.store, useShallow(visibleCards));
  const activeId = useStore(review.store, (state) => state.activeId);
  const [reached, setReached] = useState(0);
  const list = useRef<HTMLUListElement>(null);
  // Depends on the active id alone, so that redrawing the list for another reason does not move
  // the focus.
  useEffect(() => {
    if (list.current && activeId) focusCard(list.current, activeId);
  }, [activeId]);
  const activeIndex = cards.findIndex(({ id }) => id === activeId);
  // At first 0 + 20 draws 20 cards, and nearing the end sets reached to 20 and draws 40. If the
  // card at index 35 becomes active meanwhile, 35 + 20 draws 55, so the active card is in the page
  // before the effect looks for it. Without an active card the index is -1 and reached wins.
  const drawn = Math.max(reached, activeIndex) + CARDS_AHEAD;
  return (
    <>
      <ul
        ref={list}
        aria-label={t('voices.title')}
        className="flex flex-col gap-3"
        onKeyDown={(event) => obeyKey(review, event)}
      >
        {cards.slice(0, drawn).map((card, index) => (
          <li key={card.id} data-cluster-id={card.id}>
            <VoiceClusterCard review={review} card={card} position={index + 1} />
          </li>
        ))}
      </ul>
      {drawn < cards.length && <ListEnd onNear={() => setReached(drawn)} />}
    </>
  );
}
