/*
 * Goes through the welcome slides as a visitor, up to the login page, and looks for a club as a
 * player would. A phone starts with slides that a wide window doesn't have, so the first test
 * takes extra steps there until both layouts are at the same slide.
 */
import { expect, test } from '../journey';

test('a visitor goes through the slides, and can log in at any time', async ({ page, isMobile }) => {
  await page.goto('/welcome');
  const logIn = page.getByRole('button', { name: 'Log in' });
  const next = page.getByRole('button', { name: 'Next slide' });
  await expect(page.getByRole('button', { name: 'Previous slide' })).toBeDisabled();
  if (isMobile) {
    await expect(page.getByText('Swipe to discover more')).toBeVisible();
    await next.click();
    await expect(page.getByText('Join a club to:')).toBeInViewport();
    await next.click();
  }
  await expect(page.getByText('Say yes to Saturday')).toBeInViewport();
  await expect(page.getByText('Swipe to discover more')).toBeHidden();
  // The second click leads to the last slide, where the button for the next one is disabled.
  await next.click();
  await next.click();
  await expect(page.getByText('Fees without the chasing')).toBeInViewport();
  await expect(next).toBeDisabled();
  await logIn.last().click();
  await expect(page.getByRole('heading', { name: 'Login' })).toBeVisible();
});

test('a player finds the club by part of its name', async ({ page }) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Join team' }).first().click();
  // The search has to ignore the capital letter and the apostrophe in "St Brannoc’s School".
  await page.getByPlaceholder('Name of your club').fill('brannocs');
  await page.getByRole('button', { name: 'St Brannoc’s School' }).click();
  await expect(page.getByRole('alertdialog')).toContainText('Join this club?');
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'Back' }).click();
  await expect(page.getByRole('heading', { name: 'Connecting you to your club' }).first()).toBeVisible();
});
