import { chargedAmount } from '@common/invoices';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { SetUpResult } from '@common/wire/attachments';
import type { SiteDocument } from '@common/wire/website';
import type { Method } from '@common/wire/wire';
import { chatsOf } from '../chats/state';
import { foldersOf } from '../club-folders/folders';
import { directoryOf } from '../contacts/state';
import { calendarOf, type KeptEvent, placeOf } from '../events/state';
import { giftAidHandlers } from '../fundraising/gift-aid';
import { Session } from '../handlers';
import { bulletinsOf } from '../manage-club/reports';
import { keepLetter } from '../manage-club/timeline';
import { feedOf } from '../newsfeed/feed';
import { booksOf } from '../payments/accounts/accounting';
import { clubAccountsOf } from '../payments/accounts/club-accounts';
import { mandatesOf } from '../payments/accounts/mandates';
import { statementsOf } from '../payments/accounts/statements';
import { walletIn } from '../payments/checkout/wallet';
import { ledgerOf } from '../payments/invoices/ledger';
import { shopOf } from '../payments/products/shop';
import { questionsOf } from '../registration/questions';
import { attachmentHandlers } from '../shared/attachments';
import { createMedia } from '../shared/media';
import { storageOf } from '../shared/storage';
import { marksOf } from '../sign-up/marks';
import { postsOf } from '../vimbly/posts';
import { siteFor } from '../website/demo';
import { documentHandlers } from '../website/documents';
import { type Member, World } from '../world';
import { trackRecords } from './kept';

export const club = 'saltmarsh';

