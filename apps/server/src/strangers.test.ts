import type { Method } from '@common/wire/wire';
import { expect, it, vi } from 'vitest';
import { Answering } from './answering';
import { areas } from './areas';
import { chatsOf } from './chats/state';
import { foldersOf } from './club-folders/folders';
import { directoryOf } from './contacts/state';
import { calendarOf, type KeptEvent, placeOf } from './events/state';
import { type Paths, Refusal, Session } from './handlers';
import { keepLetter } from './manage-club/timeline';
import { feedOf } from './newsfeed/feed';
import { linkFor } from './passes';
import { ledgerOf } from './payments/invoices/ledger';
import { questionsOf } from './registration/questions';
import { newMedia } from './shared/media';
import { isMeant } from './sign-up/accounts';
import { whole } from './testing/whole';
import { postsOf } from './vimbly/posts';
import { siteFor } from './website/demo';
import { type Member, World } from './world';

// Each method of the server is asked by people who have nothing to do with one family, for what is that family's. Its
// records hold words that begin with "secret-". No answer and no push may contain one, and nothing of theirs may change.

const club = 'saltmarsh';

/** A mother and her son, who plays for the Under 12 Otters, with something of each kind. */
function familyIn(world: World) {
  const [noor, sami] = [world.personNamed('Noor Haddad'), world.personNamed('Sami Haddad')];
  const [mother, child] = [noor, sami].map(({ userAccountId }) => world.membership(club, userAccountId)) as [
    Member,
    Member,
  ];
  const coach = world.personNamed('Oluwaseun Adébáyò-Fairweather').userAccountId;
  const otters = child.roles[0]!;
  const { userAccountId } = noor;

  noor.email = 'secret-address@people.example';
  noor.mobiles = [{ number: '+44secret-phone', mobileVerified: true }];
  noor.brivelSettings = {
    contactsFilter: { blockedUserAccountIds: [coach] },
    note: 'secret-settings',
  } as never;
  const { addresses } = directoryOf(world);
  for (const { addressId } of [mother, child]) {
    const written = { notes: 'secret-note', address1: 'secret-street', postCode: 'secret-code' };
    addresses.set(addressId, { ...addresses.get(addressId), ...written });
  }

  const calendar = calendarOf(world, club);
  const match = [...calendar.events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const event: KeptEvent = {
    ...match,
    ...{ startDate: Date.now() + 30 * 86_400_000, cancelledDate: -1, deletedDate: -1, creatorId: coach },
    ...{ contactLabelIds: [otters.teamId], description: 'secret-plan', notes: 'secret-tactics' },
    publishOptions: { ...match.publishOptions, draftEvent: true },
  };
  const { eventFixtureId } = event;
  calendar.events.set(eventFixtureId, event);
  calendar.invite(eventFixtureId, [{ ...placeOf(event, child), responseMessage: 'secret-answer' }]);

  const ledger = ledgerOf(world)(club);
  const stripeInvoiceId = world.nextId('stripeInvoice') + 90_000;
  const bill = { ...ledger.live()[0]!, stripeInvoiceId, userAccountId, notes: 'secret-bill' };
  ledger.add([{ ...bill, paidTimestamp: -1, eventFixtureId: -1 }]);

  const chats = chatsOf(world);
  const chat = chats.start(club, [userAccountId, coach], { title: 'secret-title' });
  const pollQuestionId = world.nextId('poll');
  const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
  const message = chats.add(chat, { userAccountId, message: 'secret-message', resourceTags });
  chats.polls.set(pollQuestionId, {
    ...[...chats.polls.values()][0]!,
    pollQuestionId,
    questionText: 'secret-poll',
  });

  const entry = [...feedOf(world).values()].find(({ post }) => post.addressBookId === 101)!;
  const { newsfeedPostId } = entry.post;
  const said = { commentId: 70_000, userAccountId, creatorId: userAccountId, timestamp: 1, postItemId: -1 };
  const comment = { ...said, comment: 'secret-comment', flaggedAdvertisement: '', flaggedInappropriate: '' };
  const discussion = { discussionId: 70_000, userAccountIds: [userAccountId, coach], postItemId: -1 };
  entry.discussions = [{ ...discussion, comments: [comment] }];

  const dravoVoucherId = 1;
  const media = {
    dravoVoucherId,
    userAccountId,
    caption: 'secret-caption',
    originalFileLocation: 'secret-file',
  };
  const { clubMediaId } = newMedia(world, media);
  const vimblyPostId = world.nextId('vimblyPost');
  const design = {
    vimblyPostId,
    dravoVoucherId,
    userAccountId,
    type: 'result',
    sections: [],
    created: 1,
    modified: 1,
  };
  postsOf(world).set(vimblyPostId, { ...design, directory: 'secret-design' } as never);

  const site = siteFor(world, club)!;
  const report = {
    url: `events/reports/${eventFixtureId}`,
    title: 'secret-report',
    template: 'News article',
  };
  const sitesPageId = world.nextId('sitesPage');
  const data = { srcUrl: `${report.url}_template_1`, eventFixtureId, visible: 'teamOnly' as const };
  const page = { ...[...site.pages.values()][0]!, ...report, sitesPageId, authorId: coach, data };
  site.pages.set(sitesPageId, page);

  const documents = foldersOf(world);
  const { sessionFolderId } = documents.add({
    ...{ dravoVoucherId, parentSessionFolderId: documents.top(dravoVoucherId).sessionFolderId },
    ...{ folderName: 'Lifts', contactLabelIds: [otters.teamId], isEncrypted: true },
  });
  const file = { sessionFolderId, title: 'secret-document', authorId: coach } as never;
  const { sessionEntityId } = documents.addSession(file);

  keepLetter(new Session(world, coach, club), {
    to: [userAccountId],
    subject: 'secret-subject',
    text: 'secret-letter',
  });

  const state = () =>
    JSON.stringify([
      ...[noor, sami, mother, child, entry.discussions, chat.record, chat.messages, page, media],
      ...[mother, child].map(({ addressId }) => addresses.get(addressId)),
      ...[calendar.events.get(eventFixtureId), [...calendar.placesOf(event).values()]],
      ...[ledger.latest(stripeInvoiceId), chats.polls.get(pollQuestionId), world.clubs.get(club)],
      ...[site.pages.get(sitesPageId), site.files.size, site.files.get('menu.json')],
      ...[documents.sessions.get(sessionEntityId), postsOf(world).get(vimblyPostId), chat.members.length],
      ...[world.teams.get(otters.teamId), world.membership(club, userAccountId)?.userAccountId],
    ]);

  /** What requests name, by the names of their fields. */
  const fields = {
    ...{ targetUserAccountId: userAccountId, targetUserId: userAccountId, payerId: userAccountId },
    ...{
      userAccountIds: [userAccountId, sami.userAccountId],
      userIds: [userAccountId],
      userNames: [noor.email],
    },
    ...{ guardianUserId: userAccountId, dependantUserId: sami.userAccountId, authorId: userAccountId },
    ...{
      addressBookId: 101,
      dravoVoucherId,
      addressId: mother.addressId,
      addressLabelId: otters.addressLabelId,
    },
    ...{ contactLabelId: otters.teamId, contactLabelIds: [otters.teamId], contactLabels: [otters.teamId] },
    ...{ conversationId: chat.record.conversationId, conversationHash: chat.record.conversationHash },
    ...{ conversationMessageId: message.conversationMessageId, lastReceivedMessageId: 0, pollQuestionId },
    ...{ eventFixtureId, eventFixtureIds: [eventFixtureId], batchId: event.batchId, eventVenueId: 1 },
    ...{ stripeInvoiceId, stripeInvoiceIds: [stripeInvoiceId], clubSeasonId: bill.clubSeasonId },
    ...{ newsfeedPostId, commentId: 70_000, discussionId: 70_000, clubMediaId, clubMediaIds: [clubMediaId] },
    ...{ vimblyPostId, sitesPage: { ...page, title: 'x' }, sitesPageIds: [sitesPageId] },
    ...{ sessionFolderId, sessionEntityId, customPracticeId: 1, forwardedEmailId: 1 },
    ...{ syncTimestamp: -1, startDate: 0, endDate: 9e12, from: 0, to: 9e12, clubs: [...world.clubs.keys()] },
    ...{ eventTypes: [], productTypeKeys: [], invoiceItems: [], attachments: [], paragraphs: ['x'] },
    ...{
      guardian: true,
      relationshipType: 'x',
      action: 'add',
      clubRoleId: 1,
      muteUntil: 1,
      responseType: 'Yes',
    },
    ...{
      updateFields: { address: { city: 'x' }, firstName: 'x' },
      dravoVoucher: { title: 'x', sitesData: {} },
    },
    ...{ amount: 1, amountCash: 1, notes: 'x', title: 'x', name: 'x', type: 'x', message: 'x', text: 'x' },
    ...{ subject: 'x', emailSubject: 'x', emailText: 'x', handle: 'x', targetUrl: 'x', brivelUuids: [] },
    ...{ options: { club, editedSince: -1, userId: -1, contactLabelIds: [], template: '' }, objectData: {} },
  };
  const question = questionsOf(world).questions.get(club)![0]!;
  const upload = { mimeType: 'image/png', fileSize: 9, fileName: 'x.png', objectData: {}, isClubDocs: true };
  const fees = { confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId: 1 }], notifyUser: false };
  const tag = { resourceType: 'CLUB_MEDIA', resourceId: clubMediaId, targetType: 'USER_ACCOUNT' };
  const value = { userAccountId, textValue: 'x' };
  const intent = { displayName: 'x', trainingPhrasesParts: [], messageTexts: 'x', payload: '' };
  /** What a method needs beside them. */
  const examples: Partial<Record<Method, object>> = {
    addFolder: { parentSessionFolderId: sessionFolderId, folderName: 'x' },
    addResourceTags: { tags: [{ ...tag, targetId: userAccountId }] },
    answerPoll: { pollAnswer: { pollQuestionId, userAccountId, pollAnswerOptionId: 1 } },
    answerRegistrationOption: { registrationOption: { ...question, value } },
    cmSmartEmail: { email: noor.email, dataMap: { subject: 'x', html: 'x', text: 'x', links: [] } },
    confirmFees: { ...fees, confirmFeesJson: fees.confirmMembershipJson },
    confirmMatchFees: { ...fees, confirmFeesJson: fees.confirmMembershipJson },
    confirmMembership: fees,
    createBotIntent: { intent },
    findFitnessActivity: { activityDates: [1] },
    getDonor: { email: noor.email, mobileNumber: '' },
    getUsersEvents: { addressBookIds: [101] },
    getWarranted: { hmrcCustomerId: 'x' },
    initUpload: {
      ...upload,
      fileExtension: 'png',
      contentType: 'image/png',
      originalFileName: 'x',
      width: 9,
    },
    kestroCheckIn: { checkInData: { userAccountId, eventFixtureId } },
    recordFitnessActivity: { fitnessActivities: [{ userAccountId, activityDate: 1, steps: 5 }] },
    removeResourceTags: { resourceTagIds: [1] },
    reorderClubRegistrationOption: { clubOption: { ...question.clubOption, orderIndex: 3 } },
    requestFeature: { websiteFeature: { websiteFeatureId: -1, title: 'x' } },
    saveAddress: { address: { eventVenueId: 1, venueName: 'x' } },
    saveNotificationToken: { deviceJson: { uuid: 'x' }, token: 'x' },
    saveRegistrationOption: { registrationOption: question },
    saveStripeProduct: { stripeProduct: { stripeProductId: 1, cost: 1 }, concessions: [], clubMediaIds: [] },
    saveVimblyPost: { vimblyPost: { vimblyPostId, modified: 1 } },
    sessionSave: { resourceLocation: 'x' },
    setAttribute: {
      attribute: { attributeId: -1, userAccountId, dravoVoucherId, name: 'AUTO_PAY', value: 'x' },
    },
    setUpAwsSketch: upload,
    setViewedNotifications: { interactionNotificationIds: [1] },
    setupSessionUpload: upload,
    stripeProduct: { stripeProductIds: [1] },
    updateBotIntent: { intent },
    updateSubscribe: { addresses: { 101: { stopBrivelMailTimestamp: 1 } } },
    upsertRewardConversion: { rewardConversion: { userAccountId, gbpClubAmount: 5, created: 1 } },
    websiteWidget: { widget: 'dayCalendar', websiteDomain: 'people.example' },
  };
  const asked = { firstName: 'x', lastName: 'x', email: '', mobileNumber: '', gender: '', dateOfBirth: '' };
  const player = {
    ...asked,
    userAccountId: sami.userAccountId,
    address: { city: 'x' },
    registrationLabelIds: [],
  };
  const registration = JSON.stringify({
    uuid: 'x',
    club,
    registered: 'child',
    players: [player],
    guardians: [],
  });
  /** The same in forms, where files and pictures are texts. */
  const form = {
    ...{ fileName: 'menu.json', contents: '{}', directoryFromId: '1', mainName: 'x' },
    ...{ imageData: 'iVBORw==', imageDataString: 'iVBORw==', registration, dataMap: '{}' },
  };
  return { state, fields, examples, form };
}

