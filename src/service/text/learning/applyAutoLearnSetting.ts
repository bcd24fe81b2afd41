/** Every window tells its setting at its start, which changes nothing most of the time. */
export const applyAutoLearnSetting = (
  current: boolean,
  incoming: unknown,
): { changed: boolean; enabled: boolean } => {
  const enabled = Boolean(incoming);
  return { changed: enabled !== current, enabled };
};
