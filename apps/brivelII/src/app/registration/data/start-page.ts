import { HOCKEY } from '@common/sports';
import type { OpenClub } from '@common/wire/registration';

/** The day that decides who is a junior, as text. Undefined if the club hasn't set one. */
export function cutOffDates(
  { sportCodeId, countryCode, registrationSettings }: OpenClub,
  usualWording: boolean,
  format: (time: number, pattern: string) => string,
  now = new Date(),
): string | undefined {
  const date = Number(registrationSettings?.['juniorCutOffDate'] ?? 0);
  if (sportCodeId === HOCKEY && countryCode.toLowerCase() === 'gb') {
    // In British hockey, the age on 1 August before the season counts.
    const season = now.getFullYear() - (now.getMonth() < 7 ? 1 : 0);
    return date > 1 ? format(date, 'd MMM yy') : `1/08/${season}`;
  }
  return usualWording && date && date !== -1 ? format(date, 'dd/MM/yyyy') : undefined;
}
