// Measures how long it takes to publish a club's website, and to open it on a phone.
import type { BrowserContext } from '@playwright/test';
import type { serve } from '../../apps/server/src/serve';

const pages = ['about', 'joining', 'matches', 'news', 'contact', 'new-floodlights-go-on-this-friday'];

/** Publishes twenty pages one after another, as the app does. Returns the average time for a page in seconds. */
export async function benchPublishing(
  { url, world }: Awaited<ReturnType<typeof serve>>,
  webmaster: string,
): Promise<number> {
  const { userAccountId } = world.personNamed(webmaster);
  const credential = world.issuePass({ purpose: 'site', userAccountId, club: 'saltmarsh' });
  const publish = async (place: number) => {
    const publishUrls = [`page=${pages[place % pages.length]}&np=true`];
    const answer = await fetch(`${url}/sites/saltmarsh/publish`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${credential}` },
      body: JSON.stringify({ publishPost: { shortCode: 'saltmarsh', publishNow: true, publishUrls } }),
    });
    if (!answer.ok) throw new Error(await answer.text());
  };
  const start = performance.now();
  for (let place = 0; place < 20; place++) {
    await publish(place);
  }
  return (performance.now() - start) / 20_000;
}

/** Measures a first visit: the size in kB without pictures, and the time in milliseconds until the text is visible. */
export async function benchVisit(visitor: BrowserContext): Promise<{ size: number; text: number }> {
  const times: number[] = [];
  let size = 0;
  for (let visit = 0; visit < 5; visit++) {
    const page = await visitor.newPage();
    // Disable the cache, so that each visit is like the first one.
    const session = await visitor.newCDPSession(page);
    await session.send('Network.setCacheDisabled', { cacheDisabled: true });
    await page.goto('/sites/saltmarsh/about', { waitUntil: 'networkidle' });
    const { text, bytes } = await page.evaluate(() => ({
      text: performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? NaN,
      bytes: [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')]
        .map((entry) => entry as PerformanceResourceTiming)
        .filter(({ initiatorType, name }) => initiatorType !== 'img' && !/\.(svg|png|jpg|webp)$/.test(name))
        .reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0),
    }));
    times.push(text);
    size = bytes / 1000;
    await page.close();
  }
  times.sort((one, other) => one - other);
  return { size, text: times[2] ?? NaN };
}
