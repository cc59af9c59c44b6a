import type { Page } from '@playwright/test';
import { questionsOf } from '../../apps/server/src/registration/questions';
import { asking } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

const coach = 'Oluwaseun Adébáyò-Fairweather';
const administrator = 'Gwenllian Prys-Abercrombie';

/** The list comes a few seconds after the start of the app. */
const synced = { timeout: 60_000 };

const list = (page: Page, name: string) => page.locator('app-contacts app-contact', { hasText: name });
const detail = (page: Page) => page.locator('app-contact-detail').last();
const part = (page: Page, name: string) => detail(page).locator('ion-segment-button', { hasText: name });

async function find(page: Page, name: string): Promise<void> {
  await page.goto('/app/contacts');
  await page.getByPlaceholder(/^Search \d+ members/).fill(name);
  await list(page, name).click();
  await expect(detail(page).getByRole('heading', { name })).toBeVisible();
}

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('sees of others no more than their right, and keeps the answers of a child up to date', async ({
    page,
    server,
  }) => {
    await find(page, 'Wren Ito');
    await expect(detail(page).getByText('are shown to those who look after')).toBeVisible();
    const wren = server.world.personNamed('Wren Ito');
    await expect(detail(page)).not.toContainText(wren.email);
    await expect(part(page, 'Medical')).toBeHidden();

    await find(page, 'Sami Haddad');
    await part(page, 'Medical').click();
    await detail(page)
      .getByRole('button', { name: /Medical conditions/ })
      .click();
    await detail(page).getByRole('textbox').fill('Allergic to <b>bees</b>');
    await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
    await expect(detail(page).getByText('Allergic to <b>bees</b>')).toBeVisible();

    // It would sign only one of them in.
    await detail(page).getByRole('button', { name: 'Edit Profile', exact: true }).click();
    const form = page.locator('app-edit-contact');
    await form.getByLabel('Email', { exact: true }).fill(server.world.personNamed('Noor Haddad').email);
    await form.getByLabel('Occupation', { exact: true }).focus();
    await expect(form.getByText('A parent has this address')).toBeVisible();
    await expect(form.getByRole('button', { name: 'Save', exact: true })).toBeDisabled();
  });

  test('adds a child to the family, and the other parent', async ({ page, server }) => {
    await find(page, 'Noor Haddad');
    await detail(page).getByRole('button', { name: 'Add family' }).click();
    await page.getByRole('button', { name: 'A child, or somebody in my care' }).click();
    await page.getByLabel('First name').fill('Yusuf');
    await page.getByLabel('Last name').fill('Haddad');
    await page.getByLabel('Relation to player').fill('Aunt');
    await page.getByLabel('Day', { exact: true }).selectOption('4');
    await page.getByLabel('Month', { exact: true }).selectOption('May');
    await page.getByLabel('Year', { exact: true }).selectOption('2017');
    await page.getByRole('button', { name: 'Next', exact: true }).click();
    await page.getByRole('button', { name: 'Confirm' }).click();
    await detail(page).getByText('Yusuf Haddad').click();
    await expect(detail(page).getByRole('heading', { name: 'Yusuf Haddad' })).toBeVisible();
    await expect(detail(page).getByText('Aunt')).toBeVisible();

    await detail(page).getByRole('button', { name: 'Add family' }).click();
    await page.getByLabel('First name').fill('Piotr');
    await page.getByLabel('Last name').fill('Haddad');
    await page.getByLabel('Email').fill('piotr@people.example');
    await page.getByLabel('Mobile').fill('07911123456');
    await page.getByLabel('Relation to player').fill('Father');
    await page.getByRole('button', { name: 'Next', exact: true }).click();
    await page.getByRole('button', { name: 'Confirm' }).click();
    await expect(detail(page).getByText('Piotr Haddad')).toBeVisible();
    const { userAccountId } = server.world.personNamed('Yusuf Haddad');
    expect(server.world.membership('saltmarsh', userAccountId)?.guardianIds).toHaveLength(2);
  });
});

