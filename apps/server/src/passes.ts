import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { Method } from '@common/wire/wire';
import type { Audience } from './handlers';
import type { Pass } from './world';

/** Methods for a page that shows a club’s calendar. */
const calendarMethods: Method[] = [
  'initWidgetUser',
  'syncEvents',
  'clubEvents',
  'getEventFixture',
  'getContactLabels',
  'allCompetitions',
];
/** Methods for drawing the picture of an event, which may show who plays. */
const drawingMethods: Method[] = [
  ...calendarMethods,
  'phantomUser',
  'eventFixtureAddresses',
  'eventFixtureUsers',
  'getContacts',
];
/** Methods that the app needs to start, and that belong to the account instead of a club. */
const startMethods: Method[] = ['initUser', 'syncAddressBook'];

/** Methods for the club’s registration form. */
const registrationMethods: Method[] = [
  ...startMethods,
  'getUserActions',
  'getDravoVoucher',
  'getContacts',
  'getContactLabels',
  'latestClubSeason',
  // The form asks whether somebody stays for the next season.
  'getAllClubSeasons',
  'getStripeClubProducts',
  'clubRegistrationOptions',
  'answerRegistrationOption',
  'updateProfile',
];

/** Methods for the pages of a club’s website. */
const websiteMethods: Method[] = [
  ...drawingMethods,
  'findSitesPages',
  'findFeatures',
  'getDravoVoucher',
  'syncAddressBook',
  // The page marks teams of previous seasons, so it needs the list of seasons.
  'getAllClubSeasons',
];

/**
 * Methods with which members write to others or agree to something. An administrator can’t use them in the name of
 * another member, because everybody would believe that the member did it.
 */
const personalMethods: Method[] = [
  'createNewsfeedPost',
  'savePostItem',
  'publishNewsfeedPost',
  'postComment',
  'flagCommentAdvertisement',
  'flagCommentInappropriate',
  'reactToPost',
  'sendNotification',
  'sendDirectMessage',
  'sendEmailTemplate',
  'cmSmartEmail',
  'inviteEmails',
  'saveSitesPage',
  'requestFeature',
  'recordConsent',
  // The declaration that somebody pays taxes on their income.
  'createDonor',
  'setDonorActiveAuth',
  'makeDonation',
];

/** How long each kind of link is valid. People may open the registration form weeks after the email, and again later. */
const LIFETIMES_MS = { registration: 60 * DAY_MS, assume: HOUR_MS, link: 15 * MINUTE_MS };

export const createPass = (
  purpose: keyof typeof LIFETIMES_MS,
  userAccountId: number,
  club: string,
): Pass => ({
  purpose,
  userAccountId,
  club,
  expiresAt: Date.now() + LIFETIMES_MS[purpose],
});

/** Whether the pass is for a person. Other passes are for pages that show the same to everybody. */
export const isPersonalPass = ({ purpose }: Pass): boolean =>
  purpose === 'registration' || purpose === 'assume';

/** Whether an administrator who sees the app as another member would write or agree to something in their name. */
export const wouldSpeakForOther = ({ purpose }: Pass, method: string): boolean =>
  purpose === 'assume' && personalMethods.includes(method as Method);

/** Whether a request to this method may use the pass. */
export function doesPassAllow(
  pass: Pass,
  method: string,
  requestedClub: string,
  audience: Audience | undefined,
): boolean {
  const { club, purpose, eventFixtureId } = pass;
  // The app sends this request before it knows the person’s clubs, so it names no club.
  if (method === 'initUser') return isPersonalPass(pass);

  const isOtherClub = !!club && club !== requestedClub;
  if (isOtherClub) return false;

  const isIn = (allowedMethods: Method[]) => allowedMethods.includes(method as Method);
  switch (purpose) {
    case 'registration':
      return isIn(registrationMethods);
    case 'assume':
      return audience === 'member' || audience === 'waiting' || isIn(startMethods);
    case 'render':
      return isIn(websiteMethods);
    case undefined:
      return isIn(eventFixtureId ? drawingMethods : calendarMethods);
    default:
      return false;
  }
}
