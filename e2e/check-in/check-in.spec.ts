/*
 * Plays through check-in at a club's ground for visitors, parents, a coach's tablet and an
 * administrator. Most tests first move a home event to today, go through the form at the gate, and
 * then compare the rows that the server has added. The pages and the server's state belong to the
 * same world, so changes made directly in that state take effect in the running app. Reloads, the
 * back button and lost membership are placed between the steps to show what the form keeps and
 * what it forgets.
 */
import type { EventFixture } from '@common/wire/events';
import { DateTime } from 'luxon';
import { checkInsOf } from '../../apps/server/src/check-in/locations';
import { eventsOf, findVenueByCheckInCode } from '../../apps/server/src/events/state';
import { requestSender } from '../../apps/server/src/testing/asking';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

const gate = '/kestro/saltmarsh-ground';

/** Moves a home event to noon today, and returns its id. */
function planToday(world: World, more: Partial<EventFixture> = {}) {
  const events = eventsOf(world)('saltmarsh');
  // An event counts as a home event here if its address has a check-in code. The first match is
  // used.
  const home = [...events.values()].find(({ locationAddress }) => locationAddress?.kestroUrl);
  if (!home) throw new Error('Nothing takes place at home');

  // Noon is calculated in the club's time zone, because its date can differ from that of the
  // computer. At 23:30 UTC, a club one hour ahead already has the next day, and the event has to
  // be on that day.
  const zone = world.clubs.get('saltmarsh')?.timezone;
  const noon = DateTime.now()
    .setZone(zone)
    .set({ hour: 12, minute: 0, second: 0, millisecond: 0 })
    .toMillis();
  const fields = { title: 'Open day', startDate: noon, matchTime: noon, endDate: -1, cancelledDate: -1 };
  // The order matters: the caller's values win over the defaults, and both win over the old event.
  // The publishing options are cleared last, so a caller can't set them. The id stays the same,
  // and the copy replaces the old event in the map.
  events.set(home.eventFixtureId, { ...home, ...fields, ...more, publishOptions: undefined });
  return home.eventFixtureId;
}

