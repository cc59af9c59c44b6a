import type { ConversationMessage, PollAnswer, PollAnswerOption, PollQuestion } from '@common/wire/chats';

/** The id of the poll in a message. If it was sent to many people, only the original message may contain this id. */
export function pollIdOf(
  message: Pick<ConversationMessage, 'resourceTags' | 'broadcastConversationMessage'>,
): number | undefined {
  const { resourceTags, broadcastConversationMessage: originalMessage } = message;
  const tags = resourceTags?.length ? resourceTags : originalMessage?.resourceTags;
  const pollTag = tags?.find(({ targetType }) => targetType === 'POLL_QUESTION');
  return pollTag?.targetId;
}

/**
 * Whether a message contains this poll, or is the message with this id. The id is 0 if only the poll is known, and
 * messages that haven't been sent yet also have the id 0.
 */
export function isMessageWithPoll(
  message: ConversationMessage,
  conversationMessageId: number,
  pollId: number,
): boolean {
  const hasSameId = conversationMessageId > 0 && message.conversationMessageId === conversationMessageId;
  const hasSamePoll = pollIdOf(message) === pollId;
  return hasSameId || hasSamePoll;
}

/** Adds an answer to a poll. If only one answer is allowed, it replaces the person's previous answer. */
export function applyPollAnswer(poll: PollQuestion, newAnswer: PollAnswer): PollQuestion {
  const isReplaced = (answer: PollAnswer) => {
    const isSamePerson = answer.userAccountId === newAnswer.userAccountId;
    const isSameOption = answer.pollAnswerOptionId === newAnswer.pollAnswerOptionId;
    return isSamePerson && (isSameOption || !poll.allowMultipleAnswers);
  };
  const otherAnswers = poll.pollAnswers.filter((answer) => !isReplaced(answer));
  const isRemoved = newAnswer.checked === false;
  return { ...poll, pollAnswers: isRemoved ? otherAnswers : [...otherAnswers, newAnswer] };
}

/**
 * Calculates each option's share of the answers, and marks the options that the person can take back. These are the
 * person's own answers, and their answers for children who are still in the chat.
 */
export function checkIfAnswered(
  poll: PollQuestion,
  userAccountId: number,
  childIds: readonly number[],
): PollQuestion {
  const pollAnswers = poll.pollAnswers.map((answer) => markFamilyAnswer(answer, userAccountId));
  const canUndo = (answer: PollAnswer) =>
    answer.userAccountId === userAccountId ||
    (!!answer.dependantAnswer && childIds.includes(answer.userAccountId));
  const pollAnswerOptions = poll.pollAnswerOptions.map((option) => {
    const answers = answersForOption(option, pollAnswers);
    const answerPercentage = calculateShare(answers, pollAnswers);
    return { ...option, answerPercentage, checked: answers.some(canUndo) };
  });
  return { ...poll, pollAnswers, pollAnswerOptions };
}

/** Notes in an answer whether the user has given it, for themselves or for one of their children. */
function markFamilyAnswer(answer: PollAnswer, userAccountId: number): PollAnswer {
  const isByUser = answer.answeredById === userAccountId;
  const isForUser = answer.userAccountId === userAccountId;
  return { ...answer, dependantAnswer: isByUser && !isForUser, currentUserAnswer: isByUser && isForUser };
}

/** The share of these answers among all answers of a poll, from 0 to 1. It is rounded to one decimal place. */
function calculateShare(answers: readonly PollAnswer[], allAnswers: readonly PollAnswer[]): number {
  const totalCount = countAnswers(allAnswers);
  if (!totalCount) return 0;

  const shareInTenths = Math.round((10 * countAnswers(answers)) / totalCount);
  return shareInTenths / 10;
}

const countAnswers = (answers: readonly PollAnswer[]) =>
  answers.filter(({ answeredById }) => answeredById).length;

export function answersForOption(
  { pollAnswerOptionId }: PollAnswerOption,
  answers: readonly PollAnswer[],
): PollAnswer[] {
  return answers.filter((answer) => answer.pollAnswerOptionId === pollAnswerOptionId);
}

/** Chooses the newer one of two versions of a poll. On a weak connection, an old version may arrive last. */
export function newerPoll(currentPoll: PollQuestion | undefined, receivedPoll: PollQuestion): PollQuestion {
  const isSamePoll = currentPoll?.pollQuestionId === receivedPoll.pollQuestionId;
  const isOutdated = isSamePoll && currentPoll.edited > receivedPoll.edited;
  return isOutdated ? currentPoll : receivedPoll;
}
