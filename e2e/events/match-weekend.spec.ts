/*
 * Follows one match from the day before to shortly before it starts, as a coach and two parents
 * see it. Each test puts its own match into the server's calendar with `plan` before it opens the
 * app, and finds it again by the returned id or by the opponent's name on its card. The tests then
 * change something on one page, and check that it reaches the server or another person's page.
 */
import { HOUR_MS } from '@common/time';
import type { Page } from '@playwright/test';
import { defaultEvent } from '../../apps/server/src/events/demo';
import { calendarOf } from '../../apps/server/src/events/state';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

/** A coach of the Under 12 Otters. */
test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });
// Some tests start the app for several people, so they need more time.
test.slow();

const OPPONENT = 'Heron Lake Rangers';
const start = { timeout: 60_000 };

const idOf = (world: World, name: string) => world.personNamed(name).userAccountId;
/**
 * The card is recognised by the opponent alone, so no other event on the page should mention that
 * name.
 */
const card = (page: Page) => page.locator('app-event-item').filter({ hasText: OPPONENT }).first();

/**
 * Adds a match of the Otters that starts in this number of hours. Everybody is invited, and the `picked` players are in
 * the team.
 */
function plan(world: World, hours: number, picked: string[] = []): number {
  const member = world.membership('saltmarsh', idOf(world, 'Tomasz Quill'));
  if (member) {
    world.assignToTeam(member, 8, 'Coach');
  }
  // Links both parents to the same child. The last test needs this, because it expects both of
  // them to be asked about him.
  const sami = world.membership('saltmarsh', idOf(world, 'Sami Haddad'));
  if (sami) {
    sami.namedGuardianIds = ['Noor Haddad', 'Mateusz Łuczak'].map((name) => idOf(world, name));
  }
  const calendar = calendarOf(world, 'saltmarsh');
  const eventFixtureId = world.nextId('eventFixture');
  // Rounds up to a multiple of five minutes, which is 300,000 ms: 14:02 becomes 14:05, and 14:05
  // stays. The match is never earlier than asked for, and less than five minutes later.
  const matchTime = Math.ceil((Date.now() + hours * HOUR_MS) / 300_000) * 300_000;
  // Borrows the address of a home match that the team already has. Without one, the event gets 0
  // and null instead.
  const known = [...calendar.events.values()].find(
    ({ contactLabelIds, homeFixture }) => contactLabelIds.includes(8) && homeFixture === 'Home',
  );
  const event = {
    ...defaultEvent,
    eventFixtureId,
    eventType: 'Fixture' as const,
    title: `vs ${OPPONENT}`,
    opponent: OPPONENT,
    homeFixture: 'Home' as const,
    contactLabelIds: [8],
    addressBookId: known?.addressBookId ?? 0,
    startDate: matchTime,
    matchTime,
    meetTime: matchTime - HOUR_MS / 2,
    matchLocation: 'Pitch 2',
    locationAddress: known?.locationAddress ?? null,
    creatorId: idOf(world, 'Oluwaseun Adébáyò-Fairweather'),
    editedDate: Date.now(),
    publishOptions: { availabilityVisible: true, confirmSelection: true, teamsheetVisible: true },
  };
  calendar.events.set(eventFixtureId, event);
  const places = calendar.inviteesOf(event);
  // Everybody has said yes, but nobody is selected or has confirmed a place yet; -1 stands for
  // both.
  for (const [id, place] of places) {
    places.set(id, { ...place, responseType: 'Yes', selected: -1, acknowledgedSelection: -1 });
  }
  for (const name of picked) {
    const place = places.get(idOf(world, name));
    if (place) {
      // Only the time of selection is set. The confirmation stays at -1, so the parents are still
      // asked for it.
      places.set(place.userAccountId, { ...place, selected: Date.now() });
    }
  }
  return eventFixtureId;
}

/**
 * Leaves the form open and returns its locator. The caller has to save.
 */
async function edit(page: Page, id: number) {
  await page.goto(`/app/events/open/${id}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  return page.locator('app-edit-event');
}

test('a coach marks a player as here while offline, and it is saved once he is back online', async ({
  page,
  context,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket|Failed to load resource/);
  const id = plan(server.world, 0.4, ['Sami Haddad', 'Stefan Georgiou']);
  await page.goto(`/app/events/open/${id}`);
  await page.getByRole('button', { name: 'Mark attendance' }).click();
  // The register puts the surname first, unlike the names given to `plan`.
  const row = page.getByRole('checkbox').filter({ hasText: 'Haddad, Sami' });
  await expect(row).toBeVisible();
  await context.setOffline(true);
  server.cut();
  await row.click();
  await expect(row).toBeChecked();
  await expect(row.getByLabel('not sent yet')).toBeVisible();
  await context.setOffline(false);
  // The box was already ticked while offline, so only the server's own record shows that the mark
  // was sent.
  await expect.poll(() => server.received('kestroCheckIn').length, { timeout: 30_000 }).toBeGreaterThan(0);
  await expect(row).toBeChecked();
});

test('a parent who opens the app again after a few minutes sees that a match has a new time', async ({
  page,
  pageOf,
  server,
}) => {
  const id = plan(server.world, 24, ['Sami Haddad']);
  const parent = await pageOf('Noor Haddad', 'saltmarsh');
  await parent.goto('/app/dashboard');
  await expect(card(parent)).toBeVisible(start);
  // The app only saves this page on the device after two seconds.
  await parent.waitForTimeout(3000);
  // Closes the page but not its browser context. What the app saved on the device is still there
  // for the page that opens below.
  await parent.close();
  const form = await edit(page, id);
  const time = form.locator('input[type=time]').first();
  // The match may already start at 07:45. Choose another time then.
  const moved = (await time.inputValue()) === '07:45' ? '09:15' : '07:45';
  await time.fill(moved);
  await form.getByRole('button', { name: 'Done', exact: true }).click();
  await form.getByRole('button', { name: 'Save and send' }).click();
  await expect(form).toBeHidden();
  const again = await parent.context().newPage();
  await again.goto('/app/dashboard');
  await expect(card(again)).toContainText(moved, { timeout: 20_000 });
});

test('one parent confirms that their child will play, and the other parent isn’t asked any more', async ({
  pageOf,
  server,
  page,
}) => {
  await page.close();
  plan(server.world, 2, ['Sami Haddad']);
  const [mother, father] = [
    await pageOf('Noor Haddad', 'saltmarsh'),
    await pageOf('Mateusz Łuczak', 'saltmarsh'),
  ];
  // The same button is looked up on both parents' pages, so the test can follow it on each.
  const confirm = (one: Page) => card(one).getByRole('button', { name: /Sami is in the team/ });
  for (const one of [mother, father]) {
    await one.goto('/app/dashboard');
    await expect(confirm(one)).toBeVisible(start);
  }
  await confirm(mother).click();
  await expect(mother.getByText('Confirmed', { exact: true })).toBeVisible();
  // The father's button was visible before and his page isn't reloaded, so it must disappear
  // because of the mother's answer.
  await expect(confirm(father)).toBeHidden();
});
