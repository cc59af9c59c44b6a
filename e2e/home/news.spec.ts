/*
 * Checks that late content doesn't push away what a member is looking at on home. The first test
 * scrolls to the newsfeed, makes the part above it taller, and compares the feed's distance from
 * the window's top, before and after a pointer press. The second prepares unanswered events in the
 * server's state, slows down one request, and records where each event was drawn. The functions
 * for the browser run inside the page, so they can only use the values that are passed to them.
 */
import { calendarOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('the newsfeed stays in place when something loads above it, but not when a member opens something there', async ({
  page,
}) => {
  await page.goto('/app/home');
  const news = page.locator('app-dashboard app-newsfeed');
  const above = page.locator('app-dashboard app-upcoming-events');
  await expect(news.locator('img').first()).toBeAttached();
  await expect(page.locator('app-dashboard ion-skeleton-text')).toHaveCount(0);
  // Whole pixels, so that a fraction in the layout can't fail the exact comparison with the
  // earlier value.
  const top = () => news.evaluate((element) => Math.round(element.getBoundingClientRect().top));
  const grow = (by: number) =>
    above.evaluate((part, by) => {
      const more = document.createElement('p');
      more.style.blockSize = `${by}px`;
      part.append(more);
    }, by);
  // Three frames and another 200 ms give the app time to correct the scroll position before it is
  // measured.
  const frames = () =>
    page.evaluate(async () => {
      for (let frame = 0; frame < 3; frame++) {
        await new Promise((drawn) => requestAnimationFrame(drawn));
      }
      await new Promise((over) => setTimeout(over, 200));
    });
  // The page is too short to scroll until the posts are loaded, so try again until it works.
  await expect(async () => {
    await news.evaluate(async (element) => {
      const scroller = await element.closest('ion-content')!.getScrollElement();
      // Some browsers keep the visible content in place by themselves, but Safari doesn't. Turn this off to test the
      // app's own solution.
      scroller.style.overflowAnchor = 'none';
      // Brings the feed's top to 200 pixels below the window's top: a feed at 900 scrolls the page
      // by 700. If the page is still too short, the browser stops at its end, the check for less
      // than 250 fails, and the next try follows.
      scroller.scrollTop += element.getBoundingClientRect().top - 200;
    });
    await frames();
    expect(await top()).toBeLessThan(250);
  }).toPass();
  const before = await top();
  await grow(300);
  await expect.poll(top).toBe(before);

  // From this press on, the feed has to give way. It gets 100 pixels more above it, and must have
  // moved by over 90.
  await above.dispatchEvent('pointerdown');
  await grow(100);
  await frames();
  expect(await top()).toBeGreaterThan(before + 90);
});

test('the events on home don’t jump while a mother opens the app on a new device', async ({
  page,
  server,
}) => {
  const { world } = server;
  const calendar = calendarOf(world, 'saltmarsh');
  const sami = world.personNamed('Sami Haddad').userAccountId;
  for (const event of calendar.events.values()) {
    const place = calendar.inviteesOf(event).get(sami);
    if (place && event.startDate > Date.now()) {
      place.responseType = null;
    }
  }
  // An init script runs before the page's own scripts, so even the first position of an event is
  // recorded.
  await page.addInitScript(() => {
    const places = new Map<Element, Set<number>>();
    // An event that was only ever at 40 has a set of size 1. One that was at 40 and then at 96 has
    // size 2, and counts as moved even if it returns to 40.
    Object.assign(window, { moved: () => [...places.values()].some(({ size }) => size > 1) });
    const look = () => {
      for (const event of document.querySelectorAll('app-upcoming-events app-event-item')) {
        places.set(event, (places.get(event) ?? new Set()).add((event as HTMLElement).offsetTop));
      }
      requestAnimationFrame(look);
    };
    look();
  });
  server.trouble('eventFixturesUsers', { delay: 1500 });
  await page.goto('/app/dashboard');
  const match = page.locator('app-upcoming-events app-event-item', { hasText: 'Under 12 Otters' }).first();
  // The app needs longer for its first start on a new device.
  await expect(match.getByRole('button', { name: 'Yes' })).toBeVisible({ timeout: 60_000 });
  await expect(page.locator('app-newsfeed')).toBeVisible();
  expect(await page.evaluate(() => (window as unknown as { moved: () => boolean }).moved())).toBe(false);
});
