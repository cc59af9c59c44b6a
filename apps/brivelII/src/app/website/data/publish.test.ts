/*
 * Checks which tasks get queued for publishing and how the queue behaves when saving, the server
 * or the connection fails. `publishing` builds the service on stubbed dependencies. Tests of the
 * task list replace `publisher` through `asked` and read the list it received, while tests of
 * progress, retries and messages run the real `publisher` against a stubbed `buildRoutes`. Further
 * stub members are swapped with `Object.assign`, which works because the service looks them up on
 * the same injected objects at each call.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { NetworkService } from '@app/platform/data/network.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { hasUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import type { SiteMenu, SitePage } from '@common/wire/website';
import { BehaviorSubject, firstValueFrom, type Observable, of, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { PublishService } from './publish.service';
import { RedirectsService } from './redirects.service';
import { RoPublishService } from './ro-publish.service';
import { SiteFilesService } from './site-files.service';
import { SiteWriter } from './site-writer';
import { SponsorsService } from './sponsors.service';
import { WebMenuService } from './web-menu.service';
import { WebPagesService } from './web-pages.service';

const page = (url: string, template: string) => ({ uuid: url, url, template, data: {} }) as SitePage;

/**
 * Resolves to undefined, which the service treats as a failure wherever it checks the result. A
 * test that needs `loadPages` to succeed therefore has to replace it.
 */
const later = async () => undefined;

/**
 * Configures the injector first and only then creates the service, since the service injects its
 * dependencies on creation. `stored` plays the part of `ensureSaved`: it returns the page, or
 * false if saving failed. `sites` serves as both the page builder and the sites server.
 */
function publishing(
  pages: SitePage[],
  menu: Observable<SiteMenu | undefined>,
  stored = async (one: SitePage): Promise<SitePage | false> => one,
  sites: { buildRoutes?: () => Promise<string>; isServerAvailable?: () => Promise<boolean> } = {},
) {
  // The default object is created anew for each call, so members that a test assigns to one stub
  // don't reach another stub or a later test.
  const provide = (service: unknown, useValue: object = {}) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      ...[GeneralUtilsService, PlatformService, RedirectsService, SiteWriter].map((one) => provide(one)),
      provide(ClubService, { getCurrentClub: () => ({ club: 'otters' }) }),
      provide(ModalService, { open: later }),
      provide(NetworkService, { isConnected: true }),
      provide(RoPublishService, sites),
      provide(SiteFilesService, sites),
      provide(SponsorsService, { getViewAllSponsors: () => of({}), loadEditTime: later }),
      provide(ToastService),
      provide(ContactLabelService, {
        allContactLabels: of([]),
        currentContactLabels: of([]),
        refreshLabels: later,
      }),
      provide(RightsService, { rights: () => ({ canEditWebsite: true }) }),
      provide(WebMenuService, { getViewMenu: () => menu, loadEditTime: later, hasUnsavedMenu: () => false }),
      provide(WebPagesService, {
        getViewAllPages: () => of(pages),
        loadPages: later,
        ensureSaved: stored,
        isEditedByOthers: async () => false,
      }),
    ],
  });
  return TestBed.inject(PublishService);
}

/** Records the tasks without publishing anything. */
const asked = (service: PublishService) => vi.spyOn(service, 'publisher').mockResolvedValue(true);

const links = { menuLinks: [], colOneLinks: [], colTwoLinks: [], joinLink: { page: '' } };
/**
 * The main menu names `history`, so a page can count as one of the first pages because of the menu
 * and not only because of its address.
 */
const site = { mainMenu: [{ page: 'history' }], header: links, footer: links } as unknown as SiteMenu;

it('waits for the menu before publishing the first article of a site, and includes the pages in it', async () => {
  const article = page('news/mud', 'News article');
  const menu = new BehaviorSubject<SiteMenu | undefined>(undefined);
  const service = publishing([page('/', 'home'), page('history', 'Information'), article], menu);
  const publisher = asked(service);
  const published = service.publishRelative(article);
  // Lets the pending promises run, so that `publishRelative` is already waiting when the menu
  // arrives. Without this pause, the test could pass even if the service didn't wait for a menu
  // that is still undefined.
  await new Promise((later) => setTimeout(later));
  menu.next(site);
  await published;
  const online = publisher.mock.calls[0]?.[0].map((task) => task.page?.url);
  expect(online).toEqual(expect.arrayContaining(['/', 'history', 'news/mud']));
});

it('includes the first pages if a new site starts with its featured stories', async () => {
  const service = publishing([page('/', 'home')], of(site));
  const publisher = asked(service);
  await service.publishUnqiuePartial('partials%2FpromoFeed.ejs');
  // The partial keeps its encoded path in the task, exactly as it was passed in.
  expect(publisher.mock.calls[0]?.[0].map(({ path }) => path)).toEqual(
    expect.arrayContaining(['/', 'partials%2FpromoFeed.ejs']),
  );
});

it('lists a page that could not be saved as not published', async () => {
  const refused = page('history', 'Information');
  // Comparing by identity works because the stubbed stream hands on the same page objects that the
  // test created.
  const service = publishing([page('/', 'home'), refused], of(site), async (one) =>
    one === refused ? false : one,
  );
  const publisher = asked(service);
  await service.publishAll({ editedOnly: true });
  const tasks = publisher.mock.calls[0]?.[0] ?? [];
  // `publisher` is replaced, so no task runs here. A status of false can only have been set while
  // the list was being prepared.
  const failed = tasks.filter(({ status }) => status === false).map((task) => task.page?.url);
  expect(failed).toEqual(['history']);
});

