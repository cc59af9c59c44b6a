declare const ngDevMode: unknown;

const here = globalThis.location as { origin: string; host: string } | undefined;
const origin = here?.origin ?? 'http://127.0.0.1';

/**
 * Settings that differ between deployments, such as hosts, keys and names. The values here are for a local copy. An empty
 * key or host turns its feature off. Hosts have no "/" at the end.
 */
export const Environment = {
  appName: 'brivel',
  /** True only in the build for people's devices. */
  production: typeof ngDevMode !== 'undefined' && !ngDevMode,
  isApp: true,
  /** Whether a developer runs the app on their own computer. This opens the developer pages. */
  devApp: ['localhost:8100', 'localhost:8101'].includes(here?.host ?? ''),
  hmr: false,
  workingTitle: 'Brivel - Team Management Made Easy',
  twitterName: '@brivel',
  siteTitle: 'brivel',
  /** The current versions in the app stores. */
  appVersion: { ios: '2.1.75', android: '2.1.75' },

  /** Identifies the app to the server, in the address of the websocket and in every request. */
  APP_ID: 'brivel-web',
  /** For each attempt to send a stored request that got no answer, the next attempt waits this many seconds longer. */
  SOCKET_BACK_OFF: 2,

  webHost: origin,
  /** On phones, links to this domain and its subdomains open in the app. */
  webDomain: here?.host ?? '127.0.0.1',
  /** The host of the web app. */
  webAppHost: here?.host ?? '127.0.0.1',
  /** Links in emails begin with this address. */
  webAppBaseAddress: origin,
  /** The codes at the entrances of venues lead to this host. */
  checkInHost: origin,
  websocketHost: origin.replace(/^http/, 'ws'),
  /** Relative addresses of pictures and files belong to this host. */
  mediaHost: origin,
  /** Stores the photos and videos that people upload. */
  mediaStorage: `${origin}/storage`,
  /** Gives each attached file its address in the media storage. */
  companion: `${origin}/companion`,
  /** Lets people choose files from their cloud drive. The app only offers this if there is an address. */
  cloudDrive: `${origin}/companion/drive`,
  /** Stores the clubs' documents. */
  clubFiles: `${origin}/storage`,
  /** Shows the rounds of cup competitions. */
  competitionHost: origin,
  /** The product's main website, for apps that run on another host. */
  makerHost: origin,
  /** Receives the websites that clubs publish. Each is then available below the club's code. */
  clubSitesHost: `${origin}/sites`,
  /**
   * This page shows webmasters a preview of their site in a frame. It runs scripts of the site, so in production it must not
   * be on the app's own host.
   */
  sitePreview: `${origin}/bweb/21/qSitesDev/preview`,
  /** The Vimeo id of a video that shows administrators how to get a website for their club. */
  websiteFilm: '101',
  /** A recorded webinar about the clubs' websites. Webmasters are only offered it if there is an address. */
  websiteWebinar: '',
  /** The name servers that a club has to enter for its own domain when its website goes live. */
  siteNameservers: [1, 2, 3, 4].map((number) => `ns${number}.sites.brivel.test`),
  staticDir: `${origin}/static`,
  tarnikHost: `${origin}/tarnik`,
  testInstanceHost: `${origin}/test-instance`,
  /** Opening a chat from this address book doesn't switch the app to that club. 0 for none. */
  excludedAddressBookId: 0,
  /** The product team's own club. Its members also see the media that were generated from posts. */
  BrivelClubAddressBookId: 0,
  /** Pages on this host name connect to a server on the same host. This is for developing the app. */
  developmentHostName: '',
  /**
   * Renders graphics and videos for social media (Creatomate in production). With a public token, the service's own player
   * shows the preview. Without it, the app draws its own templates. `templates` replaces template ids.
   */
  renderService: {
    host: `${origin}/outside/renders`,
    publicToken: '',
    templates: {} as Partial<Record<string, string>>,
  },
  /** Web pages with drills and coaching videos. The product team's club can add their addresses to a post. */
  drills: {
    drillExample: `${origin}/drills/football-passing-12345.jsp`,
    videoSite: `${origin}/outside/coaching`,
    videoExample: `${origin}/outside/coaching/videos/coaching/101?ft=0`,
  },
  /** Players for videos from other sites. The video's id is added to the address. The first is Vimeo's in production. */
  vimeoPlayer: `${origin}/outside/films`,
  youtubePlayer: 'https://www.youtube-nocookie.com/embed',
  /** On the clubs' websites, this script replaces links to Twitter accounts with their latest posts. */
  twitterWidgets: 'https://platform.twitter.com/widgets.js',
  /** Finds places and countries on the map (Google in production). */
  mapsHost: `${origin}/outside`,
  /** Google's maps library. The key `googleMapsApiKey` has to allow it. */
  mapsLibrary: 'https://maps.googleapis.com/maps/api/js',
  /** Draws a map of a place if only its address is known. */
  staticMaps: 'https://maps.googleapis.com/maps/api/staticmap',
  /** Opens a search in the maps of the device. The searched place is added to the address. */
  mapsSearch: 'https://www.google.com/maps/search/?api=1',
  /** A page about the clubs' emails. Without it, their name is shown without a link. */
  clubMailPage: '',
  /** The server's template for emails that members write. */
  mailTemplate: 'club-mail',
  /** The mail service's ids of the templates for emails about payments. */
  receiptTemplate: '5d0c3d0e-6c0f-4b8e-9a51-2f7b8c1e4a90',
  registrationLinkTemplate: '7be0d5a1-2c94-4f37-8e6b-d1a3f5c80b62',
  paymentOverdueTemplate: 'c1a7f2b4-83d5-4e6f-b0c9-7d2e5a4f1b38',
  /** In these clubs, members always count as covered by monthly payments, whatever the club's settings say. */
  clubsOverideAutoPay: [] as string[],
  /** Codes of the clubs whose table of memberships shows when each member joined. */
  clubsShowingJoinedCreated: [] as string[],
  /** Codes of the clubs whose table of all members shows when each member joined. */
  joinedColumnClubs: [] as string[],
  /** Codes of the clubs whose table of members always shows who has agreed to the terms of the national hockey body. */
  participationColumnClubs: [] as string[],
  /** Codes of hockey clubs that have nothing to do with the national hockey body. */
  ehExcludedVoucherCodes: [] as string[],
  /** Pages outside the app that explain monthly payments to clubs and their members. */
  autoPayResources: { blog: '', slides: '', sheet: '' },
  /** The accounting service that clubs use. */
  accounting: { host: `${origin}/outside/accounting` },
  /** Finds GIFs for chats (Giphy in production). The key is never sent to another host. */
  gifs: { host: `${origin}/outside/gifs`, key: '' },
  /** Verifies phone numbers (Google's identity service in production). */
  identityHost: `${origin}/outside/identity`,
  /** The only site that may receive a sign-in for the web shop. */
  webShopOrigin: '',
  /** The address of the previous web app. Each of the two apps may show the other in a frame. */
  oldWebApp: origin,
  /** The club that support staff see first on the administration page. */
  templateClub: '',
  /** The product team's own club. Its members see what the support assistant finds. */
  staffClub: '',
  /** A video on the developer pages, and the script of its player. */
  embedTest: { script: '', video: '' },
  /** The developer who may open unfinished features. 0 and empty for nobody. */
  superAdmin: { userAccountId: 0, email: '' },
  /** Opens the developer pages if the query of the page's address contains this word. */
  developerWord: '',

  /** The spreadsheets that collect reports. */
  sheets: {
    UserFeedback: '5hnJsdtIK86-ebsg0LtXNInsUYHxIzK8Co6I6I1lpOSK',
    BrivelNewClubCreated: '93LuIEw02GDD4i_C2i6x5A6JGO1LK0FI7R0zNeS0n6KJ',
    BrivelClubStructureError: '3TJ7GgOzvxWQLT9iWtzM3n2Dtw9OTeVbX3FHtOnUYXqV',
  },

  /** The competitions of the national hockey body. The server downloads pages from this site. */
  hockeyCompetitions: `${origin}/outside/hockey/competitions`,
  /** The form in which members give the national hockey body their consent. */
  hockeyConsentForm: `${origin}/outside/hockey/consent`,
  /** The matches of football's governing body. The server downloads pages from this site, too. */
  fullTimeSite: `${origin}/outside/full-time`,
  /** The site on which cricket clubs have their pages. Some have a subdomain of it. */
  playCricketSite: `${origin}/outside/play-cricket`,
  /** Videos that explain how to import matches. */
  importFilms: { fixtures: `${origin}/outside/films/102`, cricket: `${origin}/outside/films/102` },

  /** An example match for the calendar of new managers. Its venues are addresses that the server stores. */
  demoFixture: {
    europeanVenue: { addressId: 1, addressBookId: 1 },
    pacificVenue: { addressId: 2, addressBookId: 1 },
    otherVenue: { addressId: 3, addressBookId: 1 },
    imageUrl: '',
  },

  /** News about the product's accounting partner. */
  partnerNews: `${origin}/brivel/news/newpartnerxero`,
  /** The club whose website explains the product. */
  brivelDravoVoucherId: 100_000,

  /**
   * The code of the club for demonstrations. When administrators look at a member's account there, their searches are saved.
   */
  demoClub: '',

  /** The privacy policy of cricket's governing body, for members who share their data with it. */
  ecbPrivacyPolicy: 'https://www.ecb.co.uk/privacy-policy',

  /**
   * Codes of the clubs whose website has extra features: an assistant that answers questions, a colour behind the title of a
   * page, and tags on pages that aren't articles.
   */
  websiteClubs: {
    assistant: ['saltmarsh'],
    titleColour: ['saltmarsh'],
    tags: ['saltmarsh'],
    /** Clubs that run competitions, and clubs that can have a page with live games. */
    competitions: [] as string[],
    liveGames: [] as string[],
  },

  /** The key that hides the ids of members and clubs in published pages: 16 bytes as Base64. */
  contactEmailKey: 'c2FsdG1hcnNoLWNsdWIhIQ==',

  /**
   * Extras on the public websites of a few clubs, by the clubs' codes: the design of a help centre, and forms with which
   * visitors subscribe to the club's newsletter.
   */
  siteExtras: {
    helpCentre: 'brivel',
    /** The `text` contains HTML. */
    counties: { club: '', heading: '', text: '' },
    newsletterA: { club: '', action: '' },
    newsletterB: { club: '', action: '' },
    /** Short names by the full names of clubs, for pages that show many clubs close together. */
    shortClubTitles: {} as Record<string, string>,
  },

  /** The product's public website. */
  publicSite: '',

  /** Where people can review the app. */
  reviewPages: {
    android: 'https://play.google.com/store/apps',
    ios: 'https://apps.apple.com',
    web: 'https://www.trustpilot.com',
  },

  /** The free guide for volunteers, and the product's accounts on social media. */
  handbook: {
    file: `${origin}/bweb/handbook/BrivelHandbook.pdf`,
    privacyPolicy: `${origin}/bweb/privacy`,
    follow: [
      { network: 'facebook', handle: 'Brivel', address: 'https://www.facebook.com' },
      { network: 'twitter', handle: '@brivel', address: 'https://twitter.com' },
      { network: 'linkedin', handle: 'Brivel', address: 'https://www.linkedin.com' },
    ],
  },
  /** The mailing list for news about the product. The token identifies our list at the mailing service. */
  mailingList: {
    host: `${origin}/outside/mailing-list`,
    token:
      '8A4122F346647512A2EBAE8D146777AC95AA2FFA6C9A913A5F8A77250B90F917E811D40F39161B2C493545E2139B7E3E368C88946C6E5C86F67D68F0ACA7DD7F',
  },

  /** Finds the addresses of a postcode (getAddress in production). */
  addressLookup: `${origin}/outside/addresses`,
  /** Links that open the app, or its page in a store if it isn't installed. They are only offered if there is a host. */
  dynamicLinks: {
    host: '',
    iosBundle: 'com.corvane.brivel',
    appStoreId: '',
    androidPackage: 'com.corvane.brivel',
  },
  /**
   * Pages about the shopping rewards, and their browser extension. `androidClubs` are the codes of the clubs whose members
   * also find the rewards in the menu on Android phones.
   */
  rewards: {
    activate: `${origin}/outside/rewards`,
    learnMore: `${origin}/static/fundraising/rewards`,
    blog: `${origin}/static/fundraising/blog`,
    androidClubs: [] as string[],
  },

  /**
   * Pages that explain the lottery to clubs, the club in the success story, and the speaker in the recorded talk. A button
   * without an address is hidden.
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
    /** The website of the project behind the forecast. Forecasts that were sent by email are stored below it. */
    initiative: `${origin}/static/fundraising/hearthwick`,
    /** Names the company behind the forecast at the foot of its page. */
    notice: '',
  },

  /** Emails to a team's address at this domain reach the whole team. */
  teamMailDomain: 'team.brivel.test',

  /** Whether clubs use the registration forms of 2022. If not, all clubs use the earlier ones. */
  newRegistrationForms: true,
  /**
   * Administrators can try out the registration in a frame. `host` serves the pages in the frame, and `parentOrigin` the
   * page around it. Without an origin, the two pages exchange no messages.
   */
  registrationPreview: {
    host: origin,
    parentOrigin: origin,
    acceptedOrigins: [origin],
    sampleMailDomain: 'sample.brivel.test',
  },

  /** Receives the feedback that people write in the app. */
  supportAddress: 'support@brivel.test',
  /** The sender of the emails with that feedback. */
  contactAddress: 'hello@brivel.test',
  /**
   * The hosts on which social networks store the pictures and videos of posts, such as "https://pbs.twimg.com" and
   * "https://*.fbcdn.net". Browsers block media from all other hosts.
   */
  networkMedia: [] as string[],
  /** Stores copies of pictures from social networks for a month. `copyService` makes these copies. */
  expiryStore: { host: '', copyService: '' },
  /** This person never sees the clubs' Instagram posts. 0 for nobody. */
  instagramHiddenUserAccountId: 0,
  /** Whether phones show the notifications on a slide beside the dashboard, and not on a tab of their own. */
  slidesOnPhones: false,
  /** Ids of people who never see the button for administrators. */
  withoutAdminButton: [] as number[],

  /**
   * Takes card payments (Stripe in production). The local server imitates it. There are public keys for real and for test
   * payments. The client ids identify the product when a club connects its account.
   */
  cardPayments: {
    host: `${origin}/outside/cards`,
    connectHost: `${origin}/outside/cards/connect`,
    live: { publishableKey: 'local-live', clientId: 'local-live-client' },
    test: { publishableKey: 'local-test', clientId: 'local-test-client' },
    /**
     * Whether payments are real even on a developer's device. Only while the app is being developed, they are test
     * payments there.
     */
    forceLive: typeof ngDevMode !== 'undefined' && !ngDevMode,
    /** Pages on this host belong to a developer. */
    debugHost: 'localhost:9999',
  },
  /** Codes of the clubs that only demonstrate direct debits. No real money leaves their members' bank accounts. */
  sandboxClubs: [] as string[],
  /** Codes of the clubs in which members with a reduced membership can join other teams than those who pay in full. */
  teamsByConcessionClubs: [] as string[],
  /** Pages of the agency that claims back the tax on donations to British clubs. The local server imitates them. */
  giftAid: {
    login: `${origin}/outside/gift-aid/login`,
    learnMore: `${origin}/outside/gift-aid/about`,
    terms: `${origin}/outside/gift-aid/terms`,
    privacy: `${origin}/outside/gift-aid/privacy`,
    contact: `${origin}/outside/gift-aid/contact`,
  },

  /** Services that people can sign in with. The local server imitates them. */
  signIn: {
    google: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'openid email profile' },
    apple: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'name email' },
    facebook: { clientId: '', address: `${origin}/outside/sign-in`, scope: 'email,public_profile' },
  },

  /** The ids for web analytics: one for people's devices, and one for tests. */
  analyticsId: '',
  analyticsTestId: '',
  getAddressApiKey: '',
  googleMapsApiKey: '',
  /** The key for a captcha that works in the background and returns a score. */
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

/** Which app this build is: "brivel", the app for clubs, or "vimbly", which only makes posts for social media. */
export const AppNameConfig = { appName: 'brivel' };
