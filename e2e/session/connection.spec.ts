import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk' });

const seed = Number(process.env['SEED'] ?? Date.now() % 1_000_000);

test('every training is saved once, though the connection breaks at random', async ({
  page,
  server,
  announced,
}) => {
  console.log(`SEED=${seed}`);
  announced.push(/WebSocket connection/);
  let state = seed;
  const random = () => (state = (state * 48_271 + 11) % 2_147_483_647) / 2_147_483_647;
  // Only the connection breaks: without any network, parts of the page that load later would be missing.
  const tunnel = async () => {
    await page.evaluate(() => dispatchEvent(new Event('offline')));
    server.cut();
    await page.evaluate(() => dispatchEvent(new Event('online')));
  };

  await page.goto('/app/events');
  await page.getByRole('button', { name: 'New training' }).click();
  const titles = Array.from({ length: 8 }, (_, day) => `Throw-ins ${day + 1}`);
  for (const [day, title] of titles.entries()) {
    // On a phone the last toast may still lie over it, which a click would wait for.
    if (day) await page.getByRole('button', { name: 'New training' }).press('Enter');
    await page.getByLabel('What').fill(title);
    await page.getByLabel('When').fill(`2030-05-0${day + 1}T18:30`);
    const luck = random();
    if (luck < 0.3) await tunnel();
    else if (luck < 0.6) server.trouble('saveEvent', { drop: true });
    else server.trouble('saveEvent', { delay: 300 * random() });
    const known = server.received('saveEvent').length;
    await page.getByRole('button', { name: 'Save' }).click();
    if (luck > 0.3) {
      await expect.poll(() => server.received('saveEvent').length).toBeGreaterThan(known);
      await tunnel();
    }
    await expect(page.getByText(`${title} is in the calendar`)).toBeVisible();
  }

  await page.reload();
  for (const title of titles) await expect(page.getByRole('heading', { name: title })).toHaveCount(1);
  expect(server.received('saveEvent').length).toBeGreaterThan(titles.length);
});

test('a server that sends everybody away is told as such, and found again', async ({ page, server }) => {
  await page.goto('/app/events');
  await expect(page.getByRole('heading', { name: 'Hillside Rovers' })).toBeVisible();
  server.sendAway();
  await expect(page.getByText('The server is busy just now.')).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await page.getByRole('button', { name: 'New training' }).click();
  await page.getByLabel('What').fill('Throw-ins');
  await page.getByLabel('When').fill('2030-05-17T18:30');
  await page.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Throw-ins is in the calendar')).toBeVisible({ timeout: 10_000 });
});

test('an answer that comes after a switch of clubs stays out of the new one', async ({ page, server }) => {
  const late = page
    .waitForEvent('websocket')
    .then((socket) =>
      socket.waitForEvent('framereceived', ({ payload }) => /r_syncEvents.*saltmarsh/.test(String(payload))),
    );
  server.trouble('syncEvents', { delay: 2000 });
  await page.goto('/app/dashboard');
  await page.getByText('Calendar', { exact: true }).first().click();
  await expect.poll(() => server.received('syncEvents').length).toBeGreaterThan(0);
  await page.getByText('Home', { exact: true }).first().click();
  await page.getByText('You are in more than one club').click();
  await page.getByRole('button', { name: 'Go', exact: true }).last().click();
  await page.getByText('Calendar', { exact: true }).first().click();
  await expect(page.getByText('Tern Point Sports Hall').first()).toBeVisible();
  await late;
  // Whatever it brought would be drawn by now.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  await expect(page.getByText('Saltmarsh Ground')).toHaveCount(0);
});

test('a refresh without a network leaves everything as it is', async ({
  page,
  context,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED/, /WebSocket connection/, /dynamically imported module/);
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await expect(page.getByText('Refresh', { exact: true })).toBeVisible();
  await context.setOffline(true);
  server.cut();
  await page.getByText('Refresh', { exact: true }).click();
  await expect(page.getByText('No connection')).toBeVisible();
  await expect(page.getByText('No connection')).toBeHidden();
  await expect(page).toHaveURL(/dashboard/);
});
