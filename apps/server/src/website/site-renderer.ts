import { Environment } from '@common/environment';
import { parseRenderTarget } from '@common/render-target';
import { MINUTE_MS } from '@common/time';
import type { TeamSiteData } from '@common/wire/contacts';
import type { PublishFile } from '@common/wire/website';
import type { BrowserContext, LaunchOptions, Page } from 'playwright-core';
import { areaState } from '../area-state';
import { runInBackground, runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { Refusal, refuseUnless } from '../handlers';
import type { DrawnPage, Pass, World } from '../world';
import { browserPath } from './browser';
import { deleteUnusedPictures } from './deleted-pictures';
import { type Site, siteFor } from './demo';
import { removeMenuEntries, removeUnavailableLinks } from './menu-text';
import { hasPublishedHomePage, isPageUnavailable } from './online';
import { publishedSite } from './published';

/** How many pages are drawn at the same time. */
const MAX_PAGES_AT_ONCE = 3;

/** The number of browser pages in which the app is started in advance. */
const PREPARED_PAGE_COUNT = 2;

/** How long a page may take to be drawn, in milliseconds. */
const RENDER_TIMEOUT_MS = MINUTE_MS;

/** How long the browser stays open after the last page, because more pages often follow. */
const BROWSER_IDLE_MS = 10_000;

/** Logs a problem, unless it only happened because the server is ending. */
export function logProblem(world: World, text: string): void {
  const isServerRunning = !!world.origin;
  if (isServerRunning) {
    console.warn(text);
  }
}

/** Why a page is drawn, and with which changes. */
export interface RenderOptions {
  /** Whether somebody is publishing the page. Otherwise, it is drawn for a visitor. */
  isPublishing: boolean;
  /**
   * Which unpublished changes are included: none, only those of this page, or also those of the menu, sponsors and
   * settings.
   */
  changes: 'none' | 'page' | 'site';
}

/** A page of a website that is being drawn. */
interface RenderRun {
  club: string;
  files: PublishFile[];
}

/** A page that waits to be drawn, because too many others are being drawn. */
interface QueuedRender {
  club: string;
  start: () => void;
}

/** Draws the pages of the clubs’ websites by opening the app in an invisible browser, and stores the result. */
export class SiteRenderer {
  /**
   * The pages that are being drawn. For each of them, the app gets a pass, and sends it back with the finished files.
   * So the server knows to which page the files belong.
   */
  private readonly runsByPass = new Map<Pass, RenderRun>();
  /**
   * The browser that draws all pages. There is only one, so that it loads the app’s files only once. It doesn’t store
   * who is signed in.
   */
  private browser?: Promise<BrowserContext>;
  /** Browser pages in which the app has already started, so that the next pages of the website are drawn faster. */
  private preparedPages: { page: Promise<Page>; address: string }[] = [];
  private activeCount = 0;
  /** The number of pages that are finished, except for their preview picture. */
  private screenshotCount = 0;
  private readonly publishingQueue: QueuedRender[] = [];
  private readonly visitorQueue: QueuedRender[] = [];
  /**
   * When each club last had a page drawn. It is a number that grows with each page, so the club with the lowest number
   * has waited the longest.
   */
  private readonly lastTurnByClub = new Map<string, number>();
  private turnCount = 0;
  private closeTimer?: NodeJS.Timeout;

  constructor(private readonly world: World) {
    world.shutdownListeners.push(() => runInBackground(() => this.closeBrowser()));
  }

  /** Receives files that the app has drawn. They are published when the whole page is finished. */
  receiveFiles(club: string, pass: Pass | undefined, files: PublishFile[]): string {
    const run = pass && this.runsByPass.get(pass);
    refuseUnless(run?.club === club, 'We didn’t ask for these files');
    const hasValidName = ({ outputFilename }: PublishFile) =>
      /^\/?[^/.][^\\]*\.(ejs|json)$/.test(outputFilename);
    refuseUnless(files.every(hasValidName), 'These files don’t belong to a website');
    run.files.push(...files);
    return 'taken';
  }

  /**
   * Draws a page, such as "page=about&np=true", or shared parts of all pages, such as "partial=…&partial=…", and
   * publishes the result. The app opens the page in the name of the webmaster `userAccountId`. If the page can’t be
   * drawn, an error says why, and the published version stays.
   */
  async render(
    club: string,
    route: string,
    userAccountId: number,
    { isPublishing, changes }: RenderOptions,
  ): Promise<void> {
    await this.waitForTurn(club, isPublishing);
    const run: RenderRun = { club, files: [] };
    let pass: Pass | undefined;
    let token = '';
    let browserPage: Page | undefined;
    try {
      const drawnPage = this.collectPageData(club, route, changes);
      const expiresAt = Date.now() + 2 * RENDER_TIMEOUT_MS;
      pass = { purpose: 'render', userAccountId, club, expiresAt, drawnPage };
      token = this.world.issuePass(pass);
      this.runsByPass.set(pass, run);
      const appUrl = `${this.world.origin}/app/website/render?pr=true`;
      browserPage = await this.takePreparedPage(appUrl);
      const parameters = new URLSearchParams({ club, uaId: String(userAccountId), run: token });
      // This address differs from the open one only after the "#", so the app doesn’t start again. Put the parameters
      // before the route: if the route contains the same names, the app uses the first value.
      const [failureReason] = await Promise.all([
        waitForFailureReason(browserPage),
        browserPage.goto(`${appUrl}#${parameters}&${route}`),
      ]);
      // The app only sends complete files. If one part of the website can’t be drawn, the other parts are still
      // published.
      publishedSite(this.world, club).storeFiles(run.files, drawnPage);
      deleteUnusedPictures(this.world, club);
      if (failureReason) throw new Refusal(failureReason);
      if (!run.files.length) throw new Refusal('website.reason.empty');
    } catch (error) {
      if (error instanceof Refusal) throw error;
      const [firstLine] = String(error).split('\n');
      logProblem(this.world, `${club} ${route}: ${firstLine}`);
      throw new Refusal('website.reason.slow');
    } finally {
      if (pass) {
        this.runsByPass.delete(pass);
      }
      this.world.withdrawPass(token);
      runInBackground(() => this.finishRun(browserPage, club, run.files));
    }
  }

  /**
   * Waits until a page can be drawn. One place is always kept free for webmasters who are publishing, so visitors’
   * pages can’t use it.
   */
  private async waitForTurn(club: string, isPublishing: boolean): Promise<void> {
    const queue = isPublishing ? this.publishingQueue : this.visitorQueue;
    const maxActiveCount = isPublishing ? MAX_PAGES_AT_ONCE : MAX_PAGES_AT_ONCE - 1;
    while (this.activeCount >= maxActiveCount) {
      await new Promise<void>((start) => queue.push({ club, start }));
    }
    this.activeCount++;
    this.turnCount++;
    this.lastTurnByClub.set(club, this.turnCount);
    clearTimeout(this.closeTimer);
  }

  /**
   * Collects the data from which a page is drawn: the published data, and the unpublished changes that are included.
   */
  private collectPageData(club: string, route: string, changes: RenderOptions['changes']): DrawnPage {
    const { page: url, partials } = parseRenderTarget(new URLSearchParams(route));
    const published = publishedSite(this.world, club);
    const site = siteFor(this.world, club);
    const pages = [...(site?.pages.values() ?? [])];
    const latestRecord = pages.find((page) => page.url === url && (page.deleted ?? -1) < 1);
    const drawingAtUrl = published.publishedDrawingOf(url);
    // Another page may have moved to this address since it was last drawn. Then don’t use the data of the earlier page.
    const isSamePage = drawingAtUrl?.record?.sitesPageId === latestRecord?.sitesPageId;
    const previousDrawing = isSamePage ? drawingAtUrl : undefined;
    const repeatedDrawing = changes === 'none' ? previousDrawing : undefined;
    const record = repeatedDrawing?.record ?? latestRecord;
    const latestText = site?.files.get(`${record?.data.srcUrl}.json`);

    const includesSiteChanges = changes === 'site';
    const publishedParts: Pick<DrawnPage, 'settings' | 'menu' | 'sponsors'> = includesSiteChanges
      ? {}
      : {
          settings: (previousDrawing ?? published.publishedDrawingOf('/'))?.settings,
          menu: published.menu,
          sponsors: published.sponsors,
        };
    const menu = publishedParts.menu ?? site?.files.get('menu.json');
    // A club can share the page of an event before it has a website. This page has no menu, because the links would
    // lead nowhere.
    const hasNoSite = !includesSiteChanges && !!site && !hasPublishedHomePage(this.world, club, site);
    return {
      startedAt: Date.now(),
      namedUserIds: new Set(),
      record,
      text: repeatedDrawing ? repeatedDrawing.text : latestText,
      settings: publishedParts.settings ?? site?.files.get('site-settings.json'),
      menu,
      sponsors: publishedParts.sponsors ?? site?.files.get('sponsors.json'),
      drawnMenu: site && menu ? this.createVisibleMenu(club, site, menu, hasNoSite) : undefined,
      hasNoSite,
      teams: this.collectTeamData(club, [url, ...partials], changes, repeatedDrawing),
      hasLatestTitles: includesSiteChanges,
    };
  }

  /** Returns a browser page in which the app is ready to draw something. */
  private async takePreparedPage(appUrl: string): Promise<Page> {
    const preparedPage = this.preparedPages.find(({ address }) => address === appUrl);
    this.preparedPages = this.preparedPages.filter((page) => page !== preparedPage);
    const page = await (preparedPage?.page ?? this.openAppPage(appUrl));
    while (this.preparedPages.length < PREPARED_PAGE_COUNT) {
      this.preparePage(appUrl);
    }
    return page;
  }

  /**
   * Takes the preview picture, which messengers show beside a link to the page. It first starts the next drawing in the
   * queue. The picture may have to wait for that drawing, for example if it is the menu.
   */
  private async finishRun(browserPage: Page | undefined, club: string, files: PublishFile[]): Promise<void> {
    this.activeCount--;
    this.screenshotCount++;
    const nextRender =
      this.takeNextFromQueue(this.publishingQueue) ?? this.takeNextFromQueue(this.visitorQueue);
    nextRender?.start();
    try {
      if (browserPage) {
        await this.takePreviewPictures(browserPage, club, files);
      }
    } catch (error) {
      const [firstLine] = String(error).split('\n');
      logProblem(this.world, `A page has no picture: ${firstLine}`);
    } finally {
      await browserPage?.close().catch(() => undefined);
      this.screenshotCount--;
      const isIdle = !this.activeCount && !this.screenshotCount;
      if (isIdle) {
        this.closeTimer = runLater(BROWSER_IDLE_MS, () => this.closeBrowser());
      }
    }
  }

  private createVisibleMenu(club: string, site: Site, menu: string, isEmpty: boolean): string {
    if (isEmpty) return removeMenuEntries(menu);
    return removeUnavailableLinks(menu, (url) => isPageUnavailable(this.world, club, site, url));
  }

  /**
   * The website data of all teams in these paths. If no unpublished changes are included, it is the data that was
   * published.
   */
  private collectTeamData(
    club: string,
    paths: string[],
    changes: RenderOptions['changes'],
    repeatedDrawing: DrawnPage | undefined,
  ): DrawnPage['teams'] {
    const labels = labelsOf(this.world, club);
    const published = publishedSite(this.world, club);
    const teams = new Map<number, TeamSiteData | undefined>();
    for (const teamId of findTeamIds(paths)) {
      const latestData = labels.find(({ contactLabelId }) => contactLabelId === teamId)?.sitesData;
      const previousDrawings = [repeatedDrawing, published.publishedDrawingOf(`teams/team/${teamId}`)];
      const publishedTeams = previousDrawings
        .map((drawing) => drawing?.teams)
        .find((publishedData) => publishedData?.has(teamId));
      const usesPublishedData = changes === 'none' && !!publishedTeams;
      teams.set(teamId, usesPublishedData ? publishedTeams.get(teamId) : latestData);
    }
    return teams;
  }

  private async takePreviewPictures(browserPage: Page, club: string, files: PublishFile[]): Promise<void> {
    const site = publishedSite(this.world, club);
    for (const { outputFilename, shotPath } of files) {
      if (!shotPath || !site.hasFile(outputFilename)) continue;

      const path = outputFilename.replace(/^index\.ejs$|\.ejs$/, '');
      // With "#card", the page of an event shows a card that is made for this picture. Of all other pages, the picture
      // shows the top.
      await browserPage.goto(`${this.world.origin}/sites/${club}/${encodeURI(path)}#card`);
      const picture = await browserPage.screenshot({ type: 'png' });
      site.addPicture(shotPath, outputFilename, picture);
    }
  }

  /**
   * Takes the next page from a queue. It belongs to the club that has waited the longest, so that a club with many
   * pages doesn’t block the others.
   */
  private takeNextFromQueue(queue: QueuedRender[]): QueuedRender | undefined {
    if (!queue.length) return undefined;

    const lastTurns = queue.map(({ club }) => this.lastTurnByClub.get(club) ?? 0);
    const nextIndex = lastTurns.indexOf(Math.min(...lastTurns));
    const [next] = queue.splice(nextIndex, 1);
    return next;
  }

  private preparePage(appUrl: string): void {
    const preparedPage = { page: this.openAppPage(appUrl), address: appUrl };
    this.preparedPages.push(preparedPage);
    preparedPage.page.catch(() => {
      this.preparedPages = this.preparedPages.filter((page) => page !== preparedPage);
    });
  }

  private async openAppPage(appUrl: string): Promise<Page> {
    this.browser ??= launchBrowser(this.world.origin);
    const launchedBrowser = this.browser;
    let page: Page | undefined;
    try {
      const context = await launchedBrowser;
      page = await context.newPage();
      await page.goto(appUrl);
      await page.locator('[data-render=waiting]').waitFor({ state: 'attached' });
      return page;
    } catch (error) {
      await page?.close().catch(() => undefined);
      const context = await launchedBrowser.catch(() => undefined);
      // If the browser is only slow, keep it. To start a second one would make both slower.
      const isRunning = !!context?.browser()?.isConnected();
      if (!isRunning && this.browser === launchedBrowser) {
        this.browser = undefined;
      }
      throw error;
    }
  }

  private async closeBrowser(): Promise<void> {
    clearTimeout(this.closeTimer);
    const launchedBrowser = this.browser;
    this.browser = undefined;
    this.preparedPages = [];
    const context = await launchedBrowser?.catch(() => undefined);
    await context?.browser()?.close();
  }
}

/**
 * Returns why a page couldn’t be drawn, or an empty text if it succeeded. It observes the page, which is faster than
 * asking repeatedly.
 */
async function waitForFailureReason(page: Page): Promise<string> {
  const failureReason = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const state = document.querySelector<HTMLElement>('[data-render]');
        if (!state) {
          resolve('');
          return;
        }

        const observer = new MutationObserver(() => {
          const isDrawn = state.dataset['render'] === 'done';
          resolve(isDrawn ? '' : (state.textContent?.trim() ?? ''));
        });
        observer.observe(state, { attributeFilter: ['data-render'] });
      }),
  );
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The page took too long')), RENDER_TIMEOUT_MS);
  });
  return Promise.race([failureReason, timeout]).finally(() => clearTimeout(timer));
}

