/*
 * Fills a demo world with linked records around a mother and her son, and derives from them the
 * values that requests need. `createFamily` has `createRecords` run the helpers one after another;
 * each one changes the world and returns ids and objects, which are merged into one flat object.
 * From that object come the state reader, the request fields, the examples by method and the form
 * fields. Private texts in the records start with `secret-`, while texts in requests are mostly
 * `x`, so a leaked or an overwritten text is easy to recognise. The order of the helpers matters,
 * because later ones use ids and objects of earlier ones.
 */
import { chargedAmount } from '@common/invoices';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { SetUpResult } from '@common/wire/attachments';
import type { SiteDocument } from '@common/wire/website';
import type { Method } from '@common/wire/wire';
import { chatsOf } from '../chats/state';
import { foldersOf } from '../club-folders/folders';
import { directoryOf } from '../contacts/state';
import { createInvitee } from '../events/invitees';
import { calendarOf, type StoredEvent } from '../events/state';
import { giftAidHandlers } from '../fundraising/gift-aid';
import { Session } from '../handlers';
import { bulletinsOf } from '../manage-club/reports';
import { storeLetter } from '../manage-club/timeline';
import { feedOf } from '../newsfeed/feed';
import { accountingConnectionsOf } from '../payments/accounts/accounting';
import { clubAccountsOf } from '../payments/accounts/club-accounts';
import { mandatesOf } from '../payments/accounts/mandates';
import { walletOfMember } from '../payments/checkout/wallet';
import { ledgerOf, statementsOf } from '../payments/invoices/ledger';
import { shopOf } from '../payments/products/shop';
import { questionsAndAnswersOf } from '../registration/questions';
import { attachmentHandlers } from '../shared/attachments';
import { createMedia } from '../shared/media';
import { storageOf } from '../shared/storage';
import { actionsAndAttributesOf } from '../sign-up/marks';
import { postsOf } from '../vimbly/posts';
import { siteFor } from '../website/demo';
import { documentHandlers } from '../website/documents';
import type { TeamRole, World } from '../world';
import { trackRecords } from './track-records';

/**
 * Used as the key for memberships, the calendar, the ledger, the shop, the accounting connection
 * and the website, so all records end up in the same club.
 */
export const club = 'saltmarsh';
/** The ids of the club “saltmarsh”. */
const dravoVoucherId = 1;
/**
 * Picks the feed post that `addPost` takes over. The number 101 is also written out in the request
 * fields, in `getUsersEvents` and in the registration form, so a change here has to be made there
 * as well.
 */
const addressBookId = 101;

/** Ids that no demo record has. */
const DISCUSSION_ID = 70_000;
/**
 * May equal `DISCUSSION_ID`, because one is stored as a `commentId` and the other as a
 * `discussionId`.
 */
const PRIVATE_COMMENT_ID = 70_000;
/**
 * Must differ from `PRIVATE_COMMENT_ID`: both are comment ids, and a request for one comment must
 * not hit the other.
 */
const REPORTED_COMMENT_ID = 70_001;
/**
 * Links the sketch on the mother’s post item to the `getEmbeddableTempUrl` example, which asks for
 * this id.
 */
const SKETCH_ID = 90_000;
/**
 * Gives the draft match a batch of its own, so that a request with this `batchId` doesn’t also
 * name demo events.
 */
const EVENT_BATCH_ID = 90_000;
/**
 * Only one id is drawn from the world for three invoices. The offset keeps the two ids after it
 * away from ids drawn later, as long as the counter stays far below 90,000: a drawn 12 gives
 * 90,012, 90,013 and 90,014.
 */
const INVOICE_ID_OFFSET = 90_000;

/** A mother and her son, and other people of their club. */
function findPeople(world: World) {
  // People are looked up by their full names, so renaming one of them in the demo data breaks this
  // function.
  const [noor, sami] = [world.personNamed('Noor Haddad'), world.personNamed('Sami Haddad')];
  // Mother and son must both be members of the club. The `!` only silences the compiler; a missing
  // membership would fail later, where its fields are read.
  const mother = world.membership(club, noor.userAccountId)!;
  const child = world.membership(club, sami.userAccountId)!;
  // Takes the son’s first role and treats it as a role in a team. Its `teamId` later limits the
  // draft match and the locked folder to that team, so he needs at least one such role.
  const [childsRole] = child.roles as [TeamRole];
  return {
    world,
    noor,
    sami,
    mother,
    child,
    childsRole,
    coachId: world.personNamed('Oluwaseun Adébáyò-Fairweather').userAccountId,
    administratorId: world.personNamed('Gwenllian Prys-Abercrombie').userAccountId,
    mothersSession: new Session(world, noor.userAccountId, club),
  };
}

