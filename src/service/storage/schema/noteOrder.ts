/** Tells a transcript by its stored length, so that a long one is not read. */
export const HAS_TRANSCRIPT_SQL = `
  CASE WHEN octet_length(transcript) > 2 THEN 1 WHEN COALESCE(transcript, '') IN ('', '[]') THEN 0 ELSE 1 END`;

/**
 * When a note happened: a recording keeps its place whatever is done to it later, a typed note moves up with each edit.
 * What is no date sorts last. `idx_notes_list` holds this expression, so a change to it needs an index of a new name;
 * the trimmed letters are those of "now", a time that no index can hold.
 */
export const NOTE_WHEN_SQL = `
  IFNULL(datetime(ltrim(
    CASE WHEN note_type IN ('meeting', 'upload') OR ${HAS_TRANSCRIPT_SQL} THEN created_at ELSE updated_at END, 'nNsS')), '')`;
