/** The most items that two lists have in one order, as pairs of their places. `isSame` compares a place of each. */
export function sharedInOrder(
  rows: number,
  columns: number,
  isSame: (row: number, column: number) => boolean,
): Array<[row: number, column: number]> {
  const width = columns + 1;
  const counts = new Uint16Array((rows + 1) * width);
  const countFrom = (row: number, column: number) => counts[row * width + column] ?? 0;
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      counts[row * width + column] = isSame(row, column)
        ? countFrom(row + 1, column + 1) + 1
        : Math.max(countFrom(row + 1, column), countFrom(row, column + 1));
    }
  }
  const pairs: Array<[number, number]> = [];
  for (let [row, column] = [0, 0]; row < rows && column < columns; ) {
    if (isSame(row, column)) pairs.push([row++, column++]);
    else if (countFrom(row + 1, column) >= countFrom(row, column + 1)) row++;
    else column++;
  }
  return pairs;
}
