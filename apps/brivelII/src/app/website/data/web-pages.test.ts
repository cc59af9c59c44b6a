/*
 * Tests the page records of a club's website against a server that is an array in memory. `setUp`
 * creates a small subclass of `WebPages` whose saves go through `records` into `server`.
 * `getViewAllPages(true)` discards the loaded list, so the next read of `urls` shows what was
 * really stored. Several tests rely on a new site: while `server` has no website pages, the
 * default pages are offered with the id -1.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { enterClub } from '@app/session/testing';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { firstDefinedValue } from '@common/loadable';
import type { SitePage } from '@common/wire/website';
import { of, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { findPageByAddress } from './page-address';
import { PromoteService } from './promote.service';
import { RoPublishService } from './ro-publish.service';
import { SiteSettingsService } from './site-settings.service';
import { SiteWriter } from './site-writer';
import { SitesPagesService } from './sites-pages.service';
import { SponsorsService } from './sponsors.service';
import { WebMenuService } from './web-menu.service';
import { createBlankPage, WebPages } from './web-pages';

/** The default pages of a new website, without the home page and the "not found" page. */
const beginning = ['news', 'contact'].map((url) => ({ url, pageName: url, template: 'Information' }));

function setUp() {
  const server: SitePage[] = [];
  // The service holds this same object, so a test can replace one of its methods after `setUp` and
  // the next call uses the replacement.
  const records = {
    loadPages: vi.fn(async (): Promise<SitePage[] | false> => [...server]),
    saveSitesPage: async (page: SitePage) => {
      // Unsaved pages have the id -1, which no stored page has, so they are added with the next
      // number: the first page gets 1, the second 2. A page with a known id replaces its stored
      // version in place.
      const at = server.findIndex(({ sitesPageId }) => sitesPageId === page.sitesPageId);
      const saved = { ...page, sitesPageId: at < 0 ? server.length + 1 : page.sitesPageId };
      // At the end of the array there is nothing to remove, so `splice` just appends the page.
      server.splice(at < 0 ? server.length : at, 1, saved);
      return saved;
    },
  };
  const beginMenu = vi.fn(async () => true);
  const follow = async () => undefined;
  const provide = (service: unknown, useValue: object = {}) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      ...[AlertsService, EventFixtureService, EventFixtureUtilsService, SiteFilesReader].map((service) =>
        provide(service),
      ),
      provide(ToastService),
      provide(UserAccountService, { getCurrentUser: () => ({ userAccountId: 1 }) }),
      provide(ContactLabelService, { allContactLabels: of([]) }),
      provide(HttpService, { absoluteGetText: () => of(JSON.stringify(beginning)) }),
      provide(RoPublishService, { clearPageCache: () => undefined }),
      provide(SiteSettingsService, { pagesBackupTime: async () => undefined, updatePageLinks: follow }),
      provide(PromoteService, { updatePageLinks: follow }),
      provide(SponsorsService, { updatePageLinks: follow }),
      provide(SiteWriter, { canEditSite: () => true }),
      provide(SitesPagesService, records),
      provide(WebMenuService, {
        saveDefaultMenu: beginMenu,
        updatePageLinks: follow,
        menuChangesSubject: new Subject(),
      }),
    ],
  });
  enterClub('saltmarsh');
  // `WebPages` is abstract, so it needs a subclass with an answer to the question whether to
  // restore a deleted page.
  class Pages extends WebPages {
    protected confirmRestoring = async () => false;
  }
  // The fields of `WebPages` call `inject` while the object is created, which Angular only allows
  // in an injection context.
  const pages = TestBed.runInInjectionContext(() => new Pages());
  const urls = async () => (await firstDefinedValue(pages.getViewAllPages())).map(({ url }) => url).sort();
  return { beginMenu, pages, records, server, urls };
}

/**
 * Each call creates a new `uuid` and the id -1, so `savePage` treats the result as a new page,
 * even if its address was used before.
 */
const page = (url: string, template: string): SitePage => ({
  ...createBlankPage(),
  url,
  pageName: url,
  template,
});

