/*
 * Takes in audio by a drop zone that opens the file dialog and by a field for addresses. The page
 * object holds the address text and does the work, while the only state kept here is whether the
 * one-line field or the list with several lines is shown. Both of those edit the same
 * page.address, so switching between them carries the text over. Text with line breaks moves the
 * user to the list, by paste or by focus, and the list goes back to the field on cancel or once
 * its addresses are queued.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { uploadFileUrlPattern } from '../../../../shared/speech/uploadFormats.ts';
import { isVideoSiteUrl } from '../../../../shared/speech/videoSite.ts';
import { useUploadQueue } from '../../../upload/uploadQueue.ts';
import type { UploadPage } from '../../../upload/useUploadPage.ts';
import { IconTile } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, IconButton, Input, Textarea } from '../../kit/controls/index.ts';
import { ArrowRightIcon, FileAudioIcon, LinkIcon, UploadIcon } from '../../kit/icons/index.ts';
import { isEnter } from '../../kit/keys/composedKeys.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';

interface UploadIntakeProps {
  page: UploadPage;
  /** A file hangs over the page. */
  isOver: boolean;
}

/** It appears where other buttons were, and the second click of a double click must not open a dialog. */
function DropZone({ page, isOver }: UploadIntakeProps) {
  const { t } = useTranslation();
  // The selector gives a boolean, so a queue that grows from one item to five does not render the
  // zone again. The zone is lower while a queue is there.
  const hasQueue = useUploadQueue(({ queue }) => queue.length > 0);
  return (
    <button
      type="button"
      className={classNames(
        'kit-focusable flex flex-col items-center justify-center gap-1 rounded-2xl border border-dashed px-6 py-4 transition-colors *:pointer-events-none',
        hasQueue ? 'min-h-32' : 'min-h-52',
        isOver ? 'border-accent bg-accent/6' : 'border-border-hover hover:bg-surface-1',
      )}
      onClick={onFirstClick(page.browse)}
    >
      <IconTile icon={UploadIcon} />
      <span className="mt-2 font-medium text-sm">
        {t(isOver ? 'notes.upload.dropToUpload' : 'notes.upload.dropOrBrowse')}
      </span>
      <span className={classNames('text-muted-foreground text-xs', isOver && 'invisible')}>
        {t('notes.upload.supportedFormats')}
      </span>
    </button>
  );
}

function AddressMark({ address }: { address: string }) {
  // The video site is asked about first, so an address there gets the play mark even if it would
  // also match the pattern for files. An address that is neither gets the plain link, as does an
  // empty field or one that is half typed, unless the pattern matches it.
  if (!isVideoSiteUrl(address))
    return uploadFileUrlPattern.test(address) ? <FileAudioIcon size={16} /> : <LinkIcon size={16} />;
  return (
    <svg aria-hidden="true" width="16" height="16" viewBox="0 0 16 16">
      <rect y="2.5" width="16" height="11" rx="3" className="fill-destructive" />
      <path d="M6.4 5.6v4.8L10.6 8z" fill="white" />
    </svg>
  );
}

function AddressField({ page, onList }: { page: UploadPage; onList(): void }) {
  const { t } = useTranslation();
  // The text is laid out from left to right as soon as there is some, while an empty field leaves
  // the placeholder in the direction of the interface language.
  return (
    <div className="relative flex items-center">
      <span className="pointer-events-none absolute start-3 text-muted-foreground">
        <AddressMark address={page.address} />
      </span>
      <Input
        dir={page.address ? 'ltr' : undefined}
        inputMode="url"
        spellCheck={false}
        className="h-10 px-11"
        aria-label={t('notes.upload.urlPlaceholder')}
        placeholder={t('notes.upload.urlPlaceholder')}
        value={page.address}
        onChange={({ target }) => page.setAddress(target.value)}
        onKeyDown={(event) => isEnter(event) && page.submitAddress()}
        onFocus={() => page.address.includes('\n') && onList()}
        onPaste={(event) => {
          // A one-line input drops line breaks, which would run two pasted addresses together into
          // one. The raw text is therefore read from the clipboard before the input gets it.
          const pasted = event.clipboardData.getData('text');
          // A single line is left to the browser, which inserts it at the cursor.
          if (!pasted.includes('\n')) return;
          event.preventDefault();
          // This replaces whatever was in the field, unlike a normal paste.
          page.setAddress(pasted);
          onList();
        }}
      />
      <IconButton
        className="absolute end-1"
        label={t('notes.upload.urlSubmit')}
        disabled={!page.address.trim()}
        onClick={page.submitAddress}
      >
        <ArrowRightIcon size={15} className="rtl:-scale-x-100" />
      </IconButton>
    </div>
  );
}

function AddressList({ page, onClose }: { page: UploadPage; onClose(): void }) {
  const { t } = useTranslation();
  // The text has to go before the field comes back. If its line breaks stayed, the next focus on
  // the field would open the list again.
  const cancel = () => {
    page.setAddress('');
    onClose();
  };
  // Adding closes the list only if queueAddresses returns a truthy result. Otherwise the list
  // stays open with its text.
  return (
    <div className="flex flex-col gap-2">
      <Textarea
        autoFocus
        dir="ltr"
        rows={4}
        spellCheck={false}
        aria-label={t('notes.upload.pasteUrls')}
        placeholder={t('notes.upload.pasteUrls')}
        value={page.address}
        onChange={({ target }) => page.setAddress(target.value)}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={cancel}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={!page.address.trim()} onClick={() => page.queueAddresses() && onClose()}>
          {t('notes.upload.addToQueue')}
        </Button>
      </div>
    </div>
  );
}

/** Where files and addresses come in. */
export function UploadIntake({ page, isOver }: UploadIntakeProps) {
  const { t } = useTranslation();
  // A new mount starts with the one-line field. If the address has line breaks by then, focusing
  // the field leads back to the list.
  const [isList, setList] = useState(false);
  return (
    <div className="flex flex-col gap-3">
      <DropZone page={page} isOver={isOver} />
      <div className="flex items-center gap-3 text-muted-foreground text-xs">
        <hr className="flex-1 border-border-subtle" />
        {t('notes.upload.orDivider')}
        <hr className="flex-1 border-border-subtle" />
      </div>
      {isList ? (
        <AddressList page={page} onClose={() => setList(false)} />
      ) : (
        <AddressField page={page} onList={() => setList(true)} />
      )}
    </div>
  );
}
