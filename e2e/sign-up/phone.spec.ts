/*
 * Signs members in by phone number, with a code that the server sends as a text message, and
 * checks what a person with an unknown number can do next. The tests first give Noor a verified
 * mobile on the server. Then enterNumber goes through the pages until the number is sent, and
 * lastCode reads the code from the server's outbox. The code has 5 digits for the British number
 * and 6 for the Spanish one.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test('a member signs in with the code from a text message', async ({ page, server }) => {
  const noor = server.world.personNamed('Noor Haddad');
  noor.mobiles = [{ number: '+447700900321', mobileVerified: true }];
  await enterNumber(page, '+44 7700 900321');
  await expect(page.getByLabel('Character 1')).toBeFocused();

  const code = await lastCode(server.world.outbox.letters, 5);
  // The member looks at the text message, and the phone reloads the page. The form for the code must stay open.
  await page.reload();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // The wrong code has to differ from the real one. If the server sent 12345, the test types
  // 12346, and otherwise 12345.
  await page.keyboard.type(code === '12345' ? '12346' : '12345');
  await expect(page.getByText('That code isn’t right.')).toBeVisible();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.getByLabel('Character 1').click();
  await page.keyboard.type(code);
  await expect(page).toHaveURL(/\/app\//);
});

test('a member abroad signs in with a longer code', async ({ page, server }) => {
  const noor = server.world.personNamed('Noor Haddad');
  noor.mobiles = [{ number: '+34612345678', mobileVerified: true }];
  await enterNumber(page, '+34 612 345 678');
  await expect(page.getByText('We’ve sent a code with 6 digits to')).toBeVisible();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(await lastCode(server.world.outbox.letters, 6));
  await expect(page).toHaveURL(/\/app\//);
});

test('a person with an unknown number can correct it, or look for their club', async ({ page }) => {
  await enterNumber(page, '+44 7700 999999');
  await expect(page.getByText('We don’t recognise')).toBeVisible();
  await page.getByRole('button', { name: 'Change the number' }).click();
  await expect(page.getByLabel('Phone')).toHaveValue('+44 7700 999999');
  await page.getByRole('button', { name: 'Log in with phone' }).click();
  await page.getByRole('button', { name: 'Find my club' }).click();
  await expect(page.getByPlaceholder('Name of your club')).toBeVisible();
});

async function enterNumber(page: Page, number: string) {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  // Without exact, this name would also match a button like "Log in with phone", since Playwright
  // looks for a part of the name and ignores case.
  await page.getByRole('button', { name: 'Phone', exact: true }).click();
  await page.getByRole('button', { name: 'No' }).click();
  await page.getByLabel('Phone').fill(number);
  await page.getByRole('button', { name: 'Log in with phone' }).click();
}

/**
 * Returns the code in the last text message. The page for the code may open before the message is sent, so wait for it.
 */
async function lastCode(letters: { text: string }[], digits: number): Promise<string> {
  // The last letter is looked up again at each call, because the message may arrive later. The \b
  // rejects longer codes: with 5 digits, 123456 doesn't match, since another digit follows the
  // fifth.
  const code = () => new RegExp(`^\\d{${digits}}\\b`).exec(letters.at(-1)?.text ?? '')?.[0];
  await expect.poll(code).toBeDefined();
  return code() ?? '';
}