test('a visitor checks in at the gate, and then checks in a second person', async ({ page, server }) => {
  planToday(server.world);
  const rows = checkInsOf(server.world)('saltmarsh');
  // The array is the server's own list and grows during the test. Remembering its length separates
  // the new check-ins from the existing ones.
  const before = rows.length;
  await page.goto(gate);
  await page.getByRole('button', { name: 'Myself', exact: true }).click();
  await page.getByLabel('First name').fill('Tom');
  await page.getByLabel('Mobile number').fill('07700 900358');
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('button', { name: 'Play, coach or officiate', exact: true }).click();
  await page.getByRole('heading', { name: 'Open day', exact: true }).click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('checkbox', { name: 'I have no symptoms', exact: true }).click();
  await page.getByRole('checkbox', { name: /^I know the risks/ }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await page.getByRole('button', { name: 'Check in another person', exact: true }).click();

  await page.getByRole('button', { name: 'Someone else', exact: true }).click();
  await page.getByLabel('First name').fill('Ann');
  // Ann gets no number of her own. The box takes over the one that Tom entered, which is why both
  // rows below contain the same number.
  await page.getByRole('checkbox', { name: 'Use my contact details', exact: true }).click();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Ann has no symptoms', exact: true }).click();
  await page.getByRole('checkbox', { name: /^Ann knows the risks/ }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Thank you', exact: true })).toBeVisible();
  const told = rows.slice(before).map(({ name, number, checkInType }) => [name, number, checkInType]);
  // The order of the rows is part of the check: Tom confirmed before Ann.
  expect(told).toEqual(['Tom', 'Ann'].map((name) => [name, '07700 900358', 'WEB']));
  // The form was sent. The back button must not lead to it again.
  await page.goBack();
  await expect(page.getByRole('button', { name: 'Someone else', exact: true })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Confirm', exact: true })).toHaveCount(0);

  // Several visitors may use the same tablet. The next one gets an empty form.
  await page.getByRole('button', { name: 'Myself', exact: true }).click();
  await page.getByLabel('First name').fill('Bo');
  // The previous visitor's contact details must not be offered to the next one, so the box is
  // missing for the first person of a new visit.
  await expect(page.getByRole('checkbox', { name: 'Use my contact details', exact: true })).toHaveCount(0);
  await page.getByLabel('Mobile number').fill('07700 900359');
  const goOn = page.getByRole('button', { name: 'Continue', exact: true });
  await expect(goOn).toBeEnabled();
  // Enter is pressed on the button instead of clicking it, as a person without a mouse would do.
  // The focus must then move to the heading of the next step, where a screen reader continues.
  await goOn.press('Enter');
  await expect(page.getByRole('heading', { name: 'I am here to', exact: true })).toBeFocused();
  await expect(page.getByRole('button', { name: 'Play, coach or officiate', exact: true })).toBeVisible();
  // The earlier visitors' choice must not be preselected either.
  await expect(page.getByRole('button', { name: 'Play, coach or officiate', pressed: true })).toHaveCount(0);
});

test('a visitor’s phone reloads the page, and the visitor can carry on', async ({ page, server }) => {
  planToday(server.world);
  await page.goto(gate);
  await page.getByRole('button', { name: 'Someone else', exact: true }).click();
  await page.getByLabel('First name').fill('Ann');
  // The number is deliberately incomplete. Even a form that can't be submitted yet has to survive
  // the reload.
  await page.getByLabel('Mobile number').fill('07700');
  await page.reload();
  await expect(page.getByLabel('First name')).toHaveValue('Ann');
  await page.getByLabel('Mobile number').fill('07700 900358');
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('button', { name: 'Play, coach or officiate', exact: true }).click();
  await page.getByRole('heading', { name: 'Open day', exact: true }).click();
  // The second reload comes after the event was chosen but before Continue. The next click works
  // only if the choice was restored, too.
  await page.reload();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await expect(page.getByText(/^Open day, /)).toBeVisible();
  await page.getByRole('checkbox', { name: 'Ann has no symptoms', exact: true }).click();
  await page.getByRole('checkbox', { name: /^Ann knows the risks/ }).click();
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Thank you', exact: true })).toBeVisible();
  // The newest row combines the name from before the first reload with the number that was
  // completed after it.
  expect(checkInsOf(server.world)('saltmarsh').at(-1)).toMatchObject({ name: 'Ann', number: '07700 900358' });
  // After the check-in, a reload shows an empty form.
  await page.reload();
  await expect(page.getByText('Here with others?')).toBeVisible();
  // Once the check-in is complete, the stored entries must be gone. Otherwise the next person
  // would see Ann's details.
  await expect(page.getByLabel('First name')).toHaveCount(0);
});

// The mother is signed in to a different club from the one whose gate she visits.
test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'tern' });

  test('checks in a guest who isn’t a member, instead of her child', async ({ page, server }) => {
    planToday(server.world);
    await page.goto(gate);
    await page.getByRole('button', { name: 'Someone else', exact: true }).click();
    // A child is selected first on purpose. Adding a guest afterwards has to replace this choice.
    await page.getByRole('radio', { name: 'Laila Haddad', exact: true }).click();
    await page.getByRole('button', { name: 'Add a person', exact: true }).click();
    await page.getByLabel('First name').fill('Ann');
    // The reload happens inside the form for the guest, which must come back open and filled in.
    await page.reload();
    await expect(page.getByLabel('First name')).toHaveValue('Ann');
    await page.getByLabel('Mobile number').fill('07700 900358');
    await page.getByRole('button', { name: 'Add person', exact: true }).click();
    await page.getByRole('button', { name: 'Watch or meet people', exact: true }).click();
    // The declaration names the guest. If the child were still selected, her name would be here
    // instead.
    await expect(page.getByRole('checkbox', { name: 'Ann has no symptoms', exact: true })).toBeVisible();
  });

  test('checks in at another club with her children there, and then returns to the app', async ({
    page,
    server,
  }) => {
    const otters = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    // The event becomes a training session of this one team. That link is what lets the form
    // suggest the children for it.
    const training = planToday(server.world, { eventType: 'Training', contactLabelIds: [otters.teamId] });
    const rows = checkInsOf(server.world)('saltmarsh');
    const before = rows.length;
    await page.goto(gate);
    // A signed-in member is offered her own name where an unknown visitor sees "Myself".
    await page.getByRole('button', { name: 'Noor Haddad', exact: true }).click();
    await page.getByRole('button', { name: 'Watch or meet people', exact: true }).click();
    // The mother came to watch, and her children came to train.
    const here = (name: string) =>
      page.getByRole('checkbox', { name: `${name} is also here Open day, Under 12 Otters` });
    // The label of each box contains the title of the event and the team after the child's name,
    // so finding it also proves that the right event was suggested.
    for (const name of ['Sami', 'Laila']) {
      await here(name).click();
    }
    await page.getByRole('checkbox', { name: 'I have no symptoms', exact: true }).click();
    await page.getByRole('checkbox', { name: /^I know the risks/ }).click();
    await page.getByRole('button', { name: 'Confirm', exact: true }).click();
    await page.getByRole('button', { name: 'Back to the app', exact: true }).click();
    await expect(page).toHaveURL(/\/app\/dashboard/);
    // The mother chose to watch and picked no event, so her row has 0. The children's rows have
    // the id of the training session, all from a single confirmation.
    expect(rows.slice(before).map(({ name, eventFixtureId }) => [name, eventFixtureId])).toEqual([
      ['Noor Haddad', 0],
      ['Sami Haddad', training],
      ['Laila Haddad', training],
    ]);
  });
});

