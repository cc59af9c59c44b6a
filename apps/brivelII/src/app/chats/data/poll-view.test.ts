/*
 * Checks the pure functions that apply answers to a poll, work out what to mark and match messages
 * with polls. Small builders create partial objects that are cast to the full types, so they hold
 * little more than the fields these functions read. Most expectations go through one helper that
 * reduces a poll to a pair per option: whether it is marked, and its share.
 */
import type { ConversationMessage, PollAnswer, PollQuestion } from '@common/wire/chats';
import { expect, test } from 'vitest';
import { applyPollAnswer, checkIfAnswered, isMessageWithPoll, pollIdOf } from './poll-view';

const me = 1;

/**
 * Without a third argument, people answer for themselves. `answer(1, 7, me)` is an answer for
 * member 7 that the user gave.
 */
const answer = (pollAnswerOptionId: number, userAccountId: number, answeredById = userAccountId) =>
  ({ pollAnswerId: -1, pollQuestionId: 1, pollAnswerOptionId, userAccountId, answeredById }) as PollAnswer;

const poll = (pollAnswers: PollAnswer[], allowMultipleAnswers = false) =>
  ({
    allowMultipleAnswers,
    pollAnswers,
    pollAnswerOptions: [1, 2].map((pollAnswerOptionId) => ({ pollAnswerOptionId })),
  }) as PollQuestion;

const marks = (asked: PollQuestion, children: number[] = []) =>
  checkIfAnswered(asked, me, children).pollAnswerOptions.map((option) => [
    option.checked,
    option.answerPercentage,
  ]);

// Shares are rounded to tenths and needn't add up to 1: three of four is 7.5 tenths and becomes
// 0.8, while one of four is 2.5 tenths and becomes 0.3. Without answers, the share is 0 instead of
// a division by zero.
test.each([
  [
    'three and one of four',
    poll([2, 3, 4].map((id) => answer(1, id)).concat(answer(2, 5)), true),
    [0.8, 0.3],
  ],
  ['one in all', poll([answer(1, 2)]), [1, 0]],
  ['none', poll([]), [0, 0]],
])('calculates the share of each option: %s', (_, asked, shares) => {
  expect(marks(asked)).toEqual(shares.map((share) => [false, share]));
});

test('replaces the answer, or adds to it if several are allowed', () => {
  const first = [answer(1, me), answer(1, 2)];
  expect(marks(applyPollAnswer(poll(first), answer(2, me)))).toEqual([
    [false, 0.5],
    [true, 0.5],
  ]);
  expect(marks(applyPollAnswer(poll(first, true), answer(2, me))).map(([checked]) => checked)).toEqual([
    true,
    true,
  ]);
  // `checked: false` takes an answer back: the old one is filtered out and nothing is added.
  const back = { ...answer(1, me), checked: false };
  expect(marks(applyPollAnswer(poll(first), back)).map(([checked]) => checked)).toEqual([false, false]);
});

test('marks answers that the person gave for a child in the chat, but not those that the child gave', () => {
  const asked = poll([answer(1, 7, me), answer(2, 8)]);
  expect(marks(asked, [7, 8]).map(([checked]) => checked)).toEqual([true, false]);
  // The child has left the chat. A tap would now be the person's own answer, so the option isn't marked.
  expect(marks(asked, [8]).map(([checked]) => checked)).toEqual([false, false]);
});

test('finds the poll of a message that was sent to many people', () => {
  const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: 5 }];
  const sentToAll = { resourceTags } as ConversationMessage;
  // The empty tag list must count as absent, or the original message would never be searched.
  expect(pollIdOf({ resourceTags: [], broadcastConversationMessage: sentToAll })).toBe(5);
  expect(pollIdOf({ resourceTags })).toBe(5);
});

test('doesn’t take a message that hasn’t been sent yet for the message of a poll', () => {
  const unsentMessage = { conversationMessageId: 0, resourceTags: [] } as unknown as ConversationMessage;
  const poll = [{ targetType: 'POLL_QUESTION', targetId: 5 }];
  // Both ids are 0 here, so a plain comparison would match every unsent message.
  expect(isMessageWithPoll(unsentMessage, 0, 5)).toBe(false);
  expect(isMessageWithPoll({ ...unsentMessage, conversationMessageId: 7 }, 7, 5)).toBe(true);
  expect(isMessageWithPoll({ ...unsentMessage, resourceTags: poll } as ConversationMessage, 0, 5)).toBe(true);
});
