import type { Rights } from './rights';
import type { Contact, ContactAddress, ContactLabel } from './wire/contacts';
import type { EventFixture, EventVenue } from './wire/events';
import type { Product } from './wire/payments/products';
import type { ClubRecord } from './wire/session';
import type { VimblyPost } from './wire/vimbly';
import type { SitePage, WebsiteFeature } from './wire/website';

/**
 * Who may write the fields of a record by a request: whoever has this right in the club, or `nobody`, which leaves it to
 * the server. A new field doesn't compile until somebody has decided.
 */
export type Writers<Fields, Who extends string = never> = Record<keyof Fields, keyof Rights | Who | 'nobody'>;

export const clubWriters: Writers<Omit<ClubRecord, 'unseen'>> = {
  dravoVoucherId: 'nobody',
  club: 'nobody',
  addressBookId: 'nobody',
  voucherCode: 'nobody',
  voucherAdmin: 'nobody',
  createdDateTimestamp: 'nobody',
  lastEditedTimestamp: 'nobody',
  deletedDate: 'nobody',
  editedRegistrationOptions: 'nobody',
  stripeConnectedAccountId: 'nobody',
  goCardlessAccountId: 'nobody',
  localGroupIcon: 'nobody',
  clubLastUsed: 'nobody',
  unreadChatCount: 'nobody',
  unreadNotificationCount: 'nobody',
  unreadTotal: 'nobody',
  silent: 'nobody',

  title: 'canSetUpClub',
  branding: 'canSetUpClub',
  bannerImage: 'canSetUpClub',
  groupIcon: 'canSetUpClub',
  sportCodeId: 'canSetUpClub',
  timezone: 'canSetUpClub',
  singleTeam: 'canSetUpClub',
  registrationSettings: 'canSetUpClub',
  partnerData: 'canSetUpClub',

  currency: 'canEditProducts',
  countryCode: 'clubAdmin',
  billingAddressId: 'canEditProducts',
  billingAddress: 'canEditProducts',
  autoPayLimit: 'canEditProducts',
  autoPayManagerId: 'canEditProducts',
  deferredPaymentDays: 'canEditProducts',
  deferredPaymentLimit: 'canEditProducts',

  info: 'clubAdmin',
  websiteDomain: 'clubAdmin',
  socialHandles: 'clubAdmin',
  requireOptInSeasonId: 'clubAdmin',
  clientSettings: 'clubAdmin',
  newsfeedSettings: 'clubAdmin',
  sitesData: 'canEditWebsite',
};

/**
 * What is a person's own, and their family's, in all clubs. Managers may change it for their club's people, and nothing that
 * protects a child reads that. With what somebody signs in, only they change.
 */
export type PersonalFields = Pick<
  Contact,
  | 'firstName'
  | 'lastName'
  | 'dob'
  | 'gender'
  | 'occupation'
  | 'countryId'
  | 'countryName'
  | 'portraitSource'
  | 'hasProfileImage'
>;

/** Of a member: `family` are they and who answers for them, `manager` who decides about them. */
export const addressWriters: Writers<ContactAddress, 'family' | 'manager' | 'profile'> = {
  addressId: 'nobody',
  addressBookId: 'nobody',
  createdTimestamp: 'nobody',
  invitationDateTimestamp: 'nobody',
  contactAccount: 'nobody',
  deleted: 'nobody',
  // Nobody but who pays says how much.
  autoPayAgreed: 'nobody',

  clubAccesses: 'canSetUpClub',
  isWebmaster: 'canSetUpClub',
  isFirstAider: 'clubAdmin',
  clubData: 'clubAdmin',
  autoPayLimit: 'canEditProducts',
  autoPayerId: 'canEditProducts',

  acceptedById: 'manager',
  waitingData: 'manager',
  inactive: 'manager',
  notes: 'manager',

  position: 'profile',
  address1: 'profile',
  address2: 'profile',
  address3: 'profile',
  city: 'profile',
  state: 'profile',
  postCode: 'profile',
  country: 'profile',
  photoPermission: 'profile',
  publicationConsent: 'profile',
  requireOptInSeasonId: 'profile',
  optedOutSeasonId: 'profile',
  fitnessLeagueOptIn: 'profile',
  fitnessLeagueOptOut: 'profile',

  stopBrivelMailTimestamp: 'family',
  stopBrivelNewMessageTimestamp: 'family',
  stopBrivelSummaryEmailTimestamp: 'family',
  stopEventPrompts: 'family',
  hasMedicalData: 'family',
};

