/** One after the other; a failure does not stop the rest. Answers how many went through. */
export async function countDone<Item>(
  items: readonly Item[],
  change: (item: Item) => Promise<{ success: boolean }>,
): Promise<number> {
  let done = 0;
  for (const item of items) if ((await change(item).catch(() => null))?.success) done += 1;
  return done;
}
