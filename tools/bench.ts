// How quick the built app is in a club of 5,000 members, on a phone's screen: npm run bench
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { type BrowserContext, chromium, expect, type Page } from '@playwright/test';
import { calendarOf } from '../apps/server/src/events/state';
import { serve } from '../apps/server/src/serve';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';
import { benchChats } from './bench/chats';
import { benchEvents } from './bench/events';
import { benchMembers } from './bench/members';
import { benchPosts } from './bench/posts';
import { benchSearch } from './bench/search';
import { benchPublishing, benchVisit } from './bench/site';
import { benchSlowPhone } from './bench/slow-phone';
import { benchStore } from './bench/store';
import { warmUp } from './bench/warm-up';

declare global {
  interface Window {
    longest: number;
    usable: number;
  }
}

const clubName = 'Saltmarsh Athletic';
const administrator = 'Gwenllian Prys-Abercrombie';
const server = await serve({ size: 'big', watch: process.env['WATCH'] === '1' });
const browser = await chromium.launch(config.use?.launchOptions);
const phone = { ...config.use?.contextOptions, ...config.projects?.[0]?.use, baseURL: server.url };

try {
  for (const name of [administrator, 'Noor Haddad']) await warmUp(server, name);
  const table: Record<string, { measured: string; aim: string; 'browser alone'?: string }> = {};
  const inWords = (value: number, unit: string) =>
    `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`;
  const add = (what: string, value: number, unit: string, aim: string, alone?: number) =>
    (table[what] = {
      measured: inWords(value, unit),
      aim: `under ${aim} ${unit}`,
      ...(alone !== undefined && { 'browser alone': inWords(alone, unit) }),
    });

  const cheap = await browser.newContext(phone);
  await rememberLogin(cheap, server.world, administrator, 'saltmarsh');
  await cheap.addInitScript(watchPage, clubName);
  const slow = await benchSlowPhone(cheap, server.url);
  await cheap.close();
  add('slow phone: first visit until home is usable', slow.first, 'ms', '5000');
  add('slow phone: scripts until then', slow.files, 'files', '15');
  add('slow phone: their size, compressed', slow.size, 'kB', '450');
  add('slow phone: reload until home is usable', slow.reload, 'ms', '1500');
  add('slow phone: the slowest tab, opened first', slow.slowestTab, 'ms', '300');

  const visitor = await browser.newContext(phone);
  add('first download, compressed', await firstDownload(visitor), 'kB', '350');
  await visitor.close();

  const member = await browser.newContext(phone);
  await rememberLogin(member, server.world, administrator, 'saltmarsh');
  await member.addInitScript(watchPage, clubName);
  const page = await member.newPage();
  await page.goto('/app/dashboard');
  await page.waitForLoadState('networkidle');
  const reloads: number[] = [];
  for (let run = 0; run < 5; run++) {
    await page.reload();
    await page.waitForFunction(() => window.usable);
    reloads.push(await page.evaluate(() => window.usable));
    await page.waitForLoadState('networkidle');
  }
  add('reload until home is usable', median(reloads), 'ms', '1000');

  const keystroke = await benchSearch(page);
  add('a keystroke in the search', keystroke.usual, 'ms', '50');
  add('the longest of them', keystroke.longest, 'ms', '50');

  const desk = await browser.newContext({ ...config.projects?.[1]?.use, baseURL: server.url });
  await rememberLogin(desk, server.world, administrator, 'saltmarsh');
  const members = await benchMembers(desk);
  await desk.close();
  add('opening the list of 5,000 members', members.opening, 'ms', '100');
  add('the longest keystroke in its search', members.typing, 'ms', '50');

  const planner = await browser.newContext(phone);
  await rememberLogin(planner, server.world, administrator, 'saltmarsh');
  const events = await benchEvents(planner);
  await planner.close();
  add('late frames while 3,000 events are scrolled', events.late, '%', '1');
  add('longest task while they are scrolled', events.longest, 'ms', '50');

  const talker = await browser.newContext(phone);
  await rememberLogin(talker, server.world, 'Noor Haddad', 'saltmarsh');
  const chats = await benchChats(talker, 'Everybody’s touchline');
  await talker.close();
  add('a fresh device until its chats are listed', chats.sync, 'ms', '3000');
  add('opening a chat of 10,000 messages', chats.opening, 'ms', '200');

  const maker = await browser.newContext(phone);
  await rememberLogin(maker, server.world, administrator, 'saltmarsh');
  const posts = await benchPosts(maker);
  await maker.close();
  add('opening the builder of posts until its preview stands', posts.opening, 'ms', '1000');
  add('the longest keystroke until that preview shows it', posts.keystroke, 'ms', '100');
  add('a post as a picture', posts.picture, 'ms', '1000');
  add('a post as a video of five seconds', posts.video / 1000, 's', '15');

  add('publishing a page of the website', await benchPublishing(server, administrator), 's', '2');
  const reader = await browser.newContext(phone);
  const visit = await benchVisit(reader);
  await reader.close();
  add('a published page without its pictures', visit.size, 'kB', '100');
  add('until its text stands on a phone', visit.text, 'ms', '300');

  const store = await benchStore(browser);
  add('storing a changed row', store.oneRowChanged, 'ms', '3', store.alone.oneRowChanged);
  add(`storing ${store.rows} members`, store.writeAll, 'ms', '100', store.alone.writeAll);
  add(`reading ${store.rows} members`, store.loadAll, 'ms', '100', store.alone.loadAll);

  const longest = await longestTasks();
  add('longest task while the address book syncs', longest.members, 'ms', '50');
  add('longest task while 3,000 events sync', longest.events, 'ms', '50');
  add('longest task while 50 changed events sync', longest.changes, 'ms', '50');

  const media = await longestTasksOfMedia(page);
  add('longest task while 2000 pictures are scrolled', media.scrolling, 'ms', '50');
  add('longest task while 200 MB are uploaded', media.uploading, 'ms', '50');

  console.table(table);
} finally {
  await browser.close();
  server.close();
}

