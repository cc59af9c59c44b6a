import { calcSportCode, eventStart } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { countStats, percentage, type StatKind } from './season-stats';

/** A player's season in one team. */
export interface TeamDetail {
  team: ContactLabel;
  /** The number of matches that the player has played. Undefined if only managers can see this. */
  appearances: number | undefined;
  /** The percentage of the team's past matches in which the player took part. */
  appearancePercentage: number;
  /** What the player did, without anything that is zero. */
  stats: { kind: StatKind; count: number }[];
}

/**
 * A player's season in each team, beginning with the team for which they played most. `told` are the matches for which
 * the signed-in person may see who has played.
 */
export function playerDetail(
  matches: readonly EventFixture[],
  selected: ReadonlySet<number>,
  userAccountId: number,
  labels: readonly ContactLabel[],
  club: Pick<ClubRecord, 'sportCodeId'>,
  told: readonly EventFixture[] = matches,
  now = Date.now(),
): TeamDetail[] {
  const past = matches.filter((match) => eventStart(match) < now);
  const played = past.filter(({ eventFixtureId }) => selected.has(eventFixtureId));
  // The player may also have played without having been selected. Then only the statistics of the match mention them.
  const scored = past.filter(({ statistics = [] }) =>
    statistics.some((statistic) => statistic.userAccountId === userAccountId),
  );
  const ids = new Set([...played, ...scored].flatMap(({ contactLabelIds }) => contactLabelIds));
  return labels
    .filter(({ contactLabelId }) => ids.has(contactLabelId))
    .map((team) => {
      const isOfTeam = ({ contactLabelIds }: EventFixture) => contactLabelIds.includes(team.contactLabelId);
      const own = played.filter(isOfTeam);
      const known = told.filter((match) => isOfTeam(match) && eventStart(match) < now);
      const sum = countStats(past.filter(isOfTeam), userAccountId, calcSportCode(club, [team]));
      const counts = Object.entries(sum) as [StatKind, number][];
      return {
        team,
        appearances: known.length ? own.length : undefined,
        appearancePercentage: percentage(own.length, known.length),
        stats: counts.filter(([, count]) => count).map(([kind, count]) => ({ kind, count })),
      };
    })
    .sort((one, other) => (other.appearances ?? 0) - (one.appearances ?? 0));
}
