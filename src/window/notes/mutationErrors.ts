const MUTATION_ERROR_KEYS = new Map<unknown, string>([
  ['Folder name is required', 'notes.mutationErrors.folderNameRequired'],
  ['A folder with that name already exists', 'notes.mutationErrors.folderAlreadyExists'],
  ['Folder not found', 'notes.mutationErrors.folderNotFound'],
  ['Cannot delete default folders', 'notes.mutationErrors.defaultFolderImmutable'],
  ['Cannot rename default folders', 'notes.mutationErrors.defaultFolderImmutable'],
  ['Space not found', 'notes.mutationErrors.spaceNotFound'],
  ['shared_folder_admin_only', 'notes.mutationErrors.sharedFolderAdminOnly'],
]);

const SHARING_ERROR_KEYS = new Map<unknown, string>([
  ['locked', 'notes.sharing.errors.syncOff'],
  ['signed_out', 'notes.sharing.errors.syncOff'],
  ['unavailable', 'notes.sharing.errors.syncOff'],
  ['already_shared', 'notes.sharing.errors.alreadyShared'],
]);

/** The text for the service's refusal of a change to a folder, or of a move. */
export const mutationErrorKey = (error: string | undefined): string =>
  MUTATION_ERROR_KEYS.get(error) ?? 'notes.mutationErrors.generic';

export const sharingErrorKey = (code: string | undefined): string =>
  SHARING_ERROR_KEYS.get(code) ?? 'notes.sharing.errors.generic';
