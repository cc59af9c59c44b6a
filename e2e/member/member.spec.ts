/*
 * Follows parents, coaches, administrators and a child through the contact pages, and checks what
 * each may see and change. The small helpers build locators for the list, the open profile and its
 * tabs, and `find` brings a page to one person's profile. Many tests prepare or change
 * `server.world` directly, or send a request as somebody else, and then watch how the browser
 * reacts. The outcome is checked on the screen first and then often in the world, since a record
 * read too early would still be the old one.
 */
import type { Page } from '@playwright/test';
import { calendarOf } from '../../apps/server/src/events/state';
import { ledgerOf } from '../../apps/server/src/payments/invoices/ledger';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { markAsSelfRegistered } from '../../apps/server/src/registration/team-requests';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

const coach = 'Oluwaseun Adébáyò-Fairweather';
const administrator = 'Gwenllian Prys-Abercrombie';

/** The app may take some time to load the members, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

/**
 * Matches part of the text, so a name that fits several people gives several rows, and clicking
 * them fails.
 */
const list = (page: Page, name: string) => page.locator('app-contacts app-contact', { hasText: name });
/**
 * Takes the last profile on the page. When one person is opened from another's profile, the
 * earlier one may still be in the document.
 */
const detail = (page: Page) => page.locator('app-contact-detail').last();
const part = (page: Page, name: string) => detail(page).locator('ion-segment-button', { hasText: name });

/**
 * Loads the contacts afresh, searches for the name and opens the one match. It returns only when
 * the heading shows that name, so later checks can't read the profile opened before. The name has
 * to fit exactly one row.
 */
async function find(page: Page, name: string): Promise<void> {
  await page.goto('/app/contacts');
  // The placeholder contains the number of members, so only its beginning is fixed.
  await page.getByPlaceholder(/^Search \d+ members/).fill(name);
  await list(page, name).click();
  await expect(detail(page).getByRole('heading', { name })).toBeVisible();
}

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('can’t see another member’s contact details, but can update her child’s medical information', async ({
    page,
    server,
  }) => {
    await find(page, 'Wren Ito');
    // Comes before the two negative checks, which would also pass on a profile that hasn't loaded.
    await expect(detail(page).getByText('Only people who look after this member')).toBeVisible();
    const wren = server.world.personNamed('Wren Ito');
    await expect(detail(page)).not.toContainText(wren.email);
    await expect(part(page, 'Medical')).toBeHidden();

    await find(page, 'Sami Haddad');
    await part(page, 'Medical').click();
    await detail(page)
      .getByRole('button', { name: /Medical conditions/ })
      .click();
    // The tags are part of the answer and must come back as typed. If the app rendered them as
    // HTML, the text would read “Allergic to bees” and the check after saving would fail.
    await detail(page).getByRole('textbox').fill('Allergic to <b>bees</b>');
    await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
    await expect(detail(page).getByText('Allergic to <b>bees</b>')).toBeVisible();

    // The child can't have the parent's email address, because two people can't sign in with the same one.
    await detail(page).getByRole('button', { name: 'Edit Profile', exact: true }).click();
    const form = page.locator('app-edit-contact');
    await form.getByLabel('Email', { exact: true }).fill(server.world.personNamed('Noor Haddad').email);
    // Moves the focus out of the email field, as a user would when going on to the next one,
    // before the message is expected.
    await form.getByLabel('Occupation', { exact: true }).focus();
    await expect(form.getByText('This is a parent’s address')).toBeVisible();
    await expect(form.getByRole('button', { name: 'Save', exact: true })).toBeDisabled();
  });

  test('adds a child to her family, and then the child’s other parent', async ({ page, server }) => {
    await find(page, 'Noor Haddad');
    await detail(page).getByRole('button', { name: 'Add family' }).click();
    await page.getByRole('button', { name: 'A child, or somebody in my care' }).click();
    await page.getByLabel('First name').fill('Yusuf');
    await page.getByLabel('Last name').fill('Haddad');
    // Noor isn't the mother here. The word typed must appear later on the child's own profile.
    await page.getByLabel('Relation to player').fill('Aunt');
    await page.getByLabel('Day', { exact: true }).selectOption('4');
    await page.getByLabel('Month', { exact: true }).selectOption('May');
    await page.getByLabel('Year', { exact: true }).selectOption('2017');
    await page.getByRole('button', { name: 'Next', exact: true }).click();
    await page.getByRole('button', { name: 'Confirm' }).click();
    // Opens the child from the parent's profile. The next “Add family” therefore belongs to Yusuf,
    // and it goes straight to the name without asking whether a child is being added.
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
    // The club still has to accept the father.
    const yusuf = server.world.membership('saltmarsh', userAccountId)!;
    // Noor is in both lists, but Piotr is only in the named one until he is accepted, which gives
    // the lengths 1 and 2.
    expect([yusuf.guardianIds, yusuf.namedGuardianIds].map(({ length }) => length)).toEqual([1, 2]);
  });
});

