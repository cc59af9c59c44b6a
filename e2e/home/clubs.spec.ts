/*
 * Checks what happens when a member belongs to several clubs, or joins and leaves them while the
 * app is open. A switch must carry the whole app along: the name and colours, the tabs, the
 * history and the club that opens next time. Some tests prepare memberships, relatives or privacy
 * marks directly in the world of the test server, and then act through the pages. The order
 * matters there: the app loads what was changed before the first page, but has to discover what is
 * changed later.
 */
import { directoryOf } from '../../apps/server/src/contacts/state';
import { eventsOf } from '../../apps/server/src/events/state';
import { actionsAndAttributesOf } from '../../apps/server/src/sign-up/marks';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member switches to another club, and the app uses that club’s colours', async ({ page }) => {
  await page.goto('/app/events');
  const first = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--club-first'));
  await expect.poll(first).toBe('#7b1e3e');
  // Open an event first, so that the history and the calendar tab hold a page of this club.
  await page.getByText('Hillside Rovers').first().click();
  await expect(page).toHaveURL(/events\/open/);

  // The navigation consists of links or of tabs, depending on the layout, so accept either.
  await page
    .getByRole('link', { name: 'Home', exact: true })
    .or(page.getByRole('tab', { name: 'Home', exact: true }))
    .click();
  await page.getByRole('button', { name: 'Change club' }).first().click();
  const clubs = page.locator('ion-modal.show-modal');
  await expect(clubs.getByRole('heading', { name: 'Switch club' })).toBeVisible();
  await clubs.getByRole('button', { name: 'Tern Point Netball & Basketball Association' }).click();

  await expect(clubs).toBeHidden();
  await expect(page).toHaveURL(/\/app\/dashboard$/);
  const name = page.locator('.band').getByText('Tern Point Netball & Basketball Association');
  await expect(name).toBeVisible();
  await expect(page.getByText('Saltmarsh Athletic')).toHaveCount(0);
  // No poll is needed here: the name of the new club is already visible, and the colour must have
  // changed by then.
  expect(await first()).toBe('#ffe27a');
  // The back button must not open the event of the previous club, because that would switch clubs again.
  await page.goBack();
  await expect(page).toHaveURL(/\/app\/events$/);
  await expect(page.getByRole('heading', { name: 'Calendar' }).first()).toBeVisible();
  expect(await first()).toBe('#ffe27a');
  // Return to where the switch ended, so that the reload starts on the dashboard and not in the
  // calendar.
  await page.goForward();

  // After a restart, the app opens the club that the member used last.
  await page.reload();
  await expect(name).toBeVisible();
});

test('a member follows a link into another club, and the tabs no longer show pages of the first club', async ({
  page,
}) => {
  const tab = (name: string) =>
    page.getByRole('link', { name, exact: true }).or(page.getByRole('tab', { name, exact: true }));
  await page.goto('/app/events');
  await page.getByText('Hillside Rovers').first().click();
  await expect(page).toHaveURL(/events\/open/);
  await tab('Home').click();
  await expect(page).toHaveURL(/dashboard$/);
  // Change the address inside the running app. A page.goto would start the app afresh and lose the
  // pages that the tabs remember, which are the point of this test.
  await page.evaluate(() => {
    history.pushState({}, '', '/app/dashboard/tern');
    dispatchEvent(new PopStateEvent('popstate'));
  });
  await expect(page.locator('.band').getByText(/^Tern Point/)).toBeVisible();
  await tab('Calendar').click();
  await expect(page).toHaveURL(/\/app\/events$/);
  await expect(page.getByText('Walking Netball').first()).toBeVisible();
  await expect(page.getByText('Under 12 Otters')).toHaveCount(0);
});

test.describe('an aunt who also has a child in another club', () => {
  test.use({ as: 'Wren Ito' });

  test('sees her child’s next events in the list of clubs, but not her nephew’s', async ({
    page,
    server: { world },
  }) => {
    const { userAccountId: wren } = world.personNamed('Wren Ito');
    const nephew = world.membership('saltmarsh', world.personNamed('Sami Haddad').userAccountId)!;
    // The aunt is only a relative of her nephew, but a guardian of the child added below. The list
    // must tell the two apart.
    directoryOf(world).relatives.set(nephew.addressId, new Set([wren]));
    const { userAccountId } = world.addAccount({
      firstName: 'Emi',
      lastName: 'Ito',
      email: '',
      dob: '1/1/2016',
    });
    const { teamId } = world.teamsOf('tern').find(({ name }) => name === 'Mini Terns')!;
    // The result of joinClub is the membership that the team needs, so the child joins the club
    // before the team.
    world.assignToTeam(world.joinClub('tern', userAccountId, { namedGuardianIds: [wren] }), teamId, 'Player');

    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Change club' }).first().click();
    const clubs = page.locator('ion-modal.show-modal');
    await expect(clubs.getByText('Emi')).toBeVisible();
    // The child's name is visible by now, so the list is filled, and the absence of the nephew
    // means something.
    await expect(clubs.getByText('Sami')).toHaveCount(0);
  });
});

