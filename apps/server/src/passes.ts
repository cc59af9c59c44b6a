import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { Method } from '@common/wire/wire';
import type { Audience } from './handlers';
import type { Pass } from './world';

/** Methods for a page that shows a club’s calendar. */
const calendar: Method[] = [
  'initWidgetUser',
  'syncEvents',
  'clubEvents',
  'getEventFixture',
  'getContactLabels',
  'allCompetitions',
];
/** Methods for drawing the picture of an event, which may show who plays. */
const drawing: Method[] = [
  ...calendar,
  'phantomUser',
  'eventFixtureAddresses',
  'eventFixtureUsers',
  'getContacts',
];
/** Methods that the app needs to start, and that belong to the account instead of a club. */
const start: Method[] = ['initUser', 'syncAddressBook'];

/** Methods for the club’s registration form. */
const form: Method[] = [
  ...start,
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
const site: Method[] = [
  ...drawing,
  'findSitesPages',
  'findFeatures',
  'getDravoVoucher',
  'syncAddressBook',
  // Teams of a previous season are marked as such.
  'getAllClubSeasons',
];

/** How long each kind of link works. People read their email weeks later, and open the form more than once. */
const lasts = { registration: 60 * DAY_MS, assume: HOUR_MS, link: 15 * MINUTE_MS };

export const createPass = (purpose: keyof typeof lasts, userAccountId: number, club: string): Pass => ({
  purpose,
  userAccountId,
  club,
  until: Date.now() + lasts[purpose],
});

/** Whether a person uses this pass, and not a page that shows the same to everybody. */
export const isPersonal = ({ purpose }: Pass): boolean => purpose === 'registration' || purpose === 'assume';

export function admits(pass: Pass, method: string, asked: string, audience: Audience | undefined): boolean {
  const { club, purpose, eventFixtureId } = pass;
  // The app doesn’t know the person’s clubs yet, so this request names none.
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
