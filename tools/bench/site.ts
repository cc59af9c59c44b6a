// Measures how long it takes to publish a club's website, and to open it on a phone.
import type { BrowserContext } from '@playwright/test';
import type { serve } from '../../apps/server/src/serve';
import { median } from './median';

const pages = ['about', 'joining', 'matches', 'news', 'contact', 'new-floodlights-go-on-this-friday'];
const PUBLISHED_PAGES = 20;

/** Publishes twenty pages one after another, as the app does. Returns the average time for a page in seconds. */
export async function benchPublishing(
  { url, world }: Awaited<ReturnType<typeof serve>>,
  webmaster: string,
): Promise<number> {
  const { userAccountId } = world.personNamed(webmaster);
  const credential = world.issuePass({ purpose: 'site', userAccountId, club: 'saltmarsh' });
  const start = performance.now();
  for (let count = 0; count < PUBLISHED_PAGES; count++) {
    const page = pages[count % pages.length] as string;
    await publishPage(url, credential, page);
  }
  const seconds = (performance.now() - start) / 1000;
  return seconds / PUBLISHED_PAGES;
}

async function publishPage(serverUrl: string, credential: string, page: string): Promise<void> {
  const publishPost = { shortCode: 'saltmarsh', publishNow: true, publishUrls: [`page=${page}&np=true`] };
  const response = await fetch(`${serverUrl}/sites/saltmarsh/publish`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${credential}` },
    body: JSON.stringify({ publishPost }),
  });
  if (!response.ok) throw new Error(await response.text());
}

/** Measures a first visit: the size in kB without pictures, and the time in milliseconds until the text is visible. */
export async function benchVisit(visitor: BrowserContext): Promise<{ size: number; text: number }> {
  const textTimes: number[] = [];
  let size = 0;
  for (let visit = 0; visit < 5; visit++) {
    const page = await visitor.newPage();
    // Disable the cache, so that each visit is like the first one.
    const session = await visitor.newCDPSession(page);
    await session.send('Network.setCacheDisabled', { cacheDisabled: true });
    await page.goto('/sites/saltmarsh/about', { waitUntil: 'networkidle' });
    const { textTime, bytes } = await page.evaluate(measureLoadedPage);
    textTimes.push(textTime);
    size = bytes / 1000;
    await page.close();
  }
  return { size, text: median(textTimes) };
}

/** This function runs in the page. */
function measureLoadedPage(): { textTime: number; bytes: number } {
  const [firstPaint] = performance.getEntriesByName('first-contentful-paint');
  const downloads = [
    ...performance.getEntriesByType('navigation'),
    ...performance.getEntriesByType('resource'),
  ] as PerformanceResourceTiming[];
  const bytes = downloads
    .filter(({ initiatorType, name }) => initiatorType !== 'img' && !/\.(svg|png|jpg|webp)$/.test(name))
    .reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0);
  return { textTime: firstPaint?.startTime ?? NaN, bytes };
}
