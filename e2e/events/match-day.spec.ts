/*
 * Changes events directly in the server's state, then checks in the browser what the app makes of
 * them. Most tests move a planned event close to the present with `bringToday` and open it by the
 * id they get back; the last one gives a result to a match that has already been played. The setup
 * comes before the page opens, so the app loads the event as changed. `page` belongs to the person
 * in `test.use`, and `pageOf` signs in others, so that one person's action can be checked on
 * another's screen.
 */
import { HOUR_MS } from '@common/time';
import { eventsOf } from '../../apps/server/src/events/state';
import { requestSender } from '../../apps/server/src/testing/asking';
import { completeRequest } from '../../apps/server/src/testing/whole';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });
// Most of these tests start the app for two people, so they need more time.
test.slow();

/** Moves the next event of the Under 12 Otters to `hours` from now, and returns its id. */
function bringToday(server: { world: Parameters<typeof eventsOf>[0] }, eventType: string, hours: number) {
  // This map is the server's live state. A `set` changes what the app is given, and later tests
  // read saved results back from it.
  const events = eventsOf(server.world)('saltmarsh');
  // Takes the first match in the order of the map, which needn't be the soonest event. Events that
  // have started or been cancelled don't count.
  const event = [...events.values()].find(
    (one) =>
      one.eventType === eventType &&
      one.contactLabelIds.includes(8) &&
      one.startDate > Date.now() &&
      one.cancelledDate === -1,
  );
  if (!event) throw new Error('Nothing is planned');

  // Hours can be a fraction or negative. With 0.2 the match time is 12 minutes ahead and the
  // start, one hour earlier, was 48 minutes ago. With -2 the match time was two hours ago and the
  // start three.
  const matchTime = Date.now() + hours * HOUR_MS;
  // A changed copy replaces the entry under the same id, so its team and other details stay. The
  // meeting and end times go to -1, because the old ones would still point to the original day.
  events.set(event.eventFixtureId, {
    ...event,
    startDate: matchTime - HOUR_MS,
    matchTime,
    meetTime: -1,
    endDate: -1,
  });
  return event.eventFixtureId;
}

test('two managers mark attendance at the same time, and each sees what the other has marked', async ({
  page,
  pageOf,
  server,
}) => {
  const id = bringToday(server, 'Training', 0.2);
  const colleague = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  // Both registers are open before anybody marks, so each mark has to reach a page that is already
  // loaded.
  await Promise.all([page, colleague].map((one) => one.goto(`/app/events/register/${id}`)));
  const rows = (one: typeof page) => one.locator('app-attendance-register').getByRole('checkbox');
  // Some people in the demo data are already marked as present. Choose two of the others.
  const missing = page.locator('app-attendance-register').getByRole('checkbox', { checked: false });
  // Read the names before any click: `missing` is evaluated again at each use, and a row drops out
  // of it once it is ticked. The first and last rows are two different people only if at least two
  // are unmarked.
  const names = [
    await missing.first().locator('strong').innerText(),
    await missing.last().locator('strong').innerText(),
  ];
  await rows(page).filter({ hasText: names[0] }).click();
  await rows(colleague).filter({ hasText: names[1] }).click();
  for (const one of [page, colleague]) {
    for (const name of names) {
      await expect(rows(one).filter({ hasText: name })).toBeChecked();
    }
  }
});

test('a manager marks the whole team as here with the keyboard, and the focus moves to the number of people', async ({
  page,
  server,
}) => {
  const id = bringToday(server, 'Fixture', 1);
  await page.goto(`/app/events/register/${id}`);
  const register = page.locator('app-attendance-register');
  const markAll = register.getByRole('button', { name: 'Mark all' });
  await markAll.press('Enter');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click();
  // A disabled button can't keep the keyboard focus, so the next check makes sure that the focus
  // has gone to the status in the footer and isn't lost.
  await expect(markAll).toBeDisabled();
  await expect(register.locator('ion-footer').getByRole('status')).toBeFocused();
});