test.describe('a coach', () => {
  test.use({ as: coach, club: 'saltmarsh' });

  test('sees a child’s medical information and who to call, but no answers that are only for administrators', async ({
    page,
  }) => {
    await find(page, 'Sami Haddad');
    await expect(detail(page).getByText('You look after Sami in Under 12 Otters.')).toBeVisible();
    await expect(detail(page).getByText('Tap to copy')).toBeHidden();
    await detail(page).getByRole('button', { name: 'Medical information' }).click();
    await expect(detail(page).getByText('Emergency contact number')).toBeVisible();
    await part(page, 'Answers').click();
    // The tab itself is there for a coach, but in place of the answers it says who may read them.
    await expect(detail(page).getByText('Restricted - admins only')).toBeVisible();
    await part(page, 'Timeline').click();
    await expect(detail(page).getByText('Added to the team')).toBeVisible();

    await part(page, 'Profile').click();
    // Going on to the mother shows that looking after a child also opens the contact details of
    // the child's guardian.
    await detail(page).getByText('Noor Haddad').click();
    await expect(detail(page).getByRole('heading', { name: 'Noor Haddad' })).toBeVisible();
    await expect(detail(page).getByText('noor@club.example')).toBeVisible();
  });

  test('corrects the name of a member who hasn’t signed up yet, but can’t change their email address', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    // Spread last into the account below, so these values for somebody who has never signed up or
    // been active win over the others.
    const never = { registered: -1, lastActive: -1 };
    // The first name is misspelt on purpose: the coach corrects “Kin” to “Kim”.
    const kim = world.addAccount({
      firstName: 'Kin',
      lastName: 'Vale',
      email: 'kim@people.example',
      ...never,
    });
    // Kim has to join the club before being put in a team. Being a player of the Otters is what
    // puts Kim in this coach's care.
    world.assignToTeam(world.joinClub('saltmarsh', kim.userAccountId), otters.teamId, 'Player');
    await page.goto(`/app/contacts/open/${kim.userAccountId}`);
    await page.getByRole('button', { name: 'Edit Profile', exact: true }).click();
    const form = page.locator('app-edit-contact');
    // Waits for the explanation, so that the missing email field isn't just a form that is still
    // opening.
    await expect(form.getByText('Only administrators can change the email address')).toBeVisible();
    await expect(form.getByLabel('Email', { exact: true })).toBeHidden();
    await form.getByLabel('First name').fill('Kim');
    await form.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(page.getByRole('heading', { name: 'Kim Vale' })).toBeVisible();
    expect(kim.email).toBe('kim@people.example');
  });

  test('doesn’t read that a player hasn’t answered if the events were cancelled', async ({
    page,
    server,
  }) => {
    const { events } = calendarOf(server.world, 'saltmarsh');
    // Goes through a copy of the values, because the loop writes to the same map. Each event is
    // replaced by a copy with a cancellation date, before the page asks for them.
    for (const event of [...events.values()]) {
      events.set(event.eventFixtureId, { ...event, cancelledDate: Date.now() });
    }
    await find(page, 'Sami Haddad');
    const availability = detail(page).locator('app-member-availability');
    // Waits for the word that should be there. Without it, the next check would pass on an empty
    // panel.
    await expect(availability).toContainText('Cancelled');
    await expect(availability).not.toContainText('answered');
  });

  test('tries again when a child’s medical information can’t be loaded', async ({ page, server }) => {
    const { userAccountId } = server.world.personNamed('Sami Haddad');
    // Has to be in place before the profile opens, since that is when the questions are fetched.
    // Only the first request may fail, or “Try again” couldn't succeed.
    server.trouble('clubRegistrationOptions', { refuse: 'Not today' });
    await page.goto(`/app/contacts/open/${userAccountId}`);
    // Narrowed to the section with this heading, so the button can't belong to another part of the
    // profile.
    const medical = page.locator('section', { has: page.getByRole('heading', { name: 'Medical' }) });
    await medical.getByRole('button', { name: 'Try again' }).click();
    await expect(medical.getByText('Nut allergy.')).toBeVisible();
  });
});

