/*
 * Follows the selection of players for one match, from the coach's side and from the player's.
 * `nextMatch` finds the match in the server's world and `match` finds its link in the calendar, so
 * both must describe the same fixture. Several tests first change invitees, events or team members
 * in the world, and open the page afterwards so that it loads the changed data. The others work
 * through the page alone and compare what it shows with the requests that the server received.
 * Refused requests, a lost connection and a very large squad are covered as well.
 */
import { directoryOf } from '../../apps/server/src/contacts/state';
import { calendarOf, eventsOf } from '../../apps/server/src/events/state';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

/**
 * The link's text must contain the team first and the opponent after it, with anything in between.
 */
const match = /Women’s 2nds.*Hillside Rovers/;
/**
 * Looks for a future match against this opponent whose first label is the right team. An event
 * without labels gets team 0 as a fallback, so the lookup goes on instead of failing. The `!`
 * means that the world has to contain such a match.
 */
const nextMatch = (world: World) =>
  [...eventsOf(world)('saltmarsh').values()].find(
    ({ opponent, startDate, contactLabelIds: [team = 0] }) =>
      opponent === 'Hillside Rovers' &&
      startDate > Date.now() &&
      world.teams.get(team)?.name === 'Women’s 2nds',
  )!;

test('a coach selects a player, and the player sees that she is in the team', async ({
  page,
  pageOf,
  server,
}) => {
  // This test starts the app for two people, so it needs more time.
  test.slow();
  const { world } = server;
  const withoutApp = 'Wren Ito';
  const { addressId } = world.membership('saltmarsh', world.personNamed(withoutApp).userAccountId)!;
  // This replaces the whole address entry with a single flag. It has to happen before the coach's
  // page loads, because it decides which of the two messages she sees after selecting this person.
  directoryOf(world).addresses.set(addressId, { contactAccount: true });
  const player = await pageOf('Noor Haddad', 'saltmarsh');
  // Both people have the app open before anything is selected, so the player's page has to pick up
  // the change without being loaded again.
  await Promise.all([page.goto('/app/events'), player.goto('/app/events')]);
  for (const calendar of [page, player]) {
    await calendar.getByRole('link', { name: match }).first().click();
  }
  await expect(player.getByRole('heading', { name: 'Match', exact: true })).toBeVisible();
  // Opening the match also marks its notifications as read. Wait until this has happened.
  await expect.poll(() => server.received('setViewedNotifications').length).toBeGreaterThan(0);

  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.getByRole('button', { name: `Select ${withoutApp}`, exact: true }).click();
  // She has never opened the app, so the coach has to tell her.
  await expect(page.getByText(`${withoutApp} is in the team.`, { exact: true })).toBeVisible();
  await page.getByRole('button', { name: 'Select Noor Haddad', exact: true }).click();
  await expect(page.getByText('Noor Haddad is in the team. We’ll tell them in a moment.')).toBeVisible();
  // A coach often makes several changes at once, so the server waits for 5 seconds before it tells the player.
  await expect(player.locator('app-open-event').getByRole('button', { name: 'In the team' })).toBeVisible({
    timeout: 30_000,
  });
});

test('a coach sees that a player is already in another team that day, before she selects her', async ({
  page,
  server: { world },
}) => {
  const next = nextMatch(world);
  // Matches count as being on the same day here because their start times are identical. The id is
  // compared as well, since the match would otherwise find itself.
  const other = [...eventsOf(world)('saltmarsh').values()].find(
    ({ eventFixtureId, eventType, startDate }) =>
      eventType === 'Fixture' && startDate === next.startDate && eventFixtureId !== next.eventFixtureId,
  )!;
  const { userAccountId } = world.personNamed('Noor Haddad');
  const calendar = calendarOf(world, 'saltmarsh');
  const invitee = calendar.inviteesOf(next).get(userAccountId)!;
  const { eventFixtureId } = other;
  // The player's entry from the first match is copied, given the id of the other match and marked
  // as selected. Copying leaves the first entry as it was, so she is still free to be selected
  // there.
  calendar.inviteesOf(other).set(userAccountId, { ...invitee, eventFixtureId, selected: Date.now() });
  await page.goto(`/app/events/details/${next.eventFixtureId}`);
  const row = page.locator('app-invitee-row', { hasText: 'Noor Haddad' });
  // Only the first ten characters of the opponent are compared, so the row may shorten a longer
  // name.
  await expect(row).toContainText(`Also that day: ${other.opponent.slice(0, 10)}`);
});

