import type { ChatsMethods, ConversationMessage, PollNews, PollQuestion } from '@common/wire/chats';
import { allow, type Handlers, insist, type Session } from '../handlers';
import { type Access, takingPart, tell } from './access';
import { takesPart } from './chats';
import { chatsOf } from './state';

export const pollHandlers: Handlers<ChatsMethods> = {
  savePoll: allow('account', ({ pollQuestion, attachToId }, session) => {
    const { world, userId } = session;
    const { access, message } = asking(session, (other) => other.conversationMessageId === attachToId);
    insist(message.userAccountId === userId, 'Only who sent the message can ask in it');
    const options = pollQuestion.pollAnswerOptions.filter(({ answerText }) => answerText.trim());
    insist(pollQuestion.questionText.trim() && options.length > 1, 'A poll needs a question and two answers');
    const pollQuestionId = world.nextId('poll');
    const now = Date.now();
    const poll: PollQuestion = {
      ...pollQuestion,
      pollQuestionId,
      ...{ created: now, edited: now, createdById: userId, editedById: userId },
      pollAnswerOptions: options.map((option, orderIndex) => ({
        ...option,
        ...{ pollAnswerOptionId: world.nextId('pollAnswerOption'), pollQuestionId, orderIndex },
      })),
      pollAnswers: [],
    };
    message.resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
    access.chat.changed.set(attachToId, now);
    access.chat.edited = now;
    return publish(access, session, 'savePoll', poll, attachToId);
  }),

  pollById: allow('account', ({ pollQuestionId }, session) => ({
    pollQuestion: find(session, pollQuestionId).poll,
  })),

  answerPoll: allow('account', ({ pollAnswer }, session) => {
    const { world, userId } = session;
    const { access, message, poll } = find(session, pollAnswer.pollQuestionId);
    const { userAccountId, pollAnswerOptionId, checked } = pollAnswer;
    const { club, members } = access.chat;
    const isOwnChild = !!world.membership(club, userAccountId)?.guardianIds.includes(userId);
    const isIn = members.some((member) => member.userAccountId === userAccountId && takesPart(member));
    insist(userAccountId === userId || (isOwnChild && isIn), 'You can’t answer for this person');
    const isOption = poll.pollAnswerOptions.some(
      (option) => option.pollAnswerOptionId === pollAnswerOptionId,
    );
    insist(isOption, 'There is no such answer');

    const replaced = (answer: (typeof poll.pollAnswers)[number]) =>
      answer.userAccountId === userAccountId &&
      (answer.pollAnswerOptionId === pollAnswerOptionId || (!poll.allowMultipleAnswers && checked !== false));
    const others = poll.pollAnswers.filter((answer) => !replaced(answer));
    const now = Date.now();
    const pollAnswerId = world.nextId('pollAnswer');
    const { pollQuestionId } = poll;
    const answer = { pollAnswerId, pollQuestionId, pollAnswerOptionId, answeredById: userId, userAccountId };
    const changed: PollQuestion = {
      ...poll,
      edited: now,
      pollAnswers: checked === false ? others : [...others, { ...answer, edited: now }],
    };
    return publish(access, session, 'answerPoll', changed, message.conversationMessageId);
  }),
};

/** The message in which the person may answer, in one of their conversations. */
function asking(session: Session, isIt: (message: ConversationMessage) => boolean) {
  for (const chat of chatsOf(session.world).of(session.userId)) {
    const message = chatsOf(session.world).seenBy(chat, session.userId).find(isIt);
    if (message) return { access: takingPart(chat.record, session), message };
  }
  insist(false, 'There is no such message');
}

function find(session: Session, pollQuestionId: number) {
  const poll = chatsOf(session.world).polls.get(pollQuestionId);
  insist(poll, 'There is no such poll');
  const holds = ({ resourceTags, broadcastConversationMessage: sentToAll }: ConversationMessage) =>
    [...(resourceTags ?? []), ...(sentToAll?.resourceTags ?? [])].some(
      ({ targetType, targetId }) => targetType === 'POLL_QUESTION' && targetId === pollQuestionId,
    );
  return { poll, ...asking(session, holds) };
}

function publish(
  access: Access,
  session: Session,
  method: 'savePoll' | 'answerPoll',
  pollQuestion: PollQuestion,
  resourceId: number,
): PollNews {
  const { pollQuestionId } = pollQuestion;
  access.chats.polls.set(pollQuestionId, pollQuestion);
  const resourceTag = { targetType: 'POLL_QUESTION', targetId: pollQuestionId, resourceId };
  const news = { pollQuestion, resourceTag };
  tell(access, session, method, () => news);
  return news;
}
