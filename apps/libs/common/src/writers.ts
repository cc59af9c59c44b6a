import type { Rights } from './rights';
import type { ContactAddress, ContactLabel } from './wire/contacts';
import type { ClubRecord } from './wire/session';

/**
 * Who may write the fields of a record by a request: whoever has this right in the club, or `nobody`, which leaves it to
 * the server. A new field doesn't compile until somebody has decided.
 */
export type Writers<Fields, Who extends string = never> = Record<keyof Fields, keyof Rights | Who | 'nobody'>;

export const clubWriters: Writers<ClubRecord> = {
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

  title: 'setsUpClub',
  branding: 'setsUpClub',
  bannerImage: 'setsUpClub',
  groupIcon: 'setsUpClub',
  sportCodeId: 'setsUpClub',
  timezone: 'setsUpClub',
  singleTeam: 'setsUpClub',
  registrationSettings: 'setsUpClub',
  partnerData: 'setsUpClub',

  currency: 'editsProducts',
  countryCode: 'clubAdmin',
  billingAddressId: 'editsProducts',
  billingAddress: 'editsProducts',
  autoPayLimit: 'editsProducts',
  autoPayManagerId: 'editsProducts',
  deferredPaymentDays: 'editsProducts',
  deferredPaymentLimit: 'editsProducts',

  info: 'clubAdmin',
  websiteDomain: 'clubAdmin',
  socialHandles: 'clubAdmin',
  requireOptInSeasonId: 'clubAdmin',
  clientSettings: 'clubAdmin',
  newsfeedSettings: 'clubAdmin',
  sitesData: 'editsWebsite',
};

/** Of a member: `family` are they and who answers for them, `manager` who decides about them. */
export const addressWriters: Writers<ContactAddress, 'family' | 'manager' | 'profile'> = {
  addressId: 'nobody',
  addressBookId: 'nobody',
  createdTimestamp: 'nobody',
  invitationDateTimestamp: 'nobody',
  contactAccount: 'nobody',
  deleted: 'nobody',
  hasMedicalData: 'nobody',

  clubAccesses: 'setsUpClub',
  isWebmaster: 'setsUpClub',
  isFirstAider: 'clubAdmin',
  clubData: 'clubAdmin',
  autoPayLimit: 'editsProducts',
  autoPayerId: 'editsProducts',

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
  parentContactLabelId: 'setsUpClub',
  displayTeam: 'setsUpClub',
  displayAddressBook: 'setsUpClub',
  displaySubSection: 'setsUpClub',
  displayManagement: 'setsUpClub',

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

  sitesData: 'editsWebsite',
};
