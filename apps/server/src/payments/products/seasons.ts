import type { ClubSeason } from '@common/wire/payments/products';

/** Each demo club has the season that runs now, from August to July. */
export function seasonsOf(club: string): ClubSeason[] {
  const now = new Date();
  const start = now.getFullYear() - (now.getMonth() < 7 ? 1 : 0);
  return [{ clubSeasonId: seasonId(club), title: `${start}/${String(start + 1).slice(2)}` }];
}

/** The same at every start. */
export function seasonId(club: string): number {
  return 500 + [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
}
