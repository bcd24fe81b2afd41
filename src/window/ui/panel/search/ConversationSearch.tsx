import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useConversationSearch } from '../../../panel/useCommandSearch.ts';
import { type OpenState, SearchDialog, SearchPalette } from './SearchPalette.tsx';

function Conversations({ onChoose }: { onChoose(conversationId: number): void }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  return (
    <SearchPalette
      {...useConversationSearch(query)}
      query={query}
      onQueryChange={setQuery}
      placeholder={t('chat.search')}
      emptyText={query.trim() ? t('commandSearch.noResults') : t('chat.noConversations')}
      onChoose={(row) => row.kind === 'conversation' && onChoose(row.conversation.id)}
    />
  );
}

/** The command search over the conversations with the assistant. */
export function ConversationSearch({
  onConversationSelect,
  ...state
}: OpenState & { onConversationSelect(id: number): void }) {
  const choose = (id: number) => {
    onConversationSelect(id);
    state.onOpenChange(false);
  };
  return (
    <SearchDialog {...state}>
      <Conversations onChoose={choose} />
    </SearchDialog>
  );
}
