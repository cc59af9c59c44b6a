/*
 * Walks founders through creating a club, from the email address to the dashboard, and checks the
 * result in server.world. The usual path is signUp, fillDetails, the choice of one or several
 * teams, the name and sport, and then proveNumber, after which the pages for setting up the club
 * follow. The codes for the email address and for the phone both come from the outbox of the
 * world, where lastCode reads the newest letter. A helper therefore has to run after the step that
 * sends its code and before another letter arrives.
 */
import { brandPresets } from '@common/branding';
import type { Locator, Page } from '@playwright/test';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';
import { closePaymentsMenuWheneverItOpens, createClub } from '../new-club';

test.beforeEach(closePaymentsMenuWheneverItOpens);

test('a new person creates a club, and it opens', async ({ page, server }) => {
  await signUp(page, server.world);
  await fillDetails(page, '+44 7700 900767');
  await page.getByRole('radio', { name: 'Several teams under one roof' }).click();
  await next(page);

  // The name and the sport are still missing, so the club can't be created yet.
  await expect(page.getByRole('button', { name: 'Create it' })).toBeDisabled();
  await page.getByLabel('Name', { exact: true }).fill('Saltmarsh');
  // While the name is typed, the app offers an existing club that matches it. The next fill
  // replaces the whole text, so only the second name is used for the new club.
  await expect(page.getByRole('button', { name: 'Saltmarsh Athletic' })).toBeVisible();
  await page.getByLabel('Name', { exact: true }).fill('Riverside Rovers');
  await page.getByRole('radio', { name: 'Rugby' }).click();
  await page.getByRole('button', { name: 'Create it' }).click();
  await page.getByRole('button', { name: 'Wrong number? Change it' }).click();
  // The corrected number is typed in its national form. The app turns the leading 0 into +44,
  // which is how the number appears below and in the stored account.
  await page.getByRole('alertdialog').getByRole('textbox').fill('07700 900777');
  await page.getByRole('button', { name: 'Send a new code' }).click();
  // proveNumber reads the newest letter, so the test first waits until the page shows the new
  // number.
  await expect(page.getByText('+447700900777')).toBeVisible();
  await proveNumber(page, server.world);

  await page.getByLabel('TEAM NAME').first().fill('Fifteen');
  await page.getByLabel('TEAM NAME').first().press('Enter');
  // The keyboard types into whatever has the focus, so this relies on Enter having moved it to a
  // field for a second team.
  await page.keyboard.type('A mistake');
  await next(page);
  // The member goes back to the teams. They already exist in the club, so this changes their names there.
  await page.getByRole('button', { name: 'Back' }).click();
  // This button removes the second team. The list of teams at the end of the test holds neither 'A
  // mistake' nor the old name 'Fifteen'.
  await page.getByRole('button', { name: /A mistake/ }).click();
  await page.getByLabel('TEAM NAME').first().fill('First fifteen');
  await next(page);
  await page.getByRole('button', { name: 'Invite Members Later' }).click();
  await page.getByRole('radio', { name: 'Colours 3' }).click();
  await next(page);
  // A toast says that the details were saved. It must not cover the next heading or the buttons.
  const top = (what: Locator) => what.evaluate((element) => element.getBoundingClientRect().top);
  // The poll keeps its last measurement in saved, for the comparison below. It repeats until the
  // toast lies below the upper edge of the window.
  let saved = 0;
  await expect
    .poll(async () => (saved = await top(page.getByText('We’ve saved your club’s details'))))
    .toBeGreaterThan(0);
  // The toast must start more than 200 pixels below the top of the heading. With the heading at
  // 60, a toast at 250 would fail and one at 270 would pass.
  expect(saved).toBeGreaterThan(200 + (await top(page.getByRole('heading', { name: 'Set up payments' }))));
  await page.getByRole('button', { name: 'Set Up BrivelPay Later' }).click();
  await expect(page).toHaveURL(/\/app\/dashboard/);
  // The founder now completes the rest of her profile.
  await expect(page.getByRole('textbox', { name: 'Full name' })).toHaveValue('Ana Ruiz de la Vega');

  // An array in toMatchObject must have the same length, so this also proves that the first, wrong
  // number wasn't kept beside the new one.
  expect(server.world.personNamed('Ana Ruiz de la Vega').mobiles).toMatchObject([
    { number: '+447700900777' },
  ]);
  // The key of a club is its name in small letters without spaces: 'Riverside Rovers' becomes
  // 'riversiderovers'.
  const club = server.world.clubs.get('riversiderovers');
  expect(club).toMatchObject({
    title: 'Riverside Rovers',
    sportCodeId: 1009,
    branding: { bgColor: '#0b234e' },
  });
  const groups = server.world.teamsOf('riversiderovers').map(({ name, kind }) => [kind, name]);
  expect(groups).toEqual([
    ['group', 'New members'],
    ['team', 'First fifteen'],
  ]);
});

