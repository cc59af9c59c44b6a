import type { RenderTarget } from '@common/render-target';
import { canEditWebsite } from '@common/rights';
import type { SiteReader } from '@common/site-pages';
import { directoryOf } from '../contacts/state';
import type { StoredEvent } from '../events/state';
import { EventView } from '../events/view';
import { Session } from '../handlers';
import type { Pass, World } from '../world';
import { sitesOf } from './demo';

/** Whether a member may edit the club’s website. To check the sender of a request, use `session.rights` instead. */
export function isWebsiteEditor(world: World, club: string, userId: number): boolean {
  const member = world.membership(club, userId);
  if (!member || member.waiting) return false;
  const address = directoryOf(world).addresses.get(member.addressId);
  return canEditWebsite({ voucherAdministrator: member.isAdministrator, address });
}

/**
 * Whether the person may upload pictures and documents. Webmasters and managers may, and so may members who were asked
 * to write a report.
 */
export function canUploadFiles(session: Session): boolean {
  const { isMember, canEditWebsite } = readerOf(session);
  if (canEditWebsite) return true;
  if (!isMember) return false;
  if (session.isAdminOrTeamManager) return true;

  const site = sitesOf(session.world).get(session.clubRecord.dravoVoucherId);
  const pages = [...(site?.pages.values() ?? [])];
  return pages.some(({ url }) => canWriteReportAt(session, url));
}

/**
 * What the person may read on the club’s website. People whom the club hasn’t accepted as members see only what all
 * visitors see.
 */
export function readerOf(session: Session): SiteReader {
  const { world, club, userId } = session;
  const member = world.membership(club, userId);
  const isMember = !!member && !member.waiting;
  let view: EventView | undefined;
  return {
    userAccountId: userId,
    isMember,
    canEditWebsite: isMember && session.rights.canEditWebsite,
    eventRole: (eventFixtureId) => {
      view ??= new EventView(session);
      const event = view.calendar.events.get(eventFixtureId);
      if (!event) return undefined;
      if (view.canWriteReport(event)) return 'writes';
      return view.isInOwnCalendar(event) ? 'belongs' : undefined;
    },
    isOnTeam: (contactLabelId) => !!member?.roles.some(({ teamId }) => teamId === contactLabelId),
  };
}

/**
 * Whether the person may write the report with this address. Managers of the event may, and so may people whom they
 * have asked to write it.
 */
export function canWriteReportAt(session: Session, address: string): boolean {
  const view = new EventView(session);
  const event = eventOfReport(view, address);
  return !!event && view.canSee(event) && view.canWriteReport(event);
}

/** The event that the report at this address is about. */
export function eventOfReport({ calendar }: EventView, address: string): StoredEvent | undefined {
  const [, eventFixtureId] = /^events\/reports\/(\d+)(_template_[\w+-]+\.json)?$/.exec(address) ?? [];
  return eventFixtureId ? calendar.events.get(Number(eventFixtureId)) : undefined;
}

/**
 * The addresses of pages that list events, teams and news. Everybody who saves an event or a report can have these
 * pages drawn again.
 */
const LIST_PAGE_PATTERN = /^(events\/event\/\d+|teams\/team\/\d+(\/(calendar|news|squad))?)$/;
const LIST_PARTS = ['partials/latestNews.ejs', 'partials/latestHomeNews.ejs'];
const LIST_TEMPLATES = ['News', 'News index', 'Competition'];

/** The addresses of the pages on which the club’s website lists news and matches. */
function findListUrls(world: World, club: string): string[] {
  const site = sitesOf(world).get(world.clubs.get(club)?.dravoVoucherId ?? 0);
  const pages = [...(site?.pages.values() ?? [])];
  const listPages = pages.filter(({ template }) => LIST_TEMPLATES.includes(template));
  return listPages.flatMap(({ url }) => [url, `${url}/compCalendar`, `${url}/compNews`]);
}

/**
 * Whether somebody with this pass may have certain pages drawn. Without `drawings`, it says whether they may make other
 * changes to the website.
 */
export function canPublish(
  world: World,
  pass: Pass | undefined,
  club: string,
  drawings?: readonly RenderTarget[],
): boolean {
  const isPassForSite = pass?.purpose === 'site' && pass.club === club;
  if (!isPassForSite) return false;

  const member = world.membership(club, pass.userAccountId);
  if (!member || member.waiting) return false;
  if (isWebsiteEditor(world, club, pass.userAccountId)) return true;

  const listUrls = findListUrls(world, club);
  const session = new Session(world, pass.userAccountId, club);
  const isAllowed = ({ page, partials }: RenderTarget) => {
    if (partials.length) return partials.every((path) => LIST_PARTS.includes(path));
    return LIST_PAGE_PATTERN.test(page) || listUrls.includes(page) || canWriteReportAt(session, page);
  };
  return !!drawings?.every(isAllowed);
}
