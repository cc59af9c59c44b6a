import type {
  AssistantMessage,
  BotFinding,
  BotOptions,
  BotRichResponse,
  ChatsMethods,
} from '@common/wire/chats';
import { runInBackground } from '../background';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { areaState } from '../world';
import type { ChatAccess } from './access';
import { support } from './chats';

interface Intent {
  displayName: string;
  /** A question fits if it contains a word of every group. */
  words: RegExp[];
  text: string;
  rich?: BotRichResponse;
}

const intents: Intent[] = [
  {
    displayName: 'Invite members',
    words: [/\b(add|invite|new)\b/i, /\b(members?|players?|people|parents?)\b/i],
    text: 'You can add members one by one, or send them an invitation.',
    rich: {
      heading: 'New members',
      buttons: [{ label: 'Show all members', appPath: '/app/contacts' }],
    },
  },
  {
    displayName: 'Add an event',
    words: [/\b(add|create|new|plan)\b/i, /\b(events?|match(es)?|fixtures?|training)\b/i],
    text: 'Coaches and administrators add events in the calendar.',
    rich: {
      card: [{ title: 'The calendar', text: 'Matches, training and socials', appPath: '/app/events' }],
    },
  },
  {
    displayName: 'Notifications',
    words: [/\b(notifications?|silent|mute|sound)\b/i, /\b(off|stop|less|on|no|mute|how)\b/i],
    text: 'Open a chat’s info to mute it. For all others see your notification settings.',
  },
];

/** Answers common questions to the support. If there is no fitting answer, the app is told so. */
export function answerAsBot(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  { world, userId }: Session,
  question: string,
  { requiredConfidence }: Pick<BotOptions, 'requiredConfidence'>,
): void {
  if (chat.club !== support.club || userId === support.userAccountId) return;

  const sure = ({ words }: Intent) => words.filter((word) => word.test(question)).length / words.length;
  const [best] = [...intents].sort((one, other) => sure(other) - sure(one)) as [Intent];
  const confidence = 0.96 * sure(best);
  const finding: BotFinding = {
    conversationId: chat.record.conversationId,
    answered: confidence >= requiredConfidence,
    userAccountId: userId,
    ...(confidence && {
      queryResult: { intentDetectionConfidence: confidence, intent: { displayName: best.displayName } },
    }),
  };
  // The app has to get the reply to its request first, and the bot’s message afterwards.
  setImmediate(() =>
    runInBackground(() => {
      if (finding.answered) {
        const card = best.rich ? ` <!-- ${JSON.stringify(best.rich)} -->` : '';
        const message = `${best.text}${card} <!-- confidence: ${confidence} -->`;
        // Mark the question as read, so that support staff don’t have to look at it.
        const bot = chat.members.find(({ userAccountId }) => userAccountId === support.userAccountId);
        if (bot) {
          chats.markAsViewed(chat, bot, chat.messages.at(-1)?.conversationMessageId ?? 0);
        }
        const sent = chats.addMessage(chat, { userAccountId: support.userAccountId, message });
        const members = chat.members.map(({ userAccountId }) => userAccountId);
        for (const id of members) {
          world.push('sendMessage', chat.club, chats.showMessage(chat, sent, id), [id]);
        }
      }
      world.push('supportBot', chat.club, finding, [userId]);
    }),
  );
}

const threadsOf = areaState(() => new Map<string, AssistantMessage[]>());

export const assistantHandlers: Handlers<ChatsMethods> = {
  askAssistant: allow('account', ({ text, instructions, threadId }, { world, user }) => {
    refuseUnless(user.isSupportUser, 'Only support staff may try the assistant');
    const threads = threadsOf(world);
    const thread_id =
      threadId && threads.has(threadId) ? threadId : `thread_${world.nextId('assistantThread')}`;
    const say = (role: string, value: string) => ({
      role,
      content: [{ type: 'text', text: { value } }],
      thread_id,
    });
    const name = /user (.+)\.$/.exec(instructions)?.[1] ?? '';
    const answer = intents.find(({ words }) => words.every((word) => word.test(text)))?.text;
    const messages = [
      say('assistant', `${name ? `${name}, ` : ''}${answer ?? 'a colleague will look into this.'}`),
      say('user', text),
      ...(threads.get(thread_id) ?? []),
    ];
    threads.set(thread_id, messages);
    return { messages };
  }),
};
