import type { ContactLabel } from '@common/wire/contacts';
import type { SitePage } from '@common/wire/website';
import { isWebAddress, withoutLeadingSlash } from './site-links';

/** The target of a link on the club's website: a page, a team's page, another website, or nothing. */
export interface LinkTarget {
  page: string;
  pageData: { contactLabelId: number } | null;
  externalDestination: boolean;
  /** True for a menu entry that has no page of its own, but contains other entries. */
  isSubmenu?: boolean;
}

export const NO_TARGET: LinkTarget = { page: '', pageData: null, externalDestination: false };

/** Whether a link is valid. Links to other websites need a complete address. */
export const isValidTarget = ({ page, externalDestination }: LinkTarget) =>
  !externalDestination || isWebAddress(page);

/**
 * Whether this page can be chosen as the target of a link. The "not found" page and pages without content can't be
 * chosen.
 */
export function isLinkable({ url, template, data }: SitePage): boolean {
  const isNotFoundPage = url === '/404';
  const isEmpty = template === 'Information' && !data?.srcUrl;
  return !isNotFoundPage && !isEmpty;
}

export interface TeamPage extends LinkTarget {
  /** The type of the page. The translation key for the page's name ends with this text. */
  kind: 'teamPage' | 'calendar' | 'news' | 'squad';
}

export function publicTeamPages({ contactLabelId, sitesData }: ContactLabel): TeamPage[] {
  if (!sitesData?.public) return [];

  const teamUrl = `teams/team/${contactLabelId}`;
  const createTeamPage = (kind: TeamPage['kind'], page: string): TeamPage => ({
    kind,
    page,
    pageData: { contactLabelId },
    externalDestination: false,
  });
  const pages = [createTeamPage('teamPage', teamUrl)];
  if (sitesData.hasCalendar) {
    pages.push(createTeamPage('calendar', `${teamUrl}/calendar`));
  }
  if (sitesData.hasNews) {
    pages.push(createTeamPage('news', `${teamUrl}/news`));
  }
  if (sitesData.hasSquad) {
    pages.push(createTeamPage('squad', `${teamUrl}/squad`));
  }
  return pages;
}

/** The name of the page that a link leads to. If the page is unknown, its address is returned. */
export function targetName(
  { page, pageData }: LinkTarget,
  pages: readonly SitePage[],
  labels: readonly ContactLabel[],
  /** Translates the kind of a team's page, such as "calendar". */
  translateKind = (kind: string) => kind,
): string {
  const [, idInAddress, kind] = /teams\/team\/(\d+)(?:\/(\w+))?/.exec(page) ?? [];
  if (idInAddress) {
    // Links in the menu store the team's id in `pageData`. All other links only contain it in their address.
    const teamId = pageData?.contactLabelId ?? Number(idInAddress);
    const team = labels.find(({ contactLabelId }) => contactLabelId === teamId);
    if (team) return kind ? `${team.name} > ${translateKind(kind)}` : team.name;
  }
  const targetPage = pages.find(({ url }) => withoutLeadingSlash(url) === withoutLeadingSlash(page));
  return targetPage?.pageName ?? page;
}