/** Runs in the page from its first moment. */
function watchPage(club: string) {
  window.longest = 0;
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) window.longest = Math.max(window.longest, duration);
  }).observe({ type: 'longtask' });
  setInterval(() => {
    const there = document.querySelector('ion-tab-button') && document.body.innerText.includes(club);
    if (there && !document.querySelector('ion-skeleton-text')) window.usable ??= performance.now();
  }, 10);
}

/** What a visitor waits for before the first page can be used, without pictures and fonts, in kB. */
async function firstDownload(context: BrowserContext): Promise<number> {
  const page = await context.newPage();
  await page.addInitScript(() => {
    const timer = setInterval(() => {
      const buttons = [...document.querySelectorAll<HTMLElement>('ion-button')];
      if (!buttons.some((button) => button.offsetHeight && button.textContent?.includes('Log in'))) return;
      clearInterval(timer);
      window.usable = performance.now();
    }, 4);
  });
  await page.goto('/');
  await page.waitForFunction(() => window.usable);
  const size = await page.evaluate(() =>
    [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
      .map((entry) => entry as PerformanceResourceTiming)
      .filter(({ name, startTime }) => startTime < window.usable && !/\.(woff2|svg|webp|png|jpg)$/.test(name))
      .reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0),
  );
  return size / 1000;
}

/**
 * Members and events arrive once the page has started and calmed down, so that only their own work counts. Nobody
 * watches the browser meanwhile: to tell a watcher of so long a message takes it more time than the app needs.
 */
