import { eventsOf } from '../../apps/server/src/events/state';
import { fillTraining, saveTraining } from '../events/new-training';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk' });

const seed = Number(process.env['SEED'] ?? Date.now() % 1_000_000);

test('a coach saves several training sessions on a bad connection, each of them exactly once', async ({
  page,
  server,
  announced,
}) => {
  test.slow();
  console.log(`SEED=${seed}`);
  announced.push(/WebSocket connection/);
  let state = seed;
  const random = () => (state = (state * 48_271 + 11) % 2_147_483_647) / 2_147_483_647;
  // Only end the connection to the server. If the browser were offline, it couldn't load other parts of the app.
  const tunnel = async () => {
    await page.evaluate(() => dispatchEvent(new Event('offline')));
    server.cut();
    await page.evaluate(() => dispatchEvent(new Event('online')));
  };

  await page.goto('/app/events');
  const titles = Array.from({ length: 5 }, (_, count) => `Throw-ins ${count + 1}`);
  for (const title of titles) {
    await fillTraining(page, title);
    // The answer to the first request always gets lost. What happens to the other requests is random.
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

test('a coach is told that the server is busy, and can still save a training session', async ({
  page,
  server,
}) => {
  await page.goto('/app/events');
  await expect(page.getByRole('heading', { name: 'Hillside Rovers' })).toBeVisible();
  // While the app is still loading, it connects again before the message can open.
  await page.waitForLoadState('networkidle');
  await page.waitForTimeout(1500);
  server.sendAway();
  const message = page.getByText('The server is busy at the moment.');
  await expect(message).toBeVisible();
  await expect(message).toBeHidden();
  await fillTraining(page, 'Throw-ins');
  await saveTraining(page);
  await expect(page.locator('app-edit-event')).toBeHidden();
});

test('a member switches clubs, and a late answer for the first club doesn’t appear in the second', async ({
  page,
  server,
}) => {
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
  await page.getByText('You’re in more than one club').click();
  await page.getByRole('button', { name: 'Go', exact: true }).last().click();
  await page.getByText('Calendar', { exact: true }).first().click();
  // The home page is still in the document, hidden behind the calendar. It also contains this name.
  await expect(page.getByText('Tern Point Sports Hall').filter({ visible: true }).first()).toBeVisible();
  await late;
  // Give the page the time to show the late answer, which it must ignore.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  await expect(page.getByText('Saltmarsh Ground')).toHaveCount(0);
});

test('a member refreshes the app offline, and keeps all data', async ({
  page,
  context,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED/, /WebSocket connection/, /dynamically imported module/);
  // Some background scripts aren't loaded yet when the connection is lost. The app then reports this warning.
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
