/*
 * Runs the contacts of the app in a real browser while the tests read and change the server's
 * world directly. A test usually prepares people, teams or refusals first, then opens a page, and
 * at the end checks either the screen or the state of the server. Changes to the world have to
 * come before the page loads if the app is to start with them. The tests share the helper that
 * finds a contact by name and the long timeout for the first load of the members. The file starts
 * as a coach in one club, and the groups further down switch to other people or another club.
 */
import type { Page } from '@playwright/test';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { profileLink } from '../../apps/server/src/letters';
import { expect, test } from '../journey';

// These options hold for the whole file. A group that calls test.use again replaces just the
// options it names, so a group that sets only the person keeps this club.
test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

/** A new device only starts to load the members after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

/**
 * The text matches any part of a contact and ignores case, so “Ade Abara” also finds “Ade
 * Abara-Quist”. The locator searches the page again at each use, and it can match several rows,
 * for which a click needs first().
 */
const row = (page: Page, name: string) => page.locator('app-contact', { hasText: name });

test('a coach adds a member to his team, changes her role and removes her again', async ({
  page,
  server,
}) => {
  // The fallback to an empty object and 0 keeps teamId a number for the address and the comparison
  // below, even if no team has this name.
  const { teamId = 0 } =
    server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters') ?? {};
  const idOf = (name: string) => server.world.personNamed(name).userAccountId;
  // Reads the world again on each call, so it shows the state at that moment. Without a membership
  // it gives undefined and not an empty list, so the last check of this test also proves that the
  // member stays in the club when she leaves the team.
  const rolesOf = (name: string) =>
    server.world
      .membership('saltmarsh', idOf(name))
      ?.roles.filter((role) => role.teamId === teamId)
      .map((role) => role.name);

  await page.goto(`/app/contacts/${teamId}`);
  await expect(row(page, 'Sami Haddad')).toBeVisible(synced);
  // A row that hasn't loaded yet counts as hidden too. The wait for another member of the team has
  // to come first, or this would pass on an empty list.
  await expect(row(page, 'Wren Ito')).toBeHidden();

  await page.getByRole('button', { name: 'Add members' }).click();
  const picker = page.locator('app-select-from-address-book');
  await picker.getByPlaceholder('Search members').fill('sami');
  await expect(picker.getByText('Already added')).toBeVisible();
  await picker.getByPlaceholder('Search members').fill('wren');
  // This looks in the whole page and not just in the picker. It finds a single checkbox because
  // she isn't in the team's own list yet.
  const wren = row(page, 'Wren Ito').getByRole('checkbox');
  await wren.click();
  await expect(wren).toBeChecked();
  await picker.getByRole('button', { name: 'Done' }).click();
  await expect(picker).toBeHidden();
  // The number in the placeholder tells the search field of the team apart from the one in the
  // picker, which says “Search members” without a number.
  await page.getByPlaceholder(/^Search \d+ members/).fill('wren');
  await expect(row(page, 'Wren Ito')).toBeVisible();
  // The roles are read once, without polling, so the server must have stored the new role by the
  // time the row is visible.
  expect(rolesOf('Wren Ito')).toEqual(['Player']);

  await page.getByRole('button', { name: 'More about Wren Ito' }).click();
  await page.getByRole('button', { name: 'Teams and roles' }).click();
  await page.locator('app-teams-role-item', { hasText: 'Under 12 Otters' }).locator('ion-select').click();
  await page.getByRole('radio', { name: 'Coach' }).click();
  // Nothing on the screen was awaited after the choice of the new role, so this polls until the
  // change has reached the server.
  await expect.poll(() => rolesOf('Wren Ito')).toEqual(['Coach']);
  // The coach doesn't manage this team, so he can't add anybody to it.
  await page.getByRole('button', { name: 'Add to Men’s 2nds' }).click();
  await expect(page.getByText('Only managers of this team or group')).toBeVisible();
  await page.locator('ion-toast').getByRole('button', { name: 'Ok', exact: true }).click();
  await page.locator('app-allocate-user').getByRole('button', { name: 'Close' }).click();

  await page.getByRole('button', { name: 'More about Wren Ito' }).click();
  await page.getByRole('button', { name: 'Remove' }).click();
  await expect(row(page, 'Wren Ito')).toBeHidden();
  expect(rolesOf('Wren Ito')).toEqual([]);
});

