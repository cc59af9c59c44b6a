import type { Drawing } from '@common/drawing';
import { editsWebsite } from '@common/rights';
import { directoryOf } from '../contacts/state';
import { EventView } from '../events/view';
import { Session } from '../handlers';
import type { Pass, World } from '../world';
import { sitesOf } from './demo';

/** Whether a member may change the club's website: its administrators and webmasters may. */
export function mayEditSite(world: World, club: string, userId: number): boolean {
  const member = world.membership(club, userId);
  if (!member || member.waiting) return false;
  const address = directoryOf(world).addresses.get(member.addressId);
  return editsWebsite({ voucherAdministrator: member.administrator, address });
}

/** Whether a member may bring pictures and documents: who writes about a match needs them, too. */
export function mayBringFiles(world: World, club: string, userId: number): boolean {
  const member = world.membership(club, userId);
  if (!member || member.waiting) return false;
  if (mayEditSite(world, club, userId) || member.roles.some(({ isManager }) => isManager)) return true;
  const site = sitesOf(world).get(world.clubs.get(club)?.dravoVoucherId ?? 0);
  const view = new EventView(new Session(world, userId, club));
  return [...(site?.pages.values() ?? [])].some(({ url }) => {
    const [, id] = /^events\/reports\/(\d+)$/.exec(url) ?? [];
    const event = view.calendar.events.get(Number(id));
    return !!event && view.reports(event);
  });
}

/** What shows events, teams and news. Anybody who saves an event or a report has it built anew. */
const listings = /^(events\/event\/\d+|teams\/team\/\d+(\/(calendar|news|squad))?)$/;
const listingParts = ['partials/latestNews.ejs', 'partials/latestHomeNews.ejs'];
const listingTemplates = ['News', 'News index', 'Competition'];

/** Whether who has this pass may have the sites server do it: draw this, or without it anything else. */
export function mayPublish(
  world: World,
  pass: Pass | undefined,
  club: string,
  drawings?: readonly Drawing[],
): boolean {
  if (pass?.purpose !== 'site' || pass.club !== club) return false;
  const member = world.membership(club, pass.userAccountId);
  if (!member || member.waiting) return false;
  if (mayEditSite(world, club, pass.userAccountId)) return true;
  const site = sitesOf(world).get(world.clubs.get(club)?.dravoVoucherId ?? 0);
  const lists = [...(site?.pages.values() ?? [])]
    .filter(({ template }) => listingTemplates.includes(template))
    .flatMap(({ url }) => [url, `${url}/compCalendar`, `${url}/compNews`]);
  const view = new EventView(new Session(world, pass.userAccountId, club));
  const isListing = ({ page, partials }: Drawing) => {
    if (partials.length) return partials.every((path) => listingParts.includes(path));
    const [, reported] = /^events\/reports\/(\d+)$/.exec(page) ?? [];
    const event = view.calendar.events.get(Number(reported));
    return event ? view.reports(event) : listings.test(page) || lists.includes(page);
  };
  return !!drawings?.every(isListing);
}
