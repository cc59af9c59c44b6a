import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { ClubRecord } from '@common/wire/session';

/** The details of the club that an administrator has changed. */
export interface ClubEdits {
  /** The season for which members have to confirm their membership, or a number below 1 if there is none. */
  requireOptInSeasonId?: number;
  /** The date that decides who is a junior, or -1 if there is none. */
  juniorCutOffDate?: number;
  teamNews?: boolean;
  photoConsentAdminOnly?: boolean;
  publicationConsentAdminOnly?: boolean;
  postPermission?: number;
  currency?: string;
  twitter?: string;
}

/**
 * Returns the changed properties of the club. Adds the edits to its latest record, so that changes by other people
 * aren't lost.
 */
export function changedProperties(latest: ClubRecord, edits: ClubEdits): Partial<ClubRecord> {
  const { requireOptInSeasonId, juniorCutOffDate, teamNews, postPermission, currency, twitter } = edits;
  const { photoConsentAdminOnly, publicationConsentAdminOnly } = edits;
  const consents = {
    ...(photoConsentAdminOnly !== undefined && { photoConsentAdminOnly }),
    ...(publicationConsentAdminOnly !== undefined && { publicationConsentAdminOnly }),
  };
  const { sitesData, newsfeedSettings, socialHandles } = latest;
  return {
    ...(requireOptInSeasonId !== undefined && { requireOptInSeasonId }),
    ...(juniorCutOffDate !== undefined && {
      registrationSettings: { ...latest.registrationSettings, juniorCutOffDate },
    }),
    ...(teamNews !== undefined && {
      sitesData: { ...sitesData, sitesContent: { ...sitesData?.sitesContent, teamNews } },
    }),
    ...(Object.keys(consents).length && { clientSettings: { ...latest.clientSettings, ...consents } }),
    ...(postPermission !== undefined && { newsfeedSettings: { ...newsfeedSettings, postPermission } }),
    ...(currency !== undefined && { currency }),
    ...(twitter !== undefined && { socialHandles: { ...socialHandles, twitter } }),
  };
}

/** Reads a date such as "31/08/2026", or "2026-08-31" from a date field. Returns undefined if the text isn't a date. */
export function parseDay(text: string, dates: DateTimeService): number | undefined {
  const date = dates.fromFormat(text.trim(), text.includes('/') ? 'dd/MM/yyyy' : 'yyyy-MM-dd');
  return date.isValid ? date.toMillis() : undefined;
}
