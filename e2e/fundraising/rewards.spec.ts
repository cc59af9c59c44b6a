/*
 * Follows a member's two possible answers to the rewards: accepting the invitation on a phone, and
 * dismissing the advert on the home page. Accepting continues on a page of the partner, which
 * opens beside the app. Both tests reload the app afterwards and look at what it shows then.
 */
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

const iPhone =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148';

test.describe('on a phone', () => {
  test.use({ userAgent: iPhone });

  test('a member is invited to BrivelRewards only once, activates it, and sees the funds they contributed', async ({
    page,
    context,
  }) => {
    // The user agent alone isn't enough: the test is also skipped in windows wider than 568
    // pixels.
    test.skip((page.viewportSize()?.width ?? 0) > 568, 'Only phones are asked');
    await page.goto('/app/club');
    const prompt = page.locator('#brivel-rewards-modal');
    await prompt.getByRole('button', { name: 'Get started with Brivel Rewards' }).click();
    await expect(prompt).toBeHidden();

    // Start waiting for the new page before the click that opens it, or the event could be missed.
    const partner = context.waitForEvent('page');
    await page.getByRole('button', { name: 'Activate BrivelRewards' }).click();
    await (await partner).getByRole('link', { name: 'Add the extension to this browser' }).click();
    await expect((await partner).getByText('The extension is active')).toBeVisible();
    await (await partner).close();

    await page.reload();
    await expect(page.getByRole('heading', { name: 'The Club' })).toBeVisible();
    await page.goto('/app/rewards');
    await expect(page.getByText('Contributed Funds')).toBeVisible();
    await expect(page.getByText('Start shopping today')).toBeVisible();
    await expect(page.getByRole('button', { name: 'Activate BrivelRewards' })).toBeHidden();
  });
});

test('a member who dismisses the BrivelRewards advert on the home page never sees it again', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  const offer = page.getByText('Shop online and help your club');
  await expect(offer).toBeVisible();
  await page.getByRole('button', { name: 'Not for me', exact: true }).click();
  await expect(offer).toBeHidden();
  // Reload only after the server knows of the dismissal, or the reload could interrupt the
  // request.
  await expect
    .poll(() => JSON.stringify(server.received('recordAction')))
    .toContain('dismissedBrivelRewardsAdvert');
  await page.reload();
  // Wait for the newsfeed first. A page that is still empty would also pass the check for a hidden
  // advert.
  await expect(page.getByText('Newsfeed').first()).toBeVisible();
  await expect(offer).toBeHidden();
});
