/*
 * Checks the club's page with its articles and matches, and the questions and tools that
 * administrators and members find there. openClub hides the difference between a wide and a narrow
 * window. Its locator is looked up again at each use, so it still works after going to another
 * club. Several tests change the server's world before the page loads, and some read it again at
 * the end to see what was saved. The groups set the person and the club for the tests inside them.
 */
import { CRICKET } from '@common/sports';
import type { Page } from '@playwright/test';
import { siteFor } from '../../apps/server/src/website/demo';
import { expect, test } from '../journey';

/** Opens the club's page. On a wide screen, it is a part of the dashboard. */
async function openClub(page: Page) {
  // Without a fixed viewport the width counts as 0, which is narrow. A window of 568 pixels gets
  // the dashboard, and one of 567 gets the club's own page.
  const isWide = (page.viewportSize()?.width ?? 0) >= 568;
  await page.goto(isWide ? '/app/dashboard' : '/app/club');
  return page.locator('app-home-club');
}

test.describe('a club with articles and matches', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('a member reads one article, and then the next', async ({ page }) => {
    // The website's settings never arrive. The page has to show the articles without them.
    await page.route('**/site-settings.json*', () => undefined);
    const club = await openClub(page);
    await expect(club.getByRole('heading', { name: 'The Club' })).toBeVisible();
    await expect(club.getByText('changing rooms')).toHaveCount(0);
    await club.getByText('New floodlights go on this Friday').click();
    const reader = page.locator('ion-modal.show-modal');
    await expect(reader.getByText('The committee switches them on at dusk')).toBeVisible();
    await reader.getByRole('button', { name: 'Next' }).click();
    await expect(reader.getByText('2 of 5')).toBeVisible();
    // Playwright also calls an element visible when it is outside the window, so this asks for the
    // viewport to be sure that the article has moved into view.
    await expect(reader.getByRole('heading', { name: 'Two new coaches for the juniors' })).toBeInViewport();
    await reader.getByRole('button', { name: 'Close' }).click();
    await expect(reader).toHaveCount(0);
  });

  test('a member follows a link to a heading in the same article', async ({ page, server: { world } }) => {
    const { pages, files } = siteFor(world, 'saltmarsh')!;
    const title = 'Two new coaches for the juniors';
    // The layout is stored in files under the article's srcUrl with .json behind it, and has to be
    // changed there before the page is opened.
    const file = `${[...pages.values()].find((one) => one.title === title)!.data.srcUrl}.json`;
    const layout = JSON.parse(files.get(file)!);
    // Thirty lines push the heading out of the window, so that following the link is what brings
    // it into view.
    const lines = Array.from({ length: 30 }, (_, at) => ({
      id: `line${at}`,
      type: 'TEXT',
      blockData: `<p>Line ${at}</p>`,
    }));
    // No block has the id fees: the heading's id is head. The link to #fees therefore has to be
    // matched with the heading's text, Fees.
    layout.subPages[0].blocks = [
      { id: 'link', type: 'TEXT', blockData: '<p><a href="#fees">What it costs</a></p>' },
      ...lines,
      { id: 'head', type: 'HEADER', blockData: 'Fees' },
    ];
    files.set(file, JSON.stringify(layout));
    const clubPage = await openClub(page);
    await clubPage.getByText(title).first().click();
    await page.getByRole('link', { name: 'What it costs' }).click();
    await expect(page.getByRole('heading', { name: 'Fees' })).toBeInViewport({ timeout: 8000 });
  });

  test('a parent sees the results and the next matches of each team in the family', async ({
    page,
    server,
  }) => {
    // The articles appear above the results only after the parent has selected a team.
    server.trouble('findSitesPages', { delay: 1500 });
    const club = await openClub(page);
    const matches = club.locator('app-results-fixtures');
    await expect(matches.getByText(/Women’s 2nds · /).first()).toBeVisible();
    await matches.getByRole('button', { name: 'Under 12 Otters', exact: true }).click();
    // The team is selected before the delayed articles arrive. When they appear above the results,
    // the selection still has to be Under 12 Otters.
    await expect(club.getByText('New floodlights')).toBeVisible();
    await expect(matches.getByText(/Under 12 Otters · /).first()).toBeVisible();
    await matches.locator('ion-segment-button', { hasText: 'Fixtures' }).click();
    await expect(matches.getByText('Under 12 Otters · Away').first()).toBeVisible();
  });

  test.describe('a member without a team', () => {
    test.use({ as: 'Tomasz Quill' });

    test('can try again if the matches couldn’t be loaded', async ({ page, server }) => {
      // The app sends this request again each time it has loaded more teams, so refuse several requests.
      for (let time = 0; time < 3; time++) {
        server.trouble('clubEvents', { refuse: 'Not today' });
      }
      const club = await openClub(page);
      const again = club.getByRole('button', { name: 'Try again' });
      await expect(again).toBeVisible();
      const matches = club.locator('app-results-fixtures').getByText(/Men’s 1sts · /);
      // Three refusals can take several presses of the button, and it may come and go in between.
      // A round presses it if it is there and gives the matches 3 seconds. If they don't appear,
      // toPass starts another round.
      await expect(async () => {
        if (await again.isVisible()) {
          await again.click();
        }
        await expect(matches.first()).toBeVisible({ timeout: 3000 });
      }).toPass();
    });
  });

  test('a member switches to another club, and only sees its news', async ({ page }) => {
    const club = await openClub(page);
    await expect(club.getByText('New floodlights')).toBeVisible();
    await page.goto('/app/dashboard/tern');
    await expect(page.locator('.band').getByText('Tern Point')).toBeVisible();
    const tab = page.locator('ion-tab-button', { hasText: 'Club' });
    // count() doesn't wait, so the band above has to be there first. Without a tab bar the count
    // is 0, and the club's page is already on the dashboard.
    if (await tab.count()) {
      await tab.click();
    }
    await expect(club.getByText('the ball bounces everywhere')).toBeVisible();
    // The old news is looked for after the new news has appeared. Before that, a page that is
    // still empty would pass as well.
    await expect(club.getByText('New floodlights')).toHaveCount(0);
  });
});

