/*
 * Follows one long story through the app with two people in separate browser contexts. The founder
 * signs up, creates a club with a team, invites a member by email and adds a match. The invited
 * member then logs in, completes her own profile and answers the invitation. Each part depends on
 * what the earlier ones stored on the server, so the steps can't be reordered freely. In
 * particular, the member joins the team only after the match exists.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';
import { closePaymentsMenuWheneverItOpens } from '../new-club';
import { lastLoginCode, requestLoginCode } from '../sign-in';

async function next(page: Page) {
  await page.getByRole('button', { name: 'Next', exact: true }).click();
}

/**
 * Expects the form to be open. It returns only when the dashboard is visible, so callers can go on
 * from there, and both people use it.
 */
async function completeProfile(page: Page) {
  await page.locator('ion-select').click();
  await page.getByRole('radio', { name: 'Female' }).click();
  await page.getByLabel('Day', { exact: true }).selectOption('12');
  await page.getByLabel('Month', { exact: true }).selectOption('June');
  await page.getByLabel('Year', { exact: true }).selectOption('1984');
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect(page.getByRole('heading', { name: 'Upcoming Events' })).toBeVisible();
}

test.beforeEach(closePaymentsMenuWheneverItOpens);

test('a founder creates a club, adds a match and invites a member, who says that she is coming', async ({
  page,
  server,
  browser,
}) => {
  // Triples the time limit, because the whole story runs as a single test.
  test.slow();
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Create a club' }).first().click();
  await page.getByLabel('Email').fill('marta.lopez@mail.example');
  await page.getByRole('button', { name: 'Sign Up' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(lastLoginCode(server, 'marta.lopez@mail.example'));
  await page.getByLabel('First name').fill('Marta');
  await page.getByLabel('Last name').fill('Lopez');
  await page.getByLabel('Phone').fill('+44 7700 900877');
  await next(page);
  // The pattern is tied to the start of the label, so a button that merely mentions a club further
  // on doesn't match.
  await page.getByRole('radio', { name: /^Club/ }).click();
  await next(page);
  await page.getByLabel('Name', { exact: true }).fill('Little Marlow FC');
  await page.getByRole('radio', { name: 'Football' }).click();
  await page.getByRole('button', { name: 'Create it' }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // The second code belongs to the phone, so it is looked up by number. The spaces typed above are
  // gone in the stored form.
  await page.keyboard.type(lastLoginCode(server, '+447700900877'));
  await page.getByLabel('TEAM NAME').first().fill('Under 12s');
  await next(page);
  await page.getByRole('button', { name: 'Copy link' }).click();
  await next(page);
  await page.getByRole('radio', { name: 'Colours 4' }).click();
  await next(page);
  await page.getByRole('button', { name: 'Set Up BrivelPay Later' }).click();
  await completeProfile(page);
  // A tour of what the club can do opens by itself.
  const tour = page.locator('app-onboarding-slides');
  // The tour has to be closed before the test can go on to the tools of the club.
  await tour.getByRole('button', { name: 'Close' }).click();

  await page.getByRole('button', { name: 'Club tools' }).click();
  await page.getByRole('button', { name: 'Add members' }).click();
  await page.getByRole('button', { name: /Invite people/ }).click();
  await page.getByLabel('First name').fill('Sian');
  await page.getByLabel('Last name').fill('Webb');
  await page.getByLabel('Or an email address').fill('sian@mail.example');
  await page.getByRole('button', { name: 'Add to the list' }).click();
  // The label counts the people on the list, so this also checks that exactly one was added.
  await page.getByRole('button', { name: 'Invite 1 person' }).click();
  await expect(page.getByText(/Invitation sent to Sian Webb/)).toBeVisible();
  // The message above has confirmed the sending, so the letter can be looked up now. It must
  // contain a link. If there is no letter, the check fails as well.
  const letter = server.world.outbox.letters.find(({ to }) => to === 'sian@mail.example');
  expect(letter?.text).toContain('http');

  await page.goto('/app/events');
  const calendar = page.locator('app-events');
  // In a wide window, the month view beside the list has a second button to add an event. Use the one of the list.
  await calendar.getByRole('button', { name: 'Add event' }).first().click();
  await page.getByRole('button', { name: /^Match/ }).click();
  await page.getByRole('button', { name: /^One match/ }).click();
  await page.getByLabel('Opponent').fill('Bourne End');
  await page.getByRole('button', { name: 'Done' }).click();
  // The invited member isn't in the team yet, so the match is saved without her.
  await expect(page.getByText('There’s nobody else to invite yet')).toBeVisible();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(calendar.getByRole('link', { name: /Bourne End/ }).first()).toBeVisible();

  // A member who joins the team later is also invited to the match.
  const team = server.world.teamsOf('littlemarlowfc').find(({ name }) => name === 'Under 12s');
  await page.goto(`/app/contacts/${team?.teamId}`);
  await page.getByRole('button', { name: 'Add members' }).click();
  await page.getByRole('checkbox', { name: /Sian Webb/ }).click();
  await page.getByRole('button', { name: 'Done' }).click();
  // The member must be in the team before she logs in below, or the match wouldn't be in her list.
  await expect(page.locator('app-contacts').getByText('Sian Webb')).toBeVisible();

  // A context of its own has separate cookies and storage, so the founder and the member can be
  // signed in at the same time. The baseURL lets the short addresses below lead to this test's
  // server.
  const context = await browser.newContext({ baseURL: server.url, reducedMotion: 'reduce' });
  const sian = await context.newPage();
  await requestLoginCode(sian, 'sian@mail.example');
  await sian.keyboard.type(lastLoginCode(server, 'sian@mail.example'));
  await completeProfile(sian);
  await expect(sian.getByRole('link', { name: /Bourne End/ }).first()).toBeVisible();
  await sian.getByRole('button', { name: 'Yes' }).first().click();
  // The new club has no products, so the member has nothing to pay.
  await sian.goto('/app/payments');
  // The heading is awaited first, because a count of 0 would also be true on a page that hasn't
  // loaded yet.
  await expect(sian.getByRole('heading', { name: 'Payments' })).toBeVisible();
  await expect(sian.getByText('Overdue')).toHaveCount(0);
  // The test opened this context itself, so it also closes it.
  await context.close();
});
