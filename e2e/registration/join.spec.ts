import type { Locator, Page } from '@playwright/test';
import { labelsOf } from '../../apps/server/src/contacts/records';
import { checkedOf } from '../../apps/server/src/registration/checked';
import { expect, test } from '../journey';

test('a parent follows a team’s link with a child, and waits for the club', async ({ page, server }) => {
  const { world } = server;
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  await page.goto(`/club/team/${team.teamId.toString(29)}`);
  await page.getByRole('button', { name: 'Join now' }).click();
  await beginAsMother(page);
  await expect(page.getByRole('heading', { name: 'Who is going to play' })).toBeVisible();
  await page.goBack();
  await expect(page.getByLabel('Relation to player')).toHaveValue('Mother');
  await next(page);
  await page.getByLabel('First name').fill('Leo');
  await page.getByLabel('Last name').fill('Ruiz');
  const birthday = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await birthday.nth(0).selectOption('5');
  await birthday.nth(1).selectOption({ index: 3 });
  await birthday.nth(2).selectOption(String(new Date().getFullYear() - 11));
  // The number of a relative who is in the club.
  await page.getByLabel('Mobile').fill('07700900124');
  await next(page);
  await page.getByRole('button', { name: 'No, Leo doesn’t need one' }).click();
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
  const child = world
    .members('saltmarsh')
    .find(({ userAccountId }) => world.accounts.get(userAccountId)?.firstName === 'Leo');
  expect(child?.roles.map(({ teamId }) => teamId)).toEqual([team.teamId]);
  await page.getByLabel('Message for Leo').fill('He is quick.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByText('The club has your request.')).toBeVisible();
});

test('what somebody agreed to and has read stays so over a reload', async ({ page }) => {
  await page.goto('/club/register/saltmarsh');
  // For a moment both steps are there.
  const goOn = page.getByRole('button', { name: 'Continue' }).last();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.reload();
  await goOn.click();
  await expect(goOn).toBeDisabled();
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await page.reload();
  await goOn.click();
  await expect(page.getByRole('button', { name: 'I’m joining' })).toBeVisible();
});

test('who registers by keyboard begins each step at its heading', async ({ page }) => {
  await page.goto('/club/register/saltmarsh');
  const enter = async (button: Locator) => {
    await expect(button).toBeEnabled();
    await button.press('Enter');
  };
  const goOn = page.getByRole('button', { name: 'Continue' }).last();
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).press('Space');
  await enter(goOn);
  await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).press('Space');
  await enter(goOn);
  await enter(page.getByRole('button', { name: 'I’m joining' }));
  const heading = (name: string) => page.getByRole('heading', { level: 1, name });
  const press = (name: string) => enter(page.getByRole('button', { name, exact: true }));
  await page.getByLabel('First name').fill('Ana');
  await page.getByLabel('Last name').fill('Ruiz');
  await page.getByLabel('Email').fill('ana@people.example');
  // Some have no other number.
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
  await expect(heading('Is everything right?')).toBeFocused();
  await press('Confirm');
  await expect(heading('Medical Information & Consent')).toBeFocused();
  await page.getByLabel('Medical conditions and allergies').fill('None');
  await page.getByLabel('Emergency contact', { exact: true }).fill('Eva');
  await page.getByLabel('Emergency contact number').fill('07700 900123');
  await press('Next');
  await expect(heading('Member Information')).toBeFocused();
});

test('who chose an address by a mistyped postcode finds the right one', async ({ page }) => {
  await page.goto('/club/register/saltmarsh');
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
    if (typed === 'CM9 5AB') {
      await again.click();
    }
    await page.locator('ion-select', { hasText: 'Select address' }).click();
    await page.getByRole('radio', { name: new RegExp(found) }).click();
    await page.getByRole('button', { name: 'OK' }).click();
    await expect(page.getByLabel('Address line 1')).toHaveValue(found);
  }
});

test('who comes back to the first page of a club without a notice goes on again with what was typed', async ({
  page,
}) => {
  await page.route('**/Club/RegistrationOptions.do*', (route) => route.fulfill({ json: [] }));
  await page.goto('/club/register/saltmarsh');
  await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  const start = page.getByRole('button', { name: 'I’m joining' });
  await expect(start).toBeVisible();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await start.click();
  await page.getByLabel('First name').fill('Ana');
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.getByRole('button', { name: 'I’m registering a child or dependant' }).click();
  await expect(page.getByLabel('First name')).toHaveValue('Ana');
});

