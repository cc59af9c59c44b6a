/*
 * Follows people through the waiting room of a club, from their request to the moment they are
 * accepted or declined. Most journeys keep two signed-in pages open at once, one for the person
 * who waits and one for an administrator, and check that an action on one side shows up on the
 * other without a reload. Others change the server's world or make its requests fail before a page
 * is opened, to see how the app copes. A request has to be sent before an administrator can answer
 * it.
 */
import { localCaptchaToken } from '@common/captcha-token';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { formCompletionTimesOf } from '../../apps/server/src/registration/form-completion';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { expect, test } from '../journey';
import { createClub } from '../new-club';

test.use({ as: 'Íñigo Etxeberria', club: 'saltmarsh' });

test('an administrator accepts somebody from the waiting room, who is told at once', async ({
  page,
  pageOf,
}) => {
  await page.goto('/club/waiting');
  await page.getByLabel('Your message to the club').fill('I can bring a ball.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();

  // The administrator has a separate page, while the first one stays open in the waiting room.
  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await admin.goto('/app/notifications/waiting');
  const request = admin.locator('article', { hasText: 'Íñigo Etxeberria' });
  await expect(request).toContainText('I can bring a ball.');
  await request.getByRole('button', { name: 'Accept' }).click();
  await expect(request).toContainText('Íñigo has been accepted');
  await expect(request.getByRole('button', { name: 'Accept' })).toBeHidden();

  // Nothing has reloaded this page since the request was sent, so the news of the acceptance has
  // to reach it by itself.
  await expect(page.getByRole('heading', { name: 'You’re in!' })).toBeVisible();
  await page.getByRole('button', { name: 'Open the club' }).click();
  await expect(page).toHaveURL(/dashboard/);
});

test('a new member stays inactive while the club’s questions can’t be loaded', async ({ page, server }) => {
  const { world } = server;
  const { addressId, waiting, userAccountId } = world.membership(
    'saltmarsh',
    world.personNamed('Íñigo Etxeberria').userAccountId,
  )!;
  // Writes the message straight into the membership, as if the request had already been sent. The
  // person must be in the waiting room for this.
  waiting!.message = 'I can bring a ball.';
  const { addresses } = directoryOf(world);
  // Replaces the entry with a copy that is marked inactive. The remaining steps leave a compulsory
  // form without answers, so the app has a reason to ask for them.
  addresses.set(addressId, { ...addresses.get(addressId), inactive: Date.now() });
  world.clubs.get('saltmarsh')!.registrationSettings!.registrationCompulsory = true;
  for (const key of questionsAndAnswersOf(world).answers.keys()) {
    // The space before the id matters: for account 12, a key ending in “ 112” doesn't match.
    // Removing entries while looping over the keys is allowed in JavaScript.
    if (key.endsWith(` ${userAccountId}`)) {
      questionsAndAnswersOf(world).answers.delete(key);
    }
  }
  formCompletionTimesOf(world).set(addressId, -1);
  // Refuses one request. The first load therefore fails, and the reload below gets the questions.
  server.trouble('clubRegistrationOptions', { refuse: 'Not today' });
  await page.goto('/club/waiting');
  await expect(page.getByText('We couldn’t load the questions')).toBeVisible();
  await page.reload();
  await expect(page.getByText('Answers required')).toBeVisible();
  // Checked last, so it covers both the failed load and the successful one. The app must not
  // activate the member in either case.
  expect(server.received('activateUser')).toHaveLength(0);
});

test.describe('an administrator', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('tries again when the waiting room can’t be loaded', async ({ page, server }) => {
    // The list of all members also says who is waiting, so refuse it, too. The app requests it several times.
    for (let time = 0; time < 9; time++) {
      server.trouble('syncAddressBook', { refuse: 'Not today' });
    }
    await page.goto('/app/notifications');
    await expect(page.getByText(/in the waiting room/)).toBeVisible();
    // The menu requests the waiting room, too. Refuse several requests, so that the page gets an error.
    for (let time = 0; time < 3; time++) {
      server.trouble('waitingUsers', { refuse: 'Not today' });
    }
    await page.getByText(/in the waiting room/).click();
    const again = page.getByRole('alert').getByRole('button', { name: 'Try again' });
    await expect(again).toBeVisible();
    // Repeats the whole block until it passes, because several refusals may be left and each
    // attempt can use one up. The button is pressed only while it is visible, since it disappears
    // once loading succeeds. The short limit of three seconds leaves time for another round.
    await expect(async () => {
      if (await again.isVisible()) {
        await again.click();
      }
      await expect(page.locator('article', { hasText: 'Laila Haddad' })).toBeVisible({ timeout: 3000 });
    }).toPass();
  });
});

