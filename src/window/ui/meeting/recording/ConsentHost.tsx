/*
 * Shows the two consent prompts of a recording: a reminder card while it runs and a blocking
 * question before it begins. ConsentHost reads both from the consent helper store and draws each
 * only while its entry is set. The card writes its status back to that store, while the dialog
 * keeps its copy feedback to itself and settles the waiting request with true or false. Both share
 * one message box, which only displays the copied state it is handed.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConsentCardState, ConsentConfirmRequest } from '../../../../shared/meetings/consentCard.ts';
import { useMeetingRecordingStore } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  copyConsentMessage,
  dismissConsentCard,
  endConsentCardForRecording,
  registerConsentConfirmationHost,
  resolveConsentConfirmation,
  useConsentHelperStore,
} from '../../../notes/consentHelperStore.ts';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { CheckIcon, CloseIcon, ConsentIcon, CopyIcon } from '../../kit/icons/index.ts';
import './recording.css';

/**
 * How long the copied tick stays, for the card's own timer and for the dialog's copy feedback
 * alike.
 */
const CONSENT_COPIED_MS = 6000;

function ConsentMessageBox({
  message,
  isCopied,
  onCopy,
}: {
  message: string;
  isCopied: boolean;
  onCopy(): void;
}) {
  const { t } = useTranslation();
  return (
    <div className="grid min-w-0 justify-items-start gap-2.5">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll a long one */}
      <p dir="auto" tabIndex={0} className="consent-message kit-scroll kit-focusable">
        {message}
      </p>
      <Button variant="outline" size="sm" onClick={onCopy}>
        {isCopied ? <CheckIcon size={13} className="text-success" /> : <CopyIcon size={13} />}
        {t(isCopied ? 'consent.card.copied' : 'consent.card.copy')}
      </Button>
    </div>
  );
}

function ConsentCard({ card }: { card: ConsentCardState }) {
  const { t } = useTranslation();
  // The tick is part of the stored card, so going back to 'shown' means writing the card again.
  // Any new card object clears the old timer first; without that cleanup, a late timer would put
  // its older copy over a newer card.
  useEffect(() => {
    if (card.status !== 'copied') return;
    const timer = setTimeout(
      () => useConsentHelperStore.setState({ card: { ...card, status: 'shown' } }),
      CONSENT_COPIED_MS,
    );
    return () => clearTimeout(timer);
  }, [card]);
  return (
    <div role="status" aria-label={t('consent.card.title')} className="consent-card">
      <div className="flex items-center gap-2 font-medium">
        <ConsentIcon size={15} className="flex-none text-accent" />
        <span className="flex-1">{t('consent.card.title')}</span>
        <IconButton label={t('consent.card.dismiss')} className="-my-2 -me-2" onClick={dismissConsentCard}>
          <CloseIcon size={14} />
        </IconButton>
      </div>
      <ConsentMessageBox
        message={card.message}
        isCopied={card.status === 'copied'}
        onCopy={copyConsentMessage}
      />
      {card.status === 'copyFailed' && (
        <p role="alert" className="text-destructive text-xs">
          {t('consent.card.copyFailed')}
        </p>
      )}
    </div>
  );
}

function ConsentRequiredDialog({ message, orgName }: ConsentConfirmRequest) {
  const { t } = useTranslation();
  const { copied, copy } = useCopyFeedback(message, { resetMs: CONSENT_COPIED_MS });
  // Cancel and every other way of closing count as a no. The dialog is mounted with `open` fixed,
  // so it leaves the screen only when the store drops the request, and the argument of
  // onOpenChange is not needed.
  const decline = () => resolveConsentConfirmation(false);
  return (
    <Dialog open onOpenChange={decline}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('consent.required.title')}</DialogTitle>
          <DialogDescription>
            {orgName ? t('consent.required.descriptionOrg', { orgName }) : t('consent.required.description')}
          </DialogDescription>
        </DialogHeader>
        <ConsentMessageBox message={message} isCopied={copied} onCopy={copy} />
        <DialogFooter>
          <Button variant="outline" onClick={decline}>
            {t('consent.required.cancel')}
          </Button>
          <Button onClick={() => resolveConsentConfirmation(true)}>{t('consent.required.confirm')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Reminds the user to tell the others while a recording runs, and asks before one where their team wants that. */
export function ConsentHost() {
  const { card, confirm } = useConsentHelperStore();
  const isRecording = useMeetingRecordingStore((state) => state.isRecording);
  const noteId = useMeetingRecordingStore((state) => state.recordingNoteId);
  // Handed over as the effect itself, so it runs once at mount and whatever it returns serves as
  // the cleanup at unmount.
  useEffect(registerConsentConfirmationHost, []);
  // Hiding the card is not enough: left in the store, it would show again with the next recording.
  // This also runs at mount and on a change of note while nothing records, so the call has to bear
  // having no card to end.
  useEffect(() => {
    if (!isRecording) endConsentCardForRecording(noteId);
  }, [isRecording, noteId]);
  return (
    <>
      {isRecording && card && <ConsentCard card={card} />}
      {confirm && <ConsentRequiredDialog {...confirm} />}
    </>
  );
}
