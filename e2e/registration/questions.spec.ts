/*
 * Covers the questions that a club asks its members: who is asked, when the notice on the
 * dashboard appears, and what happens to answers when something goes wrong. The tests prepare the
 * server's world directly, or make particular requests fail or arrive late, and then work through
 * the form in the browser. Afterwards some of them read the stored answers or the received
 * requests, because the screen alone wouldn't show for whom an answer was saved. Faults have to be
 * set up before the action that sends the request.
 */
import { directoryOf } from '../../apps/server/src/contacts/state';
import { formCompletionTimesOf } from '../../apps/server/src/registration/form-completion';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { expect, test } from '../journey';

test.use({ as: 'Mateusz Łuczak', club: 'saltmarsh' });

test('a member answers the club’s questions, and isn’t asked again', async ({ page, server }) => {
  await page.goto('/app/dashboard');
  const due = page.getByText('The club needs some information from you');
  await due.click();
  await expect(page.getByRole('heading', { name: 'Medical Information & Consent' })).toBeVisible();
  const next = page.getByRole('button', { name: 'Next', exact: true });
  // The step has required answers, so it can't be left while they're empty.
  await expect(next).toBeDisabled();
  await page.getByLabel('Medical conditions and allergies').fill('Asthma');
  await page.getByLabel('Emergency contact', { exact: true }).fill('Ola');
  // The member looks up a number in another app, and the phone reloads the page. The form must keep its content.
  await page.reload();
  await expect(page.getByLabel('Medical conditions and allergies')).toHaveValue('Asthma');
  await page.getByLabel('Emergency contact number').fill('07700 900123');
  // This refuses a single request. The second click below sends the answer again and gets through,
  // without anything being reset.
  server.trouble('answerRegistrationOption', { refuse: 'Not today' });
  await next.click();
  await expect(page.getByText('We couldn’t save the answer')).toBeVisible();
  await next.click();
  await expect(page.getByRole('heading', { name: 'Member Information' })).toBeVisible();
  // The error has a button “Try again”, which would save the old answer. So it must disappear.
  await expect(page.getByText('We couldn’t save the answer')).toBeHidden({ timeout: 1500 });
  await page.goBack();
  await expect(page.getByLabel('Emergency contact', { exact: true })).toHaveValue('Ola');
  // This passes the first step again with its saved answers, to get back to the question that the
  // test had left.
  await next.click();
  await page.getByRole('radio', { name: 'A friend' }).click();
  // The member goes back and forth between two questions, and then the phone reloads the page. The answer must stay.
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await next.click();
  await expect(page.getByRole('radio', { name: 'A friend' })).toBeChecked();
  await page.reload();
  await expect(page.getByRole('radio', { name: 'A friend' })).toBeChecked();
  await next.click();
  await page.getByRole('checkbox', { name: 'Tea, cake and the bar' }).click();
  await page.getByRole('button', { name: 'Send answers' }).click();

  await expect(page).toHaveURL(/dashboard/);
  await expect(due).toBeHidden();
  const { userAccountId } = server.world.personNamed('Mateusz Łuczak');
  // Collects the account id from every answer that was sent, including the refused one. The set
  // reduces repeated ids to one, so any answer sent for somebody else would add a second id, and
  // no answers at all would leave it empty.
  const given = server
    .received('answerRegistrationOption')
    .map(({ fields }) => fields['registrationOption'] as { value: { userAccountId: number } });
  expect(new Set(given.map(({ value }) => value.userAccountId))).toEqual(new Set([userAccountId]));
});

test('a member tries again when the club’s questions can’t be loaded', async ({ page, server }) => {
  server.trouble('clubRegistrationOptions', { refuse: 'Not today' });
  await page.goto('/registrationForm/membership');
  await expect(page.getByRole('heading', { name: 'Club Questionnaire Unavailable' })).toBeVisible();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(page.getByRole('heading', { name: 'Medical Information & Consent' })).toBeVisible();
});

