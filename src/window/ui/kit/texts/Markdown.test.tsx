import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { Markdown } from './Markdown.tsx';

afterEach(cleanup);

it.each([
  ['markup', 'A <img src=x onerror=alert(1)> tag', 'A <img src=x onerror=alert(1)> tag'],
  ['a picture', '![A chart](https://example.com/?secret=1)', 'A chart'],
  ['a script link', '[Press](javascript:alert(1))', 'Press'],
  ['a link to a file', '[Open](file:///etc/passwd) [this](/media/1)', 'Open this'],
  ['a mention', '[Ada](mention:ada@example.com)', 'Ada'],
])('shows %s as plain text', (_kind, content, text) => {
  const { container } = render(<Markdown content={content} />);
  expect(container.textContent).toBe(text);
  expect(container.querySelector('a, img')).toBeNull();
});

it('keeps the lines of a paragraph apart', () => {
  const { container } = render(<Markdown content={'Best *regards*,\nAda  \nLeeds\n\n- one\n  more'} />);
  expect([...container.querySelectorAll('p, li')].map(({ innerHTML }) => innerHTML)).toEqual([
    'Best <em>regards</em>,<br>\nAda<br>\nLeeds',
    'one<br>\nmore',
  ]);
});

it('ends bold words without a blank where nobody writes one, and crosses out no range', () => {
  const { container } = render(<Markdown content="**负责人：**李雷，~~周三（下午）~~周四，3~5天，10~20万" />);
  expect(container.querySelector('p')?.innerHTML).toBe(
    '<strong>负责人：</strong>李雷，<del>周三（下午）</del>周四，3~5天，10~20万',
  );
});

it('opens a web link outside, and keeps the footnotes of two answers apart', () => {
  const service = fakeService();
  onTestFinished(service.stop);
  const content = '[Site](https://example.com/)[^1]\n\n[^1]: A source';
  const { container } = render(
    <>
      <Markdown content={content} />
      <Markdown content={content} />
    </>,
  );
  const ids = [...container.querySelectorAll('[id]')].map(({ id }) => id);
  expect(new Set(ids).size).toBe(6);
  for (const link of container.querySelectorAll('sup > a')) {
    expect(ids).toContain(link.getAttribute('aria-describedby'));
    expect(ids).toContain(link.getAttribute('href')?.slice(1));
  }
  for (const link of container.firstElementChild?.querySelectorAll('a') ?? []) fireEvent.click(link);
  expect(service.calls).toEqual([['openExternal', 'https://example.com/']]);
});
