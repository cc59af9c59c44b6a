/*
 * Follows links that carry a person's id and a hash, and checks what that person can then see and
 * do. Most tests issue a pass in the server's world, build the address from it and look at the
 * page that opens. Two tests take another way: one puts an old credential into the browser's
 * storage, and one takes its links from letters in the outbox. Where a step changes something on
 * the server, the test also reads the server's world, because the page alone can't prove it.
 */
import { directoryOf } from '../../apps/server/src/contacts/state';
import { createPass } from '../../apps/server/src/passes';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { expect, test } from '../journey';
import { lastLoginCode } from '../sign-in';

/**
 * Registration links contain the id and the hash backwards, so an id of 123 appears as 321.
 * Numbers are turned into text first.
 */
const reversed = (text: string | number) => [...String(text)].reverse().join('');
/**
 * Starting the app from a link can take long, so the checks that get this option wait up to 40
 * seconds.
 */
const late = { timeout: 40_000 };

test('a member opens the registration form with a link from an email, as often as they like', async ({
  page,
  server,
}) => {
  const { userAccountId } = server.world.personNamed('Mateusz Łuczak');
  const hash = server.world.issuePass(createPass('registration', userAccountId, 'saltmarsh'));
  const open = async () => {
    await page.goto(`/reg/saltmarsh/${reversed(userAccountId)}/${reversed(hash)}`);
    await expect(page).toHaveURL(/registrationForm\/membership/, late);
    await expect(page.getByRole('heading', { name: 'Emergency contact number' })).toBeVisible(late);
  };
  await open();
  // Uses the same hash again, so this fails if a pass is used up when it is first opened.
  await open();
  // The address is compared with the reversed hash, because this is the form in which the link
  // contained it.
  expect(page.url()).not.toContain(reversed(hash));
  // The member looks up a number in another app, and the phone reloads the page. The question must stay open.
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Emergency contact number' })).toBeVisible(late);
  expect(page.url()).not.toContain(reversed(hash));
});

test('a member who has answered all questions sees the answers in the form', async ({ page, server }) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const hash = server.world.issuePass(createPass('registration', userAccountId, 'saltmarsh'));
  await page.goto(`/reg/saltmarsh/${reversed(userAccountId)}/${reversed(hash)}`);
  await expect(page.getByLabel('Emergency contact', { exact: true })).not.toHaveValue('', late);
});

test('a parent opens the form of the child whose declaration isn’t signed yet', async ({ page, server }) => {
  const { world } = server;
  const id = (name: string) => world.personNamed(name).userAccountId;
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  // Answers the club's questions for both children, so that a single declaration stays open. The
  // form must then choose the child it belongs to.
  for (const { type, registrationOptionId, clubOption } of questionsByClub.get('saltmarsh')!) {
    const isDeclaration = type === 'DECLARATION';
    if (isDeclaration) {
      clubOption!.ageGroup = 'JUNIORS';
    }
    for (const userAccountId of [id('Laila Haddad'), sami]) {
      // A signed declaration has the value true and the id of the parent who signed it. The son
      // gets false and 0 instead, so his is the one that is still missing.
      const signature =
        userAccountId === sami
          ? { booleanValue: false, userValue: 0 }
          : { booleanValue: true, userValue: noor };
      const answer = isDeclaration ? signature : { textValue: 'None' };
      // The key is the id of the question's option, a space and the person's id. Option 7 and
      // person 42 give “7 42”. Another order would store the answer where the lookup doesn't find
      // it.
      answers.set(`${registrationOptionId} ${userAccountId}`, { userAccountId, ...answer });
    }
  }
  const hash = world.issuePass(createPass('registration', noor, 'saltmarsh'));
  await page.goto(`/reg/saltmarsh/${reversed(noor)}/${reversed(hash)}`);
  await expect(page.getByText('You’re answering for Sami.')).toBeVisible(late);
});

test('a person who has left the club is told that an old link has expired', async ({ page, server }) => {
  const { userAccountId } = server.world.personNamed('Tomasz Quill');
  const hash = server.world.issuePass(createPass('registration', userAccountId, 'saltmarsh'));
  // The pass is issued before the person leaves, so the link was good once and the departure is
  // what ends it.
  server.world.leaveClub('saltmarsh', userAccountId);
  await page.goto(`/reg/saltmarsh/${reversed(userAccountId)}/${reversed(hash)}`);
  await expect(page.getByText('The secure link has timed out')).toBeVisible(late);
  await expect(page).toHaveURL(/welcome/, late);
});

