import { calcSportCode, eventStart } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { countStats, percentage, type StatKind } from './season-stats';

/** What a player has done for one team in a season. */
export interface TeamDetail {
  team: ContactLabel;
  /** The number of matches that the player has played. Undefined if the signed-in person isn't allowed to see this. */
  appearances: number | undefined;
  /** The percentage of the team's past matches in which the player took part. */
  appearancePercentage: number;
  /** The player's goals and other figures. Figures that are zero are left out. */
  stats: { kind: StatKind; count: number }[];
}

/**
 * Returns a player's season in each team, starting with the team for which they have played most. `visibleMatches` are
 * the matches for which the signed-in person may see who has played.
 */
export function playerDetail(
  matches: readonly EventFixture[],
  selectedIds: ReadonlySet<number>,
  userAccountId: number,
  labels: readonly ContactLabel[],
  club: Pick<ClubRecord, 'sportCodeId'>,
  visibleMatches: readonly EventFixture[] = matches,
  now = Date.now(),
): TeamDetail[] {
  const isPast = (match: EventFixture) => eventStart(match) < now;
  const pastMatches = matches.filter(isPast);
  const playedMatches = pastMatches.filter(({ eventFixtureId }) => selectedIds.has(eventFixtureId));
  // A player may have come on without having been selected. Such a match only mentions them in its statistics.
  const matchesWithStatistics = pastMatches.filter(({ statistics = [] }) =>
    statistics.some((statistic) => statistic.userAccountId === userAccountId),
  );
  const teamIds = new Set(
    [...playedMatches, ...matchesWithStatistics].flatMap(({ contactLabelIds }) => contactLabelIds),
  );
  const teams = labels.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
  const details = teams.map((team): TeamDetail => {
    const isOfTeam = ({ contactLabelIds }: EventFixture) => contactLabelIds.includes(team.contactLabelId);
    const appearances = playedMatches.filter(isOfTeam).length;
    const visibleCount = visibleMatches.filter((match) => isOfTeam(match) && isPast(match)).length;
    const counts = countStats(pastMatches.filter(isOfTeam), userAccountId, calcSportCode(club, [team]));
    return {
      team,
      appearances: visibleCount ? appearances : undefined,
      appearancePercentage: percentage(appearances, visibleCount),
      stats: nonZeroStats(counts),
    };
  });
  return details.sort((a, b) => (b.appearances ?? 0) - (a.appearances ?? 0));
}

function nonZeroStats(counts: Record<StatKind, number>): TeamDetail['stats'] {
  const entries = Object.entries(counts) as [StatKind, number][];
  return entries.filter(([, count]) => count > 0).map(([kind, count]) => ({ kind, count }));
}
