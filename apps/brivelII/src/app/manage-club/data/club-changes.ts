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
 * Returns the changed properties of the club. Adds the edits to the latest record, so that changes by other people
 * aren't lost.
 */
export function changedProperties(latest: ClubRecord, edits: ClubEdits): Partial<ClubRecord> {
  const { requireOptInSeasonId, juniorCutOffDate, teamNews, postPermission, currency, twitter } = edits;
  const changes: Partial<ClubRecord> = changedConsents(latest, edits);
  if (requireOptInSeasonId !== undefined) {
    changes.requireOptInSeasonId = requireOptInSeasonId;
  }
  if (juniorCutOffDate !== undefined) {
    changes.registrationSettings = { ...latest.registrationSettings, juniorCutOffDate };
  }
  if (teamNews !== undefined) {
    const sitesContent = { ...latest.sitesData?.sitesContent, teamNews };
    changes.sitesData = { ...latest.sitesData, sitesContent };
  }
  if (postPermission !== undefined) {
    changes.newsfeedSettings = { ...latest.newsfeedSettings, postPermission };
  }
  if (currency !== undefined) {
    changes.currency = currency;
  }
  if (twitter !== undefined) {
    changes.socialHandles = { ...latest.socialHandles, twitter };
  }
  return changes;
}

function changedConsents(latest: ClubRecord, edits: ClubEdits): Pick<Partial<ClubRecord>, 'clientSettings'> {
  const { photoConsentAdminOnly, publicationConsentAdminOnly } = edits;
  if (photoConsentAdminOnly === undefined && publicationConsentAdminOnly === undefined) return {};

  const clientSettings = { ...latest.clientSettings };
  if (photoConsentAdminOnly !== undefined) {
    clientSettings.photoConsentAdminOnly = photoConsentAdminOnly;
  }
  if (publicationConsentAdminOnly !== undefined) {
    clientSettings.publicationConsentAdminOnly = publicationConsentAdminOnly;
  }
  return { clientSettings };
}

/** Reads a date such as "31/08/2026", or "2026-08-31" from a date field. Returns undefined if the text isn't a date. */
export function parseDay(text: string, dates: DateTimeService): number | undefined {
  const format = text.includes('/') ? 'dd/MM/yyyy' : 'yyyy-MM-dd';
  const date = dates.fromFormat(text.trim(), format);
  return date.isValid ? date.toMillis() : undefined;
}
