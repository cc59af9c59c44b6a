/*
 * Plays two family registrations through the browser as a phone user, and compares the outcome
 * with the records in the test server's world. Each test first changes that world directly,
 * because the teams, the questions or the invited child must exist before the page loads. The
 * helpers at the end operate the form: child builds on fill and next, while back also waits for
 * the page it returns to. They act on whichever step is open, so their order has to follow the
 * form.
 */
import type { Page } from '@playwright/test';
import { labelsOf } from '../../apps/server/src/contacts/records';
import { createClubOption, questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

const email = 'family@people.example';

test('a family of four with one email address joins two teams, and changes its details on the way', async ({
  page,
  server: { world },
  isMobile,
}) => {
  test.skip(!isMobile, 'This family uses a phone.');
  // Triples the time limit, because this one journey covers registration, answers, payment and the
  // request to the club.
  test.slow();
  openTeams(world, ['Under 12 Otters', 'Under 14 Herons']);
  askMore(world, ['School', 'Shirt size', 'Boot size', 'Which foot?', 'Who picks them up?']);
  await page.goto('/club/register/saltmarsh');
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('button', { name: 'I’m joining' }).click();
  await fill(page, { 'First name': 'Ana', 'Last name': 'Ruiz', Email: email });
  await next(page);
  await page.getByRole('button', { name: 'No, I’m the one joining' }).click();
  // The mother has answered wrongly, because she doesn't play herself. She goes back to correct this.
  await back(page, 'About you');
  await next(page);
  await page.getByRole('button', { name: 'Yes, I’m registering them' }).click();
  await fill(page, { 'Relation to player': 'Mother' });
  await next(page);
  await child(page, 'Leo', 11, 'Under 12 Otters');
  // Three steps back lead to the first page, and the two calls of next below return to the list of
  // players. The relation typed earlier must survive this round trip.
  for (const heading of ['Who’s going to play?', 'Your details', 'About you']) {
    await back(page, heading);
  }
  await next(page);
  await expect(page.getByLabel('Relation to player')).toHaveValue('Mother');
  await next(page);
  await page.getByRole('button', { name: 'Add player' }).click();
  await child(page, 'Tom', 12, 'Under 12 Otters');
  // This child isn't in the family, so the mother removes him.
  await page.getByRole('button', { name: 'Remove Tom' }).click();
  // The name has to match exactly, because “Remove Tom” also contains “Remove”.
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByRole('button', { name: 'Add player' }).click();
  await child(page, 'Mia', 13, 'Under 14 Herons');
  await page.getByRole('button', { name: 'Add guardian' }).click();
  await fill(page, { 'First name': 'Joe', 'Last name': 'Ruiz', Email: email, Mobile: '07911123456' });
  await fill(page, { 'Relation to player': 'Father' });
  await next(page);
  // Leo, Mia and Joe were all entered with Ana's address, but the text is expected exactly twice.
  // Joe is the one who also has a mobile number.
  await expect(page.getByText('Contacted through Ana')).toHaveCount(2);
  await page.getByRole('button', { name: 'Confirm' }).click();

  for (const name of ['Leo', 'Mia']) {
    await expect(page.getByText(`You’re answering for ${name}.`)).toBeVisible();
    await fill(page, {
      'Medical conditions and allergies': 'None',
      'Emergency contact number': '07700 900123',
    });
    // Labels match by substring, so without the exact option this would also find “Emergency
    // contact number”, and Playwright refuses to fill two fields.
    await page.getByLabel('Emergency contact', { exact: true }).fill('Joe');
    await next(page);
    await page.getByRole('radio', { name: 'A friend' }).click();
    await next(page);
    // Two of the five questions from askMore get an answer. The other three stay empty, and the
    // answers can still be sent.
    await fill(page, { School: 'Marsh Lane', 'Shirt size': 'M' });
    await page.getByRole('button', { name: 'Send answers' }).click();
  }

  await expect(page.getByRole('heading', { name: 'Pay to join' })).toBeVisible();
  await expect(page.getByText('Junior membership')).toHaveCount(2);
  await page.getByRole('button', { name: 'Pay later' }).click();
  await page.getByLabel('Your message to the club').fill('We live next door.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByText('The club has received your request.')).toBeVisible();

  // Reduces each member named Ruiz to first name, email, number of mobiles, number of guardians
  // and team names. Other members yield an empty array, which flatMap drops, so a Ruiz who was in
  // the club beforehand would break the comparison.
  const family = world.members('saltmarsh').flatMap((member) => {
    const { firstName, lastName, email, mobiles } = world.accounts.get(member.userAccountId)!;
    const teams = member.roles.map(({ teamId }) => world.teams.get(teamId)?.name);
    return lastName === 'Ruiz'
      ? [[firstName, email, mobiles.length, member.guardianIds.length, ...teams]]
      : [];
  });
  const both = ['Under 12 Otters', 'Under 14 Herons'];
  // The comparison depends on the order: guardians come before players. The shared address is
  // stored for Ana alone, each child has two guardians, and both parents are in the teams of both
  // children. Tom must not appear.
  expect(family).toEqual([
    ['Ana', email, 0, 0, ...both],
    ['Joe', '', 1, 0, ...both],
    ['Leo', '', 0, 2, both[0]],
    ['Mia', '', 0, 2, both[1]],
  ]);
});

test('a father opens his child’s invitation, adds himself, and then uses the app as himself', async ({
  pageOf,
  server: { world },
  isMobile,
}) => {
  test.skip(!isMobile, 'This family uses a phone.');
  // Counts back from the current year, so Ada is ten or eleven whenever the test runs. In 2030,
  // this gives 01/02/2019.
  const dob = `01/02/${new Date().getFullYear() - 11}`;
  // The club has added the child with the email address of her father.
  const ada = world.addAccount({ firstName: 'Ada', lastName: 'Ruiz', gender: 'female', email, dob });
  const [otters] = labelsOf(world, 'saltmarsh').filter(({ name }) => name === 'Under 12 Otters');
  // The inner call runs first: Ada joins the club, and its result is what gets assigned to the
  // team.
  world.assignToTeam(world.joinClub('saltmarsh', ada.userAccountId), otters!.contactLabelId, 'Player');
  const page = await pageOf('Ada Ruiz', 'saltmarsh');
  await page.goto('/app/dashboard');
  await expect(page.getByRole('heading', { name: 'Who looks after Ada?' })).toBeVisible();
  await page.getByRole('button', { name: 'Add guardian' }).click();
  await fill(page, { 'First name': 'Dan', 'Last name': 'Ruiz', Email: email, Mobile: '07911123456' });
  await fill(page, { 'Relation to player': 'Father' });
  await next(page);
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('Added to your family')).toBeVisible();
  // Dan's account is created by the registration, so he can be looked up only after the page has
  // confirmed it.
  const dan = world.personNamed('Dan Ruiz').userAccountId;
  // The device was signed in as Ada and must now hold Dan's id. Local storage keeps text, hence
  // the conversion.
  expect(await page.evaluate(() => localStorage['brivel.userAccountId'])).toBe(String(dan));
  expect(world.membership('saltmarsh', dan)?.waiting).toBeUndefined();
});

/** Lets new members choose these teams in the registration form. */
function openTeams(world: World, names: string[]) {
  for (const label of labelsOf(world, 'saltmarsh')) {
    if (names.includes(label.name)) {
      label.displayRegistration = true;
    }
  }
}

function askMore(world: World, titles: string[]) {
  // This is the club's own list, not a copy, so pushing to it changes what the server offers. The
  // club must already have a list.
  const own = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh')!;
  const { dravoVoucherId } = world.clubs.get('saltmarsh')!;
  for (const title of titles) {
    const registrationOptionId = world.nextId('registrationOption');
    own.push({
      registrationOptionId,
      dravoVoucherId,
      tag: 'General',
      title,
      type: 'TEXT',
      newRegistrations: false,
      clubOption: createClubOption(dravoVoucherId, registrationOptionId, { orderIndex: own.length }),
      value: null,
    });
  }
}

/**
 * Fills in one player and leaves the page with next, so callers must not press it again. The age
 * is the one reached in the current year: for 11 in 2030, the year 2019 is selected.
 */
async function child(page: Page, firstName: string, age: number, team: string) {
  await fill(page, { 'First name': firstName, 'Last name': 'Ruiz', Email: email });
  const birthday = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await birthday.nth(0).selectOption('5');
  // Chooses by position, counted from zero, so this is the fourth entry of the list.
  await birthday.nth(1).selectOption({ index: 3 });
  await birthday.nth(2).selectOption(String(new Date().getFullYear() - age));
  await page.locator('ion-select', { hasText: 'Club Section' }).click();
  await page.getByRole('checkbox', { name: team }).click();
  await page.getByRole('button', { name: 'OK' }).click();
  await next(page);
}

async function fill(page: Page, fields: Record<string, string>) {
  // Fields are filled in the order in which the caller lists them, and fill replaces any text that
  // is already there.
  for (const [label, text] of Object.entries(fields)) {
    await page.getByLabel(label).fill(text);
  }
}

async function next(page: Page) {
  await page.getByRole('button', { name: 'Next', exact: true }).click();
}

async function back(page: Page, heading: string) {
  // A dialog with its own back button may still be closing. Use the button of the page.
  await page.locator('app-create-profile').getByRole('button', { name: 'Back', exact: true }).click();
  // Waiting here lets a caller go back several times in a row. Otherwise, the next press could
  // still hit the page that is being left.
  await expect(page.getByRole('heading', { name: heading })).toBeVisible();
}
