import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { NetworkService } from '@app/platform/data/network.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardPageUnload } from '@app/platform/data/unsaved-changes';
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
  createListTasks,
  createPageAndListTasks,
  createPageTask,
  createRedirectRules,
  createRoutesFileTask,
  createSharedPartsTask,
  createSinglePageTasks,
  createTeamTask,
  findInitialPages,
  itemsToPublish,
  needsPublishing,
  publishItemTitle,
  type PublishStatusItem,
  type PublishTask,
  type PublishTimes,
  teamPageUrls,
} from './publish-routes';
import { RedirectsService } from './redirects.service';
import { NO_ANSWER, RoPublishService } from './ro-publish.service';
import { SiteFilesService } from './site-files.service';
import { publicPageUrl } from './site-links';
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

/** What to publish of the website. */
interface PublishMode {
  editedOnly?: boolean;
  fast?: boolean;
  isBackground?: boolean;
}

/** The settings of `publishAll` for each way to publish the website. */
const PUBLISH_MODES = {
  publishAllFast: { fast: true },
  publishEdited: { editedOnly: true },
  publishEditedBackground: { editedOnly: true, isBackground: true },
  publishAll: {},
  publishAllBackground: { isBackground: true },
};

/** How long the finished list of tasks stays visible, in milliseconds. */
const FINISHED_LIST_MS = 2000;
const LOAD_TIMEOUT_MS = 20_000;
const REFRESH_TIMEOUT_MS = 5000;
/** The error message if a file of the website couldn't be saved. */
const NOT_WRITTEN = 'website.publish.notWritten';

/** Marks a task as failed before it runs. The list of progress only shows the reason. */
const createFailedTask = (task: PublishTask, reason: string): PublishTask => ({
  ...task,
  status: false,
  reason,
});