test('a coach removes a child from the team together with the mother, and the list doesn’t jump', async ({
  page,
}) => {
  await page.goto('/app/contacts/8');
  // The number in the placeholder is the size of the team. Waiting for 24 makes sure that the
  // whole list is there before anybody is removed. The child and the mother leave together, so 22
  // must remain afterwards.
  await expect(page.getByPlaceholder('Search 24 members')).toBeVisible(synced);
  await page.getByRole('button', { name: 'More about Callum Vega' }).click();
  await page.getByRole('button', { name: 'Remove' }).click();
  // The menu has a button with the same name, so the confirmation is looked up inside the alert.
  await page.locator('ion-alert').getByRole('button', { name: 'Remove' }).click();
  await expect(page.getByPlaceholder('Search 22 members')).toBeVisible();
  // Being visible isn't enough here, because a row that is scrolled out of sight counts as visible
  // too. Only a check against the viewport notices that the list has jumped.
  await expect(row(page, 'Bilal Quigley')).toBeInViewport();
});

test('a coach restarts the app, and the members appear at once, with all changes since', async ({
  page,
  server,
}) => {
  await page.goto('/app/contacts');
  await expect(row(page, 'Ade Abara')).toBeVisible(synced);
  // A search without results comes first, to show that the list returns when the text is replaced.
  // The fill call overwrites the old text and doesn't add to it.
  await page.getByPlaceholder(/^Search/).fill('under 13 coach');
  await expect(page.getByText('No members')).toBeVisible();
  await page.getByPlaceholder(/^Search/).fill('Ade');
  await expect(row(page, 'Ade Abara')).toBeVisible();

  // Changes the account in the world while the app is already open. The new last name must reach
  // the app through a later sync, after the restart.
  Object.assign(server.world.personNamed('Ade Abara'), { lastName: 'Abara-Quist', edited: Date.now() });
  // The app saves its data on the device every two seconds. Reload the page until the data is there.
  await expect
    .poll(
      async () => {
        // Each try reloads the page and waits for a member whose name doesn't change, so the row
        // appears with old and new data alike. Then it reads the timestamp of the latest sync
        // request. A value above 0 means that the app started with saved data and asks for the
        // changes since then. The growing pauses between the tries leave the app time to save
        // before the next reload interrupts it.
        await page.reload();
        await expect(row(page, 'Ade Zieliński')).toBeVisible();
        return server.received('syncAddressBook').at(-1)?.fields['syncTimestamp'];
      },
      { intervals: [0, 3000, 6000, 12_000], timeout: 60_000 },
    )
    .toBeGreaterThan(0);
  await expect(row(page, 'Ade Abara-Quist')).toBeVisible();
});

