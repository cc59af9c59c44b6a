/*
 * Tests how people answer invitations to events, for themselves and for their children, and what
 * the app shows when an answer is late, refused, offline or no longer possible. Most tests look up
 * an event in the club's calendar on the server, change it or its invitees, and then open the app.
 * The answers are checked on two sides: on the buttons of the event and in the requests or
 * invitees of the server. Changes to an event are stored as a copy under the same id, so a page
 * has to load afterwards to show them.
 */
import { isCancelled } from '@common/events';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { createInvitee } from '../../apps/server/src/events/invitees';
import { calendarOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/**
 * Takes the page as a parameter, so that the same match can be found for the player and for her
 * manager. If several events have this opponent, the first one counts.
 */
const match = (page: import('@playwright/test').Page) =>
  page.locator('app-event-item').filter({ hasText: 'Hillside Rovers' }).first();

test('a player answers an invitation on home, and her manager sees the answer', async ({
  page,
  pageOf,
  server,
}) => {
  await page.goto('/app/dashboard');
  const card = match(page);
  // The exact name matters, because “Yes” would otherwise also match the button “Yes. Change” that
  // appears after the answer.
  await card.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(card.getByRole('button', { name: 'Yes. Change' })).toBeVisible();
  // The card changes before the server has necessarily received the answer. The manager's page is
  // opened after this, so that it can load the new state.
  await expect.poll(() => server.received('respondToEvent').length).toBe(1);

  const manager = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  await manager.goto('/app/events');
  // The button is missing if the device already knows who is coming. It shows the numbers immediately then.
  const ask = match(manager).getByRole('button', { name: 'Who’s coming?' });
  // The button can disappear between the question whether it is visible and the click. The click
  // then fails after a second, and the whole block runs again until the numbers are there.
  await expect(async () => {
    if (await ask.isVisible()) {
      await ask.click({ timeout: 1000 });
    }
    await expect(match(manager).getByText('Going', { exact: true })).toBeAttached({ timeout: 3000 });
  }).toPass({ timeout: 30_000 });

  // The player changes her answer. The app asks whether she is sure, and then shows the three answers again.
  await card.getByRole('button', { name: 'Yes. Change' }).click();
  await page.getByRole('button', { name: 'Change it' }).click();
  await card.getByRole('button', { name: 'No', exact: true }).click();
  await expect(card.getByRole('button', { name: 'No. Change' })).toBeVisible();
  await page.goto('/app/events');
  await expect(page.getByRole('button', { name: 'No. Change' })).toBeVisible();
});

test('a player’s answer is undone if the server refuses it, and she sees why', async ({ page, server }) => {
  // The delay leaves time to see the answer on the card before the refusal arrives and undoes it.
  server.trouble('respondToEvent', { delay: 300, refuse: 'It is too late to answer' });
  await page.goto('/app/dashboard');
  const card = match(page);
  await card.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(card.getByRole('button', { name: 'Yes. Change' })).toBeVisible();
  await expect(page.getByText('It is too late to answer')).toBeVisible();
  await expect(card.getByRole('button', { name: 'Yes', exact: true })).toBeVisible();
});

test('a player answers offline, and her answer is sent once she is back online', async ({
  page,
  context,
  server,
  announced,
}) => {
  // The app works without the background script that merges the chats. It may not be loaded yet when the connection is
  // lost.
  announced.push(/ERR_INTERNET_DISCONNECTED/, /WebSocket connection/, /merge without their worker/);
  // If the connection is lost within the first seconds, the app shows this warning. Close it.
  const warning = page.getByRole('alertdialog', { name: 'Network Protocol Error' });
  // The handler is registered before the page opens. Playwright runs it whenever the warning is in
  // the way of a later step.
  await page.addLocatorHandler(warning, () => warning.getByRole('button', { name: 'Ok' }).click());
  await page.goto('/app/dashboard');
  const card = match(page);
  await expect(card.getByRole('button', { name: 'Yes', exact: true })).toBeVisible();
  // Wait until the app has loaded everything in the background. Otherwise, the missing files would cause errors
  // offline.
  await page.waitForLoadState('networkidle');
  await context.setOffline(true);
  server.cut();
  await card.getByRole('button', { name: 'No', exact: true }).click();
  await expect(card.getByRole('button', { name: 'No. Change' })).toBeVisible();
  await expect(card.getByText('not sent yet')).toBeVisible();
  // The card already says that the answer isn't sent, so an empty list here means that it waits on
  // the device.
  expect(server.received('respondToEvent')).toEqual([]);

  await context.setOffline(false);
  await expect(card.getByText('not sent yet')).toBeHidden({ timeout: 20_000 });
  await expect(card.getByRole('button', { name: 'No. Change' })).toBeVisible();
  // Exactly one request may arrive. A second one would mean that the app sent the waiting answer
  // twice after the connection came back.
  expect(server.received('respondToEvent')).toHaveLength(1);
});

test('a player sees which manager to ask after the deadline, whether or not she has answered', async ({
  page,
  server,
}) => {
  const noor = server.world.personNamed('Noor Haddad').userAccountId;
  const calendar = calendarOf(server.world, 'saltmarsh');
  const event = [...calendar.events.values()].find(
    ({ title, startDate, contactLabelIds }) =>
      title === 'vs Hillside Rovers' &&
      startDate > Date.now() &&
      contactLabelIds.some((id) => server.world.teams.get(id)?.name === 'Women’s 2nds'),
  )!;
  // Keeps the invitee without an answer. The last part of the test puts it back to undo the “Yes”
  // given in between.
  const place = calendar.inviteesOf(event).get(noor)!;
  const weeks = 60 * DAY_MS;
  // The constant holds 60 days in milliseconds. With this deadline the time to answer is over,
  // although the match itself is still to come.
  const closed = { ...event, responseOptions: { ...event.responseOptions, availabilityDeadline: weeks } };
  calendar.events.set(event.eventFixtureId, closed);
  const card = page
    .locator('app-event-item', { hasText: 'Women’s 2nds · Home' })
    .filter({ hasText: 'Hillside Rovers' });
  await page.goto('/app/events');
  await expect(card.getByText('Ended')).toBeVisible();
  await card.getByRole('button', { name: 'Ask a manager' }).click();
  await expect(page.getByRole('heading', { name: 'It’s too late to answer here' })).toBeVisible();

  // The invitees are still looked up with the old event object, although the calendar now holds a
  // copy. This works only as long as both lead to the same invitees.
  calendar.inviteesOf(event).set(noor, { ...place, responseType: 'Yes', respondedDate: Date.now() });
  await page.reload();
  await card.getByRole('button', { name: 'Yes. Change' }).click();
  await expect(page.getByRole('heading', { name: 'It’s too late to answer here' })).toBeVisible();
  await expect(page.getByText('Maëlle Kowalczyk').last()).toBeVisible();

  // The match has begun, so the button to change the answer disappears.
  const justNow = Date.now() - MINUTE_MS;
  calendar.inviteesOf(event).set(noor, place);
  // Start and match time are both moved to one minute ago, while the closed deadline stays. The
  // check below waits for “Ended” first, so the missing button isn't just a page that is still
  // loading.
  const begun = { ...closed, startDate: justNow, matchTime: justNow, editedDate: Date.now() };
  calendar.events.set(event.eventFixtureId, begun);
  await page.reload();
  await expect(card.getByText('Ended')).toBeVisible();
  await expect(card.getByRole('button', { name: 'Ask a manager' })).toBeHidden();
});

test('a player can’t change “No” to “Yes” once a training session is full', async ({ page, server }) => {
  const noor = server.world.personNamed('Noor Haddad').userAccountId;
  const calendar = calendarOf(server.world, 'saltmarsh');
  const training = [...calendar.events.values()].find(
    (event) =>
      event.eventType === 'Training' && event.startDate > Date.now() && calendar.inviteesOf(event).has(noor),
  )!;
  const places = calendar.inviteesOf(training);
  for (const [id, place] of places) {
    const responseType = id === noor ? 'No' : 'Yes';
    // Replacing the value of an existing key while looping over a map is fine, because it adds no
    // entry to the loop.
    places.set(id, { ...place, responseType, respondedDate: Date.now() });
  }
  // Everybody but this player says “Yes”, so one space fewer than invitees makes the session
  // exactly full. With 15 invitees, 14 are coming and there are 14 spaces.
  const responseOptions = { ...training.responseOptions, spaces: places.size - 1 };
  calendar.events.set(training.eventFixtureId, { ...training, responseOptions });
  // The player answers before the app knows how many people are coming.
  server.trouble('eventFixtureUsers', { delay: 1500 });
  await page.goto(`/app/events/open/${training.eventFixtureId}`);
  const event = page.locator('app-open-event');
  // The word boundary lets the pattern match “No” as well as “No. Change”, but not a longer word
  // such as “Not”.
  await event.getByRole('button', { name: /^No\b/ }).first().click();
  await expect(page.getByText('This event is full')).toBeVisible();
  expect(server.received('respondToEvent')).toEqual([]);
});

test('a player can change “Maybe” to “No” although the training session is full', async ({
  page,
  server,
}) => {
  const noor = server.world.personNamed('Noor Haddad').userAccountId;
  const calendar = calendarOf(server.world, 'saltmarsh');
  const training = [...calendar.events.values()].find(
    (event) =>
      event.eventType === 'Training' && event.startDate > Date.now() && calendar.inviteesOf(event).has(noor),
  )!;
  const places = calendar.inviteesOf(training);
  for (const [id, place] of places) {
    // The session is full as in the test before, but this player holds no space with “Maybe”.
    // Changing to “No” takes none either, so it must be allowed.
    const responseType = id === noor ? 'Maybe' : 'Yes';
    places.set(id, { ...place, responseType, respondedDate: Date.now() });
  }
  const responseOptions = { ...training.responseOptions, spaces: places.size - 1 };
  calendar.events.set(training.eventFixtureId, { ...training, responseOptions });
  await page.goto('/app/events');
  await page
    .getByRole('button', { name: /^(Noor: )?Maybe. Change/ })
    .first()
    .click();
  await page.getByRole('button', { name: 'Say “No”' }).click();
  // Reads the same map that the server writes to, so the poll sees the new answer without another
  // lookup.
  await expect.poll(() => places.get(noor)?.responseType).toBe('No');
});

test.describe('a coach', () => {
  test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

  test('answers for a player in that player’s calendar', async ({ page, server }) => {
    const { userAccountId } = server.world.personNamed('Sami Haddad');
    await page.goto(`/app/events/${userAccountId}`);
    const maybe = page.getByRole('button', { name: 'Maybe', exact: true }).first();
    await maybe.click();
    await expect(page.getByRole('button', { name: 'Sami: Maybe. Change' }).first()).toBeVisible();
    // The screen alone doesn't show for whom the answer was stored. The latest request must name
    // the player and not the coach who pressed the button.
    const answeredFor = () => server.received('respondToEvent').at(-1)?.fields['targetUserAccountId'];
    await expect.poll(answeredFor).toBe(userAccountId);
  });
});

test('a parent sees a match on home for which another team has borrowed her child', async ({
  page,
  server,
}) => {
  const calendar = calendarOf(server.world, 'saltmarsh');
  const sami = server.world.membership('saltmarsh', server.world.personNamed('Sami Haddad').userAccountId)!;
  const event = [...calendar.events.values()].find(
    ({ eventType, startDate, contactLabelIds }) =>
      eventType === 'Fixture' &&
      startDate > Date.now() &&
      contactLabelIds.some((id) => server.world.teams.get(id)?.name === 'Under 14 Herons'),
  )!;
  // The child is added as a guest to a single event and not to the team. The parent can therefore
  // see the match only through this invitation.
  calendar.inviteesOf(event).set(sami.userAccountId, { ...createInvitee(event, sami), roleInTeam: 'Guest' });
  await page.goto('/app/dashboard');
  await expect(page.locator('app-event-item', { hasText: 'Under 14 Herons' })).toBeVisible();
});

test('a mother can answer for her daughter as soon as the club has accepted the daughter', async ({
  page,
  pageOf,
}) => {
  // This test starts the app for two people.
  test.slow();
  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await Promise.all([page.goto('/app/dashboard'), admin.goto('/app/notifications/waiting')]);
  const match = page.locator('app-event-item', { hasText: 'Under 12 Otters' }).first();
  // With one child in the team, the buttons carry that child's name. Waiting for them shows that
  // the card has loaded, so the check for the missing family button can't pass too early.
  await expect(match.getByLabel(/^Sami: /)).toBeVisible();
  await expect(match.getByRole('button', { name: 'Answer for your family' })).toBeHidden();
  const laila = admin.getByRole('article').filter({ hasText: 'Laila Haddad' });
  await laila.getByRole('button', { name: 'Accept' }).click();
  // The mother's page isn't loaded again after the club accepts her daughter. The change has to
  // reach the open page by itself, which is why the timeout is longer.
  await expect(match.getByRole('button', { name: 'Answer for your family' })).toBeVisible({
    timeout: 30_000,
  });
});

test('a mother who says “Yes” hears that her son has another match at that time', async ({
  page,
  server: { world },
}) => {
  const calendar = calendarOf(world, 'saltmarsh');
  const sami = world.personNamed('Sami Haddad').userAccountId;
  const [match, other] = [...calendar.events.values()].filter(
    (event) =>
      event.eventType === 'Fixture' &&
      event.startDate > Date.now() &&
      !isCancelled(event) &&
      calendar.inviteesOf(event).has(sami),
  );
  // Stops with a clear message if the calendar has fewer than two suitable matches. It also tells
  // TypeScript that both exist from here on.
  if (!match || !other) throw new Error('Sami has no two matches');

  // Moves the second match onto the first, with a match time 20 minutes later. If the first begins
  // at 14:00, the other begins at 14:20, so the two collide.
  Object.assign(other, {
    startDate: match.startDate,
    matchTime: match.matchTime + 20 * MINUTE_MS,
    endDate: -1,
  });
  // The match to be answered starts without an answer, and the other one is already accepted. The
  // warning needs this difference, because it is about a match to which the son has said “Yes”.
  for (const [event, responseType] of [[match, null] as const, [other, 'Yes'] as const]) {
    const places = calendar.inviteesOf(event);
    places.set(sami, { ...places.get(sami)!, responseType, selected: -1 });
  }
  await page.goto(`/app/events/open/${match.eventFixtureId}`);
  const answers = page.locator('app-open-event app-availability-view').filter({ hasText: 'Sami' });
  await answers.getByRole('button', { name: 'Yes' }).click();
  await expect(page.getByText(`Sami also has “${other.opponent}” at that time`)).toBeVisible();
});