/** Publishes the club's website by asking the sites server to build the changed pages. */
@Service()
export class PublishService {
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly network = inject(NetworkService);
  private readonly webPages = inject(WebPagesService);
  private readonly platform = inject(PlatformService);
  private readonly sitePages = inject(RoPublishService);
  private readonly redirects = inject(RedirectsService);
  private readonly rights = inject(RightsService);
  private readonly sitesServer = inject(SiteFilesService);
  private readonly sponsors = inject(SponsorsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly writer = inject(SiteWriter);

  private publishStatus?: Observable<PublishStatusItem[] | undefined>;
  private readonly runningCount = new BehaviorSubject(0);
  readonly currentlyPublishing = this.runningCount.pipe(map((count) => count > 0));

  /** Everything that was changed since it was last published. Undefined until the data is loaded. */
  getPublishStatus(): Observable<PublishStatusItem[] | undefined> {
    this.publishStatus ??= combineLatest([
      this.webPages.getViewAllPages(),
      this.labels.currentContactLabels,
      this.sponsors.getViewAllSponsors(),
      this.menu.getViewMenu(),
    ]).pipe(
      map(([pages, labels, sponsors, menu]) => {
        const isLoaded = pages && labels && sponsors;
        return isLoaded ? itemsToPublish(pages, labels, sponsors, menu) : undefined;
      }),
      shareReplay({ bufferSize: 1, refCount: true }),
    );
    return this.publishStatus;
  }

  /** Opens a menu with the options to publish, and runs the chosen one. */
  async publishOptions(tap: Event): Promise<void> {
    const [changedItems, menu] = await Promise.all([
      firstValueFrom(this.getPublishStatus()),
      firstValueFrom(this.menu.getViewMenu()),
    ]);
    const choice = await this.modals.open(
      publishOptions,
      {
        publishDueCount: changedItems?.length ?? 0,
        changedTitles: [...new Set((changedItems ?? []).map(publishItemTitle))],
        publishedOnce: !!menu?.lastPublishedTimestamp,
        currentlyPublishing: this.runningCount.value > 0,
        ifDev: Environment.devApp && !this.platform.isNative,
      },
      { openedBy: tap },
    );
    if (choice === 'staging') {
      this.openWebsite();
    } else if (choice === 'routesConfig') {
      await this.showErrorOnTimeout(() => this.publishRoutesConfigOnDemand());
    } else if (choice) {
      await this.publishAll(PUBLISH_MODES[choice]);
    }
  }

  private async publishRoutesConfigOnDemand(): Promise<void> {
    const isWritten = await this.publishRoutesConfig();
    if (!isWritten) {
      await this.toasts.presentToast(NOT_WRITTEN);
    }
  }

  openWebsite(): void {
    const homePageUrl = toExternalUrl(publicPageUrl(this.clubs.getCurrentClub(), '/'));
    if (homePageUrl) {
      this.generalUtils.openTab(homePageUrl);
    }
  }

  /**
   * Publishes the whole website, or only what was changed if `editedOnly` is true. `fast` leaves out the parts that all
   * pages share.
   */
  async publishAll(mode: PublishMode = {}): Promise<void> {
    await this.showErrorOnTimeout(() => this.publishPagesAndTeams(mode));
  }

  /** Loads the latest data, so that other people's changes are published, too. */
  private async loadLatestData(): Promise<void> {
    const loading = Promise.all([
      this.webPages.loadPages(),
      this.menu.loadEditTime(),
      this.sponsors.loadEditTime(),
      this.labels.refreshLabels(),
    ]);
    // Don't wait too long. Without a connection, the list of tasks shows the error.
    await withTimeout(loading, REFRESH_TIMEOUT_MS);
  }

  private async publishPagesAndTeams(mode: PublishMode): Promise<void> {
    const { editedOnly = false, fast = false, isBackground = false } = mode;
    await this.loadLatestData();
    const changedItems = await this.waitForData(this.getPublishStatus());
    const allPages = await this.waitForData(this.webPages.getViewAllPages());
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const menu = await this.loadMenu();
    const { lookEditedTimestamp = 0, lastPublishedTimestamp = 0 } = menu ?? {};
    const hasNewDesign = lookEditedTimestamp > lastPublishedTimestamp;
    const isIncluded = (item: PublishTimes) => {
      if (!editedOnly || needsPublishing(item)) return true;
      // Include pages that were published with an earlier design, for example with other colours.
      return hasNewDesign && (item.lastPublishedTimestamp ?? 0) < lookEditedTimestamp;
    };
    const pages = allPages.filter((page) => isIncluded(page) && page.url.trim() && isPublicPage(page));
    const teams = labels.filter(({ sitesData }) => sitesData?.public && isIncluded(sitesData));

    const { publishablePages, pageTasks } = await this.preparePages(pages);
    const tasks = [...pageTasks, ...teams.map((team) => createTeamTask(team))];
    const hasChangedParts = changedItems.some(({ type }) => type === 'Sponsor' || type === 'Menu');
    const includesSharedParts = editedOnly ? hasChangedParts : !fast;
    // Save the menu first. Otherwise, the website would be published without the latest changes.
    const isMenuSaved = !this.menu.hasUnsavedMenu() || (await this.menu.save());
    if (!isMenuSaved) {
      tasks.unshift(createFailedTask(createSharedPartsTask(), 'website.notSaved'));
    } else if (includesSharedParts) {
      tasks.unshift(createSharedPartsTask());
    }
    if (editedOnly) {
      const allLabels = await firstDefinedValue(this.labels.allContactLabels);
      tasks.push(...createListTasks(publishablePages, allPages, allLabels, tasks));
    }

    const menuEditTime = hasNewDesign ? await this.menu.loadEditTime() : undefined;
    const isDone = await this.publisher([...tasks, createRoutesFileTask()], isBackground);
    // Mark the design as published only at the end. If the app is closed earlier, the remaining pages still have to be
    // published.
    if (isDone && includesSharedParts && hasNewDesign) {
      await this.menu.setPublished(menuEditTime, { withPages: true });
    }
  }

  /**
   * Creates the tasks that publish these pages. The tasks of pages that somebody else is editing, or that can't be
   * saved, are already marked as failed.
   */
  private async preparePages(
    pages: readonly SitePage[],
  ): Promise<{ publishablePages: SitePage[]; pageTasks: PublishTask[] }> {
    const pagesBeingEdited = await this.findPagesEditedByOthers(pages);
    const otherPages = pages.filter((page) => !pagesBeingEdited.includes(page));
    const savedPages = await this.saveDefaultPages(otherPages);
    const publishablePages = savedPages.filter((page) => !!page);
    const unsavedPages = otherPages.filter((_, index) => !savedPages[index]);
    const pageTasks = [
      ...publishablePages.map((page) => createPageTask(page)),
      ...unsavedPages.map((page) => createFailedTask(createPageTask(page), 'website.notSaved')),
      ...pagesBeingEdited.map((page) => createFailedTask(createPageTask(page), 'website.beingWritten')),
    ];
    return { publishablePages, pageTasks };
  }

  async publishPage(_url: string, page: SitePage): Promise<void> {
    await this.publisher([createPageTask(page)]);
  }

  /**
   * Publishes a page and all lists in which it appears, and the menu if `withMenu` is true. `withoutItself` leaves out
   * the page, and `isQuiet` only shows errors. Returns true if everything was successful.
   */
  async publishRelative(
    page: SitePage,
    withoutItself = false,
    { isQuiet = false, withMenu = false } = {},
  ): Promise<boolean> {
    let isDone = false;
    await this.showErrorOnTimeout(async () => {
      const pages = await this.waitForData(this.webPages.getViewAllPages());
      const labels = await firstDefinedValue(this.labels.allContactLabels);
      const tasks = createPageAndListTasks(page, pages, labels, { withoutItself });
      // Only webmasters can publish the list of the website's addresses, so leave it out for the author of a report.
      const { canEditWebsite } = this.rights.rights();
      const allowedTasks = tasks.filter(({ isRoutesFile }) => !isRoutesFile || canEditWebsite);
      const firstTasks = withMenu ? [createSharedPartsTask()] : await this.createNewSiteTasks(pages);
      isDone = await this.publisher([...firstTasks, ...allowedTasks], false, { isQuiet });
    });
    return isDone;
  }

  /** Publishes the lists that contain a page, but not the page itself. Only shows errors. */
  publishListsOf(page: SitePage, { withMenu = false } = {}): Promise<boolean> {
    return this.publishRelative(page, true, { isQuiet: true, withMenu });
  }

  /** Whether the website was never published. Publishing any page will also publish the home page and the menu then. */
  async willPublishSiteFirstTime(): Promise<boolean> {
    if (!this.rights.rights().canEditWebsite) return false;

    const pages = await this.waitForData(this.webPages.getViewAllPages());
    return findInitialPages(pages).length > 0;
  }

  /**
   * The tasks that publish the home page, the menu and other basic pages. They are only needed when a webmaster
   * publishes the first article or team of a website.
   */
  private async createNewSiteTasks(pages: readonly SitePage[]): Promise<PublishTask[]> {
    const wasSitePublished = !findInitialPages(pages).length;
    if (wasSitePublished || !this.rights.rights().canEditWebsite) return [];

    const menu = await this.loadMenu();
    const savedPages = await this.saveDefaultPages(findInitialPages(pages, menu));
    const publishablePages = savedPages.filter((page) => !!page);
    if (!publishablePages.length) return [];
    return [createSharedPartsTask(), ...publishablePages.map((page) => createPageTask(page))];
  }

  /** Loads the menu. Returns undefined if this fails: the list of tasks shows the error then. */
  private loadMenu(): Promise<SiteMenu | undefined> {
    return this.waitForData(this.menu.getViewMenu()).catch(() => undefined);
  }

  /**
   * Finds the pages that somebody else is editing. They may contain unfinished sentences, as they are saved
   * automatically.
   */
  private async findPagesEditedByOthers(pages: readonly SitePage[]): Promise<SitePage[]> {
    const areBeingEdited = await Promise.all(pages.map((page) => this.webPages.isEditedByOthers(page)));
    return pages.filter((_, index) => areBeingEdited[index]);
  }

  /**
   * Saves default pages that were never saved, because the sites server can only build saved pages. The result contains
   * false for each page that couldn't be saved.
   */
  private async saveDefaultPages(pages: readonly SitePage[]): Promise<(SitePage | false)[]> {
    const savedPages: (SitePage | false)[] = [];
    for (const page of pages) {
      const savedPage = await this.webPages.ensureSaved(page);
      savedPages.push(savedPage);
    }
    return savedPages;
  }

  async publishTeam(contactLabel: ContactLabel, taskTitle: string): Promise<void> {
    await this.showErrorOnTimeout(async () => {
      const pages = await this.waitForData(this.webPages.getViewAllPages());
      const newSiteTasks = await this.createNewSiteTasks(pages);
      const teamTask = { ...createTeamTask(contactLabel), taskTitle };
      await this.publisher([...newSiteTasks, teamTask, createRoutesFileTask()]);
    });
  }

  async publishUnqiuePage(url: string, page?: SitePage): Promise<void> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    await this.publisher(createSinglePageTasks(url, page, labels));
  }

