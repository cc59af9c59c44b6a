// Measures how fast the built app is on a phone, in a club of 5,000 members: npm run bench
import { type BrowserContext, chromium, expect, type Page } from '@playwright/test';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { calendarOf } from '../apps/server/src/events/state';
import { serve } from '../apps/server/src/serve';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';
import { benchChats } from './bench/chats';
import { benchEvents } from './bench/events';
import { median } from './bench/median';
import { benchMembers } from './bench/members';
import { benchPosts } from './bench/posts';
import { benchSearch } from './bench/search';
import { benchPublishing, benchVisit } from './bench/site';
import { benchSlowPhone, waitUntilDataIsStored } from './bench/slow-phone';
import { benchStore } from './bench/store';
import { warmUp } from './bench/warm-up';

declare global {
  interface Window {
    /** The duration of the longest task so far, in milliseconds. */
    longestTask: number;
    /** The time at which people could use the page, in milliseconds after its start. */
    usable: number;
    /** Resolves as soon as the browser has drawn the page. */
    pageDrawn: () => Promise<void>;
  }
}

/** How long the server waits before it sends the members or events, so that the page is idle when they arrive. */
const REPLY_DELAY_MS = 6000;
const clubName = 'Saltmarsh Athletic';
const administrator = 'Gwenllian Prys-Abercrombie';
const server = await serve({ size: 'big', watch: process.env['WATCH'] === '1' });
const { args = [], ...launchOptions } = config.use?.launchOptions ?? {};
// Playwright listens for errors. Because of this, the browser would read the whole code of the app a second time as soon
// as Angular creates its first error object. People's browsers don't do that.
const readCodeOnce = '--js-flags=--no-enable-lazy-source-positions';
const browser = await chromium.launch({ ...launchOptions, args: [...args, readCodeOnce] });
const phone = { ...config.use?.contextOptions, ...config.projects?.[0]?.use, baseURL: server.url };

/** Runs only the named measurements: npm run bench -- media members */
const requestedNames = process.argv.slice(2);

/** What a measurement returns, and the value that it should stay below. */
type Aim = [description: string, unit: string, limit: number];

/**
 * Runs a measurement and prints its results in a row. If it fails, the row contains the error, and the next measurement
 * starts.
 */
async function measure(name: string, aims: Aim[], runMeasurement: () => Promise<number[]>): Promise<void> {
  const isRequested = !requestedNames.length || requestedNames.includes(name);
  if (!isRequested) return;
  try {
    const values = await runMeasurement();
    aims.forEach((aim, index) => printResult(aim, values[index] ?? NaN));
  } catch (error) {
    process.exitCode = 1;
    const [reason = ''] = String(error).split('\n');
    aims.forEach(([description]) => printRow(description, 'failed', reason));
  }
}

function printResult([description, unit, limit]: Aim, value: number): void {
  const roundedValue = value < 10 ? value.toFixed(1) : Math.round(value);
  const warning = value < limit ? '' : '   MISSED';
  printRow(description, `${roundedValue} ${unit}`, `under ${limit} ${unit}${warning}`);
}

function printRow(description: string, result: string, remark: string): void {
  console.log(`${description.padEnd(60)}${result.padStart(10)}   ${remark}`);
}

/** Runs a measurement on a new device. If a person is named, they are signed in. */
async function withDevice<T>(
  personName: string,
  runMeasurement: (context: BrowserContext) => Promise<T>,
  device = phone,
): Promise<T> {
  const context = await browser.newContext(device);
  try {
    if (personName) {
      await rememberLogin(context, server.world, personName, 'saltmarsh');
      await context.addInitScript(watchPage, clubName);
    }
    return await runMeasurement(context);
  } finally {
    await context.close();
  }
}

