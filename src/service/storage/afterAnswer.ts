/** A window that asked for a change has its answer before it hears of the change like all others. */
export const afterAnswer = (tell: () => void): void => void setImmediate(tell);
