/*
 * Imports a list of matches from a CSV file through the app and compares the result with the
 * events in the server's world. The lists are built when the module loads, with dates relative to
 * today, so that the matches lie in the future. The single test is one long sequence in which each
 * part needs the calendar that the part before has left: a first import, a changed list, a deleted
 * match, and a last import that is left without a question.
 */
import { MINUTE_MS } from '@common/time';
import { eventsOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';
import { openNewEventForm } from './new-training';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * For the checks that wait until a whole list has been saved, one match after another or together,
 * which can take longer than the usual limit.
 */
const late = { timeout: 30_000 };
/** Returns the date of a Saturday, such as 14/11/2026. `week` is the number of weeks from now. */
const saturday = (week: number) => {
  // Goes to the Saturday of the current week, counted from Sunday, and then adds the weeks. On a
  // Wednesday (day 3), `saturday(1)` adds 7 + 6 - 3 = 10 days. Week 1 is thus 7 to 13 days ahead
  // and never in the past. `setDate` carries over into the next month by itself.
  const day = new Date();
  day.setDate(day.getDate() + 7 * week + 6 - day.getDay());
  return day.toLocaleDateString('en-GB');
};
/**
 * Besides an ordinary match, the rows hold the awkward cases: a day that doesn't exist (31
 * February), a time that isn't known yet, a repetition of the first match, and a match between two
 * other clubs. Some rows also have fewer fields than the header.
 */
const season = [
  'Date;Time;Home Team;Away Team;Where;Official;Kit',
  `${saturday(1)};15:00;Saltmarsh;Quay Street;;J. Smith;Red`,
  `31/02/${new Date().getFullYear() + 1};14:00;Lower Tansy;Saltmarsh;Harbour Field`,
  `${saturday(3)};TBC;Saltmarsh;Mill Lane;`,
  `${saturday(1)};15:00;Saltmarsh;Quay Street;`,
  `${saturday(4)};14:00;Oxley;Mill Lane;`,
].join('\n');
/**
 * Compared with the first list, only the sides of the Quay Street match differ. The Mill Lane
 * match is the same, so it must not be reported as a change.
 */
const swapped = [
  'Date;Time;Home Team;Away Team',
  `${saturday(1)};15:00;Quay Street;Saltmarsh`,
  `${saturday(3)};TBC;Saltmarsh;Mill Lane`,
].join('\n');

test('an administrator imports a season’s matches from a spreadsheet, and later a list with changes', async ({
  page,
  server,
  isMobile,
}) => {
  await page.goto('/app/events');
  await openNewEventForm(page);
  await page.locator('app-new-event').getByText('Match', { exact: true }).click();
  await page.locator('app-choose-teams').getByText('Under 12 Otters', { exact: true }).click();
  await page.getByText('Import matches', { exact: true }).click();
  // On a phone, the app only refers the administrator to a computer, so the test ends here.
  if (isMobile) {
    await expect(page.getByText(/desktop|computer/i).last()).toBeVisible();
    return;
  }

  // Start waiting before the click that opens the file chooser, otherwise the event could be
  // missed. The promise is awaited only when the file is handed over.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose where to import your matches from' }).click();
  await page.getByRole('button', { name: 'Upload File' }).click();
  await (await chooser).setFiles({ name: 'season.csv', mimeType: 'text/csv', buffer: Buffer.from(season) });
  const question = page.getByRole('alertdialog');
  await question.getByRole('button', { name: 'Ok' }).click();

  // The table may be wider than the screen, but the button for the row's options is always visible.
  await page.getByRole('button', { name: 'Options for row 5' }).click();
  await page.locator('app-save-fixs-import-options').getByText('Delete', { exact: true }).click();
  const next = page.getByRole('button', { name: 'Next step' });
  await next.click();
  // The app asks about the columns that it doesn't recognise, one for each press of “Next step”:
  // Where becomes the venue, Official becomes notes, and Kit is dropped. The order must follow the
  // header of the list. The last press leads on to the question after the loop.
  for (const kind of ['Venue / Location', 'Notes', 'Delete Column Kit']) {
    await question.getByRole('radio', { name: kind }).click();
    await question.getByRole('button', { name: 'Ok' }).click();
    await next.click();
  }
  await question.getByRole('button', { name: 'Set', exact: true }).click();
  await question.getByText('Match All Data').waitFor();
  await question.getByRole('button', { name: 'Ok' }).click();
  // Of the five rows, one has been deleted and the one with 31 February can't be used yet, which
  // leaves three.
  await expect(page.getByText('3 matches ready, 0 in the calendar.')).toBeVisible();

  await page.getByRole('button', { name: 'Correct', exact: false }).first().click();
  await question.getByRole('textbox').fill(saturday(5));
  await question.getByRole('button', { name: 'Ok' }).click();
  await expect(page.getByText('4 matches ready, 0 in the calendar.')).toBeVisible();

  await page.getByText('Match fee', { exact: true }).click();
  await page.locator('app-choose-product').getByText('Junior match fee', { exact: true }).click();
  await page.locator('app-choose-product').getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByText('Allow Check-in from Event', { exact: true }).click();
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  const meeting = page.getByLabel('How many minutes before the start should people meet?');
  await expect(meeting).toHaveValue('45');
  await meeting.fill('20');

  // The refusal hits the first attempt only. Afterwards the button still offers four matches, so
  // nothing counts as saved and the same step can be repeated.
  server.trouble('saveEvent', { refuse: 'Not today' });
  await page.getByRole('button', { name: 'Save 4 matches' }).click();
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('Not today')).toBeVisible();
  await page.getByRole('button', { name: 'Save 4 matches' }).click();
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('All matches are in the calendar.')).toBeVisible(late);
  // Four rows were saved, but three matches are expected, because the match against Quay Street is
  // in the list twice. The names are in alphabetical order to agree with the sorted result.
  const opponents = ['Lower Tansy', 'Mill Lane', 'Quay Street'];
  const made = [...eventsOf(server.world)('saltmarsh').values()].filter(({ opponent }) =>
    opponents.includes(opponent),
  );
  expect(made.map(({ opponent }) => opponent).sort()).toEqual(opponents);
  // The fee and the check-in setting were chosen once for the whole list, and must be on each
  // match that was created.
  for (const { stripeProductIds, responseOptions } of made) {
    expect([stripeProductIds?.length, responseOptions?.kestroFromEvent]).toEqual([1, true]);
  }

  // For a start at 15:00, the meeting time is 14:40. If the match weren't found, `undefined` would
  // be compared with a negative number, so the check would fail and not pass by accident.
  const timed = made.find(({ opponent }) => opponent === 'Quay Street');
  expect(timed?.meetTime).toBe((timed?.matchTime ?? 0) - 20 * MINUTE_MS);

  // The league has changed one of the matches: the home team now plays away.
  const again = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Import more matches' }).click();
  await page.getByRole('button', { name: 'Upload File' }).click();
  await (await again).setFiles({ name: 'again.csv', mimeType: 'text/csv', buffer: Buffer.from(swapped) });
  await question.getByRole('button', { name: 'Ok' }).click();
  await next.click();
  await question.getByRole('button', { name: 'Set', exact: true }).click();
  await page.getByRole('button', { name: 'Save 2 matches' }).click();
  // The question names the old and the new details of a match that is already in the calendar, and
  // leaves out matches that haven't changed.
  await expect(question).toContainText(/Quay Street: .*, 15:00, Home → .*, 15:00, Away/);
  await expect(question).not.toContainText('Mill Lane');
  await question.getByRole('button', { name: 'Use the details from the list' }).click();
  await question.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('1 match has changed in the calendar')).toBeVisible(late);
  const [match] = made.filter(({ opponent }) => opponent === 'Quay Street');
  // The ID comes from the first import. Finding the new side under this ID shows that the existing
  // event was changed, and not replaced by a second one.
  expect(eventsOf(server.world)('saltmarsh').get(match!.eventFixtureId)?.homeFixture).toBe('Away');

  // The administrator deletes an imported match. Its row in the table can then be imported again.
  await page.getByRole('button', { name: 'See vs Quay Street' }).click();
  await page.getByRole('button', { name: 'More options' }).click();
  await page.getByText('Edit event', { exact: true }).click();
  await page.getByRole('button', { name: 'Delete match' }).click();
  await question.getByRole('button', { name: 'Continue' }).click();
  await question.getByRole('button', { name: 'Delete', exact: true }).click();
  await expect(page.getByText('1 match ready, 1 in the calendar.')).toBeVisible();

  // All matches in the table are now in the calendar. So the app doesn't ask for confirmation when the administrator
  // leaves.
  await page.getByRole('button', { name: 'Save 1 match' }).click();
  const last = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Import more matches' }).click();
  await page.getByRole('button', { name: 'Upload File' }).click();
  await (await last).setFiles({ name: 'last.csv', mimeType: 'text/csv', buffer: Buffer.from(swapped) });
  await question.getByRole('button', { name: 'Ok' }).click();
  await next.click();
  await question.getByRole('button', { name: 'Set', exact: true }).click();
  const options = page.locator('app-save-fixs-import-options');
  // Saves a single row from its options. One row then remains ready, and deleting it from the
  // table leaves nothing unsaved. The link to the chats must therefore work at once, as an open
  // question would keep the page where it is.
  await page.getByRole('button', { name: 'Options for row 2' }).click();
  await options.getByText('Save', { exact: true }).click();
  await expect(page.getByText('1 match ready, 1 in the calendar.')).toBeVisible();
  await page.getByRole('button', { name: 'Options for row 1' }).click();
  await options.getByText('Delete', { exact: true }).click();
  await page.getByRole('link', { name: 'Chats' }).click();
  await expect(page).toHaveURL(/\/app\/chats/);
});