test.describe('a coach', () => {
  test.use({ as: coach, club: 'saltmarsh' });

  test('knows the team’s children and whom to call, and not what others keep to themselves', async ({
    page,
  }) => {
    await find(page, 'Sami Haddad');
    await expect(detail(page).getByText('You look after Sami in Under 12 Otters.')).toBeVisible();
    await expect(detail(page).getByText('Tap to copy')).toBeHidden();
    await detail(page).getByRole('button', { name: 'Medical information' }).click();
    await expect(detail(page).getByText('Emergency contact number')).toBeVisible();
    await part(page, 'Answers').click();
    await expect(detail(page).getByText('Restricted - admins only')).toBeVisible();
    await part(page, 'Timeline').click();
    await expect(detail(page).getByText('Added to the team')).toBeVisible();

    await part(page, 'Profile').click();
    await detail(page).getByText('Noor Haddad').click();
    await expect(detail(page).getByRole('heading', { name: 'Noor Haddad' })).toBeVisible();
    await expect(detail(page).getByText('noor@club.example')).toBeVisible();
  });

  test('corrects the name of who hasn’t signed up, and not with what they sign in', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    const never = { registered: -1, lastActive: -1 };
    const kim = world.addAccount({
      firstName: 'Kin',
      lastName: 'Vale',
      email: 'kim@people.example',
      ...never,
    });
    world.assign(world.join('saltmarsh', kim.userAccountId), otters.teamId, 'Player');
    await page.goto(`/app/contacts/open/${kim.userAccountId}`);
    await page.getByRole('button', { name: 'Edit Profile', exact: true }).click();
    const form = page.locator('app-edit-contact');
    await expect(form.getByText('Administrators change the email address')).toBeVisible();
    await expect(form.getByLabel('Email', { exact: true })).toBeHidden();
    await form.getByLabel('First name').fill('Kim');
    await form.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(page.getByRole('heading', { name: 'Kim Vale' })).toBeVisible();
    expect(kim.email).toBe('kim@people.example');
  });

  test('hears that an allergy couldn’t be read, who opens a member by a link', async ({ page, server }) => {
    const { userAccountId } = server.world.personNamed('Sami Haddad');
    server.trouble('clubRegistrationOptions', { refuse: 'Not today' });
    await page.goto(`/app/contacts/open/${userAccountId}`);
    const medical = page.locator('section', { has: page.getByRole('heading', { name: 'Medical' }) });
    await medical.getByRole('button', { name: 'Try again' }).click();
    await expect(medical.getByText('Nut allergy.')).toBeVisible();
  });
});

test.describe('an administrator', () => {
  test.use({ as: administrator, club: 'saltmarsh' });

  test('edits a profile, reads an email, gives rights, and deletes a member', async ({
    page,
    server,
    announced,
  }) => {
    // What signs journeys in may not run where an e-mail is shown.
    announced.push(/document is sandboxed/);
    await find(page, 'Beatriz Kaur');
    await part(page, 'Timeline').click();
    await detail(page)
      .getByRole('button', { name: /Kit day/ })
      .click();
    const mail = page.locator('ion-modal', { hasText: 'Email Preview' });
    await expect(mail.frameLocator('iframe').getByText('try on the new shirts')).toBeVisible();
    await mail.getByRole('button', { name: 'Close' }).click();
    await expect(mail).toBeHidden();
    await part(page, 'Profile').click();

    // So some records say that they have none.
    const beatriz = server.world.personNamed('Beatriz Kaur');
    beatriz.dob = '0/0/0';
    await detail(page).getByRole('button', { name: 'More about this member' }).click();
    await page.getByRole('button', { name: 'Edit Profile' }).click();
    const form = page.locator('app-edit-contact');
    await form.getByLabel('Last name').fill('Kaur-Quist');
    await form.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(form).toBeHidden();
    await expect(detail(page).getByRole('heading', { name: 'Beatriz Kaur-Quist' })).toBeVisible();

    await detail(page).getByRole('button', { name: 'More about this member' }).click();
    await page.getByRole('button', { name: 'Make Admin' }).click();
    await page.locator('ion-alert').getByRole('button', { name: 'Make Admin' }).click();
    await expect(page.getByText('is now a club admin')).toBeVisible();
    const { userAccountId } = beatriz;
    expect(server.world.membership('saltmarsh', userAccountId)?.administrator).toBe(true);

    await detail(page).getByRole('button', { name: 'Delete member' }).click();
    const alert = page.locator('ion-alert');
    await alert.filter({ hasText: 'cannot be undone' }).getByRole('button', { name: 'Yes' }).click();
    await alert.filter({ hasText: 'has a membership' }).getByRole('button', { name: 'Yes' }).click();
    await expect(page.getByText('Member deleted')).toBeVisible();
    expect(server.world.membership('saltmarsh', userAccountId)).toBeUndefined();
  });

  test('keeps what somebody else changed of a profile while it was open', async ({
    page,
    pageOf,
    server,
  }) => {
    test.slow();
    const other = await pageOf(administrator, 'saltmarsh');
    const forms = [page, other].map((one) => one.locator('app-edit-contact'));
    for (const one of [page, other]) {
      await find(one, 'Beatriz Kaur');
      await detail(one).getByRole('button', { name: 'More about this member' }).click();
      await one.getByRole('button', { name: 'Edit Profile' }).click();
    }
    await forms[0]!.getByLabel('Last name').fill('Kaur-Quist');
    await forms[1]!.getByLabel('Occupation').fill('Boat builder');
    for (const form of forms) {
      await form.getByRole('button', { name: 'Save', exact: true }).click();
      await expect(form).toBeHidden();
    }
    const { userAccountId } = server.world.personNamed('Beatriz Kaur');
    const changed = { lastName: 'Kaur-Quist', occupation: 'Boat builder' };
    expect(server.world.personIn('saltmarsh', userAccountId)).toMatchObject(changed);

    // Some people have one name only.
    server.world.membership('saltmarsh', userAccountId)!.corrected = { ...changed, lastName: '' };
    await detail(page).getByRole('button', { name: 'More about this member' }).click();
    await page.getByRole('button', { name: 'Edit Profile' }).click();
    await forms[0]!.getByLabel('Occupation').fill('Sailmaker');
    server.world.leave('saltmarsh', userAccountId);
    await forms[0]!.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(page.getByText('Beatriz is no longer in the club')).toBeVisible();
    await expect(forms[0]!.getByLabel('Occupation')).toHaveValue('Sailmaker');
  });

  test('invites somebody by name', async ({ page, server }) => {
    await page.goto('/app/contacts');
    await expect(page.getByPlaceholder(/^Search \d+ members/)).toBeVisible(synced);
    await page.getByRole('button', { name: 'Add a new member' }).click();
    await page.getByRole('button', { name: /Invite people/ }).click();
    const form = page.locator('app-invite-phone-contacts');
    await form.getByLabel('First name').fill('Zora');
    await form.getByLabel('Last name').fill('Newell');
    await form.getByLabel('Or an email address').fill('zora@club.example');
    await form.getByRole('button', { name: 'Add to the list' }).click();
    await form.getByRole('button', { name: 'Invite 1 person' }).click();
    await expect(form).toBeHidden();
    await page.getByPlaceholder(/^Search \d+ members/).fill('Zora');
    await expect(list(page, 'Zora Newell')).toBeVisible();
    expect(server.world.outbox.letters.at(-1)).toMatchObject({ to: 'zora@club.example' });
  });
});