test('a coach is told that an old filter still hides members, and shows all', async ({ page, server }) => {
  const coach = server.world.personNamed('Oluwaseun Adébáyò-Fairweather');
  const { brivelSettings } = coach;
  const contactsFilter = { filterAge: 'Under18', sortBy: 'Name', showGuardians: true, showInvited: true };
  // The other settings of the coach are copied and only the filter is replaced. This has to happen
  // before the page opens, because the test is about a filter that is there from the start.
  Object.assign(coach, { brivelSettings: { ...brivelSettings, contactsFilter } });
  await page.goto('/app/contacts');
  await expect(row(page, 'Alba Almeida')).toBeVisible(synced);
  // This member doesn't pass the age filter. The check comes after another row is visible, since
  // it would also pass while nothing has loaded.
  await expect(row(page, 'Ade Zieliński')).toBeHidden();
  await page.getByRole('button', { name: 'Show all' }).click();
  await expect(row(page, 'Ade Zieliński')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Show all' })).toBeHidden();
});

test('a coach finds members who aren’t in any team', async ({ page, server }) => {
  const { world } = server;
  const nia = world.addAccount({ firstName: 'Nia', lastName: 'Okafor', email: 'nia@club.example' });
  // The new account joins the club but gets no team. As an administrator she is a different case
  // from the ordinary search for a member, so the loop below looks for both people.
  world.joinClub('saltmarsh', nia.userAccountId, { isAdministrator: true });

  await page.goto('/app/contacts');
  const search = page.getByPlaceholder(/^Search \d+ members/);
  for (const name of ['Tomasz Quill', 'Nia Okafor']) {
    await search.fill(name);
    await expect(row(page, name)).toBeVisible();
  }
});

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('isn’t told that she is alone in the club when her filter finds only one member', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const { userAccountId, brivelSettings } = world.personNamed('Gwenllian Prys-Abercrombie');
    const sami = world.personNamed('Sami Haddad');
    for (const account of world.accounts.values()) {
      // Gives everybody but one child a birth date in 1980, so that the filter for people under 18
      // leaves a single match. The comparison is by identity, so it relies on personNamed
      // returning the same object that the accounts hold.
      if (account !== sami) {
        account.dob = '1/1/1980';
      }
    }
    const contactsFilter = { filterAge: 'Under18', sortBy: 'Name', showGuardians: true, showInvited: true };
    Object.assign(world.accounts.get(userAccountId)!, {
      brivelSettings: { ...brivelSettings, contactsFilter },
    });
    await page.goto('/app/contacts');
    // The button shows that the members are loaded and the filter is active. Without this wait,
    // the check that the text for an empty club is missing would pass too early.
    await expect(page.getByRole('button', { name: 'Show all' })).toBeVisible(synced);
    await expect(row(page, 'Sami Haddad')).toBeVisible();
    await expect(page.getByText('You’re the first one here')).toBeHidden();
    await expect(page.getByPlaceholder(/^Search/)).toBeVisible();
  });

  test('can try again to invite somebody after the server has refused it', async ({ page, server }) => {
    // The test counts on the refusal to hit just the first request, because the same person is
    // invited successfully further down.
    server.trouble('inviteUser', { refuse: 'Not now, please' });
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Club tools' }).click();
    await page.getByRole('button', { name: 'Add members' }).click();
    await page.getByRole('button', { name: /Invite people/ }).click();
    await page.getByLabel('First name').fill('Ida');
    await page.getByLabel('Last name').fill('Berg');
    await page.getByLabel('Or an email address').fill('ida@mail.example');
    await page.getByRole('button', { name: 'Invite 1 person' }).click();
    await expect(page.getByText('Not now, please')).toBeVisible();
    // The refused person has to stay selected. That is why the next button says “Invite 2 people”:
    // it counts this person and the one entered next.
    await expect(page.getByRole('checkbox', { name: /Ida Berg/ })).toBeChecked();
    // A member already has this email address. The list explains this, and doesn't select the new person.
    await page.getByLabel('First name').fill('Noa');
    await page.getByLabel('Last name').fill('Berg');
    await page.getByLabel('Or an email address').fill('noor@club.example');
    await page.getByRole('button', { name: 'Invite 2 people' }).click();
    await expect(page.getByText(/Invitation sent to Ida Berg/)).toBeVisible();
    await expect(page.getByRole('alert')).toContainText(
      'Noor Haddad is already a member with this email address',
    );
    // Of the two people, one invitation was sent and the other was not. The person with the known
    // address must be left unselected, so that pressing the button again wouldn't include her.
    await expect(page.getByRole('checkbox', { name: /Noa Berg/ })).not.toBeChecked();
    await page.locator('app-invite-phone-contacts').getByRole('button', { name: 'Close' }).click();
    await expect(page.locator('app-invite-phone-contacts')).toHaveCount(0);
  });
});

/** Taps the back button of the page with this heading. */
const goBackFrom = (page: Page, heading: string) =>
  page
    .locator('.ion-page:not(.ion-page-hidden)', {
      has: page.getByRole('heading', { name: heading, exact: true }),
    })
    .last()
    .getByRole('button', { name: 'Back', exact: true })
    .click();

test('a coach opens a member by a link, and the back buttons lead to home', async ({
  page,
  server,
  isMobile,
}) => {
  test.skip(!isMobile, 'In a wide window, the tabs are always visible.');
  // Opening the address directly leaves no earlier page of the app to return to. The back button
  // then has to lead to the parent page: from the member to the contacts, and from there to the
  // dashboard.
  await page.goto(`/app/contacts/open/${server.world.personNamed('Bo Li').userAccountId}`);
  // Ionic keeps earlier pages in the document and marks them as hidden. The helper therefore skips
  // hidden pages and looks for the exact heading, so that it doesn't press the back button of a
  // page underneath.
  await goBackFrom(page, 'Bo Li');
  await expect(page).toHaveURL('/app/contacts');
  await goBackFrom(page, 'Contacts');
  await expect(page).toHaveURL('/app/dashboard');
});

