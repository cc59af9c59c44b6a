import { startOf } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { countStats, percentage, type StatKind } from './season-stats';

/** What somebody did for one team. */
export interface TeamDetail {
  team: ContactLabel;
  appearances: number;
  /** Of the team's matches so far. */
  appearancePercentage: number;
  /** What there is something of. */
  stats: { kind: StatKind; count: number }[];
}

/** Team by team, the one with most matches first. */
export function playerDetail(
  matches: readonly EventFixture[],
  selected: ReadonlySet<number>,
  userAccountId: number,
  labels: readonly ContactLabel[],
  now = Date.now(),
): TeamDetail[] {
  const past = matches.filter((match) => startOf(match) < now);
  const played = past.filter(({ eventFixtureId }) => selected.has(eventFixtureId));
  // Somebody may have come on without having been picked.
  const scored = past.filter(({ statistics = [] }) =>
    statistics.some((statistic) => statistic.userAccountId === userAccountId),
  );
  const ids = new Set([...played, ...scored].flatMap(({ contactLabelIds }) => contactLabelIds));
  return labels
    .filter(({ contactLabelId }) => ids.has(contactLabelId))
    .map((team) => {
      const isOfTeam = ({ contactLabelIds }: EventFixture) => contactLabelIds.includes(team.contactLabelId);
      const own = played.filter(isOfTeam);
      const counts = Object.entries(countStats(past.filter(isOfTeam), userAccountId)) as [StatKind, number][];
      return {
        team,
        appearances: own.length,
        appearancePercentage: percentage(own.length, past.filter(isOfTeam).length),
        stats: counts.filter(([, count]) => count).map(([kind, count]) => ({ kind, count })),
      };
    })
    .sort((one, other) => other.appearances - one.appearances);
}
