/*
 * Drives the website's story list in a browser as two people: a webmaster who approves, declines
 * and deletes items, and a member who asks for an article to be featured. The webmaster's tests
 * reach straight into the server's `features` map, either to add a request before the page opens
 * or to count what is left after a click. Results are then checked in the page, in the published
 * site or in what the server received.
 */
import type { Locator, Page } from '@playwright/test';
import { sitesOf } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

const late = { timeout: 60_000 };

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

type World = Parameters<typeof sitesOf>[0];

/** Adds a request from Noor to feature something on the website's home page. */
function ask(world: World): void {
  const { features } = sitesOf(world).get(world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  const websiteFeatureId = world.nextId('websiteFeature');
  // The first stored feature serves as a template, so the club needs at least one. The fields
  // after the spread must stay there to override the copied ones.
  const [known] = features.values();
  features.set(websiteFeatureId, {
    ...known!,
    websiteFeatureId,
    userAccountId: world.personNamed('Noor Haddad').userAccountId,
    title: 'Cake sale & <b>more</b>',
    message: 'We need buyers!',
    requested: Date.now(),
    activated: -1,
    expiry: -1,
    denied: -1,
    defaultOrderIndex: -1,
  });
}

async function openRequest(page: Page): Promise<Locator> {
  await page.goto('/app/website/reels', late);
  await page.locator('ion-modal#siteTutorial').getByRole('button', { name: 'Close' }).click();
  await expect(page.getByText('From Noor Haddad')).toBeVisible();
  await page.getByText('Cake sale').click();
  // A locator is looked up anew at each use, so callers can also wait with it until the item is
  // gone.
  return page.locator('app-reel-item');
}

test('a webmaster approves a member’s request, and visitors see the story first', async ({
  page,
  server,
}) => {
  test.slow();
  ask(server.world);
  const item = await openRequest(page);
  await expect(item.getByText('We need buyers!')).toBeVisible();
  await item.getByRole('button', { name: 'Approve' }).click();
  await expect(item).toHaveCount(0);
  await page.locator('ion-segment-button').filter({ hasText: 'Active' }).click();
  await expect(page.locator('app-reel-row').first()).toContainText('Cake sale');
  await page.getByRole('button', { name: 'Update reel' }).click();
  // Reads the raw HTML, because a browser would decode the entities that the next check looks for.
  const site = async () => (await page.request.get('/sites/saltmarsh/', late)).text();
  // `& <b>` in the title must arrive as `&amp; &lt;b&gt;`. Polling allows for a site that is
  // updated some time after the click.
  await expect.poll(site, late).toContain('Cake sale &amp; &lt;b&gt;more');
});

test('a webmaster declines a member’s request, and gives the reason', async ({ page, server }) => {
  test.slow();
  ask(server.world);
  const item = await openRequest(page);
  await item.getByRole('button', { name: 'Decline' }).click();
  const deny = page.locator('app-deny-feature');
  await deny.getByRole('button', { name: 'Yes' }).click();
  await deny.getByLabel('Reason').fill('It was <i>last</i> week.');
  await deny.getByRole('button', { name: 'Send' }).click();
  await expect(deny).toHaveCount(0);
  await expect(item).toHaveCount(0);
  await page.getByText('Denied requests').click();
  await expect(page.getByText('Cake sale')).toBeVisible();
});

test('a webmaster deletes two default items quickly one after the other', async ({ page, server }) => {
  test.slow();
  const { features } = sitesOf(server.world).get(server.world.clubs.get('saltmarsh')!.dravoVoucherId)!;
  // Reads the live map at each call. A missing index counts as -1, so the lowest index that makes
  // an item a default one is 0.
  const always = () => [...features.values()].filter(({ defaultOrderIndex = -1 }) => defaultOrderIndex > -1);
  const count = always().length;
  await page.goto('/app/website/reels', late);
  await page.locator('ion-modal#siteTutorial').getByRole('button', { name: 'Close' }).click();
  await page.locator('ion-segment-button').filter({ hasText: 'Default' }).click();
  // The delay leaves time for the second click before the first request is answered.
  server.trouble('requestFeature', { delay: 1000 });
  // The two titles are picked once, before the first deletion, so a shrinking map can't shift the
  // choice.
  for (const { title } of always().slice(0, 2)) {
    await page.getByRole('button', { name: `Delete ${title}`, exact: true }).click();
  }
  await expect.poll(() => always().length).toBe(count - 2);
});

test.describe('a member', () => {
  // Replaces only the person; the club set at the top still applies.
  test.use({ as: 'Noor Haddad' });

  test('asks for an article to be featured, with a text of her own', async ({ page, server }) => {
    test.slow();
    await page.goto('/app/club', late);
    await page.getByText('New floodlights go on this Friday').click();
    await page.getByRole('button', { name: 'Request to be featured' }).first().click();
    const text = page.getByRole('textbox', { name: 'Item Subtext' });
    await text.click();
    await page.keyboard.press('ControlOrMeta+A');
    await page.keyboard.press('Delete');
    await page.keyboard.type('Bring a torch');
    await page.getByRole('button', { name: 'Send request' }).click();
    await expect(page.getByText('Thanks for your message!')).toBeVisible();
    // Read after the thanks message, when the request has been handled.
    const [sent] = server.received('requestFeature');
    expect(sent?.fields).toMatchObject({ websiteFeature: { subtext: 'Bring a torch' } });
  });
});
