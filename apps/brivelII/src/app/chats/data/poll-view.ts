import type { ConversationMessage, PollAnswer, PollAnswerOption, PollQuestion } from '@common/wire/chats';

/** The id of the poll in a message. If it was sent to many people, only the original message may contain this id. */
export function pollIdOf({
  resourceTags,
  broadcastConversationMessage: sentToAll,
}: Pick<ConversationMessage, 'resourceTags' | 'broadcastConversationMessage'>): number | undefined {
  const tags = resourceTags?.length ? resourceTags : sentToAll?.resourceTags;
  return tags?.find(({ targetType }) => targetType === 'POLL_QUESTION')?.targetId;
}

/** Adds an answer to a poll. If only one answer is allowed, it replaces the person's previous answer. */
export function applyPollAnswer(poll: PollQuestion, answer: PollAnswer): PollQuestion {
  const isReplaced = (other: PollAnswer) =>
    other.userAccountId === answer.userAccountId &&
    (other.pollAnswerOptionId === answer.pollAnswerOptionId || !poll.allowMultipleAnswers);
  const others = poll.pollAnswers.filter((other) => !isReplaced(other));
  return { ...poll, pollAnswers: answer.checked === false ? others : [...others, answer] };
}

/**
 * Calculates each option's share of the answers, and marks the options that the person has chosen. An option is marked
 * only if the person can undo it: if it is their own answer, or that for a child who is still in the chat.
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
    const answers = answersForOption(option, pollAnswers);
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

export function answersForOption(
  { pollAnswerOptionId }: PollAnswerOption,
  answers: readonly PollAnswer[],
): PollAnswer[] {
  return answers.filter((answer) => answer.pollAnswerOptionId === pollAnswerOptionId);
}

/** The newer one of two versions of a poll. On a weak connection, an old version may arrive last. */
export function newerPoll(known: PollQuestion | undefined, news: PollQuestion): PollQuestion {
  return known?.pollQuestionId === news.pollQuestionId && known.edited > news.edited ? known : news;
}
