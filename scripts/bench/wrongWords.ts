/** The model writes them as it likes, so they don't count, nor does what only a number in words has: "hundred and two". */
const NUMBER =
  /^(\d.*|zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|\w+teen|(twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|double|dollars|percent|(?:four|fif|six|seven|eigh|nine|ten|eleven|twelf)(?:teen)?th|first|second|third)$/;
/** One word written in two ways is no mistake. The model spells as Americans do. */
const OTHER_FORMS: Readonly<Record<string, string>> = {
  mister: 'mr',
  doctor: 'dr',
  neighbours: 'neighbors',
  travelled: 'traveled',
  harbour: 'harbor',
};

export function wordsOf(text: string): string[] {
  const spoken = text.toLowerCase().replaceAll('’', "'");
  const words = spoken.match(/[\p{L}\p{N}]+(?:['.,]?[\p{L}\p{N}]+)*/gu) ?? [];
  const isNumber = (index: number) => NUMBER.test(words[index] ?? '');
  return words
    .filter((word, index) => {
      if (isNumber(index)) return false;
      const joinsNumbers = word === 'and' && isNumber(index - 1);
      return !(isNumber(index + 1) && (joinsNumbers || word === 'the'));
    })
    .map((word) => OTHER_FORMS[word] ?? word);
}

/** The fewest words to change, add or take away that make one text of the other. */
export function wrongWords(expected: string, heard: string): number {
  const words = wordsOf(heard);
  let row = Array.from({ length: words.length + 1 }, (_, index) => index);
  for (const [line, word] of wordsOf(expected).entries()) {
    const next = [line + 1];
    for (const [column, other] of words.entries()) {
      const [above = 0, diagonal = 0, left = 0] = [row[column + 1], row[column], next[column]];
      next.push(Math.min(above + 1, left + 1, diagonal + Number(word !== other)));
    }
    row = next;
  }
  return row.at(-1) ?? 0;
}
