/*
 * Runs the registration form from its various entrances: a team's link, the club's own page and a
 * team code. Visitors who aren't signed in go through terms, privacy and contact details first,
 * while the signed-in members and parents start with a known name. Several tests change the
 * server's world before they open a page and read it again afterwards, so they check the stored
 * members as well as the screen. Others interrupt the form with reloads, the Back button or a lost
 * answer, and expect it to carry on without loss or duplicates. The helpers at the end fill in the
 * parts that several tests share, and each leaves the form on the step that its caller continues
 * with.
 */
import type { Locator, Page } from '@playwright/test';
import { labelsOf } from '../../apps/server/src/contacts/records';
import { formCompletionTimesOf } from '../../apps/server/src/registration/form-completion';
import { expect, test } from '../journey';

test('a mother registers her child with a team’s link, and waits for the club to accept them', async ({
  page,
  server,
}) => {
  const { world } = server;
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  // The path holds the team's id in base 29, so an id of 60 is written as “22” (2 × 29 + 2).
  await page.goto(`/club/team/${team.teamId.toString(29)}`);
  await page.getByRole('button', { name: 'Join now' }).click();
  await beginAsMother(page);
  await expect(page.getByRole('heading', { name: 'Who’s going to play?' })).toBeVisible();
  // Going back from the child's step must show the relation that was typed before. An empty field
  // here would mean that the form had dropped it.
  await page.goBack();
  await expect(page.getByLabel('Relation to player')).toHaveValue('Mother');
  await next(page);
  await page.getByLabel('First name').fill('Leo');
  await page.getByLabel('Last name').fill('Ruiz');
  const birthday = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await birthday.nth(0).selectOption('5');
  await birthday.nth(1).selectOption({ index: 3 });
  // In 2030 this selects 2019, so Leo turns 11 in the current year, whatever day the test runs on.
  await birthday.nth(2).selectOption(String(new Date().getFullYear() - 11));
  // Somebody in the club already has this number.
  await page.getByLabel('Mobile').fill('07700900124');
  await next(page);
  await page.getByRole('button', { name: 'No, Leo doesn’t need an account' }).click();
  // Leo's details are submitted a second time after going back. The form has to update the entry
  // it already has, and the count of 1 below would fail if it added another Leo.
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await next(page);
  await expect(page.getByText('Leo Ruiz')).toHaveCount(1);
  await page.getByRole('button', { name: 'Confirm' }).click();

  await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
  await page.getByLabel('Medical conditions and allergies').fill('None');
  await page.getByLabel('Emergency contact', { exact: true }).fill('Ana');
  await page.getByLabel('Emergency contact number').fill('07700 900123');
  await next(page);
  await page.getByRole('button', { name: 'Send answers' }).click();

  await page.getByRole('button', { name: 'Pay later' }).click();
  await expect(page.getByRole('heading', { name: 'Add a request message' })).toBeVisible();
  // The child is looked up while the request message is still open, so the registration must
  // already be stored by then, with this team as the one role.
  const child = world
    .members('saltmarsh')
    .find(({ userAccountId }) => world.accounts.get(userAccountId)?.firstName === 'Leo');
  expect(child?.roles.map(({ teamId }) => teamId)).toEqual([team.teamId]);
  await page.getByLabel('Message for Leo').fill('He is quick.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByText('The club has received your request.')).toBeVisible();
});

test('a new member reloads the page, and doesn’t have to accept the terms again', async ({ page }) => {
  await page.goto('/club/register/saltmarsh');
  // While one step replaces the other, the document contains both. Use the button of the new one.
  const goOn = page.getByRole('button', { name: 'Continue' }).last();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  // The reload comes between ticking the box and continuing. Continuing straight afterwards works
  // only if the tick was kept.
  await page.reload();
  await goOn.click();
  // A disabled button shows that the privacy step has arrived with its own box still empty. It
  // also keeps the test from ticking a box before the step has changed.
  await expect(goOn).toBeDisabled();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await page.reload();
  await goOn.click();
  await expect(page.getByRole('button', { name: 'I’m joining' })).toBeVisible();
});

test('a new member registers with the keyboard, and the focus starts at the heading of each step', async ({
  page,
}) => {
  await page.goto('/club/register/saltmarsh');
  const enter = async (button: Locator) => {
    // Unlike click(), press() doesn't wait until a button is enabled. Without this check, Enter
    // could reach a disabled button and do nothing.
    await expect(button).toBeEnabled();
    await button.press('Enter');
  };
  const goOn = page.getByRole('button', { name: 'Continue' }).last();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).press('Space');
  await enter(goOn);
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).press('Space');
  await enter(goOn);
  await enter(page.getByRole('button', { name: 'I’m joining' }));
  // Focus at the level 1 heading lets a screen reader start at the top of the new step. The checks
  // below also make sure that a step has arrived before its fields are used.
  const heading = (name: string) => page.getByRole('heading', { level: 1, name });
  const press = (name: string) => enter(page.getByRole('button', { name, exact: true }));
  await page.getByLabel('First name').fill('Ana');
  await page.getByLabel('Last name').fill('Ruiz');
  await page.getByLabel('Email').fill('ana@people.example');
  // Some people have no mobile phone, so a landline is allowed.
  await page.getByLabel('Mobile').fill('020 7946 0123');
  await expect(page.getByText('That’s a landline')).toBeVisible();
  await press('Next');
  await press('No, I’m the one joining');
  await expect(heading('Your details')).toBeFocused();
  const birthday = page.getByRole('group', { name: 'Date of birth' });
  await birthday.getByLabel('Day').selectOption('5');
  await birthday.getByLabel('Month').selectOption({ index: 3 });
  await birthday.getByLabel('Year').selectOption('1990');
  await press('Next');
  await expect(heading('Is everything correct?')).toBeFocused();
  await press('Confirm');
  await expect(heading('Medical Information & Consent')).toBeFocused();
  await page.getByLabel('Medical conditions and allergies').fill('None');
  await page.getByLabel('Emergency contact', { exact: true }).fill('Eva');
  await page.getByLabel('Emergency contact number').fill('07700 900123');
  await press('Next');
  await expect(heading('Member Information')).toBeFocused();
});