test('a coach opens the contacts by a link, looks at a member, and the back buttons lead to home', async ({
  page,
  isMobile,
}) => {
  test.skip(!isMobile, 'In a wide window, the tabs are always visible.');
  await page.goto('/app/contacts');
  await row(page, 'Ade Zieliński').first().click();
  await expect(page).toHaveURL(/contacts\/open\/\d+$/);
  // This is the back button of the browser, which follows the history. The next step uses the
  // button in the app, which must still find its way to the dashboard after that.
  await page.goBack();
  await expect(page).toHaveURL('/app/contacts');
  await goBackFrom(page, 'Contacts');
  await expect(page).toHaveURL('/app/dashboard');
});

test('a coach opens an event in a child’s calendar, and the back buttons lead back to the child', async ({
  page,
  server,
  isMobile,
}) => {
  test.skip(!isMobile, 'In a wide window, the event opens beside the calendar.');
  const child = `/app/contacts/open/${server.world.personNamed('Sami Haddad').userAccountId}`;
  await page.goto(child);
  await page.getByRole('button', { name: 'Sami’s calendar' }).click();
  await page.locator('app-event-item').getByRole('link').first().click();
  await expect(page).toHaveURL(/\/open\/\d+$/);
  // The event is found by its component, because its heading depends on which event comes first in
  // the calendar. The other pages have known headings, so they use the helper.
  await page.locator('app-open-event').getByRole('button', { name: 'Back', exact: true }).click();
  // The calendar's address ends with “events/” and a number. An address such as “events/open/7”
  // doesn't match, so this proves that the event has been left.
  await expect(page).toHaveURL(/events\/\d+$/);
  await goBackFrom(page, 'Sami’s Calendar');
  await expect(page).toHaveURL(child);
  await goBackFrom(page, 'Sami Haddad');
  await expect(page).toHaveURL('/app/contacts');
  await goBackFrom(page, 'Contacts');
  await expect(page).toHaveURL('/app/dashboard');
});

test.describe('an administrator who adds people one by one', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  /** Returns the form to add a person, and a function that fills it in. */
  const adding = (page: Page) => {
    const form = page.locator('app-vimbly-create-player');
    // The order of the steps matters, because the label of the name field follows from the chosen
    // segment: “Player” leads to “Player’s name”. The function returns right after the last click,
    // so each test waits for the result it expects, either a closed form or a dialog.
    const add = async (role: string, name: string, email = 'gil@casa.example') => {
      await page.getByRole('button', { name: 'Add a new member' }).click();
      await page.getByText('Add one person').click();
      await form.locator('ion-segment-button', { hasText: role }).click();
      await form.getByLabel(`${role}’s name`).fill(name);
      await form.getByLabel('Email address').fill(email);
      await form.getByRole('button', { name: 'Add to the club' }).click();
    };
    return { form, add };
  };

  test('adds twins with their mother’s address, who says that she answers for them', async ({
    page,
    pageOf,
    server: { world },
  }) => {
    const [firstName, lastName, dob] = ['Ana', 'Gil', '01/02/1985'];
    // The address is the same as the default of the add function. This is how the twins, who are
    // added without an address of their own, come to be linked to this account.
    world.addAccount({ firstName, lastName, dob, gender: 'female', email: 'gil@casa.example' });
    await page.goto('/app/contacts');
    const { form, add } = adding(page);
    for (const name of ['Nora Gil', 'Leo Gil']) {
      await add('Player', name);
      // The second twin can only be entered once the form of the first has closed.
      await expect(form).toBeHidden();
    }
    const mother = await pageOf('Ana Gil', 'saltmarsh');
    await mother.goto('/app/dashboard');
    await mother.getByRole('checkbox', { name: 'I have read the privacy policy' }).click();
    await mother.getByRole('button', { name: 'Continue' }).click();
    // The dialog asks about the first twin only, but the answer must hold for both. The loop at
    // the end therefore looks for the two names.
    await expect(mother.getByRole('alertdialog')).toContainText('Saltmarsh Athletic has entered Nora Gil');
    await mother.getByRole('button', { name: 'No, I answer for Nora' }).click();
    await expect(mother.getByRole('textbox', { name: 'Full name' })).toHaveValue('Ana Gil');
    await mother.getByRole('button', { name: 'Continue' }).click();
    for (const name of ['Nora', 'Leo']) {
      await expect(mother.getByRole('button', { name, exact: true })).toBeVisible();
    }
  });

  test('is told that a child is already linked to the mother with this address', async ({ page, server }) => {
    await page.goto('/app/contacts');
    const { add } = adding(page);
    await add('Player', 'Sami Haddad', 'noor@club.example');
    await expect(page.getByRole('alertdialog')).toContainText('Sami Haddad is already linked to Noor Haddad');
    // The dialog is already visible here, so the app has made its decision. The empty list proves
    // that it stopped before it sent anything to the server.
    expect(server.received('inviteUser')).toEqual([]);
  });

  test('adds a deleted child again with the mother’s address, and the child is linked to her', async ({
    page,
    server: { world },
  }) => {
    const [name, { email }] = ['Aisha Marsh', world.personNamed('Harriet Marsh')];
    await page.goto('/app/contacts');
    await page.getByPlaceholder(/^Search \d+ members/).fill(name);
    await page.locator('app-contacts app-contact', { hasText: name }).click();
    await page.getByRole('button', { name: 'Delete member' }).click();
    const alert = page.getByRole('alertdialog');
    // There is a second question, because the child has a membership.
    for (const text of ['cannot be undone', 'has a membership']) {
      // Filtering by text makes the second round wait for the second question. Otherwise it could
      // press “Yes” in the first dialog again while that one is closing.
      await alert.filter({ hasText: text }).getByRole('button', { name: 'Yes' }).click();
    }
    const { form, add } = adding(page);
    await add('Player', name, email);
    // Adding the child opens another dialog, and the form closes only after its first button has
    // been pressed.
    await alert.getByRole('button').first().click();
    await expect(form).toBeHidden();
    // Relies on the newest member being last in the list. The whole list of guardians is compared,
    // so the mother has to be in it exactly once and nobody else may be.
    const added = world.members('saltmarsh').at(-1)!;
    expect(added.guardianIds).toEqual([world.personNamed('Harriet Marsh').userAccountId]);
  });
});

