import { registrationLinkFor } from '@common/registration-link';
import { createPass } from '../../apps/server/src/passes';
import { asking } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'brannocs' });

test('a parent says once who of the family takes part this season', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const ask = page.locator('ion-modal.show-modal');
  await expect(ask.getByRole('heading', { name: 'Season opt-in' })).toBeVisible();
  const confirm = ask.getByRole('button', { name: 'Confirm' });
  await expect(confirm).toBeDisabled();
  await ask.getByRole('group', { name: 'Noor' }).getByRole('button', { name: 'Out' }).click();
  await ask.getByRole('group', { name: 'Sami' }).getByRole('button', { name: 'In' }).click();
  server.trouble('updateProfile', { refuse: 'Not today' });
  await confirm.click();
  await expect(page.getByText('Not today')).toBeVisible();
  await confirm.click();
  await expect(ask).toHaveCount(0);

  await page.reload();
  await expect(page.locator('.band').getByText('St Brannoc’s School')).toBeVisible();
  await page.waitForLoadState('networkidle');
  await expect(ask).toHaveCount(0);
});

test('the question goes with its club when that takes the family out', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const ask = page.locator('ion-modal.show-modal');
  // It comes after some seconds.
  await expect(ask.getByRole('heading', { name: 'Season opt-in' })).toBeVisible({ timeout: 40_000 });
  for (const name of ['Sami Haddad', 'Noor Haddad']) {
    const targetUserAccountId = server.world.personNamed(name).userAccountId;
    const club = { club: 'brannocs' };
    const coach = 'Oluwaseun Adébáyò-Fairweather';
    await asking(server.world)(coach, 'deleteContact', { targetUserAccountId }, club);
  }
  await expect(page.getByText('You are no longer in this club')).toBeVisible();
  await expect(ask).toHaveCount(0);
});

test('who puts off what the club asked by mail reads that it is still open', async ({ pageOf, server }) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const userHash = server.world.issuePass(createPass('registration', userAccountId, 'brannocs'));
  const page = await pageOf('');
  await page.goto(`${registrationLinkFor({ club: 'brannocs', userAccountId, userHash })}?season=true`);
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByText('Some questions are still open')).toBeVisible();
});
