import type { ClubSeason } from '@common/wire/payments/products';

/** Each demo club has the season that runs now, from August to July, and the one before. */
export function demoSeasons(club: string): ClubSeason[] {
  const now = new Date();
  const year = now.getFullYear() - (now.getMonth() < 7 ? 1 : 0);
  const season = (start: number, fields: Partial<ClubSeason>): ClubSeason => {
    const startTimestamp = new Date(start, 7, 1).getTime();
    // Its last day is a day of it.
    const endTimestamp = new Date(start + 1, 7, 1).getTime() - 1;
    return {
      clubSeasonId: seasonId(club) - (year - start) * 1000,
      title: seasonTitle(startTimestamp, endTimestamp),
      description: '',
      ...{ startTimestamp, endTimestamp, live: true, archived: -1 },
      ...fields,
    };
  };
  return [season(year, {}), season(year - 1, { archived: new Date(year, 7, 1).getTime() })];
}

/** The same at every start. */
export function seasonId(club: string): number {
  return 5000 + [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
}

/** "2024/25", or "2025" for one that ends in the same year. */
export function seasonTitle(startTimestamp: number, endTimestamp: number): string {
  const start = new Date(startTimestamp).getFullYear();
  const end = endTimestamp === -1 ? start + 1 : new Date(endTimestamp).getFullYear();
  return end > start ? `${start}/${String(end).slice(2)}` : String(start);
}
