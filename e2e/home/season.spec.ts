/*
 * Follows the question of who takes part this season. A parent answers it in a dialog, loses it
 * when the family is removed from the club, or reaches it through a registration link. The first
 * two tests use the page from the defaults, and the third opens its own page with a link that
 * carries a newly issued pass.
 */
import { registrationLinkFor } from '@common/registration-link';
import { createPass } from '../../apps/server/src/passes';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'brannocs' });

test('a parent says who in the family takes part this season, and isn’t asked again', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  const ask = page.locator('ion-modal.show-modal');
  await expect(ask.getByRole('heading', { name: 'Season opt-in' })).toBeVisible();
  const confirm = ask.getByRole('button', { name: 'Confirm' });
  // Nobody has an answer yet. The click further down waits until the button is enabled, so it also
  // shows that the answers unlock it.
  await expect(confirm).toBeDisabled();
  await ask.getByRole('group', { name: 'Noor' }).getByRole('button', { name: 'Out' }).click();
  await ask.getByRole('group', { name: 'Sami' }).getByRole('button', { name: 'In' }).click();
  // One refusal makes the first click fail and lets the second succeed. Nothing is chosen again in
  // between, so the dialog has to keep both answers.
  server.trouble('updateProfile', { refuse: 'Not today' });
  await confirm.click();
  await expect(page.getByText('Not today')).toBeVisible();
  await confirm.click();
  await expect(ask).toHaveCount(0);

  await page.reload();
  await expect(page.locator('.band').getByText('St Brannoc’s School')).toBeVisible();
  // Without this wait, the count of 0 could be met before the dialog had a chance to appear.
  await page.waitForLoadState('networkidle');
  await expect(ask).toHaveCount(0);
});

test('the question about the season disappears when the club removes the family', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  const ask = page.locator('ion-modal.show-modal');
  // The question appears after a few seconds.
  await expect(ask.getByRole('heading', { name: 'Season opt-in' })).toBeVisible({ timeout: 40_000 });
  // The requests go to the server in the coach's name and not through this page, so the open app
  // has to notice the removal itself.
  for (const name of ['Sami Haddad', 'Noor Haddad']) {
    const targetUserAccountId = server.world.personNamed(name).userAccountId;
    const club = { club: 'brannocs' };
    const coach = 'Oluwaseun Adébáyò-Fairweather';
    await requestSender(server.world)(coach, 'deleteContact', { targetUserAccountId }, club);
  }
  await expect(page.getByText('You’re no longer in this club')).toBeVisible();
  await expect(ask).toHaveCount(0);
});

test('a parent opens the club’s questions from an email, and is told that some are still unanswered', async ({
  pageOf,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // The pass and the link must name the same account and club.
  const userHash = server.world.issuePass(createPass('registration', userAccountId, 'brannocs'));
  const page = await pageOf('');
  await page.goto(`${registrationLinkFor({ club: 'brannocs', userAccountId, userHash })}?season=true`);
  await page.getByRole('button', { name: 'Not now' }).click();
  await expect(page.getByText('You haven’t answered all the questions yet')).toBeVisible();
});