test.describe('an administrator', () => {
  test.use({ as: administrator, club: 'saltmarsh' });

  test('reads an email to a member, edits the profile, makes them an administrator and deletes them', async ({
    page,
    server,
    announced,
  }) => {
    // The email is shown in a frame that blocks all scripts. It also blocks the script that signs people in for these
    // tests, which causes this error.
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

    // Some members have this date of birth. It means that none was entered.
    const beatriz = server.world.personNamed('Beatriz Kaur');
    // Written into the account before the form opens. The form must accept this date unchanged, or
    // the new last name couldn't be saved.
    beatriz.dob = '0/0/0';
    await detail(page).getByRole('button', { name: 'More options for this member' }).click();
    await page.getByRole('button', { name: 'Edit Profile' }).click();
    const form = page.locator('app-edit-contact');
    await form.getByLabel('Last name').fill('Kaur-Quist');
    await form.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(form).toBeHidden();
    await expect(detail(page).getByRole('heading', { name: 'Beatriz Kaur-Quist' })).toBeVisible();

    await detail(page).getByRole('button', { name: 'More options for this member' }).click();
    await page.getByRole('button', { name: 'Make Admin' }).click();
    // The menu entry and the button in the alert have the same name, so the second click is
    // limited to the alert.
    await page.locator('ion-alert').getByRole('button', { name: 'Make Admin' }).click();
    await expect(page.getByText('is now a club admin')).toBeVisible();
    // The id is kept for the check at the end, after the member has left the club.
    const { userAccountId } = beatriz;
    expect(server.world.membership('saltmarsh', userAccountId)?.isAdministrator).toBe(true);

    await detail(page).getByRole('button', { name: 'Delete member' }).click();
    const alert = page.locator('ion-alert');
    // Two questions follow each other, both with a Yes button. Filtering by their text makes each
    // click answer the right one, even if the first alert is still closing.
    await alert.filter({ hasText: 'cannot be undone' }).getByRole('button', { name: 'Yes' }).click();
    await alert.filter({ hasText: 'has a membership' }).getByRole('button', { name: 'Yes' }).click();
    await expect(page.getByText('Member deleted')).toBeVisible();
    expect(server.world.membership('saltmarsh', userAccountId)).toBeUndefined();
  });

  test('edits a profile while another administrator edits it too, and both changes are saved', async ({
    page,
    pageOf,
    server,
  }) => {
    test.slow();
    // Both pages are signed in under the same name. What counts is that two forms are open on the
    // same member at once.
    const other = await pageOf(administrator, 'saltmarsh');
    const forms = [page, other].map((one) => one.locator('app-edit-contact'));
    // Both forms are opened before either is saved, so each starts from the same old values.
    for (const one of [page, other]) {
      await find(one, 'Beatriz Kaur');
      await detail(one).getByRole('button', { name: 'More options for this member' }).click();
      await one.getByRole('button', { name: 'Edit Profile' }).click();
    }
    await forms[0]!.getByLabel('Last name').fill('Kaur-Quist');
    await forms[1]!.getByLabel('Occupation').fill('Boat builder');
    // Saves one after the other. The second form still holds the last name “Kaur”. If it sent
    // unchanged fields as well, it would overwrite the “Kaur-Quist” that the first has just saved.
    for (const form of forms) {
      await form.getByRole('button', { name: 'Save', exact: true }).click();
      await expect(form).toBeHidden();
    }
    const { userAccountId } = server.world.personNamed('Beatriz Kaur');
    const changed = { lastName: 'Kaur-Quist', occupation: 'Boat builder' };
    expect(server.world.personIn('saltmarsh', userAccountId)).toMatchObject(changed);

    // Some people have only one name, so the last name may be empty.
    server.world.membership('saltmarsh', userAccountId)!.correctedDetails = { ...changed, lastName: '' };
    await detail(page).getByRole('button', { name: 'More options for this member' }).click();
    await page.getByRole('button', { name: 'Edit Profile' }).click();
    await forms[0]!.getByLabel('Occupation').fill('Sailmaker');
    // Beatriz leaves after the form is filled in but before it is saved, so the server has nobody
    // left to update.
    server.world.leaveClub('saltmarsh', userAccountId);
    await forms[0]!.getByRole('button', { name: 'Save', exact: true }).click();
    await expect(page.getByText('Beatriz is no longer in the club')).toBeVisible();
    // A failed save must leave the form open with what was typed, so that the text isn't lost.
    await expect(forms[0]!.getByLabel('Occupation')).toHaveValue('Sailmaker');
  });

  test('invites a new member by name and email address', async ({ page, server }) => {
    await page.goto('/app/contacts');
    // The first load of the members may be slow, so this waits with the longer limit before
    // anything is clicked.
    await expect(page.getByPlaceholder(/^Search \d+ members/)).toBeVisible(synced);
    await page.getByRole('button', { name: 'Add a new member' }).click();
    await page.getByRole('button', { name: /Invite people/ }).click();
    const form = page.locator('app-invite-phone-contacts');
    await form.getByLabel('First name').fill('Zora');
    await form.getByLabel('Last name').fill('Newell');
    await form.getByLabel('Or an email address').fill('zora@club.example');
    await form.getByRole('button', { name: 'Add to the list' }).click();
    // The number on the button comes from the list, so this name also shows that exactly one
    // person was added.
    await form.getByRole('button', { name: 'Invite 1 person' }).click();
    await expect(form).toBeHidden();
    await page.getByPlaceholder(/^Search \d+ members/).fill('Zora');
    await expect(list(page, 'Zora Newell')).toBeVisible();
    // Looks at the newest letter only, and only at its recipient.
    expect(server.world.outbox.letters.at(-1)).toMatchObject({ to: 'zora@club.example' });
  });
});

