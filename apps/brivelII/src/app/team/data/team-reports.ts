/*
 * Selects the pages that a reader may see and puts the newest first. The check for recent news
 * looks only at the first page it is given, so it depends on this order.
 */
import { isLivePage } from '@app/website/data/sites-pages.service';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { rolesInTeam } from './team-people';

const WEEK_MS = 7 * DAY_MS;

/** The articles about a team that a person may read, with the newest first. */
export function teamReports(pages: readonly SitePage[], label: ContactLabel, user: CurrentUser): SitePage[] {
  const isInTeam = rolesInTeam(user, label).length > 0;
  const canReadAll = isInTeam || !!user.voucherAdministrator || !!user.address?.isWebmaster;
  const isPublished = (page: SitePage) => isLivePage(page) && !page.data.isDraft && !!page.title;
  // A page without this setting counts as being for the team only.
  const isForEverybody = ({ data: { visible } }: SitePage) => !!visible && visible !== 'teamOnly';
  // The filter creates a new array, so sorting doesn't reorder the caller's list.
  return pages
    .filter((page) => isPublished(page) && (canReadAll || isForEverybody(page)))
    .sort((a, b) => creationTime(b) - creationTime(a));
}

/** Whether the newest article is less than a week old. */
export function hasRecentNews([newestPage]: readonly SitePage[], now = Date.now()): boolean {
  return !!newestPage && creationTime(newestPage) > now - WEEK_MS;
}

/**
 * Pages without a creation time count as the oldest and come last.
 */
const creationTime = ({ data }: SitePage) => data.createdTimestamp ?? 0;
