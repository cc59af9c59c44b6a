/*
 * Opens the page of a team as a parent, as two different coaches and as an administrator, and
 * checks what they can see and change there. Several tests look up a team or an event in the
 * server's world first, since the ids aren't written in the tests, and then open the page by its
 * id. Some send a push message while the page is open, or change the server's data while the
 * person is on another page, to check that the app shows the new state.
 */
import { calendarOf, eventsOf } from '../../apps/server/src/events/state';
import { expect, test } from '../journey';

test.describe('a parent', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('finds her child’s team, its results and its coach', async ({ page }) => {
    await page.goto('/app/club/teams');
    await page.locator('app-teams-list').getByText('Under 12 Otters').first().click();
    const team = page.locator('app-team');
    await expect(team.getByRole('heading', { name: 'Season Stats' })).toBeVisible();
    await expect(team.getByRole('button', { name: /\d+ won/ })).toBeVisible();
    await team.locator('ion-segment-button', { hasText: 'Contact' }).click();
    await expect(team.getByText('Coach, Under 12 Otters')).toBeVisible();
    // Only managers can see the attendance report.
    await expect(team.getByText('Attendance report')).toHaveCount(0);
    // The id stays the same, so this opens the report of the same team by its address. Hiding the
    // link isn't enough: the app has to lead her back to the team.
    await page.goto(page.url().replace('/team/', '/attendance/'));
    await expect(page).toHaveURL(/\/app\/club\/team\/\d+/);
  });

  test('goes back from the statistics of a team to the team, and then to home @wide', async ({
    page,
    isMobile,
  }) => {
    test.skip(isMobile, 'On a phone, home has no button for the teams.');
    // This puts the events before home in the history. If the app went back one page too many, the
    // last check would find the events instead of home.
    await page.goto('/app/events');
    await page.goto('/app/dashboard');
    await page.getByRole('button', { name: 'Teams', exact: true }).click();
    await page.locator('app-club-teams').getByRole('button', { name: 'Sami' }).click();
    await page.getByText('Full Team Stats').click();
    const [team, stats] = [page.locator('app-team'), page.locator('app-team-stats')];
    // Wait for the figures, as a person would. The browser doesn't know the new page in its first milliseconds, and
    // would go back two pages at once.
    await expect(stats.locator('tbody tr').first()).toBeVisible();
    await page.goBack();
    await expect(stats).toBeHidden();
    await expect(team).toBeVisible();
    await page.goBack();
    await expect(team).toBeHidden();
    await expect(page).toHaveURL(/dashboard$/);
  });

  test('sees a change of a match on another team’s page, and her place in the list stays the same', async ({
    page,
    server,
  }) => {
    const { world } = server;
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Men’s 1sts')!;
    // The list contactLabelIds holds the ids of the teams that an event is for, so this is a
    // future match of the Men’s 1sts.
    const match = [...eventsOf(world)('saltmarsh').values()].find(
      ({ eventType, startDate, contactLabelIds }) =>
        eventType === 'Fixture' && startDate > Date.now() && contactLabelIds.includes(teamId),
    )!;
    await page.goto(`/app/club/team/${teamId}`);
    const strip = page.locator('app-team app-upcoming-events');
    await expect(strip.getByText(match.opponent).first()).toBeVisible();
    const slides = strip.locator('.slides');
    const place = () => slides.evaluate(({ scrollLeft }) => scrollLeft);
    // The list opens at the next event, with the earlier ones before it. Wait until it has scrolled there.
    await expect.poll(place).toBeGreaterThan(0);
    // Go to the end without an animation, so that the place is final when it is read below. The
    // browser stops at the furthest place it can scroll to, which is less than scrollWidth.
    await slides.evaluate((row) => row.scrollTo({ left: row.scrollWidth, behavior: 'instant' }));
    const before = await place();
    const changes = { opponent: 'Hilltop United', title: 'vs Hilltop United', editedDate: Date.now() };
    // The changes come after the match, so they win over the old values. As this is a copy, the
    // stored match keeps its opponent.
    const data = { eventFixture: { ...match, ...changes } };
    world.sendPush({ method: 'saveEvent', club: 'saltmarsh', data });
    await expect(strip.getByText('Hilltop United')).toBeVisible();
    // The name of the opponent changes. The list must not scroll away from the event that the parent is looking at.
    expect(await place()).toBe(before);
  });
});

