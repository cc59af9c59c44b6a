import type { ContactLabel } from '@common/wire/contacts';
import type { SitePage } from '@common/wire/website';
import { isWebAddress, plainAddress } from './site-links';

/** The target of a link on the website: one of its pages, a team's page, another website, or nothing. */
export interface LinkTarget {
  page: string;
  pageData: { contactLabelId: number } | null;
  externalDestination: boolean;
  /** True for a menu entry that has no page of its own, but contains other entries. */
  holdsOthers?: boolean;
}

export const nowhere: LinkTarget = { page: '', pageData: null, externalDestination: false };

/** Whether a link is valid. Links to other websites need a complete address. */
export const isSound = ({ page, externalDestination }: LinkTarget) =>
  !externalDestination || isWebAddress(page);

/** Whether a link can lead to this page. Pages without content are left out. */
export const isLinkable = ({ url, template, data }: SitePage) =>
  url !== '/404' && (template !== 'Information' || !!data?.srcUrl);

export interface TeamPage extends LinkTarget {
  /** The last part of its translation key. */
  part: 'teamPage' | 'calendar' | 'news' | 'squad';
}

/** The public pages of a team. */
export function teamPages({ contactLabelId, sitesData }: ContactLabel): TeamPage[] {
  if (!sitesData?.public) return [];
  const own = `teams/team/${contactLabelId}`;
  const page = (part: TeamPage['part'], path: string) => ({
    part,
    page: path,
    pageData: { contactLabelId },
    externalDestination: false,
  });
  return [
    page('teamPage', own),
    ...(sitesData.hasCalendar ? [page('calendar', `${own}/calendar`)] : []),
    ...(sitesData.hasNews ? [page('news', `${own}/news`)] : []),
    ...(sitesData.hasSquad ? [page('squad', `${own}/squad`)] : []),
  ];
}

/** The name of the page that a link leads to. If the page is unknown, its address is returned. */
export function targetName(
  { page, pageData }: LinkTarget,
  pages: readonly SitePage[],
  labels: readonly ContactLabel[],
  /** Translates the name of a team's page. */
  nameOf = (part: string) => part,
): string {
  const [, id, part] = /teams\/team\/(\d+)(?:\/(\w+))?/.exec(page) ?? [];
  // Only links in the menu store the team's id separately.
  const teamId = pageData?.contactLabelId ?? Number(id);
  const label = id ? labels.find(({ contactLabelId }) => contactLabelId === teamId) : undefined;
  if (label) return part ? `${label.name} > ${nameOf(part)}` : label.name;
  return pages.find(({ url }) => plainAddress(url) === plainAddress(page))?.pageName ?? page;
}