test('a new member corrects a postcode, and chooses another address', async ({ page }) => {
  await page.goto('/club/register/saltmarsh');
  // The same locator serves both steps, because it's looked up again at each click.
  const goOn = page.getByRole('button', { name: 'Continue' }).last();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await goOn.click();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await goOn.click();
  await page.getByRole('button', { name: 'I’m registering a child or dependant' }).click();
  await page.getByLabel('First name').fill('Ana');
  await page.getByLabel('Last name').fill('Ruiz');
  await page.getByLabel('Email').fill('ana@mail.example');
  await next(page);
  const postcode = page.getByLabel('Postcode');
  for (const [typed, found] of [
    ['CM9 5AA', '2 Marsh Lane'],
    ['CM9 5AB', '4 Marsh Lane'],
  ] as const) {
    await postcode.fill(typed);
    const again = page.getByRole('button', { name: 'Find the address by postcode' });
    // For the first postcode the addresses can be chosen without pressing the button. Once an
    // address has been filled in, the second postcode needs an explicit search, or the test would
    // look for “4 Marsh Lane” in the wrong list.
    if (typed === 'CM9 5AB') {
      await again.click();
    }
    await page.locator('ion-select', { hasText: 'Select address' }).click();
    await page.getByRole('radio', { name: new RegExp(found) }).click();
    await page.getByRole('button', { name: 'OK' }).click();
    // The option is matched by part of its text, but the field must contain exactly this line. On
    // the second pass it must therefore have replaced “2 Marsh Lane”.
    await expect(page.getByLabel('Address line 1')).toHaveValue(found);
  }
});