test.describe('a mother in several clubs', () => {
  test.use({ as: 'Noor Haddad', club: 'tern' });

  test('opens her son’s profile by the link in an email of another club', async ({ page, server }) => {
    const { world } = server;
    const son = world.personNamed('Sami Haddad').userAccountId;
    // The link comes from the server's own function for letters and points to a club other than
    // the one this mother starts in. The app has to open the profile all the same.
    await page.goto(profileLink({ world, club: 'saltmarsh' }, son));
    await expect(page.getByRole('heading', { name: 'Sami Haddad', level: 1 })).toBeVisible();
  });
});

test.describe('a parent on a new device', () => {
  test.use({ as: 'Noor Haddad' });

  test('sees her family, and that the other members are still loading', async ({ page, server }) => {
    // The refusal has to be set up before the page opens, so that it meets the first sync. The
    // family must appear without the result of that sync.
    server.trouble('syncAddressBook', { refuse: 'Not now' });
    await page.goto('/app/contacts');
    const [members, others] = ['app-contact', 'ion-skeleton-text'].map((name) =>
      page.locator('app-contacts').locator(name),
    );
    await members!.filter({ hasText: 'Noor Haddad' }).waitFor(synced);
    await expect(others!).not.toHaveCount(0);
    // The app tries again by itself. The person doesn't have to do anything.
    await expect(others!).toHaveCount(0, synced);
    // The count is taken at once and doesn't wait, so it has to follow the check that the
    // placeholders are gone. More than two contacts means that others besides the first few have
    // arrived.
    expect(await members!.count()).toBeGreaterThan(2);
  });
});

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie' });

  test('adds a member who starts as inactive, because of the club’s settings', async ({
    page,
    server: { world },
  }) => {
    const registrationSettings = { newMembersInactive: true };
    // Stores a copy of the club with new registration settings before the app loads. The copy
    // keeps the other fields of the club, but the registration settings are replaced as a whole.
    world.clubs.set('saltmarsh', { ...world.clubs.get('saltmarsh')!, registrationSettings });
    await page.goto('/app/contacts');
    const form = page.locator('app-vimbly-create-player');
    await page.getByRole('button', { name: 'Add a new member' }).click();
    await page.getByText('Add one person').click();
    await form.getByLabel('Player’s name').fill('Nora Gil');
    await form.getByLabel('Email address').fill('gil@casa.example');
    await form.getByRole('button', { name: 'Add to the club' }).click();
    await expect(form).toBeHidden();
    const { addressId } = world.membership('saltmarsh', world.personNamed('Nora Gil').userAccountId)!;
    // The inactive state belongs to the address and not to the membership, so the address is
    // looked up by the id in the membership. A missing value would fail this check.
    expect(directoryOf(world).addresses.get(addressId)?.inactive).toBeGreaterThan(0);
    // The administrator can still find the inactive member.
    await page.getByPlaceholder(/^Search \d+ members/).fill('nora gil');
    await expect(row(page, 'Nora Gil')).toBeVisible();
    // Managers can also add the inactive member to a team.
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    await page.goto(`/app/club/team/${teamId}`);
    await page.locator('app-team').getByRole('button', { name: 'Add members' }).click();
    await page.getByRole('button', { name: 'Add Players from contacts' }).click();
    const picker = page.locator('app-add-players-to-event');
    await picker.getByPlaceholder('Name or team').fill('Nora Gil');
    await expect(picker.getByRole('checkbox', { name: 'Nora Gil' })).toBeVisible();
  });
});

