import type { ClubSeason } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import type { World } from '../../world';

/** Each demo club has the season that runs now, from August to July, and the one before. */
export function demoSeasons(world: World, club: string): ClubSeason[] {
  const now = DateTime.now().setZone(world.clubs.get(club)?.timezone);
  const august = now.set({ month: 8, day: 1 }).startOf('day');
  const year = now < august ? now.year - 1 : now.year;
  const season = (start: number, fields: Partial<ClubSeason>): ClubSeason => {
    const startTimestamp = august.set({ year: start }).toMillis();
    const endTimestamp = august.set({ year: start + 1 }).toMillis() - 1;
    return {
      clubSeasonId: seasonId(club) - (year - start) * 1000,
      title: seasonTitle(startTimestamp, endTimestamp),
      description: '',
      ...{ startTimestamp, endTimestamp, live: true, archived: -1 },
      ...fields,
    };
  };
  return [season(year, {}), season(year - 1, { archived: august.set({ year }).toMillis() })];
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
