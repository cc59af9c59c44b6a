import type { ClubSeason } from '@common/wire/payments/products';

/** Each demo club has the season that runs now, from August to July, and the one before. */
export function seasonsOf(club: string): ClubSeason[] {
  const now = new Date();
  const year = now.getFullYear() - (now.getMonth() < 7 ? 1 : 0);
  const season = (start: number, fields: Partial<ClubSeason>): ClubSeason => ({
    clubSeasonId: seasonId(club) - (year - start) * 1000,
    title: `${start}/${String(start + 1).slice(2)}`,
    startTimestamp: new Date(start, 7, 1).getTime(),
    endTimestamp: new Date(start + 1, 6, 31).getTime(),
    live: true,
    archived: -1,
    ...fields,
  });
  return [season(year, {}), season(year - 1, { archived: new Date(year, 7, 1).getTime() })];
}

/** The same at every start. */
export function seasonId(club: string): number {
  return 5000 + [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
}
