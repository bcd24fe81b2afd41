/*
 * Searches the conversations in the same palette as the command search and hands the chosen one to
 * the caller, with anything typed after Enter. The caller owns the open state; this code asks it
 * to close after a choice.
 */
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useConversationSearch } from '../../../panel/useCommandSearch.ts';
import { type OpenState, SearchDialog, SearchPalette } from './SearchPalette.tsx';

type Choose = (conversationId: number, typedOn: string) => void;

function Conversations({ onChoose }: { onChoose: Choose }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  return (
    <SearchPalette
      {...useConversationSearch(query)}
      query={query}
      onQueryChange={setQuery}
      placeholder={t('chat.search')}
      emptyText={query.trim() ? t('commandSearch.noResults') : t('chat.noConversations')}
      onChoose={(row, typedOn) => row.kind === 'conversation' && onChoose(row.conversation.id, typedOn)}
    />
  );
}

/** The command search over the conversations with the assistant. */
export function ConversationSearch({
  onConversationSelect,
  ...state
}: OpenState & { onConversationSelect: Choose }) {
  // Tells a choice from a dismissal when the dialog closes: after a choice the focus is not put
  // back. It must be set before onOpenChange, whose closing leads to that question.
  const isChosen = useRef(false);
  const choose: Choose = (...chosen) => {
    isChosen.current = true;
    onConversationSelect(...chosen);
    state.onOpenChange(false);
  };
  return (
    // The chat has it by then
    <SearchDialog {...state} onCloseAutoFocus={(event) => isChosen.current && event.preventDefault()}>
      <Conversations onChoose={choose} />
    </SearchDialog>
  );
}