try {
  for (const name of [administrator, 'Noor Haddad']) {
    await warmUp(server, name);
  }

  await measure(
    'start',
    [
      ['slow phone: first visit until home is usable', 'ms', 4000],
      ['slow phone: scripts until then', 'files', 15],
      ['slow phone: their size, compressed', 'kB', 430],
      ['slow phone: reload until home is usable', 'ms', 1500],
      ['slow phone: the slowest tab, opened first', 'ms', 300],
    ],
    async () => {
      const visits: Awaited<ReturnType<typeof benchSlowPhone>>[] = [];
      while (visits.length < 3) {
        visits.push(await withDevice(administrator, (context) => benchSlowPhone(context, server.url)));
      }
      const names = ['first', 'files', 'size', 'reload', 'slowestTab'] as const;
      return names.map((name) => median(visits.map((visit) => visit[name])));
    },
  );
  await measure('download', [['first download, compressed', 'kB', 335]], async () => [
    await withDevice('', measureFirstDownload),
  ]);
  await measure('reload', [['reload until home is usable', 'ms', 1000]], async () => [
    await withDevice(administrator, measureReload),
  ]);
  await measure(
    'search',
    [
      ['a keystroke in the search', 'ms', 50],
      ['the longest of them', 'ms', 50],
    ],
    async () => {
      const keystroke = await withDevice(administrator, async (context) => {
        const page = await context.newPage();
        await page.goto('/app/dashboard');
        await page.waitForLoadState('networkidle');
        return benchSearch(page);
      });
      return [keystroke.usual, keystroke.longest];
    },
  );
  await measure(
    'members',
    [
      ['opening the list of 5,000 members', 'ms', 100],
      ['the longest keystroke in its search', 'ms', 50],
    ],
    async () => {
      const desk = { ...config.projects?.[1]?.use, baseURL: server.url };
      const members = await withDevice(administrator, benchMembers, desk);
      return [members.opening, members.typing];
    },
  );
  await measure(
    'events',
    [
      ['late frames while 3,000 events are scrolled', '%', 1],
      ['longest task while they are scrolled', 'ms', 50],
    ],
    async () => {
      const events = await withDevice(administrator, benchEvents);
      return [events.lateFramesPercent, events.longestTask];
    },
  );
  await measure(
    'chats',
    [
      ['a fresh device until its chats are listed', 'ms', 3000],
      ['opening a chat of 10,000 messages', 'ms', 200],
    ],
    async () => {
      const chats = await withDevice('Noor Haddad', (context) =>
        benchChats(context, 'Everybody’s touchline'),
      );
      return [chats.sync, chats.opening];
    },
  );
  await measure(
    'posts',
    [
      ['opening the builder of posts until its preview stands', 'ms', 1000],
      ['the longest keystroke until that preview shows it', 'ms', 100],
      ['a post as a picture', 'ms', 1000],
      ['a post as a video of five seconds', 's', 15],
    ],
    async () => {
      const posts = await withDevice(administrator, benchPosts);
      return [posts.opening, posts.keystroke, posts.picture, posts.video / 1000];
    },
  );
  await measure('site', [['publishing a page of the website', 's', 2]], async () => [
    await benchPublishing(server, administrator),
  ]);
  await measure(
    'site',
    [
      ['a published page without its pictures', 'kB', 100],
      ['until its text stands on a phone', 'ms', 300],
    ],
    async () => {
      const visit = await withDevice('', benchVisit);
      return [visit.size, visit.text];
    },
  );
  await measure(
    'store',
    [
      ['storing a changed row, to the browser alone', 'times', 3],
      ['storing 10,000 members, to the browser alone', 'times', 6],
      ['reading 10,000 members, to the browser alone', 'times', 4],
    ],
    async () => {
      const { browserOnly, ...store } = await benchStore(browser);
      const figures = ['oneRowChanged', 'writeAll', 'loadAll'] as const;
      const browserTimes = figures.map((name) => browserOnly[name].toFixed(1));
      console.log(`The browser alone: ${browserTimes.join(', ')} ms`);
      return figures.map((name) => store[name] / browserOnly[name]);
    },
  );
  await measure(
    'sync',
    [
      ['longest task while the address book syncs', 'ms', 50],
      ['longest task while 3,000 events sync', 'ms', 50],
      ['longest task while 50 changed events sync', 'ms', 50],
    ],
    async () => {
      const longest = await measureSync();
      return [longest.members, longest.events, longest.changes];
    },
  );
  await measure(
    'media',
    [
      ['longest task while 2,000 pictures are scrolled', 'ms', 50],
      ['longest task while 200 MB are uploaded', 'ms', 50],
    ],
    async () => {
      const media = await withDevice(administrator, measureMedia);
      return [media.scrolling, media.uploading];
    },
  );
} finally {
  await browser.close();
  server.close();
}

/** Returns the time in milliseconds until people can use the home page again after a reload. */
async function measureReload(context: BrowserContext): Promise<number> {
  const page = await context.newPage();
  await page.goto('/app/dashboard');
  await waitUntilDataIsStored(page);
  const times: number[] = [];
  for (let run = 0; run < 5; run++) {
    await page.reload();
    await page.waitForFunction(() => window.usable);
    times.push(await page.evaluate(() => window.usable));
    await waitUntilDataIsStored(page);
  }
  return median(times);
}

/**
 * This function runs in the page from its start. It records the longest task, and the time at which people can use the
 * home page.
 */