test('a parent with two children loses nothing on a bad line, and nobody is registered twice', async ({
  page,
  server,
  announced,
}) => {
  test.slow();
  announced.push(/Failed to load resource/);
  const { world } = server;
  // Newcomers are offered no such team, so only the link leads there.
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  await page.goto(`/welcome/joinTeam/${team.teamId.toString(29)}`);
  await beginAsMother(page);
  await child(page, 'Leo');
  await page.getByRole('button', { name: 'Add player' }).click();
  await page.getByLabel('First name').fill('Mia');
  const birthday = page.getByRole('group', { name: 'Date of birth' });
  await birthday.getByLabel('Day').selectOption('5');
  // Phones drop the page while somebody looks for their code.
  await page.reload();
  await expect(page.getByLabel('First name')).toHaveValue('Mia');
  await expect(birthday.getByLabel('Day')).toHaveValue('5');
  await page.getByRole('button', { name: 'Back', exact: true }).click();

  // The server takes the first child, and its answer gets lost.
  await page.route(
    '**/Club/SaveRegistration.do*',
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('There was no answer.')).toBeVisible();
  await page.getByRole('button', { name: 'Add player' }).click();
  await child(page, 'Mia');
  await page.getByRole('button', { name: 'Confirm' }).click();
  await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
  await page.getByLabel('Medical conditions and allergies').fill('Nuts');
  await page.reload();
  await expect(page.getByText('You’re answering for Leo.')).toBeVisible();
  await expect(page.getByLabel('Medical conditions and allergies')).toHaveValue('Nuts');

  const family = world.members('saltmarsh').flatMap(({ userAccountId, roles }) => {
    const { firstName, lastName } = world.accounts.get(userAccountId)!;
    return lastName === 'Ruiz' ? [[firstName, ...roles.map(({ teamId }) => teamId)]] : [];
  });
  expect(family).toEqual(['Ana', 'Leo', 'Mia'].map((name) => [name, team.teamId]));
});

test.describe('as a member', () => {
  test.use({ as: 'Wren Ito', club: 'saltmarsh' });

  test('who registers for another team reads that those who run it are asked', async ({ page, server }) => {
    const { world } = server;
    const veterans = labelsOf(world, 'saltmarsh').find(({ name }) => name === 'Veterans')!;
    veterans.displayRegistration = true;
    await page.goto('/club/register/saltmarsh');
    await page.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    await page.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
    await page.getByRole('button', { name: 'Continue' }).click();
    // Another club knows their name already.
    await page.getByRole('button', { name: 'I’m joining' }).click();
    await page.locator('ion-select', { hasText: 'Club Section/Team' }).click();
    await page.getByRole('checkbox', { name: 'Veterans' }).click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await next(page);
    await page.getByRole('button', { name: 'Confirm' }).click();

    const asked = page.getByText('We’ve asked the people who run the team');
    const later = page.getByRole('button', { name: 'Pay later' });
    const answered = page.getByRole('button', { name: 'Send answers' });
    await expect(asked.or(later).or(answered).first()).toBeVisible();
    if (await answered.isVisible()) {
      await answered.click();
    }
    await expect(asked.or(later).first()).toBeVisible();
    if (await later.isVisible()) {
      await later.click();
    }
    await expect(asked).toBeVisible();
    const { roles } = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId)!;
    expect(roles.map(({ teamId }) => world.teams.get(teamId)?.name)).toEqual(['Women’s 2nds']);
  });
});

test.describe('as a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('who follows a team’s link for a child reads that those who run it are asked', async ({
    page,
    server: { world },
  }) => {
    const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
    // Her other children have answered all.
    for (const { addressId } of world.members('saltmarsh')) {
      checkedOf(world).set(addressId, Date.now());
    }
    await page.goto(`/welcome/joinTeam/${team.teamId.toString(29)}`);
    await page.getByRole('button', { name: 'Join this team' }).click();
    await page.getByRole('button', { name: 'A child, or somebody in my care' }).click();
    await page.getByLabel('Relation to player').fill('Mother');
    await child(page, 'Leo');
    await page.getByRole('button', { name: 'Confirm' }).click();
    await expect(page.getByText('We’ve asked the people who run the team')).toBeVisible();
    await expect(page).toHaveURL(/dashboard/);
    await expect(page.getByText('The club needs some information from you')).toBeAttached();
    const { userAccountId } = world.personNamed('Leo Ruiz');
    const { guardianIds, waiting } = world.membership('saltmarsh', userAccountId)!;
    expect([guardianIds, waiting]).toEqual([[world.personNamed('Noor Haddad').userAccountId], undefined]);
  });
});

test.describe('as a parent who is a member', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('who brings another child answers for it, and stays signed in', async ({
    page,
    server: { world },
  }) => {
    test.slow();
    // Her other children have answered all.
    for (const { addressId } of world.members('saltmarsh')) {
      checkedOf(world).set(addressId, Date.now());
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
    await page.reload();
    await expect(page.getByRole('heading', { name: 'Upcoming Events' })).toBeVisible();
  });
});

test('a code that no team has is refused where it was typed, and its link says why it leads to the start', async ({
  page,
}) => {
  await page.goto('/teamCode');
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type('sssss');
  await expect(page.getByRole('alert').filter({ hasText: 'There is no team with this code' })).toBeVisible();
  await page.goto('/welcome/joinTeam/sssss');
  await expect(page.getByText('There is no team with this code')).toBeVisible();
  await expect(page).toHaveURL(/\/welcome/);
});

async function next(page: Page) {
  await page.getByRole('button', { name: 'Next', exact: true }).click();
}

async function child(page: Page, firstName: string) {
  await page.getByLabel('First name').fill(firstName);
  await page.getByLabel('Last name').fill('Ruiz');
  const birthday = page.getByRole('group', { name: 'Date of birth' }).locator('select');
  await birthday.nth(0).selectOption('5');
  await birthday.nth(1).selectOption({ index: 3 });
  await birthday.nth(2).selectOption(String(new Date().getFullYear() - 13));
  await next(page);
}

/** From the team's page to the first child. */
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