  /**
   * Publishes a part that several pages share, such as "partials%2FpromoFeed.ejs". Returns true if it was successful.
   */
  async publishUnqiuePartial(path: string): Promise<boolean> {
    const [, name = ''] = /\/(.*)\.ejs/.exec(decodeURIComponent(path)) ?? [];
    const taskTitle = name.charAt(0).toUpperCase() + name.slice(1);
    let isDone = false;
    await this.showErrorOnTimeout(async () => {
      const pages = await this.waitForData(this.webPages.getViewAllPages());
      const newSiteTasks = await this.createNewSiteTasks(pages);
      const tasks: PublishTask[] = [...newSiteTasks, { taskTitle, pages: [`partial=${path}`], path }];
      const isNewSite = newSiteTasks.length > 0;
      if (isNewSite) {
        tasks.push(createRoutesFileTask());
      }
      isDone = await this.publisher(tasks);
    });
    return isDone;
  }

  /**
   * Runs the tasks one after another and shows the progress. `isQuiet` only shows errors. Returns true if all were
   * successful.
   */
  async publisher(tasks: PublishTask[], isBackground = false, { isQuiet = false } = {}): Promise<boolean> {
    const taskList = new BehaviorSubject(tasks);
    const isListClosed = new BehaviorSubject(false);
    const showTaskList = () =>
      this.modals.open(
        publishTasks,
        { taskBehaviourSubject: taskList, over: isListClosed },
        // The list is shown in a corner, so that the person can continue to use the app.
        { ...uploadPanelLook, cssClass: 'uploadModal1 taskModal' },
      );
    if (!isQuiet) {
      void showTaskList();
    }
    this.runningCount.next(this.runningCount.value + 1);
    // The remaining pages aren't published if the person closes the app now.
    const endGuard = guardPageUnload(() => !isQuiet);
    const club = this.clubs.getCurrentClub();
    try {
      await this.runTasks(taskList, club.club, isBackground);
      const hasFailedTask = taskList.value.some(({ status }) => status === false);
      if (isQuiet && hasFailedTask) {
        void showTaskList();
      }
    } finally {
      endGuard();
      this.runningCount.next(this.runningCount.value - 1);
      setTimeout(() => isListClosed.next(true), FINISHED_LIST_MS);
    }
    const isDone = taskList.value.every(({ status }) => status);
    if (isDone && !isQuiet) {
      setTimeout(() => void this.showPublishedMessage(tasks, club), FINISHED_LIST_MS);
    }
    return isDone;
  }