it('skips a page that somebody else is editing, and lists it', async () => {
  const half = page('history', 'Information');
  const service = publishing([page('/', 'home'), half], of(site));
  Object.assign(TestBed.inject(WebPagesService), {
    isEditedByOthers: async (one: SitePage) => one === half,
  });
  const publisher = asked(service);
  await service.publishAll({ editedOnly: true });
  const tasks = publisher.mock.calls[0]?.[0] ?? [];
  // The array must match in length too, so the page has one failed task and no second one that
  // would still publish it.
  expect(tasks.filter((task) => task.page === half)).toMatchObject([{ status: false }]);
});

// With an unavailable server, the first task calls `buildRoutes` and the second fails without a
// call, which makes 1. With an available server, both tasks call it, which makes 2. The network
// stub is connected, so no retry adds to the count.
it.each([
  [false, 1],
  [true, 2],
])('continues after a task without a reply only if the server is available: %s', async (isThere, times) => {
  const build = vi.fn(async () => 'website.publish.noAnswer');
  const service = publishing([], of(site), undefined, {
    buildRoutes: build,
    isServerAvailable: async () => isThere,
  });
  const tasks = ['history', 'joining'].map((path) => ({ taskTitle: path, pages: [`page=${path}`], path }));
  expect(await service.publisher(tasks)).toBe(false);
  expect(build).toHaveBeenCalledTimes(times);
});

it('makes the browser ask if the webmaster closes the app before all pages are published', async () => {
  const reply = new Subject<string>();
  const service = publishing([], of(site), undefined, { buildRoutes: () => firstValueFrom(reply) });
  const done = service.publisher([{ taskTitle: 'History', pages: ['page=history'], path: 'history' }]);
  // The guard is set before the tasks run, so once `buildRoutes` waits for its reply, the browser
  // warning must be active.
  await vi.waitFor(() => expect(reply.observed).toBe(true));
  expect(hasUnsavedChanges()).toBe(true);
  // An empty reason means success. It lets the task finish, and the guard is then removed.
  reply.next('');
  await done;
  expect(hasUnsavedChanges()).toBe(false);
});

it('does not publish in another club if the person switches clubs while offline', async () => {
  const build = vi.fn(async () => 'website.publish.noAnswer');
  const service = publishing([], of(site), undefined, {
    buildRoutes: build,
    isServerAvailable: async () => true,
  });
  const connected = new BehaviorSubject(false);
  Object.assign(TestBed.inject(NetworkService), { isConnected: false, connected });
  const done = service.publisher([{ taskTitle: 'History', pages: ['page=history'], path: 'history' }]);
  await vi.waitFor(() => expect(build).toHaveBeenCalledOnce());
  // The club has to change before the connection returns. In the opposite order, the service would
  // still see `otters` and repeat the task.
  Object.assign(TestBed.inject(ClubService), { getCurrentClub: () => ({ club: 'herons' }) });
  connected.next(true);
  expect(await done).toBe(false);
  expect(build).toHaveBeenCalledOnce();
});

it('includes redirects that another webmaster has just added', async () => {
  const link = (oldLink: string) => ({ oldLink, newLink: 'history' });
  const entered = new BehaviorSubject([link('/mine')]);
  const written: unknown[] = [];
  const service = publishing([], of(site));
  // Both loads must return something truthy, otherwise `publishRedirects` stops before it reads
  // any links.
  Object.assign(TestBed.inject(WebPagesService), { loadPages: async () => true });
  Object.assign(TestBed.inject(RedirectsService), {
    getViewRedirectLinks: () => entered,
    loadLinks: async () => {
      // The second link appears only during loading, so it is missing from the result if the links
      // are read before `loadLinks` has finished.
      entered.next([link('/mine'), link('/theirs')]);
      return true;
    },
  });
  Object.assign(TestBed.inject(SiteWriter), {
    // Keeps the third argument, the content of the file. `push` returns the new length, so the
    // comparison gives true and reports a successful write.
    writeFile: async (...[, , rules]: unknown[]) => written.push(rules) > 0,
  });
  expect(await service.publishRedirects()).toBe(true);
  expect(JSON.stringify(written)).toMatch(/mine.*theirs|theirs.*mine/);
});

it('links to the published site, even after the person has switched clubs', async () => {
  // The message appears 2000 ms after the tasks finish. Fake timers hold it back, so the club can
  // be switched within that gap.
  vi.useFakeTimers();
  const service = publishing([], of(site), undefined, { buildRoutes: async () => '' });
  const presentToast = vi.fn();
  const openTab = vi.fn();
  Object.assign(TestBed.inject(ToastService), { presentToast });
  Object.assign(TestBed.inject(GeneralUtilsService), { openTab });
  // The task has a path but neither a page nor a team, so the link falls back to the home page.
  await service.publisher([{ taskTitle: 'History', pages: ['page=history'], path: 'history' }]);
  Object.assign(TestBed.inject(ClubService), { getCurrentClub: () => ({ club: 'herons' }) });
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  // The third argument of the toast holds its button. Running the action shows which club's
  // address was used: the one from the start of publishing, not `herons`.
  presentToast.mock.lastCall?.[2].action();
  expect(openTab).toHaveBeenCalledWith(expect.stringMatching(/otters/));
});
