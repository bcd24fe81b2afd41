/** Pages reach no network, so the service fetches people's pictures and serves them below this path. */
export const AVATAR_PATH = '/avatar/';
export const LARGEST_AVATAR = 512;

/** `digest` is the MD5 of the person's e-mail address. */
export const avatarPath = (digest: string, pixels: number): string =>
  `${AVATAR_PATH}${digest}?d=404&s=${Math.min(LARGEST_AVATAR, Math.round(pixels))}`;