test('a member logs out, and the device’s credential stops working', async ({ page, server }) => {
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  const before = server.world.sharedCredentialOf(userAccountId);
  // In the past, all devices of a person had the same credential. This device signed in at that time.
  await page.addInitScript(
    (kept) => {
      // This script runs again at every page load. The mark in the session storage survives a
      // reload, so the old credential is written once and can't overwrite the one that the app
      // stores later.
      if (sessionStorage.getItem('journey')) return;
      sessionStorage.setItem('journey', 'started');
      for (const [key, value] of Object.entries(kept)) {
        localStorage.setItem(`brivel.${key}`, String(value));
      }
    },
    { userAccountId, userHash: before, lastClubCode: 'saltmarsh', noPushTokens: true },
  );
  await page.goto('/app/dashboard');
  const kept = () => page.evaluate(() => localStorage.getItem('brivel.userHash') ?? '');
  // The app replaces the shared credential with one for this device. Until then the storage
  // contains the old value, so the test has to poll.
  await expect.poll(kept, late).not.toBe(before);
  const own = await kept();
  expect(server.world.ownerOf(own)).toBe(userAccountId);
  // The script above writes nothing this time. So the member is signed in with the new credential.
  await page.reload();
  await expect(page.locator('.band').first()).toContainText('Saltmarsh', late);

  await page.getByRole('button', { name: 'Your profile and menu' }).click();
  await page.getByRole('button', { name: 'Log out' }).click();
  await expect(page).toHaveURL(/welcome/, late);
  // An owner of 0 means that the credential belongs to nobody any more. The page may change before
  // the server has ended it, so this is polled too.
  await expect.poll(() => server.world.ownerOf(own)).toBe(0);
});

test('a member gets from the club’s emails to the registration form and to the season opt-in', async ({
  page,
  server,
}) => {
  const { world, url } = server;
  const { userAccountId } = world.personNamed('Noor Haddad');
  // Sends an invitation as an administrator of the club, by a direct request to the server, and
  // returns the first address in the letter that the member gets. Without a letter or an address
  // in it, the result is an empty string.
  const linkIn = async (club: string, isSeasonOptIn: boolean) => {
    const sender = world.members(club).find(({ isAdministrator }) => isAdministrator)!;
    const mail = { subject: 'Hello', paragraphs: ['Please look'], userAccountIds: [userAccountId] };
    const userHash = world.sharedCredentialOf(sender.userAccountId);
    const request = { method: 'inviteEmails', club, userHash, isSeasonOptIn, ...mail };
    await fetch(`${url}/servlet/chat`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...request, metadata: { uuid: crypto.randomUUID() } }),
    });
    const letter = world.outbox.letters.filter(({ to }) => to === world.accounts.get(userAccountId)?.email);
    // The member has two letters after the second call, so the newest one is taken. The address
    // ends at the next white space.
    return /http\S+/.exec(letter.at(-1)?.text ?? '')?.[0] ?? '';
  };
  await page.goto(await linkIn('saltmarsh', false));
  await expect(page.getByLabel('Emergency contact', { exact: true })).toBeVisible(late);
  const club = 'brannocs';
  await page.goto(await linkIn(club, true));
  const question = page.locator('app-season-opt-in-modal');
  await expect(question).toBeVisible(late);
  // The list is made from the buttons that exist at this moment, without waiting, so the question
  // must be visible first. Each button is found again by its position when it is clicked.
  for (const yes of await question.getByRole('button', { name: 'In', exact: true }).all()) {
    await yes.click();
  }
  await question.getByRole('button', { name: 'Confirm' }).click();
  await expect(question).toHaveCount(0);
  const season = world.clubs.get(club)?.requireOptInSeasonId;
  const { addressId } = world.members(club).find((member) => member.userAccountId === userAccountId)!;
  // Confirming must store the season that the club asks for at the member's address in this club.
  expect(directoryOf(world).addresses.get(addressId)?.requireOptInSeasonId).toBe(season);
  // The link doesn't sign the member in. It only lets them answer this question, so a thank-you page follows.
  await expect(page.getByRole('heading', { name: 'Thank you!' })).toBeVisible();
  // After signing in, the member sees the club that has sent the email, and not another of their clubs.
  const { email } = world.accounts.get(userAccountId)!;
  // With a single club, the last check of this test would pass whichever club the app chose.
  expect(world.clubsOf(userAccountId).length).toBeGreaterThan(1);
  await page.getByRole('button', { name: 'Log in', exact: true }).click();
  await page.getByLabel('Email').fill(email);
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
  // The keys go to the element that has the focus, so the check of the first box must come before
  // this.
  await page.keyboard.type(lastLoginCode(server, email));
  await expect(page.locator('.band').first()).toContainText('Brannoc', late);
});

test.describe('a member who opens another person’s link', () => {
  // The browser is signed in as one member, while the link in the test belongs to another.
  test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

  test('is told in whose name they are answering', async ({ page, server }) => {
    const { userAccountId } = server.world.personNamed('Mateusz Łuczak');
    const hash = server.world.issuePass(createPass('registration', userAccountId, 'saltmarsh'));
    await page.goto(`/reg/saltmarsh/${reversed(userAccountId)}/${reversed(hash)}`);
    await expect(page.getByText('You’re using the app as Mateusz')).toBeVisible(late);
    // Acting for the other person must end with the link's page: after a new start, the member's
    // own club is back.
    await page.goto('/app/dashboard');
    await expect(page.getByText('You’re using the app as Mateusz')).toHaveCount(0);
    await expect(page.locator('.band').first()).toContainText('Saltmarsh', late);
  });
});
