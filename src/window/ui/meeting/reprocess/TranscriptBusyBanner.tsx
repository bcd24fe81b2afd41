import { useTranslation } from 'react-i18next';
import type { PostMeetingPass } from '../../../meetings/note/usePostMeetingPass.ts';
import { Button } from '../../kit/controls/index.ts';
import { Spinner } from '../../kit/page/index.ts';

/** A pass can be cancelled only while it waits. */
export function TranscriptBusyBanner({
  busy,
  isCancelling,
  cancel,
}: Pick<PostMeetingPass, 'busy' | 'isCancelling' | 'cancel'>) {
  const { t } = useTranslation();
  if (!busy) return null;
  return (
    <div data-busy={busy} className="note-strip">
      <Spinner />
      <span className="flex-1">{t('notes.transcript.busy.banner')}</span>
      {busy === 'queued' && (
        <Button variant="ghost" size="sm" className="-me-1.5 h-6" disabled={isCancelling} onClick={cancel}>
          {t('notes.transcript.busy.cancel')}
        </Button>
      )}
    </div>
  );
}