/**
 * Pages can contain pictures from any address, and so could reach computers in the server’s own network. So the browser
 * can only load from the app, the websites and the media storage. All other requests go to a proxy that doesn’t exist.
 */
function allowedHostsProxy(serverUrl: string): LaunchOptions['proxy'] {
  const { mediaHost, mediaStorage, clubSitesHost, webHost } = Environment;
  const externalUrls = [mediaHost, mediaStorage, clubSitesHost].filter((url) => !url.startsWith(webHost));
  const allowedHosts = [serverUrl, ...externalUrls].map((url) => {
    const { hostname, port, protocol } = new URL(url);
    const defaultPort = protocol === 'https:' ? 443 : 80;
    return `${hostname}:${port || defaultPort}`;
  });
  // Normally, browsers don’t use a proxy for addresses on their own computer. With "<-loopback>", they do.
  const bypass = ['<-loopback>', ...new Set(allowedHosts)].join();
  return { server: MISSING_PROXY, bypass };
}

/** Nothing answers at this address. */
const MISSING_PROXY = 'http://127.0.0.1:9';

async function launchBrowser(origin: string): Promise<BrowserContext> {
  const executablePath = browserPath();
  if (!executablePath) throw new Refusal('website.reason.noBrowser');

  const { chromium } = await import('playwright-core');
  const browser = await chromium.launch({ executablePath, proxy: allowedHostsProxy(origin) });
  // The size of a preview picture, which is also as wide as a computer’s screen.
  const context = await browser.newContext({ viewport: { width: 1200, height: 630 }, locale: 'en-GB' });
  context.setDefaultTimeout(RENDER_TIMEOUT_MS);
  return context;
}

/** Finds the ids of the teams to which these paths belong, such as 7 in "teams/team/7/calendar". */
function findTeamIds(paths: string[]): number[] {
  return paths.flatMap((path) => {
    const [, teamId] = /\bteam\/(?:fixtures\/)?(\d+)/.exec(path) ?? [];
    return teamId ? Number(teamId) : [];
  });
}

export const rendererOf = areaState((world) => new SiteRenderer(world));
