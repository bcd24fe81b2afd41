/** How many items a sorted list begins with that hold; after the first that doesn't, none may. Looks at a few of them only. */
export function countLeading<Item>(sorted: ArrayLike<Item>, holds: (item: Item) => boolean): number {
  let [low, high] = [0, sorted.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(sorted[middle] as Item)) low = middle + 1;
    else high = middle;
  }
  return low;
}