/** Nobody of these has anything to do with the family. Each gives a credential. */
const strangers: Record<string, (world: World) => string> = {
  nobody: () => '',
  'who waits': (world) => newcomer(world, club, { waiting: { since: 1, teamId: 0, message: '' } }),
  'who was thrown out': (world) => {
    const { userAccountId } = world.personNamed('Bo Li');
    world.leave(club, userAccountId);
    return world.signIn(userAccountId);
  },
  'a plain member': (world) => newcomer(world, club),
  'a coach of others': (world) => world.signIn(world.personNamed('Mateusz Łuczak').userAccountId),
  'an officer without rights': (world) => {
    const credential = newcomer(world, club, { administrator: true, noPayments: true });
    const { addressId } = world.membership(club, world.ownerOf(credential))!;
    const access = { noPayments: true, noClubAdmin: true, noTeamAdmin: true, noUserDetails: true };
    const clubAccesses = { title: 'Communications', roleRef: 'commsOfficer', access };
    directoryOf(world).addresses.set(addressId, { clubAccesses } as never);
    return credential;
  },
  'another club’s administrator': (world) =>
    newcomer(world, 'tern', { administrator: true, treasurer: true }),
  'who only says that the club invited them': (world) => {
    const credential = newcomer(world, club, { administrator: true, treasurer: true });
    const userId = world.ownerOf(credential);
    world.unproven.add(userId);
    world.membership(club, userId)!.entered = { ...world.accounts.get(userId)!, registered: -1 };
    const child = world.membership(club, world.personNamed('Sami Haddad').userAccountId)!;
    child.guardianIds.push(userId);
    const chats = chatsOf(world);
    for (const chat of chats.all.values()) if (chat.record.title === 'secret-title') chats.join(chat, userId);
    return credential;
  },
  'who found an administrator’s link': (world) => {
    const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
    return world.issuePass(linkFor('registration', userAccountId, club));
  },
};

