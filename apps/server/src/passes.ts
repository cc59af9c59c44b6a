import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { Method } from '@common/wire/wire';
import type { Audience } from './handlers';
import type { Pass } from './world';

/** What a club's calendar needs. */
const calendar: Method[] = [
  'initWidgetUser',
  'syncEvents',
  'clubEvents',
  'getEventFixture',
  'getContactLabels',
  'allCompetitions',
];
/** What the picture of an event needs, which may show who plays. */
const drawing: Method[] = [
  ...calendar,
  'phantomUser',
  'eventFixtureAddresses',
  'eventFixtureUsers',
  'getContacts',
];
/** Of what belongs to the account and not to one club, all that the app needs to start. */
const start: Method[] = ['initUser', 'syncAddressBook'];

/** What the club's form asks. */
const form: Method[] = [
  ...start,
  'getUserActions',
  'getDravoVoucher',
  'getContacts',
  'getContactLabels',
  'latestClubSeason',
  // Whether somebody stays for the season.
  'getAllClubSeasons',
  'getStripeClubProducts',
  'clubRegistrationOptions',
  'answerRegistrationOption',
  'updateProfile',
];

/** What the pages of a club's website show. */
const site: Method[] = [
  ...drawing,
  'findSitesPages',
  'findFeatures',
  'getDravoVoucher',
  'syncAddressBook',
  // Teams of a former one say so.
  'getAllClubSeasons',
];

/** How long each kind of link can be opened. People read their mail weeks later, and open the form more than once. */
const lasts = { registration: 60 * DAY_MS, assume: HOUR_MS, link: 15 * MINUTE_MS };

export const createPass = (purpose: keyof typeof lasts, userAccountId: number, club: string): Pass => ({
  purpose,
  userAccountId,
  club,
  until: Date.now() + lasts[purpose],
});

/** Whether somebody sits there, and not a page that shows something to all. */
export const isPersonal = ({ purpose }: Pass): boolean => purpose === 'registration' || purpose === 'assume';

export function admits(pass: Pass, method: string, asked: string, audience: Audience | undefined): boolean {
  const { club, purpose, eventFixtureId } = pass;
  // Before the app knows the clubs it can't name one.
  if (method === 'initUser') return isPersonal(pass);
  if (club && club !== asked) return false;
  if (purpose === 'registration') return form.includes(method as Method);
  if (purpose === 'assume') {
    return start.includes(method as Method) || audience === 'member' || audience === 'waiting';
  }
  if (purpose && purpose !== 'render') return false;

  const allowed = purpose ? site : eventFixtureId ? drawing : calendar;
  return allowed.includes(method as Method);
}
