import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { NetworkService } from '@app/platform/data/network.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toExternalUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { uploadPanelLook } from '@app/shared/shared.screens';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { isPublicPage } from '@common/site-pages';
import { withTimeout } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { SiteMenu, SitePage } from '@common/wire/website';
import {
  BehaviorSubject,
  combineLatest,
  filter,
  firstValueFrom,
  map,
  type Observable,
  shareReplay,
  timeout,
  TimeoutError,
} from 'rxjs';
import { publishOptions, publishTasks } from '../website.screens';
import {
  dueItems,
  firstPages,
  isDue,
  listingTasks,
  pageTask,
  type PublishStatusItem,
  type PublishTask,
  redirectRules,
  relatedTasks,
  routesFile,
  sharedParts,
  singleTasks,
  type Stamped,
  teamTask,
} from './publish-routes';
import { RedirectsService } from './redirects.service';
import { NO_ANSWER, RoPublishService } from './ro-publish.service';
import { SiteFilesService } from './site-files.service';
import { liveAddress } from './site-links';
import { SiteWriter } from './site-writer';
import { SponsorsService } from './sponsors.service';
import { WebMenuService } from './web-menu.service';
import { WebPagesService } from './web-pages.service';

export type PublishChoice =
  | 'routesConfig'
  | 'publishAllFast'
  | 'publishEdited'
  | 'publishEditedBackground'
  | 'publishAll'
  | 'publishAllBackground'
  | 'staging';

/** So long the finished list stays in sight. */
const IN_SIGHT = 2000;
const LOADS = 20_000;
const REFRESHES = 5000;