test('a new member goes back and forth in a club without a privacy notice, and keeps what she has typed', async ({
  page,
}) => {
  // An empty list of options leaves the club without a privacy notice, so the terms lead straight
  // to the question of who is joining. The route has to be in place before the page is opened, or
  // the real list could arrive first.
  await page.route('**/Club/RegistrationOptions.do*', (route) => route.fulfill({ json: [] }));
  await page.goto('/club/register/saltmarsh');
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  const start = page.getByRole('button', { name: 'I’m joining' });
  await expect(start).toBeVisible();
  // While a page moves in, the previous one still has its own button.
  const back = page.getByRole('button', { name: 'Back', exact: true }).last();
  await back.click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await start.click();
  await page.getByLabel('First name').fill('Ana');
  // The name is typed under one choice and expected under the other, so it mustn't be tied to the
  // answer about who is joining.
  await back.click();
  await page.getByRole('button', { name: 'I’m registering a child or dependant' }).click();
  await expect(page.getByLabel('First name')).toHaveValue('Ana');
});

test('a mother registers two children on a bad connection, and nobody is registered twice', async ({
  page,
  server,
  announced,
}) => {
  // This triples the time limit, since the test fills in several forms and reloads twice.
  test.slow();
  // The browser logs this message when the request further down is aborted, so the pattern is
  // registered before that can happen.
  announced.push(/Failed to load resource/);
  const { world } = server;
  // New members can't choose this team in the registration form. They need this link.
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  await page.goto(`/welcome/joinTeam/${team.teamId.toString(29)}`);
  await beginAsMother(page);
  await child(page, 'Leo');
  await page.getByRole('button', { name: 'Add player' }).click();
  await page.getByLabel('First name').fill('Mia');
  const birthday = page.getByRole('group', { name: 'Date of birth' });
  await birthday.getByLabel('Day').selectOption('5');
  // Tab moves the focus out of the list, as a person would do. The date of birth stays incomplete,
  // with a day but no month or year.
  await page.keyboard.press('Tab');
  // The battery dies, so the app can’t store anything when the page is closed. The form must keep its content.
  await page.evaluate(() => {
    // This copy is taken while the page is still open, so it holds just what the app has stored up
    // to now.
    const storedValues = { ...sessionStorage };
    const undoChanges = () => {
      sessionStorage.clear();
      Object.assign(sessionStorage, storedValues);
    };
    // Listeners on the same target run in the order in which they were added. These come after the
    // ones that the app added while loading, so they also undo what the app writes at the last
    // moment. Both events are covered because an app may save on either of them.
    addEventListener('pagehide', undoChanges);
    document.addEventListener('visibilitychange', undoChanges);
  });
  // Session storage survives a reload in the same tab. Mia's name and day can therefore come back
  // only if the form stored them while they were being entered.
  await page.reload();
  await expect(page.getByLabel('First name')).toHaveValue('Mia');
  await expect(birthday.getByLabel('Day')).toHaveValue('5');
  await page.getByRole('button', { name: 'Back', exact: true }).click();

  // The server registers the first child, but the app never gets the answer.
  await page.route(
    '**/Club/SaveRegistration.do*',
    async (route) => {
      // The request really reaches the server here, and the abort then hides the answer from the
      // page. Aborting without fetching would test a request that never arrived, which can't cause
      // duplicates.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('We couldn’t reach the server.')).toBeVisible();
  // Leo is already registered on the server, but the app has seen an error. The route worked for
  // one request, so the next Confirm gets its answer and sends the family again, now with Mia.
  await page.getByRole('button', { name: 'Add player' }).click();
  await child(page, 'Mia');
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
  await page.getByLabel('Medical conditions and allergies').fill('Nuts');
  // The reload hits the questions halfway. The form must return to the same child with the unsent
  // answer still in its field.
  await page.reload();
  await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
  await expect(page.getByLabel('Medical conditions and allergies')).toHaveValue('Nuts');

  // Each member named Ruiz becomes one row with the first name and the ids of their teams, and the
  // empty array drops everybody else. With a team id of 7, the rows are ['Ana', 7], ['Leo', 7] and
  // ['Mia', 7]. A second Leo would add a row, and a second role would lengthen one, so the
  // comparison below catches both.
  const family = world.members('saltmarsh').flatMap(({ userAccountId, roles }) => {
    const { firstName, lastName } = world.accounts.get(userAccountId)!;
    return lastName === 'Ruiz' ? [[firstName, ...roles.map(({ teamId }) => teamId)]] : [];
  });
  expect(family).toEqual(['Ana', 'Leo', 'Mia'].map((name) => [name, team.teamId]));
});

test.describe('a member', () => {
  test.use({ as: 'Wren Ito', club: 'saltmarsh' });

  test('registers for another team, whose managers are asked first', async ({ page, server }) => {
    const { world } = server;
    const veterans = labelsOf(world, 'saltmarsh').find(({ name }) => name === 'Veterans')!;
    // The label is changed before the form is opened, so that Veterans can be offered in the list
    // of sections and teams.
    veterans.displayRegistration = true;
    await page.goto('/club/register/saltmarsh');
    await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    // The member is signed in, so the form already has their name.
    await page.getByRole('button', { name: 'I’m joining' }).click();
    await page.locator('ion-select', { hasText: 'Club Section/Team' }).click();
    await page.getByRole('checkbox', { name: 'Veterans' }).click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await next(page);
    await page.getByRole('button', { name: 'Confirm' }).click();

    const asked = page.getByText('We’ve asked the team’s managers');
    const later = page.getByRole('button', { name: 'Pay later' });
    const answered = page.getByRole('button', { name: 'Send answers' });
    // After Confirm, the app may show questions, a payment or the final message. isVisible()
    // answers at once without waiting, so this line has to wait until one of them is there.
    // first() is needed because more than one may match.
    await expect(asked.or(later).or(answered).first()).toBeVisible();
    if (await answered.isVisible()) {
      await answered.click();
    }
    // Sending the answers can lead to the payment or straight to the message, so the test waits
    // again before it looks for the payment button.
    await expect(asked.or(later).first()).toBeVisible();
    if (await later.isVisible()) {
      await later.click();
    }
    await expect(asked).toBeVisible();
    const { roles } = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId)!;
    // Wren still has just the team from before. Veterans would appear in this list if the
    // registration had gone through without the managers.
    expect(roles.map(({ teamId }) => world.teams.get(teamId)?.name)).toEqual(['Women’s 2nds']);
  });
});

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('registers a child with a team’s link, and the team’s managers are asked first', async ({
    page,
    server: { world },
  }) => {
    const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
    // Mark the club's questions as answered for all other children, so that the app only asks about the new one.
    for (const { addressId } of world.members('saltmarsh')) {
      // The times are stored by address id, not by account id. Leo isn't a member yet, so he gets
      // no entry and his questions remain open.
      formCompletionTimesOf(world).set(addressId, Date.now());
    }
    await page.goto(`/welcome/joinTeam/${team.teamId.toString(29)}`);
    await page.getByRole('button', { name: 'Join this team' }).click();
    await page.getByRole('button', { name: 'A child, or somebody in my care' }).click();
    await page.getByLabel('Relation to player').fill('Mother');
    await child(page, 'Leo');
    await page.getByRole('button', { name: 'Confirm' }).click();
    await expect(page.getByText('We’ve asked the team’s managers')).toBeVisible();
    await expect(page).toHaveURL(/dashboard/);
    // The notice has to be in the document, but needn't be visible.
    await expect(page.getByText('The club needs some information from you')).toBeAttached();
    const { userAccountId } = world.personNamed('Leo Ruiz');
    const { guardianIds, waiting } = world.membership('saltmarsh', userAccountId)!;
    // Leo is a member of the club with Noor as his one guardian, and nothing is set in “waiting”.
    // What's still open is the managers' answer about the team.
    expect([guardianIds, waiting]).toEqual([[world.personNamed('Noor Haddad').userAccountId], undefined]);
  });
});

