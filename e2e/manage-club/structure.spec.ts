/*
 * Changes the structure of a club as an administrator. The first test takes one team through
 * creation, a drag, a move by key and deletion, and counts the requests for a new order that reach
 * the server. Its steps build on each other, because they all need the same team. The second test
 * starts from the events of another club, and passes through the form for a team on its way to the
 * first training session.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * For the checks after a team is created or deleted, which may need longer than the default wait.
 */
const late = { timeout: 30_000 };

test('an administrator creates a team in a section, moves it, and deletes it', async ({ page, server }) => {
  const structure = page.getByText('Club structure', { exact: true }).filter({ visible: true }).first();
  await page.goto('/app/manage');
  await structure.click();
  await page.getByRole('button', { name: 'Add a team or group under Juniors', exact: true }).click();
  await page.getByLabel('Name', { exact: true }).fill('Under 16’s Girls');
  // The app derives this from the name, in lower case and without the spaces and the apostrophe.
  await expect(page.getByLabel('Name in email addresses')).toHaveValue('under16sgirls');
  await expect(page.getByRole('switch', { name: 'Team', exact: true })).toBeChecked();
  await page.getByRole('button', { name: 'Create', exact: true }).click();
  // The team was created. Going back must not open its form again.
  await expect(page).toHaveURL(/editTeams$/, late);
  await page.goBack();
  await expect(page).toHaveURL(/manage$/);
  await structure.click();

  const tree = page.locator('app-edit-teams').last();
  const team = tree.locator('.line', { hasText: 'Under 16’s Girls' });
  const before = tree.locator('.line', { hasText: 'Under 10 Sprats' });
  await expect(team).toBeVisible(late);
  // The mouse uses positions in the window, as boundingBox does, so the handle must be in view
  // before it is measured.
  await team.scrollIntoViewIfNeeded();
  const [from, to] = [await team.locator('.handle').boundingBox(), await before.boundingBox()];
  if (!from || !to) throw new Error('The teams are not on the page');

  await page.mouse.move(from.x + 8, from.y + 20);
  await page.mouse.down();
  // With the handle at 400 and the target at 300, the pointer goes from 420 to 390 and then to
  // 308, just inside the target's line. The steps produce several move events on the way, as a
  // real drag does.
  await page.mouse.move(from.x + 8, from.y - 10, { steps: 4 });
  await page.mouse.move(from.x + 8, to.y + 8, { steps: 8 });
  await page.mouse.up();
  await expect.poll(() => server.received('reorderContactLabel').length).toBe(1);
  // The team can also be moved with the arrow keys. The focus stays on its handle.
  const grip = team.getByRole('button', { name: 'Move Under 16’s Girls' });
  await grip.press('ArrowDown');
  // The count includes the drag, so 2 means that the key has sent one request of its own.
  await expect.poll(() => server.received('reorderContactLabel').length).toBe(2);
  await expect(grip).toBeFocused();

  await team.getByText('Under 16’s Girls').click();
  await page.getByRole('button', { name: 'Delete team/group' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await expect(team).toHaveCount(0, late);
});

test('an administrator who adds the first training session of a club creates its first team on the way', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf('Gwenllian Prys-Abercrombie', 'hollowood');
  await page.goto('/app/events');
  await page.getByRole('button', { name: 'Add event' }).first().click();
  await page.getByText('Training', { exact: true }).last().click();
  await page.getByRole('button', { name: 'Add a team', exact: true }).click();
  await page.getByLabel('Name', { exact: true }).fill('First Harriers');
  await page.getByRole('button', { name: 'Create', exact: true }).click();
  // After the team, the app offers to create its first training session.
  await expect(page.locator('app-edit-event')).toBeVisible(late);
  // The whole list is compared, so the new team must also be the only one in the club.
  expect(server.world.teamsOf('hollowood').map(({ name }) => name)).toEqual(['First Harriers']);
});