/** Creates one record of each kind for a mother and her son, to test what strangers can read and change. */
export function createFamily(world: World) {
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
    const written = {
      notes: 'secret-note',
      autoPayerId: userAccountId,
      autoPayLimit: 1000,
      autoPayAgreed: { upTo: 1000, currency: 'gbp' },
      clubData: { autoPay: { paymentMethod: 'STRIPE' } },
      address1: 'secret-street',
      postCode: 'secret-code',
    };
    addresses.set(addressId, { ...addresses.get(addressId), ...written });
  }

  const own = new Session(world, userAccountId, club);
  const calendar = calendarOf(world, club);
  const match = [...calendar.events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  const event: KeptEvent = {
    ...match,
    startDate: Date.now() + 30 * DAY_MS,
    cancelledDate: -1,
    deletedDate: -1,
    creatorId: coach,
    batchId: 90_000,
    contactLabelIds: [otters.teamId],
    description: 'secret-plan',
    notes: 'secret-tactics',
    publishOptions: { ...match.publishOptions, draftEvent: true },
  };
  const { eventFixtureId } = event;
  calendar.events.set(eventFixtureId, event);
  calendar.invite(eventFixtureId, [
    { ...placeOf(event, child), responseMessage: 'secret-answer', selected: 1 },
  ]);
  const [competitionId] = calendar.competitions.keys();
  const { kestroUrl } = [...calendar.venues.values()].find((venue) => venue.kestroUrl)!;

  const ledger = ledgerOf(world)(club);
  const stripeInvoiceId = world.nextId('stripeInvoice') + 90_000;
  const bill = { ...ledger.live()[0]!, stripeInvoiceId, userAccountId, notes: 'secret-bill' };
  const [paidId, giftId] = [stripeInvoiceId + 1, stripeInvoiceId + 2];
  const given = { ...bill.invoiceProducts[0]!, stripeProductTypeId: ProductType.Donation };
  ledger.add([
    { ...bill, paidTimestamp: -1, eventFixtureId: -1 },
    { ...bill, stripeInvoiceId: paidId, paidTimestamp: Date.now(), paymentType: 'CASH', eventFixtureId: -1 },
    {
      ...bill,
      stripeInvoiceId: giftId,
      eventFixtureId: -1,
      paidTimestamp: -1,
      paidById: userAccountId,
      stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: given }],
    },
  ]);
  const shop = shopOf(world)(club);
  const [oldClubSeasonId] = [...shop.seasons.keys()].filter((id) => id !== bill.clubSeasonId);
  const membership = shop
    .of(bill.clubSeasonId)
    .find(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Membership)!;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = membership;
  const matchFee = shop
    .of(bill.clubSeasonId)
    .find(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.MatchFee)!;
  const { cards, debits } = clubAccountsOf(world).of(club);
  const [{ stripeConnectedAccountId }, { goCardlessAccountId }] = [cards[0]!, debits[0]!];
  const monthly = {
    attributeId: world.nextId('attribute'),
    userAccountId: 0,
    dravoVoucherId: 1,
    created: 1,
    edited: 1,
    name: 'AUTO_PAY',
    value: `STRIPE:${stripeConnectedAccountId}`,
  };
  marksOf(world).attributes.set(monthly.attributeId, monthly);
  const wallet = walletIn(own, userAccountId);
  const { stripeCardId } = wallet.paying!;
  const mandates = mandatesOf(world);
  const mandateForm = mandates.begin(userAccountId, 'secret-mandate');
  const { goCardlessMandateId } = mandates.asked(mandateForm);
  mandates.complete(mandateForm);
  const statement = [...statementsOf(world).values()].find(({ failed }) => failed > 0)!;
  const { autoPayStatementId } = statement;
  statementsOf(world).set(autoPayStatementId, {
    ...statement,
    userAccountId,
    dravoVoucherId: 1,
    disputed: -1,
    stripeInvoices: [ledger.note(stripeInvoiceId, { autoPayStatementId })],
  });
  const code = {
    partnerAccountCodeId: 1,
    paymentType: 'CASH',
    accountCode: '1',
    partnerType: 'XERO',
  } as const;
  booksOf(world).set(club, { linked: 1, byId: userAccountId, codes: [{ ...code, transactionFee: false }] });

  const chats = chatsOf(world);
  const chat = chats.start(club, [userAccountId, coach], { title: 'secret-title' });
  const pollQuestionId = world.nextId('poll');
  const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
  const message = chats.add(chat, { userAccountId, message: 'secret-message', resourceTags });
  const asked = chats.add(chat, { userAccountId: coach, message: 'secret-question' });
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
  const flagged = { ...comment, commentId: 70_001, comment: 'x', flaggedAdvertisement: '1' };
  Object.assign(entry.post, { userAccountId, comments: [flagged] });
  const [item] = entry.post.postItems as [(typeof entry.post.postItems)[0]];
  const { postItemId } = item;
  item.sketchData = { customPracticeId: 90_000, externalFilePath: 'x' } as never;

  const dravoVoucherId = 1;
  const media = {
    dravoVoucherId,
    userAccountId,
    caption: 'secret-caption',
    originalFileLocation: 'secret-file',
    mimeType: 'video/mp4',
  };
  const { clubMediaId } = createMedia(world, media);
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

  const picture = { mimeType: 'image/png', fileSize: 9, fileName: 'secret-upload.png', isClubDocs: false };
  const paper = { ...picture, mimeType: 'application/pdf', fileName: 'secret-upload.pdf' };
  const [sketch, sent] = [
    attachmentHandlers.setUpAwsSketch!({ ...picture, objectData: {} } as never, own) as SetUpResult,
    attachmentHandlers.setupSessionUpload!({ ...paper, objectData: {} } as never, own) as SetUpResult,
  ];
  const uploads = {
    picture: {
      customPracticeId: sketch.sketch!.customPracticeId,
      externalFilePath: `${sketch.fullKey}/x.png`,
    },
    paper: { sessionEntityId: sent.session!.sessionEntityId, resourceLocation: `${sent.fullKey}/x.pdf` },
  };
  const storage = storageOf(world);
  storage.save(uploads.picture.externalFilePath, 'image/png', 'x');
  storage.save(uploads.paper.resourceLocation, 'application/pdf', 'x');
  storage.save(media.originalFileLocation, media.mimeType, 'x');

  const { sessionEntityId: contentId } = uploads.paper;
  const attachments = [{ contentType: 'SessionEntity', contentId, sessionData: sent.session }];
  chats.add(chat, { userAccountId, attachments: attachments as never });

  const giver = { email: 'x@people.example', firstName: 'x', lastName: 'x', addressLine1: 'secret-home' };
  const { donorId } = giftAidHandlers.createDonor!(giver as never, own) as { donorId: string };
  void giftAidHandlers.setDonorActiveAuth!({ ...giver, donorId } as never, own);

  const charity = { charityId: 'AB12345' };
  const head = world.personNamed('Gwenllian Prys-Abercrombie').userAccountId;
  void giftAidHandlers.setCharityId!(charity as never, new Session(world, head, club));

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
  const { sessionFolderId } = documents.addFolder({
    dravoVoucherId,
    parentSessionFolderId: documents.topFolderOf(dravoVoucherId).sessionFolderId,
    folderName: 'Lifts',
    contactLabelIds: [otters.teamId],
    isEncrypted: true,
  });
  const file = { sessionFolderId, title: 'secret-document', authorId: coach } as never;
  const { sessionEntityId } = documents.addSession(file);

  keepLetter(new Session(world, coach, club), {
    to: [userAccountId],
    subject: 'secret-subject',
    text: 'secret-letter',
  });

  const kept = trackRecords(world);
  const state = () =>
    JSON.stringify([
      kept(),
      noor,
      sami,
      mother,
      child,
      entry.discussions,
      chat.record,
      chat.messages,
      page,
      media,
      ...[mother, child].map(({ addressId }) => addresses.get(addressId)),
      calendar.events.get(eventFixtureId),
      [...calendar.placesOf(event).values()],
      ledger.latest(stripeInvoiceId),
      chats.polls.get(pollQuestionId),
      world.clubs.get(club),
      wallet.cards,
      mandates.of(userAccountId),
      statementsOf(world).get(autoPayStatementId),
      entry.post.postItems.map(({ caption }) => caption),
      ledger.latest(paidId),
      site.pages.get(sitesPageId),
      site.files.size,
      site.files.get('menu.json'),
      documents.sessions.get(sessionEntityId),
      postsOf(world).get(vimblyPostId),
      chat.members.length,
      world.teams.get(otters.teamId),
      world.membership(club, userAccountId)?.userAccountId,
    ]);

  const { forwardedEmailId } = bulletinsOf(world).find((one) => one.club === club)!;
  const { stripeProductId } = membership;

  /** The values for the fields of requests, by field name. */
  const fields = {
    targetUserAccountId: userAccountId,
    targetUserId: userAccountId,
    payerId: userAccountId,
    userAccountIds: [userAccountId, sami.userAccountId],
    userIds: [userAccountId],
    userNames: [noor.email],
    guardianUserId: userAccountId,
    dependantUserId: sami.userAccountId,
    authorId: userAccountId,
    addressBookId: 101,
    dravoVoucherId,
    addressId: mother.addressId,
    addressLabelId: otters.addressLabelId,
    contactLabelId: otters.teamId,
    contactLabelIds: [otters.teamId],
    contactLabels: [otters.teamId],
    conversationId: chat.record.conversationId,
    conversationHash: chat.record.conversationHash,
    conversationMessageId: message.conversationMessageId,
    lastReceivedMessageId: 0,
    pollQuestionId,
    eventFixtureId,
    eventFixtureIds: [eventFixtureId],
    batchId: event.batchId,
    eventVenueId: 1,
    stripeInvoiceId,
    stripeInvoiceIds: [stripeInvoiceId],
    clubSeasonId: bill.clubSeasonId,
    stripeProductId,
    stripeProductIds: [stripeProductId],
    stripeInvoiceProductId,
    stripeCardId,
    goCardlessMandateId,
    autoPayStatementId,
    competitionId,
    goCardlessAccountId,
    stripeConnectedAccountId,
    partnerAccountCodeId: 1,
    postItemId,
    kestroUrl,
    newsfeedPostId,
    commentId: 70_000,
    discussionId: 70_000,
    clubMediaId,
    clubMediaIds: [clubMediaId],
    vimblyPostId,
    sitesPage: { ...page, title: 'x' },
    sitesPageIds: [sitesPageId],
    sessionFolderId,
    sessionEntityId,
    customPracticeId: 1,
    forwardedEmailId,
    syncTimestamp: -1,
    startDate: 0,
    endDate: 9e12,
    from: 0,
    to: 9e12,
    clubs: [...world.clubs.keys()],
    eventTypes: [],
    productTypeKeys: [],
    invoiceItems: [],
    attachments: [],
    paragraphs: ['x'],
    guardian: true,
    relationshipType: 'x',
    action: 'add',
    clubRoleId: 1,
    muteUntil: 1,
    responseType: 'Yes',
    updateFields: { address: { city: 'x' }, firstName: 'x' },
    dravoVoucher: { title: 'x', sitesData: {} },
    userAccountId,
    comment: 'x',
    donorId,
    amount: 1,
    amountCash: 1,
    notes: 'x',
    title: 'x',
    name: 'x',
    type: 'x',
    message: 'x',
    text: 'x',
    subject: 'x',
    emailSubject: 'x',
    emailText: 'x',
    handle: 'x',
    targetUrl: 'x',
    brivelUuids: [],
    options: { club, editedSince: -1, userId: -1, contactLabelIds: [], template: '' },
    objectData: {},
  };
  const question = questionsOf(world)
    .questions.get(club)!
    .find(({ clubOption }) => clubOption)!;
  const { clubRegistrationOptionId } = question.clubOption!;
  const upload = { mimeType: 'image/png', fileSize: 9, fileName: 'x.png', objectData: {}, isClubDocs: true };
  const fees = { confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId }], notifyUser: false };
  const childFees = [
    { userAccountId: sami.userAccountId, stripeInvoiceProductId: matchFee.currentStripeInvoiceProductId },
  ];
  const forChild = { targetUserAccountId: sami.userAccountId };
  const { siteDocs } = documentHandlers.findSiteDocs!({}, own) as { siteDocs: SiteDocument[] };
  const seasons = { oldClubSeasonId, clubSeasonId: bill.clubSeasonId };
  const owed = { amount: chargedAmount(bill), collectorId: -1 };
  const answers = ['x', 'y'].map((answerText) => ({ answerText }));
  const { pollAnswerOptionId } = chats.polls.get(pollQuestionId)!.pollAnswerOptions[0]!;
  const tag = { resourceType: 'CLUB_MEDIA', resourceId: clubMediaId, targetType: 'USER_ACCOUNT' };
  const value = { userAccountId, textValue: 'x' };
  const intent = { displayName: 'x', trainingPhrasesParts: [], messageTexts: 'x', payload: '' };
  /** Further values that single methods need. */
  const examples: Partial<Record<Method, object>> = {
    addFolder: { parentSessionFolderId: sessionFolderId, folderName: 'x' },
    addResourceTags: { tags: [{ ...tag, targetId: userAccountId }] },
    acknowledgeSelection: forChild,
    answerPoll: { pollAnswer: { pollQuestionId, userAccountId: coach, pollAnswerOptionId } },
    archiveSeason: seasons,
    clearPaymentData: { stripeInvoiceId: paidId },
    clubRegistrationOptionLive: { clubRegistrationOptionId },
    confirmMatchFees: { ...fees, confirmFeesJson: childFees },
    conversationAddUser: { targetUserAccountId: head },
    copySeasonProducts: seasons,
    createClubSeason: { startDate: Date.now(), endDate: Date.now() + 1e10 },
    createDonor: { email: 'x@people.example' },
    createInvoices: {
      eventFixtureId: -1,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    },
    deleteContact: forChild,
    deleteSiteDoc: { id: siteDocs[0]!.id },
    disputeAutoPayStatement: { disputeData: { message: 'x', stripeInvoiceIds: [stripeInvoiceId] } },
    deleteClubRegistrationOption: { clubRegistrationOptionId },
    draftForEvent: forChild,
    dropFromEvent: forChild,
    editClubSeason: { startDate: Date.now(), endDate: Date.now() + 1e10 },
    editConcession: { stripeConcessionId: [...shop.concessions.keys()][0], concessionType: 'x' },
    getEmbeddableTempUrl: { customPracticeId: 90_000 },
    getSessionEntityJson: { sessionEntityId: contentId },
    getPredictedMatchFeeProducts: { baseStripeInvoiceProductId: stripeInvoiceProductId },
    inviteUser: { firstName: 'x', email: 'x@people.example' },
    lambdaResizeImages: uploads.picture,
    makeDonation: { ...charity, stripeInvoiceId: giftId },
    markCashPayment: owed,
    paidByBACS: owed,
    paidByPOS: owed,
    reactToPost: { reactionTypeId: 1000 },
    removeEventFixtureUser: forChild,
    resolveAutoPayStatement: { paymentDue: Date.now() },
    respondToEvent: forChild,
    savePoll: {
      pollQuestion: { questionText: 'x', pollAnswerOptions: answers },
      attachToId: asked.conversationMessageId,
    },
    savePostItem: uploads.picture,
    saveProductGroup: { productGroup: { productGroupId: -1, clubSeasonId: bill.clubSeasonId, heading: 'x' } },
    selectForEvent: forChild,
    sendConnectEmail: { stripeEmail: 'x@people.example' },
    setCharityId: charity,
    setDonorActiveAuth: giver,
    setEventUserType: forChild,
    setRequiredProductType: { requiredDueDate: Date.now() },
    unFlagCommentAdvertisement: { commentId: flagged.commentId },
    unFlagCommentInappropriate: { commentId: flagged.commentId },
    updateTeamNotifications: forChild,
    userPosition: forChild,
    answerRegistrationOption: { registrationOption: { ...question, value } },
    cmSmartEmail: { email: noor.email, dataMap: { subject: 'x', html: 'x', text: 'x', links: [] } },
    confirmFees: { ...fees, confirmFeesJson: childFees },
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
    kestroCheckIn: { checkInData: { userAccountId, eventFixtureId: -1, kestroUrl, name: 'x' } },
    recordFitnessActivity: { fitnessActivities: [{ userAccountId, activityDate: 1, steps: 5 }] },
    removeResourceTags: { resourceTagIds: [1] },
    reorderClubRegistrationOption: { clubOption: { ...question.clubOption, orderIndex: 3 } },
    requestFeature: { websiteFeature: { websiteFeatureId: -1, title: 'x' } },
    saveAddress: { address: { eventVenueId: 1, venueName: 'x' } },
    saveNotificationToken: { deviceJson: { uuid: 'x' }, token: 'x' },
    saveRegistrationOption: { registrationOption: question },
    saveStripeProduct: { stripeProduct: { stripeProductId: 1, cost: 1 }, concessions: [], clubMediaIds: [] },
    saveVimblyPost: { vimblyPost: { vimblyPostId, modified: 1 } },
    sessionSave: uploads.paper,
    sketchSaveExternalFilePath: uploads.picture,
    sketchTranscode: uploads.picture,
    setAttribute: {
      attribute: { attributeId: -1, userAccountId, dravoVoucherId, name: 'AUTO_PAY', value: 'x' },
    },
    setUpAwsSketch: upload,
    setViewedNotifications: { interactionNotificationIds: [1] },
    setupSessionUpload: upload,
    updateBotIntent: { intent: { ...intent, intentId: 'faq-1' } },
    updateSubscribe: {
      addresses: { [mother.addressId]: { id: mother.addressId, stopBrivelMailTimestamp: 1 } },
    },
    upsertRewardConversion: { rewardConversion: { userAccountId, gbpClubAmount: 5, created: 1 } },
    websiteWidget: { widget: 'dayCalendar', websiteDomain: 'people.example' },
  };
  const typed = {
    fullName: 'x',
    mobileObj: {},
    countryName: '',
    countryId: 1,
    firstName: 'x',
    lastName: 'x',
    email: '',
    mobileNumber: '',
    gender: '',
    dateOfBirth: '',
  };
  const player = {
    ...typed,
    userAccountId: sami.userAccountId,
    address: {
      addressBookId: 101,
      address1: 'x',
      address2: '',
      city: 'x',
      postCode: '',
      state: '',
      occupation: '',
    },
    registrationLabelIds: [],
  };
  const registration = JSON.stringify({
    uuid: 'x',
    club,
    registered: 'other',
    players: [player],
    guardians: [],
  });
  /** The values for forms, in which files and pictures are texts. */
  const form = {
    fileName: 'menu.json',
    contents: '{}',
    directoryFromId: '1',
    mainName: 'x',
    email: noor.email,
    c: club,
    subject: 'x',
    content: 'x',
    imageData: 'iVBORw==',
    imageDataString: 'iVBORw==',
    registration,
    dataMap: '{}',
  };
  return { state, fields, examples, form };
}