  /** Runs the tasks one after another, and updates their status in the list. Stops if the person switches clubs. */
  private async runTasks(
    taskList: BehaviorSubject<PublishTask[]>,
    club: string,
    isBackground: boolean,
  ): Promise<void> {
    const tasks = taskList.value;
    if (tasks.some(({ contactLabel }) => contactLabel)) {
      await this.labels.refreshLabels();
    }
    let isServerDown = false;
    for (const [index, task] of tasks.entries()) {
      const hasSwitchedClubs = this.clubs.getCurrentClub().club !== club;
      if (hasSwitchedClubs) break;
      // The task has already failed, because its page couldn't be saved.
      if (task.status === false) continue;

      const reason: string = isServerDown ? NO_ANSWER : await this.runTaskWithRetry(task, isBackground);
      // If there was no reply, check whether the server is available at all. Otherwise, each remaining task would wait
      // for minutes.
      if (reason === NO_ANSWER && !isServerDown) {
        isServerDown = !(await this.sitesServer.isServerAvailable(club));
      }
      const status = !reason;
      // Mark the page as published immediately, so that later edits count as unpublished.
      if (status) {
        await this.markPageAsPublished(task);
      }
      const updatedTasks = taskList.value.map((other, otherIndex) =>
        otherIndex === index ? { ...other, status, reason } : other,
      );
      taskList.next(updatedTasks);
    }
  }