function newcomer(world: World, to: string, fields: Partial<Member> = {}): string {
  const { userAccountId } = world.addAccount({
    firstName: 'Max',
    lastName: 'Stranger',
    email: 'max@people.example',
  });
  world.join(to, userAccountId, fields);
  return world.signIn(userAccountId);
}

/** What is meant: whatever else they are kept from, administrators look after these for everybody. */
const events: Method[] = [
  ...([
    'syncEvents',
    'getEventFixture',
    'clubEvents',
    'batchEvents',
    'saveEvent',
    'pushEventUpdate',
  ] as const),
  ...(['cancelEventFixture', 'reinstateEventFixture', 'deleteEvent', 'teamConfirmed'] as const),
  ...(['eventFixtureUsers', 'eventFixturesUsers', 'addEventFixtureUser', 'resetEventUsers'] as const),
  // The chat of a match.
  'createConversation',
];
const documents: Method[] = ['getFolder', 'deleteFolderFile'];
const media: Method[] = [
  ...(['getClubMedia', 'editClubMedia', 'createNewsfeedPost'] as const),
  ...(['findVimblyPosts', 'saveVimblyPost', 'deleteVimblyPost', 'vimblyGenerate'] as const),
];
const pictures = ['POST /brivel/EventFixture/UpdateImage.do', 'POST /brivel/ContactLabel/UpdateImage.do'];
const website: string[] = [
  'POST /brivel/WriteWebsiteJSON.do',
  'findSitesPages',
  'setPagesPublished',
  'saveSitesPage',
];
const may: Record<string, string[]> = {
  'an officer without rights': [...events, ...documents, ...media, ...website, ...pictures, 'inviteEmails'],
};