/** Of a team or group: `manager` looks after it. */
export const labelWriters: Writers<ContactLabel, 'manager'> = {
  contactLabelId: 'nobody',
  addressBookId: 'nobody',
  parentSectionContactLabelId: 'nobody',
  parentSubSectionContactLabelId: 'nobody',
  deletedDate: 'nobody',
  archiveSeasonId: 'nobody',
  newSeasonId: 'nobody',
  createdDateTimestamp: 'nobody',
  childLabels: 'nobody',
  parentSectionName: 'nobody',
  clubRole: 'nobody',

  // What makes it a team, a section or a committee decides who sees and may do what.
  parentContactLabelId: 'canSetUpClub',
  displayTeam: 'canSetUpClub',
  displayAddressBook: 'canSetUpClub',
  displaySubSection: 'canSetUpClub',
  displayManagement: 'canSetUpClub',

  name: 'manager',
  initials: 'manager',
  orderIndex: 'manager',
  displayRegistration: 'manager',
  displayCommunications: 'manager',
  openGroup: 'manager',
  sportCodeId: 'manager',
  fitnessLeague: 'manager',
  emailUserName: 'manager',
  imageUrl: 'manager',
  colour: 'manager',
  customHtml: 'manager',
  registrationSettings: 'manager',

  sitesData: 'canEditWebsite',
};

/** Of what a club sells. Treasurers may make it, too. */
export const productWriters: Writers<Product> = {
  stripeProductId: 'nobody',
  productType: 'nobody',
  concessionaryProducts: 'nobody',
  clubMedias: 'nobody',
  currentStripeInvoiceProductId: 'nobody',
  createdTimestamp: 'nobody',
  deletedTimestamp: 'nobody',
  fastMode: 'nobody',
  // What a club sells is in its currency.
  currency: 'nobody',

  stripeProductTypeId: 'canEditProducts',
  title: 'canEditProducts',
  displayName: 'canEditProducts',
  description: 'canEditProducts',
  clubSeasonId: 'canEditProducts',
  cost: 'canEditProducts',
  costCash: 'canEditProducts',
  vat: 'canEditProducts',
  instalmentCount: 'canEditProducts',
  instalmentCost: 'canEditProducts',
  instalmentCostCash: 'canEditProducts',
  instalmentPeriod: 'canEditProducts',
  instalmentPeriodType: 'canEditProducts',
  availableFromTimestamp: 'canEditProducts',
  availableUntilTimestamp: 'canEditProducts',
  paymentDueDateTimestamp: 'canEditProducts',
  treasurerProduct: 'canEditProducts',
  contactLabelIds: 'canEditProducts',
  boughtContactLabelIds: 'canEditProducts',
  requiredByTeams: 'canEditProducts',
  requiredDueDate: 'canEditProducts',
  stripeConnectedAccountId: 'canEditProducts',
  goCardlessAccountId: 'canEditProducts',
  autoPay: 'canEditProducts',
  canDefer: 'canEditProducts',
  cardCharges: 'canEditProducts',
  displayOptions: 'canEditProducts',
  productReference: 'canEditProducts',
  accountsReference: 'canEditProducts',
  accountCode: 'canEditProducts',
};

/** Of an event, by saving it. Other requests call it off, or pick its team. */
export const eventWriters: Writers<EventFixture, 'manager'> = {
  unseen: 'nobody',
  eventFixtureId: 'nobody',
  addressBookId: 'nobody',
  creatorId: 'nobody',
  cancelledDate: 'nobody',
  deletedDate: 'nobody',
  editedDate: 'nobody',
  changedDate: 'nobody',
  batchId: 'nobody',
  teamConfirmed: 'nobody',
  feesConfirmed: 'nobody',
  spacesTaken: 'nobody',
  conversationMap: 'nobody',
  eventUserStatus: 'nobody',
  eventUsersData: 'nobody',
  weatherNearGame: 'nobody',
  imageData: 'nobody',
  dates: 'nobody',
  series: 'nobody',
  dateCorrected: 'nobody',
  resultUnsent: 'nobody',
  // Each team passes its door.
  contactLabelIds: 'nobody',

  eventType: 'manager',
  title: 'manager',
  opponent: 'manager',
  description: 'manager',
  startDate: 'manager',
  endDate: 'manager',
  matchTime: 'manager',
  meetTime: 'manager',
  meetLocation: 'manager',
  matchLocation: 'manager',
  travelTime: 'manager',
  homeFixture: 'manager',
  competitionId: 'manager',
  locationAddress: 'manager',
  kit: 'manager',
  notes: 'manager',
  notificationText: 'manager',
  imageUrl: 'manager',
  firstPrompt: 'manager',
  finalPrompt: 'manager',
  firstPromptDuration: 'manager',
  finalPromptDuration: 'manager',
  responseOptions: 'manager',
  publishOptions: 'manager',
  stripeProductIds: 'manager',
  spacesAvailable: 'manager',
  requiresPrepayment: 'manager',
  statistics: 'manager',
  homeScore: 'manager',
  awayScore: 'manager',
  platformData: 'manager',
  publishAttempted: 'manager',
};