function watchPage(expectedText: string) {
  window.pageDrawn = async () => {
    await new Promise(requestAnimationFrame);
    // With this priority, the measurement doesn't include work that the app does after the page has been drawn.
    await scheduler.postTask(() => {}, { priority: 'user-blocking' });
  };
  window.longestTask = 0;
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) {
      window.longestTask = Math.max(window.longestTask, duration);
    }
  }).observe({ type: 'longtask' });
  const isHome = location.pathname === '/app/dashboard';
  if (!isHome) return;
  const timer = setInterval(() => {
    const hasTabs = !!document.querySelector('ion-tab-button');
    const isLoading = !!document.querySelector('ion-skeleton-text');
    if (!hasTabs || isLoading) return;
    // Check the text last, because reading `innerText` makes the browser lay out the whole page.
    if (!document.body.innerText.includes(expectedText)) return;
    clearInterval(timer);
    window.usable = performance.now();
    console.debug('usable');
  }, 10);
}

/**
 * Returns the size in kB of everything that a visitor has to download before they can use the first page. Pictures and
 * fonts aren't included.
 */
async function measureFirstDownload(context: BrowserContext): Promise<number> {
  const page = await context.newPage();
  await page.addInitScript(watchWelcomePage);
  await page.goto('/');
  await page.waitForFunction(() => window.usable);
  const bytes = await page.evaluate(downloadedBytesUntilUsable);
  return bytes / 1000;
}

/** Records the time at which visitors see the button "Log in". This function runs in the page from its start. */
function watchWelcomePage(): void {
  const timer = setInterval(() => {
    const buttons = [...document.querySelectorAll<HTMLElement>('ion-button')];
    const isReady = buttons.some((button) => button.offsetHeight && button.textContent?.includes('Log in'));
    if (isReady) {
      clearInterval(timer);
      window.usable = performance.now();
    }
  }, 4);
}

/** This function runs in the page. */
function downloadedBytesUntilUsable(): number {
  const downloads = [
    ...performance.getEntriesByType('navigation'),
    ...performance.getEntriesByType('resource'),
  ] as PerformanceResourceTiming[];
  const neededFiles = downloads.filter(
    ({ name, startTime }) => startTime < window.usable && !/\.(woff2|svg|webp|png|jpg)$/.test(name),
  );
  // A preloaded file is listed again when it is imported from the cache. Count each file once.
  const sizesByName = new Map(neededFiles.map(({ name, encodedBodySize }) => [name, encodedBodySize]));
  return [...sizesByName.values()].reduce((sum, bytes) => sum + bytes, 0);
}

/**
 * Measures the longest tasks while the app synchronises members and events. The data only arrives after the page has
 * finished loading, so that no other work is included.
 */
async function measureSync(): Promise<{ members: number; events: number; changes: number }> {
  const profileFolder = mkdtempSync(join(tmpdir(), 'bench-'));
  const browserProcess = startBrowser(profileFolder);
  try {
    const browserUrl = await readBrowserUrl(browserProcess.stderr);
    const members = await longestTaskWhileSyncing(browserUrl, 'syncAddressBook', signInAndOpenHome);
    const events = await longestTaskWhileSyncing(browserUrl, 'syncEvents', openHomeWithoutStoredData);
    const changes = await longestTaskWhileSyncing(browserUrl, 'syncEvents', changeEventsAndOpenTabs);
    return { members, events, changes };
  } finally {
    // Also end the browser's child processes. They would otherwise write new files into the folder while it is being
    // deleted.
    if (browserProcess.pid) {
      process.kill(-browserProcess.pid, 'SIGKILL');
    }
    await once(browserProcess, 'exit');
    rmSync(profileFolder, { recursive: true, force: true, maxRetries: 9, retryDelay: 300 });
  }
}

/** Starts a browser without Playwright, which can connect to it and disconnect again. */
function startBrowser(profileFolder: string) {
  const { executablePath = '', args = [] } = config.use?.launchOptions ?? {};
  const ownArgs = [
    '--headless=new',
    '--window-size=500,900',
    '--no-sandbox',
    '--remote-debugging-port=0',
    `--user-data-dir=${profileFolder}`,
  ];
  return spawn(executablePath, [...args, ...ownArgs], {
    stdio: ['ignore', 'ignore', 'pipe'],
    detached: true,
  });
}

/** Waits until the browser has printed the URL at which Playwright can connect to it, and returns this URL. */
async function readBrowserUrl(browserOutput: Readable): Promise<string> {
  let text = '';
  for await (const part of browserOutput) {
    text += part;
    const [, url] = /listening on (ws:\S+)/.exec(text) ?? [];
    if (url) return url;
  }
  throw new Error(text);
}

