/*
 * Checks the tour that opens by itself on the dashboard of an administrator. The server stores the
 * steps that were seen as an attribute, so both tests clear the attributes before they open the
 * page. Each test then leaves the tour by the button of a step, one to the form for a new member
 * and the other to the club documents.
 */
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

test('an administrator sees the tour on their first visit, and adds members from there', async ({
  page,
  server,
}) => {
  const { attributes } = actionsAndAttributesOf(server.world);
  attributes.clear();
  await page.goto('/app/dashboard');
  await expect(page.getByRole('heading', { name: 'Get everybody on board' })).toBeVisible();
  await page.getByRole('button', { name: 'Next', exact: true }).click();
  await expect(page.getByRole('img', { name: '2 of 8' })).toBeVisible();
  await expect(page.getByRole('heading', { name: 'Plan the season' })).toBeVisible();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.getByRole('button', { name: 'Add members' }).click();

  await expect(page.getByRole('heading', { name: 'What your club can do' })).toBeHidden();
  await expect(page.getByRole('heading', { name: 'Add a new member' })).toBeVisible();
  // The value lists the two steps that were seen. Going back to the first one doesn't add it
  // again.
  expect([...attributes.values()].map(({ value }) => value)).toEqual(['members,calendar']);
});

test('an administrator gets from the tour to the club documents, which aren’t activated yet', async ({
  page,
  server,
}) => {
  actionsAndAttributesOf(server.world).attributes.clear();
  await page.goto('/app/dashboard');
  for (const place of [1, 2, 3, 4, 5, 6]) {
    await expect(page.getByRole('img', { name: `${place} of 8` })).toBeVisible();
    await page.getByRole('button', { name: 'Next', exact: true }).click();
  }
  // Six clicks on Next lead from step 1 to step 7, which has this button.
  await page.getByRole('button', { name: 'Go to Club Documents' }).click();
  await expect(page.getByRole('button', { name: 'Activate', exact: true })).toBeVisible();
  await expect(page).toHaveURL(/dashboard/);
});
