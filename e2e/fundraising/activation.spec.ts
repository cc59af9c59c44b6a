/*
 * Switches the club's rewards on with a target and off again, in one journey through the
 * fundraising page. After both changes, the test first waits for the page to show the new state,
 * and only then compares the club's record on the server. The steps build on each other, because
 * stopping needs the rewards that were activated before.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

test('an administrator activates BrivelRewards, sets a target, and switches the rewards off again', async ({
  page,
  server,
}) => {
  // A function, so that each comparison reads the record as it is at that moment.
  const scheme = () => server.world.clubs.get('hollowood')?.partnerData?.brivelKindred;
  await page.goto('/app/fundraising');
  await page.getByRole('button', { name: 'Activate BrivelRewards' }).first().click();
  await page.getByText('SET A FUNDRAISING TARGET').click();
  // The last two digits count as decimals: the typed 50000 is stored as a target of 500.
  await page.locator('app-number-input input').pressSequentially('50000');
  await page.getByRole('button', { name: 'Done', exact: true }).click();
  await page.getByRole('button', { name: 'Skip', exact: true }).click();
  await expect(page.getByText('Raised for the club')).toBeVisible();
  expect(scheme()).toMatchObject({ live: true, target: 500 });

  // The administrator opens the settings and changes nothing. The back button leads to the totals again.
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.locator('app-rewards-admin').getByRole('button', { name: 'Back', exact: true }).click();
  await expect(page.getByText('Raised for the club')).toBeVisible();
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.getByRole('button', { name: 'Stop Fundraising' }).click();
  // The confirmation has a button of the same name, so search only inside the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Stop Fundraising' }).click();
  await expect(page.getByText('Raise money by shopping')).toBeVisible();
  expect(scheme()).toMatchObject({ live: false, target: 0, boostStartDate: -1 });
});
