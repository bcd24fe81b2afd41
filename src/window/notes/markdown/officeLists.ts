// The mail programs of offices write a list as paragraphs, each with its mark and a row of blanks.

const MARK = /^(?:[·•◦▪§o\uf0a7\uf0b7–-]|(\d+)[.)])$/;

interface OpenList {
  list: HTMLElement;
  /** How far its items are set in. */
  margin: number;
}

function textsOf(element: Element): Text[] {
  const walker = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}

/** Takes the mark away. Answers it, or null for any other paragraph. */
function takeMark(paragraph: Element): RegExpExecArray | null {
  const texts = textsOf(paragraph);
  const at = texts.findIndex(({ data }) => data.trim());
  const mark = MARK.exec(texts[at]?.data.trim() ?? '');
  const blanks = texts[at + 1]?.data;
  if (!mark || !blanks?.includes('\u00a0') || blanks.trim()) return null;
  for (const text of texts.slice(0, at + 2)) text.remove();
  return mark;
}

export function readOfficeLists(page: Document): void {
  let open: OpenList[] = [];
  for (const paragraph of page.querySelectorAll('p')) {
    const mark = takeMark(paragraph);
    if (!mark) continue;
    const margin = Number.parseFloat(paragraph.style.marginLeft) || 0;
    const isNext = open[0]?.list.nextElementSibling === paragraph;
    const kind = mark[1] ? 'ol' : 'ul';
    const goesOn = (one: OpenList) =>
      one.margin < margin || (one.margin === margin && one.list.localName === kind);
    open = isNext ? open.filter(goesOn) : [];
    let innermost = open.at(-1);
    if (!innermost || innermost.margin < margin) {
      const list = page.createElement(kind);
      if (mark[1]) list.setAttribute('start', mark[1]);
      if (innermost) innermost.list.lastElementChild?.append(list);
      else paragraph.before(list);
      innermost = { list, margin };
      open.push(innermost);
    }
    const item = page.createElement('li');
    innermost.list.append(item);
    item.append(paragraph);
  }
}