test.describe('a member who has refreshed the app', () => {
  test.use({ as: 'Noor Haddad', club: 'tern' });

  test('still has to accept the privacy notice of the next club that she opens', async ({ page, server }) => {
    const noor = server.world.personNamed('Noor Haddad').userAccountId;
    const { dravoVoucherId } = server.world.clubs.get('saltmarsh')!;
    const { attributes } = actionsAndAttributesOf(server.world);
    // Remove the mark of this person for this club only, so that the club opened first doesn't ask
    // for consent too. JavaScript allows entries of a Map to be deleted while a loop goes over it.
    for (const [id, mark] of attributes) {
      const isIt = mark.name === 'privacyAccepted' && mark.userAccountId === noor;
      if (isIt && mark.dravoVoucherId === dravoVoucherId) {
        attributes.delete(id);
      }
    }
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Your profile and menu' }).click();
    await page.getByRole('button', { name: 'Refresh' }).click();
    // The refresh passes through an address that ends in resume. Wait for it, or the check for the
    // dashboard would pass before the refresh has begun.
    await expect(page).toHaveURL(/resume$/);
    await expect(page).toHaveURL(/dashboard$/);
    await expect(page.getByRole('button', { name: 'Change club' }).first()).toBeVisible();
    // The back button must not lead to that address again.
    await page.goBack();
    await expect(page).toHaveURL(/dashboard$/);

    await page.getByRole('button', { name: 'Change club' }).first().click();
    const clubs = page.locator('ion-modal.show-modal');
    await clubs.getByRole('button', { name: 'Saltmarsh Athletic' }).click();
    await expect(page.getByText('How we use your information')).toBeVisible();
  });
});

test('a member follows a link to an event of another club, and the app switches to that club', async ({
  page,
  server,
}) => {
  const walking = server.world.teamsOf('tern').find(({ name }) => name === 'Walking Netball')!;
  const events = [...eventsOf(server.world)('tern').values()];
  const { eventFixtureId } = events.find(({ contactLabelIds: [id] }) => id === walking.teamId)!;
  await page.goto(`/app/events/open/${eventFixtureId}`);
  await expect(page.getByText('Walking Netball').last()).toBeVisible();
  // The address may have -md after open. For the id 7, both /events/open/7 and /events/open-md/7
  // fit, but /events/open/77 doesn't.
  const isOpen = new RegExp(`/events/open(-md)?/${eventFixtureId}$`);
  await expect(page).toHaveURL(isOpen);

  const tab = (name: string) =>
    page.getByRole('link', { name, exact: true }).or(page.getByRole('tab', { name, exact: true }));
  await tab('Home').click();
  await expect(page).toHaveURL(/dashboard$/);
  await tab('Calendar').click();
  // On a phone, the tab opens the event again. In a wide window, it opens the calendar without the event.
  await expect(page).toHaveURL((page.viewportSize()?.width ?? 0) < 568 ? isOpen : /\/app\/events$/);
});

test('a member who is removed from the current club is told so, and the app opens another club', async ({
  page,
  server,
}) => {
  await page.goto('/app/dashboard');
  await expect(page.locator('.band').getByText('Saltmarsh Athletic')).toBeVisible();
  // Let the requests of the dashboard finish, so that the removal is first noticed after the click
  // on the calendar.
  await page.waitForLoadState('networkidle');
  server.world.leaveClub('saltmarsh', server.world.personNamed('Noor Haddad').userAccountId);
  await page
    .getByRole('link', { name: 'Calendar', exact: true })
    .or(page.getByRole('tab', { name: 'Calendar', exact: true }))
    .click();
  await expect(page.getByText('User not linked to this club, Saltmarsh Athletic')).toBeVisible();
  await expect(page.getByText('Walking Netball').filter({ visible: true }).first()).toBeVisible();
});

test('a member who has just been added to another club refreshes the list of clubs and opens it', async ({
  page,
  server: { world },
}) => {
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: 'Change club' }).first().click();
  // A second dialog opens on top of this one later, so tell them apart by their text.
  const clubs = page.locator('ion-modal.show-modal', { hasText: 'Switch club' });
  // Join only after the list is open, so that the list is out of date and the refresh has
  // something to find.
  world.joinClub('hollowood', world.personNamed('Noor Haddad').userAccountId);
  await clubs.getByRole('button', { name: 'Refresh' }).click();
  const told = page.locator('ion-modal.show-modal', { hasText: 'New club added!' });
  await told.getByRole('button', { name: 'Go', exact: true }).click();
  await expect(page.locator('.band').getByText('Hollowood Harriers')).toBeVisible();
  await expect(clubs).toBeHidden();
});
