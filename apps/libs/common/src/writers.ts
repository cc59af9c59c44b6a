import type { Rights } from './rights';
import type { Contact, ContactAddress, ContactLabel } from './wire/contacts';
import type { EventFixture, EventVenue } from './wire/events';
import type { Product } from './wire/payments/products';
import type { ClubRecord } from './wire/session';
import type { VimblyPost } from './wire/vimbly';
import type { SitePage, WebsiteFeature } from './wire/website';

/**
 * Who can change each field of a record by sending a request: people with this right in the club, or `nobody` if only the
 * server changes it. A new field causes a compiler error until it is added here.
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
 * Data that is the same in all clubs. It can be changed by the person, their family, and managers in their club. Nothing
 * that protects a child may depend on it. Login data isn't included, because only the person can change that.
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

/**
 * Who can change a member's record in the club. `family` means the member and their guardians, and `manager` somebody who
 * decides about the member. `profile` means both, but only managers who can see the member's details. `notes` means managers
 * who can read the notes.
 */
export const addressWriters: Writers<ContactAddress, 'family' | 'manager' | 'notes' | 'profile'> = {
  addressId: 'nobody',
  addressBookId: 'nobody',
  createdTimestamp: 'nobody',
  removedBefore: 'nobody',
  invitationDateTimestamp: 'nobody',
  contactAccount: 'nobody',
  enteredPerson: 'nobody',
  deleted: 'nobody',
  // Only the person who pays can agree to an amount.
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
  notes: 'notes',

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

  // A coach mustn't share somebody's health data with the team.
  fitnessLeagueOptIn: 'family',
  fitnessLeagueOptOut: 'family',
  stopBrivelMailTimestamp: 'family',
  stopBrivelNewMessageTimestamp: 'family',
  stopBrivelSummaryEmailTimestamp: 'family',
  stopEventPrompts: 'family',
  hasMedicalData: 'family',
};

/** Who can change a team or group. `manager` means somebody who looks after it. */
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

  // These make it a team, a section or a committee, and so decide who can see and do what.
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

/** Who can change a club's products. Treasurers can create some, too. */
export const productWriters: Writers<Product> = {
  stripeProductId: 'nobody',
  productType: 'nobody',
  concessionaryProducts: 'nobody',
  clubMedias: 'nobody',
  currentStripeInvoiceProductId: 'nobody',
  createdTimestamp: 'nobody',
  deletedTimestamp: 'nobody',
  fastMode: 'nobody',
  // Products always have the club's currency.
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

/** Who can change an event by saving it. There are other requests to cancel it or pick its team. */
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
  // Each team is checked separately.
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
 * Who can change a venue of the club. The code for the check-in is printed and hangs on its wall. So managers can only
 * change the fields with `place` if the venue has no code, and no more than one event takes place there.
 */
export const venueWriters: Writers<EventVenue, 'manager' | 'place' | 'checkIn'> = {
  addressId: 'nobody',
  addressBookId: 'nobody',
  kestroUrl: 'checkIn',

  // Managers look up where the venue is on the map.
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

/**
 * Who can change a post for social media. `author` means the person who made it, or somebody who looks after the club's
 * media.
 */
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

/** Who can change a page of the club's website. `author` includes people who write the report of an event. */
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

/** Who can change the features on the website's first page. Members request them, and webmasters decide. */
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
