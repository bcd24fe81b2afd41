/**
 * An identity may come from another device, and a file must get its name on every system. A plain number is left to the
 * files of earlier versions.
 */
export const asFileName = (identity: string): string =>
  encodeURIComponent(identity).replace(
    /[.*]|^\d(?=\d*$)/g,
    (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`,
  );
