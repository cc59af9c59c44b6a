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

/** How long the finished list of tasks stays visible, in milliseconds. */
const IN_SIGHT = 2000;
const LOADS = 20_000;
const REFRESHES = 5000;

/** Publishes the club's website by asking the sites server to build the changed pages. */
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

  /** Everything that can be published. Undefined until it is loaded. */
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

  /** Opens a menu with the options to publish, and runs the chosen one. */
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
      { openedBy: tap },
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

  /** Opens the published website. */
  openWebsite(): void {
    const address = toExternalUrl(liveAddress(this.clubs.getCurrentClub(), '/'));
    if (address) {
      this.generalUtils.openTab(address);
    }
  }

  /**
   * Publishes the whole website, or only what was changed if `editedOnly` is true. `fast` leaves out the parts that all
   * pages share.
   */
  async publishAll(editedOnly = false, fast = false, page?: SitePage, isBackground = false): Promise<void> {
    if (page) return void (await this.publisher([pageTask(page)], isBackground));
    await this.orTold(() => this.publishMany(editedOnly, fast, isBackground));
  }

  /** Loads the latest data, so that other people's changes are published, too. */
  private async refresh(): Promise<void> {
    const latest = [
      this.pages.loadPages(),
      this.menu.editedAt(),
      this.sponsors.editedAt(),
      this.labels.refreshLabels(),
    ];
    // Don't wait too long. Without a connection, the list of tasks shows the error.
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
      // The page was published with an earlier design, for example with other colours.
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
    // Save the menu first. Otherwise, the website would be published without the latest changes.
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
    // Mark the design as published only at the end. If the app is closed earlier, the remaining pages still have to be
    // published.
    if (isDone && isShared && isOtherLook) {
      await this.menu.setPublished(menuBuilt, true);
    }
  }

  async publishPage(_url: string, page: SitePage): Promise<void> {
    await this.publishAll(false, true, page);
  }

  /**
   * Publishes a page with everything that lists it, and the menu if `withMenu` is true. If `isQuiet` is true, the
   * person only sees errors. Returns true if everything was successful.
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
      // Only webmasters can publish the list of the website's addresses, so leave it out for the author of a report.
      const { canEditWebsite } = this.rights.rights();
      const tasks = relatedTasks(page, pages, labels, withoutItself).filter(
        ({ isRoutesFile }) => !isRoutesFile || canEditWebsite,
      );
      const before = withMenu ? [sharedParts()] : await this.beginning(pages);
      isDone = await this.publisher([...before, ...tasks], false, isQuiet);
    });
    return isDone;
  }

  /** Whether publishing another page will publish the website for the first time. */
  async beginsSite(): Promise<boolean> {
    if (!this.rights.rights().canEditWebsite) return false;
    return firstPages(await this.known(this.pages.getViewAllPages())).length > 0;
  }

  /**
   * The pages that have to be published together with the first article or team of a website. Only webmasters can do
   * this.
   */
  private async beginning(pages: readonly SitePage[]): Promise<PublishTask[]> {
    if (!this.rights.rights().canEditWebsite || !firstPages(pages).length) return [];
    const first = firstPages(pages, await this.wholeMenu());
    const built = (await this.allStored(first)).filter((page) => !!page);
    return built.length ? [sharedParts(), ...built.map(pageTask)] : [];
  }

  /** Undefined if the menu can't be loaded. The list of tasks shows the error then. */
  private wholeMenu(): Promise<SiteMenu | undefined> {
    return this.known(this.menu.getViewMenu()).catch(() => undefined);
  }

  /**
   * The pages that somebody else is editing. They are saved automatically, so they may contain unfinished sentences.
   */
  private async writtenByOthers(pages: readonly SitePage[]): Promise<SitePage[]> {
    const areWritten = await Promise.all(pages.map((page) => this.pages.isWrittenByOthers(page)));
    return pages.filter((_, place) => areWritten[place]);
  }

  /**
   * Saves the pages, because the sites server only builds what is stored. Contains false for each page that couldn't be
   * saved.
   */
  private async allStored(pages: readonly SitePage[]): Promise<(SitePage | false)[]> {
    const stored: (SitePage | false)[] = [];
    for (const page of pages) {
      stored.push(await this.pages.stored(page));
    }
    return stored;
  }

  /** Publishes all pages of a team. */
  async publishTeam(contactLabel: ContactLabel, taskTitle: string): Promise<void> {
    await this.orTold(async () => {
      const first = await this.beginning(await this.known(this.pages.getViewAllPages()));
      await this.publisher([...first, { ...teamTask(contactLabel), taskTitle }, routesFile()]);
    });
  }

  async publishUnqiuePage(url: string, page?: SitePage): Promise<void> {
    await this.publisher(singleTasks(url, page, await firstDefinedValue(this.labels.allContactLabels)));
  }

  /**
   * Publishes a part that several pages share, such as "partials%2FpromoFeed.ejs". Returns true if it was successful.
   */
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

  /** Runs the tasks one after another and shows the progress. Returns true if all were successful. */
  async publisher(tasks: PublishTask[], isBackground = false, isQuiet = false): Promise<boolean> {
    const list = new BehaviorSubject(tasks);
    const close = new BehaviorSubject(false);
    const show = () =>
      this.modals.open(
        publishTasks,
        { taskBehaviourSubject: list, over: close },
        // The list is shown in a corner, so that the person can continue to use the app.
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
        await this.labels.refreshLabels();
      }
      for (const [place, task] of tasks.entries()) {
        if (this.clubs.getCurrentClub().club !== club) break;
        // This page couldn't be saved, so it can't be built.
        if (task.status === false) continue;
        const reason: string = isSilent ? NO_ANSWER : await this.tryTask(task, isBackground);
        // If there was no reply, check whether the server is available at all. Otherwise, each remaining task would
        // wait for minutes.
        isSilent ||= reason === NO_ANSWER && !(await this.sites.isAnswering(club));
        const status = !reason;
        const built = status ? await this.publishedPage(task).catch(() => []) : [];
        // Mark the page as published immediately, so that later edits count as unpublished.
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

  /** Shows a message with a link to the published page. If there are several, it leads to the home page. */
  private async tellOnline(tasks: readonly PublishTask[], club: ClubRecord): Promise<void> {
    const pages = tasks.flatMap(({ page, contactLabel, path }) => ((page ?? contactLabel) && path) || []);
    const [only = '/', ...others] = pages;
    const address = toExternalUrl(liveAddress(club, others.length ? '/' : only));
    const go = () => address && this.generalUtils.openTab(address);
    await this.toasts.presentToast('website.publish.online', undefined, {
      text: 'website.publish.open',
      action: go,
    });
  }

  publishRoutes(routes: string[], isBackground = false): Promise<boolean> {
    return this.readers.publishRoutes(routes, isBackground);
  }

  /**
   * Publishes the redirects of old addresses, including those that others have just added. Returns false if this
   * failed.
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

  /** Sends the list of the website's addresses to the sites server. */
  async publishRoutesConfig(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    // Load the latest list, so that pages by other webmasters are included.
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

  /** Runs a task. It is repeated if the connection was lost, because nobody knows then whether it was successful. */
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
    // Don't repeat the task in another club, which may have a page with the same address.
    return this.clubs.getCurrentClub().club === club ? run() : reason;
  }

  /** Returns the reason for a failure, or an empty text. */
  private async runTask(task: PublishTask, isBackground: boolean): Promise<string> {
    const notWritten = 'website.publish.notWritten';
    // Redirects are published together with the addresses, and may be the only change.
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
    // The times of the last changes to the shared parts, before they are built.
    const built = task.genericPartials && {
      menu: await this.menu.editedAt(),
      sponsors: await this.sponsors.editedAt(),
    };
    const reason = await this.readers.build(task.pages, isBackground, undefined, task.isList);
    const redirected = !task.genericPartials || (await this.publishRedirectsNow());
    if (reason) return reason;
    // The menu and the sponsors stay marked as unpublished.
    if (!redirected) return notWritten;

    const isLatest = !!task.contactLabel && (await this.labels.refreshLabels());
    const contactLabel = await team();
    if (isLatest && contactLabel?.sitesData) {
      const { contactLabelId, sitesData } = contactLabel;
      const now = Date.now();
      const editedTimestamp = sitesData.editedTimestamp || now - 1000;
      // If somebody has changed the team during publishing, it stays marked as unpublished.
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

  /** The id of the page that a finished task has published, in a list. Empty if it was no page. */
  private async publishedPage({ page, contactLabel, path }: PublishTask): Promise<number[]> {
    if (contactLabel) return [];
    const isPart = !path || path.includes('partial');
    const index = page || isPart ? [] : await this.known(this.pages.getViewAllPages());
    const id = (page ?? index.find(({ url }) => url === path))?.sitesPageId ?? -1;
    return id > 0 ? [id] : [];
  }

  /** Shows an error if the necessary data can't be loaded. */
  private async orTold(publish: () => Promise<void>): Promise<void> {
    try {
      await publish();
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      await this.toasts.presentToast('website.publish.notRead');
    }
  }

  /** Waits for the data, and throws if it doesn't load in time. Nothing is published with incomplete data. */
  private known<T>(stream: Observable<T>): Promise<Exclude<T, undefined>> {
    const found = stream.pipe(filter((value): value is Exclude<T, undefined> => value !== undefined));
    return firstValueFrom(found.pipe(timeout(LOADS)));
  }
}
