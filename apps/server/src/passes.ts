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

export function admits({ club, purpose, eventFixtureId }: Pass, method: string, asked: string): boolean {
  if (club !== asked || purpose) return false;
  return (eventFixtureId ? drawing : calendar).includes(method as Method);
}
