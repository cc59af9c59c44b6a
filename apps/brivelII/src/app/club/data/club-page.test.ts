/*
 * Checks the rules behind the club's page as plain function calls, without Angular: which news,
 * matches, teams and invitations are shown, and in which order. Small factories build records with
 * only some fields and cast them to the full types. Where a rule depends on the time, the test
 * passes its own `now`, so the result doesn't change with the clock.
 */
import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import { Environment } from '@common/environment';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { SitePage, SitePageData } from '@common/wire/website';
import { expect, it } from 'vitest';
import { chooseInitialSection, groupMatchesByTeam } from './fix-sections';
import { publishedNews } from './news';
import { canInviteAgain, isCampaignForMember } from './rewards-prompt.service';
import { limitTeamList, removeRepeatedTeams } from './team-list';

const tags = [{ type: 'label', tagTitle: 'News', tagDataId: null }];
const page = (title: string, data: SitePageData, more: Partial<SitePage> = {}) =>
  ({ title, data, ...more }) as SitePage;

it('shows published articles to members, with the newest first', () => {
  // Match reports need no tag, but `visible` has to be set to something other than 'teamOnly'. A
  // `deleted` of 0 still counts as not deleted, because only values above 0 do.
  const pages = [
    page('older', { tags, createdTimestamp: 1 }),
    page('newer', { tags, createdTimestamp: 2 }, { deleted: 0 }),
    page('report', { eventFixtureId: 7, visible: 'public', createdTimestamp: 3 }),
    page('unpublished report', { eventFixtureId: 8, createdTimestamp: 4 }),
    page('report for the team', { eventFixtureId: 9, visible: 'teamOnly' }),
    page('draft', { tags, isDraft: true }),
    page('deleted', { tags }, { deleted: 1_700_000_000_000 }),
    page('no news', { tags: [] }),
    page('', { tags }),
  ];
  expect(publishedNews(pages).map(({ title }) => title)).toEqual(['report', 'newer', 'older']);
});

const team = (contactLabelId: number) => ({ contactLabelId, name: `Team ${contactLabelId}` }) as ContactLabel;
/**
 * One score serves for both sides. Without it both are empty, which keeps a past match out of the
 * results.
 */
const match = (teamId: number, startDate: number, score?: string, more = {}) =>
  ({
    eventType: 'Fixture',
    contactLabelIds: [teamId],
    startDate,
    matchTime: -1,
    homeScore: score ?? '',
    awayScore: score ?? '',
    cancelledDate: -1,
    deletedDate: -1,
    ...more,
  }) as EventFixture;

it('groups the latest results and the next matches by team', () => {
  // With `now` at 100, the matches at 10 and 30 are results, and '0' counts as a score. The one at
  // 20 has no score and appears nowhere. Team 2 has only a training, so it gets no section.
  const events = [
    match(1, 10, '0'),
    match(1, 30, '2'),
    match(1, 20),
    match(1, 200),
    match(1, 150),
    match(1, 160, '', { cancelledDate: 5 }),
    match(1, 170, '', { locationAddress: Environment.demoFixture.otherVenue }),
    match(2, 120, '', { eventType: 'Training' }),
  ];
  const [section, ...others] = groupMatchesByTeam([team(1), team(2)], events, 100);
  expect(others).toEqual([]);
  expect(section?.results.map(({ startDate }) => startDate)).toEqual([30, 10]);
  expect(section?.fixtures.map(({ startDate }) => startDate)).toEqual([150, 200]);
});

it('selects a team and tab with matches at first', () => {
  const next = { contactLabel: team(1), results: [], fixtures: [match(1, 200)] };
  const played = { contactLabel: team(2), results: [match(2, 10, '1')], fixtures: [] };
  const idle = { contactLabel: team(3), results: [], fixtures: [] };
  // Results take precedence over the order of the teams: `played` wins although `next` comes
  // first.
  expect(chooseInitialSection([next, played])).toEqual({ segment: 'results', section: played });
  expect(chooseInitialSection([idle, next])).toEqual({ segment: 'fixtures', section: next });
  // Without any matches, the last section is used.
  expect(
    chooseInitialSection([next, idle].map((one) => ({ ...one, fixtures: [] }))).section?.contactLabel,
  ).toEqual(team(3));
});

it('lists each team once, and counts the others', () => {
  const entries: TeamListEntry[] = [
    { label: 'teamsPage.myTeams' },
    { contactLabel: team(1) },
    { label: 'teamsPage.allTeams' },
    ...[1, 2, 3, 4, 5, 6, 7, 8].map((id) => ({ contactLabel: team(id) })),
  ];
  // Of the 11 entries, only the second one for team 1 is dropped. Headings stay.
  const list = removeRepeatedTeams(entries);
  expect(list).toHaveLength(10);
  expect(limitTeamList(list, 8)).toEqual({ visibleEntries: list.slice(0, 8), buttonCount: 3 });
  expect(limitTeamList(list.slice(0, 7), 8).buttonCount).toBe(0);

  const child = (userAccountId: number, id: number) => ({
    contactLabel: team(id),
    theContact: { userAccountId } as Contact,
  });
  // An entry is a repeat only if both the team and the contact match. Team 1 therefore stays once
  // for the person and once for each of the two contacts, but goes from the list of all teams.
  const family = [child(1, 1), child(1, 1), child(2, 1), child(2, 9)];
  expect(removeRepeatedTeams([...entries.slice(0, 2), ...family, ...entries.slice(2)])).toEqual([
    ...entries.slice(0, 2),
    child(1, 1),
    child(2, 1),
    child(2, 9),
    ...list.slice(2),
  ]);
});

it('asks members to shop for the club after some days, and again only after a new campaign or two months', () => {
  const now = 1000 * DAY_MS;
  const scheme = { live: true, fundraisingDate: now - 1, boostStartDate: now - 5 * DAY_MS };
  expect(isCampaignForMember(scheme, now - 8 * DAY_MS, now)).toBe(true);
  // Only full days count: 7.9 days are rounded down to 7, which is not more than 7.
  expect(isCampaignForMember(scheme, now - 7.9 * DAY_MS, now)).toBe(false);
  expect(isCampaignForMember({ ...scheme, live: false }, now - 8 * DAY_MS, now)).toBe(false);
  expect(isCampaignForMember({ ...scheme, fundraisingDate: now + 1 }, now - 8 * DAY_MS, now)).toBe(false);
  expect(isCampaignForMember({ ...scheme, boostStartDate: -1 }, now - 8 * DAY_MS, now)).toBe(false);

  const seen = (days: number) => ({ name: 'seen', latestDate: now - days * DAY_MS });
  // The campaign began 100 days ago, before all these invitations, so only the interval matters.
  // It is about 60.8 days long, which puts 60 days below it and 61 above.
  expect([4, 6, 60, 61].map((days) => canInviteAgain(seen(days), now - 100 * DAY_MS, now))).toEqual([
    false,
    false,
    false,
    true,
  ]);
  // Six days is far too soon, but the campaign began after that invitation.
  expect(canInviteAgain(seen(6), now - 5 * DAY_MS, now)).toBe(true);
  expect(canInviteAgain(false, now, now)).toBe(true);
});