test('an inactive member stays inactive while the club’s questions can’t be loaded', async ({
  page,
  server,
}) => {
  const { world } = server;
  const { userAccountId } = world.personNamed('Mateusz Łuczak');
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const { addresses } = directoryOf(world);
  // The entry is copied with its other fields, and the current time marks the member as inactive.
  // This has to happen before the dashboard is opened.
  addresses.set(addressId, { ...addresses.get(addressId), inactive: Date.now() });
  // Each call adds one refusal, so the first three requests for the questions fail, and later ones
  // succeed.
  for (let tries = 0; tries < 3; tries++) {
    server.trouble('clubRegistrationOptions', { refuse: 'Not today' });
  }
  await page.goto('/app/dashboard');
  await expect(page.getByText('We couldn’t load the questions').first()).toBeVisible();
  // Waits until at least two requests have arrived, so the member is observed during repeated
  // failures and not just after the first.
  await expect.poll(() => server.received('clubRegistrationOptions').length).toBeGreaterThan(1);
  // A reload may still meet one of the remaining refusals. In that case the inner check gives up
  // after 8 seconds, and toPass() runs the whole block again with a new reload.
  await expect(async () => {
    await page.reload();
    await expect(page.getByRole('heading', { name: 'Medical Information & Consent' })).toBeVisible({
      timeout: 8000,
    });
  }).toPass();
  // This is checked last, after failed and successful loading, so a request at any point up to
  // here would be noticed.
  expect(server.received('activateUser')).toHaveLength(0);
});

test('a member sees the request for answers below the events at first, and above them after a reload', async ({
  page,
  server,
}) => {
  const events = page.locator('app-upcoming-events');
  const due = page.getByText('The club needs some information from you');
  // The value is the distance from the top, so a smaller number means higher up. A part without a
  // box counts as 0, which would look like the very top. That's why the notice must be visible
  // before the second comparison.
  const topOf = async (part: typeof due) => (await part.boundingBox())?.y ?? 0;
  await page.goto('/app/dashboard');
  await expect(due).toBeAttached();
  expect(await topOf(due)).toBeGreaterThan(await topOf(events));
  // The questions now take two seconds to arrive. The notice has to show up above the events
  // without waiting for them.
  server.trouble('clubRegistrationOptions', { delay: 2000 });
  await page.reload();
  await expect(due).toBeVisible();
  expect(await topOf(due)).toBeLessThan(await topOf(events));
  // The app is still loading the questions. The member can already open them.
  await due.click();
  await expect(page.getByRole('heading', { name: 'Medical Information & Consent' })).toBeVisible();
});

test('a parent who also plays answers the questions for parents and then those for players', async ({
  page,
  server,
}) => {
  const { world } = server;
  const member = world.membership('saltmarsh', world.personNamed('Mateusz Łuczak').userAccountId);
  const questions = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh');
  const [first] = questions ?? [];
  if (!member || !first?.clubOption) throw new Error('The club asks nothing');

  world.assignToTeam(member, 8, 'Guardian');
  // The new question is a copy of an existing one with its own id, and its age group directs it to
  // guardians. The copy leaves the first question unchanged.
  const clubOption = { ...first.clubOption, clubRegistrationOptionId: 9001, ageGroup: 'GUARDIANS' as const };
  const ofParents = { tag: 'General', title: 'Who picks up your child?', type: 'TEXT' as const };
  // The later spread wins, so the tag, title and type of the new question replace the copied ones.
  // The array is the one that the server's world holds, so push() is enough to add the question to
  // the club.
  questions?.push({ ...first, ...ofParents, medicalData: false, registrationOptionId: 9001, clubOption });
  await page.goto('/registrationForm/membership');
  await page.getByLabel('Who picks up your child?').fill('Ola');
  await page.getByRole('button', { name: 'Send answers' }).click();
  await expect(page.getByRole('heading', { name: 'Medical Information & Consent' })).toBeVisible();
});

