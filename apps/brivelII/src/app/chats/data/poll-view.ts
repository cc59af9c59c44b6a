import type { ConversationMessage, PollAnswer, PollAnswerOption, PollQuestion } from '@common/wire/chats';

/** The poll that a message asks. One that went to many may be named only in the message that they all got. */
export function pollIdOf({
  resourceTags,
  broadcastConversationMessage: sentToAll,
}: Pick<ConversationMessage, 'resourceTags' | 'broadcastConversationMessage'>): number | undefined {
  const tags = resourceTags?.length ? resourceTags : sentToAll?.resourceTags;
  return tags?.find(({ targetType }) => targetType === 'POLL_QUESTION')?.targetId;
}

/** What an answer changes: in a poll with one answer each, a new one takes the place of the one before. */
export function withAnswer(poll: PollQuestion, answer: PollAnswer): PollQuestion {
  const isReplaced = (other: PollAnswer) =>
    other.userAccountId === answer.userAccountId &&
    (other.pollAnswerOptionId === answer.pollAnswerOptionId || !poll.allowMultipleAnswers);
  const others = poll.pollAnswers.filter((other) => !isReplaced(other));
  return { ...poll, pollAnswers: answer.checked === false ? others : [...others, answer] };
}

/**
 * The poll with the person's own answers, and those for others, marked, and each option's share of all answers.
 * A tick is there to be taken away, so it needs the person's own answer or that for a child who is still asked.
 */
export function checkIfAnswered(
  poll: PollQuestion,
  userAccountId: number,
  children: readonly number[],
): PollQuestion {
  const pollAnswers = poll.pollAnswers.map((answer) => {
    const isByUser = answer.answeredById === userAccountId;
    const isForUser = answer.userAccountId === userAccountId;
    return { ...answer, dependantAnswer: isByUser && !isForUser, currentUserAnswer: isByUser && isForUser };
  });
  const all = pollAnswers.filter(({ answeredById }) => answeredById).length;
  const pollAnswerOptions = poll.pollAnswerOptions.map((option) => {
    const answers = answersTo(option, pollAnswers);
    const count = answers.filter(({ answeredById }) => answeredById).length;
    return {
      ...option,
      answerPercentage: all ? Math.round((10 * count) / all) / 10 : 0,
      checked: answers.some(
        (answer) =>
          answer.userAccountId === userAccountId ||
          (answer.dependantAnswer && children.includes(answer.userAccountId)),
      ),
    };
  });
  return { ...poll, pollAnswers, pollAnswerOptions };
}

export function answersTo(
  { pollAnswerOptionId }: PollAnswerOption,
  answers: readonly PollAnswer[],
): PollAnswer[] {
  return answers.filter((answer) => answer.pollAnswerOptionId === pollAnswerOptionId);
}

/** What was answered a second time, on a weak line, may come after newer answers. */
export function latestPoll(known: PollQuestion | undefined, news: PollQuestion): PollQuestion {
  return known?.pollQuestionId === news.pollQuestionId && known.edited > news.edited ? known : news;
}
