import { Environment } from '@common/environment';
import { parseRenderTarget } from '@common/render-target';
import { MINUTE_MS } from '@common/time';
import type { PublishFile } from '@common/wire/website';
import type { BrowserContext, LaunchOptions, Page } from 'playwright-core';
import { runInBackground, runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { Refusal, refuseUnless } from '../handlers';
import { areaState, type DrawnPage, type Pass, type World } from '../world';
import { browserPath } from './browser';
import { siteFor } from './demo';
import { removeMenuEntries, removeUnavailableLinks } from './menu-text';
import { hasPublishedHomePage, isPageUnavailable } from './online';
import { publishedSite } from './published';

/** How many pages are drawn at the same time. */
const MAX_PAGES_AT_ONCE = 3;
const PREPARED_PAGE_COUNT = 2;
/** How long a page may take to be drawn, in milliseconds. */
const RENDER_TIMEOUT_MS = MINUTE_MS;
/** How long the browser stays open after the last page, because more pages often follow. */
const BROWSER_IDLE_MS = 10_000;

/** Logs a problem, unless it only happened because the server is ending. */
export function logProblem({ origin }: World, text: string): void {
  if (origin) {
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
  /** The pages that are being drawn. The app sends the pass of a page back with its files. */
  private readonly runsByPass = new Map<Pass, RenderRun>();
  /**
   * All pages are drawn in the same browser, so that it loads the app’s files only once. It doesn’t store who is signed
   * in.
   */
  private browser?: Promise<BrowserContext>;
  /** Browser pages in which the app has already started, so that the next pages of the website are drawn faster. */
  private preparedPages: { page: Promise<Page>; address: string }[] = [];
  private activeCount = 0;
  /** The number of finished pages that only need a preview picture. */
  private screenshotCount = 0;
  private readonly publishingQueue: QueuedRender[] = [];
  private readonly visitorQueue: QueuedRender[] = [];
  /** When each club last had its turn. The turns are numbered, and the club with the lowest number is next. */
  private readonly lastTurnByClub = new Map<string, number>();
  private turnCount = 0;
  private closeTimer?: NodeJS.Timeout;

  constructor(private readonly world: World) {
    world.shutdownListeners.push(() => runInBackground(() => this.closeBrowser()));
  }

  /** Receives files that the app has drawn. They are published when the whole page is finished. */
  receiveFiles(club: string, pass: Pass | undefined, files: PublishFile[]): string {
    const run = pass && this.runsByPass.get(pass);
    refuseUnless(run?.club === club, 'Nobody has asked for these files');
    const isName = ({ outputFilename }: PublishFile) => /^\/?[^/.][^\\]*\.(ejs|json)$/.test(outputFilename);
    refuseUnless(files.every(isName), 'These are no files of a website');
    run.files.push(...files);
    return 'taken';
  }

  /**
   * Draws a page, such as "page=about&np=true", or shared parts, such as "partial=…&partial=…", and publishes the
   * result. The app opens the page in the name of the webmaster `userAccountId`. If this fails, it throws the reason,
   * and the published version stays.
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
    let page: Page | undefined;
    try {
      const until = Date.now() + 2 * RENDER_TIMEOUT_MS;
      const drawn = this.collectPageData(club, route, changes);
      pass = { purpose: 'render', userAccountId, club, expiresAt: until, drawnPage: drawn };
      token = this.world.issuePass(pass);
      this.runsByPass.set(pass, run);
      const address = `${this.world.origin}/app/website/render?pr=true`;
      page = await this.takePreparedPage(address);
      const order = new URLSearchParams({ club, uaId: String(userAccountId), run: token });
      const done = waitForFailureReason(page);
      // The app is already open at this address, so only the part after "#" changes, which tells the app what to draw.
      // The route comes last, because the app uses the first value if a name appears twice.
      const [reason] = await Promise.all([done, page.goto(`${address}#${order}&${route}`)]);
      // The app only sends complete files. If one of several parts fails, the others are still published.
      publishedSite(this.world, club).storeFiles(run.files, drawn);
      if (reason || !run.files.length) throw new Refusal(reason || 'website.reason.empty');
    } catch (error) {
      if (error instanceof Refusal) throw error;
      const [first] = String(error).split('\n');
      logProblem(this.world, `${club} ${route}: ${first}`);
      throw new Refusal('website.reason.slow');
    } finally {
      if (pass) {
        this.runsByPass.delete(pass);
      }
      this.world.withdrawPass(token);
      runInBackground(() => this.finishRun(page, club, run.files));
    }
  }

  /**
   * Collects the data from which a page is drawn: the published data, and the unpublished changes that are included.
   */
  private collectPageData(club: string, route: string, changes: RenderOptions['changes']): DrawnPage {
    const { page: url, partials } = parseRenderTarget(new URLSearchParams(route));
    const published = publishedSite(this.world, club);
    const site = siteFor(this.world, club);
    const pages = [...(site?.pages.values() ?? [])];
    const current = pages.find((page) => page.url === url && (page.deleted ?? -1) < 1);
    const hasChanges = changes !== 'none';
    const before = published.publishedDrawingOf(url);
    // Another page may have moved to this address since it was published.
    const known = before?.record?.sitesPageId === current?.sitesPageId ? before : undefined;
    const last = hasChanges ? undefined : known;
    const record = last?.record ?? current;
    const text = last ? last.text : site?.files.get(`${record?.data.srcUrl}.json`);
    const isWhole = changes === 'site';
    const shown = isWhole ? undefined : (known ?? published.publishedDrawingOf('/'));
    const settings = shown?.settings ?? site?.files.get('site-settings.json');
    const menu = (isWhole ? undefined : published.menu) ?? site?.files.get('menu.json');
    const sponsors = (isWhole ? undefined : published.sponsors) ?? site?.files.get('sponsors.json');
    const named = [url, ...partials].flatMap((path) => /\bteam\/(?:fixtures\/)?(\d+)/.exec(path)?.[1] ?? []);
    const labels = labelsOf(this.world, club);
    const teams = new Map(
      named.map(Number).map((id) => {
        const origin =
          hasChanges || last?.teams?.has(id) ? last : published.publishedDrawingOf(`teams/team/${id}`);
        const known = origin?.teams;
        const now = labels.find(({ contactLabelId }) => contactLabelId === id)?.sitesData;
        return [id, known?.has(id) ? known.get(id) : now];
      }),
    );
    // Events can be shared before the club has a website. Then the menu has nowhere to lead.
    const hasNoSite = !isWhole && !!site && !hasPublishedHomePage(this.world, club, site);
    const drawnMenu =
      site && menu && hasNoSite
        ? removeMenuEntries(menu)
        : site &&
          menu &&
          removeUnavailableLinks(menu, (address) => isPageUnavailable(this.world, club, site, address));
    return {
      startedAt: Date.now(),
      namedUserIds: new Set(),
      record,
      text,
      settings,
      menu,
      sponsors,
      drawnMenu,
      hasNoSite,
      teams,
      hasLatestTitles: isWhole,
    };
  }

  /**
   * Takes the preview picture for links to the page. The next page can already be drawn, because this page may contain
   * a new part that has to be drawn first.
   */
  private async finishRun(page: Page | undefined, club: string, files: PublishFile[]) {
    this.activeCount--;
    this.screenshotCount++;
    (this.takeNextFromQueue(this.publishingQueue) ?? this.takeNextFromQueue(this.visitorQueue))?.start();
    try {
      for (const { outputFilename, shotPath } of page ? files : []) {
        const site = publishedSite(this.world, club);
        if (!shotPath || !site.hasFile(outputFilename)) continue;
        const url = outputFilename.replace(/^index\.ejs$|\.ejs$/, '');
        // For this picture, events show a special card. Other pages show their top.
        await page?.goto(`${this.world.origin}/sites/${club}/${encodeURI(url)}#card`);
        const picture = await page?.screenshot({ type: 'png' });
        if (picture) {
          site.addPicture(shotPath, outputFilename, picture);
        }
      }
    } catch (error) {
      logProblem(this.world, `A page has no picture: ${String(error).split('\n')[0]}`);
    } finally {
      await page?.close().catch(() => undefined);
      this.screenshotCount--;
      if (!this.activeCount && !this.screenshotCount) {
        this.closeTimer = runLater(BROWSER_IDLE_MS, () => this.closeBrowser());
      }
    }
  }

  /** Waits until a page can be drawn. Visitors’ pages leave one place free for people who are publishing. */
  private async waitForTurn(club: string, isPublishing: boolean): Promise<void> {
    const [queue, most] = isPublishing
      ? [this.publishingQueue, MAX_PAGES_AT_ONCE]
      : [this.visitorQueue, MAX_PAGES_AT_ONCE - 1];
    while (this.activeCount >= most) {
      await new Promise<void>((go) => queue.push({ club, start: go }));
    }
    this.activeCount++;
    this.lastTurnByClub.set(club, ++this.turnCount);
    clearTimeout(this.closeTimer);
  }

  /**
   * Chooses a page of the club whose last turn was the longest ago, so that a club with many pages doesn’t block the
   * other clubs.
   */
  private takeNextFromQueue(queue: QueuedRender[]): QueuedRender | undefined {
    const last = ({ club }: QueuedRender) => this.lastTurnByClub.get(club) ?? 0;
    const first = queue.reduce((one, other) => (last(other) < last(one) ? other : one), queue[0]!);
    return queue.splice(queue.indexOf(first), 1)[0];
  }

  /** Returns a browser page in which the app is ready to draw something. */
  private async takePreparedPage(address: string): Promise<Page> {
    const ready = this.preparedPages.findIndex((one) => one.address === address);
    const [first = { page: this.openAppPage(address) }] =
      ready < 0 ? [] : this.preparedPages.splice(ready, 1);
    const page = await first.page;
    while (this.preparedPages.length < PREPARED_PAGE_COUNT) {
      const next = { page: this.openAppPage(address), address };
      next.page.catch(() => (this.preparedPages = this.preparedPages.filter((one) => one !== next)));
      this.preparedPages.push(next);
    }
    return page;
  }

  private async openAppPage(address: string): Promise<Page> {
    this.browser ??= launchBrowser(this.world.origin);
    const launched = this.browser;
    let page: Page | undefined;
    try {
      page = await (await launched).newPage();
      await page.goto(address);
      await page.locator('[data-render=waiting]').waitFor({ state: 'attached' });
      return page;
    } catch (error) {
      await page?.close().catch(() => undefined);
      // If the browser is only slow, keep it. A second one would make both slower.
      const browser = (await launched.catch(() => undefined))?.browser();
      if (!browser?.isConnected() && this.browser === launched) {
        this.browser = undefined;
      }
      throw error;
    }
  }

  private async closeBrowser(): Promise<void> {
    clearTimeout(this.closeTimer);
    const { browser } = this;
    this.browser = undefined;
    this.preparedPages = [];
    await (await browser?.catch(() => undefined))?.browser()?.close();
  }
}

/**
 * Returns why a page couldn’t be drawn, or an empty text if it succeeded. It observes the page, which is faster than
 * asking repeatedly.
 */
async function waitForFailureReason(page: Page): Promise<string> {
  const told = page.evaluate(
    () =>
      new Promise<string>((tell) => {
        const state = document.querySelector<HTMLElement>('[data-render]');
        if (!state) return tell('');
        new MutationObserver(() =>
          tell(state.dataset['render'] === 'done' ? '' : (state.textContent?.trim() ?? '')),
        ).observe(state, { attributeFilter: ['data-render'] });
      }),
  );
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error('The page took too long')), RENDER_TIMEOUT_MS);
  });
  return Promise.race([told, late]).finally(() => clearTimeout(timer));
}

/**
 * Pages can contain pictures from any address. The browser only reaches the app, the websites and the media storage.
 * All other requests go to a proxy that doesn’t exist, so that nobody can reach the server’s own network.
 */
function allowedHostsProxy(origin: string): LaunchOptions['proxy'] {
  const { mediaHost, mediaStorage, clubSitesHost, webHost } = Environment;
  const others = [mediaHost, mediaStorage, clubSitesHost].filter((address) => !address.startsWith(webHost));
  const hosts = [origin, ...others].map((address) => {
    const { hostname, port, protocol } = new URL(address);
    return `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`;
  });
  return { server: 'http://127.0.0.1:9', bypass: ['<-loopback>', ...new Set(hosts)].join() };
}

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

export const rendererOf = areaState((world) => new SiteRenderer(world));