test('an uncle is asked for his own answers, and not for his nephew’s', async ({
  page,
  server: { world },
}) => {
  const uncle = world.personNamed('Mateusz Łuczak').userAccountId;
  const child = world.membership('saltmarsh', world.personNamed('Sami Haddad').userAccountId);
  // Makes the member a relative of the child without giving him a role as guardian. The notice
  // must then come from his own open questions.
  directoryOf(world).relatives.set(child!.addressId, new Set([uncle]));
  formCompletionTimesOf(world).set(child!.addressId, -1);
  await page.goto('/app/dashboard');
  await expect(page.getByText('The club needs some information from you')).toBeVisible();
});

test('a member is asked a question that the club has added while they were answering', async ({
  page,
  server,
}) => {
  await page.goto('/registrationForm/membership');
  await page.getByLabel('Medical conditions and allergies').fill('None');
  await page.getByLabel('Emergency contact', { exact: true }).fill('Ola');
  await page.getByLabel('Emergency contact number').fill('07700 900123');
  const questions = questionsAndAnswersOf(server.world).questionsByClub.get('saltmarsh');
  const [first] = questions ?? [];
  if (!first?.clubOption) throw new Error('The club asks nothing');

  // The page has loaded its questions by now, so the form on the screen doesn't know this one yet.
  // It's required, so the club can't count the answers as complete without it.
  const clubOption = { ...first.clubOption, clubRegistrationOptionId: 9001, required: true };
  const added = { tag: 'General', title: 'Which size of shirt?', type: 'TEXT' as const };
  questions?.push({ ...first, ...added, medicalData: false, registrationOptionId: 9001, clubOption });

  const next = page.getByRole('button', { name: 'Next', exact: true });
  await next.click();
  await page.getByRole('radio', { name: 'A friend' }).click();
  await next.click();
  await page.getByRole('checkbox', { name: 'Tea, cake and the bar' }).click();
  // The first sending doesn't finish the form. It brings up the added question, and the thanks
  // appear after that has been answered too.
  await page.getByRole('button', { name: 'Send answers' }).click();
  await page.getByLabel('Which size of shirt?').fill('M');
  await page.getByRole('button', { name: 'Send answers' }).click();
  await expect(page.getByText('Thank you! The club has received your answers.')).toBeVisible();
});

test.describe('a parent on two devices', () => {
  // This replaces just the person. The club still comes from the setting at the top.
  test.use({ as: 'Noor Haddad' });

  test('goes through a child’s answers on one device without undoing a change from the other', async ({
    page,
    pageOf,
    server,
  }) => {
    const other = await pageOf('Noor Haddad', 'saltmarsh');
    const next = (device: typeof page) => device.getByRole('button', { name: 'Next', exact: true });
    // Both devices must have loaded the old answer before either of them changes it. Otherwise the
    // second one could simply load the new text, and there would be nothing to undo.
    for (const device of [page, other]) {
      await device.goto('/registrationForm/membership');
      await expect(device.getByLabel('Medical conditions and allergies')).toHaveValue('Nut allergy.');
    }
    await other.getByLabel('Medical conditions and allergies').fill('Nut allergy, and bees');
    // The order matters: the device with the new text saves first, and then the one that still
    // shows “Nut allergy.” moves on without any change. If that one sent its old text anyway, it
    // would overwrite the mention of bees, and the last check would fail.
    for (const device of [other, page]) {
      await next(device).click();
      await expect(device.getByRole('heading', { name: 'Member Information' })).toBeVisible();
    }
    const { userAccountId } = server.world.personNamed('Laila Haddad');
    const answers = [...questionsAndAnswersOf(server.world).answers.values()];
    const texts = answers.filter((answer) => answer.userAccountId === userAccountId);
    expect(texts.map(({ textValue }) => textValue)).toContain('Nut allergy, and bees');
  });
});
