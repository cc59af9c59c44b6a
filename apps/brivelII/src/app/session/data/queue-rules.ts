import type { SocketMethod } from '@common/wire/socket-method';

const methods = (...names: SocketMethod[]): ReadonlySet<string> => new Set(names);

/** They name nobody. */
const withoutWords = () => '';

/** How the queue treats the methods. What stands in no list is sent again until it is answered. */
export const queueRules = {
  /** Unanswered for this long, the server is asked whether it is still there. */
  patience: 10_000,
  slowPatience: 60_000,
  /** The same while the server has reasons to be slow. */
  busyPatience: 300_000,
  slow: methods(
    'saveEvent',
    'publishEvent',
    'transferInvoicesProduct',
    'makePayments',
    'getPaymentsDue',
    'getMembershipInvoiceReport',
    'deleteStripeInvoice',
    'archiveSeason',
    'getUsersHaveProduct',
    'unviewedNotifications',
    'initUser',
    'clubContacts',
    'uploadSuccess',
    'addCardMkII',
    'savePoll',
    'getFilteredEvents',
    'statsScanner',
    'postInvoiceToXero',
    'pushLog',
    'getXeroConnectedAccounts',
    'scanOverdueStripeInvoices',
  ),

  /** While one of these is open, or a crowd of others, the server has reasons to be slow. */
  heavy: methods('syncAddressBook', 'archiveSeason', 'makePayments', 'invoiceReport', 'statsScanner'),
  crowd: 10,
  /** With the timestamp -1 these ask for everything: they are heavy, and hold the answer to any other sync. */
  fullSyncs: methods('syncConversations'),

  /** They write money. Once one has left, it is never sent again: whoever asked has to look what became of it. */
  sentOnce: methods(
    'addCardMkII',
    'clearPaymentData',
    'confirmFees',
    'confirmMatchFees',
    'confirmMembership',
    'createInvoices',
    'deleteStripeInvoice',
    'detachAutoPayInvoices',
    'editInvoice',
    'makePayments',
    'markCashPayment',
    'paidByBACS',
    'paidByPOS',
    'postInvoiceToXero',
    'recordPartPayment',
    'resolveAutoPayStatement',
    'retryAutoPayStatement',
    'simulateStripePayment',
    'transferInvoicesProduct',
  ),

  /**
   * They make, mail or delete something, each time or where this id is still -1. What isn't answered yet, or stayed unanswered,
   * may be done: who tries again gets that, and no second one.
   */
  makes: {
    addFolder: '',
    createClubRole: '',
    createClubSeason: '',
    createConversation: '',
    createNewsfeedPost: '',
    deleteEvent: '',
    inviteEmails: '',
    saveAddress: 'addressId',
    saveCompetition: 'competitionId',
    saveEvent: 'eventFixtureId',
    saveProductGroup: 'productGroupId',
    saveStripeProduct: 'stripeProductId',
    saveUpdateContactLabel: 'contactLabelId',
    sendDirectMessage: '',
    sendEmailTemplate: '',
  } as Partial<Record<SocketMethod, string>>,
  /** So does whatever says with this field that people are to hear of it. */
  tells: 'sendPrompts',

  /** They wait on the device until they are answered, also over a restart. */
  persisted: methods(
    'acknowledgeSelection',
    'answerPoll',
    'answerRegistrationOption',
    'deleteComment',
    'deleteMessage',
    'flagCommentAdvertisement',
    'flagCommentInappropriate',
    'openedConversation',
    'postComment',
    'recordConsent',
    'respondToEvent',
    'setViewedNotifications',
    'unFlagCommentAdvertisement',
    'unFlagCommentInappropriate',
    'updateSubscribe',
    'updateTeamNotifications',
    'viewedMessage',
  ),

  /** What a refusal is about that comes when nobody waits for it any more, as after a restart. */
  wordsOf: {
    addEventFixtureUser: withoutWords,
    acknowledgeSelection: withoutWords,
    answerPoll: withoutWords,
    answerRegistrationOption: ({ registrationOption }) =>
      (registrationOption as { title?: string } | undefined)?.title,
    createNewsfeedPost: ({ postItems }) => (postItems as { caption: string }[] | undefined)?.[0]?.caption,
    deleteComment: withoutWords,
    deleteMessage: withoutWords,
    draftForEvent: withoutWords,
    dropFromEvent: withoutWords,
    kestroCheckIn: ({ checkInData }) => (checkInData as { name?: string } | undefined)?.name,
    postComment: ({ comment }) => comment,
    respondToEvent: withoutWords,
    saveEvent: withoutWords,
    selectForEvent: withoutWords,
    sendMessageMkII: ({ message }) => String(message).replace(/<[^>]*>/g, ''),
    sendNotification: ({ message }) => message,
    setEventUserType: withoutWords,
    updateBrivelSettings: withoutWords,
    updateProfile: withoutWords,
    updateSubscribe: withoutWords,
    updateTeamNotifications: withoutWords,
    userPosition: withoutWords,
  } as Partial<Record<SocketMethod, (fields: Record<string, unknown>) => unknown>>,

  /** They ask about the person, so they are asked again for the new club. Answers about a club are of no use there. */
  followTheClub: methods('findUsersTokens', 'initUser', 'syncConversations', 'unviewedNotifications'),

  /** They only ask, though their names don't say so, or tell what the app did by itself. */
  asks: methods(
    'allClubAdministrators',
    'allCompetitions',
    'allEventFixtureInvoices',
    'autoPayStatements',
    'clubEvents',
    'clubOverview',
    'clubProductGroups',
    'clubRegistrationOptionAnswers',
    'clubRegistrationOptions',
    'connectedDevices',
    'deferredBalances',
    'deferredCollections',
    'deliveredMessage',
    'eventFixtureAddresses',
    'eventFixtureUsers',
    'eventFixturesUsers',
    'goCardlessAccounts',
    'invoiceReport',
    'kestroCheckIns',
    'kestroData',
    'latestClubSeason',
    'managerMatchFeeSummary',
    'managerTicketSummary',
    'mandateUrl',
    'matchScrape',
    'oauthUrl',
    'olderNewsfeedPosts',
    'pollById',
    'previousMessages',
    'productEventFixtures',
    'recordAction',
    'recordFitnessActivity',
    'rewardsSummary',
    'rewardsUser',
    'rewardsUsers',
    'saveNotificationToken',
    'scrapeUrl',
    'setViewedNotifications',
    'sitePass',
    'statsScanner',
    'stripeProduct',
    'treasurerMatchFeeSummary',
    'treasurerTicketSummary',
    'userActivity',
    'userCardRegisters',
    'usersMandates',
    'usersSelectedEvents',
    'verificationStatus',
    'websiteWidget',
    'xeroSyncToken',
  ),

  /** Nobody answers them. */
  unanswered: methods('pushLog'),
  /** They say what a person did, so there has to be one. */
  needPerson: methods('recordAction', 'getUserActions'),

  /** Errors that name one of these aren't worth a line in the console. */
  quietErrors: ['getSupportContact', 'getFacebookFeed', 'viewedEvent'],
  /** On these pages much is asked at once, and slow answers are usual: no doubt about the connection there. */
  patientPages: ['/paymentCenter/memberships', '/manage/membersCenter'],
};

/** What begins with one of these words leaves all as it was. */
export const onlyAsks =
  /^(get|sync|find|search|load|list|has|waiting|unviewed|init|push|viewed|opened|typing)/;

/** Whether a person did or wrote something that a request brings to the server. */
export const isWritten = (method: string): boolean => !onlyAsks.test(method) && !queueRules.asks.has(method);