// Five pages are "about", the two from `beginning`, the home page and the "not found" page. An
// article doesn't count as a page of the website, so it is stored alone.
it.each([
  ['saves the default pages together with the first page of a new site', 'Information', 5],
  ['does not save the default pages with a club’s first article', 'News article', 1],
])('%s', async (_, template, count) => {
  const { beginMenu, pages, server, urls } = setUp();
  expect(await urls()).toEqual(['/', '/404', 'contact', 'news']);
  // The id 1 shows that the person's own page is stored before the default pages.
  expect(await pages.savePage(page('about', template))).toMatchObject({ sitesPageId: 1 });
  expect(server).toHaveLength(count);
  const all = ['/', '/404', 'about', 'contact', 'news'];
  expect(await urls()).toEqual(all);
  // Opening the club again changes nothing. If the default pages were saved, the default menu was saved, too.
  pages.getViewAllPages(true);
  // Both cases give the same list for different reasons: either all five pages come from the
  // server, or the article does and the default pages are offered again.
  expect(await urls()).toEqual(all);
  expect(beginMenu).toHaveBeenCalledTimes(count > 1 ? 1 : 0);
});

it('does not treat a saved page as the whole site if the other pages cannot be loaded', async () => {
  const { pages, records, urls } = setUp();
  // This makes the load inside `savePage` fail. The page is stored nevertheless, but the list
  // stays undefined.
  records.loadPages.mockResolvedValueOnce(false);
  expect(await pages.savePage(page('about', 'Information'))).toMatchObject({ url: 'about' });
  const known = vi.fn();
  pages.getViewAllPages().subscribe(known);
  // A list with just "about" would look like the whole website. The value must stay undefined
  // until a load succeeds.
  expect(known).toHaveBeenCalledExactlyOnceWith(undefined);
  pages.getViewAllPages(true);
  expect(await urls()).toContain('about');
});

it('does not restore a default page that was deleted before the site was saved', async () => {
  const { pages, records, urls } = setUp();
  const news = async () =>
    (await firstDefinedValue(pages.getViewAllPages())).find(({ url }) => url === 'news');
  const store = records.saveSitesPage;
  let saves = 0;
  // Deleting "news", which has no record, saves the other default pages instead. "contact" is
  // stored, and the second save, of the "not found" page, fails.
  records.saveSitesPage = async (one) => (++saves === 2 ? (false as never) : store(one));
  expect(await pages.deletePage((await news()) as SitePage)).toBe(false);
  // "contact" now has a record, so the site no longer looks new. The service must remember the
  // interruption to save the remaining pages. Otherwise, the next load would find "contact" alone,
  // without the other default pages.
  expect(await pages.deletePage((await news()) as SitePage)).toBe(true);
  pages.getViewAllPages(true);
  expect(await urls()).toEqual(['/', '/404', 'contact']);
});

it('updates the home page’s own links after a page has moved', async () => {
  const { pages, server } = setUp();
  const matches = (await pages.savePage(page('matches', 'Calendar'))) as SitePage;
  // The home page is already on the server, because saving "matches" as the first page also stored
  // the default pages. Links are only updated in a home page that has a record.
  const home = server.find(({ template }) => template === 'home') as SitePage;
  const fixturesResults = { show: true, sections: [], calendarUrl: 'matches' };
  await pages.savePage({ ...home, data: { ...home.data, fixturesResults } });
  // Reads from the server rather than from the loaded list, to prove that the new link was stored.
  const links = () => {
    const { data } = server.find(({ template }) => template === 'home') as SitePage;
    return data.fixturesResults?.calendarUrl;
  };
  const moved = (await pages.savePage({ ...matches, url: 'fixtures' })) as SitePage;
  expect(links()).toBe('fixtures');
  await pages.deletePage(moved);
  // Deleting passes no new address, so the link is emptied.
  expect(links()).toBe('');
});

it('finds a moved page by its old address, until another page uses it', async () => {
  const { pages } = setUp();
  // Returns the page's name, which stays "rules" while the address changes, so it shows which page
  // was found.
  const at = async (address: string) =>
    findPageByAddress(await firstDefinedValue(pages.getViewAllPages()), address)?.pageName;
  const rules = (await pages.savePage(page('rules', 'Information'))) as SitePage;
  await pages.savePage({ ...rules, url: 'house-rules' });
  // The form was opened before the address changed. Saving it doesn't remove the former address.
  await pages.savePage({ ...rules, url: 'code' });
  expect(await Promise.all(['/rules', 'house-rules', 'code'].map(at))).toEqual(['rules', 'rules', 'rules']);
  // No loaded page has "rules" as its current address any more, so the new page may take it. The
  // different name tells the two pages apart.
  await pages.savePage({ ...page('rules', 'Information'), pageName: 'The rules of 2030' });
  // A current address wins over a former one, while "house-rules" still leads to the old page.
  expect(await Promise.all(['/rules', 'house-rules'].map(at))).toEqual(['The rules of 2030', 'rules']);
});
