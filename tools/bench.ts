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
import { benchMembers } from './bench/members';
import { benchPosts } from './bench/posts';
import { benchSearch } from './bench/search';
import { benchPublishing, benchVisit } from './bench/site';
import { benchSlowPhone, median, waitUntilDataIsStored } from './bench/slow-phone';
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

/** Runs only the named measurements: npm run bench -- media members */
const asked = process.argv.slice(2);
type Aim = [what: string, unit: string, aim: number];

/**
 * Runs a measurement and prints its results in a row. If it fails, the row contains the error, and the next measurement
 * starts.
 */
async function measure(name: string, aims: Aim[], work: () => Promise<number[]>): Promise<void> {
  if (asked.length && !asked.includes(name)) return;
  const inWords = (value: number, unit: string) =>
    `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`;
  const print = (what: string, measured: string, aim: string) =>
    console.log(`${what.padEnd(60)}${measured.padStart(10)}   ${aim}`);
  try {
    const values = await work();
    aims.forEach(([what, unit, aim], index) => {
      const value = values[index] ?? NaN;
      print(what, inWords(value, unit), `under ${aim} ${unit}${value < aim ? '' : '   MISSED'}`);
    });
  } catch (error) {
    process.exitCode = 1;
    const [reason] = String(error).split('\n');
    for (const [what] of aims) {
      print(what, 'failed', reason ?? '');
    }
  }
}

/** Runs `work` on a new device. If `who` is given, this person is signed in. */
async function withDevice<T>(
  who: string,
  work: (context: BrowserContext) => Promise<T>,
  kind = phone,
): Promise<T> {
  const context = await browser.newContext(kind);
  try {
    if (who) {
      await rememberLogin(context, server.world, who, 'saltmarsh');
      await context.addInitScript(watchPage, clubName);
    }
    return await work(context);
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
      ['slow phone: first visit until home is usable', 'ms', 5000],
      ['slow phone: scripts until then', 'files', 15],
      ['slow phone: their size, compressed', 'kB', 450],
      ['slow phone: reload until home is usable', 'ms', 1500],
      ['slow phone: the slowest tab, opened first', 'ms', 300],
    ],
    async () => {
      const slow = await withDevice(administrator, (context) => benchSlowPhone(context, server.url));
      return [slow.first, slow.files, slow.size, slow.reload, slow.slowestTab];
    },
  );
  await measure('download', [['first download, compressed', 'kB', 350]], async () => [
    await withDevice('', firstDownload),
  ]);
  await measure('reload', [['reload until home is usable', 'ms', 1000]], async () => [
    await withDevice(administrator, reloading),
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
      return [events.late, events.longest];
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
      const { alone, ...store } = await benchStore(browser);
      const figures = ['oneRowChanged', 'writeAll', 'loadAll'] as const;
      console.log(`The browser alone: ${figures.map((name) => alone[name].toFixed(1)).join(', ')} ms`);
      return figures.map((name) => store[name] / alone[name]);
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
      const longest = await longestTasks();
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
      const media = await withDevice(administrator, longestTasksOfMedia);
      return [media.scrolling, media.uploading];
    },
  );
} finally {
  await browser.close();
  server.close();
}

async function reloading(context: BrowserContext): Promise<number> {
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
function watchPage(club: string) {
  window.longest = 0;
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) {
      window.longest = Math.max(window.longest, duration);
    }
  }).observe({ type: 'longtask' });
  setInterval(() => {
    if (!document.querySelector('ion-tab-button') || document.querySelector('ion-skeleton-text')) return;
    // Check the text last, because reading `innerText` makes the browser lay out the whole page.
    if (window.usable || !document.body.innerText.includes(club)) return;
    window.usable = performance.now();
    console.debug('usable');
  }, 10);
}

/**
 * The size in kB of everything that a visitor has to download before they can use the first page. Pictures and fonts
 * aren't included.
 */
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
  const size = await page.evaluate(() => {
    const entries = [
      ...performance.getEntriesByType('navigation'),
      ...performance.getEntriesByType('resource'),
    ]
      .map((entry) => entry as PerformanceResourceTiming)
      .filter(
        ({ name, startTime }) => startTime < window.usable && !/\.(woff2|svg|webp|png|jpg)$/.test(name),
      );
    // A preloaded file is listed again when it is imported from the cache. Count each file once.
    const sizes = new Map(entries.map(({ name, encodedBodySize }) => [name, encodedBodySize]));
    return [...sizes.values()].reduce((sum, bytes) => sum + bytes, 0);
  });
  return size / 1000;
}

/**
 * Measures the longest tasks while the app synchronises members and events. The data only arrives after the page has
 * finished loading, so that no other work is included. Playwright disconnects from the browser during this time,
 * because passing on such long messages would slow it down.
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
    /** Delays the server's reply until the page is idle, and returns the longest task after the reply has arrived. */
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
      // Delete all stored data, as if the person had never opened the club.
      await page.context().addInitScript(watchPage, clubName);
      await page.goto(`${server.url}/resume`);
      await page.evaluate(async () => {
        for (const { name = '' } of await indexedDB.databases()) {
          indexedDB.deleteDatabase(name);
        }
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
    // Also end the browser's child processes. They would otherwise write new files into the folder while it is being
    // deleted.
    if (browser.pid) {
      process.kill(-browser.pid, 'SIGKILL');
    }
    await once(browser, 'exit');
    rmSync(folder, { recursive: true, force: true, maxRetries: 9, retryDelay: 300 });
  }
}

/** Measures the longest tasks while scrolling through the club's pictures, and while uploading a long video. */
async function longestTasksOfMedia(
  context: BrowserContext,
): Promise<{ scrolling: number; uploading: number }> {
  const page = await context.newPage();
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
  // Make the file as large as a long video. Players ignore the empty data at the end.
  writeFileSync(path, readFileSync('apps/server/src/demo/films/match.mp4'));
  truncateSync(path, 200_000_000);
  // Upload two files. After the upload of a single file, the app would open a page for it.
  const second = join(folder, 'warm-up.mp4');
  writeFileSync(second, readFileSync('apps/server/src/demo/films/match.mp4'));
  try {
    await page.locator('app-media-library input[type=file]').setInputFiles([path, second]);
    const pending = page.locator('app-pending-uploads');
    await pending.getByRole('progressbar').first().waitFor();
    const uploading = await longest(() =>
      expect(pending).toContainText('All files uploaded', { timeout: 120_000 }),
    );
    return { scrolling, uploading };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Waits until the browser has printed the address at which Playwright can connect to it, and returns this address. */
async function listening(output: Readable): Promise<string> {
  let text = '';
  for await (const part of output) {
    text += part;
    const [, address] = /listening on (ws:\S+)/.exec(text) ?? [];
    if (address) return address;
  }
  throw new Error(text);
}