test.describe('an officer without the right to manage all members', () => {
  test.use({ as: 'Ravi Solanki', club: 'saltmarsh' });

  test('chooses one of the teams of his section for a new member @wide', async ({ page, server: { world } }, {
    project,
  }) => {
    test.skip(project.name === 'phone', 'The members centre needs a wide window.');
    const ravi = world.membership('saltmarsh', world.personNamed('Ravi Solanki').userAccountId)!;
    const teamNamed = (name: string) => world.teamsOf('saltmarsh').find((team) => team.name === name)!;
    // He becomes a manager of the section, not of the team chosen below. The form must offer him
    // that team because it belongs to the section.
    world.assignToTeam(ravi, teamNamed('Seniors').teamId, 'Manager');
    await page.goto('/app/manage/md/membersCenter');
    // The long timeout applies to the click itself, which waits until the button is there and can
    // be pressed.
    await page.getByRole('button', { name: 'Add members', exact: true }).click(synced);
    await page.getByText('Add one person').click();
    const form = page.locator('app-vimbly-create-player');
    await form.getByLabel('Player’s name').fill('Nora Gil');
    await form.getByLabel('Email address').fill('gil@casa.example');
    const add = form.getByRole('button', { name: 'Add to the club' });
    // Name and address are already filled in, so the missing team is what still blocks the button.
    // After a team is chosen, the click below goes through.
    await expect(add).toBeDisabled();
    await form.getByRole('button', { name: 'Add a team' }).click();
    await page.locator('ion-modal').last().getByText('Women’s 1sts', { exact: true }).click();
    await add.click();
    await expect(form).toBeHidden();
    const nora = world.membership('saltmarsh', world.personNamed('Nora Gil').userAccountId)!;
    expect(nora.roles.map(({ teamId }) => teamId)).toContain(teamNamed('Women’s 1sts').teamId);
  });

  test('only shares the link if he manages no team', async ({ page, server: { world } }) => {
    const officer = world.membership('saltmarsh', world.personNamed('Ravi Solanki').userAccountId)!;
    // He needs both parts: the administrator flag and, on his address, the access that takes
    // rights away again. No team is assigned to him in this test.
    officer.isAdministrator = true;
    const { addresses } = directoryOf(world);
    const access = { noPayments: true, noClubAdmin: true, noTeamAdmin: true, noUserDetails: true };
    const clubAccesses = { roleRef: 'commsOfficer' as const, access };
    addresses.set(officer.addressId, { ...addresses.get(officer.addressId), clubAccesses });
    await page.goto('/app/chats');
    await page.getByText('New chat', { exact: true }).first().click();
    await page.getByText('With one member').click();
    await page.getByText('Add a new member').click(synced);
    await expect(page.getByText('Share the link')).toBeVisible();
    // The other choice is checked after the link is visible. Before the menu has opened, it would
    // be hidden in any case.
    await expect(page.getByText('Add one person')).toBeHidden();
  });
});
