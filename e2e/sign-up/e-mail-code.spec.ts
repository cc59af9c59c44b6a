/*
 * Checks how people log in and sign up with a code or link from an email, including wrong, expired
 * and used codes, lost connections and a second tab. Most tests ask for a code through the page,
 * read it from the server with lastLoginCode, and type it into the focused field. The code is
 * submitted by its last digit, so a test that goes well ends with a check of the address. Where a
 * state is slow to reach by hand, such as an expired code, the test changes server.world directly.
 */
import type { Page } from '@playwright/test';
import { expect, test } from '../journey';
import { lastLoginCode, lastLoginLink, requestLoginCode } from '../sign-in';

/**
 * This address belongs to an existing member. Signing up with it leads to the login instead.
 */
const noor = 'noor@club.example';

test('a member signs in with the code from an email', async ({ page, server }) => {
  await requestLoginCode(page, noor);
  const code = lastLoginCode(server, noor);
  // The real code could happen to be 12345, and then 12346 is typed instead. The wrong code is
  // thus certain to be wrong.
  const wrong = code === '12345' ? '12346' : '12345';

  await page.keyboard.type(wrong);
  await expect(page.getByRole('alert')).toHaveText(
    'That code isn’t right. Please use the one in our latest email.',
  );
  // The wrong digits stay in their fields: after 12345, the fifth one still holds 5.
  await expect(page.getByLabel('Character 5')).toHaveValue(wrong.at(-1) as string);

  await page.getByLabel('Character 1').click();
  // The code is pasted inside a sentence and with a gap, so 48213 arrives as '48 213.' The form
  // has to pick out the digits, and they must replace the wrong ones.
  await paste(page, `Your one-time code is ${code.slice(0, 2)} ${code.slice(2)}.`);
  await expect(page).toHaveURL(/\/app\//);

  // Going back doesn't lead to the login form, because the member is signed in.
  await page.goBack();
  await expect(page.getByText('Calendar', { exact: true }).first()).toBeVisible();
  await expect(page).toHaveURL(/\/app\//);
});

test('a member who was signed out after a reload no longer reads this once she has logged in', async ({
  page,
  server,
}) => {
  // Session storage belongs to an origin, so a page of the app has to be open before anything can
  // be stored for it.
  await page.goto('/welcome');
  // This is stored for somebody who has just joined a club. The next page is opened anew, so it signs them out.
  await page.evaluate(() => sessionStorage.setItem('joined', '{}'));
  await page.goto('/app/dashboard');
  // A locator searches anew each time it is used, so the same one serves before and after the
  // login.
  const explanation = page.getByText('We’ve signed you out in case other people use this device');
  await expect(explanation).toBeVisible();

  await page.getByRole('button', { name: 'Log in' }).nth(1).click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page).toHaveURL(/\/app\//);
  await expect(explanation).toBeHidden();
});

test('a member gets a longer code after too many wrong ones, and signs in with it', async ({
  page,
  server,
}) => {
  await requestLoginCode(page, noor);
  // The failures are recorded directly in the world, which saves typing twenty wrong codes.
  for (let tries = 0; tries < 20; tries++) {
    server.world.failedAttempts.add(`reads ${noor}`);
  }
  // This is the right code, and it is refused all the same. After that many failures only a new,
  // longer one helps.
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page.getByRole('alert')).toContainText('Please ask for a new one, which will be longer');
  await page.getByRole('button', { name: 'Send a new code' }).click();
  // Waiting for this message makes sure that lastLoginCode below reads the new code and not the
  // refused one.
  await expect(page.getByText('We’ve sent a code with 8 digits to')).toBeVisible();
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page).toHaveURL(/\/app\//);
  // When a page opens, the focus moves to its heading, so that a screen reader announces it.
  await expect(page.locator('.ion-page h1:focus')).toHaveCount(1);
});

test('a new person signs up with their email address, and continues to creating a club', async ({
  page,
  server,
}) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Create a club' }).first().click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('button', { name: 'Sign Up' }).click();
  // The address is registered already, so the app moves to the login and takes the address along.
  await expect(page.getByRole('alertdialog')).toContainText('Email already registered');
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByRole('heading', { name: 'Login' })).toBeVisible();
  await expect(page.getByLabel('Email')).toHaveValue(noor);
  await page.getByRole('button', { name: 'Back' }).click();

  // A plus sign turns into a space when it is put into the query of an address without encoding.
  // The page and the server must both keep it as typed.
  await page.getByLabel('Email').fill('new+person@people.example');
  await page.getByRole('button', { name: 'Sign Up' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByText('new+person@people.example')).toBeVisible();
  await page.keyboard.type(lastLoginCode(server, 'new+person@people.example'));
  await expect(page).toHaveURL(/\/welcome\/create$/);
});