test('a selected player doesn’t see a hidden team sheet, but can still write to the team', async ({
  pageOf,
  server,
}) => {
  const events = eventsOf(server.world)('saltmarsh');
  const next = nextMatch(server.world);
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // The player is selected directly in the world, without a coach. The entry is changed in place,
  // whereas the event below is replaced by a copy that hides the team sheet.
  calendarOf(server.world, 'saltmarsh').inviteesOf(next).get(userAccountId)!.selected = Date.now();
  events.set(next.eventFixtureId, { ...next, publishOptions: { teamsheetVisible: false } });
  const player = await pageOf('Noor Haddad', 'saltmarsh');
  await player.goto(`/app/events/details/${next.eventFixtureId}`);
  await expect(player.locator('app-invitee-row', { hasText: 'Noor Haddad' })).toBeVisible();
  // Her own row is visible by now, so the page has loaded and the missing tabs are really absent,
  // not just late.
  await expect(player.locator('app-manage-event ion-segment-button')).toHaveCount(0);
  await player.goto(`/app/events/open/${next.eventFixtureId}`);
  await player.getByText('Start a chat with team/squad').click();
  await expect(player).toHaveURL(/\/chats\//);
});

test('a coach can still manage a match after she has changed her own role in it', async ({ page }) => {
  await page.goto('/app/events');
  await page.getByRole('link', { name: match }).first().click();
  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.locator('app-invitee-row', { hasText: 'Maëlle Kowalczyk' }).click();
  await page.locator('ion-action-sheet').getByText('Role in this event').click();
  const editor = page.locator('app-event-role');
  await editor.getByRole('radio', { name: 'Scorer', exact: true }).click();
  // The coach now has the role of scorer, but the row must still call her a manager. That role is
  // shown as text and not as a button, so she can't take it away from herself here.
  await expect(editor.locator('ion-item', { hasText: 'Scorer' }).getByText('Manager')).toBeVisible();
  await expect(editor.getByRole('button', { name: 'Manager' })).toHaveCount(0);
});

test('a player stays out of the team if the server refuses to select them', async ({ page, server }) => {
  // The refusal must be set before the click that sends the request.
  server.trouble('selectForEvent', { refuse: 'Already in another team' });
  await page.goto('/app/events');
  await page.getByRole('link', { name: match }).first().click();
  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.getByRole('button', { name: 'Select Noor Haddad', exact: true }).click();
  await expect(page.getByText('Already in another team')).toBeVisible();
  // The button is back under its old label, so the page has undone the selection and the coach can
  // try again.
  await expect(page.getByRole('button', { name: 'Select Noor Haddad', exact: true })).toBeVisible();
});

test('a coach selects players while looking at their other dates, which load only at the second try', async ({
  page,
  server,
}) => {
  await page.goto('/app/events');
  await page.getByRole('link', { name: match }).first().click();
  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  await page.getByRole('button', { name: 'Select several', exact: true }).click();
  const dates = page.getByRole('button', { name: 'Other dates', exact: true });
  await expect(dates).toBeVisible();
  // The match itself is loaded from the same kind of request, so the refusal is set only now, when
  // the match is open and just the other dates are missing.
  server.trouble('clubEvents', { refuse: 'Not today' });
  await dates.click();
  const table = page.locator('app-long-term-availability');
  await table.getByRole('button', { name: 'Try again' }).click();
  await table.getByRole('checkbox', { name: 'Noor Haddad' }).click();
  // The number in the label depends on who is ticked, and the pattern allows both "1 player" and
  // "2 players".
  await table.getByRole('button', { name: /^Select \d+ players?$/ }).click();
  await expect(table).toBeHidden();
  // Selecting from the table sends `draftForEvent`, not the `selectForEvent` of the single button.
  expect(server.received('draftForEvent')).not.toHaveLength(0);
});

test('a coach scrolls through a large squad to the last player, and the dates stay in view @wide', async ({
  page,
  server: { world },
}) => {
  const { eventFixtureId, contactLabelIds } = nextMatch(world);
  // Up to 120 members join the team before the page opens, which makes the squad too long to fit
  // on one screen.
  for (const member of world.members('saltmarsh').slice(0, 120)) {
    world.assignToTeam(member, contactLabelIds[0]!, 'Player');
  }
  await page.goto(`/app/events/details/${eventFixtureId}`);
  await page.getByRole('button', { name: 'Select several', exact: true }).click();
  await page.getByRole('button', { name: 'Other dates', exact: true }).click();
  const table = page.locator('app-long-term-availability').getByRole('table');
  const players = table.locator('tbody').getByRole('rowheader');
  await expect(players.first()).toBeVisible();
  // The table states its full length in aria-rowcount, however few rows it has drawn. If the
  // attribute is missing, Number(null) gives 0, and the poll below simply goes on.
  const countRows = async () => Number(await table.getAttribute('aria-rowcount'));
  // The list already shows the first players while the others are still being loaded.
  await expect.poll(countRows).toBeGreaterThan(120);
  // There are over 120 rows in total but fewer than 60 in the page, so the table draws only a part
  // of them at a time.
  expect(await players.count()).toBeLessThan(60);
  // With 130 rows, this is row 126. The row doesn't exist in the page until the table has been
  // scrolled near its end.
  const last = (await countRows()) - 4;
  // The mouse wheel acts on whatever is under the pointer, so the pointer must be over the table
  // first.
  await table.hover();
  // `wheel` doesn't wait for the scrolling to finish, and new rows are drawn along the way. Each
  // round scrolls a little further and then looks briefly for the row.
  await expect(async () => {
    await page.mouse.wheel(0, 2000);
    await expect(table.locator(`[aria-rowindex="${last}"]`)).toBeInViewport({ timeout: 500 });
  }).toPass();
  // The header of the dates must still be in view at the bottom of the list.
  await expect(table.locator('th.now')).toBeInViewport();
});

test('a coach selects a player offline, and the player is marked as “not sent yet” until she is back online', async ({
  page,
  context,
  server,
  announced,
}) => {
  announced.push(/ERR_INTERNET_DISCONNECTED|WebSocket/);
  await page.goto('/app/events');
  await page.getByRole('link', { name: match }).first().click();
  const manage = page.getByRole('button', { name: 'Manage', exact: true });
  await manage.click();
  // The squad must have loaded before the connection goes, because it can't be fetched afterwards.
  await expect(page.getByRole('button', { name: 'Select Noor Haddad', exact: true })).toBeVisible();
  await context.setOffline(true);
  await page.getByRole('button', { name: 'Select Noor Haddad', exact: true }).click();
  // Leaving the squad and coming back shows that the waiting selection isn't lost with the view.
  await page.goBack();
  await manage.click();
  await page.locator('ion-segment-button', { hasText: /Team sheet \d/ }).click();
  await expect(page.getByLabel('not sent yet').last()).toBeVisible();

  await context.setOffline(false);
  // Nobody clicks again: the app has to send the waiting selection by itself once it is online.
  // The mark may go only after that.
  await expect.poll(() => server.received('selectForEvent').length).toBeGreaterThan(0);
  await expect(page.getByLabel('not sent yet')).toHaveCount(0);
});
