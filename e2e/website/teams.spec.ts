/*
 * Follows a webmaster's edits to a team's page, from typing through saving to publishing, and also
 * the case where the edits are abandoned. The first test compares three states: what the page
 * shows, what the server has stored and what visitors get. The second checks that text left
 * unsaved neither returns nor causes a browser warning on reload.
 */
import { labelsOf } from '../../apps/server/src/contacts/records';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { requestSender } from '../../apps/server/src/testing/asking';
import { expect, test } from '../journey';

// Maëlle is a webmaster, but not an administrator.
test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

const late = { timeout: 60_000 };

test('a webmaster organises the squad of a team, and visitors see it after it is published', async ({
  page,
  server,
}) => {
  test.slow();
  const { world } = server;
  // Sets the mark in every stored entry before the page opens, so it is there whichever person the
  // page loads.
  for (const actions of actionsAndAttributesOf(world).actions.values()) {
    actions.set('seenSitesTeamsSettings', { name: 'seenSitesTeamsSettings', latestDate: 1 });
  }
  const { addressId } = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId)!;
  const { addresses } = directoryOf(world);
  // Without this consent, Wren must be listed apart, be missing from the organiser and not appear
  // on the published page.
  addresses.set(addressId, { ...addresses.get(addressId), publicationConsent: false });
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  // Looks the squad up again at each call, so it gives the stored state of that moment. A team and
  // its contact label share one id.
  const squad = () =>
    labelsOf(world, 'saltmarsh').find(({ contactLabelId }) => contactLabelId === teamId)?.sitesData?.squadData
      ?.squadInfo;

  await page.goto('/app/website/teams');
  await page.locator('app-teams').getByText('Women’s 2nds', { exact: true }).click();
  const options = page.locator('app-team-options');
  await options.locator('ion-segment-button', { hasText: 'Squad' }).click();
  await expect(options.locator('.without')).toContainText('Wren Ito', late);

  await options.getByRole('button', { name: 'Organise Squad' }).click();
  const organiser = page.locator('app-organise-squad');
  await expect(organiser.getByRole('button', { name: 'Noor Haddad', exact: true })).toBeVisible(late);
  await expect(organiser.getByText('Wren Ito')).toHaveCount(0);
  // At the same time, an administrator changes the squad.
  const { sitesData } = labelsOf(world, 'saltmarsh').find(({ contactLabelId }) => contactLabelId === teamId)!;
  // The organiser is already open and doesn't know this entry. It goes to the end, so the first
  // entry stays 'Staff' until the webmaster saves.
  const squadData = { lastUpdated: 1, squadInfo: [...squad()!, { subtitle: 'On loan' }] };
  await requestSender(world)('Gwenllian Prys-Abercrombie', 'saveUpdateContactLabel', {
    contactLabelId: teamId,
    sitesData: { ...sitesData, squadData },
  });
  await organiser.getByLabel('Noor Haddad’s position').fill('CPT');
  await organiser.getByRole('button', { name: 'Add heading' }).click();
  // Looks like template code. If anything evaluated it, the heading would read "Who 42 plays".
  const typed = 'Who <%= 6 * 7 %> plays';
  await organiser.getByLabel('Heading', { exact: true }).first().fill(typed);
  await organiser.getByRole('button', { name: 'Update', exact: true }).click();
  await expect(options.getByRole('heading', { name: typed })).toBeVisible(late);
  // Update changes only the page; the server still has the old first heading.
  expect(squad()?.[0]).toEqual({ subtitle: 'Staff' });

  const publish = options.getByRole('button', { name: 'Publish again' });
  // Publishing has to wait for Save, which stores the edits.
  await expect(publish).toBeDisabled();
  await options.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(publish).toBeEnabled(late);
  expect(squad()?.[0]).toEqual({ subtitle: typed });
  // Saving must keep the administrator's entry, not overwrite the squad with the list that the
  // organiser opened with.
  expect(squad()).toContainEqual({ subtitle: 'On loan' });
  await publish.click();
  const tasks = page.locator('app-publish-task-modal');
  // Wait for the dialog to appear first, or the next check could pass before it has opened.
  await expect(tasks).toBeVisible(late);
  await expect(tasks).toHaveCount(0, { timeout: 90_000 });

  await page.goto(`/sites/saltmarsh/teams/team/${teamId}/squad`, late);
  await expect(page.getByRole('heading', { name: typed })).toBeVisible(late);
  await expect(page.locator('.member-item', { hasText: 'Noor Haddad' })).toContainText('CPT');
  // Means something only because the heading above has shown that the page is loaded.
  await expect(page.getByText('Wren Ito')).toHaveCount(0);
});

test('a webmaster who leaves without saving finds the old text, and can reload without a warning', async ({
  page,
  server,
  isMobile,
}) => {
  for (const actions of actionsAndAttributesOf(server.world).actions.values()) {
    actions.set('seenSitesTeamsSettings', { name: 'seenSitesTeamsSettings', latestDate: 1 });
  }
  let isAsked = false;
  // With a listener attached, Playwright leaves dialogs to it, so it must accept them or the page
  // would hang.
  page.on('dialog', async (dialog) => {
    isAsked = true;
    await dialog.accept();
  });
  await page.goto('/app/website/teams');
  const team = page.locator('app-teams').getByText('Women’s 2nds', { exact: true });
  await team.click();
  const introduction = page.getByRole('textbox', { name: 'Introduction' });
  // Read before typing, and later compared as inner text too, so that line breaks are treated
  // alike.
  const stored = await introduction.innerText();
  await introduction.click();
  await page.keyboard.type('Never saved. ');
  // On a phone, this page has no tabs. Leave it with the back button.
  if (isMobile) {
    await page.goBack();
  } else {
    await page.getByRole('link', { name: 'Calendar', exact: true }).click();
  }
  // This button belongs to the page, so it doesn't set `isAsked`, which only browser dialogs do.
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  await expect(page).not.toHaveURL(/open/);
  // Going back on a phone led to the list of teams, so the team is opened again. Elsewhere the
  // calendar came next in the history, so one step back returns to the team.
  await (isMobile ? team.click() : page.goBack());
  await expect(introduction).toHaveText(stored, { useInnerText: true });
  // A page that still held the edit as unsaved could raise a browser warning here.
  await page.reload();
  expect(isAsked).toBe(false);
});