// The loop declares one test for each first page. /welcome/create shows the form for the email
// address at once, while /welcome needs the button first.
for (const firstPage of ['/welcome', '/welcome/create']) {
  test(`a member who begins to create a club at ${firstPage} logs in, and continues with the club`, async ({
    page,
    server,
  }) => {
    await page.goto(firstPage);
    if (firstPage === '/welcome') {
      await page.getByRole('button', { name: 'Create a club' }).first().click();
    }
    await page.getByLabel('Email').fill(noor);
    await page.getByRole('button', { name: 'Sign Up' }).click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await page.getByRole('button', { name: 'Log in with email' }).click();
    await page.getByRole('button', { name: 'Ok', exact: true }).click();
    await expect(page.getByText(noor)).toBeVisible();
    await page.keyboard.type(lastLoginCode(server, noor));
    await expect(page).toHaveURL(/\/welcome\/create$/);
    // The details are filled in from the existing account, so a member who creates a club doesn't
    // start from nothing.
    await expect(page.getByLabel('First name')).toHaveValue('Noor');
  });
}

test('a person logs in with an unknown address, and can sign up without typing it again', async ({
  page,
}) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill('who@people.example');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('alertdialog')).toContainText('Please join a team or sign up to start');
  await page.getByRole('button', { name: 'Sign up' }).click();
  await expect(page.getByRole('button', { name: 'Sign Up' })).toBeVisible();
  await expect(page.getByRole('textbox', { name: 'Email' })).toHaveValue('who@people.example');
});

test('a member mistypes her address, corrects it, and still gets to the page she wanted', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  // The extra letter makes the address unknown, which leads from the login to signing up. The
  // corrected address is registered and leads back to the login. The page first asked for,
  // /app/chats, has to survive both changes.
  await page.getByLabel('Email').fill(`x${noor}`);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Sign up' }).click();
  await page.getByRole('textbox', { name: 'Email' }).fill(noor);
  await page.getByRole('button', { name: 'Sign Up' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByText(noor)).toBeVisible();
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page).toHaveURL(/\/app\/chats/);
});

test('a member enters an expired and a used code, and asks for a new one', async ({ page, server }) => {
  await requestLoginCode(page, noor);
  const old = lastLoginCode(server, noor);
  // A time of 0 lies far in the past, so the codes issued so far count as expired without any
  // waiting.
  for (const code of server.world.issuedCodes.values()) {
    code.expiresAt = 0;
  }
  await page.keyboard.type(old);
  await expect(page.getByRole('alert')).toHaveText('This code has expired. Please ask for a new one.');

  await page.getByRole('button', { name: 'Send a new code' }).click();
  // The new code must exist before the next loop, which marks only the codes issued by then. It
  // was issued after the first loop, so it isn't expired, and the alert can only be about its use.
  await expect(page.getByText('We’ve sent you a new code')).toBeVisible();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  for (const code of server.world.issuedCodes.values()) {
    code.isUsed = true;
  }
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page.getByRole('alert')).toHaveText(
    'This code has already been used. Please ask for a new one.',
  );
});