/**
 * Delays the server's reply until the page is idle, and returns the longest task after the reply has arrived. Playwright
 * disconnects from the browser during this time, because passing on such long messages would slow it down.
 */
async function longestTaskWhileSyncing(
  browserUrl: string,
  method: 'syncAddressBook' | 'syncEvents',
  startSync: (page: Page) => Promise<void>,
): Promise<number> {
  const previousRequests = server.received(method).length;
  server.trouble(method, { delay: REPLY_DELAY_MS });
  await withConnection(browserUrl, async (page) => {
    await startSync(page);
    await expect
      .poll(() => server.received(method).length, { timeout: 60_000 })
      .toBeGreaterThan(previousRequests);
    await page.waitForTimeout(REPLY_DELAY_MS / 2);
    await page.evaluate(() => (window.longestTask = 0));
  });
  const timeUntilSynced = REPLY_DELAY_MS + 3000;
  await new Promise((resolve) => setTimeout(resolve, timeUntilSynced));
  return withConnection(browserUrl, (page) => page.evaluate(() => window.longestTask));
}

/** Connects Playwright to a running browser only for a short time. */
async function withConnection<T>(browserUrl: string, work: (page: Page) => Promise<T>): Promise<T> {
  const connection = await chromium.connectOverCDP(browserUrl);
  const context = connection.contexts()[0] as BrowserContext;
  const result = await work(context.pages()[0] ?? (await context.newPage()));
  await connection.close();
  return result;
}

async function signInAndOpenHome(page: Page): Promise<void> {
  await rememberLogin(page.context(), server.world, administrator, 'saltmarsh');
  await page.context().addInitScript(watchPage, clubName);
  await page.goto(`${server.url}/app/dashboard`);
}

/** Deletes all stored data, as if the person had never opened the club. */
async function openHomeWithoutStoredData(page: Page): Promise<void> {
  await page.context().addInitScript(watchPage, clubName);
  await page.goto(`${server.url}/resume`);
  await page.evaluate(async () => {
    for (const { name = '' } of await indexedDB.databases()) {
      indexedDB.deleteDatabase(name);
    }
  });
  await page.goto(`${server.url}/app/dashboard`);
}

async function changeEventsAndOpenTabs(page: Page): Promise<void> {
  const { events } = calendarOf(server.world, 'saltmarsh');
  for (const event of [...events.values()].slice(-50)) {
    events.set(event.eventFixtureId, { ...event, kit: 'Bibs', editedDate: Date.now() });
  }
  for (const tab of ['club', 'dashboard']) {
    await page.locator(`#tab-button-${tab}`).click();
    await page.waitForTimeout(1000);
  }
}

/** Measures the longest tasks while scrolling through the club's pictures, and while uploading a long video. */
async function measureMedia(context: BrowserContext): Promise<{ scrolling: number; uploading: number }> {
  const page = await context.newPage();
  await page.goto('/app/media');
  const list = page.locator('app-media-library cdk-virtual-scroll-viewport');
  await list.locator('img').first().waitFor();
  await page.waitForLoadState('networkidle');
  const scrolling = await longestTaskDuring(page, () => list.evaluate(scrollDown));
  const uploading = await measureUpload(page);
  return { scrolling, uploading };
}

/** This function runs in the page. */
async function scrollDown(list: HTMLElement | SVGElement): Promise<void> {
  for (let step = 0; step < 300; step++) {
    list.scrollTop += 150;
    await new Promise(requestAnimationFrame);
  }
}

async function measureUpload(page: Page): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const demoVideo = readFileSync('apps/server/src/demo/films/match.mp4');
  const longVideo = join(folder, 'match.mp4');
  // Make the file as large as a long video. Players ignore the empty data at the end.
  writeFileSync(longVideo, demoVideo);
  truncateSync(longVideo, 200_000_000);
  // Upload two files. After the upload of a single file, the app would open a page for it.
  const secondVideo = join(folder, 'warm-up.mp4');
  writeFileSync(secondVideo, demoVideo);
  try {
    await page.locator('app-media-library input[type=file]').setInputFiles([longVideo, secondVideo]);
    const pendingUploads = page.locator('app-pending-uploads');
    await pendingUploads.getByRole('progressbar').first().waitFor();
    // Don't use `expect` here. It would describe the whole page again and again, which also takes long.
    const finished = pendingUploads.getByText('All files uploaded');
    return await longestTaskDuring(page, () => finished.waitFor({ timeout: 120_000 }));
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function longestTaskDuring(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => (window.longestTask = 0));
  await work();
  return page.evaluate(() => window.longestTask);
}