  /** Marks the page of a finished task as published, if the task has published a page. */
  private async markPageAsPublished(task: PublishTask): Promise<void> {
    try {
      const page = await this.findPublishedPage(task);
      if (page && page.sitesPageId > 0) {
        await this.webPages.setPagesPublished([page.sitesPageId]);
      }
    } catch {
      // The page is online, but stays marked as unpublished.
    }
  }

  private async findPublishedPage({ page, contactLabel, path }: PublishTask): Promise<SitePage | undefined> {
    if (contactLabel) return undefined;
    if (page) return page;
    const isPartial = !path || path.includes('partial');
    if (isPartial) return undefined;

    const pages = await this.waitForData(this.webPages.getViewAllPages());
    return pages.find(({ url }) => url === path);
  }

  /**
   * Shows a message with a link to the published page. If several pages were published, the link leads to the home
   * page.
   */
  private async showPublishedMessage(tasks: readonly PublishTask[], club: ClubRecord): Promise<void> {
    const publishedUrls = tasks.flatMap(({ page, contactLabel, path }) => {
      const isPageOrTeam = !!page || !!contactLabel;
      return isPageOrTeam && path ? [path] : [];
    });
    const [firstUrl = '/', ...otherUrls] = publishedUrls;
    const pageUrl = otherUrls.length ? '/' : firstUrl;
    const externalUrl = toExternalUrl(publicPageUrl(club, pageUrl));
    const openPage = () => externalUrl && this.generalUtils.openTab(externalUrl);
    await this.toasts.presentToast('website.publish.online', undefined, {
      text: 'website.publish.open',
      action: openPage,
    });
  }

  publishRoutes(routes: string[], isBackground = false): Promise<boolean> {
    return this.sitePages.publishRoutes(routes, isBackground);
  }

  /**
   * Publishes the redirects of old addresses, including those that others have just added. Returns false if this
   * failed.
   */
  async publishRedirects(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    const areLoaded = await Promise.all([this.webPages.loadPages(), this.redirects.loadLinks()]);
    if (!areLoaded.every(Boolean)) return false;

    const [pages, redirectLinks] = await Promise.all([
      this.waitForData(this.webPages.getViewAllPages()),
      this.waitForData(this.redirects.getViewRedirectLinks()),
    ]);
    const rules = createRedirectRules(pages, redirectLinks);
    return this.writer.writeFile(club, 'redirects.json', { [club.club]: rules });
  }

  /** Publishes the redirects, and asks the sites server to use them immediately. Returns false if this failed. */
  async publishRedirectsNow(): Promise<boolean> {
    const isWritten = await this.publishRedirects();
    if (isWritten) {
      await this.sitesServer.post(this.clubs.getCurrentClub().club, 'fetchRedirects', {});
    }
    return isWritten;
  }

  /** Sends the list of the website's addresses to the sites server. */
  async publishRoutesConfig(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    // Load the latest list, so that pages by other webmasters are included.
    const isLoaded = await this.webPages.loadPages();
    if (!isLoaded) return false;

    const pages = await this.waitForData(this.webPages.getViewAllPages());
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const publicPages = pages.filter((page) => page.url.trim() && isPublicPage(page));
    const publicTeams = labels.filter(({ sitesData }) => sitesData?.public);
    const routes = [
      ...publicPages.map(({ url }) => url),
      ...publicTeams.flatMap((team) => teamPageUrls(team)),
    ];
    const isWritten = await this.writer.writeFile(club, 'routes.json', { routes });
    if (!isWritten) return false;

    await this.sitesServer.post(club.club, 'reFetchRoutes', {});
    return true;
  }

