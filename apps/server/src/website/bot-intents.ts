/*
 * Keeps the question-and-answer intents of the website's chatbot in one map per world, and lets
 * editors list, create and change them. The map starts with the demo answers. Each handler checks
 * the caller's rights before it touches the map, and both writing handlers end in the same save
 * step. Demo answers and saved ones get their shape from one builder, so they look alike to the
 * client.
 */
import { Environment } from '@common/environment';
import { decodeUriSafely } from '@common/parse-url';
import type { BotIntent, IntentSaveRequest, WebsiteMethods } from '@common/wire/website';
import { areaState } from '../area-state';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { readerOf } from './rights';

interface DemoAnswer {
  /**
   * Serves twice: as the display name of the intent and as its only training phrase.
   */
  question: string;
  answer: string;
  /** What the chatbot adds below the answer, such as a button. */
  extraContent?: object;
}

const demoAnswers: DemoAnswer[] = [
  {
    question: 'Invite members',
    answer: 'Open Contacts and tap the person with the plus to invite somebody by name, email or phone.',
    extraContent: {
      heading: 'Invite members',
      buttons: [{ label: 'Open contacts', appPath: '/app/contacts' }],
    },
  },
  {
    question: 'Change a picture',
    answer: 'Tap your picture in the menu, then the camera on your profile.',
  },
  {
    question: 'Match fees',
    answer: 'Treasurers set up match fees under the club’s products.',
    extraContent: { isDraft: true, text: 'Still being written' },
  },
];

const intentsOf = areaState((world) => {
  const intents = new Map<string, BotIntent>();
  for (const { question, answer, extraContent } of demoAnswers) {
    const intentId = `faq-${world.nextId('intent')}`;
    // Stays undefined for an answer without extra content, so that `createIntent` adds no second
    // message.
    const payload = extraContent && JSON.stringify(extraContent);
    intents.set(intentId, createIntent(intentId, question, [question], answer, payload));
  }
  return intents;
});

/** The answers of Brivel’s support bot. */
export const botHandlers: Handlers<WebsiteMethods> = {
  listBotIntents: allow('account', (_, session) => {
    refuseUnlessCanEditAnswers(session);
    return { intents: [...intentsOf(session.world).values()] };
  }),
  createBotIntent: allow('account', ({ intent }, session) => {
    refuseUnlessCanEditAnswers(session);
    return { intent: saveIntent(session, `faq-${session.world.nextId('intent')}`, intent) };
  }),
  updateBotIntent: allow('account', ({ intent }, session) => {
    refuseUnlessCanEditAnswers(session);
    const { intentId = '' } = intent;
    // Without this check, an update with an unknown id would add a new entry. A request without an
    // id arrives here as an empty text, which is never a key, because the keys start with `faq-`.
    refuseUnless(intentsOf(session.world).has(intentId), 'We can’t find this answer');
    return { intent: saveIntent(session, intentId, intent) };
  }),
};

/**
 * Refuses people who may not edit the bot’s answers. Support staff may, and so may webmasters of clubs whose website
 * has the bot.
 */
function refuseUnlessCanEditAnswers(session: Session): void {
  // Webmaster rights count only in the listed clubs. Support users pass in the last line, whatever
  // their club is.
  const hasAssistant = Environment.websiteClubs.assistant.includes(session.club);
  const isEditor = hasAssistant && readerOf(session).canEditWebsite;
  refuseUnless(session.user.isSupportUser || isEditor, 'Only support staff can do this');
}

function saveIntent({ world }: Session, intentId: string, request: IntentSaveRequest): BotIntent {
  const { displayName, trainingPhrasesParts, messageTexts, payload } = request;
  // A name of nothing but spaces is refused, but an accepted name is stored with its spaces.
  refuseUnless(displayName.trim(), 'Please give the answer a name');
  const trainingPhrases = trainingPhrasesParts.map(({ phrase }) => phrase);
  // Accepts one text or a list of them. Only the first is kept, and an empty list gives an empty
  // answer.
  const [text = ''] = [messageTexts].flat();
  const intent = createIntent(intentId, displayName, trainingPhrases, text, decodeUriSafely(payload));
  // Replacing an existing key keeps its place in the map, so an edited answer doesn't move in the
  // list.
  intentsOf(world).set(intentId, intent);
  return intent;
}

function createIntent(
  intentId: string,
  displayName: string,
  trainingPhrases: string[],
  text: string,
  payload?: string,
): BotIntent {
  const messages: BotIntent['messages'] = [{ text: { text: [text] } }];
  // An empty payload counts as none.
  if (payload) {
    messages.push({ payload });
  }
  return {
    name: `projects/brivel/agent/intents/${intentId}`,
    displayName,
    trainingPhrases,
    messages,
  };
}