test('an administrator invites a boy with a new address who can’t read his old emails, and he keeps his mother and payments', async ({
  pageOf,
  server,
}) => {
  const { world } = server;
  const { userAccountId: oldId } = world.personNamed('Sami Haddad');
  const ledger = ledgerOf(world)('saltmarsh');
  // Counts invoices and not items: an invoice with two items for the same person counts once.
  const countInvoices = (userAccountId: number) =>
    ledger.findInvoices(({ stripeInvoiceItems }) =>
      stripeInvoiceItems.some((item) => item.userAccountId === userAccountId),
    ).length;
  const invoiceCount = countInvoices(oldId);
  // Without any invoices at the start, the comparison at the end would be 0 with 0 and would prove
  // nothing.
  expect(invoiceCount).toBeGreaterThan(0);

  const page = await pageOf(administrator, 'saltmarsh');
  await page.goto('/app/contacts');
  await page.getByRole('button', { name: 'Add a new member' }).click();
  await page.getByRole('button', { name: /Invite people/ }).click();
  const form = page.locator('app-invite-phone-contacts');
  await form.getByLabel('First name').fill('Sami');
  await form.getByLabel('Last name').fill('Haddad');
  await form.getByLabel('Or an email address').fill('sami.new@club.example');
  await form.getByRole('button', { name: 'Add to the list' }).click();
  await form.getByRole('button', { name: 'Invite 1 person' }).click();
  await expect(form).toBeHidden();

  // Looks for the email address, because two members are now called Sami Haddad.
  const newMember = world
    .members('saltmarsh')
    .find(({ userAccountId: id }) => world.personIn('saltmarsh', id)?.email === 'sami.new@club.example')!;
  // Takes the place of the boy signing up himself, which gives the app a reason to ask whether
  // both profiles are one person.
  markAsSelfRegistered(world, newMember);
  // The membership was changed behind the app's back, so it gets a new time of editing for the
  // change to be noticed.
  newMember.edited = Date.now();
  // Until the app has loaded the change, it doesn’t know yet that the boy has joined.
  await expect(async () => {
    // Each attempt starts with a fresh load, which also clears away a question that came without
    // the new address. The short limit of three seconds lets a failed attempt end soon, so the
    // next can begin.
    await page.goto(`/app/contacts/open/${oldId}`);
    await detail(page).getByRole('button', { name: 'Delete member' }).click();
    const question = page.getByText('another profile with this name (sami.new@club.example)');
    await expect(question).toBeVisible({ timeout: 3000 });
  }).toPass();
  await page.getByRole('button', { name: 'It’s the same person' }).click();
  await expect(page.getByText('Member deleted')).toBeVisible();

  expect(world.membership('saltmarsh', oldId)).toBeUndefined();
  // The whole list is compared, so the new profile must have his mother and nobody else.
  expect(newMember.guardianIds).toEqual([world.personNamed('Noor Haddad').userAccountId]);
  // The invoices have to follow him to the new account, in the same number as before.
  expect(countInvoices(newMember.userAccountId)).toBe(invoiceCount);
});

