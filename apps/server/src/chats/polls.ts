import type { ChatsMethods, PollAnswer, PollNews, PollQuestion } from '@common/wire/chats';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { matchesId } from '../record-access';
import { type ChatAccess, message, poll, pushToChat } from './access';
import { isInChat } from './chats';

export const pollHandlers: Handlers<ChatsMethods> = {
  savePoll: allow('account', ({ pollQuestion: asked, attachToId }, session) => {
    const { world, userId } = session;
    const { access, message: holder } = message(session, attachToId, 'ask');
    const { questionText, allowMultipleAnswers, type } = asked;
    const options = asked.pollAnswerOptions.filter(({ answerText }) => answerText.trim());
    refuseUnless(
      questionText.trim() && options.length > 1,
      'A poll needs a question and at least two answers',
    );
    const pollQuestionId = world.nextId('poll');
    const now = Date.now();
    const question: PollQuestion = {
      pollQuestionId,
      questionText,
      allowMultipleAnswers,
      type,
      dravoVoucherId: world.clubs.get(access.chat.club)?.dravoVoucherId ?? 0,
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
    holder.resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
    access.chat.messageChangeTimes.set(holder.conversationMessageId, now);
    access.chat.editedAt = now;
    return publish(access, session, 'savePoll', question, holder.conversationMessageId);
  }),

  pollById: allow('account', ({ pollQuestionId }, session) => ({
    pollQuestion: poll(session, pollQuestionId, 'see').question,
  })),

  answerPoll: allow('account', ({ pollAnswer }, session) => {
    const { world, userId } = session;
    const { access, message: holder, question } = poll(session, pollAnswer.pollQuestionId, 'answer');
    const { checked } = pollAnswer;
    const { club, members } = access.chat;
    const answers = members.find((member) => matchesId(pollAnswer.userAccountId, member.userAccountId));
    const isOwnChild = (id: number) => world.membership(club, id)?.guardianIds.includes(userId);
    const mayAnswer =
      answers && isInChat(answers) && (answers.userAccountId === userId || isOwnChild(answers.userAccountId));
    refuseUnless(mayAnswer, 'You can’t answer for this person');
    const { userAccountId } = answers;
    const option = question.pollAnswerOptions.find((one) =>
      matchesId(pollAnswer.pollAnswerOptionId, one.pollAnswerOptionId),
    );
    refuseUnless(option, 'We can’t find this answer');
    const { pollAnswerOptionId } = option;

    const replaced = (answer: PollAnswer) =>
      answer.userAccountId === userAccountId &&
      (answer.pollAnswerOptionId === pollAnswerOptionId ||
        (!question.allowMultipleAnswers && checked !== false));
    const others = question.pollAnswers.filter((answer) => !replaced(answer));
    const isOld = question.pollAnswers.some(
      (one) => replaced(one) && session.isOlderThan(one.edited, one.answeredById),
    );
    if (isOld) return newsOf(question, holder.conversationMessageId);

    const pollAnswerId = world.nextId('pollAnswer');
    const { pollQuestionId } = question;
    const answer = { pollAnswerId, pollQuestionId, pollAnswerOptionId, answeredById: userId, userAccountId };
    const changed: PollQuestion = {
      ...question,
      edited: Date.now(),
      pollAnswers: checked === false ? others : [...others, { ...answer, edited: session.requestedAt }],
    };
    return publish(access, session, 'answerPoll', changed, holder.conversationMessageId);
  }),
};

function publish(
  access: ChatAccess,
  session: Session,
  method: 'savePoll' | 'answerPoll',
  pollQuestion: PollQuestion,
  resourceId: number,
): PollNews {
  access.chats.polls.set(pollQuestion.pollQuestionId, pollQuestion);
  const news = newsOf(pollQuestion, resourceId);
  pushToChat(access, session, method, () => news);
  return news;
}

function newsOf(pollQuestion: PollQuestion, resourceId: number): PollNews {
  const { pollQuestionId: targetId } = pollQuestion;
  return { pollQuestion, resourceTag: { targetType: 'POLL_QUESTION', targetId, resourceId } };
}
