import type { ContactLabel } from '@common/wire/contacts';
import type { SitePage } from '@common/wire/website';
import { isWebAddress, plainAddress } from './site-links';

/** Where a link of the site leads: to one of its pages, to a team's, out of the site, or nowhere. */
export interface LinkTarget {
  page: string;
  pageData: { contactLabelId: number } | null;
  externalDestination: boolean;
  /** In the menu: it leads nowhere and holds other entries. */
  holdsOthers?: boolean;
}

export const nowhere: LinkTarget = { page: '', pageData: null, externalDestination: false };

/** An outside address has to be a whole one. */
export const isSound = ({ page, externalDestination }: LinkTarget) =>
  !externalDestination || isWebAddress(page);

/** Pages that a link may lead to: those that have something to show. */
export const isLinkable = ({ url, template, data }: SitePage) =>
  url !== '/404' && (template !== 'Information' || !!data?.srcUrl);

export interface TeamPage extends LinkTarget {
  /** Key of its name. */
  part: 'teamPage' | 'calendar' | 'news' | 'squad';
}

/** What visitors may see of a team. */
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

/** The name of what a link leads to, or its address while nobody knows it. */
export function targetName(
  { page, pageData }: LinkTarget,
  pages: readonly SitePage[],
  labels: readonly ContactLabel[],
  /** Names a part of a team's pages. */
  nameOf = (part: string) => part,
): string {
  const [, id, part] = /teams\/team\/(\d+)(?:\/(\w+))?/.exec(page) ?? [];
  // Only the menu notes the team beside the address.
  const teamId = pageData?.contactLabelId ?? Number(id);
  const label = id ? labels.find(({ contactLabelId }) => contactLabelId === teamId) : undefined;
  if (label) return part ? `${label.name} > ${nameOf(part)}` : label.name;
  return pages.find(({ url }) => plainAddress(url) === plainAddress(page))?.pageName ?? page;
}