test('a new person starts creating a club from the menu, and continues after entering the code', async ({
  page,
  server,
}) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Menu' }).click();
  await page.getByRole('button', { name: 'Try it' }).click();
  // The test needs no check of its own at the end, because giveAddress waits for the heading of
  // the next step.
  await giveAddress(page, server.world);
});

test('a founder loses the connection and reloads the page, and continues at the same step', async ({
  page,
  server,
  announced,
}) => {
  // This test starts the app three times, so it needs more time.
  test.slow();
  // The aborted request makes the browser report this error, so the pattern is added before
  // anything can fail.
  announced.push(/Failed to load resource/);
  await signUp(page, server.world);
  await fillDetails(page, '+44 7700 900778');
  await page.getByRole('radio', { name: 'Just the one' }).click();
  await next(page);
  await page.getByLabel('Name', { exact: true }).fill('Riverside Rovers');
  await page.getByRole('radio', { name: 'Cricket' }).click();
  // The server creates the club, but the app never gets the answer.
  await page.route(
    '**/Club/Create.do*',
    async (route) => {
      // fetch passes the request on to the server, and abort then hides the answer from the app.
      // With abort alone, no club would exist yet, and the second attempt would prove nothing. The
      // route applies once, so that attempt goes through normally.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await page.getByRole('button', { name: 'Create it' }).click();
  await expect(page.getByText('We couldn’t reach the server.')).toBeVisible();

  await page.reload();
  await expect(page.getByLabel('Name', { exact: true })).toHaveValue('Riverside Rovers');
  await page.getByRole('button', { name: 'Create it' }).click();
  await proveNumber(page, server.world);
  // The club has only one team, so the page with the teams is left out. There is nothing to go back to.
  await expect(page.getByRole('heading', { name: 'Invite members' })).toBeVisible();
  await expect(page.getByRole('button', { name: 'Back' })).toBeHidden();
  await page.getByRole('switch', { name: 'Ask me first' }).click();
  // The switch is on at first, and turning it off stores false. A setting that is still undefined
  // doesn't pass toBe(false), so the poll goes on until the server has the change.
  await expect
    .poll(() => server.world.clubs.get('riversiderovers')?.registrationSettings?.waitingRoom)
    .toBe(false);

  await page.goto('/app/dashboard');
  // Create was sent twice for the same name. Comparing only the beginning of the key also catches
  // a second club stored under a longer key.
  expect([...server.world.clubs.keys()].filter((club) => club.startsWith('riverside'))).toHaveLength(1);
  await expect(page.getByRole('alertdialog')).toContainText('Finish setting up Riverside Rovers?');
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect(page.getByRole('heading', { name: 'Invite members' })).toBeVisible();
  await expect(page.getByRole('switch', { name: 'Ask me first' })).not.toBeChecked();
});

test('a person with an account but no club is always asked to create or join one', async ({
  page,
  server,
}) => {
  await signUp(page, server.world);
  await fillDetails(page, '+44 7700 900005');
  // Going back, and opening either address anew, must lead to the details with the name still
  // filled in. The test can therefore press Next later without typing anything.
  await page.getByRole('button', { name: 'Back' }).click();
  await expect(page.getByLabel('First name')).toHaveValue('Ana');
  for (const address of ['/', '/welcome']) {
    await page.goto(address);
    await expect(page.getByLabel('First name')).toHaveValue('Ana');
  }

  await next(page);
  await page.getByRole('radio', { name: 'Several teams under one roof' }).click();
  await next(page);
  await page.getByLabel('Name', { exact: true }).fill('Riverside Rovers');
  await page.getByRole('radio', { name: 'Rugby' }).click();
  await page.getByRole('button', { name: 'Create it' }).click();
  // The number is accepted on the page with the details and refused only when the club is created.
  // The app then returns to the field for the phone.
  await expect(page.getByText('This phone number belongs to somebody else')).toBeVisible();
  await expect(page.getByLabel('Phone')).toBeVisible();

  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('button', { name: 'Join team' }).first().click();
  await expect(page.getByPlaceholder('Name of your club')).toBeVisible();
});

test('a new person who has followed a link to free drills gets them after creating a club', async ({
  page,
  server,
}) => {
  await page.goto('/welcome?freeFolderCode=cricketPack');
  await expect(page.getByText('13 FREE cricket drills').first()).toBeVisible();
  // signUp can't be used here, because it opens /welcome again without the code of the drills in
  // the address.
  await giveAddress(page, server.world);
  await fillDetails(page, '+44 7700 900779');
  await page.getByRole('radio', { name: 'Several teams under one roof' }).click();
  await next(page);
  await page.getByLabel('Name', { exact: true }).fill('Riverside Rovers');
  await page.getByRole('radio', { name: 'Cricket' }).click();
  await page.getByRole('button', { name: 'Create it' }).click();
  await proveNumber(page, server.world);
  await page.getByRole('button', { name: 'Customise Later' }).click();
  await expect(page).toHaveURL(/\/app\/dashboard/);
  // The app shows both the profile and the drills. Either of them may come first.
  const drills = page.getByText('FREE Cricket Drills').first();
  const profile = page.getByRole('heading', { name: 'Complete your profile' });
  // Both may be visible at once, and a locator that matches two elements would fail, hence first.
  // The wait is needed because isVisible below answers immediately.
  await expect(profile.or(drills).first()).toBeVisible();
  if (await profile.isVisible()) {
    await completeProfile(page);
  }
  await expect(drills).toBeVisible();
});

test('a founder uses the colours of the club’s website for the app', async ({
  pageOf,
  server: { world },
}) => {
  const code = await createClub(world);
  // Give the club the grey colours with which new clubs start.
  const { bgColor, textColor, highlight } = brandPresets[0]!;
  // Starting from known colours shows that the ones checked at the end were taken from the
  // website.
  Object.assign(world.clubs.get(code)!.branding, { bgColor, textColor, highlight });
  const { userAccountId } = world.personNamed('Marta López');
  const attributeId = world.nextId('attribute');
  const { dravoVoucherId } = world.clubs.get(code)!;
  const [created, edited] = [Date.now(), Date.now()];
  const mark = {
    attributeId,
    userAccountId,
    dravoVoucherId,
    created,
    edited,
    name: 'newClubSetup',
    value: '2',
  };
  // The mark must be stored before the page opens, so that the dashboard finds it when it loads
  // and offers to continue the setup.
  actionsAndAttributesOf(world).attributes.set(attributeId, mark);
  const page = await pageOf('Marta López', code);
  await page.goto('/app/dashboard');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('button', { name: 'Use the colours of our website' }).click();
  const question = page.getByRole('alertdialog');
  await question.getByRole('textbox').fill('https://www.littlemarlow.example');
  await question.getByRole('button', { name: 'Continue' }).click();
  const colours = page.locator('app-colours');
  await expect(colours.getByText('From your website')).toBeVisible();
  await colours.getByRole('button', { name: 'Done' }).click();
  await next(page);
  await expect(page.getByRole('heading', { name: 'Set up payments' })).toBeVisible();
  const colour = { bgColor: '#0a6b70', highlight: '#ffce00', textColor: '#ffffff' };
  // The heading for payments has appeared by now, so the step with the colours is finished when
  // the stored branding is read.
  expect(world.clubs.get(code)?.branding).toMatchObject(colour);
});

/**
 * Fills in only the gender and the date of birth. The form has to be open already, with the name
 * in place from signing up.
 */
async function completeProfile(page: Page) {
  await page.locator('ion-select').click();
  await page.getByRole('radio', { name: 'Female' }).click();
  await page.getByLabel('Day', { exact: true }).selectOption('12');
  await page.getByLabel('Month', { exact: true }).selectOption('June');
  await page.getByLabel('Year', { exact: true }).selectOption('1984');
  await page.getByRole('button', { name: 'Continue' }).click();
}

async function signUp(page: Page, world: World) {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Create a club' }).first().click();
  await giveAddress(page, world);
}

/**
 * Expects the form for signing up to be open. The focus is awaited because the digits go to
 * whichever element has it. No button is pressed after the code: the last digit submits it.
 */
async function giveAddress(page: Page, world: World) {
  await page.getByLabel('Email').fill('ana@people.example');
  await page.getByRole('button', { name: 'Sign Up' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(lastCode(world));
  await expect(page.getByRole('heading', { name: 'Your details' })).toBeVisible();
}

async function fillDetails(page: Page, phone: string) {
  await page.getByLabel('First name').fill('Ana');
  await page.getByLabel('Last name').fill('Ruiz de la Vega');
  await page.getByLabel('Phone').fill(phone);
  // The country follows from the +44 at the start of the number, so callers have to pass an
  // international number of that kind.
  await expect(page.getByRole('button', { name: 'Country England' })).toBeVisible();
  await next(page);
}

async function proveNumber(page: Page, world: World) {
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(lastCode(world));
}

/**
 * Without exact, the name would also match any button whose label merely contains 'next'.
 */
async function next(page: Page) {
  await page.getByRole('button', { name: 'Next', exact: true }).click();
}

/**
 * Takes the first five digits in a row from the newest letter: 'Your code is 48213' gives '48213'.
 * An empty outbox or a letter without such digits gives 'no code', which then fails as a wrong
 * code on the page.
 */
function lastCode({ outbox }: World): string {
  return /\d{5}/.exec(outbox.letters.at(-1)?.text ?? '')?.[0] ?? 'no code';
}
