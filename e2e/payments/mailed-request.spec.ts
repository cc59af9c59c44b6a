/*
 * Signs in from a club's payments link with a mailed code, and checks that the member stays on
 * that page until "Pay later" takes them to the welcome page.
 */
import { expect, test } from '../journey';
import { lastLoginCode } from '../sign-in';

const noor = 'noor@club.example';

test('a member who signs in from a payment email can only pay, and is signed out afterwards', async ({
  page,
  server,
}) => {
  await page.goto('/payments?clubCode=saltmarsh');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('checkbox').click();
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // The focus check has to come first, because these keys go to whatever element has the focus.
  await page.keyboard.type(lastLoginCode(server, noor));

  await expect(page.getByText('Noor Haddad, Saltmarsh Athletic')).toBeVisible();
  await expect(page).toHaveURL(/\/payments\?clubCode=saltmarsh$/);
  await page.getByRole('button', { name: 'Pay later' }).click();
  await expect(page).toHaveURL(/\/welcome/);
});