/**
 * Derived from the function, so a person added to its result is available to all helpers without a
 * second declaration.
 */
type People = ReturnType<typeof findPeople>;

/**
 * Changes the mother’s account in place, but replaces the two address records. Code that needs the
 * current address must therefore look it up by its id again, as the state reader does.
 */
function fillInPrivateDetails({ world, noor, mother, child, coachId }: People) {
  noor.email = 'secret-address@people.example';
  noor.mobiles = [{ number: '+44secret-phone', mobileVerified: true }];
  // Blocking the coach has effects further down: the chat needs a third member, and the example
  // for `deleteComment` can’t use the comment in the discussion with him.
  noor.brivelSettings = {
    contactsFilter: { blockedUserAccountIds: [coachId] },
    note: 'secret-settings',
  } as never;
  const { addresses } = directoryOf(world);
  // Both addresses get the same details, with the mother as the payer. She thus pays for herself
  // and for her son.
  for (const { addressId } of [mother, child]) {
    const details = {
      notes: 'secret-note',
      autoPayerId: noor.userAccountId,
      autoPayLimit: 1000,
      autoPayAgreed: { upTo: 1000, currency: 'gbp' },
      clubData: { autoPay: { paymentMethod: 'STRIPE' } },
      address1: 'secret-street',
      postCode: 'secret-code',
    };
    // The details are spread last and so win over the demo values; other fields of the address
    // stay. If there were no address yet, spreading `undefined` would add nothing, and the record
    // would consist of the details alone.
    addresses.set(addressId, { ...addresses.get(addressId), ...details });
  }
  return { addresses };
}

/** Adds a match that only its managers can see yet, and invites the child. */
function addDraftMatch({ world, child, childsRole, coachId }: People) {
  // The first fixture of the calendar serves as the template, so the demo calendar must contain at
  // least one event of the type `Fixture`.
  const calendar = calendarOf(world, club);
  const match = [...calendar.events.values()].find(({ eventType }) => eventType === 'Fixture')!;
  // Overrides what decides who sees the match and when: it starts 30 days from now, carries -1 as
  // its cancelled and deleted dates whatever the template had, belongs to the son’s team and is a
  // draft by the coach. The other publish options are kept by the inner spread.
  const event: StoredEvent = {
    ...match,
    startDate: Date.now() + 30 * DAY_MS,
    cancelledDate: -1,
    deletedDate: -1,
    creatorId: coachId,
    batchId: EVENT_BATCH_ID,
    contactLabelIds: [childsRole.teamId],
    description: 'secret-plan',
    notes: 'secret-tactics',
    publishOptions: { ...match.publishOptions, draftEvent: true },
  };
  const { eventFixtureId } = event;
  // The copy has kept the `eventFixtureId` of its template, so it takes the place of that match in
  // the map instead of standing beside it. Anything that refers to the demo match by id now finds
  // the draft.
  calendar.events.set(eventFixtureId, event);
  // The invitee is built from the new event, not from the template, and carries a private answer
  // that must not reach strangers.
  calendar.storeInvitees(eventFixtureId, [
    { ...createInvitee(event, child), responseMessage: 'secret-answer', selected: 1 },
  ]);
  const [competitionId] = calendar.competitions.keys();
  // At least one venue needs a `kestroUrl`; otherwise the destructuring throws. The address is
  // used in the example for `kestroCheckIn`.
  const { kestroUrl } = [...calendar.venues.values()].find((venue) => venue.kestroUrl)!;
  return { calendar, event, eventFixtureId, competitionId, kestroUrl };
}

/** Adds an unpaid invoice, a paid one and a donation. */
function addInvoices({ world, noor: { userAccountId } }: People) {
  // The ledger is bound to the world first and to the club second. The same ledger is returned,
  // because `addStatement` and the state reader need it later.
  const ledger = ledgerOf(world)(club);
  const stripeInvoiceId = world.nextId('stripeInvoice') + INVOICE_ID_OFFSET;
  const [paidInvoiceId, donationInvoiceId] = [stripeInvoiceId + 1, stripeInvoiceId + 2];
  // A template, not a stored record: the first invoice of the ledger under a new id and with the
  // mother as its user. The ledger receives further copies, so later changes to the stored
  // invoices don’t show in this object.
  const invoice = { ...ledger.findInvoices()[0]!, stripeInvoiceId, userAccountId, notes: 'secret-bill' };
  // Turns the first product of the template into a donation by changing its type; the price and
  // all other fields stay.
  const donation = { ...invoice.invoiceProducts[0]!, stripeProductTypeId: ProductType.Donation };
  // In these records, a `paidTimestamp` of -1 means unpaid, and an `eventFixtureId` of -1 cuts the
  // link to an event that the template may have. The donation is unpaid too, so that
  // `makeDonation` has something to work on. Its items are replaced, so it contains the donation
  // product and nothing else.
  ledger.addInvoices([
    { ...invoice, paidTimestamp: -1, eventFixtureId: -1 },
    {
      ...invoice,
      stripeInvoiceId: paidInvoiceId,
      paidTimestamp: Date.now(),
      paymentType: 'CASH',
      eventFixtureId: -1,
    },
    {
      ...invoice,
      stripeInvoiceId: donationInvoiceId,
      eventFixtureId: -1,
      paidTimestamp: -1,
      paidById: userAccountId,
      stripeInvoiceItems: [{ userAccountId, stripeInvoiceProduct: donation }],
    },
  ]);
  return { ledger, invoice, stripeInvoiceId, paidInvoiceId, donationInvoiceId };
}

