import { Environment } from '@common/environment';
import { mayRead } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { PageLayout, PagesSearch, SitePage, WebsiteMethods } from '@common/wire/website';
import { allow, type Handlers, insist, type Session } from '../handlers';
import { areaState, type World } from '../world';
import { newSite, type Site, sitesOf } from './demo';
import { readerOf, reports } from './rights';

export const pageHandlers: Pick<
  Handlers<WebsiteMethods>,
  'findSitesPages' | 'saveSitesPage' | 'setPagesPublished'
> = {
  findSitesPages: allow('waiting', ({ options }, session) => {
    const isProduct = options.club === 'brivel';
    const site = siteOf(session.world, isProduct ? product : session.clubRecord);
    const reader = { ...readerOf(session), ...(isProduct && { isMember: false, editsWebsite: false }) };
    const asked = [...site.pages.values()].filter((page) => matches(page, options));
    return { sitesPages: asked.filter((page) => mayRead(page, reader)) };
  }),

  setPagesPublished: ({ sitesPageIds }, session) => {
    insist(
      readerOf(session).editsWebsite,
      'Only the club’s administrators and webmasters can publish its website',
    );
    const { pages } = siteOf(session.world, session.clubRecord);
    const found = sitesPageIds.flatMap((id) => pages.get(id) ?? []);
    for (const page of found) {
      const lastPublishedTimestamp = Math.max(Date.now(), page.editedTimestamp + 1);
      pages.set(page.sitesPageId, { ...page, lastPublishedTimestamp });
    }
    return { sitesPages: found.map(({ sitesPageId }) => sitesPageId) };
  },

  saveSitesPage: ({ sitesPage }, session) => {
    const site = siteOf(session.world, session.clubRecord);
    const known = site.pages.get(sitesPage.sitesPageId) ?? sameText([...site.pages.values()], sitesPage);
    const isEditor = readerOf(session).editsWebsite;
    const isTheirs = isEditor || ((!known || known.url === sitesPage.url) && reports(session, sitesPage.url));
    insist(isTheirs, 'Only the club’s administrators and webmasters can change its website');
    insist(known || sitesPage.sitesPageId < 1, 'There is no such page');
    const sitesPageId = known?.sitesPageId ?? session.world.nextId('sitesPage');
    const { dravoVoucherId } = session.clubRecord;
    const ids = { sitesPageId, dravoVoucherId, editedTimestamp: Date.now() };
    const sent = isEditor ? sitesPage : reportOf(session, site, sitesPage, known);
    const saved = { contactLabelIds: [], ...known, ...sent, ...ids };
    site.pages.set(sitesPageId, saved);
    return { sitesPage: saved };
  },
};

/** Its website explains the app. */
const product = { dravoVoucherId: Environment.brivelDravoVoucherId };

export function siteOf(world: World, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Site {
  const club = [...world.clubs.values()].find((one) => one.dravoVoucherId === dravoVoucherId);
  const site = sitesOf(world).get(dravoVoucherId) ?? newSite(club?.countryCode);
  sitesOf(world).set(dravoVoucherId, site);
  return site;
}

/** Who has written a report, by its club and address. */
const writersOf = areaState(() => new Map<string, Set<number>>());

export function noteWriter({ world, club, userId }: Session, url: string): Set<number> {
  const writers = writersOf(world).get(`${club} ${url}`) ?? new Set();
  writersOf(world).set(`${club} ${url}`, writers.add(userId));
  return writers;
}

/** What who writes about an event decides of its report. Where it stands, and who else may read it, is for webmasters. */
function reportOf(session: Session, site: Site, sent: SitePage, known: SitePage | undefined): SitePage {
  const { uuid, url, pageName, title, description, bannerImageUrl, previewImage, contactLabelIds } = sent;
  const { srcUrl, tags, isDraft, createdTimestamp } = sent.data;
  insist(!srcUrl || srcUrl.startsWith(`${url}_template_`), 'The text of a report lies with it');
  const [, eventFixtureId] = /(\d+)$/.exec(url) ?? [];
  // Somebody may be named so that they write it. What others read bears no name of who never did.
  const writers = noteWriter(session, url);
  const isNamed = (id: number) =>
    isDraft || writers.has(id) || (known?.authorId === id && !known.data.isDraft);
  const authorId = sent.authorId && !isNamed(sent.authorId) ? session.userId : sent.authorId;
  const text = site.files.get(`${srcUrl}.json`);
  if (text && !isDraft) site.files.set(`${srcUrl}.json`, signed(text, authorId));
  const deleted = sent.deleted ?? -1;
  return {
    ...{ uuid, url, pageName, title, description, bannerImageUrl, previewImage, contactLabelIds, authorId },
    ...{ sitesPageId: -1, dravoVoucherId: 0, editedTimestamp: 0, template: 'News article', deleted },
    ...(deleted > 0 && { deletorId: session.userId }),
    data: {
      ...known?.data,
      ...{ srcUrl, tags, isDraft, createdTimestamp, authorId, eventFixtureId: Number(eventFixtureId) },
      visible: known?.data.visible ?? 'teamOnly',
    },
  };
}

/** What the app sends as JSON. */
export function readLayout<T>(text: string): T {
  try {
    return JSON.parse(text) as T;
  } catch {
    insist(false, 'This text is broken');
  }
}

/** The text of a page names the same author as its record, or nobody. */
export function signed(text: string, authorId: SitePage['authorId'] = ''): string {
  const layout = readLayout<PageLayout>(text);
  return !layout.authorId || layout.authorId === authorId ? text : JSON.stringify({ ...layout, authorId });
}

/** One that was sent before, when its first answer got lost. */
function sameText(pages: SitePage[], { uuid }: SitePage): SitePage | undefined {
  return uuid ? pages.find((page) => page.uuid === uuid) : undefined;
}

function matches(page: SitePage, { editedSince, userId, contactLabelIds, template }: PagesSearch): boolean {
  return (
    page.editedTimestamp > editedSince &&
    (!template || page.template === template) &&
    (userId < 1 || page.authorId === userId) &&
    (!contactLabelIds.length || contactLabelIds.some((id) => page.contactLabelIds?.includes(id)))
  );
}
