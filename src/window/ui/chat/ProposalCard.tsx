import { useTranslation } from 'react-i18next';
import type { Proposal } from '../../reasoning/tools/agentTool.ts';
import { Button } from '../kit/controls/index.ts';
import './chat.css';

interface ProposalCardProps {
  proposal: Proposal;
  onDecide(isAllowed: boolean): void;
}

/** Asks for the user's yes to just what stands there. */
export function ProposalCard({ proposal: { question, details }, onDecide }: ProposalCardProps) {
  const { t } = useTranslation();
  return (
    <section aria-label={question} className="chat-proposal">
      <p role="alert" dir="auto" className="font-medium">
        {question}
      </p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it */}
      <p dir="auto" tabIndex={0} className="chat-proposal-details kit-scroll kit-focusable">
        {details}
      </p>
      <div className="flex gap-2">
        <Button size="sm" variant="outline" onClick={() => onDecide(true)}>
          {t('agentMode.proposal.yes')}
        </Button>
        <Button size="sm" variant="outline" onClick={() => onDecide(false)}>
          {t('agentMode.proposal.no')}
        </Button>
      </div>
    </section>
  );
}
