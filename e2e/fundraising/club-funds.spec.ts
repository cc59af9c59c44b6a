/*
 * Covers what an administrator does with the club's fundraising: prompting members, importing
 * lottery sales, looking at payouts and promoting the lottery. The tests act through the pages,
 * and several then compare with the test server, by the requests it received or by the tickets in
 * its world. Where a request may still be under way, they poll instead of comparing at once. The
 * import is the most delicate, because its test leaves the page on purpose while tickets are being
 * sent.
 */
import { lotteryTicketsOf } from '../../apps/server/src/fundraising/rewards';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator sends members a notification about BrivelRewards', async ({ page, server }) => {
  await page.goto('/app/fundraising');
  await page.locator('app-fundraising').getByRole('link', { name: 'Manage', exact: true }).click();
  await expect(page.getByText('Raised for the club')).toBeVisible();
  await page.getByRole('button', { name: 'Send prompt AGAIN' }).click();
  await page.getByRole('button', { name: 'Send notification', exact: true }).click();
  await page.getByRole('button', { name: 'Send now', exact: true }).click();
  await expect(page.getByText('Notifications sent', { exact: true })).toBeVisible();
  await expect.poll(() => server.received('sendDirectMessage')).toHaveLength(1);
  await expect(page.getByText('Notifications sent', { exact: true })).toBeHidden();
});

test('an administrator imports lottery tickets twice, and each is counted once, although the first import was interrupted', async ({
  page,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Gwenllian Prys-Abercrombie');
  const headers = { authorization: `Bearer ${server.world.sharedCredentialOf(userAccountId)}` };
  // Fetch the sales with the administrator's own credential, and keep them in memory as the file
  // to upload.
  const sales = await page.request.get('/outside/lottery/saltmarsh/sales.csv', { headers });
  // The world may already hold tickets, so the final check counts from here.
  const before = lotteryTicketsOf(server.world).length;
  const file = { name: 'sales.csv', mimeType: 'text/csv', buffer: await sales.body() };
  // Runs the import up to the choice of a date. The names in leaveOut are buttons, pressed in the
  // given order, that settle the doubtful buyers before the import of 7 tickets is started.
  const choose = async (...leaveOut: string[]) => {
    await page.goto('/app/manage/fundraising/lottery');
    await page.getByRole('button', { name: 'Import ticket sales' }).click();
    await page.locator('app-lottery-upload input[type=file]').setInputFiles(file);
    for (const name of leaveOut) {
      await page.getByRole('button', { name, exact: true }).click();
    }
    await page.getByRole('button', { name: 'Import 7 tickets' }).click();
    const picker = page.locator('app-select-dates');
    await picker.locator('.week button').first().click();
    await picker.getByRole('button', { name: 'Done', exact: true }).click();
  };
  await choose('Skip Perpetua');
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  // Wait for at least two requests, so that the import is under way when choose leaves the page
  // with its goto. Without this wait, the page might be left before anything was sent.
  await expect.poll(() => server.received('upsertRewardConversion').length).toBeGreaterThan(1);
  await choose('Match one buyer to a member', 'Not a member: skip');
  await page.getByRole('button', { name: /^Only import the other/ }).click();
  // The second run shows 7 tickets as imported, including those that the first run had already
  // sent. If both runs counted, the server would hold more than before + 7.
  await expect(page.locator('app-lottery-upload').getByLabel('Imported')).toHaveCount(7);
  // The app may send a ticket again if the page was left while it was being sent. The server must count it only once.
  expect(lotteryTicketsOf(server.world)).toHaveLength(before + 7);
  await page.locator('app-lottery-upload ion-footer').getByRole('button', { name: 'Close' }).click();
  await expect(page.locator('app-lottery-upload')).toBeHidden();
});

test('an administrator opens a month of the lottery, and sees when the club was paid', async ({
  page,
  isMobile,
}) => {
  await page.goto('/app/manage/fundraising/lottery');
  const payouts = page.locator('app-rewards-admin section', { hasText: 'Still to come' });
  if (isMobile) {
    await payouts.getByRole('button', { name: 'See all' }).click();
  }
  await page.locator('brivel-payout ion-item').last().click();
  await expect(page.locator('app-payout-details')).toContainText(/£22\.50\s+Paid \d\d\//);
});

test('an administrator promotes the lottery with a poster and an email, after sending themselves a test', async ({
  page,
  server,
}) => {
  await page.goto('/app/fundraising');
  await page.getByRole('button', { name: 'Promote the lottery' }).click();
  const hub = page.locator('app-lottery-hub');
  // Start waiting before the click, because the download could otherwise begin unnoticed.
  const poster = page.waitForEvent('download');
  await hub.getByRole('button', { name: 'Make', exact: true }).first().click();
  expect((await poster).suggestedFilename()).toBe('Lottery_Poster.pdf');

  const preview = hub.getByRole('button', { name: 'Preview', exact: true }).first();
  await preview.click();
  await page.getByRole('button', { name: 'Send me a test' }).click();
  await expect(page.getByText('1 Emails sent')).toBeVisible();
  // A test to oneself doesn't count as sent, so both emails keep their label. The real email then
  // leaves 1 label, while the server has received 2 requests: the test and the real one.
  await expect(hub.getByText('Not sent yet')).toHaveCount(2);
  await preview.click();
  await page.getByRole('button', { name: 'Send now', exact: true }).click();
  await expect(hub.getByText('Not sent yet')).toHaveCount(1);
  expect(server.received('sendEmailTemplate')).toHaveLength(2);
});

test('an administrator adds a lottery banner to the club’s emails', async ({ page, server }) => {
  await page.goto('/app/fundraising');
  await page.getByRole('button', { name: 'Promote the lottery' }).click();
  const hub = page.locator('app-lottery-hub');
  await hub.getByText('Lottery banner in the club’s emails').click();
  await expect.poll(() => server.received('makeVimblyPostThumbnail')).toHaveLength(1);
  await hub.getByRole('button', { name: 'Preview', exact: true }).first().click();
  await page.getByRole('button', { name: 'Send me a test' }).click();
  await expect(page.getByText('1 Emails sent')).toBeVisible();

  await page.goto('/outbox');
  const banner = page.getByAltText('The club’s lottery');
  // The width is 0 until the image has been loaded, so poll. An image that can't be loaded would
  // stay at 0.
  await expect.poll(() => banner.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(540);
});