/**
 * The season comes from the invoice, so the fees found here belong to the same season as the
 * invoice that the requests name.
 */
function findProducts(world: World, clubSeasonId: number) {
  const shop = shopOf(world)(club);
  // “Previous” means the first season in the map with another id; no dates are compared. With a
  // single season the id would be `undefined`, and the examples for `archiveSeason` and
  // `copySeasonProducts` would lack their old season.
  const [previousSeasonId] = [...shop.seasons.keys()].filter((id) => id !== clubSeasonId);
  // Returns the first product of the type in that season. The `!` hides a missing one: without a
  // membership fee, `requestFields` would throw when it takes the ids from it.
  const productOfType = (type: ProductType) =>
    shop.productsOfSeason(clubSeasonId).find(({ stripeProductTypeId }) => stripeProductTypeId === type)!;
  const membershipFee = productOfType(ProductType.Membership);
  const matchFee = productOfType(ProductType.MatchFee);
  return { shop, previousSeasonId, membershipFee, matchFee };
}

/** Adds what a monthly payment needs: the club’s accounts, a card, a mandate and a statement. */
function addMonthlyPayment(people: People, invoices: ReturnType<typeof addInvoices>) {
  const { mothersSession, noor } = people;
  const accountIds = switchOnMonthlyPayments(people);
  const wallet = walletOfMember(mothersSession, noor.userAccountId);
  // Throws if the mother’s wallet has no default card, since no card is created in this function.
  const { stripeCardId } = wallet.defaultCard!;
  const mandate = addMandate(people);
  // Needs the invoices, because the statement is tied to the unpaid one. `addInvoices` must have
  // run before.
  const autoPayStatementId = addStatement(people, invoices);
  connectAccounting(people);
  return { ...accountIds, wallet, stripeCardId, ...mandate, autoPayStatementId };
}

/**
 * The switch is an attribute named `AUTO_PAY`, stored for the club’s `dravoVoucherId` and with 0
 * in place of a member’s id. Its value joins the provider and the account: a connected account
 * with the id 7 gives `STRIPE:7`.
 */
function switchOnMonthlyPayments({ world }: People) {
  const { cardAccounts, debitAccounts } = clubAccountsOf(world).ofClub(club);
  // Takes the first card account and the first debit account; the club must have one of each, or
  // the destructuring throws.
  const [{ stripeConnectedAccountId }, { goCardlessAccountId }] = [cardAccounts[0]!, debitAccounts[0]!];
  const monthlyPayments = {
    attributeId: world.nextId('attribute'),
    userAccountId: 0,
    dravoVoucherId,
    created: 1,
    edited: 1,
    name: 'AUTO_PAY',
    value: `STRIPE:${stripeConnectedAccountId}`,
  };
  actionsAndAttributesOf(world).attributes.set(monthlyPayments.attributeId, monthlyPayments);
  return { stripeConnectedAccountId, goCardlessAccountId };
}

/**
 * Creating a mandate yields a form, and the form is the handle for the next two steps: finding the
 * mandate’s id and activating it. Without the activation, the mother would have a mandate that was
 * merely begun.
 */
function addMandate({ world, noor: { userAccountId } }: People) {
  const mandates = mandatesOf(world);
  const mandateForm = mandates.createMandate(userAccountId, 'secret-mandate');
  const { goCardlessMandateId } = mandates.findByForm(mandateForm);
  mandates.activateMandate(mandateForm);
  return { mandates, goCardlessMandateId };
}

