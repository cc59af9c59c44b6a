import type { BrowserContext, Page } from '@playwright/test';
import { slowLine } from './slow-line';

/**
 * Measures how long people wait for the app on a cheap phone with a weak signal. The pages of the context have to store
 * the time at which they can be used in `window.usable`.
 */
export async function benchSlowPhone(context: BrowserContext, server: string) {
  const line = await slowLine(server, { down: 1_600_000 / 8, up: 750_000 / 8, latency: 150 });
  const home = `${line.url}/app/dashboard`;
  const page = await context.newPage();
  const browser = await context.newCDPSession(page);
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 4 });

  await page.addInitScript(() => performance.setResourceTimingBufferSize(9999));
  // Wait until the page writes to the console. Asking the page again and again would slow it down.
  const usableAfter = async (start: () => Promise<unknown>) => {
    const stands = page.waitForEvent('console', {
      predicate: (message) => message.text() === 'usable',
      timeout: 60_000,
    });
    await Promise.all([stands, start()]);
    return page.evaluate(() => window.usable);
  };
  const first = await usableAfter(() => page.goto(home));
  const scripts = await page.evaluate(() => {
    const entries = performance
      .getEntriesByType('resource')
      .map((entry) => entry as PerformanceResourceTiming)
      .filter(({ name, startTime }) => startTime < window.usable && name.endsWith('.js'));
    // A preloaded file is listed again when it is imported from the cache. Count each file once.
    return [...new Map(entries.map(({ name, encodedBodySize }) => [name, encodedBodySize / 1000])).values()];
  });
  await page.waitForLoadState('networkidle');

  const tabs: number[] = [];
  for (const tab of ['events', 'chats', 'club', 'notifications']) {
    tabs.push(
      await page.evaluate(async (name) => {
        const began = performance.now();
        document.getElementById(`tab-button-${name}`)?.click();
        while (
          location.pathname !== `/app/${name}` ||
          ![...document.querySelectorAll<HTMLElement>('.ion-page ion-content')].some(
            (content) => content.offsetHeight && !content.closest('.ion-page-invisible, .ion-page-hidden'),
          )
        ) {
          await new Promise(requestAnimationFrame);
        }
        await new Promise(requestAnimationFrame);
        return performance.now() - began;
      }, tab),
    );
  }

  await page.goto(home);
  const reloads: number[] = [];
  for (let run = 0; run < 5; run++) {
    await waitUntilDataIsStored(page);
    reloads.push(await usableAfter(() => page.reload()));
  }
  await page.close();
  line.close();
  const size = scripts.reduce((sum, kB) => sum + kB, 0);
  return { first, files: scripts.length, size, reload: median(reloads), slowestTab: Math.max(...tabs) };
}

/** Returns the median. The average would depend too much on single slow runs. */
export function median(times: number[]): number {
  return [...times].sort((a, b) => a - b)[times.length >> 1] ?? NaN;
}

/**
 * Waits until the app has saved its data on the device, which it does every two seconds. Without this data, it would
 * load the whole calendar again at the next start.
 */
export async function waitUntilDataIsStored(page: Page): Promise<void> {
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(4000);
}
