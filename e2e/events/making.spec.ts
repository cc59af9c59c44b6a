/*
 * Fills in the event form as a coach, a manager or a member and checks what is kept, saved or
 * discarded. Small helpers open the form on an existing match, save it and find texts on the
 * event's page. The tests then disturb the editing with reloads, the back button, refusals by the
 * server and a second manager. Results are read from the page, or from the server's world where
 * the page alone couldn't prove that something was stored.
 */
import type { Page } from '@playwright/test';
import { DateTime } from 'luxon';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { eventsOf } from '../../apps/server/src/events/state';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';
import { fillTraining, openNewEventForm, saveTraining } from './new-training';

test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });
// Each test fills in a long form, and some tests start the app for two people.
test.slow();

/**
 * These are functions of the page, because some tests work with two pages at the same time.
 */
const form = (page: Page) => page.locator('app-edit-event');
const done = (page: Page) => form(page).getByRole('button', { name: 'Done', exact: true });
const shown = (page: Page, text: string) => page.locator('app-open-event').getByText(text).first();

/**
 * Reads the world anew at each call, so after a save it returns the match as it is now stored. It
 * finds the match by its opponent and a start in the future. A test that renames the opponent can
 * therefore no longer use it afterwards.
 */
function nextMatch(world: World) {
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')?.teamId ?? 0;
  return [...eventsOf(world)('saltmarsh').values()].find(
    ({ opponent, startDate, contactLabelIds }) =>
      opponent === 'Hillside Rovers' && startDate > Date.now() && contactLabelIds.includes(team),
  )!;
}

async function editMatch(page: Page, world: World) {
  // Mark the tip about this page as seen, so that it doesn't cover the form.
  const seen = { name: 'seenPublishedEventUpdate', latestDate: 1 };
  // Sets the mark for all users in the world, so that the helper works no matter who is signed in
  // on the given page.
  for (const actions of actionsAndAttributesOf(world).actions.values()) {
    actions.set(seen.name, seen);
  }
  await page.goto(`/app/events/open/${nextMatch(world).eventFixtureId}`);
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  // Wait until the match has been filled into the form. A test that typed earlier could have its
  // text overwritten.
  await expect(form(page).getByLabel('Opponent')).toHaveValue('Hillside Rovers');
}

/**
 * Works for new and existing matches that need no further confirmation. The form closes only after
 * the server has accepted the event, so callers can check the result straight away.
 */
async function save(page: Page) {
  await done(page).click();
  await form(page).getByRole('button', { name: 'Save and send' }).click();
  await expect(form(page)).toBeHidden();
}

test('a coach is asked before a reload discards the new event that she is filling in', async ({ page }) => {
  await page.goto('/app/events');
  await fillTraining(page, 'Throw-ins');
  const asked = page.waitForEvent('dialog');
  // The timer lets `evaluate` return before the reload begins. Without it, the call would be
  // caught up in the reload that the dialog is holding back.
  await page.evaluate(() => setTimeout(() => location.reload()));
  const question = await asked;
  expect(question.type()).toBe('beforeunload');
  // To dismiss this dialog means to stay on the page, so the text must still be in the form.
  await question.dismiss();
  await expect(form(page).getByLabel('Title')).toHaveValue('Throw-ins');
});