/** Adds a statement with the mother’s unpaid invoice, whose payment has failed. Returns its id. */
function addStatement(
  { world, noor: { userAccountId } }: People,
  { ledger, stripeInvoiceId }: ReturnType<typeof addInvoices>,
): number {
  // Takes over a demo statement that has already failed, so the details of the failure needn’t be
  // made up. At least one statement must have a `failed` value above 0.
  const failedStatement = [...statementsOf(world).values()].find(({ failed }) => failed > 0)!;
  const { autoPayStatementId } = failedStatement;
  // Keeps the id and the failure, but gives the statement to the mother and clears any dispute
  // with -1, so that `disputeAutoPayStatement` can start from an undisputed one. The link is made
  // on both sides: `saveProgress` writes the statement’s id to the invoice in the ledger, and the
  // invoice it returns goes into the statement.
  statementsOf(world).set(autoPayStatementId, {
    ...failedStatement,
    userAccountId,
    dravoVoucherId,
    disputed: -1,
    stripeInvoices: [ledger.saveProgress(stripeInvoiceId, { autoPayStatementId })],
  });
  return autoPayStatementId;
}

/**
 * Sets the whole connection for the club, replacing an earlier one. The code’s id 1 is the one
 * that the request fields send as `partnerAccountCodeId`.
 */
function connectAccounting({ world, noor: { userAccountId } }: People): void {
  const accountCode = {
    partnerAccountCodeId: 1,
    paymentType: 'CASH',
    accountCode: '1',
    partnerType: 'XERO',
    transactionFee: false,
  } as const;
  accountingConnectionsOf(world).set(club, {
    connectedAt: 1,
    connectedById: userAccountId,
    accountCodes: [accountCode],
  });
}

/** Adds a chat between the mother and the coach, with a poll. */
function addChat({ world, noor: { userAccountId }, coachId }: People) {
  const chats = chatsOf(world);
  // The mother has blocked the coach. With a third member, both can still read and change the chat.
  const memberIds = [userAccountId, coachId, world.personNamed('Wren Ito').userAccountId];
  const chat = chats.startChat(club, memberIds, { title: 'secret-title' });
  // The id is drawn before the poll exists, because the message that carries the poll has to name
  // it in its tag.
  const pollQuestionId = world.nextId('poll');
  const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
  const mothersMessage = chats.addMessage(chat, { userAccountId, message: 'secret-message', resourceTags });
  // This message has no poll attached. The example for `savePoll` uses it as the place for a new
  // one.
  const coachsMessage = chats.addMessage(chat, { userAccountId: coachId, message: 'secret-question' });
  const [demoPoll] = chats.polls.values();
  // Stores the poll under the id that the message’s tag already names. The answer options come
  // from the first demo poll, and `requestExamples` reads the first of them for `answerPoll`, so
  // that poll needs at least one option.
  chats.polls.set(pollQuestionId, { ...demoPoll!, pollQuestionId, questionText: 'secret-poll' });
  return { chats, chat, pollQuestionId, mothersMessage, coachsMessage };
}

/** Makes the mother the author of a post, and adds a private discussion and a comment that somebody has reported. */
function addPost({ world, noor: { userAccountId }, coachId }: People) {
  // Works on the first post of the address book. The entry is changed in place, so the feed itself
  // shows the new author, discussion and comment.
  const entry = [...feedOf(world).values()].find(({ post }) => post.addressBookId === addressBookId)!;
  const { newsfeedPostId } = entry.post;
  const comment = {
    commentId: PRIVATE_COMMENT_ID,
    userAccountId,
    creatorId: userAccountId,
    timestamp: 1,
    postItemId: -1,
    comment: 'secret-comment',
    flaggedAdvertisement: '',
    flaggedInappropriate: '',
  };
  const discussion = {
    discussionId: DISCUSSION_ID,
    userAccountIds: [userAccountId, coachId],
    postItemId: -1,
  };
  // Replaces all discussions of the entry, so the private one between the mother and the coach is
  // the only one left.
  entry.discussions = [{ ...discussion, comments: [comment] }];
  // Copies the private comment, but with its own id, a plain text and a non-empty
  // `flaggedAdvertisement`, which marks it as reported. The two `unFlagComment…` examples and
  // `deleteComment` use it.
  const reportedComment = {
    ...comment,
    commentId: REPORTED_COMMENT_ID,
    comment: 'x',
    flaggedAdvertisement: '1',
  };
  // Overwrites the post’s author and its whole list of comments, so the reported comment is the
  // only one directly on the post.
  Object.assign(entry.post, { userAccountId, comments: [reportedComment] });
  // The post must have at least one item. Its id goes into the request fields, and the state
  // reader watches the captions of all items.
  const [item] = entry.post.postItems as [(typeof entry.post.postItems)[0]];
  const { postItemId } = item;
  item.sketchData = { customPracticeId: SKETCH_ID, externalFilePath: 'x' } as never;
  return { entry, newsfeedPostId, reportedComment, postItemId };
}

