import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { ClubRecord } from '@common/wire/session';

/** What an administrator has changed of the club's details, one by one. */
export interface ClubEdits {
  /** Below 1 for none. */
  requireOptInSeasonId?: number;
  /** -1 for none. */
  juniorCutOffDate?: number;
  teamNews?: boolean;
  photoConsentAdminOnly?: boolean;
  publicationConsentAdminOnly?: boolean;
  postPermission?: number;
  currency?: string;
  twitter?: string;
}

/** The club's properties with the edits in them. What others changed in the same properties stays. */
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

/** "31/08/2026", or "2026-08-31" as a field for dates gives it. Undefined for what is no day. */
export function readDay(text: string, dates: DateTimeService): number | undefined {
  const date = dates.fromFormat(text.trim(), text.includes('/') ? 'dd/MM/yyyy' : 'yyyy-MM-dd');
  return date.isValid ? date.toMillis() : undefined;
}