test.describe('a parent who is already a member', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('registers another child, answers the questions for the child, and stays signed in', async ({
    page,
    server: { world },
  }) => {
    test.slow();
    // Mark the club's questions as answered for all other children, so that the app only asks about the new one.
    for (const { addressId } of world.members('saltmarsh')) {
      // This must run before the registration. If it came later, Leo would be marked as well, and
      // the app would have no reason to ask about him.
      formCompletionTimesOf(world).set(addressId, Date.now());
    }
    await page.goto('/club/register/saltmarsh');
    await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('button', { name: 'I’m registering a child or dependant' }).click();
    await page.getByRole('button', { name: 'Cancel' }).click();
    await page.getByLabel('Relation to player').fill('Mother');
    await child(page, 'Leo');
    await page.getByRole('button', { name: 'Confirm' }).click();
    await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
    await page.getByLabel('Medical conditions and allergies').fill('None');
    await page.getByLabel('Emergency contact', { exact: true }).fill('Ola');
    await page.getByLabel('Emergency contact number').fill('07700 900123');
    await next(page);
    await page.getByRole('button', { name: 'Send answers' }).click();
    await page.getByRole('button', { name: 'Pay later' }).click();
    await expect(page).toHaveURL(/dashboard/);
    // The dashboard is loaded afresh here. If registering the child had replaced or ended the
    // parent's session, the events wouldn't appear.
    await page.reload();
    await expect(page.getByRole('heading', { name: 'Upcoming Events' })).toBeVisible();
  });
});

