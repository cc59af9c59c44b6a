import type {
  AssistantMessage,
  BotFinding,
  BotOptions,
  BotRichResponse,
  ChatsMethods,
} from '@common/wire/chats';
import { areaState } from '../area-state';
import { runInBackground } from '../background';
import { support } from '../demo/clubs';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import type { World } from '../world';
import type { ChatAccess } from './access';
import { findMember } from './chat-records';

/** A common question, and the bot’s answer to it. */
interface CommonQuestion {
  displayName: string;
  /** Groups of similar words. The bot chooses this answer if the member’s question contains a word of every group. */
  wordGroups: RegExp[];
  answer: string;
  /** Buttons and cards below the answer. */
  richResponse?: BotRichResponse;
}

const commonQuestions: CommonQuestion[] = [
  {
    displayName: 'Invite members',
    wordGroups: [/\b(add|invite|new)\b/i, /\b(members?|players?|people|parents?)\b/i],
    answer: 'You can add members one by one, or send them an invitation.',
    richResponse: {
      heading: 'New members',
      buttons: [{ label: 'Show all members', appPath: '/app/contacts' }],
    },
  },
  {
    displayName: 'Add an event',
    wordGroups: [/\b(add|create|new|plan)\b/i, /\b(events?|match(es)?|fixtures?|training)\b/i],
    answer: 'Coaches and administrators add events in the calendar.',
    richResponse: {
      card: [{ title: 'The calendar', text: 'Matches, training and socials', appPath: '/app/events' }],
    },
  },
  {
    displayName: 'Notifications',
    wordGroups: [/\b(notifications?|silent|mute|sound)\b/i, /\b(off|stop|less|on|no|mute|how)\b/i],
    answer: 'Open a chat’s info to mute it. For all others see your notification settings.',
  },
];

/** The bot’s highest confidence. It is never completely sure, even if all words fit. */
const MAX_CONFIDENCE = 0.96;

/** Answers common questions to the support. If the bot has no fitting answer, the app learns this from the reply. */
export function answerAsBot(
  access: Pick<ChatAccess, 'chats' | 'chat'>,
  { world, userId }: Session,
  question: string,
  { requiredConfidence }: Pick<BotOptions, 'requiredConfidence'>,
): void {
  const { chat } = access;
  const isQuestionToSupport = chat.club === support.club && userId !== support.userAccountId;
  if (!isQuestionToSupport) return;

  const { commonQuestion, confidence } = findCommonQuestion(question);
  const finding: BotFinding = {
    conversationId: chat.record.conversationId,
    answered: confidence >= requiredConfidence,
    userAccountId: userId,
  };
  if (confidence) {
    const { displayName } = commonQuestion;
    finding.queryResult = { intentDetectionConfidence: confidence, intent: { displayName } };
  }
  // The app has to get the reply to its request first, and the bot’s message afterwards.
  setImmediate(() =>
    runInBackground(() => {
      if (finding.answered) {
        postBotAnswer(access, world, commonQuestion, confidence);
      }
      world.push('supportBot', chat.club, finding, [userId]);
    }),
  );
}

/** Finds the common question that fits best, and how sure the bot is about it, from 0 to 1. */
function findCommonQuestion(question: string): { commonQuestion: CommonQuestion; confidence: number } {
  const candidates = commonQuestions.map((commonQuestion) => {
    const { wordGroups } = commonQuestion;
    const fittingGroups = wordGroups.filter((words) => words.test(question));
    const confidence = MAX_CONFIDENCE * (fittingGroups.length / wordGroups.length);
    return { commonQuestion, confidence };
  });
  candidates.sort((one, other) => other.confidence - one.confidence);
  return candidates[0]!;
}

function postBotAnswer(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  world: World,
  { answer, richResponse }: CommonQuestion,
  confidence: number,
): void {
  // The bot has answered the question, so mark it as read for the support staff.
  const supportMember = findMember(chat, support.userAccountId);
  const lastMessage = chat.messages.at(-1);
  if (supportMember && lastMessage) {
    chats.markAsViewed(chat, supportMember, lastMessage.conversationMessageId);
  }

  // The app reads the buttons and the confidence from comments in the message.
  const buttons = richResponse ? ` <!-- ${JSON.stringify(richResponse)} -->` : '';
  const botMessage = chats.addMessage(chat, {
    userAccountId: support.userAccountId,
    message: `${answer}${buttons} <!-- confidence: ${confidence} -->`,
  });
  for (const { userAccountId } of chat.members) {
    const shownMessage = chats.showMessage(chat, botMessage, userAccountId);
    world.push('sendMessage', chat.club, shownMessage, [userAccountId]);
  }
}

/** The conversations of support staff with the assistant, by thread id. */
const threadsOf = areaState(() => new Map<string, AssistantMessage[]>());

export const assistantHandlers: Handlers<ChatsMethods> = {
  askAssistant: allow('account', ({ text, instructions, threadId }, { world, user }) => {
    refuseUnless(user.isSupportUser, 'Only support staff may try the assistant');
    const threads = threadsOf(world);
    const isKnownThread = !!threadId && threads.has(threadId);
    const currentThreadId = isKnownThread ? threadId : `thread_${world.nextId('assistantThread')}`;
    const createMessage = (role: string, value: string): AssistantMessage => ({
      role,
      content: [{ type: 'text', text: { value } }],
      thread_id: currentThreadId,
    });

    const fittingQuestion = commonQuestions.find(({ wordGroups }) =>
      wordGroups.every((words) => words.test(text)),
    );
    const answer = fittingQuestion?.answer ?? 'a colleague will look into this.';
    const personName = /user (.+)\.$/.exec(instructions)?.[1];
    const greeting = personName ? `${personName}, ` : '';
    // The latest message comes first.
    const messages = [
      createMessage('assistant', `${greeting}${answer}`),
      createMessage('user', text),
      ...(threads.get(currentThreadId) ?? []),
    ];
    threads.set(currentThreadId, messages);
    return { messages };
  }),
};
