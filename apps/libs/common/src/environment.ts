declare const ngDevMode: unknown;

const here = globalThis.location as { origin: string; host: string } | undefined;
const origin = here?.origin ?? 'http://127.0.0.1';

/**
 * What a deployment decides: hosts, keys, names. The values here serve a local copy.
 * A key or host that is empty turns its feature off. Hosts have no "/" at their end.
 */
export const Environment = {
  appName: 'brivel',
  /** Only the build for people's devices is. */
  production: typeof ngDevMode !== 'undefined' && !ngDevMode,
  isApp: true,
  /** A developer's own address, where the developer pages are open. */
  devApp: ['localhost:8100', 'localhost:8101'].includes(here?.host ?? ''),
  hmr: false,
  workingTitle: 'Brivel - Team Management Made Easy',
  twitterName: '@brivel',
  siteTitle: 'brivel',
  /** As the stores offer it. */
  appVersion: { ios: '2.1.75', android: '2.1.75' },

  /** The app's identifier on the server, in the socket's address and in every request. */
  APP_ID: 'brivel-web',
  /** Seconds by which a kept request waits longer after each run of the app that left it unanswered. */
  SOCKET_BACK_OFF: 2,

  webHost: origin,
  /** A phone opens links to this domain, and to all hosts below it, in the app. */
  webDomain: here?.host ?? '127.0.0.1',
  /** Where that domain serves the web app. */
  webAppHost: here?.host ?? '127.0.0.1',
  /** Links in mails lead there. */
  webAppBaseAddress: origin,
  /** Where the codes at the gates of venues lead. */
  checkInHost: origin,
  websocketHost: origin.replace(/^http/, 'ws'),
  /** Relative addresses of pictures and files lie there. */
  mediaHost: origin,
  /** Where the media that people upload lie. */
  mediaStorage: `${origin}/storage`,
  /** Gives a file that is attached its address at the media storage. */
  companion: `${origin}/companion`,
  /** Lets people take files from their cloud drive; not offered without an address. */
  cloudDrive: `${origin}/companion/drive`,
  /** Where clubs keep their documents. */
  clubFiles: `${origin}/storage`,
  /** Shows the rounds of cups. */
  competitionHost: origin,
  /** The main site of who makes the product, for its other flavours. */
  makerHost: origin,
  /** Serves the websites that clubs publish, each below the club's code, and takes what they publish. */
  clubSitesHost: `${origin}/sites`,
  /**
   * The page in whose frame webmasters see their site before it is published. It runs scripts of the site, so in
   * production it lies on the main site's host and not on the app's.
   */
  sitePreview: `${origin}/bweb/21/qSitesDev/preview`,
  /** The film that shows administrators how a club gets its website, at Vimeo. */
  websiteFilm: '101',
  /** A recorded talk about the clubs' websites, for webmasters; not offered without an address. */
  websiteWebinar: '',
  /** To which a club turns its own domain when its website goes live. */
  siteNameservers: [1, 2, 3, 4].map((number) => `ns${number}.sites.brivel.test`),
  staticDir: `${origin}/static`,
  tarnikHost: `${origin}/tarnik`,
  testInstanceHost: `${origin}/test-instance`,
  /** A chat of this address book doesn't turn the app to its club; 0 for none. */
  excludedAddressBookId: 0,
  /** The product's own club. Its members also see the media that were made of posts. */
  BrivelClubAddressBookId: 0,
  /** A page on this host name talks to a server on its own host, for work on the app. */
  developmentHostName: '',
  /**
   * Draws graphics and videos for the maker of social posts, Creatomate in production. With its public token the
   * service's own player shows them beforehand; else the app draws its own templates. `templates` replaces their ids.
   */
  renderService: {
    host: `${origin}/outside/renders`,
    publicToken: '',
    templates: {} as Partial<Record<string, string>>,
  },
  /** Pages of drills and of coaching films, whose address the product's own club takes into a post. */
  drills: {
    drillExample: `${origin}/drills/football-passing-12345.jsp`,
    videoSite: `${origin}/outside/coaching`,
    videoExample: `${origin}/outside/coaching/videos/coaching/101?ft=0`,
  },
  /** Players of outside films, to which the film's id is added; Vimeo's in production. */
  vimeoPlayer: `${origin}/outside/films`,
  youtubePlayer: 'https://www.youtube-nocookie.com/embed',
  /** Turns links to accounts into their latest posts, on the clubs' websites. Without it they stay links. */
  twitterWidgets: 'https://platform.twitter.com/widgets.js',
  /** Finds places and countries on the map, Google's in production. */
  mapsHost: `${origin}/outside`,
  /** Serves Google's maps library; the key has to allow it. */
  mapsLibrary: 'https://maps.googleapis.com/maps/api/js',
  /** Draws a map of a place that is known by its address only. */
  staticMaps: 'https://maps.googleapis.com/maps/api/staticmap',
  /** Searches a place on the device's own maps; more of the query follows. */
  mapsSearch: 'https://www.google.com/maps/search/?api=1',
  /** Presents the club's own mails, for circulars. Without it they are only named. */
  clubMailPage: '',
  /** The server's frame for the mails that members write. */
  mailTemplate: 'club-mail',
  /** What the mail service calls its mails about payments. */
  receiptTemplate: '5d0c3d0e-6c0f-4b8e-9a51-2f7b8c1e4a90',
  registrationLinkTemplate: '7be0d5a1-2c94-4f37-8e6b-d1a3f5c80b62',
  paymentOverdueTemplate: 'c1a7f2b4-83d5-4e6f-b0c9-7d2e5a4f1b38',
  /** Clubs whose members count as covered by monthly payments, whatever their own settings say. */
  clubsOverideAutoPay: [] as string[],
  /** Clubs whose treasurers see at once since when somebody is a member. */
  clubsShowingJoinedCreated: [] as string[],
  /** The same for the table of all members, by the clubs' codes. */
  joinedColumnClubs: [] as string[],
  /** Codes of clubs that always follow what their members agreed to with the national hockey body. */
  participationColumnClubs: [] as string[],
  /** Voucher codes of hockey clubs that have nothing to do with it. */
  ehExcludedVoucherCodes: [] as string[],
  /** What explains monthly payments to clubs and their members, outside the app. */
  autoPayResources: { blog: '', slides: '', sheet: '' },
  /** Where clubs keep their books. */
  accounting: { host: `${origin}/outside/accounting` },
  /** Finds moving pictures for chats, Giphy in production. The key goes nowhere else. */
  gifs: { host: `${origin}/outside/gifs`, key: '' },
  /** Proves phone numbers, Google's identity service in production. */
  identityHost: `${origin}/outside/identity`,
  /** The only page that may be handed a sign-in for the web shop. */
  webShopOrigin: '',
  /** Where the web app before this one runs. It and this one may lie in a frame of each other. */
  oldWebApp: origin,
  /** The club that the support sees first on the administration's page. */
  templateClub: '',
  /** The club of those who make the product: they see what the support's assistant finds. */
  staffClub: '',
  /** A film that the developer pages embed, with the script of the service that shows it. */
  embedTest: { script: '', video: '' },
  /** The developer who may open what is being tried out: 0 and empty for nobody. */
  superAdmin: { userAccountId: 0, email: '' },
  /** Opens the developer pages when an address has it in its query. */
  developerWord: '',

  /** The spreadsheets that reports go to. */
  sheets: {
    UserFeedback: '5hnJsdtIK86-ebsg0LtXNInsUYHxIzK8Co6I6I1lpOSK',
    BrivelNewClubCreated: '93LuIEw02GDD4i_C2i6x5A6JGO1LK0FI7R0zNeS0n6KJ',
    BrivelClubStructureError: '3TJ7GgOzvxWQLT9iWtzM3n2Dtw9OTeVbX3FHtOnUYXqV',
  },

  /** Where the national hockey body shows its competitions; the server fetches pages from there. */
  hockeyCompetitions: `${origin}/outside/hockey/competitions`,
  /** Where its members agree to what it asks of who takes part. */
  hockeyConsentForm: `${origin}/outside/hockey/consent`,
  /** Where football's governing body shows its matches, fetched by the server, too. */
  fullTimeSite: `${origin}/outside/full-time`,
  /** Where cricket clubs have their pages, on this host or on hosts of their own below it. */
  playCricketSite: `${origin}/outside/play-cricket`,
  /** Films that explain how matches are imported. */
  importFilms: { fixtures: `${origin}/outside/films/102`, cricket: `${origin}/outside/films/102` },

  /** The match that a new manager finds in the calendar. Its venues are addresses that the server keeps. */
  demoFixture: {
    europeanVenue: { addressId: 1, addressBookId: 1 },
    pacificVenue: { addressId: 2, addressBookId: 1 },
    otherVenue: { addressId: 3, addressBookId: 1 },
    imageUrl: '',
  },

  /** What the product's own site says about its accounting partner. */
  partnerNews: `${origin}/brivel/news/newpartnerxero`,
  /** The club whose website explains the product. */
  brivelDravoVoucherId: 100_000,

  /** The code of the club in which the product is shown: there also an administrator's own searches are kept. */
  demoClub: '',

  /** How cricket's governing body treats what members let it have. */
  ecbPrivacyPolicy: 'https://www.ecb.co.uk/privacy-policy',

  /**
   * Codes of the clubs whose website can do more: questions that the product's assistant answers, a colour behind the
   * title of a page, tags on pages that are no articles.
   */
  websiteClubs: {
    assistant: ['saltmarsh'],
    titleColour: ['saltmarsh'],
    tags: ['saltmarsh'],
    /** Who runs competitions between clubs, and who tries out what they have. */
    competitions: [] as string[],
    liveGames: [] as string[],
  },

  /** Hides the ids of members and clubs in published pages: 16 bytes as Base64. */
  contactEmailKey: 'c2FsdG1hcnNoLWNsdWIhIQ==',

  /**
   * What only some clubs have on their public sites, by their codes: the look of a help centre, and forms that send to
   * where the club keeps the addresses of who wants its letters.
   */
  siteExtras: {
    helpCentre: 'brivel',
    /** The text is markup. */
    counties: { club: '', heading: '', text: '' },
    newsletterA: { club: '', action: '' },
    newsletterB: { club: '', action: '' },
    /** By their full titles, where many clubs' names stand close together. */
    shortClubTitles: {} as Record<string, string>,
  },

  /** The product's public site, for visitors. */
  publicSite: '',

  /** Where people may review the app in public. */
  reviewPages: {
    android: 'https://play.google.com/store/apps',
    ios: 'https://apps.apple.com',
    web: 'https://www.trustpilot.com',
  },

  /** The free guide for volunteers, and where else the product can be met. */
  handbook: {
    file: `${origin}/bweb/handbook/BrivelHandbook.pdf`,
    privacyPolicy: `${origin}/bweb/privacy`,
    follow: [
      { network: 'facebook', handle: 'Brivel', address: 'https://www.facebook.com' },
      { network: 'twitter', handle: '@brivel', address: 'https://twitter.com' },
      { network: 'linkedin', handle: 'Brivel', address: 'https://www.linkedin.com' },
    ],
  },
  /** Keeps the addresses of who wants news by e-mail. The token names our list there. */
  mailingList: {
    host: `${origin}/outside/mailing-list`,
    token:
      '8A4122F346647512A2EBAE8D146777AC95AA2FFA6C9A913A5F8A77250B90F917E811D40F39161B2C493545E2139B7E3E368C88946C6E5C86F67D68F0ACA7DD7F',
  },

  /** Finds the addresses of a postcode, getAddress in production. */
  addressLookup: `${origin}/outside/addresses`,
  /** Links that open the app, or its page in a store. Without a host they aren't offered. */
  dynamicLinks: {
    host: '',
    iosBundle: 'com.corvane.brivel',
    appStoreId: '',
    androidPackage: 'com.corvane.brivel',
  },
  /**
   * Where a browser gets the extension of the shopping rewards, and what the product says about them.
   * `androidClubs` are the codes of the clubs whose members find the rewards in the menu of an Android phone, too.
   */
  rewards: {
    activate: `${origin}/outside/rewards`,
    learnMore: `${origin}/static/fundraising/rewards`,
    blog: `${origin}/static/fundraising/blog`,
    androidClubs: [] as string[],
  },

  /**
   * What explains the lottery to clubs, the club whose story is told, and who speaks in the recorded talk. An empty
   * address hides its button.
   */
  fundraising: {
    lottery: `${origin}/static/fundraising/lottery.pdf`,
    onboarding: `${origin}/static/fundraising/first-steps.pdf`,
    checklist: `${origin}/static/fundraising/checklist.pdf`,
    story: `${origin}/static/fundraising/pellam.pdf`,
    questions: `${origin}/static/fundraising/questions`,
    talk: `${origin}/static/fundraising/talk`,
    storyClub: 'Pellam',
    guest: 'Imogen Arkwright',
    /** The project that the forecast belongs to. Forecasts that were mailed lie below it. */
    initiative: `${origin}/static/fundraising/hearthwick`,
    /** Who runs the forecast's page, at its foot. */
    notice: '',
  },

  /** Mail to a team's address at this domain reaches the whole team. */
  teamMailDomain: 'team.brivel.test',

  /** Clubs build their questions with the forms of 2022. Without it all have the earlier ones. */
  newRegistrationForms: true,
  /**
   * Administrators try the registration in a frame. `host` serves the pages in it, to the page at `parentOrigin`.
   * Without an origin nothing is sent, and nothing taken.
   */
  registrationPreview: {
    host: origin,
    parentOrigin: origin,
    acceptedOrigins: [origin],
    sampleMailDomain: 'sample.brivel.test',
  },

  /** Who reads what `FeedbackService` sends. */
  supportAddress: 'support@brivel.test',
  /** Stands as the sender there. */
  contactAddress: 'hello@brivel.test',
  /**
   * Where the networks keep the pictures and films of posts, such as "https://pbs.twimg.com" and "https://*.fbcdn.net". A
   * browser shows none from elsewhere.
   */
  networkMedia: [] as string[],
  /** Keeps copies of pictures from the networks for a month, and makes them when it is asked to. */
  expiryStore: { host: '', copyService: '' },
  /** Who is shown none of the clubs' Instagram posts; 0 for nobody. */
  instagramHiddenUserAccountId: 0,
  /** Phones show the notifications on a slide beside the dashboard, without a tab of their own. */
  slidesOnPhones: false,
  /** Ids of people who never see the button for administrators. */
  withoutAdminButton: [] as number[],

  /**
   * Takes payments by card, Stripe in production; the local server plays it. The keys are the public ones of both
   * modes, the client ids name the product where clubs connect their accounts.
   */
  cardPayments: {
    host: `${origin}/outside/cards`,
    connectHost: `${origin}/outside/cards/connect`,
    live: { publishableKey: 'local-live', clientId: 'local-live-client' },
    test: { publishableKey: 'local-test', clientId: 'local-test-client' },
    /** Also a developer's build moves real money. Only off where the app is worked on. */
    forceLive: typeof ngDevMode !== 'undefined' && !ngDevMode,
    /** A page on this host is a developer's. */
    debugHost: 'localhost:9999',
  },
  /** Codes of the clubs that only show how direct debits work: no real money leaves their members' bank accounts. */
  sandboxClubs: [] as string[],
  /** Codes of the clubs in which a cheaper membership can lead to other teams than the full one. */
  teamsByConcessionClubs: [] as string[],
  /** Pages of the agency that claims the tax on donations to British clubs. The local server plays them. */
  giftAid: {
    login: `${origin}/outside/gift-aid/login`,
    learnMore: `${origin}/outside/gift-aid/about`,
    terms: `${origin}/outside/gift-aid/terms`,
    privacy: `${origin}/outside/gift-aid/privacy`,
    contact: `${origin}/outside/gift-aid/contact`,
  },

  /** Where people prove who they are with another account. The local server plays each of them. */
  signIn: {
    google: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'openid email profile' },
    apple: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'name email' },
    facebook: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'email,public_profile' },
  },

  /** Properties of the web analytics: for people's devices, and for trying out. */
  analyticsId: '',
  analyticsTestId: '',
  getAddressApiKey: '',
  googleMapsApiKey: '',
  /** For the score-based check that a person acts. */
  recaptchaSiteKey: '',
  pushMessagingConfig: {
    authDomain: '',
    apiKey: '',
    projectId: '',
    messagingSenderId: '',
    appId: '',
    measurementId: '',
    vapidKey: '',
  },
};

/** Which app this build is: "brivel", the club app, or "vimbly", the maker of social posts alone. */
export const AppNameConfig = { appName: 'brivel' };
