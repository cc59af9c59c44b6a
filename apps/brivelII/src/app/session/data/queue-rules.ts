import type { SocketMethod } from '@common/wire/socket-method';

/** In `runOnce`, this means that the server must never carry out the request twice. */
export const ALWAYS = '';

const methods = (...names: SocketMethod[]): ReadonlySet<string> => new Set(names);

/** Used in `quotedTextOf` for requests in which the person hasn't written anything. */
const noQuotedText = () => '';

/** How the queue treats each method. A method that is in no list is sent again until it is answered. */
export const queueRules = {
  /** If a request is unanswered for this many milliseconds, the app checks whether the server is still there. */
  answerTimeoutMs: 10_000,
  slowAnswerTimeoutMs: 60_000,
  /** The timeout for all requests while the server is busy with heavy ones. */
  busyAnswerTimeoutMs: 300_000,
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

  /**
   * While the server works on one of these requests, it may answer all others late. It also counts as busy if more than
   * `maxRequestsUnlessBusy` requests are unanswered.
   */
  heavy: methods('syncAddressBook', 'archiveSeason', 'makePayments', 'invoiceReport', 'statsScanner'),
  maxRequestsUnlessBusy: 10,
  /**
   * With the timestamp -1, these requests load everything, which takes long. If the app asks for changes at the same
   * time, it uses the same answer.
   */
  fullSyncs: methods('syncConversations'),

  /**
   * These requests move money, so they are never sent twice. If the answer gets lost, the caller has to look up what
   * has happened.
   */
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
   * These requests create, email or delete something. If the person tries again after a missing answer, the server must
   * not do it a second time. Where a field is named, this only applies to new records, which have the id -1 in this
   * field.
   */
  runOnce: {
    addFolder: ALWAYS,
    createClubRole: ALWAYS,
    createClubSeason: ALWAYS,
    createConversation: ALWAYS,
    createNewsfeedPost: ALWAYS,
    deleteEvent: ALWAYS,
    inviteEmails: ALWAYS,
    saveAddress: 'addressId',
    saveCompetition: 'competitionId',
    saveEvent: 'eventFixtureId',
    saveProductGroup: 'productGroupId',
    saveStripeProduct: 'stripeProductId',
    saveUpdateContactLabel: 'contactLabelId',
    sendDirectMessage: ALWAYS,
    sendEmailTemplate: ALWAYS,
  } as Partial<Record<SocketMethod, string>>,
  /** A request with this field notifies people, so the server must not carry it out twice either. */
  notifyField: 'sendPrompts',

  /** These requests are stored on the device until they are answered, even if the app is restarted. */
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

  /**
   * If the server refuses one of these requests after the person has left the page, they get a message. It quotes the
   * text that these functions return.
   */
  quotedTextOf: {
    addEventFixtureUser: noQuotedText,
    acknowledgeSelection: noQuotedText,
    answerPoll: noQuotedText,
    answerRegistrationOption: ({ registrationOption }) =>
      (registrationOption as { title?: string } | undefined)?.title,
    createNewsfeedPost: ({ postItems }) => (postItems as { caption: string }[] | undefined)?.[0]?.caption,
    deleteComment: noQuotedText,
    deleteMessage: noQuotedText,
    draftForEvent: noQuotedText,
    dropFromEvent: noQuotedText,
    kestroCheckIn: ({ checkInData }) => (checkInData as { name?: string } | undefined)?.name,
    postComment: ({ comment }) => comment,
    respondToEvent: noQuotedText,
    saveEvent: noQuotedText,
    selectForEvent: noQuotedText,
    sendMessageMkII: ({ message }) => String(message).replace(/<[^>]*>/g, ''),
    sendNotification: ({ message }) => message,
    setEventUserType: noQuotedText,
    updateBrivelSettings: noQuotedText,
    updateProfile: noQuotedText,
    updateSubscribe: noQuotedText,
    updateTeamNotifications: noQuotedText,
    userPosition: noQuotedText,
  } as Partial<Record<SocketMethod, (fields: Record<string, unknown>) => unknown>>,

  /**
   * These requests are about the person, and not about a single club. If the person changes to another club before the
   * answer, they are sent again for the new one.
   */
  repeatedForNewClub: methods('findUsersTokens', 'initUser', 'syncConversations', 'unviewedNotifications'),

  /** These requests save nothing that the person wrote or did, although their names don't show this. */
  readOnly: methods(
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

  /** The server doesn't answer these requests. */
  withoutAnswer: methods('pushLog'),
  /** These requests record or load what the person has done in the app, so somebody has to be signed in. */
  needSignIn: methods('recordAction', 'getUserActions'),

  /** Errors of these methods are neither shown nor logged. */
  unreportedErrors: ['getSupportContact', 'getFacebookFeed', 'viewedEvent'],
  /** These pages send many requests at once, so slow answers are no reason to check the connection. */
  pagesWithManyRequests: ['/paymentCenter/memberships', '/manage/membersCenter'],
};

/** Matches methods that don't save anything a person wrote or decided. */
export const readOnlyMethods =
  /^(get|sync|find|search|load|list|has|waiting|unviewed|init|push|viewed|opened|typing)/;

/** Whether a request saves something that a person wrote or did. */
export const savesUserInput = (method: string): boolean =>
  !readOnlyMethods.test(method) && !queueRules.readOnly.has(method);
