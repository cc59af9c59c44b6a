/*
 * Opens a link that carries a club and its founder in the path, and checks that one button creates
 * both. Further tests cover an email address that already has an account, a request that takes too
 * long, and a visitor who is signed in as Noor. They build the path with the same helper and vary
 * the email or the name of the club.
 */
import { expect, test } from '../journey';

/**
 * Each part is encoded by itself, so that a special character can't change the path. "Riverside &
 * Rovers" becomes Riverside%20%26%20Rovers, and the + in an email becomes %2B.
 */
const address = (email: string) =>
  ['Riverside & Rovers', 'Canada', '1009', email, 'Juan de la Cruz', '+1 613 555 0123']
    .map(encodeURIComponent)
    .join('/');

test('a visitor of our website creates a club and an account in one step', async ({ page, server }) => {
  await page.goto(`/welcome/push/${address('juan+club@people.example')}`);
  await page.getByRole('button', { name: 'Get started now' }).click();
  await expect(page).toHaveURL(/\/app\//);
  const { world } = server;
  const [juan] = [...world.accounts.values()].filter(({ email }) => email === 'juan+club@people.example');
  // The link has one part for the whole name. It is split after the first word, so "de la Cruz" is
  // the last name.
  expect(juan).toMatchObject({ firstName: 'Juan', lastName: 'de la Cruz' });
  expect(world.clubsOf(juan?.userAccountId ?? 0)).toMatchObject([
    { title: 'Riverside & Rovers', countryCode: 'CA' },
  ]);
});

test('a visitor who already has an account is asked to log in', async ({ page }) => {
  await page.goto(`/welcome/push/${address('noor@club.example')}`);
  await page.getByRole('button', { name: 'Get started now' }).click();
  await expect(page.getByRole('alertdialog')).toContainText('Existing account found in brivel');
  await page.getByRole('button', { name: 'Login to brivel' }).click();
  await expect(page.getByRole('heading', { name: 'Connecting you to your club' }).first()).toBeVisible();
});

test.describe('a visitor on a slow connection', () => {
  test.use({ ownContext: true });

  test('can continue with a code by email when creating the club takes too long', async ({
    page,
    server,
  }) => {
    const email = 'ana+b@people.example';
    // Install the clock before the page loads, so that the timers of the app run on it. Then
    // runFor can pass 16 seconds without a real wait.
    await page.clock.install();
    // The pattern matches everything before the first slash, so the name of the club becomes !!!
    // and the other parts stay.
    await page.goto(`/welcome/push/${address(email).replace(/^[^/]+/, '!!!')}`);
    await page.getByRole('button', { name: 'Get started now' }).click();
    await page.clock.runFor(16_000);
    await page.getByRole('button', { name: 'Email me a code instead' }).click();
    await expect(page.getByRole('alertdialog')).toContainText('Please Check email for OTC');
    await page.clock.runFor(1000);
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await page.clock.runFor(1000);
    await expect(page).toHaveURL(/otc-register/);
    expect(server.world.outbox.letters.at(-1)).toMatchObject({ to: email });
  });
});

test.describe('a visitor who is signed in as somebody else', () => {
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('can still create the new club', async ({ page }) => {
    await page.goto(`/welcome/push/${address('juan+club@people.example')}`);
    await page.getByRole('button', { name: 'Get started now' }).click();
    await expect(page).toHaveURL(/\/app\//);
    await expect(page.locator('.band').getByText('Riverside & Rovers')).toBeVisible();
  });
});
