import type { BrowserContext, Page } from '@playwright/test';
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { median } from './median';
import type { LineSpeed } from './slow-line';

/** A phone with a weak signal: 1.6 megabits a second down, 0.75 up, and 150 ms until an answer arrives. */
const weakSignal: LineSpeed = { down: 1_600_000 / 8, up: 750_000 / 8, latency: 150 };

const STORING_INTERVAL_MS = 2000;

/**
 * Measures how long people wait for the app on a cheap phone with a weak signal. Each page of the context has to store a
 * time in `window.usable`: the moment at which people can start to use the page.
 */
export async function benchSlowPhone(context: BrowserContext, serverUrl: string) {
  const slowLine = new Worker(new URL('slow-line.ts', import.meta.url), {
    workerData: { serverUrl, ...weakSignal },
  });
  const [slowUrl] = await once(slowLine, 'message');
  // If the measurement fails, this thread must not keep the program running.
  slowLine.unref();
  const homeUrl = `${slowUrl}/app/dashboard`;
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await page.addInitScript(() => performance.setResourceTimingBufferSize(9999));

  const first = await timeUntilUsable(page, () => page.goto(homeUrl));
  const scriptSizes = await page.evaluate(scriptSizesUntilUsable);
  await page.waitForLoadState('networkidle');
  const slowestTab = await slowestTabOpening(page);

  await page.goto(homeUrl);
  const reloadTimes: number[] = [];
  for (let run = 0; run < 3; run++) {
    await waitUntilDataIsStored(page);
    reloadTimes.push(await timeUntilUsable(page, () => page.reload()));
  }
  await page.close();
  await slowLine.terminate();
  const size = scriptSizes.reduce((sum, kilobytes) => sum + kilobytes, 0);
  return { first, files: scriptSizes.length, size, reload: median(reloadTimes), slowestTab };
}

/** Loads a page, and returns the time in milliseconds until people can use it. */
async function timeUntilUsable(page: Page, load: () => Promise<unknown>): Promise<number> {
  // Wait until the page writes to the console. Asking the page again and again would slow it down.
  const usableMessage = page.waitForEvent('console', {
    predicate: (message) => message.text() === 'usable',
    timeout: 60_000,
  });
  await Promise.all([usableMessage, load()]);
  return page.evaluate(() => window.usable);
}

/** Returns the sizes of all scripts that were loaded until people could use the page, in kB. It runs in the page. */
function scriptSizesUntilUsable(): number[] {
  const resources = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
  const scripts = resources.filter(
    ({ name, startTime }) => startTime < window.usable && name.endsWith('.js'),
  );
  // A preloaded file is listed again when it is imported from the cache. Count each file once.
  const sizesByName = new Map(scripts.map(({ name, encodedBodySize }) => [name, encodedBodySize / 1000]));
  return [...sizesByName.values()];
}

async function slowestTabOpening(page: Page): Promise<number> {
  const times: number[] = [];
  for (const tab of ['events', 'chats', 'club', 'notifications']) {
    times.push(await page.evaluate(measureTabOpening, tab));
  }
  return Math.max(...times);
}

/** Taps a tab, and returns the time until its page is drawn. This function runs in the page. */
async function measureTabOpening(tab: string): Promise<number> {
  const start = performance.now();
  document.getElementById(`tab-button-${tab}`)?.click();
  let isVisible = false;
  while (!isVisible) {
    await window.pageDrawn();
    const contents = [...document.querySelectorAll<HTMLElement>('.ion-page ion-content')];
    const hasVisibleContent = contents.some(
      (content) => content.offsetHeight > 0 && !content.closest('.ion-page-invisible, .ion-page-hidden'),
    );
    isVisible = location.pathname === `/app/${tab}` && hasVisibleContent;
  }
  return performance.now() - start;
}

/**
 * Waits until the app has saved its data on the device, which it does every two seconds. Without this data, it would
 * load the whole calendar again at the next start.
 */
export async function waitUntilDataIsStored(page: Page): Promise<void> {
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(2 * STORING_INTERVAL_MS);
}