test.describe('on a coach’s tablet at the gate', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('visitors see whose name is meant, and go on checking in after the club has removed the coach', async ({
    page,
    server,
  }) => {
    const { world } = server;
    planToday(world);
    const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
    // The coach first leaves the other clubs, so that the removal further down takes away the last
    // membership. The filter makes a new array, so leaving a club doesn't disturb the loop.
    for (const { club } of world.clubsOf(userAccountId).filter((record) => record.club !== 'saltmarsh')) {
      world.leaveClub(club, userAccountId);
    }
    await page.goto(gate);
    await expect(page.getByRole('button', { name: 'Maëlle Kowalczyk', exact: true })).toBeVisible();
    // Several people use the tablet, so "Myself" would be ambiguous. The button has the coach's
    // name instead.
    await expect(page.getByRole('button', { name: 'Myself', exact: true })).toHaveCount(0);
    // Start waiting before the connection is cut. The app may reconnect so quickly that a later
    // listener would miss the new socket.
    const removed = page.waitForEvent('websocket');
    const ask = requestSender(world);
    // The administrator's request goes straight to the server, so no second page is needed for it.
    await ask('Gwenllian Prys-Abercrombie', 'deleteContact', { targetUserAccountId: userAccountId });
    server.cut();
    await removed;
    // From here on, the coach no longer belongs to the club, but a visitor must still get as far
    // as the declaration.
    await page.getByRole('button', { name: 'Someone else', exact: true }).click();
    await page.getByLabel('First name').fill('Ann');
    await page.getByLabel('Mobile number').fill('07700 900358');
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    await page.getByRole('button', { name: 'Watch or meet people', exact: true }).click();
    await expect(page.getByRole('checkbox', { name: 'Ann has no symptoms', exact: true })).toBeVisible();
  });
});

test.describe('an administrator', () => {
  test.use({ as: 'Wren Ito', club: 'tern' });

  test('adds a check-in code to a venue, and sees who has checked in', async ({ page, browser, server }) => {
    await page.goto('/app/manage');
    await page.getByText('Venue check-in', { exact: true }).last().click();
    await page.getByRole('button', { name: 'Add a check-in location', exact: true }).click();
    await page.getByText('Choose a venue', { exact: true }).click();
    await page.getByRole('heading', { name: 'Tern Point Sports Hall', exact: true }).click();
    // Choosing the venue is enough to get a code. The test never types one, and the address below
    // ends with the venue's name in lower case with hyphens.
    await expect(page.getByText('This code is available', { exact: true })).toBeVisible();
    await page.getByRole('button', { name: 'Create', exact: true }).click();
    await expect(page.getByText(/\/kestro\/tern-point-sports-hall$/)).toBeVisible();

    // A page opened from the browser has a context of its own and doesn't share the
    // administrator's session. It also doesn't inherit the base address, so that is passed in.
    const visitor = await browser.newPage({ baseURL: server.url });
    const name = 'Ann Lee';
    const there = { kestroUrl: 'tern-point-sports-hall', userAccountId: 0, eventFixtureId: 0 };
    const checkInData = JSON.stringify({ ...there, name, number: '0770' });
    // The check-in is sent as a plain request, because the form has its own tests and only the
    // resulting row matters here.
    await visitor.request.get('/brivel/Kestro/CheckIn.do', { params: { checkInData } });
    await visitor.close();

    // A colleague changes the code at the same time.
    Object.assign(findVenueByCheckInCode(server.world, 'tern-point-sports-hall')?.venue ?? {}, {
      kestroUrl: 'the-hall',
    });
    // Begin to wait before the click, since the download could start before a later listener is
    // ready.
    const poster = page.waitForEvent('download');
    await page.getByRole('button', { name: 'Poster', exact: true }).click();
    // The page still showed the old code when the button was clicked. The file name has the new
    // one, so the poster must be made from the server's current data.
    expect((await poster).suggestedFilename()).toBe('Kestro_tern_the-hall.pdf');

    await page.getByRole('button', { name: 'Change', exact: true }).click();
    await page.getByRole('button', { name: 'All locations/Check-ins', exact: true }).click();
    await expect(page.getByText(name, { exact: true })).toBeVisible();
    await page.getByRole('button', { name: 'Download', exact: true }).click();
    // The first Download button only opens the dialog. The wait starts after it, and belongs to
    // the button inside the dialog.
    const report = page.waitForEvent('download');
    await page
      .locator('app-kestro-download')
      .getByRole('button', { name: 'Download', exact: true })
      .last()
      .click();
    expect((await report).suggestedFilename()).toMatch(/^trackTrace-All_locations-Check-ins-/);

    await page.getByRole('button', { name: 'Change', exact: true }).click();
    await page.getByRole('button', { name: 'Tern Point Sports Hall', exact: true }).click();
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    await page.getByRole('button', { name: 'Stop check-in here', exact: true }).click();
    await page.getByRole('button', { name: 'Stop', exact: true }).click();
    await expect(page.getByRole('button', { name: 'Edit', exact: true })).toBeHidden();
    // Stopping check-in removes the code from the venue, but not the list of people who were
    // there.
    await expect(page.getByText(name, { exact: true })).toBeVisible();
  });
});
