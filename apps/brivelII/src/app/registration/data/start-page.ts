import { HOCKEY } from '@common/sports';
import type { OpenClub } from '@common/wire/registration';

/** The day that decides who is a junior, as text. Undefined if the club hasn't set one. */
export function juniorAgeCutOff(
  { sportCodeId, countryCode, registrationSettings }: OpenClub,
  hasStandardWording: boolean,
  formatDate: (time: number, pattern: string) => string,
  now = new Date(),
): string | undefined {
  const cutOffDate = Number(registrationSettings?.['juniorCutOffDate'] ?? 0);
  const isBritishHockey = sportCodeId === HOCKEY && countryCode.toLowerCase() === 'gb';
  if (isBritishHockey) {
    if (cutOffDate > 1) return formatDate(cutOffDate, 'd MMM yy');

    // In British hockey, the age on 1 August before the season counts.
    const isBeforeAugust = now.getMonth() < 7;
    const seasonStartYear = isBeforeAugust ? now.getFullYear() - 1 : now.getFullYear();
    return `1/08/${seasonStartYear}`;
  }

  const isSet = cutOffDate !== 0 && cutOffDate !== -1 && !Number.isNaN(cutOffDate);
  return hasStandardWording && isSet ? formatDate(cutOffDate, 'dd/MM/yyyy') : undefined;
}