test('a new member enters an unknown team code or opens its link, and is told that there is no such team', async ({
  page,
}) => {
  await page.goto('/teamCode');
  // The test types with the keyboard and not into a particular field, so the first field must have
  // the focus. The remaining characters rely on the focus moving along by itself.
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // The letter s is the highest digit in base 29, so this is a well-formed code for the number
  // 20,511,148. It gets past the format and fails because no team has that id.
  await page.keyboard.type('sssss');
  await expect(page.getByRole('alert').filter({ hasText: 'There is no team with this code' })).toBeVisible();
  await page.goto('/welcome/joinTeam/sssss');
  await expect(page.getByText('There is no team with this code')).toBeVisible();
  await expect(page).toHaveURL(/\/welcome/);
});

async function next(page: Page) {
  // Without “exact”, Playwright would also accept buttons whose name merely contains “next”, in
  // upper or lower case.
  await page.getByRole('button', { name: 'Next', exact: true }).click();
}

async function child(page: Page, firstName: string) {
  await page.getByLabel('First name').fill(firstName);
  await page.getByLabel('Last name').fill('Ruiz');
  const birthday = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await birthday.nth(0).selectOption('5');
  await birthday.nth(1).selectOption({ index: 3 });
  // The child turns 13 this year: in 2030, this selects 2017.
  await birthday.nth(2).selectOption(String(new Date().getFullYear() - 13));
  await next(page);
}

/** Fills in the registration form as a mother, from the page of the team to the details of the first child. */
async function beginAsMother(page: Page) {
  await page.getByRole('button', { name: 'Join this team' }).click();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('button', { name: 'I’m registering a child or dependant' }).click();
  await page.getByLabel('First name').fill('Ana');
  await page.getByLabel('Last name').fill('Ruiz');
  await page.getByLabel('Email').fill('ana@people.example');
  await next(page);
  await page.getByLabel('Relation to player').fill('Mother');
  await next(page);
}
