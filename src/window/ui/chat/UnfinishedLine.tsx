import { useTranslation } from 'react-i18next';
import type { Message } from '../../reasoning/chat/chatRecords.ts';
import { sayFailure } from '../../sayFailure.ts';
import './chat.css';

/** Under half an answer: why it ends there. */
export function UnfinishedLine({ message: { unfinished } }: { message: Message }) {
  const { t } = useTranslation();
  if (!unfinished?.message) return null;
  return <p className="chat-unfinished">{sayFailure({ message: '', ...unfinished }, t)}</p>;
}
