/** Files that can be transcribed, by the end of their names. */
export const UPLOAD_AUDIO_EXTENSIONS: readonly string[] = (
  'mp3 wav m4a webm ogg oga flac aac opus mpeg mpg mpga mp2 mp4 m4v m4b mov mkv mka 3gp avi wmv wma ' +
  'aiff aif aifc caf amr ac3 au snd wv ape'
).split(' ');

export function isSupportedUploadFile(name: string): boolean {
  const dot = name.lastIndexOf('.');
  return dot > 0 && UPLOAD_AUDIO_EXTENSIONS.includes(name.slice(dot + 1).toLowerCase());
}

/** Finds the address of a media file, with a query or without. */
export const uploadFileUrlPattern = new RegExp(`\\.(?:${UPLOAD_AUDIO_EXTENSIONS.join('|')})(?:\\?|$)`, 'i');
