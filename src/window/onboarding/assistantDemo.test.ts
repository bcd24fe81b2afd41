import { expect, it, onTestFinished } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { answerDemoCommand, buildAssistantDemoRequest } from './assistantDemo.ts';

it('quotes the e-mail under the request, and names its sender', () => {
  const request = buildAssistantDemoRequest('Say yes', {
    senderName: ' Ana Ruiz',
    subject: 'Tea?',
    body: 'Soon?',
  });
  expect(request).toMatch(
    /^Say yes\n\nContext .*\nFrom: {2}Ana Ruiz\nSubject: Tea\?\nSoon\?\n\n.* Address Ana by name/,
  );
});

it('ends in an error that says why when there is no model', async () => {
  onTestFinished(fakeService().stop);
  const events: unknown[] = [];
  await answerDemoCommand({ text: 'Say yes', attachment: null }, (event) => events.push(event));
  expect(events.at(-1)).toEqual({ status: 'error', message: expect.stringMatching(/model/i) });
});
