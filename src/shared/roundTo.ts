/**
 * Shifts the decimal point, rounds and shifts back: 1.25 to one decimal gives 1.3, but -1.25 gives
 * -1.2.
 */
export const roundTo = (decimals: number, value: number): number =>
  Math.round(value * 10 ** decimals) / 10 ** decimals;