const methods = areas.flatMap((area) => Object.keys(area.default(new World())) as Method[]);
/** What the app sends in a form, and not what stands in for services outside. */
const forms = areas
  .flatMap((area) => Object.keys(area.paths?.(new World()) ?? {}))
  .filter((path) => /^POST \/brivel\/.*\.do$/.test(path));

it.each(Object.keys(strangers))(
  'tells %s nothing of a family, and changes nothing for it',
  async (who) => {
    const errors: unknown[] = [];
    vi.spyOn(console, 'error').mockImplementation((error) => errors.push(error));
    // Nothing is drawn here.
    vi.spyOn(console, 'warn').mockReturnValue();
    const begin = () => {
      const world = new World();
      const family = familyIn(world);
      const credential = strangers[who]!(world);
      const pass = world.passFor(credential);
      const userId = pass?.userAccountId ?? world.ownerOf(credential);
      const pushed: unknown[] = [];
      world.deliver = ({ userIds, data, club: from }) => {
        const member = world.membership(from, userId);
        if (member && !pass && !isMeant(world, member)) return;
        if (userIds ? userIds.includes(userId) : member && !member.waiting) pushed.push(data);
      };
      const answering = new Answering(world);
      const ask = async (method: Method) => {
        const fields = whole(method, { ...family.fields, ...family.examples[method] });
        const asked = { ...fields, method, club, userHash: credential };
        const text = await answering.answer({ ...asked, metadata: { uuid: crypto.randomUUID() } });
        return JSON.parse(text ?? '{}').responseType === 'success' ? text : '';
      };
      const send = async (path: string) => {
        const paths = Object.assign({}, ...areas.map((area) => area.paths?.(world))) as Paths;
        const texts = Object.entries(family.fields).map(([name, value]) => [name, String(value)]);
        const fields = { ...Object.fromEntries(texts), ...family.form, club, userHash: credential };
        const session = (of: string) => new Session(world, userId, of, undefined, credential, pass);
        const person = { userId: world.ownerOf(credential), pass, session, language: 'en' as const };
        const request = {
          ...person,
          fields,
          query: new URLSearchParams(fields),
          body: Buffer.of(),
          rest: '',
        };
        try {
          return JSON.stringify(await paths[path as keyof Paths]?.(request));
        } catch (error) {
          if (!(error instanceof Refusal)) errors.push(error);
          return '';
        }
      };
      return { state: family.state, ask, send, pushed };
    };
    const found: Record<string, string> = {};
    let now = begin();
    for (const name of [...methods, ...forms]) {
      const before = now.state();
      const text = await (name.startsWith('POST') ? now.send(name) : now.ask(name as Method));
      const told = new Set(JSON.stringify([text, now.pushed]).match(/secret-\w+/g));
      if (now.state() !== before) told.add('changed');
      if (told.size) found[name] = [...told].join(', ');
      now.pushed.length = 0;
      if (told.has('changed') || name === 'signOut') now = begin();
    }
    // A method that breaks off needs an example: nobody knows what it would have said.
    expect(errors).toEqual([]);
    const known = may[who] ?? [];
    expect(Object.entries(found).filter(([method]) => !known.includes(method))).toEqual([]);
  },
  120_000,
);
