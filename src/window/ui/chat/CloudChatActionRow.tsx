import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { OrvaneAction } from '../../../shared/reasoning/orvaneCloud.ts';
import { signIn } from '../../account/accountStore.ts';
import { chooseOrvaneCloudForScope } from '../../settings/jobs/pickerModes.ts';
import { Button } from '../kit/controls/index.ts';

/** The way out that an answer offers when no model could be asked. */
export function CloudChatActionRow({ offer }: { offer: OrvaneAction }) {
  const { t } = useTranslation();
  const [isChosen, setIsChosen] = useState(false);
  const choose = () => {
    chooseOrvaneCloudForScope('chatIntelligence');
    setIsChosen(true);
  };
  return (
    <div className="flex flex-col items-start gap-2 text-muted-foreground text-xs">
      {offer === 'use' && <p>{t(isChosen ? 'orvaneCloud.chat.chosen' : 'orvaneCloud.chat.privacy')}</p>}
      {!isChosen && (
        <Button variant="outline" size="sm" onClick={offer === 'use' ? choose : () => void signIn()}>
          {t(offer === 'use' ? 'orvaneCloud.actions.use' : 'orvaneCloud.actions.signIn')}
        </Button>
      )}
    </div>
  );
}