test('a new event is still in the form after the phone has reloaded the page, until the coach discards it', async ({
  page,
}) => {
  const title = form(page).getByLabel('Title');
  await page.goto('/app/events');
  await fillTraining(page, 'Throw-ins');
  // The handler must be in place before the reload, because `reload()` can't finish until the
  // dialog has been answered. To accept it means to leave the page, as when a phone reloads it.
  page.once('dialog', (question) => question.accept());
  await page.reload();
  await openNewEventForm(page);
  await page.locator('app-new-event').getByText('Training', { exact: true }).click();
  await expect(title).toHaveValue('Throw-ins');

  await form(page).getByRole('button', { name: 'Cancel', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(form(page)).toBeHidden();
  await openNewEventForm(page);
  await page.locator('app-new-event').getByText('Training', { exact: true }).click();
  // The title is the default again, so the answer “Yes” has removed the stored draft as well as
  // closing the form.
  await expect(title).toHaveValue('Training');
});

test('a coach is warned if the deadline for answers has already passed', async ({ page }) => {
  await page.goto('/app/events');
  await fillTraining(page, 'Extra session');
  await form(page).getByText('Date', { exact: true }).click();
  const picker = page.locator('app-select-dates');
  // The buttons in the picker are named like “Saturday 14 November”. The date is worked out in
  // London time, so that the result doesn't depend on the time zone of the machine that runs the
  // test.
  const tomorrow = DateTime.now().setZone('Europe/London').plus({ days: 1 }).toFormat('cccc d MMMM');
  const day = picker.getByRole('button', { name: tomorrow, exact: true });
  // Within this test, `done` is the button in the date picker and hides the helper of the same
  // name, which finds the button in the form.
  const done = picker.getByRole('button', { name: 'Done' });
  // The form suggests a date, which depends on the weekday. If it has already selected this day, deselect it first.
  if ((await day.getAttribute('aria-pressed')) === 'true') {
    await day.press('Enter');
  }
  await day.press('Enter');
  // Wait until the button can be used. Otherwise, the Enter key would select the day again.
  await expect(done).toBeEnabled();
  await done.press('Enter');
  await form(page).getByText('Event settings', { exact: true }).click();
  const settings = page.locator('app-event-settings');
  // The suggested deadline is midnight at the start of today, which has already passed.
  await settings.getByText('Set a deadline', { exact: true }).click();
  await expect(settings.getByText('so nobody can answer any more')).toBeVisible();
});

test('a coach adds a photo to a match, which is stored only when she saves the form', async ({
  page,
  server,
  isMobile,
}) => {
  const { eventFixtureId, imageUrl } = nextMatch(server.world);
  // A function and not a value, because the stored event is replaced when it is saved, and because
  // `expect.poll` has to read it again and again.
  const photo = () => eventsOf(server.world)('saltmarsh').get(eventFixtureId)?.imageUrl;
  // Takes the photo as far as the form, but doesn't save. On a phone, there is one more step
  // before the file chooser opens, so the waiting starts before both clicks.
  const choose = async () => {
    await editMatch(page, server.world);
    const chooser = page.waitForEvent('filechooser');
    await form(page).getByText('Add a photo').click();
    if (isMobile) {
      await page.getByRole('button', { name: 'Choose a picture' }).click();
    }
    // A screenshot is a valid PNG file, so the test needs no picture of its own.
    const buffer = await page.screenshot();
    await (await chooser).setFiles({ name: 'photo.png', mimeType: 'image/png', buffer });
    const crop = page.locator('app-image-crop');
    await crop.getByRole('button', { name: 'Done' }).click();
    await expect(crop).toBeHidden();
  };
  await choose();
  await form(page).getByRole('button', { name: 'Cancel', exact: true }).first().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
  await expect(form(page)).toBeHidden();
  // Choosing and cropping a photo must leave the stored match as it was if the form is then
  // cancelled.
  expect(photo()).toBe(imageUrl);

  await choose();
  await save(page);
  // The form may close before the address of the photo has been stored, so keep looking. The
  // address contains the ID of the event.
  await expect.poll(photo).toContain(`/events/${eventFixtureId}/`);
});

test('a coach is asked before a reload discards that she has changed a match from home to away', async ({
  page,
  server,
}) => {
  await editMatch(page, server.world);
  const sides = form(page).getByRole('group', { name: 'Home or away' });
  // Takes whichever side isn't selected, so the test works for a home match and for an away match.
  // After the click, this locator would match the opposite button, which is why the name is read
  // first and used for the last check.
  const other = sides.locator('[aria-pressed=false]').first();
  const name = await other.innerText();
  await other.click();
  const asked = page.waitForEvent('dialog');
  await page.evaluate(() => setTimeout(() => location.reload()));
  const question = await asked;
  expect(question.type()).toBe('beforeunload');
  await question.dismiss();
  await expect(sides.getByRole('button', { name, pressed: true })).toBeVisible();
});

test('a coach creates training sessions on three dates, and the team sees them', async ({
  page,
  colleague,
  server,
}) => {
  // The colleague opens the calendar before the sessions exist and never reloads it. The last
  // check can therefore pass only if the new sessions reach an open page.
  await colleague.goto('/app/events');
  await page.goto('/app/events');
  await fillTraining(page, 'Throw-ins');
  await form(page).getByText('Date', { exact: true }).click();
  const picker = page.locator('app-select-dates');
  // The form has suggested a Saturday. The three dates that are selected here replace it.
  const monday = DateTime.now().setZone('Europe/London').plus({ weeks: 1 }).startOf('week');
  // Selects Monday, Wednesday and Friday of next week. Weeks start on Monday in Luxon, so the
  // first date is 1 to 7 days ahead, and none of the three can be today or in the past.
  for (const days of [0, 2, 4]) {
    const name = monday.plus({ days }).toFormat('cccc d MMMM');
    await picker.getByRole('button', { name, exact: true }).click();
  }
  await expect(picker.getByText('3 dates')).toBeVisible();
  // Press the button with the keyboard, because a toast may cover it.
  await picker.getByRole('button', { name: 'Done' }).press('Enter');
  // The form shows one date in full and counts the rest: 3 - 1 = 2.
  await expect(form(page).getByText('and 2 more')).toBeVisible();

  await saveTraining(page);
  await expect(page.getByText('Create 3 training sessions?')).toBeVisible();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(form(page)).toBeHidden();
  // There is one request per session, and only the last asks for the calendar to be published.
  // This happens once for the series, when the other sessions have already been sent.
  const saves = server.received('saveEvent').map(({ fields }) => fields['publishICal']);
  expect(saves).toEqual([false, false, true]);
  await expect(colleague.getByRole('heading', { name: 'Throw-ins' }).first()).toBeVisible();
});

test('the date picker opens at the selected date', async ({ page }) => {
  await page.goto('/app/events');
  await fillTraining(page, 'Throw-ins');
  const picker = page.locator('app-select-dates');
  // A date six months ahead is far down in the picker, so it can be in view on the second opening
  // only if the picker has scrolled to it.
  const inSummer = DateTime.now().setZone('Europe/London').plus({ months: 6 }).toFormat('cccc d MMMM');
  const day = picker.getByRole('button', { name: inSummer, exact: true });
  await form(page).getByText('Date', { exact: true }).click();
  await day.press('Enter');
  const done = picker.getByRole('button', { name: 'Done' });
  // Wait until the button can be used. Otherwise, the Enter key would select the day again.
  await expect(done).toBeEnabled();
  await done.press('Enter');
  await expect(picker).toBeHidden();
  await form(page).getByText('Date', { exact: true }).click();
  // Being visible would prove too little here: a day that is further down the list also counts as
  // visible in Playwright, without being on the screen.
  await expect(day).toBeInViewport();
});

test('the app asks before it replaces a venue’s address with the one that it has found', async ({ page }) => {
  await page.goto('/app/events');
  await fillTraining(page, 'Sea legs');
  await form(page).getByText('Venue', { exact: true }).click();
  await page.getByText('Add a new venue', { exact: true }).click();
  const venue = page.locator('app-edit-new-location');
  const address = venue.getByLabel('Address', { exact: true });
  const thirdLine = venue.getByLabel('Address line 3', { exact: true });
  // Fill in the address before the name. The search for the venue starts when the name field loses
  // the focus, and the app has a reason to ask only if there is already an address by then.
  await thirdLine.fill('By the slipway');
  await address.fill('Behind the harbour wall');
  await venue.getByLabel('Name', { exact: true }).fill('North beach');
  await venue.getByLabel('Name', { exact: true }).blur();
  await expect(venue.getByText('This venue already has an address')).toBeVisible();
  // Until the member answers, the address that they typed must stay untouched.
  await expect(address).toHaveValue('Behind the harbour wall');
  await venue.getByRole('button', { name: 'Replace', exact: true }).click();
  // The address that is found may be in any of these streets.
  await expect(address).toHaveValue(/Ferry Lane|Mill Street|Park Road/);
  // The whole address is replaced. A line that the new address doesn't have is emptied, so that no
  // part of the old address remains.
  await expect(thirdLine).toHaveValue('');

  // The member corrects the postcode. The position of the wrong postcode arrives later, and must not replace the new
  // one.
  let answer = () => {};
  // The function that is passed to a promise runs at once, so `answer` is already the one that
  // releases the promise when the route below is set up.
  const isSlow = new Promise<void>((resolve) => (answer = resolve));
  const asked: string[] = [];
  // Notes each postcode that is looked up and holds back those that begin with AB1 until
  // `answer()` is called. Other requests go on immediately, which allows the answers to arrive in
  // the wrong order.
  await page.route('**/geocode/json?*', async (route) => {
    const code = new URL(route.request().url()).searchParams.get('address') ?? '';
    asked.push(code);
    if (code.startsWith('AB1')) {
      await isSlow;
    }
    await route.fallback();
  });
  const postCode = venue.getByLabel('Postcode', { exact: true });
  await postCode.fill('AB1 1AA');
  await postCode.blur();
  // The first request must be on its way before the postcode is changed. Otherwise there would be
  // no late answer to test.
  await expect.poll(() => asked.length).toBe(1);
  await postCode.fill('AB2 2BB');
  // Start waiting for the response before releasing it, because it could arrive before the next
  // statement.
  const late = page.waitForResponse(/geocode.*AB1/);
  answer();
  await late;
  // Only now does the field lose the focus and cause the second search. If the late answer had
  // overwritten the field, the postcode that is looked up here would be the wrong one.
  await postCode.blur();
  await expect.poll(() => asked.at(-1)).toContain('AB2 2BB');
});

test('two managers edit the same match, and both changes are saved', async ({ page, pageOf, server }) => {
  const other = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  // Both forms must be open before either is saved, so that the second save starts from outdated
  // details. The managers change different fields, and so both changes can be kept.
  await editMatch(page, server.world);
  await editMatch(other, server.world);
  await form(page).getByLabel('Pitch').fill('Pitch 9');
  await form(other).getByLabel('Opponent').fill('Hillside United');
  await save(other);

  // Wait for this message before saving. It shows that the open form has taken over the new
  // opponent, while the pitch that was typed here is still to be saved.
  await expect(form(page).getByText('Somebody else has just changed')).toContainText('Opponent');
  await expect(form(page).getByLabel('Opponent')).toHaveValue('Hillside United');
  await save(page);
  await expect(shown(other, 'Pitch 9')).toBeVisible();
  await expect(shown(other, 'Hillside United')).toBeVisible();
});

test('the browser’s back button closes an open form first, and asks about unsaved changes', async ({
  page,
  server,
}) => {
  // This visit puts the calendar into the browser's history, where the last press of the back
  // button is meant to arrive.
  await page.goto('/app/events');
  await expect(page.getByText('Today, ')).toBeInViewport();
  await editMatch(page, server.world);
  await form(page).getByLabel('Pitch').fill('Pitch 9');
  await page.goBack();
  await page.getByRole('button', { name: 'No', exact: true }).click();
  // While the question is closing, the app ignores the back button.
  await expect(page.getByRole('alertdialog')).toBeHidden();
  await expect(form(page).getByLabel('Pitch')).toHaveValue('Pitch 9');
  // The second press asks again, since the changes are still there. After “Yes”, only the form
  // closes: the page of the match stays, although the back button was used.
  await page.goBack();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(form(page)).toBeHidden();
  await expect(page).toHaveURL(/\/app\/events\/open/);

  // Reload the page while its menu is open. After this, the back button must leave the page at the first press.
  await page.getByRole('button', { name: 'More options' }).click();
  await expect(page.getByText('Edit event', { exact: true })).toBeVisible();
  await page.reload();
  await expect(page.getByRole('button', { name: 'More options' })).toBeVisible();
  await page.goBack();
  // The `$` matters, because the address of the match's page also contains `/app/events`.
  await expect(page).toHaveURL(/\/app\/events$/);
});

test('a coach cancels a match with a reason, and later restores it', async ({ page, server }) => {
  await editMatch(page, server.world);
  await form(page).getByLabel('Pitch').fill('Pitch 8');
  // The first attempt to cancel is refused, and “Try again” sends it once more without the reason
  // having to be typed again.
  server.trouble('cancelEventFixture', { refuse: 'Not now' });
  await form(page).getByRole('button', { name: 'Cancel match' }).click();
  await page.getByPlaceholder('Reason for cancellation').fill('Frozen pitch');
  await page.getByRole('button', { name: 'Confirm', exact: true }).click();
  await expect(page.getByText('Not now')).toBeVisible();
  await expect(page.getByText('The match hasn’t been cancelled')).toBeVisible();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(form(page)).toBeHidden();
  // Cancelling stores the reason together with the pitch that was changed in the same form.
  await expect(shown(page, 'Frozen pitch')).toBeVisible();
  await expect(shown(page, 'Pitch 8')).toBeVisible();

  // Restoring the match also saves the other changes in the form.
  await editMatch(page, server.world);
  await form(page).getByLabel('Pitch').fill('Pitch 9');
  await form(page).getByRole('button', { name: 'Restore match' }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(form(page)).toBeHidden();
  await expect(shown(page, 'Frozen pitch')).toBeHidden();
  await expect(shown(page, 'Pitch 9')).toBeVisible();

  // A match was cancelled. When the coach moves it to the next day, it takes place again.
  const match = nextMatch(server.world);
  const events = eventsOf(server.world)('saltmarsh');
  // Cancels the match directly in the world, as this part is only about what a new date does to a
  // cancelled match.
  events.set(match.eventFixtureId, { ...match, cancelledDate: Date.now(), editedDate: Date.now() });
  await editMatch(page, server.world);
  await form(page).getByText('Date', { exact: true }).click();
  // Adding a day keeps the time on the clock, even when summer time begins or ends in between. The
  // expected start is therefore the same time on the next day and not simply 24 hours later.
  const nextDay = DateTime.fromMillis(match.matchTime).plus({ days: 1 });
  const dates = page.locator('app-select-dates');
  await dates.getByRole('button', { name: nextDay.toFormat('cccc d MMMM'), exact: true }).click();
  const datesDone = dates.getByRole('button', { name: 'Done' });
  await expect(datesDone).toBeEnabled();
  await datesDone.press('Enter');
  await done(page).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(form(page)).toBeHidden();
  const { cancelledDate, matchTime } = nextMatch(server.world);
  // The new date alone has lifted the cancellation: -1 means that the match isn't cancelled.
  expect([cancelledDate, matchTime]).toEqual([-1, nextDay.toMillis()]);
});

test.describe('a member with the right to edit all fixtures', () => {
  test.use({ as: 'Wren Ito' });

  test('creates a match for a team that they don’t manage', async ({ page, server }) => {
    const { world } = server;
    const { addresses } = directoryOf(world);
    const wren = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId);
    const id = wren?.addressId ?? 0;
    // Gives the member the right through their entry in the club's directory, and keeps the other
    // details of the entry. This must happen before the app is opened, so that it starts with the
    // new right.
    addresses.set(id, { ...addresses.get(id), clubAccesses: { access: { clubFixtures: true } } });
    await page.goto('/app/events');
    await openNewEventForm(page);
    await page.locator('app-new-event').getByText('Match', { exact: true }).click();
    // The name of the team may occur more than once in the open dialogs, and the last occurrence
    // is the one to choose.
    await page.locator('ion-modal').getByText('Women’s 2nds', { exact: true }).last().click();
    await page.getByText('One match', { exact: true }).click();
    await form(page).getByLabel('Opponent').fill('Thornbury');
    await save(page);
    await expect(page.getByRole('heading', { name: 'Thornbury' }).first()).toBeVisible();
  });
});
