import { expect, it } from 'vitest';
import { groupsForNewMembers } from './club-register.service';

it('offers each group once, as it is this season, and distinguishes groups with the same name', () => {
  const group = (contactLabelId: number, name: string, more = {}) => ({
    contactLabelId,
    name,
    depthIndex: 0,
    ...more,
  });
  const offered = groupsForNewMembers([
    group(1, 'Under 12', { section: 'Girls', archiveSeasonId: 3, newSeasonId: 5 }),
    group(5, 'Under 12', { section: 'Girls' }),
    group(6, 'Under 12', { section: 'Boys' }),
    group(2, 'Seniors', { section: 'Adults', archiveSeasonId: 3, newSeasonId: 7 }),
    group(9, 'Over 40', { archiveSeasonId: 3 }),
  ]);
  expect(offered.map(({ contactLabelId, name }) => [contactLabelId, name])).toEqual([
    [5, 'Under 12 (Girls)'],
    [6, 'Under 12 (Boys)'],
    [7, 'Seniors'],
    [9, 'Over 40'],
  ]);
});
