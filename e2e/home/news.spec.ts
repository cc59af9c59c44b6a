import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('what comes above the news leaves it under the finger, but not what somebody opens there', async ({
  page,
}) => {
  await page.goto('/app/home');
  const news = page.locator('app-dashboard app-newsfeed');
  const above = page.locator('app-dashboard app-upcoming-events');
  await expect(news.locator('ion-skeleton-text, img').first()).toBeAttached();
  const top = () => news.evaluate((element) => Math.round(element.getBoundingClientRect().top));
  const grow = (by: number) =>
    above.evaluate((part, by) => {
      const more = document.createElement('p');
      more.style.blockSize = `${by}px`;
      part.append(more);
    }, by);
  const frames = () => page.evaluate(() => new Promise((drawn) => setTimeout(drawn, 300)));
  // The page is long enough for it once the news are there.
  await expect(async () => {
    await news.evaluate(async (element) => {
      const scroller = await element.closest('ion-content')!.getScrollElement();
      // Safari keeps no place by itself.
      scroller.style.overflowAnchor = 'none';
      scroller.scrollTop += element.getBoundingClientRect().top - 200;
    });
    await frames();
    expect(await top()).toBeLessThan(250);
  }).toPass();
  const before = await top();
  await grow(300);
  await frames();
  expect(await top()).toBe(before);

  await above.dispatchEvent('pointerdown');
  await grow(100);
  await frames();
  expect(await top()).toBeGreaterThan(before + 90);
});
