import { seasonStartMonth } from '@common/sports';
import type { ClubSeason } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import type { World } from '../../world';

/** Creates the club’s current season and the one before. A season may last from August to July, for example. */
export function createDemoSeasons(world: World, club: string): ClubSeason[] {
  const clubRecord = world.clubs.get(club);
  const timezone = clubRecord?.timezone;
  const startMonth = clubRecord ? seasonStartMonth(clubRecord) : 8;
  const now = DateTime.now().setZone(timezone);
  const startThisYear = now.set({ month: startMonth, day: 1 }).startOf('day');
  const currentYear = now < startThisYear ? now.year - 1 : now.year;

  const createSeason = (year: number): ClubSeason => {
    const startTimestamp = startThisYear.set({ year }).toMillis();
    const endTimestamp = startThisYear.set({ year: year + 1 }).toMillis() - 1;
    const yearsAgo = currentYear - year;
    return {
      clubSeasonId: stableSeasonIdOf(club) - yearsAgo * 1000,
      title: seasonTitle(startTimestamp, endTimestamp, timezone),
      description: '',
      startTimestamp,
      endTimestamp,
      live: true,
      archived: -1,
    };
  };
  const currentSeason = createSeason(currentYear);
  const previousSeason = { ...createSeason(currentYear - 1), archived: currentSeason.startTimestamp };
  return [currentSeason, previousSeason];
}

const LOWEST_SEASON_ID = 5000;

/**
 * The id of a club’s current season when the server starts. It is calculated from the club’s code, so that it is always
 * the same.
 */
export function stableSeasonIdOf(club: string): number {
  const letterCodes = [...club].map((letter) => letter.charCodeAt(0));
  const sumOfCodes = letterCodes.reduce((sum, code) => sum + code, 0);
  return LOWEST_SEASON_ID + sumOfCodes;
}

/** Returns a title such as "2024/25", or "2025" for a season within one year. */
export function seasonTitle(
  startTimestamp: number,
  endTimestamp: number,
  timezone: string | undefined,
): string {
  const yearOf = (time: number) => DateTime.fromMillis(time, { zone: timezone }).year;
  const startYear = yearOf(startTimestamp);
  const hasEnd = endTimestamp !== -1;
  const endYear = hasEnd ? yearOf(endTimestamp) : startYear + 1;
  return endYear > startYear ? `${startYear}/${String(endYear).slice(2)}` : String(startYear);
}