test('nobody is deleted whose child would be alone, though the family is still on its way', async ({
  pageOf,
  server,
}) => {
  server.trouble('syncAddressBook', { delay: 4000 });
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const page = await pageOf(administrator, 'saltmarsh');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await detail(page).getByRole('button', { name: 'Delete member' }).click();
  await expect(page.getByText('left with no guardian')).toBeVisible();
  expect(server.received('deleteContact')).toEqual([]);
});

test('a coach who loses the role while they read about a player finds what all members see', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf(coach, 'saltmarsh');
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await part(page, 'Medical').click();
  await expect(detail(page).getByText('Emergency contact number')).toBeVisible();
  const { userAccountId: targetUserId } = server.world.personNamed(coach);
  const { roles } = server.world.membership('saltmarsh', targetUserId)!;
  const { addressLabelId, teamId: contactLabelId } = roles.find(({ name }) => name === 'Coach')!;
  await asking(server.world)(administrator, 'unLabelUser', { targetUserId, contactLabelId, addressLabelId });
  await expect(detail(page).getByText('shown to those who look after this member')).toBeVisible();
});

test('a boy adds to what his mother told of his allergy, and can’t take it back', async ({
  pageOf,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  const medical = questionsOf(server.world)
    .questions.get('saltmarsh')!
    .find((one) => one.medicalData)!;
  const registrationOption = { ...medical, value: { userAccountId, textValue: 'Nut allergy.' } };
  await asking(server.world)('Noor Haddad', 'answerRegistrationOption', { registrationOption });
  const page = await pageOf('Sami Haddad', 'saltmarsh');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await part(page, 'Medical').click();
  await detail(page)
    .getByRole('button', { name: /Medical conditions/ })
    .click();
  await expect(detail(page).getByText('your parent or guardian can change it')).toBeVisible();
  await detail(page).getByRole('textbox').fill('and bees');
  await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
  await expect(detail(page).getByText('Nut allergy, and bees')).toBeVisible();

  // The club asks for a yes or no since: what was told stays, and the boy isn't kept from answering.
  medical.type = 'BOOLEAN';
  await page.reload();
  await part(page, 'Medical').click();
  await expect(detail(page).getByText('Nut allergy, and bees')).toBeVisible();
  await detail(page)
    .getByRole('button', { name: /Medical conditions/ })
    .click();
  await detail(page).getByRole('radio', { name: 'No', exact: true }).click();
  await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('This stays, to keep you safe.')).toBeVisible();
  await expect(detail(page).getByText('Yes: Nut allergy, and bees')).toBeVisible();
  await part(page, 'Profile').click();
  await expect(detail(page).getByRole('button', { name: 'Edit Profile', exact: true })).toBeVisible();
  await expect(detail(page).getByRole('button', { name: 'Add family' })).toBeHidden();
});