/** Adds a video to the club’s library, and a design for social media. */
function addMediaAndDesign({ world, noor: { userAccountId } }: People) {
  const media = {
    dravoVoucherId,
    userAccountId,
    caption: 'secret-caption',
    originalFileLocation: 'secret-file',
    mimeType: 'video/mp4',
  };
  // The details are returned along with the new id, because `addUploads` needs the file’s location
  // and type to store its content.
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
  // `directory` is added here, outside the typed design, as a private text that can be recognised
  // in a response. The cast lets the extra field through.
  postsOf(world).set(vimblyPostId, { ...design, directory: 'secret-design' } as never);
  return { media, clubMediaId, vimblyPostId };
}

/** Uploads a picture and a document, and sends the document to the chat. */
function addUploads(
  { world, noor: { userAccountId }, mothersSession }: People,
  { chats, chat }: ReturnType<typeof addChat>,
  media: { originalFileLocation: string; mimeType: string },
) {
  // Both uploads are private ones, with `isClubDocs` set to false, unlike the upload in the
  // request examples.
  const picture = {
    mimeType: 'image/png',
    fileSize: 9,
    fileName: 'secret-upload.png',
    isClubDocs: false,
    objectData: {},
  };
  const document = { ...picture, mimeType: 'application/pdf', fileName: 'secret-upload.pdf' };
  const { setUpAwsSketch, setupSessionUpload } = attachmentHandlers;
  // Goes through the handlers that requests use too, in the mother’s session, so she owns the
  // uploads just as after a real request. The picture yields a `sketch` and the document a
  // `session`; the casts rely on results that are available at once, not on promises.
  const sentPicture = setUpAwsSketch!(picture as never, mothersSession) as SetUpResult;
  const sentDocument = setupSessionUpload!(document as never, mothersSession) as SetUpResult;
  // Shaped like the bodies of later requests, so that the examples can pass them on as they are.
  // The paths extend the key from the set-up: `a/b` becomes `a/b/x.png`.
  const uploads = {
    picture: {
      customPracticeId: sentPicture.sketch!.customPracticeId,
      externalFilePath: `${sentPicture.fullKey}/x.png`,
    },
    document: {
      sessionEntityId: sentDocument.session!.sessionEntityId,
      resourceLocation: `${sentDocument.fullKey}/x.pdf`,
    },
  };
  const storage = storageOf(world);
  // Puts content at exactly the paths named above, and at the location of the library’s video.
  // Without it, requests for these files would name paths where this function has stored nothing.
  storage.save(uploads.picture.externalFilePath, 'image/png', 'x');
  storage.save(uploads.document.resourceLocation, 'application/pdf', 'x');
  storage.save(media.originalFileLocation, media.mimeType, 'x');

  const { sessionEntityId: contentId } = uploads.document;
  const attachments = [{ contentType: 'SessionEntity', contentId, sessionData: sentDocument.session }];
  // Sending the document makes it part of the chat as well, so the chat’s members have a second
  // way to it besides its owner’s uploads.
  chats.addMessage(chat, { userAccountId, attachments: attachments as never });
  return { uploads };
}

/** Registers the mother for tax relief on donations, and the club as a charity. */
function addDonor({ world, mothersSession, administratorId }: People) {
  const donor = { email: 'x@people.example', firstName: 'x', lastName: 'x', addressLine1: 'secret-home' };
  // The handler assigns the donor’s id, which the next call needs to refer to the same donor.
  const { donorId } = giftAidHandlers.createDonor!(donor as never, mothersSession) as { donorId: string };
  // `void` discards the result, so nothing here waits for it or looks at it.
  void giftAidHandlers.setDonorActiveAuth!({ ...donor, donorId } as never, mothersSession);

  const charity = { charityId: 'AB12345' };
  // The charity’s id belongs to the club, not to a donor, so this call uses the administrator’s
  // session instead of the mother’s.
  void giftAidHandlers.setCharityId!(charity as never, new Session(world, administratorId, club));
  // `donor` is returned without its id. The id travels separately and reaches requests through the
  // general field `donorId`.
  return { donor, donorId, charity };
}

/** Adds a report of the match to the club’s website. Only the team can read it. */
function addMatchReport({ world, coachId }: People, eventFixtureId: number) {
  const site = siteFor(world, club)!;
  // The address contains the match’s id: match 12 gives `events/reports/12`, and the page’s
  // `srcUrl` becomes `events/reports/12_template_1`.
  const url = `events/reports/${eventFixtureId}`;
  const sitesPageId = world.nextId('sitesPage');
  const [demoPage] = site.pages.values();
  // The first page of the site supplies the remaining fields. `visible: 'teamOnly'` together with
  // the match’s id ties the report to the team of that match.
  const page = {
    ...demoPage!,
    url,
    title: 'secret-report',
    template: 'News article',
    sitesPageId,
    authorId: coachId,
    data: { srcUrl: `${url}_template_1`, eventFixtureId, visible: 'teamOnly' as const },
  };
  site.pages.set(sitesPageId, page);
  return { site, page, sitesPageId };
}