test.describe('a new club', () => {
  test.use({ as: '' });

  test('a family asks to join, and the founder sees it at once and accepts them one by one', async ({
    page,
    pageOf,
    server: { world },
  }) => {
    const club = await createClub(world);
    // Leaves only administrators in the club before the founder opens it.
    for (const member of world.members(club)) {
      if (!member.isAdministrator) {
        world.leaveClub(club, member.userAccountId);
      }
    }
    const founder = await pageOf('Marta López', club);
    await founder.goto('/app/dashboard');
    await expect(founder.getByRole('heading', { name: /Welcome to Brivel/ })).toBeVisible();

    // Every person in the registration asks for all teams of the club.
    const registrationLabelIds = world.teamsOf(club).map(({ teamId }) => teamId);
    // Holds the fields that the three people have in common. The objects below spread it first, so
    // that their own names, birth date or email replace the empty values.
    const person = {
      lastName: 'Ruiz',
      email: '',
      mobileNumber: '',
      mobileObj: {},
      gender: '',
      registrationLabelIds,
      dateOfBirth: '',
      countryName: '',
      countryId: -1,
      address: {
        addressBookId: -1,
        address1: '',
        address2: '',
        city: '',
        postCode: '',
        state: '',
        occupation: '',
      },
    };
    const registration = {
      uuid: crypto.randomUUID(),
      club,
      players: ['Leo', 'Mia'].map((firstName) => ({
        ...person,
        firstName,
        fullName: `${firstName} Ruiz`,
        dateOfBirth: '12062016',
      })),
      guardians: [{ ...person, firstName: 'Ana', fullName: 'Ana Ruiz', email: 'ana@people.example' }],
    };
    // Sends the registration directly instead of filling in the form, since this journey is about
    // what follows. The registration travels as JSON text inside a form field, and the token is
    // made for the same action as the address.
    const answer = await page.request.post('/brivel/Club/SaveRegistration.do', {
      form: {
        registration: JSON.stringify(registration),
        recaptchaToken: localCaptchaToken('SaveRegistration'),
      },
    });
    expect(answer.ok()).toBe(true);
    // Three people were registered, but the heading counts two, as many as there are players. The
    // founder's page was open before the registration and isn't reloaded.
    await expect(founder.getByRole('heading', { name: '2 people are waiting to be accepted' })).toBeVisible();
    await expect(founder.locator('ion-badge', { hasText: /^1/ }).filter({ visible: true })).toBeVisible();

    const mother = await pageOf('Ana Ruiz', club);
    await mother.goto('/club/waiting');
    await mother.getByLabel('Your message to the club').fill('We live next door.');
    await mother.getByRole('button', { name: 'Send request' }).click();
    await mother.getByRole('button', { name: 'Not now' }).click();

    await founder.getByRole('button', { name: 'See who’s waiting' }).click();
    for (const name of ['Leo', 'Mia']) {
      const request = founder.locator('article', { hasText: `${name} Ruiz` });
      // Ana wrote a single message, and it appears with her name on the request of each child.
      await expect(request).toContainText('Ana: We live next door.');
      await request.getByRole('button', { name: 'Accept' }).click();
      await expect(request).toContainText(`${name} has been accepted`);
      // Only between the two acceptances is one child in the club while the other still waits.
      // After Mia, the mother's page shows the final heading instead.
      if (name === 'Leo') {
        await expect(mother.getByText('Dependant (1)')).toBeVisible();
        await expect(mother.getByText('Already in the club')).toBeVisible();
      }
    }
    await expect(mother.getByRole('heading', { name: 'You’re in!' })).toBeVisible();

    // The message may be about an allergy, so the child’s managers can still read it.
    const { userAccountId: leoId } = world.personNamed('Leo Ruiz');
    await founder.goto(`/app/contacts/open/${leoId}`);
    await expect(founder.getByText('Ana: We live next door.')).toBeVisible();
  });
});

test('a declined person is told in the waiting room, by email and on home', async ({
  page,
  pageOf,
  server,
}) => {
  const { email } = server.world.personNamed('Íñigo Etxeberria');
  await page.goto('/club/waiting');
  await page.getByLabel('Your message to the club').fill('I can bring a ball.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();
  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await admin.goto('/app/notifications/waiting');
  const request = admin.locator('article', { hasText: 'Íñigo Etxeberria' });
  await request.getByRole('button', { name: 'Decline' }).click();

  await expect(page.getByText('The club has declined your request.')).toBeVisible();
  // Takes the newest letter to this address, so earlier ones don't matter. It gives undefined as
  // long as there is none.
  const lastLetter = () => server.world.outbox.letters.filter(({ to }) => to === email).at(-1)?.subject;
  // The letter may go out some time after the decision, so this asks repeatedly for up to twenty
  // seconds.
  await expect.poll(lastLetter, { timeout: 20_000 }).toContain('can’t join');
  // Leaves the waiting room, to check that home also mentions the request and leads back to it.
  await page.goto('/app/dashboard');
  await page.getByText('See the request').click();
  await expect(page).toHaveURL(/club\/waiting/);
});
