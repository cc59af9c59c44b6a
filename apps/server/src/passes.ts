import type { Method } from '@common/wire/wire';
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

/** What the pages of a club's website show. */
const site: Method[] = [...drawing, 'findSitesPages', 'findFeatures', 'getDravoVoucher', 'syncAddressBook'];

export function admits({ club, purpose, eventFixtureId }: Pass, method: string, asked: string): boolean {
  if (club !== asked || purpose === 'site') return false;
  const allowed = purpose === 'render' ? site : eventFixtureId ? drawing : calendar;
  return allowed.includes(method as Method);
}
