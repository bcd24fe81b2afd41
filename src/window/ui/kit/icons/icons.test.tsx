/*
 * Renders icons and reads the attributes that end up in the page: size, visibility to screen
 * readers, name and fill. The name test goes over whatever the index exports, so a new icon is
 * covered without a line here.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import * as icons from './index.ts';

type IconProps = icons.IconProps;

const attributesOf = (props: IconProps) => {
  const icon = render(<icons.CloseIcon {...props} />).container.firstElementChild;
  return (...names: string[]) => names.map((name) => icon?.getAttribute(name));
};

test.each<[IconProps, width: string, height: string]>([
  [{}, '24', '24'],
  [{ size: 14 }, '14', '14'],
  [{ size: 14, width: 20 }, '20', '14'],
])('an icon with %o is %s by %s pixels', (props, width, height) => {
  expect(attributesOf(props)('data-icon', 'width', 'height')).toEqual(['close', width, height]);
});

// An empty label counts as none, and a caller's own aria-hidden wins over the one worked out from
// the label.
test.each<[IconProps, hidden: string | null]>([
  [{}, 'true'],
  [{ 'aria-label': '' }, 'true'],
  [{ 'aria-label': 'Close' }, null],
  [{ 'aria-label': 'Close', 'aria-hidden': 'true' }, 'true'],
])('screen readers find an icon with %o: hidden is %s', (props, hidden) => {
  expect(attributesOf(props)('aria-hidden')).toEqual([hidden]);
});

test('each icon carries the name that it has in the code', () => {
  // What is left after createIcon must all be icons; exported types do not exist at run time.
  const { createIcon, ...all } = icons;
  // ArchiveBoxIcon loses its Icon, gets a dash before each capital but the first, and ends as
  // archive-box.
  const inCode = Object.keys(all).map((name) =>
    name
      .replace(/Icon$/, '')
      .replace(/(?!^)[A-Z]/g, '-$&')
      .toLowerCase(),
  );
  expect(Object.values(all).map((Icon) => Icon.displayName)).toEqual(inCode);
});

test.each([
  ['a dot is filled', icons.DotIcon, null],
  ['a folder stays an outline', icons.FolderIcon, 'none'],
])('%s when its caller asks for a fill', (_what, Icon, ownFill) => {
  const icon = render(<Icon fill="currentColor" />).container.firstElementChild;
  // The svg takes the caller's fill in both cases. The group inside decides: without a fill of its
  // own it inherits that, and with none it blocks it.
  const fills = [icon, icon?.firstElementChild].map((element) => element?.getAttribute('fill'));
  expect(fills).toEqual(['currentColor', ownFill]);
});
