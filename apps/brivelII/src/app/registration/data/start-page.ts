import { HOCKEY } from '@common/sports';
import type { OpenClub } from '@common/wire/registration';

/** The day that parts juniors from adults, as the club writes it; nothing where the club names none. */
export function cutOffDates(
  { sportCodeId, countryCode, registrationSettings }: OpenClub,
  usualWording: boolean,
  format: (time: number, pattern: string) => string,
  now = new Date(),
): string | undefined {
  const date = Number(registrationSettings?.['juniorCutOffDate'] ?? 0);
  if (sportCodeId === HOCKEY && countryCode.toLowerCase() === 'gb') {
    // Hockey counts ages from the August in which the season begins.
    const season = now.getFullYear() - (now.getMonth() < 7 ? 1 : 0);
    return date > 1 ? format(date, 'd MMM yy') : `1/08/${season}`;
  }
  return usualWording && date && date !== -1 ? format(date, 'dd/MM/yyyy') : undefined;
}
