/*
 * Checks how the figures of emails are fetched and evaluated. The first test runs
 * BrivelMailService against a fake websocket and a fake clock, to see which emails it requests
 * again. The others call the functions of mail-lists directly with partial emails and events.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { BrivelMailService } from '@app/shared/data/brivel-mail.service';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { ForwardedEmail } from '@common/wire/manage-club';
import { afterEach, expect, it, test, vi } from 'vitest';
import { complaintRate, countOpens, figuresState, recipientLists } from './mail-lists';

/**
 * The time of sending defaults to the moment of the call, so a case sets it only if the age of the
 * email matters.
 */
const email = (fields: Partial<ForwardedEmail>) => ({ sent: Date.now(), ...fields }) as ForwardedEmail;

// The first test replaces the clock. Without this reset, the later ones would run on its stopped
// time.
afterEach(() => void vi.useRealTimers());

it('reads the delivery log once in three minutes, for all emails together', async () => {
  vi.useFakeTimers();
  // Answers with one event for each requested id and repeats that id in the event, so the results
  // show whose events came back and in which order.
  const request = vi.fn(async (_: string, { brivelUuids }: { brivelUuids: string[] }) => ({
    stats: { events: [{ items: brivelUuids.map((tag) => ({ id: tag, event: 'opened', tags: [tag] })) }] },
  }));
  TestBed.configureTestingModule({
    providers: [
      { provide: WebsocketService, useValue: { request } },
      { provide: LanguageService, useValue: { text: (key: string) => key } },
    ],
  });
  const mails = TestBed.inject(BrivelMailService);
  const [a, b, c] = ['a', 'b', 'c'].map((brivelUuid, at) => email({ forwardedEmailId: at + 1, brivelUuid }));
  const namesIn = async (asked: (ForwardedEmail | undefined)[]) =>
    (await mails.statsScanner(asked.flatMap((one) => one ?? [])))?.map(({ items }) => items?.[0]?.id);

  expect(await namesIn([b])).toEqual(['b']);
  // Only a and c are requested now, and the events of b, which are already known, come first. The
  // third call needs no request and follows the order of the question.
  expect(await namesIn([a, b, c])).toEqual(['b', 'a', 'c']);
  expect(await namesIn([a, b, c])).toEqual(['a', 'b', 'c']);
  expect(request.mock.calls.map(([, { brivelUuids }]) => brivelUuids)).toEqual([['b'], ['a', 'c']]);
  // One millisecond more than three minutes, so b has to be requested again.
  vi.advanceTimersByTime(180_001);
  await namesIn([b]);
  expect(request).toHaveBeenCalledTimes(3);
  // An email without a brivelUuid gives an empty list and causes no request.
  expect(await mails.getEmailEventStats(email({ forwardedEmailId: 9 }))).toEqual([]);
  expect(request).toHaveBeenCalledTimes(3);
});

// The last counting decides. Two hours ago is outside the half hour and less than five days after
// sending, so the figures are "old". Day 84 before now is six days after day 90, which is enough
// for "counted".
test.each<[string, Partial<ForwardedEmail>, string]>([
  ['counted by the server', { targetSends: 4 }, 'counted'],
  ['read ten minutes ago', { statsLastScanned: Date.now() - 600_000 }, 'counted'],
  ['read too early', { sent: Date.now() - DAY_MS, statsLastScanned: Date.now() - 2 * HOUR_MS }, 'old'],
  [
    'read six days after',
    { sent: Date.now() - 90 * DAY_MS, statsLastScanned: Date.now() - 84 * DAY_MS },
    'counted',
  ],
  ['never read in a month', { sent: Date.now() - 30 * DAY_MS }, 'none'],
])('knows the figures of an email %s', (_, fields, state) => {
  expect(figuresState(email(fields))).toBe(state);
});

it('never counts more people than there are, and doesn’t divide by zero', () => {
  expect(countOpens(email({ webhookOpens: 12, recipientCount: 10 }))).toEqual({ count: 10, share: 100 });
  expect(countOpens(email({ webhookOpens: 0, recipientCount: 0 }))).toEqual({ count: 0, share: 0 });
  // 100 * 1 / 200 is 0.5, written as "0.500", and one final zero is cut off. Zero therefore
  // becomes "0.00".
  expect(complaintRate(email({ webhookSpamComplaints: 1, webhookDelivered: 200 }))).toBe('0.50');
  expect(complaintRate(email({ webhookSpamComplaints: 0, webhookDelivered: 0 }))).toBe('0.00');
});

it('lists each person once, by what happened to the email', () => {
  const item = (userAccountId: number, event: string, more = {}) => ({
    id: `${userAccountId}${event}`,
    timestamp: 1,
    tags: [],
    userAccountId,
    event,
    ...more,
  });
  const items = [
    item(1, 'delivered'),
    item(1, 'opened', { opened: true }),
    item(1, 'opened', { opened: true }),
    item(2, 'failed', { failed: true, reason: 'generic' }),
    item(3, 'failed', { failed: true, reason: 'suppress-bounce' }),
  ];
  const people = (hasTarget: boolean) =>
    Object.values(recipientLists(items, hasTarget)).map((list) =>
      list.map(({ userAccountId }) => userAccountId),
    );
  // The lists come in the order Sent, Opens, Bounced, NotSent, Complaints. Person 3 has a reason
  // that begins with "suppress-", and so is in NotSent with a target, but in both Sent and Bounced
  // without one.
  expect(people(true)).toEqual([[1, 2], [1], [2], [3], []]);
  expect(people(false)).toEqual([[1, 2, 3], [1], [2, 3], [], []]);
});
