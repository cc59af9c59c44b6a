/*
 * Signs people in through the popup of Google or Apple, from the login page and from the page for
 * new clubs. Where they end up depends on whether they have an account: Noor and Wren get into the
 * app, while Sam, who is new, gets to the steps for creating a club. The helper choose opens the
 * popup and picks a person there.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';

test('a member signs in with Google', async ({ page }) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  // Cancel is a link in the popup, like the people, so choose can click it too. The login page
  // must stay usable afterwards.
  await choose(page, 'Google', 'Cancel');
  await expect(page.getByRole('heading', { name: 'Login' })).toBeVisible();
  await choose(page, 'Google', 'Noor Haddad');
  await expect(page).toHaveURL(/\/app\//);
});

test('a new person signs in with Apple, goes back, and then signs in as a member', async ({ page }) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await choose(page, 'Apple', 'Sam Newcomer');
  await expect(page).toHaveURL(/\/welcome\/create$/);

  // The previous page may still be closing. Use the button of the new one.
  await page.locator('app-new-club-step').getByRole('button', { name: 'Back' }).click();
  await expect(page.getByRole('heading', { name: 'Login' })).toBeVisible();
  await choose(page, 'Apple', 'Wren Ito');
  await expect(page).toHaveURL(/\/app\//);
});

test('a new person signs in with Apple while creating a club, and continues with the club', async ({
  page,
}) => {
  await page.goto('/welcome/create');
  await choose(page, 'Apple', 'Sam Newcomer');
  await expect(page.getByRole('heading', { name: 'Your details' })).toBeVisible();
});

test('a member signs in with Google on the page for new clubs, and gets to home', async ({ page }) => {
  await page.goto('/welcome/create');
  await choose(page, 'Google', 'Noor Haddad');
  await expect(page).toHaveURL(/\/app\/dashboard/);
});

async function choose(page: Page, provider: string, person: string) {
  // Start to wait before the click. A popup that opens earlier would be missed.
  const popup = page.waitForEvent('popup');
  await page.getByRole('button', { name: `Sign in with ${provider}` }).click();
  await (await popup).getByRole('link', { name: person }).click();
}