test.describe('a coach of a team with a Strivo league', () => {
  test.use({ as: 'Maëlle Kowalczyk', club: 'saltmarsh' });

  test('sees a teammate’s activity, and the team’s activity last week', async ({ page, server }) => {
    const team = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds');
    await page.goto(`/app/club/team/${team?.teamId}`);
    await page.locator('app-strivo-box').getByRole('button', { name: 'See more' }).click();
    // Leave out the row of Maëlle herself, as the test needs the page of somebody else.
    await page.locator('app-strivo-team-league .list > button', { hasNotText: 'Maëlle' }).first().click();
    const member = page.locator('app-strivo-personal');
    await expect(member.getByText(/\d steps$/).first()).toBeVisible();
    // On the page of another member, there is no button to load the steps from the phone.
    await expect(member.getByRole('button', { name: /from your phone/ })).toHaveCount(0);
    // The week is chosen on the page of the teammate, and the league has to take it over.
    await member.getByRole('button', { name: 'Last week' }).click();
    const league = page.locator('app-strivo-team-league').last();
    await expect(league.getByRole('status')).toHaveText('Last week');
    await expect(league.locator('.list > button').first()).toContainText('steps');
  });

  test('sees a new result in the team’s statistics while the page is open', async ({ page, server }) => {
    const { world } = server;
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    const { events } = calendarOf(world, 'saltmarsh');
    const played = [...events.values()].find(
      ({ eventType, startDate, contactLabelIds }) =>
        eventType === 'Fixture' && startDate < Date.now() && contactLabelIds.includes(teamId),
    )!;
    // Take away the result of a past match before the page loads, so that the page has exactly one
    // match to report.
    const match = { ...played, homeScore: null, awayScore: null };
    events.set(match.eventFixtureId, match);
    await page.goto(`/app/club/team/${teamId}`);
    const open = page.getByText('1 match has no result yet');
    await expect(open).toBeVisible();
    // The message brings a score of 2 to 0 and a newer date of editing. The test doesn't load the
    // page again, so the open page has to take the result from the message.
    const eventFixture = { ...match, homeScore: '2', awayScore: '0', editedDate: Date.now() };
    world.sendPush({ method: 'saveEvent', club: 'saltmarsh', data: { eventFixture } });
    await expect(open).toBeHidden();
  });

  test('marks attendance, and the attendance report includes it', async ({ page, server }) => {
    const { world } = server;
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
    const calendar = calendarOf(world, 'saltmarsh');
    // Search from the end, to get the last stored training of this team that has already started.
    const training = [...calendar.events.values()]
      .reverse()
      .find(
        ({ eventType, startDate, contactLabelIds }) =>
          eventType === 'Training' && startDate < Date.now() && contactLabelIds.includes(teamId),
      )!;
    // Gives the same mark to all invitees of the training, on copies of their places. The test
    // uses -1 for people who don't count as present, and a time for people who do.
    const mark = (selected: number) => {
      const places = [...calendar.inviteesOf(training).values()];
      calendar.storeInvitees(
        training.eventFixtureId,
        places.map((place) => ({ ...place, selected })),
      );
    };
    mark(-1);
    await page.goto(`/app/club/attendance/${teamId}`);
    const present = page.locator('app-attendance-report').getByRole('img', { name: 'Yes', exact: true });
    // The count below doesn't wait, so wait for the first mark here. The report has marks from
    // other sessions already, which is why the test compares two counts.
    await expect(present.first()).toBeVisible();
    const before = await present.count();
    // The calendar can be a link or a tab, depending on the layout, so accept either.
    await page
      .getByRole('link', { name: 'Calendar', exact: true })
      .or(page.getByRole('tab', { name: 'Calendar', exact: true }))
      .click();
    await expect(page).toHaveURL(/\/app\/events/);
    // Change the marks while another page is open. When the coach goes back, the report has to get
    // its figures again, or the count stays as it was.
    mark(Date.now());
    await page.goBack();
    await expect.poll(() => present.count()).toBeGreaterThan(before);
  });
});

