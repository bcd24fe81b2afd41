import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { CloseIcon, type IconProps } from './index.ts';

const attributesOf = (props: IconProps) => {
  const icon = render(<CloseIcon {...props} />).container.firstElementChild;
  return (...names: string[]) => names.map((name) => icon?.getAttribute(name));
};

test.each<[IconProps, width: string, height: string]>([
  [{}, '24', '24'],
  [{ size: 14 }, '14', '14'],
  [{ size: 14, width: 20 }, '20', '14'],
])('an icon with %o is %s by %s pixels', (props, width, height) => {
  expect(attributesOf(props)('data-icon', 'width', 'height')).toEqual(['close', width, height]);
});

test.each<[IconProps, hidden: string | null]>([
  [{}, 'true'],
  [{ 'aria-label': '' }, 'true'],
  [{ 'aria-label': 'Close' }, null],
  [{ 'aria-label': 'Close', 'aria-hidden': 'true' }, 'true'],
])('screen readers find an icon with %o: hidden is %s', (props, hidden) => {
  expect(attributesOf(props)('aria-hidden')).toEqual([hidden]);
});