test('a member loses the connection while logging in, and tries again', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/Failed to load resource/);
  // The route fails a single request. The second press of the same button therefore reaches the
  // server, with the address still in the field.
  await page.route('**/SendOneTimeLogin.do*', (route) => route.abort(), { times: 1 });
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await expect(page.getByRole('alert')).toHaveText(
    'We couldn’t reach the server. Check your connection and try again.',
  );
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();

  // This request is stopped before it reaches the server, so the code isn't used up. Pressing Next
  // sends the same digits again, and they are still valid.
  await page.route('**/CheckOneTimeLogin.do*', (route) => route.abort(), { times: 1 });
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page.getByRole('alert')).toContainText('We couldn’t reach the server');
  await page.getByRole('button', { name: 'Next' }).click();
  await expect(page).toHaveURL(/\/app\//);
});

test('a member signs in with the link in the email, which works only once', async ({
  page,
  pageOf,
  server,
}) => {
  await requestLoginCode(page, noor);
  const link = lastLoginLink(server, noor);
  await page.goto(link);
  await expect(page).toHaveURL(/\/app\//);

  const used = 'This code has already been used. Please ask for a new one.';
  // The member opens the same link again. It no longer works, but the member stays signed in.
  await page.goto(link);
  await expect(page.getByText(used)).toBeVisible();
  // The band with the name of the club shows that the used link didn't end the session.
  await expect(page.locator('.band').first()).toContainText('Saltmarsh');

  // This page stands for another device, where nobody is signed in. The same link leads to the
  // login form there, with the reason above it.
  const elsewhere = await pageOf('');
  await elsewhere.goto(link);
  await expect(elsewhere.getByRole('alert')).toHaveText(used);
  await elsewhere.getByRole('button', { name: 'Send a new code' }).click();
  // After a reload, the login form is still open.
  await expect(elsewhere.getByLabel('Email')).toBeVisible();
  await elsewhere.reload();
  await expect(elsewhere.getByLabel('Email')).toBeVisible();
});

test('a member signs in with the link in the email, and both tabs open the page she wanted', async ({
  page,
  context,
  server,
}) => {
  await page.goto('/app/chats');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The focus shows that the code was sent, so the link can now be read from the server.
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // A page of the same context shares its storage and cookies, like a second tab of one browser.
  // The first tab has to move on by itself, as no code is typed there.
  const other = await context.newPage();
  await other.goto(lastLoginLink(server, noor));
  for (const tab of [other, page]) {
    await expect(tab).toHaveURL(/\/app\/chats/);
  }
});

test.describe('a Spanish member', () => {
  // The locale applies only to the tests in this group. The labels below are therefore the Spanish
  // ones.
  test.use({ locale: 'es-ES' });

  test('signs in with the code from an email', async ({ page, server }) => {
    await page.goto('/welcome');
    await page.getByRole('button', { name: 'Entrar' }).first().click();
    await page.getByLabel('Correo electrónico').fill(noor);
    await page.getByRole('button', { name: 'Entrar con el correo' }).click();
    await page.getByRole('button', { name: 'Vale' }).click();
    await expect(page.getByRole('heading', { name: 'Escribe tu código' })).toBeVisible();
    await page.keyboard.type(lastLoginCode(server, noor));
    await expect(page).toHaveURL(/\/app\//);
  });
});

/**
 * Sends a paste event to the focused element without using the real clipboard. The function runs
 * inside the browser, so the text has to be handed over as an argument. Such an event inserts
 * nothing by itself: only the app's own handler can fill the fields. It bubbles, so a handler on a
 * surrounding element gets it too.
 */
async function paste(page: Page, text: string) {
  await page.evaluate((copied) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text', copied);
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(event);
  }, text);
}

test('a member types the code while an alert still covers the page, and no digit is lost', async ({
  page,
  server,
}) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill(noor);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  // The test waits for the form and deliberately doesn't press Ok in the alert.
  await expect(page.getByText('Enter your code')).toBeVisible();
  // An alert says that the email was sent, and still covers the page. The digits must get into the form behind it.
  await page.keyboard.type(lastLoginCode(server, noor));
  await expect(page).toHaveURL(/\/app\//);
  // Nobody closed the alert, so it has to disappear by itself once the member is signed in.
  await expect(page.getByRole('alertdialog')).toBeHidden();
});
