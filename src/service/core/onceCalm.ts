/** Between its steps a dictation looks as if there were none, and what it has to tell stands for some seconds. */
const CALM_SECONDS = 10;

/** Acts once nothing has been busy for a while. Answers what gives it up. */
export function onceCalm(isBusy: () => boolean, act: () => void): () => void {
  let calmSeconds = 0;
  const patience = setInterval(() => {
    calmSeconds = isBusy() ? 0 : calmSeconds + 1;
    if (calmSeconds < CALM_SECONDS) return;
    clearInterval(patience);
    act();
  }, 1000).unref();
  return () => clearInterval(patience);
}