async function longestTasks() {
  const { executablePath = '', args = [] } = config.use?.launchOptions ?? {};
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const alone = [
    '--headless=new',
    '--window-size=500,900',
    '--no-sandbox',
    '--remote-debugging-port=0',
    `--user-data-dir=${folder}`,
  ];
  const browser = spawn(executablePath, [...args, ...alone], {
    stdio: ['ignore', 'ignore', 'pipe'],
    detached: true,
  });
  try {
    const address = await listening(browser.stderr);
    const watch = async <T>(look: (page: Page) => Promise<T>) => {
      const connection = await chromium.connectOverCDP(address);
      const context = connection.contexts()[0] as BrowserContext;
      const answer = await look(context.pages()[0] ?? (await context.newPage()));
      await connection.close();
      return answer;
    };
    /** Lets the answer of a method come late, and answers the longest task from then on. */
    const whileSyncing = async (
      method: 'syncAddressBook' | 'syncEvents',
      start: (page: Page) => Promise<unknown>,
    ) => {
      const before = server.received(method).length;
      server.trouble(method, { delay: 6000 });
      await watch(async (page) => {
        await start(page);
        await expect.poll(() => server.received(method).length, { timeout: 60_000 }).toBeGreaterThan(before);
        await page.waitForTimeout(3000);
        await page.evaluate(() => (window.longest = 0));
      });
      await new Promise((later) => setTimeout(later, 9000));
      return watch((page) => page.evaluate(() => window.longest));
    };

    const members = await whileSyncing('syncAddressBook', async (page) => {
      await rememberLogin(page.context(), server.world, administrator, 'saltmarsh');
      await page.context().addInitScript(watchPage, clubName);
      await page.goto(`${server.url}/app/dashboard`);
    });
    const events = await whileSyncing('syncEvents', async (page) => {
      // As if the person were new to the club.
      await page.context().addInitScript(watchPage, clubName);
      await page.goto(`${server.url}/resume`);
      await page.evaluate(async () => {
        for (const { name = '' } of await indexedDB.databases()) indexedDB.deleteDatabase(name);
      });
      await page.goto(`${server.url}/app/dashboard`);
    });
    const changes = await whileSyncing('syncEvents', async (page) => {
      const { events: known } = calendarOf(server.world, 'saltmarsh');
      for (const event of [...known.values()].slice(-50)) {
        known.set(event.eventFixtureId, { ...event, kit: 'Bibs', editedDate: Date.now() });
      }
      for (const tab of ['club', 'dashboard']) {
        await page.locator(`#tab-button-${tab}`).click();
        await page.waitForTimeout(1000);
      }
    });
    return { members, events, changes };
  } finally {
    // With its helpers, which would write into the folder for a moment longer.
    if (browser.pid) process.kill(-browser.pid, 'SIGKILL');
    await once(browser, 'exit');
    rmSync(folder, { recursive: true, force: true, maxRetries: 9, retryDelay: 300 });
  }
}

/** Scrolls through the club's pictures, then sends a long video. */
async function longestTasksOfMedia(page: Page): Promise<{ scrolling: number; uploading: number }> {
  await page.goto('/app/media');
  const list = page.locator('app-media-library cdk-virtual-scroll-viewport');
  await list.locator('img').first().waitFor();
  await page.waitForLoadState('networkidle');
  const longest = async (work: () => Promise<unknown>) => {
    await page.evaluate(() => (window.longest = 0));
    await work();
    return page.evaluate(() => window.longest);
  };
  const scrolling = await longest(() =>
    list.evaluate(async (element) => {
      for (let step = 0; step < 300; step++) {
        element.scrollTop += 150;
        await new Promise(requestAnimationFrame);
      }
    }),
  );

  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const path = join(folder, 'match.mp4');
  // Players ignore what follows the film.
  writeFileSync(path, readFileSync('apps/server/src/demo/films/match.mp4'));
  truncateSync(path, 200_000_000);
  try {
    await page.locator('app-media-library input[type=file]').setInputFiles(path);
    const pending = page.locator('app-pending-uploads');
    await pending.getByRole('progressbar').waitFor();
    const uploading = await longest(() =>
      expect(pending).toContainText('Everything has arrived', { timeout: 120_000 }),
    );
    return { scrolling, uploading };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Where the browser can be reached, which it says when it is ready. */
async function listening(output: Readable): Promise<string> {
  let text = '';
  for await (const part of output) {
    text += part;
    const [, address] = /listening on (ws:\S+)/.exec(text) ?? [];
    if (address) return address;
  }
  throw new Error(text);
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? NaN;
}
