/** While one run is under way, every further call gets that run's outcome instead of starting another. */
export function singleFlight<Arguments extends unknown[], Result>(
  run: (...args: Arguments) => Promise<Result>,
): (...args: Arguments) => Promise<Result> {
  let flight: Promise<Result> | null = null;
  return (...args) => {
    flight ??= run(...args).finally(() => {
      flight = null;
    });
    return flight;
  };
}
