/*
 * Opens events from the calendar or by a link, and checks the page that appears and the calendar
 * next to it. The tests look up events in the server's state, and some prepare answers or refusals
 * there before the step that depends on them. The two tests about the calendar beside an event
 * need a wide screen and are skipped on a phone.
 */
import { calendarOf, eventsOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.describe('a player', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('answers on the page of a match, and sees the old answer again if the server refuses the new one', async ({
    page,
    server,
  }) => {
    await page.goto('/app/events');
    await page.getByRole('link', { name: /Women’s 2nds.*Hillside Rovers/ }).click();
    const answer = (name: string) =>
      page.locator('app-open-event').getByRole('button', { name, exact: true });
    await answer('Yes').click();
    await expect(answer('Yes')).toHaveAttribute('aria-pressed', 'true');
    // Wait until the first answer has reached the server. Otherwise the refusal set up next could
    // hit the “Yes” instead of the “No”.
    await expect.poll(() => server.received('respondToEvent').length).toBe(1);

    server.trouble('respondToEvent', { refuse: 'It is too late to answer' });
    await answer('No').click();
    // There is already an answer, so the app asks before it changes it.
    await page.getByRole('button', { name: 'Change it' }).click();
    await expect(page.getByText('It is too late to answer')).toBeVisible();
    await expect(answer('Yes')).toHaveAttribute('aria-pressed', 'true');
  });
});

test('the app shows an event as a page of the club’s website, so that the server can take a picture of it', async ({
  page,
  server,
}) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Noor Haddad');
  const events = [...eventsOf(world)('saltmarsh').values()];
  const event = events.find(({ opponent }) => opponent === 'Hillside Rovers');
  // No person is chosen for this test with `test.use`, so the link itself says who is looking. The
  // pass is issued for this person, club and event together.
  const who = new URLSearchParams({
    pr: 'true',
    e: 'order',
    clubCode: 'saltmarsh',
    uaId: String(userAccountId),
    userHash: world.issuePass({ userAccountId, club: 'saltmarsh', eventFixtureId: event?.eventFixtureId }),
  });
  await page.goto(`/app/events/open/${event?.eventFixtureId}?${who}`);
  // The app shows the event as it is on the club's website, and not on its usual page.
  const card = page.locator('app-publish-event-page').getByRole('heading', { name: 'vs Hillside Rovers' });
  await expect(card).toBeVisible({ timeout: 40_000 });
});

test.describe('a member opens a link', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('to an event that can’t be loaded, and tries again', async ({ page, server }) => {
    const [first] = [...eventsOf(server.world)('saltmarsh').values()].filter(
      ({ opponent }) => opponent === 'Hillside Rovers',
    );
    // Both requests have to refuse, so that the event can't arrive by the other one. The test
    // doesn't lift the refusals, and still expects the second attempt to succeed.
    for (const method of ['syncEvents', 'getEventFixture'] as const) {
      server.trouble(method, { refuse: 'Not today' });
    }
    await page.goto(`/app/events/open/${first?.eventFixtureId}`);
    const missing = page.getByRole('alert').filter({ hasText: 'We can’t find this event' });
    await missing.getByRole('button', { name: 'Try again' }).click();
    await expect(page.locator('app-open-event').getByText('Hillside Rovers').first()).toBeVisible();
    await expect(missing).toBeHidden();
  });

  test('to an event in another month, and the calendar beside it shows that month @wide', async ({
    page,
    server,
    isMobile,
  }) => {
    test.skip(!!isMobile, 'On a phone, an event fills the screen.');
    await page.goto('/app/events');
    const month = page.locator('app-month-bar h2');
    // Keep the month that the calendar starts with, to compare it at the end.
    const now = await month.innerText();
    await expect(page.getByRole('link', { name: /Hillside Rovers/ }).first()).toBeVisible();
    const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
    // Takes the team's last event that isn't a draft, as the one most likely to lie in another
    // month.
    const later = [...eventsOf(server.world)('saltmarsh').values()]
      .filter((event) => event.contactLabelIds[0] === team?.teamId && !event.publishOptions?.draftEvent)
      .sort((a, b) => b.startDate - a.startDate)[0]!;
    await page.goto(`/app/events/open-md/${later.eventFixtureId}`);
    // The heading has the form “May 2030”, so the expected text is built with the British format
    // whatever the language of the machine.
    await expect(month).toHaveText(
      new Date(later.startDate).toLocaleDateString('en-GB', { month: 'long', year: 'numeric' }),
    );
    // If the last event were in the current month, the check above would pass without the calendar
    // having moved. This one would fail.
    expect(await month.innerText()).not.toBe(now);
  });

  test('to an event, which stays in view in the calendar while the rows above it grow @wide', async ({
    page,
    server,
    isMobile,
  }) => {
    test.skip(!!isMobile, 'On a phone, an event fills the screen.');
    const calendar = calendarOf(server.world, 'saltmarsh');
    const child = server.world.personNamed('Sami Haddad').userAccountId;
    // Contains the events to which the child is invited, soonest first. Sorting the filtered copy
    // leaves the calendar's own list in its order.
    const own = calendar.futureEvents
      .filter((event) => event.eventType !== 'Social' && calendar.inviteesOf(event).has(child))
      .sort((a, b) => a.startDate - b.startDate);
    // Answers all these events for the child in advance, so that the rows above the chosen one
    // show an answer too.
    for (const event of own) {
      const places = calendar.inviteesOf(event);
      places.set(child, { ...places.get(child)!, responseType: 'Yes', respondedDate: Date.now() });
    }
    // Choose a training session that isn't the first event in the calendar, so that the list has to scroll to it.
    const { eventFixtureId } = own.filter(({ eventType }) => eventType === 'Training')[3]!;
    await page.goto(`/app/events/open-md/${eventFixtureId}`);
    const list = page.locator('app-calendar-list');
    // Wait for an answer to appear in the list. Before that, the rows may still grow and push the
    // event out of view.
    await expect(list.getByRole('button', { name: /^Sami: Yes/ }).first()).toBeVisible();
    // The slash before the id matters: without it, a link ending in 112 would also match id 12. A
    // ratio of 1 means that the whole row must be in view.
    await expect(
      list.locator('app-event-item', { has: page.locator(`a[href$="/${eventFixtureId}"]`) }),
    ).toBeInViewport({
      ratio: 1,
    });
  });
});
