/*
 * Lets people attach a poll to a chat message, read it and answer it. Each handler first opens the
 * message or poll for what it wants to do, and refuses bad input before it changes anything. Both
 * writes end in `publishPoll`, which stores the whole question, answers included, under its id and
 * then pushes it to the chat. What a person receives goes through `pollForReader` for that person,
 * so the stored question is never returned as it is.
 */
import { isInConversation } from '@common/conversations';
import type { ChatsMethods, PollAnswer, PollNews, PollQuestion } from '@common/wire/chats';
import { allow, type HandlerRequest, type Handlers, refuseUnless, type Session } from '../handlers';
import { pollForReader } from '../protection/written-about-members';
import { matchesId } from '../record-access';
import type { World } from '../world';
import {
  type ChatAccess,
  type FoundPoll,
  message as openMessage,
  poll as openPoll,
  pushToChat,
} from './access';
import type { ChatMember } from './chat-records';

export const pollHandlers: Handlers<ChatsMethods> = {
  savePoll: allow('account', ({ pollQuestion, attachToId }, session) => {
    const { access, message } = openMessage(session, attachToId, 'ask');
    // This comes before the message is touched, so that a refused poll leaves no tag or new change
    // time behind. The message and the chat then get the poll’s own creation time.
    const question = createPoll(pollQuestion, access, session);
    const { pollQuestionId, created } = question;
    message.resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
    access.chat.messageChangeTimes.set(message.conversationMessageId, created);
    access.chat.editedAt = created;
    return publishPoll(session, 'savePoll', { access, message, question });
  }),

  pollById: allow('account', ({ pollQuestionId }, session) => {
    const poll = openPoll(session, pollQuestionId, 'see');
    return { pollQuestion: pollForReader(session.world, poll, session.userId) };
  }),

  answerPoll: allow('account', ({ pollAnswer: requestedAnswer }, session) => {
    const { access, message, question } = openPoll(session, requestedAnswer.pollQuestionId, 'answer');
    const member = access.chat.members.find(({ userAccountId }) =>
      matchesId(requestedAnswer.userAccountId, userAccountId),
    );
    refuseUnless(member && canAnswerFor(member, access, session), 'You can’t answer for this person');
    const option = question.pollAnswerOptions.find(({ pollAnswerOptionId }) =>
      matchesId(requestedAnswer.pollAnswerOptionId, pollAnswerOptionId),
    );
    refuseUnless(option, 'We can’t find this answer');

    // A request without `checked` counts as choosing the option. Only an explicit false removes an
    // answer.
    const isChecked = requestedAnswer.checked !== false;
    const pollAnswers = replaceAnswer(session, question, {
      userAccountId: member.userAccountId,
      pollAnswerOptionId: option.pollAnswerOptionId,
      isChecked,
    });
    // An outdated request isn’t an error: nothing is stored or pushed, and the person gets the
    // poll as it stands.
    if (!pollAnswers) return describePoll(session.world, { access, message, question }, session.userId);

    const changedQuestion = { ...question, edited: Date.now(), pollAnswers };
    return publishPoll(session, 'answerPoll', { access, message, question: changedQuestion });
  }),
};

interface NewAnswer extends Pick<PollAnswer, 'userAccountId' | 'pollAnswerOptionId'> {
  /** False if somebody removes their answer. */
  isChecked: boolean;
}

/**
 * Adds a person’s new answer to the answers of a poll, or removes it. Returns undefined if the person has changed their
 * answer again since this request was made.
 */