/** Adds a document in a folder that only the child’s team can open. */
function addLockedDocument({ world, childsRole, coachId }: People) {
  const documents = foldersOf(world);
  // The folder lies directly below the club’s top folder. The label of the son’s team is what
  // limits who may open it.
  const { sessionFolderId } = documents.addFolder({
    dravoVoucherId,
    parentSessionFolderId: documents.topFolderOf(dravoVoucherId).sessionFolderId,
    folderName: 'Lifts',
    contactLabelIds: [childsRole.teamId],
    isEncrypted: true,
  });
  // The title is the private part: it must not appear in answers to people outside the team.
  const file = { sessionFolderId, title: 'secret-document', authorId: coachId } as never;
  const { sessionEntityId } = documents.addSession(file);
  return { documents, sessionFolderId, sessionEntityId };
}

/**
 * The people come first, since nearly every step needs them. The invoices precede the products and
 * the monthly payment, the match precedes its report, and the chat and the library precede the
 * uploads.
 */
function createRecords(world: World) {
  const people = findPeople(world);
  const details = fillInPrivateDetails(people);
  const match = addDraftMatch(people);
  const invoices = addInvoices(people);
  const products = findProducts(world, invoices.invoice.clubSeasonId);
  const monthlyPayment = addMonthlyPayment(people, invoices);
  const chat = addChat(people);
  const post = addPost(people);
  const library = addMediaAndDesign(people);
  const uploads = addUploads(people, chat, library.media);
  const donor = addDonor(people);
  const report = addMatchReport(people, match.eventFixtureId);
  const document = addLockedDocument(people);
  // Written in the coach’s session, so the coach is the sender and the mother the only recipient.
  storeLetter(new Session(world, people.coachId, club), {
    to: [people.noor.userAccountId],
    subject: 'secret-subject',
    text: 'secret-letter',
  });
  // The results are merged into one flat object, in which a later key silently replaces an earlier
  // one of the same name. A new helper must therefore return names that no other helper uses.
  return {
    ...people,
    ...details,
    ...match,
    ...invoices,
    ...products,
    ...monthlyPayment,
    ...chat,
    ...post,
    ...library,
    ...uploads,
    ...donor,
    ...report,
    ...document,
  };
}

type Records = ReturnType<typeof createRecords>;

/**
 * Creates one record of each kind for a mother and her son, to test what strangers can read and change. In the result,
 * the function `state` returns a text that changes whenever one of these records changes. All other results are values
 * for requests.
 */
export function createFamily(world: World) {
  // Runs once per call and changes the world. The state reader is made afterwards, so its tracking
  // starts with the family already in place.
  const records = createRecords(world);
  return {
    state: createStateReader(records),
    fields: requestFields(records),
    examples: requestExamples(records),
    form: formFields(records),
  };
}

/** Returns a function that returns the current content of all records. */
function createStateReader(records: Records) {
  const {
    world,
    noor,
    sami,
    mother,
    child,
    childsRole,
    addresses,
    calendar,
    event,
    eventFixtureId,
    ledger,
    stripeInvoiceId,
    paidInvoiceId,
    wallet,
    mandates,
    autoPayStatementId,
    chats,
    chat,
    pollQuestionId,
    entry,
    media,
    vimblyPostId,
    site,
    page,
    sitesPageId,
    documents,
    sessionEntityId,
  } = records;
  const { userAccountId } = noor;
  // Tracking is set up once, outside the returned function, and that function asks it anew at each
  // call.
  const countRecords = trackRecords(world);
  // Compare the texts from before and after a request. Some records are held as objects, which
  // reveals changes made in place; others are looked up by id at each call, which reveals replaced
  // or removed ones, as a missing entry becomes `null` in the JSON array. The invitees are spread
  // into an array because a map would be written as `{}`. Some entries are deliberately narrow:
  // only the captions of post items and the number of chat members count.
  return () =>
    JSON.stringify([
      countRecords(),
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
      [...calendar.inviteesOf(event).values()],
      ledger.findInvoiceOrDeleted(stripeInvoiceId),
      chats.polls.get(pollQuestionId),
      world.clubs.get(club),
      wallet.cards,
      mandates.ofUser(userAccountId),
      statementsOf(world).get(autoPayStatementId),
      entry.post.postItems.map(({ caption }) => caption),
      ledger.findInvoiceOrDeleted(paidInvoiceId),
      site.pages.get(sitesPageId),
      site.files.size,
      site.files.get('menu.json'),
      documents.sessions.get(sessionEntityId),
      postsOf(world).get(vimblyPostId),
      chat.members.length,
      world.teams.get(childsRole.teamId),
      world.membership(club, userAccountId)?.userAccountId,
    ]);
}

