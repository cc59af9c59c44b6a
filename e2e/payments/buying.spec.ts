import { expect, test } from '../journey';

test.describe('a family', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('is not sold a membership that it has', async ({ page }) => {
    await page.goto('/app/payments/membership/1002');
    await page.getByRole('button', { name: /Junior membership/ }).click();
    await expect(page.getByText('Paid', { exact: true }).last()).toBeVisible();
    await expect(page.getByRole('button', { name: 'Buy now' })).toBeHidden();
  });
});

test.describe('a treasurer', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('fines a member from the first page', async ({ page }) => {
    await page.goto('/app/home');
    await page.locator('#quickLinksBut').click();
    const fines = page.locator('ion-modal .card', { hasText: 'Late for kick-off again?' });
    await fines.getByRole('button', { name: 'Allocate' }).click();
    await page.getByRole('button', { name: /General fine/ }).click();
    await expect(page.getByRole('heading', { name: 'Choose members' })).toBeVisible();
  });
});
