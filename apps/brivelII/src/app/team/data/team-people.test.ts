/*
 * Checks who is offered as a contact for a team and which articles a reader gets. The builders
 * fill in just a few fields and cast the result, so code that starts to read another field needs
 * it added here too. An end value of -1 marks a record that is still current.
 */
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import { keyContacts } from './team-people';
import { hasRecentNews, teamReports } from './team-reports';

const label = (contactLabelId: number, name: string, parentContactLabelId = 0, deletedDate = -1) =>
  ({ contactLabelId, name, parentContactLabelId, deletedDate, archiveSeasonId: 0 }) as ContactLabel;
const juniors = label(1, 'Juniors');
const otters = label(2, 'Otters', 1);

const member = (userAccountId: number, ...places: [label: number, role: string, left?: number][]) =>
  ({
    userAccountId,
    addressLabels: places.map(([contactLabelId, name, deletedTimestamp = -1]) => ({
      contactLabelId,
      deletedTimestamp,
      clubRole: { name, isManager: name === 'Manager' },
    })),
  }) as Contact;

it('lists the managers of a team and of its section, each of them once', () => {
  // Person 3 has no manager role, and person 4 has left, so neither may be listed.
  const people = [
    member(1, [1, 'Manager']),
    member(2, [1, 'Manager'], [2, 'Manager']),
    member(3, [2, 'Player']),
    member(4, [2, 'Manager', 5]),
  ];
  const inSpanish = (role: string) => (role === 'Manager' ? 'Responsable' : role);
  const names = keyContacts(people, otters, [juniors, otters], inSpanish).map(({ teams }) => teams);
  // Person 2 manages both teams but appears only under Otters, because the team's own managers
  // take precedence over the section's.
  expect(names).toEqual(['Responsable, Otters', 'Responsable, Juniors']);
  // The section is deleted here, so only person 2 remains.
  expect(keyContacts(people, otters, [label(1, 'Juniors', 0, 7), otters])).toHaveLength(1);
});

it('hides news that are only for the team from others, and from people who have left it', () => {
  const page = (title: string, data: object) => ({ title, data }) as SitePage;
  const pages = [
    page('Old', { createdTimestamp: 1, visible: 'public' }),
    page('Inside', { createdTimestamp: 2 }),
    page('Draft', { isDraft: true }),
    page('', {}),
  ];
  const titles = (user: object) => teamReports(pages, otters, user as CurrentUser).map(({ title }) => title);
  expect(titles(member(1, [2, 'Player']))).toEqual(['Inside', 'Old']);
  // The role ended at 5, so it no longer opens the team's page.
  expect(titles(member(1, [2, 'Player', 5]))).toEqual(['Old']);
  expect(titles({ voucherAdministrator: true })).toHaveLength(2);
  // A week is 604,800,000 ms, so the limit is 2 and a page created at 1 is too old.
  expect(hasRecentNews([page('New', { createdTimestamp: 1 })], 604_800_002)).toBe(false);
});