function replaceAnswer(
  session: Session,
  question: PollQuestion,
  { userAccountId, pollAnswerOptionId, isChecked }: NewAnswer,
): PollAnswer[] | undefined {
  // If a poll allows one answer and somebody who chose option 5 now checks option 6,
  // `isOnlyAnswer` makes the answer for 5 give way. If they uncheck 6 instead, only an answer for
  // 6 is dropped and 5 stays. With multiple answers, checking 6 leaves 5 alone too.
  const isReplaced = (answer: PollAnswer) => {
    const isSameOption = answer.pollAnswerOptionId === pollAnswerOptionId;
    const isOnlyAnswer = isChecked && !question.allowMultipleAnswers;
    return answer.userAccountId === userAccountId && (isSameOption || isOnlyAnswer);
  };
  // Only answers that this request would replace can outdate it. Those of other people don’t
  // matter.
  const isOutdated = question.pollAnswers
    .filter(isReplaced)
    .some(({ edited, answeredById }) => session.isOlderThan(edited, answeredById));
  if (isOutdated) return undefined;

  const otherAnswers = question.pollAnswers.filter((answer) => !isReplaced(answer));
  if (!isChecked) return otherAnswers;

  // The two people can differ: if guardian 7 answers for child 12, `answeredById` is 7 and
  // `userAccountId` is 12. The time is that of the request, since later requests are compared with
  // it.
  const newAnswer: PollAnswer = {
    pollAnswerId: session.world.nextId('pollAnswer'),
    pollQuestionId: question.pollQuestionId,
    pollAnswerOptionId,
    answeredById: session.userId,
    userAccountId,
    edited: session.requestedAt,
  };
  return [...otherAnswers, newAnswer];
}

function createPoll(
  request: HandlerRequest<'savePoll'>['pollQuestion'],
  { chat }: ChatAccess,
  { world, userId }: Session,
): PollQuestion {
  const { questionText, allowMultipleAnswers, type } = request;
  // Blank options are dropped before the count and the numbering, so “Yes”, “ ”, “No” becomes a
  // valid poll with `orderIndex` 0 and 1.
  const options = request.pollAnswerOptions.filter(({ answerText }) => answerText.trim());
  const isComplete = !!questionText.trim() && options.length > 1;
  refuseUnless(isComplete, 'A poll needs a question and at least two answers');

  const pollQuestionId = world.nextId('poll');
  const now = Date.now();
  return {
    pollQuestionId,
    questionText,
    allowMultipleAnswers,
    type,
    dravoVoucherId: world.clubs.get(chat.club)?.dravoVoucherId ?? 0,
    created: now,
    edited: now,
    createdById: userId,
    editedById: userId,
    pollAnswerOptions: options.map(({ answerText, value, linked }, orderIndex) => ({
      pollAnswerOptionId: world.nextId('pollAnswerOption'),
      pollQuestionId,
      orderIndex,
      answerText,
      value,
      linked,
    })),
    pollAnswers: [],
  };
}

/** People answer for themselves, and for children who are in the conversation. */
function canAnswerFor(member: ChatMember, { chat }: ChatAccess, { world, userId }: Session): boolean {
  const { userAccountId } = member;
  // Guardianship is looked up in the chat’s own club. Without a membership there, the result is
  // false.
  const isOwnChild = !!world.membership(chat.club, userAccountId)?.guardianIds.includes(userId);
  // Being in the conversation is required in both cases, so people who aren’t in it can’t answer
  // for themselves either.
  return isInConversation(member) && (userAccountId === userId || isOwnChild);
}

/** Stores a new or changed poll, and shows it to everybody who can see its message. */
function publishPoll(session: Session, method: 'savePoll' | 'answerPoll', poll: FoundPoll): PollNews {
  const { access, message, question } = poll;
  access.chats.polls.set(question.pollQuestionId, question);
  pushToChat(access, session, method, (readerId) => describePoll(session.world, poll, readerId), message);
  return describePoll(session.world, poll, session.userId);
}

/** Returns a poll as a reader may see it, together with the message to which it belongs. */
function describePoll(world: World, poll: FoundPoll, readerId: number): PollNews {
  const resourceTag = {
    targetType: 'POLL_QUESTION',
    targetId: poll.question.pollQuestionId,
    resourceId: poll.message.conversationMessageId,
  };
  return { pollQuestion: pollForReader(world, poll, readerId), resourceTag };
}
