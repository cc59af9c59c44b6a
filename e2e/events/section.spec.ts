/*
 * Goes through the calendar of one section and the fixtures on the club's own page, as a member
 * would. The first test moves forward through the months, opens a match from the list, and on a
 * wide screen carries on with the month grid and its pop-up. Phones and wide screens use different
 * routes, so `isMobile` decides which address is expected and where a test ends or starts.
 */
import { DateTime } from 'luxon';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member goes through a section’s calendar month by month, and opens a match', async ({
  page,
  server,
  isMobile,
}) => {
  const seniors = server.world.teamsOf('saltmarsh').find(({ name }) => name === 'Seniors');
  await page.goto(`/app/events/section/${seniors?.teamId}`);
  const list = page.locator('app-calendar-list');
  await expect(list.getByText(/^\s*Today, /)).toBeInViewport({ timeout: 30_000 });
  await expect(page.getByRole('heading', { name: 'Seniors', exact: true })).toBeVisible();

  // At first, the page only loads the months around today. When the member gets to later months, it loads them, too.
  const bar = page.locator('app-month-bar');
  const month = (ahead: number) => {
    // The month is worked out in London time, so the time zone of the test machine doesn't matter.
    // Luxon keeps to the last day of a shorter month: 31 January plus one month is still in
    // February, so no month is skipped.
    const day = DateTime.now().setZone('Europe/London').plus({ months: ahead });
    return bar.getByRole('button', { name: day.toFormat('LLLL yyyy') });
  };
  for (const ahead of [1, 2]) {
    await bar.getByRole('button', { name: 'Next month' }).click();
    // Wait for each month before the next click, so that the two clicks count as two steps.
    await expect(month(ahead)).toBeVisible();
  }
  // More than one request proves that going forward loaded further months, not just the first
  // batch.
  expect(server.received('clubEvents').length).toBeGreaterThan(1);

  const match = list.getByRole('link', { name: /Men’s 1sts/ }).first();
  await match.click();
  await expect(page).toHaveURL(isMobile ? /section\/\d+\/open\/\d+/ : /section\/\d+\/open-md\/\d+/);
  await expect(page.locator('app-open-event').getByText('Men’s 1sts').first()).toBeVisible();
  if (isMobile) {
    await page.getByRole('button', { name: 'Back' }).last().click();
  }
  // The locator searches the page anew, so this checks that the list still shows the match after
  // the visit to it.
  await expect(match).toBeVisible();
  if (isMobile) return;

  // On a wide screen, there is a month view beside the list. If a day has many events, a pop-up shows the rest of them.
  await page.goBack();
  const grid = page.locator('app-full-calendar');
  await grid.getByRole('button', { name: 'Previous month' }).click();
  // The pattern fits labels such as "3 more". Several days can have one, so the test takes the
  // first.
  await grid
    .getByRole('button', { name: /^\d+ more$/ })
    .first()
    .click();
  const day = page.locator('app-calendar-day');
  await day.getByRole('link', { name: /Veterans/ }).click();
  // Opening an event from the pop-up must also close the pop-up, or it would cover the event.
  await expect(day).toBeHidden();
  await expect(page).toHaveURL(/section\/\d+\/open-md\/\d+/);
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await expect(grid).toBeVisible();
});

test('a parent finds the club’s matches on the club’s page', async ({ page, isMobile }) => {
  await page.goto(isMobile ? '/app/club' : '/app/dashboard');
  const club = page.locator('app-home-club');
  await club.getByRole('button', { name: 'Club options' }).click();
  await page.locator('ion-modal').getByRole('button', { name: 'Club Calendar' }).click();
  await expect(club.getByRole('heading', { name: 'Club Fixtures' })).toBeVisible();
  await expect(club.getByText('Men’s 1sts · ').first()).toBeVisible();
  // This check comes after the fixtures have appeared. On a page that is still empty, a count of
  // zero would prove nothing.
  await expect(club.getByRole('heading', { name: 'Training', exact: true })).toHaveCount(0);
  await club.getByRole('button', { name: 'Back' }).click();
  await expect(club.getByRole('heading', { name: 'The Club' })).toBeVisible();
});