/**
 * Of a place where the club plays. The code by which visitors check in is printed and hangs on its wall, so `place` is for
 * managers only while it has none, and while no more than one event is there.
 */
export const venueWriters: Writers<EventVenue, 'manager' | 'place' | 'checkIn'> = {
  addressId: 'nobody',
  addressBookId: 'nobody',
  kestroUrl: 'checkIn',

  // Managers find out where it lies on the map.
  latitude: 'manager',
  longitude: 'manager',

  venueName: 'place',
  addressType: 'place',
  homeFixture: 'place',
  address1: 'place',
  address2: 'place',
  address3: 'place',
  city: 'place',
  state: 'place',
  postCode: 'place',
  country: 'place',
  notes: 'place',
  deleted: 'place',
  inactive: 'place',
};

/** Of a post that is made for the club's social media. Who made it, or looks after them, decides what is in it. */
export const designWriters: Writers<VimblyPost, 'author'> = {
  vimblyPostId: 'nobody',
  userAccountId: 'nobody',
  dravoVoucherId: 'nobody',
  status: 'nobody',
  directory: 'nobody',
  thumbnailFileName: 'nobody',
  generatedClubMediaId: 'nobody',
  generatedClubMedia: 'nobody',
  modified: 'nobody',
  created: 'nobody',
  updateThumb: 'nobody',

  type: 'author',
  format: 'author',
  sections: 'author',
  postTemplateId: 'author',
  reelTemplateId: 'author',
  showFormatOptions: 'author',
  playMode: 'author',
  imageTimeoffset: 'author',
  durationBeforeSponsors: 'author',
  durationWithoutSponsors: 'author',
  socialHandles: 'author',
  joinGallery: 'author',
  resourceTags: 'author',
};

/** Of a page of the club's website: `author` writes the report of an event. */
export const pageWriters: Writers<SitePage, 'author'> = {
  sitesPageId: 'nobody',
  dravoVoucherId: 'nobody',
  editedTimestamp: 'nobody',
  deletorId: 'nobody',

  template: 'canEditWebsite',
  editUrl: 'canEditWebsite',
  editTemplate: 'canEditWebsite',
  requestCurrentSite: 'canEditWebsite',
  currentSiteUrl: 'canEditWebsite',
  lastPublishedTimestamp: 'canEditWebsite',

  uuid: 'author',
  url: 'author',
  pageName: 'author',
  title: 'author',
  description: 'author',
  bannerImageUrl: 'author',
  previewImage: 'author',
  deleted: 'author',
  authorId: 'author',
  contactLabelIds: 'author',
  data: 'author',
};

/** Of what the website's first page features. A member asks for it, a webmaster decides. */
export const featureWriters: Writers<WebsiteFeature, 'member'> = {
  websiteFeatureId: 'nobody',
  dravoVoucherId: 'nobody',
  userAccountId: 'nobody',
  managerId: 'nobody',
  content: 'nobody',

  title: 'member',
  subtext: 'member',
  cta: 'member',
  message: 'member',
  contentType: 'member',
  pageUrl: 'member',
  imageUrl: 'member',

  overideImageUrl: 'canEditWebsite',
  requested: 'canEditWebsite',
  activated: 'canEditWebsite',
  denied: 'canEditWebsite',
  expiry: 'canEditWebsite',
  editedTimestamp: 'canEditWebsite',
  defaultOrderIndex: 'canEditWebsite',
};
