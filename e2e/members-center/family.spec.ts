/*
 * Links and unlinks children and guardians as an administrator, once from the table of members and
 * once from a guardian's own profile. People are added to `server.world` before the page opens,
 * and the family dialog then does the work. After each change the test waits for the dialog to
 * show it before going on, because the next step depends on the links that are left.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator links a child to an aunt, and removes the link again', async ({ page, server }) => {
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'The table of members needs a wide window.');
  // A function, so that each check reads the membership as it is then and not as it was at the
  // start.
  const member = () =>
    server.world.membership('saltmarsh', server.world.personNamed('Sami Haddad').userAccountId);
  const rosa = { firstName: 'Rosa', lastName: 'Webb', email: 'rosa@people.example', dob: '1/1/1985' };
  server.world.joinClub('saltmarsh', server.world.addAccount(rosa).userAccountId);
  await page.goto('/app/manage/membersCenter');
  await page.getByPlaceholder('Search members, teams, keywords').fill('Sami Haddad');
  await page.locator('tbody').getByText('Sami', { exact: true }).click();
  await page.locator('app-contact-detail').getByRole('button', { name: 'Add family', exact: true }).click();

  const family = page.locator('app-family-links').last();
  await expect(family.getByRole('heading', { name: 'Guardians of Sami' })).toBeVisible();
  await family.getByRole('button', { name: 'Connect', exact: true }).first().click();
  const editor = page.locator('app-family-relation-editor');
  // Rosa isn't in any team, like a parent who was just added. The search must find her, too.
  await editor.getByLabel('Name', { exact: true }).fill('rosa');
  await expect(editor.getByText('Rosa Webb', { exact: true })).toBeVisible();
  // Replaces the first search, so Rosa is only looked up and never linked.
  await editor.getByLabel('Name', { exact: true }).fill('wren');
  await editor.getByText('Wren Ito', { exact: true }).click();
  // Choosing a person isn't enough: Save stays disabled until the relation is filled in.
  await expect(editor.getByRole('button', { name: 'Save', exact: true })).toBeDisabled();
  await editor.getByLabel('How is Wren related to Sami?', { exact: true }).fill('Aunt');
  await editor.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(family.getByRole('button', { name: 'Aunt', exact: true })).toBeVisible();
  // Sami had one guardian before, so Wren makes two. After the link is removed, one must be left.
  expect(member()?.guardianIds).toHaveLength(2);

  await family.getByRole('button', { name: 'Aunt', exact: true }).click();
  await page.getByRole('button', { name: 'Remove Link', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  await expect(family.getByRole('button', { name: 'Aunt', exact: true })).toBeHidden();
  expect(member()?.guardianIds).toHaveLength(1);
});

test('an administrator removes a guardian, and is warned when the guardian will leave the club @phone', async ({
  page,
  server: { world },
}) => {
  // Creates an account, adds it to the club with the given fields and returns the membership,
  // ready to be put in a team.
  const join = (firstName: string, fields: object) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '', dob: '1/1/2016' });
    return world.joinClub('saltmarsh', userAccountId, fields);
  };
  // Ana comes first, because the children need her id to name her as their guardian.
  const { userAccountId: ana } = join('Ana', {});
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  for (const name of ['Leo', 'Mia']) {
    world.assignToTeam(join(name, { namedGuardianIds: [ana] }), teamId, 'Player');
  }
  // She is only on the team for her children.
  world.assignToTeam(world.membership('saltmarsh', ana)!, teamId, 'Guardian');
  await page.goto(`/app/contacts/open/${ana}`);
  await page.getByRole('button', { name: 'Manage Family Links', exact: true }).click();
  const family = page.locator('app-family-links').last();
  const warning = page.getByText('No active groups');
  // Stops before the confirmation, since the two removals are confirmed in different ways.
  const remove = async () => {
    await family.getByRole('button', { name: 'Guardian', exact: true }).first().click();
    await page.getByRole('button', { name: 'Remove Link', exact: true }).click();
  };
  await remove();
  await expect(page.getByText('Are you sure you wish to remove Ana Ruiz')).toBeVisible();
  // Mia or Leo still links Ana to the team after the first removal, so there is nothing to warn
  // about yet.
  await expect(warning).toBeHidden();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  // Waits until one link is left. Otherwise the second removal could click the one that is just
  // disappearing.
  await expect(family.getByRole('button', { name: 'Guardian', exact: true })).toHaveCount(1);
  await remove();
  // This was her last child, and she was on the team only as a guardian. The warning therefore
  // comes first, with a Continue before the usual question.
  await expect(warning).toBeVisible();
  await page.getByRole('button', { name: 'Continue', exact: true }).click();
  await page.getByRole('button', { name: 'Yes', exact: true }).click();
  // Polled, because she leaves the club on the server some time after the click.
  await expect.poll(() => world.membership('saltmarsh', ana)).toBeUndefined();
});
