import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { clamp } from '../../../../shared/clamp.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import type { MentionSuggestions } from './mentionSuggestions.ts';
import '../../kit/menus/surface.css';
import '../../kit/menus/menu.css';

const WIDTH = 240;
const MARGIN = 8;
const GAP = 6;

/** Beside the caret. The focus stays in the editor. */
export function MentionSuggestionList({ suggestions: { store } }: { suggestions: MentionSuggestions }) {
  const { offer, highlighted } = useStore(store);
  const caret = offer?.clientRect?.();
  if (!offer?.items.length || !caret) return null;
  const left = clamp(caret.left, MARGIN, innerWidth - WIDTH - MARGIN);
  return createPortal(
    <div className="kit-surface fixed z-9999 p-1" style={{ left, top: caret.bottom + GAP, width: WIDTH }}>
      {offer.items.map((person, index) => (
        <button
          key={person.email ?? person.name}
          type="button"
          tabIndex={-1}
          className="kit-row w-full text-start"
          data-highlighted={index === highlighted ? '' : undefined}
          onPointerMove={() => store.setState({ highlighted: index })}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => offer.command(person)}
        >
          <PersonAvatar email={person.email} displayName={person.name} size={20} />
          <span className="grid">
            <span dir="auto" className="truncate">
              {person.name}
            </span>
            {person.email && (
              <span dir="ltr" className="truncate text-[11px] text-muted-foreground">
                {person.email}
              </span>
            )}
          </span>
        </button>
      ))}
    </div>,
    document.body,
  );
}
