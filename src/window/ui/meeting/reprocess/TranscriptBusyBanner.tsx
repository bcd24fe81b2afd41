/*
 * Shows a strip while a pass over the transcript is pending or running, and nothing when `busy` is
 * empty. The queued state gets a waiting text and a cancel button, while any other busy value gets
 * a spinner and the running text.
 */
import { useTranslation } from 'react-i18next';
import type { PostMeetingPass } from '../../../meetings/note/usePostMeetingPass.ts';
import { Button } from '../../kit/controls/index.ts';
import { Spinner } from '../../kit/page/index.ts';

/** A pass can be cancelled only while it waits, and locks nothing until it runs. */
export function TranscriptBusyBanner({
  busy,
  isCancelling,
  cancel,
}: Pick<PostMeetingPass, 'busy' | 'isCancelling' | 'cancel'>) {
  const { t } = useTranslation();
  // The hook above has to run before this return, since React needs the same hooks in the same
  // order on each render.
  if (!busy) return null;
  const isWaiting = busy === 'queued';
  return (
    <div data-busy={busy} className="note-strip">
      {!isWaiting && <Spinner />}
      <span className="flex-1">
        {t(isWaiting ? 'notes.transcript.busy.waiting' : 'notes.transcript.busy.banner')}
      </span>
      {isWaiting && (
        <Button variant="ghost" size="sm" className="-me-1.5 h-6" disabled={isCancelling} onClick={cancel}>
          {t('notes.transcript.busy.cancel')}
        </Button>
      )}
    </div>
  );
}
