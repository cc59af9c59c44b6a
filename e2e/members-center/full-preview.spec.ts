/*
 * Walks through the registration form inside the preview frame as a new member would, as far as
 * the guardian's details, and then goes back to the start. The form's own controls are in the
 * iframe, while the headings, the sample values and the Back button belong to the page around it,
 * so each step has to pick the right one of the two.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator tests the registration as a new member, and stays signed in', async ({ page }) => {
  await page.goto('/app/manage/fullPreview/club');
  const inside = page.frameLocator('iframe[name=preview]');
  await inside.getByRole('checkbox', { name: 'I agree to the T&C’s' }).click();
  await inside.getByRole('button', { name: 'Continue' }).click();
  await expect(page.getByRole('heading', { name: 'Privacy notice' })).toBeVisible();
  await inside.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
  await inside.getByRole('button', { name: 'Continue' }).click();
  await inside.getByRole('button', { name: 'I’m joining' }).click();
  // The sample values are offered outside the frame and land in the form inside it. The names of
  // these buttons are matched only in part, because the values contain changing digits, as the
  // pattern for the first name shows.
  await page.getByRole('button', { name: /^Insert first/ }).click();
  await page.getByRole('button', { name: /^Insert last/ }).click();
  await page.getByRole('button', { name: /^Insert 09/ }).click();
  await page
    .getByRole('button', { name: /@sample/ })
    .last()
    .click();
  await expect(inside.getByLabel('First name')).toHaveValue(/^first\d+$/);
  await expect(inside.getByLabel('Email')).toHaveValue(/@sample/);
  await inside.getByRole('button', { name: 'Next', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Parent or player?' })).toBeVisible();
  await inside.getByRole('button', { name: 'Yes, I’m registering them' }).click();
  await expect(page.getByRole('heading', { name: 'Guardian Details' })).toBeVisible();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Registration', exact: true })).toBeVisible();
  // A reload discards what the page holds in memory, so the administrator's button can only appear
  // again if the session has survived the test registration.
  await page.reload();
  await expect(page.getByRole('button', { name: 'Edit the form' })).toBeVisible();
});