/** The values for the fields of requests, by the name of the field. */
function requestFields(records: Records) {
  const {
    world,
    noor,
    sami,
    mother,
    childsRole,
    event,
    eventFixtureId,
    competitionId,
    kestroUrl,
    invoice,
    stripeInvoiceId,
    membershipFee,
    stripeConnectedAccountId,
    goCardlessAccountId,
    stripeCardId,
    goCardlessMandateId,
    autoPayStatementId,
    chat,
    pollQuestionId,
    mothersMessage,
    newsfeedPostId,
    postItemId,
    clubMediaId,
    vimblyPostId,
    donorId,
    sitesPageId,
    sessionFolderId,
    sessionEntityId,
    page,
  } = records;
  // A product has two ids here: `stripeProductId` for the product itself and this one for its
  // current version, which invoices and fees refer to.
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = membershipFee;
  const { userAccountId } = noor;
  // Looks for a bulletin of this club; without one, the destructuring throws.
  const { forwardedEmailId } = bulletinsOf(world).find((one) => one.club === club)!;
  const { stripeProductId } = membershipFee;

  // Each name has a single value for all methods, so a method that needs something else gets it
  // from `requestExamples`. Ids point to the family’s records where there is one. Dates run from 0
  // to 9e12 milliseconds, that is from 1970 to about 2255, so the draft match lies inside the
  // range. New texts are `x`, as in the title of `sitesPage`, so a successful write differs from
  // the `secret-` text it replaces.
  return {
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
    addressLabelId: childsRole.addressLabelId,
    contactLabelId: childsRole.teamId,
    contactLabelIds: [childsRole.teamId],
    contactLabels: [childsRole.teamId],
    conversationId: chat.record.conversationId,
    conversationHash: chat.record.conversationHash,
    conversationMessageId: mothersMessage.conversationMessageId,
    lastReceivedMessageId: 0,
    pollQuestionId,
    eventFixtureId,
    eventFixtureIds: [eventFixtureId],
    batchId: event.batchId,
    eventVenueId: 1,
    stripeInvoiceId,
    stripeInvoiceIds: [stripeInvoiceId],
    clubSeasonId: invoice.clubSeasonId,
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
    commentId: PRIVATE_COMMENT_ID,
    discussionId: DISCUSSION_ID,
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
}

/** Further values that the requests of some methods need. */
function requestExamples(records: Records) {
  const {
    world,
    noor,
    sami,
    mother,
    coachId,
    administratorId,
    mothersSession,
    kestroUrl,
    invoice,
    stripeInvoiceId,
    paidInvoiceId,
    donationInvoiceId,
    previousSeasonId,
    matchFee,
    chats,
    pollQuestionId,
    coachsMessage,
    reportedComment,
    clubMediaId,
    vimblyPostId,
    uploads,
    donor,
    charity,
    sessionFolderId,
    shop,
    membershipFee,
  } = records;
  const { currentStripeInvoiceProductId: stripeInvoiceProductId } = membershipFee;
  const { userAccountId } = noor;
  // Finds a registration question that has a club option, since the examples edit, reorder and
  // delete that option. The club needs at least one.
  const question = questionsAndAnswersOf(world)
    .questionsByClub.get(club)!
    .find(({ clubOption }) => clubOption)!;
  const { clubRegistrationOptionId } = question.clubOption!;
  const upload = { mimeType: 'image/png', fileSize: 9, fileName: 'x.png', objectData: {}, isClubDocs: true };
  // The mother is charged the membership fee and, in the next constant, her son the match fee, so
  // requests that take both lists cover both people.
  const fees = { confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId }], notifyUser: false };
  const childFees = [
    { userAccountId: sami.userAccountId, stripeInvoiceProductId: matchFee.currentStripeInvoiceProductId },
  ];
  // The general fields name the mother as `targetUserAccountId`. Methods about taking part in the
  // match or a team need her son, who is the invitee.
  const forChild = { targetUserAccountId: sami.userAccountId };
  // Asks the real handler for the site’s documents, because `deleteSiteDoc` needs the id of an
  // existing one. The list must not be empty.
  const { siteDocs } = documentHandlers.findSiteDocs!({}, mothersSession) as { siteDocs: SiteDocument[] };
  const seasons = { oldClubSeasonId: previousSeasonId, clubSeasonId: invoice.clubSeasonId };
  // The amount is calculated from the invoice with the shared function, so it stays right when the
  // demo prices change.
  const owed = { amount: chargedAmount(invoice), collectorId: -1 };
  const answers = ['x', 'y'].map((answerText) => ({ answerText }));
  // An answer must name an option of this very poll, so the id is read from the stored poll.
  const { pollAnswerOptionId } = chats.polls.get(pollQuestionId)!.pollAnswerOptions[0]!;
  const tag = { resourceType: 'CLUB_MEDIA', resourceId: clubMediaId, targetType: 'USER_ACCOUNT' };
  const value = { userAccountId, textValue: 'x' };
  const intent = { displayName: 'x', trainingPhrasesParts: [], messageTexts: 'x', payload: '' };
  // The key type rejects names that aren’t methods, but the values are merely objects, so a wrong
  // field in an example isn’t noticed by the compiler. Methods get the record that fits their
  // purpose: `clearPaymentData` the paid invoice, `makeDonation` the donation, `answerPoll` the
  // coach’s account. A new season lasts 1e10 milliseconds, about 116 days.
  const examples: Partial<Record<Method, object>> = {
    addFolder: { parentSessionFolderId: sessionFolderId, folderName: 'x' },
    addResourceTags: { tags: [{ ...tag, targetId: userAccountId }] },
    acknowledgeSelection: forChild,
    answerPoll: { pollAnswer: { pollQuestionId, userAccountId: coachId, pollAnswerOptionId } },
    archiveSeason: seasons,
    clearPaymentData: { stripeInvoiceId: paidInvoiceId },
    clubRegistrationOptionLive: { clubRegistrationOptionId },
    confirmMatchFees: { ...fees, confirmFeesJson: childFees },
    conversationAddUser: { targetUserAccountId: administratorId },
    copySeasonProducts: seasons,
    createClubSeason: { startDate: Date.now(), endDate: Date.now() + 1e10 },
    createDonor: { email: 'x@people.example' },
    createInvoices: {
      eventFixtureId: -1,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    },
    // Its author, a mother, can’t read the other comment, because she has blocked the coach.
    deleteComment: { commentId: reportedComment.commentId },
    deleteContact: forChild,
    deleteSiteDoc: { id: siteDocs[0]!.id },
    disputeAutoPayStatement: { disputeData: { message: 'x', stripeInvoiceIds: [stripeInvoiceId] } },
    deleteClubRegistrationOption: { clubRegistrationOptionId },
    draftForEvent: forChild,
    dropFromEvent: forChild,
    editClubSeason: { startDate: Date.now(), endDate: Date.now() + 1e10 },
    editConcession: { stripeConcessionId: [...shop.concessions.keys()][0], concessionType: 'x' },
    getEmbeddableTempUrl: { customPracticeId: SKETCH_ID },
    getSessionEntityJson: { sessionEntityId: uploads.document.sessionEntityId },
    getPredictedMatchFeeProducts: { baseStripeInvoiceProductId: stripeInvoiceProductId },
    inviteUser: { firstName: 'x', email: 'x@people.example' },
    lambdaResizeImages: uploads.picture,
    makeDonation: { ...charity, stripeInvoiceId: donationInvoiceId },
    markCashPayment: owed,
    paidByBACS: owed,
    paidByPOS: owed,
    reactToPost: { reactionTypeId: 1000 },
    removeEventFixtureUser: forChild,
    resolveAutoPayStatement: { paymentDue: Date.now() },
    respondToEvent: forChild,
    savePoll: {
      pollQuestion: { questionText: 'x', pollAnswerOptions: answers },
      attachToId: coachsMessage.conversationMessageId,
    },
    savePostItem: uploads.picture,
    saveProductGroup: {
      productGroup: { productGroupId: -1, clubSeasonId: invoice.clubSeasonId, heading: 'x' },
    },
    selectForEvent: forChild,
    sendConnectEmail: { stripeEmail: 'x@people.example' },
    setCharityId: charity,
    setDonorActiveAuth: donor,
    setEventUserType: forChild,
    setRequiredProductType: { requiredDueDate: Date.now() },
    unFlagCommentAdvertisement: { commentId: reportedComment.commentId },
    unFlagCommentInappropriate: { commentId: reportedComment.commentId },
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
    sessionSave: uploads.document,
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
  return examples;
}

/** The values for the fields of forms. In forms, files and pictures are texts, too. */
function formFields(records: Records) {
  const { noor, sami } = records;
  // Shared by the player below; empty texts stand for inputs that were left blank.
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
  // The registration names the son’s existing account, so it concerns a known member and not a new
  // person.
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
  // Turned into JSON because a form field can’t hold nested objects; the players and their
  // addresses travel inside this one text.
  const registration = JSON.stringify({
    uuid: 'x',
    club,
    registered: 'other',
    players: [player],
    guardians: [],
  });
  // `menu.json` is the file whose content the state reader includes, so overwriting it through a
  // form changes the state. The contents `{}` are a text as well, like every value here.
  return {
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
}
