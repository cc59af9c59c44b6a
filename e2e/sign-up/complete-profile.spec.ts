/*
 * Drives the profile form in a browser against a server whose data the tests can read and change
 * through server.world. Before each test the member's date of birth and gender are blanked and the
 * dashboard is opened, so the form is already on screen when a test begins. The tests then fill it
 * in, press Continue, and check the page, the stored accounts or both.
 */
import { EVERYTHING_VISIBLE, visibleContact } from '@common/visibility';
import { Contacts } from '../../apps/server/src/contacts/records';
import { setPassword } from '../../apps/server/src/sign-up/accounts';
import type { Account, Member, World } from '../../apps/server/src/world';
import { expect, test } from '../journey';

const club = 'saltmarsh';
test.use({ as: 'Noor Haddad', club });

/** Noor is a new member who hasn't completed her profile. */
test.beforeEach(async ({ server, page }) => {
  // person returns the stored account itself, so assigning to it changes what the server holds.
  // This has to come before the page opens, so that the dashboard loads with an incomplete
  // profile.
  Object.assign(person(server.world, 'Noor'), { dob: '', gender: '' });
  await page.goto('/app/dashboard');
  await expect(page.getByRole('heading', { name: 'Complete your profile' })).toBeVisible();
});

test('a new member completes her profile, and isn’t asked again', async ({ page, server }) => {
  const next = page.getByRole('button', { name: 'Continue' });
  const fullName = page.getByRole('textbox', { name: 'Full name' });
  // The server refuses longer names, so the field accepts no more characters.
  await expect(fullName).toHaveAttribute('maxlength', '255');
  await expect(next).toBeDisabled();
  await page.getByRole('button', { name: 'Why we ask: Date of birth' }).click();
  await expect(page.getByRole('alertdialog')).toContainText('Who can see it');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();

  // The form has one field for the name, but the account has two. The first word becomes firstName
  // and the rest lastName, here 'Noor' and 'Lina Haddad'.
  await fullName.fill('Noor Lina Haddad');
  await page.locator('ion-select').click();
  await page.getByRole('radio', { name: 'Female' }).click();
  // 31 June doesn't exist, so the member can't continue.
  await page.getByLabel('Day', { exact: true }).selectOption('31');
  await page.getByLabel('Month', { exact: true }).selectOption('June');
  await page.getByLabel('Year', { exact: true }).selectOption('1990');
  await expect(next).toBeDisabled();
  await page.getByLabel('Month', { exact: true }).selectOption('July');

  // The server sends an update of the member. It must not replace what the member has typed.
  const member = server.world.membership(club, person(server.world, 'Noor').userAccountId) as Member;
  // This contact is built from the stored account, which still has the old name and no gender or
  // date of birth. It therefore conflicts with what is in the form when it is pushed.
  const known = new Contacts(server.world, club).contactOf(member);
  server.push('activateUser', club, { contact: visibleContact(EVERYTHING_VISIBLE, known) });
  await next.click();
  await expect(page.getByRole('heading', { name: 'Complete your profile' })).toBeHidden();
  expect(person(server.world, 'Noor')).toMatchObject({
    firstName: 'Noor',
    lastName: 'Lina Haddad',
    gender: 'female',
    dob: '31/07/1990',
  });

  // A reload drops the state of the page, so the form stays away only if the profile was stored.
  // The dashboard heading is awaited first, because toBeHidden also passes on a page that is still
  // empty.
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Upcoming Events' })).toBeVisible();
  await expect(page.getByRole('heading', { name: 'Complete your profile' })).toBeHidden();
});

test('a new member enters the address of her old account, and confirms it with the password', async ({
  page,
  server,
}) => {
  const old = server.world.addAccount({ firstName: 'Noor', lastName: 'Haddad', email: 'noor@old.example' });
  setPassword(server.world, old.userAccountId, 'plaice and chips');
  await page.getByRole('textbox', { name: 'Email' }).fill('noor@old.example');
  await page.locator('ion-select').click();
  await page.getByRole('radio', { name: 'Female' }).click();
  // No date of birth was chosen here, and Continue still works. An empty date is accepted, unlike
  // the impossible 31 June above.
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByLabel('Password', { exact: true }).fill('plaice and chips');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Complete your profile' })).toBeHidden();
  // toEqual compares the whole list, so the old account must end up in this club and in no other.
  await expect.poll(() => server.world.clubsOf(old.userAccountId).map((one) => one.club)).toEqual([club]);
});

test('a new member keeps what she has typed when the server refuses it, and is then signed out', async ({
  page,
  server,
}) => {
  await page.getByRole('textbox', { name: 'Full name' }).fill('Noor Lina Haddad');
  await page.locator('ion-select').click();
  await page.getByRole('radio', { name: 'Female' }).click();
  server.trouble('updateProfile', { refuse: 'Requested Address is not owned' });
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect(page.getByText('We couldn’t save your profile')).toBeVisible();
  // The typed name has to be checked before Ok is pressed, because that leads to the welcome page,
  // where the form is gone.
  await expect(page.getByRole('textbox', { name: 'Full name' })).toHaveValue('Noor Lina Haddad');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page).toHaveURL(/welcome/);
  await expect(page.getByRole('heading', { name: 'Complete your profile' })).toBeHidden();
});

/**
 * Returns the first match in the order in which the accounts were added. The account has to exist:
 * the cast hides a missing one, and Object.assign would then throw.
 */
function person({ accounts }: World, firstName: string): Account {
  return [...accounts.values()].find((account) => account.firstName === firstName) as Account;
}