test('a coach removes a child from the team on the day, and the parent sees it', async ({
  page,
  pageOf,
  server,
}) => {
  const id = bringToday(server, 'Fixture', 1);
  const coach = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  const parent = await pageOf('Noor Haddad', 'saltmarsh');
  // Only the coach and the parent take part, so the manager's page needn't stay open.
  await page.close();
  await Promise.all([coach.goto(`/app/events/details/${id}`), parent.goto(`/app/events/open/${id}`)]);
  // The button must be seen first. Otherwise the check at the end that it is hidden would also
  // pass on a page that never loaded.
  const status = parent.locator('app-open-event').getByRole('button', { name: 'In the team' });
  // Two apps start at the same time, so wait longer.
  await expect(status).toBeVisible({ timeout: 60_000 });
  await coach.locator('ion-segment-button', { hasText: 'Team sheet' }).click();
  await coach.getByRole('button', { name: /Sami Haddad/ }).click();
  await coach.getByRole('button', { name: 'Remove from the team' }).click();
  await coach.locator('ion-alert').getByRole('button', { name: 'Yes', exact: true }).click();
  // A coach often makes several changes at once, so the server waits for 5 seconds before it tells the player.
  await expect(status).toBeHidden({ timeout: 30_000 });
});

test('a manager saves a result offline, and the coach sees it once the manager’s app is back online', async ({
  page,
  pageOf,
  server,
  announced,
  context,
}) => {
  // The test breaks the connection on purpose, and these patterns match the errors that this
  // causes. They are added before the first page opens.
  announced.push(/WebSocket|ERR_INTERNET_DISCONNECTED|Failed to load resource/);
  const id = bringToday(server, 'Fixture', -2);
  const coach = await pageOf('Oluwaseun Adébáyò-Fairweather', 'saltmarsh');
  await Promise.all([page, coach].map((one) => one.goto(`/app/events/open/${id}`)));
  const score = (one: typeof page) => one.locator('app-event-head .result');
  // The button can be called “Add result” or “Change result”, depending on whether the match has a
  // score. The pattern fits both.
  await page
    .getByRole('button', { name: /result/i })
    .first()
    .click();
  const form = page.locator('app-fixture-result');
  await form
    .getByRole('button', { name: /one more/ })
    .first()
    .click();
  // The form is open and the goal is counted before the connection goes, so saving is the first
  // step that has to work offline.
  await context.setOffline(true);
  server.cut();
  await form.getByRole('button', { name: 'Save result' }).click();
  await expect(form).toBeHidden({ timeout: 20_000 });
  // The page shows the new score without the server, together with the note that it still has to
  // be sent.
  await expect(score(page)).toHaveText('1 – 0');
  await expect(page.locator('app-event-head')).toContainText('not sent yet');
  await context.setOffline(false);
  // The reload follows as soon as the network is back. A result that is still waiting then has to
  // outlive the page that saved it.
  await page.reload();
  // The coach's page isn't reloaded, so the score has to arrive there by itself. Once it does, the
  // server has the result, and the note on the manager's page can be expected to go.
  await expect(score(coach)).toHaveText('1 – 0', { timeout: 30_000 });
  await expect(page.locator('app-event-head')).not.toContainText('not sent yet');
  await expect(score(page)).toHaveText('1 – 0');
});