/** Brings the club's website before the world: has the sites server build what was changed. */
@Injectable({ providedIn: 'root' })
export class PublishService {
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly network = inject(NetworkService);
  private readonly pages = inject(WebPagesService);
  private readonly platform = inject(PlatformService);
  private readonly readers = inject(RoPublishService);
  private readonly redirects = inject(RedirectsService);
  private readonly rights = inject(RightsService);
  private readonly sites = inject(SiteFilesService);
  private readonly sponsors = inject(SponsorsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly writer = inject(SiteWriter);

  private status?: Observable<PublishStatusItem[] | undefined>;
  private readonly runs = new BehaviorSubject(0);
  readonly currentlyPublishing = this.runs.pipe(map((count) => count > 0));

  /** What waits to be published; undefined until it is known. */
  getPublishStatus(): Observable<PublishStatusItem[] | undefined> {
    this.status ??= combineLatest([
      this.pages.getViewAllPages(),
      this.labels.currentContactLabels,
      this.sponsors.getViewAllSponsors(),
      this.menu.getViewMenu(),
    ]).pipe(
      map(([pages, labels, sponsors, menu]) =>
        pages && labels && sponsors ? dueItems(pages, labels, sponsors, menu) : undefined,
      ),
      shareReplay({ bufferSize: 1, refCount: true }),
    );
    return this.status;
  }

  /** Offers the ways to publish below what was tapped, and does what is chosen. */
  async publishOptions(tap: Event): Promise<void> {
    const [due, menu] = await Promise.all([
      firstValueFrom(this.getPublishStatus()),
      firstValueFrom(this.menu.getViewMenu()),
    ]);
    const choice = await this.modals.open(
      publishOptions,
      {
        publishDueCount: due?.length ?? 0,
        publishedOnce: !!menu?.lastPublishedTimestamp,
        currentlyPublishing: this.runs.value > 0,
        ifDev: Environment.devApp && !this.platform.isNative,
      },
      { at: tap },
    );
    switch (choice) {
      case 'staging':
        return this.openWebsite();
      case 'routesConfig':
        await this.publishRoutesConfig();
        return;
      case 'publishAllFast':
        return this.publishAll(false, true);
      case 'publishEdited':
      case 'publishEditedBackground':
        return this.publishAll(true, false, undefined, choice.endsWith('Background'));
      case 'publishAll':
      case 'publishAllBackground':
        return this.publishAll(false, false, undefined, choice.endsWith('Background'));
    }
  }

  /** The club's own domain once it is live, until then the site at the sites server. */
  openWebsite(): void {
    const address = toExternalUrl(liveAddress(this.clubs.getCurrentClub(), '/'));
    if (address) {
      this.generalUtils.openTab(address);
    }
  }

  /** All of the site, or with `editedOnly` what was changed. `fast` leaves out what all pages share. */
  async publishAll(editedOnly = false, fast = false, page?: SitePage, isBackground = false): Promise<void> {
    if (page) return void (await this.publisher([pageTask(page)], isBackground));
    await this.orTold(() => this.publishMany(editedOnly, fast, isBackground));
  }

  /** What others have written or changed since the list was read is published, too. */
  private async refresh(): Promise<void> {
    const latest = [
      this.pages.loadPages(),
      this.menu.editedAt(),
      this.sponsors.editedAt(),
      this.labels.refresh(),
    ];
    // Without a connection the list of tasks says so.
    await withTimeout(Promise.all(latest), REFRESHES);
  }

  private async publishMany(editedOnly: boolean, fast: boolean, isBackground: boolean): Promise<void> {
    await this.refresh();
    const due = await this.known(this.getPublishStatus());
    const pages = await this.known(this.pages.getViewAllPages());
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const isChanged = (type: PublishStatusItem['type']) => due.some((item) => item.type === type);
    const { lookEditedTimestamp = 0, lastPublishedTimestamp = 0 } = (await this.wholeMenu()) ?? {};
    const isOtherLook = lookEditedTimestamp > lastPublishedTimestamp;
    const isWanted = (one: Stamped = {}) =>
      !editedOnly ||
      isDue(one) ||
      // It is online with the colours or the like that the site had before.
      (isOtherLook && (one.lastPublishedTimestamp ?? 0) < lookEditedTimestamp);
    const chosen = {
      pages: pages.filter(isWanted),
      teams: labels.filter(({ sitesData }) => sitesData?.public && isWanted(sitesData)),
    };
    const isShared = editedOnly ? isChanged('Sponsor') || isChanged('Menu') : !fast;
    const visible = chosen.pages.filter((page) => page.url.trim() && isPublicPage(page));
    const beingWritten = await this.writtenByOthers(visible);
    const wanted = visible.filter((page) => !beingWritten.includes(page));
    const stored = await this.allStored(wanted);
    const built = stored.filter((page) => !!page);
    const notStored = wanted.filter((_, place) => !stored[place]);
    // Else the site would go online without what stands in the webmaster's own list.
    const isKept = !this.menu.isUnsaved() || (await this.menu.save());
    const shared = { ...sharedParts(), ...(!isKept && { status: false, reason: 'website.notSaved' }) };
    const tasks = [
      ...(isShared || !isKept ? [shared] : []),
      ...built.map(pageTask),
      ...notStored.map((page) => ({ ...pageTask(page), status: false, reason: 'website.notSaved' })),
      ...beingWritten.map((page) => ({ ...pageTask(page), status: false, reason: 'website.beingWritten' })),
      ...chosen.teams.map(teamTask),
    ];
    const lists = editedOnly
      ? listingTasks(built, pages, await firstDefinedValue(this.labels.allContactLabels), tasks)
      : [];
    const menuBuilt = isOtherLook ? await this.menu.editedAt() : undefined;
    const isDone = await this.publisher([...tasks, ...lists, routesFile()], isBackground);
    // Only now: who closes the app before has the rest of the pages still to publish.
    if (isDone && isShared && isOtherLook) {
      await this.menu.setPublished(menuBuilt, true);
    }
  }

  async publishPage(_url: string, page: SitePage): Promise<void> {
    await this.publishAll(false, true, page);
  }

  /**
   * A page with everything that lists it, and the menu, when that was changed for it. Quietly the person only hears when
   * something failed. True when all went well.
   */
  async publishRelative(
    page: SitePage,
    withoutItself = false,
    isQuiet = false,
    withMenu = false,
  ): Promise<boolean> {
    let isDone = false;
    await this.orTold(async () => {
      const pages = await this.known(this.pages.getViewAllPages());
      const labels = await firstDefinedValue(this.labels.allContactLabels);
      // The list of the site's addresses is its webmasters': who only writes a report leaves it to them.
      const { canEditWebsite } = this.rights.rights();
      const tasks = relatedTasks(page, pages, labels, withoutItself).filter(
        ({ isRoutesFile }) => !isRoutesFile || canEditWebsite,
      );
      const before = withMenu ? [sharedParts()] : await this.beginning(pages);
      isDone = await this.publisher([...before, ...tasks], false, isQuiet);
    });
    return isDone;
  }

  /** Whether the club's website comes online with the next page that is published. */
  async beginsSite(): Promise<boolean> {
    if (!this.rights.rights().canEditWebsite) return false;
    return firstPages(await this.known(this.pages.getViewAllPages())).length > 0;
  }

  /** What goes online with the first article or team of a site. Who only writes a team's report leaves that to its webmasters. */
  private async beginning(pages: readonly SitePage[]): Promise<PublishTask[]> {
    if (!this.rights.rights().canEditWebsite || !firstPages(pages).length) return [];
    const first = firstPages(pages, await this.wholeMenu());
    const built = (await this.allStored(first)).filter((page) => !!page);
    return built.length ? [sharedParts(), ...built.map(pageTask)] : [];
  }

  /** Nothing when it can't be read, which the person sees in the list: no page can be drawn then. */
  private wholeMenu(): Promise<SiteMenu | undefined> {
    return this.known(this.menu.getViewMenu()).catch(() => undefined);
  }

  /** A page is saved by itself while somebody writes it, maybe in the middle of a sentence. */
  private async writtenByOthers(pages: readonly SitePage[]): Promise<SitePage[]> {
    const areWritten = await Promise.all(pages.map((page) => this.pages.isWrittenByOthers(page)));
    return pages.filter((_, place) => areWritten[place]);
  }

  /** The sites server builds what is stored: false stands for a page that couldn't be. */
  private async allStored(pages: readonly SitePage[]): Promise<(SitePage | false)[]> {
    const stored: (SitePage | false)[] = [];
    for (const page of pages) {
      stored.push(await this.pages.stored(page));
    }
    return stored;
  }

  /** All pages of a team. */
  async publishTeam(contactLabel: ContactLabel, taskTitle: string): Promise<void> {
    await this.orTold(async () => {
      const first = await this.beginning(await this.known(this.pages.getViewAllPages()));
      await this.publisher([...first, { ...teamTask(contactLabel), taskTitle }, routesFile()]);
    });
  }

  async publishUnqiuePage(url: string, page?: SitePage): Promise<void> {
    await this.publisher(singleTasks(url, page, await firstDefinedValue(this.labels.allContactLabels)));
  }

  /** One part that pages share, by its path: "partials%2FpromoFeed.ejs". True when it is online. */
  async publishUnqiuePartial(path: string): Promise<boolean> {
    const [, name = ''] = /\/(.*)\.ejs/.exec(decodeURIComponent(path)) ?? [];
    const taskTitle = name.charAt(0).toUpperCase() + name.slice(1);
    let isDone = false;
    await this.orTold(async () => {
      const first = await this.beginning(await this.known(this.pages.getViewAllPages()));
      const part = { taskTitle, pages: [`partial=${path}`], path };
      isDone = await this.publisher([...first, part, ...(first.length ? [routesFile()] : [])]);
    });
    return isDone;
  }

  /** One after the other, while the person sees how far it is. True when all went well. */
  async publisher(tasks: PublishTask[], isBackground = false, isQuiet = false): Promise<boolean> {
    const list = new BehaviorSubject(tasks);
    const close = new BehaviorSubject(false);
    const show = () =>
      this.modals.open(
        publishTasks,
        { taskBehaviourSubject: list, over: close },
        // In a corner: the app can be used meanwhile.
        { ...uploadPanelLook, cssClass: 'uploadModal1 taskModal' },
      );
    if (!isQuiet) {
      void show();
    }
    this.runs.next(this.runs.value + 1);
    const here = this.clubs.getCurrentClub();
    const { club } = here;
    let isSilent = false;
    try {
      if (tasks.some(({ contactLabel }) => contactLabel)) {
        await this.labels.refresh();
      }
      for (const [place, task] of tasks.entries()) {
        if (this.clubs.getCurrentClub().club !== club) break;
        // It isn't there to be built.
        if (task.status === false) continue;
        const reason: string = isSilent ? NO_ANSWER : await this.tryTask(task, isBackground);
        // It may only be slow with this page. Else each of the others would wait for minutes, too.
        isSilent ||= reason === NO_ANSWER && !(await this.sites.isAnswering(club));
        const status = !reason;
        const built = status ? await this.publishedPage(task).catch(() => []) : [];
        // At once: who edits it from now on has something to publish again.
        if (built.length) {
          await this.pages.setPagesPublished(built).catch(() => undefined);
        }
        list.next(list.value.map((other, at) => (at === place ? { ...other, status, reason } : other)));
      }
      if (isQuiet && list.value.some(({ status }) => status === false)) {
        void show();
      }
    } finally {
      this.runs.next(this.runs.value - 1);
      setTimeout(() => close.next(true), IN_SIGHT);
    }
    const isDone = list.value.every(({ status }) => status);
    if (isDone && !isQuiet) {
      setTimeout(() => void this.tellOnline(tasks, here), IN_SIGHT);
    }
    return isDone;
  }

  /** With the way there: to the page that was published, or of several to the first one of the site. */
  private async tellOnline(tasks: readonly PublishTask[], club: ClubRecord): Promise<void> {
    const pages = tasks.flatMap(({ page, contactLabel, path }) => ((page ?? contactLabel) && path) || []);
    const [only = '/', ...others] = pages;
    const address = toExternalUrl(liveAddress(club, others.length ? '/' : only));
    const go = () => address && this.generalUtils.openTab(address);
    await this.toasts.presentToast('website.publish.online', undefined, { text: 'website.publish.open', go });
  }

  publishRoutes(routes: string[], isBackground = false): Promise<boolean> {
    return this.readers.publishRoutes(routes, isBackground);
  }

  /**
   * Writes down where old addresses lead now, also those that others have led on since the lists were read; false when it
   * isn't known or wasn't written.
   */
  async publishRedirects(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    const isLatest = await Promise.all([this.pages.loadPages(), this.redirects.loadLinks()]);
    if (!isLatest.every(Boolean)) return false;
    const [pages, links] = await Promise.all([
      this.known(this.pages.getViewAllPages()),
      this.known(this.redirects.getViewRedirectLinks()),
    ]);
    return this.writer.write(club, 'redirects.json', { [club.club]: redirectRules(pages, links) });
  }

  async publishRedirectsNow(): Promise<boolean> {
    const written = await this.publishRedirects();
    if (written) {
      await this.sites.post(this.clubs.getCurrentClub().club, 'fetchRedirects', {});
    }
    return written;
  }

  /** Tells the sites server which addresses the site has. */
  async publishRoutesConfig(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    // Pages that others have made since the list was read are there, too.
    if (!(await this.pages.loadPages())) return false;

    const pages = await this.known(this.pages.getViewAllPages());
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const teams = labels
      .filter(({ sitesData }) => sitesData?.public)
      .flatMap((label) => teamTask(label).pages);
    const routes = [
      ...pages.filter((page) => page.url.trim() && isPublicPage(page)).map(({ url }) => url),
      ...teams.map((route) => route.slice('page='.length, -'&np=true'.length)),
    ];
    if (!(await this.writer.write(club, 'routes.json', { routes }))) return false;

    await this.sites.post(club.club, 'reFetchRoutes', {});
    return true;
  }

  /** Once more when the connection was lost on the way: nobody can tell then whether it was done. */
  private async tryTask(task: PublishTask, isBackground: boolean): Promise<string> {
    const run = () =>
      this.runTask(task, isBackground).catch((error: unknown) => {
        console.warn(`${task.taskTitle} was not published`, error);
        return NO_ANSWER;
      });
    const { club } = this.clubs.getCurrentClub();
    const reason = await run();
    if (!reason || this.network.isConnected) return reason;

    await firstValueFrom(this.network.connected.pipe(filter(Boolean)));
    // The other club has pages at the same addresses.
    return this.clubs.getCurrentClub().club === club ? run() : reason;
  }

  /** Answers why it wasn't done, or with no text. */
  private async runTask(task: PublishTask, isBackground: boolean): Promise<string> {
    const notWritten = 'website.publish.notWritten';
    // Old addresses belong to those of the site, and may be all that was changed.
    if (task.isRoutesFile) {
      const isDone = (await this.publishRoutesConfig()) && (await this.publishRedirectsNow());
      return isDone ? '' : notWritten;
    }

    const id = task.contactLabel?.contactLabelId;
    const team = async () => {
      const labels = await firstDefinedValue(this.labels.currentContactLabels);
      return labels.find((label) => label.contactLabelId === id);
    };
    const teamBuilt = (await team())?.sitesData?.editedTimestamp;
    // When what all pages share was last changed.
    const built = task.genericPartials && {
      menu: await this.menu.editedAt(),
      sponsors: await this.sponsors.editedAt(),
    };
    const reason = await this.readers.build(task.pages, isBackground, undefined, task.isList);
    const redirected = !task.genericPartials || (await this.publishRedirectsNow());
    if (reason) return reason;
    // It waits to be published again.
    if (!redirected) return notWritten;

    const isLatest = !!task.contactLabel && (await this.labels.refresh());
    const contactLabel = await team();
    if (isLatest && contactLabel?.sitesData) {
      const { contactLabelId, sitesData } = contactLabel;
      const now = Date.now();
      const editedTimestamp = sitesData.editedTimestamp || now - 1000;
      // Somebody may have changed the team's page while it was built: then it waits to be published again.
      const isLate = !!teamBuilt && editedTimestamp !== teamBuilt;
      const lastPublishedTimestamp = isLate ? editedTimestamp - 1 : Math.max(now, editedTimestamp);
      await this.labels.updateContactLabel(
        { contactLabelId, sitesData: { ...sitesData, editedTimestamp, lastPublishedTimestamp } },
        { sitesData },
      );
    }
    if (built) {
      await Promise.all([
        this.sponsors.setPublished(built.sponsors),
        this.menu.setPublished(built.menu, false),
      ]);
    }
    return '';
  }

  /** The id of the page that a finished task has built. */
  private async publishedPage({ page, contactLabel, path }: PublishTask): Promise<number[]> {
    if (contactLabel) return [];
    const isPart = !path || path.includes('partial');
    const index = page || isPart ? [] : await this.known(this.pages.getViewAllPages());
    const id = (page ?? index.find(({ url }) => url === path))?.sitesPageId ?? -1;
    return id > 0 ? [id] : [];
  }

  /** Says that nothing was published, as what it needs didn't come. */
  private async orTold(publish: () => Promise<void>): Promise<void> {
    try {
      await publish();
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      await this.toasts.presentToast('website.publish.notRead');
    }
  }

  /** Fails when it doesn't come: nothing is published from half of the data. */
  private known<T>(stream: Observable<T>): Promise<Exclude<T, undefined>> {
    const found = stream.pipe(filter((value): value is Exclude<T, undefined> => value !== undefined));
    return firstValueFrom(found.pipe(timeout(LOADS)));
  }
}
