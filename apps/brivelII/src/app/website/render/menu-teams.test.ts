/*
 * Checks which menu entries survive `updateTeamEntries` and which of them get a new name, using
 * small builders for teams and entries.
 */
import type { ContactLabel } from '@common/wire/contacts';
import type { MenuItem } from '@common/wire/website';
import { expect, it } from 'vitest';
import { updateTeamEntries } from './menu-teams';

/**
 * Builds a live, public team unless `more` overrides that.
 */
const label = (contactLabelId: number, name: string, more: Partial<ContactLabel> = {}) =>
  ({
    contactLabelId,
    name,
    deletedDate: -1,
    archiveSeasonId: 0,
    sitesData: { public: true },
    ...more,
  }) as ContactLabel;
const entry = (anchorText: string, contactLabelId?: number) =>
  ({ anchorText, page: 'news', pageData: contactLabelId ? { contactLabelId } : null }) as MenuItem;
const above = (anchorText: string, ...subMenuItems: MenuItem[]) =>
  ({ anchorText, page: '', pageData: null, subMenuItems }) as unknown as MenuItem;

it('updates the names of renamed teams, and leaves out deleted and hidden ones', () => {
  // Label 3 is last season's record of team 1, so "Under 12 Otters" counts as that team's previous
  // name.
  const labels = [
    label(1, 'Under 13 Otters'),
    label(2, 'Veterans', { deletedDate: 5 }),
    label(3, 'Under 12 Otters', { archiveSeasonId: 9, newSeasonId: 1 }),
    label(4, 'Seconds', { sitesData: { public: false } }),
  ];
  const teams = above('Teams', entry('Under 12 Otters', 1), entry('Veterans', 2));
  // "Squad" is dropped because team 1 is public but has no `hasSquad` setting.
  const hidden = [
    entry('Seconds', 4),
    { ...entry('Squad', 1), page: 'teams/team/1/squad' },
    // The entry "Adults" leads nowhere itself, and its only sub-entry is hidden.
    above('Adults', entry('Veterans', 2)),
  ];
  // "Our otters" also leads to team 1, but it matches no previous name, so the webmaster's wording
  // is kept.
  const menu = updateTeamEntries([entry('News'), teams, ...hidden, entry('Our otters', 1)], labels);
  expect(menu.map(({ anchorText }) => anchorText)).toEqual(['News', 'Teams', 'Our otters']);
  expect(menu[1]?.subMenuItems?.map(({ anchorText }) => anchorText)).toEqual(['Under 13 Otters']);
});
