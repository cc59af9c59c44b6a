import { expect, test } from '../journey';

test('a visitor downloads the handbook, after a first attempt that failed', async ({
  page,
  context,
  server,
  announced,
}) => {
  await page.goto('/bweb/handbook');
  const download = page.getByRole('button', { name: 'Download' });
  await expect(page).toHaveTitle(/^Be confident running your club/);
  await page.getByLabel('Email Address').fill('zoe@club.example');
  await page.getByLabel('First Name').fill('Zoé');
  await page.getByLabel('Last Name').fill('Łuczak');
  await page.getByLabel('Club/Team Name').fill('Oxl');
  await expect(download).toBeDisabled();
  await page.getByLabel('Club/Team Name').fill('Oxley & Sons');

  announced.push(/Failed to load/);
  await context.route('**/getsecuresubscribelink', (route) => route.abort(), { times: 1 });
  await download.click();
  await expect(page.locator('ion-loading')).toHaveCount(0);
  await expect(page.getByLabel('Club/Team Name')).toHaveValue('Oxley & Sons');

  // Some browsers open the PDF in a new window, and others save it. Both send this request.
  const handbook = context.waitForEvent('request', (request) => /BrivelHandbook\.pdf/.test(request.url()));
  await download.click();
  await expect(page.getByRole('heading', { name: 'Thank you for downloading...' })).toBeVisible();
  const letter = server.world.outbox.letters.at(-1);
  expect([letter?.to, letter?.text]).toEqual(['zoe@club.example', expect.stringContaining('Zoé Łuczak')]);
  await handbook;

  // In a frame of another website, the app may not use this function of the browser. It has to copy the link in another
  // way.
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new DOMException('Denied', 'NotAllowedError'));
  });
  await page.getByRole('button', { name: 'EMAIL TO A FRIEND' }).first().click();
  await expect(page.getByText('Link copied to clipboard')).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(`${server.url}/bweb/handbook/`);
  // The app has loaded all of its texts by now. They must not replace the title of this page.
  await expect(page).toHaveTitle(/^Be confident running your club/);
});
