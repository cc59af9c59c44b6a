// How quick the built app is in a club of 5,000 members, on a phone's screen: npm run bench
import { type BrowserContext, chromium, expect, type Page } from '@playwright/test';
import { serve } from '../apps/server/src/serve';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';
import { benchStore } from './bench/store';

declare global {
  interface Window {
    longest: number;
    usable: number;
  }
}

const club = 'Saltmarsh Athletic';
const server = await serve({ size: 'big', watch: process.env['WATCH'] === '1' });
const browser = await chromium.launch(config.use?.launchOptions);
const phone = { ...config.use?.contextOptions, ...config.projects?.[0]?.use, baseURL: server.url };

try {
  const table: Record<string, { measured: string; aim: string }> = {};
  const add = (what: string, value: number, unit: string, aim: string) =>
    (table[what] = {
      measured: `${value < 10 ? value : Math.round(value)} ${unit}`,
      aim: `under ${aim} ${unit}`,
    });

  const visitor = await browser.newContext(phone);
  add('first download, compressed', await firstDownload(visitor), 'kB', '350');
  await visitor.close();

  const member = await browser.newContext(phone);
  await rememberLogin(member, server.world, 'Gwenllian Prys-Abercrombie', 'saltmarsh');
  await member.addInitScript(watchPage, club);
  const page = await member.newPage();
  add('longest task while the address book syncs', await longestTaskOfSync(page), 'ms', '50');

  const reloads: number[] = [];
  for (let run = 0; run < 5; run++) {
    await page.reload();
    await page.waitForFunction(() => window.usable);
    reloads.push(await page.evaluate(() => window.usable));
    await page.waitForLoadState('networkidle');
  }
  add('reload until home is usable', median(reloads), 'ms', '1000');

  const store = await benchStore(browser);
  add('storing a changed row', store.oneRowChanged, 'ms', '3');
  add(`storing ${store.rows} members`, store.writeAll, 'ms', '100');
  add(`reading ${store.rows} members`, store.loadAll, 'ms', '100');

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

/** What a visitor's first page brings over the wire, without pictures and fonts, in kB. */
async function firstDownload(context: BrowserContext): Promise<number> {
  const page = await context.newPage();
  const network = await context.newCDPSession(page);
  await network.send('Network.enable');
  const code = new Set<string>();
  let size = 0;
  network.on('Network.responseReceived', ({ requestId, type }) => {
    if (['Document', 'Script', 'Stylesheet'].includes(type)) code.add(requestId);
  });
  network.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    if (code.has(requestId)) size += encodedDataLength;
  });
  await page.goto('/', { waitUntil: 'networkidle' });
  return size / 1000;
}

/** The members arrive once the page has started and calmed down, so that only their own work counts. */
async function longestTaskOfSync(page: Page): Promise<number> {
  server.trouble('syncAddressBook', { delay: 4000 });
  await page.goto('/app/dashboard');
  await page.waitForFunction(() => window.usable);
  await expect.poll(() => server.received('syncAddressBook').length, { timeout: 60_000 }).toBe(1);
  await page.waitForTimeout(3000);
  await page.evaluate(() => (window.longest = 0));
  await page.waitForTimeout(8000);
  return page.evaluate(() => window.longest);
}

function median(values: number[]): number {
  return values.sort((a, b) => a - b)[values.length >> 1] ?? NaN;
}