test('an administrator can’t delete the only guardian of a child, even before the family has loaded', async ({
  pageOf,
  server,
}) => {
  // Holds the address book back for four seconds, so that Delete is clicked while the app doesn't
  // know the family yet.
  server.trouble('syncAddressBook', { delay: 4000 });
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const page = await pageOf(administrator, 'saltmarsh');
  // Opened by its id. Going through `find` would wait for the list of members, and the delay would
  // be over.
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await detail(page).getByRole('button', { name: 'Delete member' }).click();
  await expect(page.getByText('This person is the only guardian')).toBeVisible();
  // The warning has to come instead of the request, so the server must not have received one at
  // all.
  expect(server.received('deleteContact')).toEqual([]);
});

test('a coach who loses his role can’t see a player’s medical information any more', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf(coach, 'saltmarsh');
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await part(page, 'Medical').click();
  // Shows that he could read it before. Otherwise the refusal at the end might have another cause.
  await expect(detail(page).getByText('Emergency contact number')).toBeVisible();
  const { userAccountId: targetUserId } = server.world.personNamed(coach);
  const { roles } = server.world.membership('saltmarsh', targetUserId)!;
  // The request calls the team's id a contact label, hence the new name. Together with the address
  // label it picks out the Coach role.
  const { addressLabelId, teamId: contactLabelId } = roles.find(({ name }) => name === 'Coach')!;
  // Sent as the administrator without a browser. The coach's page stays open and isn't reloaded,
  // so it has to learn of the change by itself.
  await requestSender(server.world)(administrator, 'unLabelUser', {
    targetUserId,
    contactLabelId,
    addressLabelId,
  });
  await expect(detail(page).getByText('Only people who look after this member')).toBeVisible();
});

test('a child can add to the allergies that his mother has entered, but can’t remove them', async ({
  pageOf,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Sami Haddad');
  // This is the question object of the world itself and not a copy, so changing its type further
  // down changes what the app is sent.
  const medical = questionsAndAnswersOf(server.world)
    .questionsByClub.get('saltmarsh')!
    .find((one) => one.medicalData)!;
  // The answer ends with a full stop on purpose, to show how the child's words are joined to it.
  const registrationOption = { ...medical, value: { userAccountId, textValue: 'Nut allergy.' } };
  await requestSender(server.world)('Noor Haddad', 'answerRegistrationOption', { registrationOption });
  const page = await pageOf('Sami Haddad', 'saltmarsh');
  await page.goto(`/app/contacts/open/${userAccountId}`);
  await part(page, 'Medical').click();
  await detail(page)
    .getByRole('button', { name: /Medical conditions/ })
    .click();
  await expect(detail(page).getByText('You can add to it')).toBeVisible();
  await detail(page).getByRole('textbox').fill('and bees');
  await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
  // “Nut allergy.” and “and bees” become one answer: the full stop turns into a comma, and the
  // child's name marks who added the rest.
  await expect(detail(page).getByText('Nut allergy, Sami: and bees')).toBeVisible();

  // The club now expects yes or no as the answer. The earlier answer stays, and the child can't replace it with “No”.
  medical.type = 'BOOLEAN';
  // The open page still has the question in its old form, so it is loaded again.
  await page.reload();
  await part(page, 'Medical').click();
  await expect(detail(page).getByText('Nut allergy, Sami: and bees')).toBeVisible();
  await detail(page)
    .getByRole('button', { name: /Medical conditions/ })
    .click();
  await detail(page).getByRole('radio', { name: 'No', exact: true }).click();
  await detail(page).getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('To keep you safe')).toBeVisible();
  // After the refused “No”, the earlier text counts as a yes and is kept whole behind it.
  await expect(detail(page).getByText('Yes: Nut allergy, Sami: and bees')).toBeVisible();
  await part(page, 'Profile').click();
  // Waits for a button that he does have, so the missing “Add family” isn't just a profile that is
  // still loading.
  await expect(detail(page).getByRole('button', { name: 'Edit Profile', exact: true })).toBeVisible();
  await expect(detail(page).getByRole('button', { name: 'Add family' })).toBeHidden();
});