test.describe('a new club', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

  test('an administrator reads what the empty page is for, and switches on match reports', async ({
    page,
    server,
    isMobile,
  }) => {
    const club = await openClub(page);
    await expect(club.getByText('Get exploring!')).toBeVisible();
    // The app only knows the person's rights when the members are loaded. The menu contains the administrators' tools
    // then.
    await expect(club.getByRole('button', { name: 'Set up club documents' })).toBeVisible();
    await club.getByRole('button', { name: 'Club options' }).click();
    await page.getByRole('button', { name: 'Match Reports' }).click();
    const details = page.locator('app-edit-club-details');
    await details.getByRole('switch', { name: 'Team news (match reports etc)' }).click();
    await details.getByRole('button', { name: isMobile ? 'Save' : 'Done', exact: true }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Save', exact: true }).click();
    await expect
      .poll(() => server.world.clubs.get('hollowood')?.sitesData?.sitesContent)
      .toMatchObject({ teamNews: true });
  });
});

test.describe('Play-Cricket', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'hollowood' });

  test('asks an administrator for the club’s consent and then for their own, but only once', async ({
    page,
    server,
  }) => {
    const record = server.world.clubs.get('hollowood');
    if (record) {
      record.sportCodeId = CRICKET;
    }
    await page.goto('/app/dashboard');
    const ask = page.locator('app-play-cricket-opt-in');
    await expect(ask.getByText('Connect your club to Play-Cricket')).toBeVisible();
    await expect(ask.getByRole('button', { name: 'Confirm' })).toBeDisabled();
    await ask.getByRole('radio', { name: 'Yes' }).click();
    await ask.getByRole('button', { name: 'Confirm' }).click();
    await expect(ask.getByText('If you choose ‘YES’')).toBeVisible();
    // The two answers differ, so a mix-up would show. Yes is the club's answer and ends in
    // ecbOptIn, and No is the administrator's own and ends in the attribute ecbOptOut.
    await ask.getByRole('radio', { name: 'No' }).click();
    await ask.getByRole('button', { name: 'Confirm' }).click();
    await expect(ask).toHaveCount(0);
    expect(server.world.clubs.get('hollowood')?.registrationSettings).toMatchObject({ ecbOptIn: true });
    // toMatchObject compares the length of an array too, so exactly one attribute may have been
    // sent.
    expect(server.received('setAttribute')).toMatchObject([{ fields: { attribute: { name: 'ecbOptOut' } } }]);

    await page.reload();
    await expect(page.locator('.band').getByText('Hollowood Harriers')).toBeVisible();
    // The question could still appear while requests are running, so its absence is checked when
    // the network is quiet.
    await page.waitForLoadState('networkidle');
    await expect(ask).toHaveCount(0);
  });

  test('asks a mother for consent to advertising, but not her son', async ({ pageOf, server: { world } }) => {
    const club = world.clubs.get('saltmarsh')!;
    // The club has already consented here, so what is left is the person's own question. The copy
    // keeps the club's other registration settings.
    const settings = { ...club.registrationSettings, ecbOptIn: true };
    Object.assign(club, { sportCodeId: CRICKET, registrationSettings: settings });
    // The son's page is opened first. When his mother's question appears, his page has had more
    // time to show one, so its absence there means something.
    const son = await pageOf('Sami Haddad', 'saltmarsh');
    await son.goto('/app/dashboard');
    const mother = await pageOf('Noor Haddad', 'saltmarsh');
    await mother.goto('/app/dashboard');
    await expect(mother.locator('app-play-cricket-opt-in')).toBeVisible({ timeout: 30_000 });
    await expect(son.locator('app-play-cricket-opt-in')).toHaveCount(0);
  });
});

test('an administrator who wants to write a match report first activates them, and then chooses the match', async ({
  pageOf,
  server,
}) => {
  const page = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await page.goto('/app/dashboard');
  await page.locator('#quickLinksBut').click();
  await page.getByRole('button', { name: 'Write', exact: true }).click();
  // A refused activation has to leave the button in place. The second press saves teamNews, which
  // the last line checks, and goes on to the choice of a team.
  server.trouble('updateClub', { refuse: 'Not today' });
  await page.getByRole('button', { name: 'Activate' }).click();
  await expect(page.getByText('Not today')).toBeVisible();
  await page.getByRole('button', { name: 'Activate' }).click();
  await page.locator('app-team-chooser').getByText('Veterans').click();
  await page.locator('app-event-selector button.card').first().click();
  await expect(page.getByRole('alertdialog')).toContainText('Write Match Report');
  expect(server.world.clubs.get('saltmarsh')?.sitesData?.['sitesContent']).toMatchObject({ teamNews: true });
});
