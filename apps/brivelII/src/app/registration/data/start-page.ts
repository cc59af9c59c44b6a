import type { OpenClub } from '@common/wire/registration';

const HOCKEY = 1001;

/** The day that parts juniors from adults, as the club writes it; nothing where the club names none. */
export function cutOffDates(
  { sportCodeId, countryCode, registrationSettings }: OpenClub,
  usualWording: boolean,
  format: (time: number, pattern: string) => string,
): string | undefined {
  const date = Number(registrationSettings?.['juniorCutOffDate'] ?? 0);
  if (sportCodeId === HOCKEY && countryCode.toLowerCase() === 'gb') {
    return date > 1 ? format(date, 'd MMM yy') : '1/08/2024';
  }
  return usualWording && date && date !== -1 ? format(date, 'dd/MM/yyyy') : undefined;
}
