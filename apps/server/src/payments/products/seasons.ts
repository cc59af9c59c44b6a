import { seasonStartMonth } from '@common/sports';
import type { ClubSeason } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import type { World } from '../../world';

/** The club’s current season, such as from August to July, and the one before. */
export function createDemoSeasons(world: World, club: string): ClubSeason[] {
  const record = world.clubs.get(club);
  const zone = record?.timezone;
  const now = DateTime.now().setZone(zone);
  const first = now.set({ month: record ? seasonStartMonth(record) : 8, day: 1 }).startOf('day');
  const year = now < first ? now.year - 1 : now.year;
  const season = (start: number, fields: Partial<ClubSeason>): ClubSeason => {
    const startTimestamp = first.set({ year: start }).toMillis();
    const endTimestamp = first.set({ year: start + 1 }).toMillis() - 1;
    return {
      clubSeasonId: currentSeasonIdOf(club) - (year - start) * 1000,
      title: seasonTitle(startTimestamp, endTimestamp, zone),
      description: '',
      startTimestamp,
      endTimestamp,
      live: true,
      archived: -1,
      ...fields,
    };
  };
  return [season(year, {}), season(year - 1, { archived: first.set({ year }).toMillis() })];
}

/** The id of a club’s current season. It is the same at every start. */
export function currentSeasonIdOf(club: string): number {
  return 5000 + [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
}

/** Returns "2024/25", or "2025" for a season within one year, in the club’s time zone. */
export function seasonTitle(startTimestamp: number, endTimestamp: number, zone: string | undefined): string {
  const yearOf = (time: number) => DateTime.fromMillis(time, { zone }).year;
  const start = yearOf(startTimestamp);
  const end = endTimestamp === -1 ? start + 1 : yearOf(endTimestamp);
  return end > start ? `${start}/${String(end).slice(2)}` : String(start);
}
