import { Environment } from '@common/environment';
import { decodeUriSafely } from '@common/parse-url';
import type { BotIntent, IntentSaveRequest, WebsiteMethods } from '@common/wire/website';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { areaState } from '../world';
import { readerOf } from './rights';

const demoAnswers: [question: string, answer: string, more?: object][] = [
  [
    'Invite members',
    'Open Contacts and tap the person with the plus to invite somebody by name, email or phone.',
    { heading: 'Invite members', buttons: [{ label: 'Open contacts', appPath: '/app/contacts' }] },
  ],
  ['Change a picture', 'Tap your picture in the menu, then the camera on your profile.'],
  [
    'Match fees',
    'Treasurers set up match fees under the club’s products.',
    { isDraft: true, text: 'Still being written' },
  ],
];

const intentsOf = areaState(
  (world) =>
    new Map(
      demoAnswers.map(([displayName, text, more]) => {
        const intentId = `faq-${world.nextId('intent')}`;
        return [
          intentId,
          createIntent(intentId, displayName, [displayName], text, more && JSON.stringify(more)),
        ];
      }),
    ),
);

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
    refuseUnless(intentsOf(session.world).has(intentId), 'We can’t find this answer');
    return { intent: saveIntent(session, intentId, intent) };
  }),
};

/**
 * Refuses people who may not edit the bot’s answers. Support staff may, and so may webmasters of clubs whose website
 * has the bot.
 */
function refuseUnlessCanEditAnswers(session: Session): void {
  const hasAssistant = Environment.websiteClubs.assistant.includes(session.club);
  const isEditor = hasAssistant && readerOf(session).canEditWebsite;
  refuseUnless(session.user.isSupportUser || isEditor, 'Only support staff can do this');
}

function saveIntent({ world }: Session, intentId: string, request: IntentSaveRequest): BotIntent {
  const { displayName, trainingPhrasesParts, messageTexts, payload } = request;
  refuseUnless(displayName.trim(), 'An answer needs a name');
  const phrases = trainingPhrasesParts.map(({ phrase }) => phrase);
  const [text = ''] = [messageTexts].flat();
  const intent = createIntent(intentId, displayName, phrases, text, decodeUriSafely(payload));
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
  return {
    name: `projects/brivel/agent/intents/${intentId}`,
    displayName,
    trainingPhrases,
    messages: [{ text: { text: [text] } }, ...(payload ? [{ payload }] : [])],
  };
}