test.describe('a coach', () => {
  test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

  test('adds a member without a team to the team, and a parent as a player', async ({ page, server }) => {
    const { world } = server;
    const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    // Nia joins only as a guardian, so the picker hides her until guardians are included.
    const nia = world.addAccount({ firstName: 'Nia', lastName: 'Okafor', email: 'nia@club.example' });
    world.assignToTeam(world.joinClub('saltmarsh', nia.userAccountId), teamId, 'Guardian');

    await page.goto(`/app/club/team/${teamId}`);
    await page.locator('app-team').getByRole('button', { name: 'Add members' }).click();
    await page.getByRole('button', { name: 'Add Players from contacts' }).click();
    const picker = page.locator('app-add-players-to-event');
    const search = picker.getByPlaceholder('Name or team');
    await search.fill('Tomasz');
    await picker.getByRole('checkbox', { name: 'Tomasz Quill' }).click();
    // The coach has searched for one member and selected him. Afterwards, the search is empty and the list shows the
    // whole club again.
    await picker.getByRole('button', { name: 'Done' }).click();
    await expect(search).toHaveValue('');
    await expect(picker.locator('app-contact').nth(3)).toBeVisible();
    await search.fill('Nia Okafor');
    await expect(picker.getByText('Nobody else found with that name')).toBeVisible();
    await picker.getByRole('switch', { name: 'Include guardians' }).click();
    await picker.getByRole('checkbox', { name: 'Nia Okafor' }).click();
    await picker.getByRole('button', { name: 'Add to Under 12 Otters' }).click();
    // Read the roles again at each poll. The exact list shows that Player has replaced Guardian
    // and wasn't just added to it.
    const roles = () => world.membership('saltmarsh', nia.userAccountId)?.roles.map(({ name }) => name);
    await expect.poll(roles).toEqual(['Player']);
  });

  test('is warned that some children have no phone before he starts a Strivo league', async ({
    page,
    server,
  }) => {
    const { teamId } = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
    await page.goto(`/app/club/team/${teamId}`);
    await page.getByRole('button', { name: 'Find out more' }).click();
    await page.getByRole('button', { name: 'Start', exact: true }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Start' }).click();
    await expect(page.getByText(/at least \d+ members of this group/)).toBeVisible();
  });
});

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('adds a coach to a team, and looks at the team’s statistics of last season', async ({ page }) => {
    await page.goto('/app/club/allTeams');
    await page.locator('app-all-teams').getByText('Men’s 1sts', { exact: true }).click();
    // Ionic can keep earlier pages in the document, so take the last team page.
    const team = page.locator('app-team').last();
    await team.getByRole('button', { name: 'Add members' }).click();
    await page.getByRole('button', { name: 'Add Players from contacts' }).click();
    const picker = page.locator('app-add-players-to-event');
    await picker.getByPlaceholder('Name or team').fill('Noor');
    await picker.locator('app-contact', { hasText: 'Noor Haddad' }).click();
    // The button shows the role that Noor would get. A click on it offers other roles, such as
    // Coach.
    await picker.getByRole('button', { name: 'Player', exact: true }).click();
    await page.getByText('Coach', { exact: true }).click();
    await picker.getByRole('button', { name: 'Add to Men’s 1sts' }).click();
    // This is the count after Noor was added, so it has to change together with the members in the
    // test data.
    await team.getByRole('button', { name: '14 members' }).click();
    const noor = page.locator('app-team-member-list app-contact', { hasText: 'Noor Haddad' });
    await expect(noor).toContainText('Coach');
    await page.locator('app-team-member-list').getByRole('button', { name: 'Close' }).click();

    await team.getByRole('button', { name: 'Season and download' }).click();
    await page.getByText('Change Season').click();
    await page.getByRole('button', { name: 'Archived' }).click();
    await team.getByText('Stats for each player').click();
    // Wait for a row with figures first. On an empty table, the next check would pass without
    // proving anything. Noor has just joined the team, so she must not appear in last season.
    await expect(team.locator('tbody tr').first()).toContainText('%');
    await expect(team.locator('tbody')).not.toContainText('Noor Haddad');
    // Keep the name of the season from the small box, to check that the full statistics open for
    // that season and not for the current one.
    const season = await team.locator('app-team-stats-box h2 .soft').innerText();
    await team.getByText('Full Team Stats').click();
    await expect(page.locator('app-team-stats').getByRole('heading', { name: season })).toBeVisible();
  });
});