test('a manager corrects our score while a colleague changes the opponent’s, and both are saved', async ({
  page,
  server: { world },
}) => {
  const eventFixtureId = bringToday({ world }, 'Fixture', -2);
  const events = eventsOf(world)('saltmarsh');
  // The same values are stored in the event and sent with the colleague's change as its starting
  // point, so the two agree on 1 – 0.
  const before = { homeFixture: 'Home', homeScore: '1', awayScore: '0' } as const;
  events.set(eventFixtureId, { ...events.get(eventFixtureId)!, ...before });
  await page.goto(`/app/events/open/${eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  const form = page.locator('app-edit-event');
  await form.locator('app-score-holder2').getByRole('button').first().click();
  const result = page.locator('app-fixture-result');
  const ours = result.getByRole('textbox').first();
  // Wait until the form holds the old score. The colleague's change then arrives while the manager
  // is editing.
  await expect(ours).toHaveValue('1');
  const change = { eventFixtureId, before, updateFields: { awayScore: '2' } };
  // Sends the change to the server in the colleague's name without opening a second app. It only
  // contains the opponent's score.
  await requestSender(world)(
    'Oluwaseun Adébáyò-Fairweather',
    'saveEvent',
    completeRequest('saveEvent', change),
  );
  // The notice has to exist in the form, but needn't be visible. Waiting for it also makes sure
  // that the other change has arrived before the manager types.
  await expect(form.getByText('Somebody else has just changed')).toBeAttached();
  await ours.fill('3');
  await result.getByRole('button', { name: 'Save result' }).click();
  await form.getByRole('button', { name: 'Done' }).click();
  await expect(form).toBeHidden();
  // The score starts at 1 – 0, the colleague makes it 1 – 2 and the manager makes it 3 – 2. If
  // saving sent back the opponent's score that the form first loaded, the 2 would become 0 again.
  expect(events.get(eventFixtureId)).toMatchObject({ homeScore: '3', awayScore: '2' });
});

test('a manager adds a result to a match and is asked whether it was home or away', async ({
  page,
  server,
}) => {
  const id = bringToday(server, 'Fixture', -2);
  const events = eventsOf(server.world)('saltmarsh');
  // With the side unknown, the app can't tell which of the two scores belongs to the team, so it
  // has to ask when the result is saved.
  events.set(id, { ...events.get(id)!, homeFixture: 'Unknown', opponent: 'Oxley' });
  await page.goto(`/app/events/open/${id}`);
  await page
    .getByRole('button', { name: /result/i })
    .first()
    .click();
  const form = page.locator('app-fixture-result');
  await form.getByRole('button', { name: 'Under 12 Otters: one more' }).click();
  await form.getByRole('button', { name: 'Add a key moment' }).click();
  await expect(form.getByLabel('Description')).toBeHidden();
  await form.getByRole('button', { name: 'Add a description' }).click();
  // The keys go to whatever has the focus, so this also checks that the new description field
  // receives it without a click.
  await page.keyboard.type('From the halfway line');
  await expect(form.getByLabel('Description')).toHaveValue('From the halfway line');
  // This drops the key moment only. The form stays open and keeps the goal that was counted
  // before.
  await form.getByRole('button', { name: 'Cancel' }).click();
  await form.getByRole('button', { name: 'Save result' }).click();
  // The team has one goal. As the away side its score comes second, which gives 0 – 1.
  await page.getByRole('button', { name: 'Away', exact: true }).click();
  await expect(form).toBeHidden({ timeout: 20_000 });
  await expect(page.locator('app-event-head .result')).toHaveText('0 – 1');
});

test('a manager deletes a training session while a parent is looking at it, and the parent is told', async ({
  page,
  pageOf,
  server,
}) => {
  const id = bringToday(server, 'Training', 48);
  const parent = await pageOf('Noor Haddad', 'saltmarsh');
  await Promise.all([page, parent].map((one) => one.goto(`/app/events/open/${id}`)));
  const answer = parent.locator('app-open-event').getByRole('button', { name: 'Yes' });
  // The parent's app must have loaded the event before it is deleted. Otherwise it would never
  // have to react to the deletion.
  await expect(answer).toBeVisible({ timeout: 60_000 });
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  await page.getByRole('button', { name: 'Delete training' }).click();
  // Without `exact`, this name would also match the button “Delete training”.
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await expect(page).toHaveURL(/\/app\/events$/);
  await expect(parent.locator('app-open-event').getByText('This event has been deleted')).toBeVisible();
  await expect(answer).toBeHidden();
  // Each poll requests the page of the club's website again, so the website gets up to 90 seconds
  // to follow the deletion.
  const site = async () => (await page.request.get(`/sites/saltmarsh/events/event/${id}`)).text();
  await expect.poll(site, { timeout: 90_000 }).toContain('Offside');
});

test('a manager asks a parent to help with attendance, and the parent opens the register from the message', async ({
  page,
  pageOf,
  server,
}) => {
  const id = bringToday(server, 'Training', 0.2);
  await page.goto(`/app/events/details/${id}`);
  await page.getByRole('button', { name: 'More options' }).last().click();
  await page.getByText('Assign Attendance Helper').click();
  const form = page.locator('app-assign-helper');
  const { world } = server;
  const suggested = form.locator('ion-item');
  // This waits for the list to fill. `allInnerTexts` below doesn't wait, and on an empty list the
  // loop would check nothing.
  await expect(suggested).toHaveCount(4);
  for (const name of await suggested.allInnerTexts()) {
    const { userAccountId } = world.personNamed(name.trim());
    // Nobody who has guardians may be suggested. A name without a membership fails here too,
    // because undefined doesn't equal an empty list.
    expect(world.membership('saltmarsh', userAccountId)?.guardianIds).toEqual([]);
  }
  const send = form.getByRole('button', { name: 'Send' });
  await expect(send).toBeDisabled();
  // Keep the name now, because the form is gone after sending and the next step signs in as this
  // person.
  const name = (await suggested.first().innerText()).trim();
  await suggested.first().click();
  await send.click();
  await expect(form).toHaveCount(0);

  const parent = await pageOf(name, 'saltmarsh');
  await parent.goto('/app/chats');
  await parent.getByText('ATTENDANCE REGISTER').first().click();
  await parent.locator('app-chat-message').getByText('Open the register').click();
  const rows = parent.locator('app-attendance-register').getByRole('checkbox');
  const child = await rows
    .and(parent.getByRole('checkbox', { checked: false }))
    .first()
    .innerText();
  // Find the row by the first line of its text and not by its unticked state, because the locator
  // above stops matching this row once it is ticked.
  const row = rows.filter({ hasText: child.split('\n')[0] });
  await row.click();
  await expect(row).toBeChecked();
});

test('a manager removes the result of a match, together with its scorers', async ({ page, server }) => {
  const events = eventsOf(server.world)('saltmarsh');
  const played = [...events.values()].filter(
    ({ eventType, startDate, contactLabelIds }) =>
      eventType === 'Fixture' && startDate < Date.now() && contactLabelIds.includes(8),
  );
  // The newest match comes first. The demo data must contain at least one match that the team has
  // already played.
  const match = played.sort((one, other) => other.startDate - one.startDate)[0]!;
  const goal = { time: 12, event: { keyName: 'goal', title: 'Goal', icon: 'football' }, userAccountId: 1 };
  // Stores a score and a key moment, so that removing the result has both to clear.
  events.set(match.eventFixtureId, { ...match, homeScore: '2', awayScore: '1', statistics: [goal] });
  await page.goto(`/app/events/open/${match.eventFixtureId}`);
  await page.getByRole('button', { name: 'Change result' }).click();
  const form = page.locator('app-fixture-result');
  await form.getByRole('button', { name: 'Remove result' }).click();
  const question = page.getByRole('alertdialog');
  await expect(question).toContainText('its key moments');
  await question.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(form).toBeHidden();
  // `match` is still the object from before the `set`, so read the entry again. A removed result
  // leaves empty texts and an empty list, not missing fields.
  const { homeScore, awayScore, statistics } = events.get(match.eventFixtureId)!;
  expect([homeScore, awayScore, statistics]).toEqual(['', '', []]);
  await expect(page.getByRole('button', { name: 'Add result' })).toBeVisible();
});