  /**
   * Runs a task, and repeats it if the connection was lost, because it may not have been finished. Returns the reason
   * for a failure, or an empty text.
   */
  private async runTaskWithRetry(task: PublishTask, isBackground: boolean): Promise<string> {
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
    const isSameClub = this.clubs.getCurrentClub().club === club;
    return isSameClub ? run() : reason;
  }

  /** Runs a task. Returns the reason for a failure, or an empty text if it was successful. */
  private async runTask(task: PublishTask, isBackground: boolean): Promise<string> {
    if (task.isRoutesFile) {
      // The redirects are published together with the list of addresses.
      const isDone = (await this.publishRoutesConfig()) && (await this.publishRedirectsNow());
      return isDone ? '' : NOT_WRITTEN;
    }

    // Load the times of the last changes before the pages are built. If somebody makes more changes during publishing,
    // these times differ at the end.
    const team = await this.findTeam(task.contactLabel?.contactLabelId);
    const teamEditTime = team?.sitesData?.editedTimestamp;
    const sharedEditTimes = task.genericPartials && {
      menu: await this.menu.loadEditTime(),
      sponsors: await this.sponsors.loadEditTime(),
    };
    const { pages, updatesOnlyLists } = task;
    const reason = await this.sitePages.buildRoutes(pages, {
      isBackground,
      onlyLists: updatesOnlyLists,
    });
    const areRedirectsWritten = !task.genericPartials || (await this.publishRedirectsNow());
    if (reason) return reason;
    // The redirects couldn't be saved, so don't mark the menu and the sponsors as published.
    if (!areRedirectsWritten) return NOT_WRITTEN;

    if (task.contactLabel) {
      await this.markTeamAsPublished(task.contactLabel, teamEditTime);
    }
    if (sharedEditTimes) {
      await Promise.all([
        this.sponsors.setPublished(sharedEditTimes.sponsors),
        this.menu.setPublished(sharedEditTimes.menu),
      ]);
    }
    return '';
  }

  private async findTeam(id: number | undefined): Promise<ContactLabel | undefined> {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    return labels.find(({ contactLabelId }) => contactLabelId === id);
  }

  /** Marks a team as published. `publishedEditTime` is the time of the last change that was published. */
  private async markTeamAsPublished(
    { contactLabelId }: ContactLabel,
    publishedEditTime: number | undefined,
  ): Promise<void> {
    const isRefreshed = await this.labels.refreshLabels();
    const team = await this.findTeam(contactLabelId);
    if (!isRefreshed || !team?.sitesData) return;

    const { sitesData } = team;
    const now = Date.now();
    const editedTimestamp = sitesData.editedTimestamp || now - 1000;
    // If somebody has changed the team during publishing, it stays marked as unpublished.
    const hasNewChanges = !!publishedEditTime && editedTimestamp !== publishedEditTime;
    const lastPublishedTimestamp = hasNewChanges ? editedTimestamp - 1 : Math.max(now, editedTimestamp);
    const publishedData = { ...sitesData, editedTimestamp, lastPublishedTimestamp };
    await this.labels.updateContactLabel({ contactLabelId, sitesData: publishedData }, { sitesData });
  }

  /** Runs `publish`, and shows an error if the necessary data doesn't load in time. */
  private async showErrorOnTimeout(publish: () => Promise<void>): Promise<void> {
    try {
      await publish();
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      await this.toasts.presentToast('website.publish.notRead');
    }
  }

  /** Waits for the data, and throws if it doesn't load in time. Nothing is published with incomplete data. */
  private waitForData<T>(stream: Observable<T>): Promise<Exclude<T, undefined>> {
    const definedValues = stream.pipe(
      filter((value): value is Exclude<T, undefined> => value !== undefined),
      timeout(LOAD_TIMEOUT_MS),
    );
    return firstValueFrom(definedValues);
  }
}
