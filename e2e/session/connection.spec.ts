import { eventsOf } from '../../apps/server/src/events/state';
import { fillTraining, saveTraining } from '../events/new-training';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk' });

const seed = Number(process.env['SEED'] ?? Date.now() % 1_000_000);

test('every training is saved once, though the connection breaks at random', async ({
  page,
  server,
  announced,
}) => {
  test.slow();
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
  const titles = Array.from({ length: 5 }, (_, count) => `Throw-ins ${count + 1}`);
  for (const title of titles) {
    await fillTraining(page, title);
    // The first is lost on its way in every run.
    const luck = title === titles[0] ? 0.5 : random();
    if (luck < 0.3) {
      await tunnel();
    } else if (luck < 0.6) {
      server.trouble('saveEvent', { drop: true });
    } else {
      server.trouble('saveEvent', { delay: 300 * random() });
    }
    const known = server.received('saveEvent').length;
    await saveTraining(page);
    if (luck > 0.3) {
      await expect.poll(() => server.received('saveEvent').length).toBeGreaterThan(known);
      await tunnel();
    }
    await expect(page.locator('app-edit-event')).toBeHidden({ timeout: 20_000 });
  }

  const saved = [...eventsOf(server.world)('saltmarsh').values()].map(({ title }) => title);
  for (const title of titles) {
    expect(saved.filter((known) => known === title)).toHaveLength(1);
  }
  expect(server.received('saveEvent').length).toBeGreaterThan(titles.length);
});

test('a server that sends everybody away is told as such, and found again', async ({ page, server }) => {
  await page.goto('/app/events');
  await expect(page.getByRole('heading', { name: 'Hillside Rovers' })).toBeVisible();
  server.sendAway();
  await expect(page.getByText('The server is busy just now.')).toBeVisible();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await fillTraining(page, 'Throw-ins');
  await saveTraining(page);
  await expect(page.locator('app-edit-event')).toBeHidden();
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
  // Home, which lies behind it, names the place as well.
  await expect(page.getByText('Tern Point Sports Hall').filter({ visible: true }).first()).toBeVisible();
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
  // What was still to be loaded isn't any more.
  announced.push(/without their worker/);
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
