import { isLivePage } from '@app/website/data/sites-pages.service';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { rolesInTeam } from './team-people';

const WEEK_MS = 7 * DAY_MS;

/** The news of a team that a person may read, with the newest first. */
export function teamReports(pages: readonly SitePage[], label: ContactLabel, user: CurrentUser): SitePage[] {
  const isInside =
    rolesInTeam(user, label).length > 0 || !!user.voucherAdministrator || !!user.address?.isWebmaster;
  return pages
    .filter((page) => isLivePage(page) && !page.data.isDraft && !!page.title)
    .filter(({ data: { visible } }) => isInside || (!!visible && visible !== 'teamOnly'))
    .sort((one, other) => creationTime(other) - creationTime(one));
}

/** Whether the newest article is less than a week old. */
export function hasRecentNews([newest]: readonly SitePage[], now = Date.now()): boolean {
  return !!newest && creationTime(newest) > now - WEEK_MS;
}

const creationTime = ({ data }: SitePage) => data.createdTimestamp ?? 0;
