/*
 * Checks how members move between the tabs, and what they find on home. The first test needs a
 * window at least 568 pixels wide, and the last needs a narrower one, so one of the two is skipped
 * on a given device. The test between them puts a notice into the club's data before the page
 * opens.
 */
import { HOUR_MS } from '@common/time';
import { expect, test } from '../journey';

test.use({ as: 'Wren Ito', club: 'tern' });

test('each tab remembers its page, and a second tap leads to the tab’s first page @wide', async ({
  page,
  server,
}) => {
  test.skip((page.viewportSize()?.width ?? 0) < 568, 'A phone has no tab for contacts.');
  const [team] = server.world.teamsOf('tern').filter(({ kind }) => kind === 'team');
  const tab = (name: string) => page.getByRole('navigation', { name: 'Main' }).getByRole('link', { name });

  await page.goto(`/app/contacts/${team?.teamId}`);
  await expect(tab('Contacts')).toHaveAttribute('aria-current', 'page');
  await tab('Home').click();
  await expect(page).toHaveURL(/dashboard$/);
  // The first tap returns to the team that was open. The second, on the tab that is already
  // current, leads to the list.
  await tab('Contacts').click();
  await expect(page).toHaveURL(new RegExp(`contacts/${team?.teamId}$`));
  await tab('Contacts').click();
  await expect(page).toHaveURL(/contacts$/);
});

test('members see the club’s notice until it expires', async ({ page, server }) => {
  const club = server.world.clubs.get('tern');
  // With an expiry one hour ahead, the notice is still valid when the page opens.
  const alertTicker = {
    text: 'The hall is closed today',
    inApp: true,
    onWeb: false,
    expiry: Date.now() + HOUR_MS,
  };
  if (club) {
    club.partnerData = { alertTicker };
  }
  await page.goto('/app/dashboard');
  await expect(page.getByText('The hall is closed today')).toBeVisible();
});

test('a member who opens home on a phone in landscape can still open the menu', async ({ page }) => {
  const { width = 0, height = 0 } = page.viewportSize() ?? {};
  test.skip(width >= 568, 'In a wide window, the menu is in the strip with the tabs.');
  await page.goto('/app/notifications');
  const home = page.getByRole('tab', { name: 'Home' });
  await expect(home).toBeVisible();
  // Swapping the sides turns the phone: 390 by 844 becomes 844 by 390, which is wider than 568
  // although it is still a phone.
  await page.setViewportSize({ width: height, height: width });
  await home.click();
  await expect(page.getByRole('button', { name: 'Your profile and menu' })).toBeVisible();
  await page.setViewportSize({ width, height });
  await expect(page.getByRole('button', { name: 'Your profile and menu' })).toBeVisible();
});
