/*
 * Edits what a club asks when people register, including the welcome email, and looks at the
 * preview of the form. Several tests reach past the page into the server's state, either to
 * prepare a situation or to see what was really saved. Where two administrators work at once, both
 * pages are loaded before either of them saves, so the later save starts from old data and must
 * still keep the earlier change. The last two tests use a newly created club in place of the usual
 * one.
 */
import type { Page } from '@playwright/test';
import { directoryOf } from '../../apps/server/src/contacts/state';
import { questionsAndAnswersOf } from '../../apps/server/src/registration/questions';
import { expect, test } from '../journey';
import { createClub } from '../new-club';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator adds a question, and sees a preview of the form', async ({ page, server }) => {
  await page.goto('/app/manage');
  await page.getByText('Registration forms').first().click();
  await page.getByRole('button', { name: 'Add question' }).click();
  const editor = page.locator('app-reg-question-editor');
  // The placeholder !{fullName} is filled in by the editor's preview, here with the name of the
  // administrator who is signed in.
  await editor.getByLabel('Question', { exact: true }).fill('Which size of shirt, !{fullName}?');
  await expect(editor.getByText('Which size of shirt, Gwenllian Prys-Abercrombie?')).toBeVisible();
  await editor.getByRole('switch', { name: 'Ask members this question' }).click();
  // The refusal covers one request. The first save fails, and the second succeeds without anything
  // being typed again, so the editor has to keep the question after a failure.
  server.trouble('saveRegistrationOption', { refuse: 'Not today' });
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('We couldn’t save the question')).toBeVisible();
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Question saved')).toBeVisible();
  await editor.getByRole('button', { name: 'Done' }).click();
  await expect(page.getByText('9 questions')).toBeVisible();

  await page.getByRole('button', { name: 'Edit the form' }).click();
  const list = page.locator('app-reg-options-list');
  await expect(list.getByRole('button', { name: /^\d.*Which size of shirt/ })).toContainText('Live');
  await list.getByRole('button', { name: 'Preview' }).click();
  await page.getByText('Only live questions').click();
  await page.locator('app-option-menu').getByText('Adults').click();
  // The preview is a document of its own inside an iframe, so its text can't be found with the
  // page's own locators.
  const form = page.frameLocator('app-reg-form-preview iframe');
  await expect(form.getByText('Emergency contact number')).toBeVisible();
});

test('an administrator who rewords a question learns that the old answers stay', async ({ page }) => {
  await page.goto('/app/manage/regForms');
  await page.getByRole('button', { name: 'Edit the form' }).click();
  await page
    .locator('app-reg-options-list')
    .getByRole('button', { name: /^\d.*first aid/ })
    .click();
  const editor = page.locator('app-reg-question-editor');
  const warning = editor.getByText('Members who have already answered won’t be asked again');
  // This switch changes who is asked and not the wording, so the warning must stay hidden. It may
  // appear only once the text differs from the saved question, and it goes away when the new text
  // is saved.
  await editor.getByRole('switch', { name: 'Only ask new members' }).click();
  await expect(warning).toBeHidden();
  await editor.getByLabel('Question', { exact: true }).fill('You can drive me to away matches');
  await expect(warning).toBeVisible();
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Question saved')).toBeVisible();
  await expect(warning).toBeHidden();
});

test('two administrators edit the same question, and both changes are saved', async ({
  page,
  server,
  pageOf,
}) => {
  const questions = questionsAndAnswersOf(server.world).questionsByClub.get('saltmarsh') ?? [];
  // The test changes the title, so it remembers the position instead. This relies on the array
  // keeping its order. If the title isn't found, place is -1, asked returns undefined and the
  // first poll fails.
  const place = questions.findIndex(({ title }) => title === 'Emergency contact number');
  const asked = () => questions[place];
  const open = async (who: Page) => {
    await who.goto('/app/manage/regForms');
    await who.getByRole('button', { name: 'Edit the form' }).click();
    await who
      .locator('app-reg-options-list')
      .getByRole('button', { name: /^\d.*Emergency contact number/ })
      .click();
    return who.locator('app-reg-question-editor');
  };
  // This editor is opened first and then left alone, so it still shows the question as live when
  // the other administrator switches it off.
  const editor = await open(page);
  const wren = server.world.membership('saltmarsh', server.world.personNamed('Wren Ito').userAccountId);
  // The role is set directly in the server's state, before the second person's page opens, so that
  // page loads with an administrator's tools.
  Object.assign(wren ?? {}, { isAdministrator: true });
  const other = await open(await pageOf('Wren Ito', 'saltmarsh'));
  await other.getByRole('switch', { name: 'Ask members this question' }).click();
  await other.getByRole('button', { name: 'Save' }).click();
  // Waits until the server has stored the first change. Otherwise, the next save could arrive
  // before it, and nothing would show that a later save keeps an earlier one.
  await expect.poll(() => asked()?.clubOption?.isLive).toBe(false);

  await editor.getByLabel('Question', { exact: true }).fill('Emergency contact at night');
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => asked()?.title).toBe('Emergency contact at night');
  // The first editor was loaded while the question was live. A value of false shows that its save
  // changed the title without bringing that old state back.
  expect(asked()?.clubOption?.isLive).toBe(false);

  await other.getByRole('button', { name: 'Delete question' }).click();
  await other.page().getByRole('alertdialog').getByRole('button', { name: 'Delete question' }).click();
  // Deleting only marks the question. The entry stays at its place in the array, with a number
  // above 0 in deleted, so asked still finds it.
  await expect.poll(() => asked()?.clubOption?.deleted).toBeGreaterThan(0);
  await editor.getByLabel('Question', { exact: true }).fill('Emergency contact by day');
  await editor.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Somebody deleted this question').waitFor();
});

test('two administrators edit the same welcome email, and both changes are saved', async ({
  page,
  server,
  pageOf,
}) => {
  const { world } = server;
  const wren = world.membership('saltmarsh', world.personNamed('Wren Ito').userAccountId);
  Object.assign(wren ?? {}, { isAdministrator: true });
  const other = await pageOf('Wren Ito', 'saltmarsh');
  const open = async (who: Page) => {
    await who.goto('/app/manage/regForms');
    await expect(who.getByLabel('Subject line')).toBeVisible({ timeout: 30_000 });
  };
  // Both pages must show the old settings before anybody saves. If the second page loaded later,
  // it would already contain the first change and there would be no conflict to test.
  await Promise.all([open(page), open(other)]);
  const save = (who: Page) => who.getByRole('button', { name: 'Save', exact: true }).click();
  // Searches the labels again on each call, so it also sees an entry that was replaced by a save.
  // It takes the first label with a welcome subject and passes over those where the subject is
  // empty.
  const settings = () =>
    [...directoryOf(world).labels.values()].find((label) => label.registrationSettings?.welcomeSubject)
      ?.registrationSettings;

  await other.getByLabel('Subject line').fill('Welcome aboard');
  await other.getByRole('textbox', { name: 'Welcome email' }).fill('Bring boots');
  await save(other);
  await expect.poll(() => settings()?.welcomeSubject).toBe('Welcome aboard');
  // This page still holds the old subject and text. Only the switch is changed here, so the save
  // must leave the other administrator's words alone, as the last check confirms.
  await page.getByRole('switch', { name: 'Live and being sent' }).click();
  await save(page);
  await expect.poll(() => settings()?.welcomeLive).toBe(true);
  expect(settings()).toMatchObject({ welcomeSubject: 'Welcome aboard', welcomeEmail: 'Bring boots' });
});

test('an administrator has all members with medical information marked, right after the app has started', async ({
  page,
  server: { world },
}) => {
  const { addresses } = directoryOf(world);
  // Picks a member who is already marked, because the review can only restore a mark if there is
  // medical information behind it.
  const told = world.members('saltmarsh').find(({ addressId }) => addresses.get(addressId)?.hasMedicalData);
  if (!told) throw new Error('Nobody told of anything');

  // Reads the map anew each time. The next line replaces the entry, so a reference kept from
  // before would go on showing the old mark.
  const isMarked = () => addresses.get(told.addressId)?.hasMedicalData;
  addresses.set(told.addressId, { ...addresses.get(told.addressId), hasMedicalData: false });
  await page.goto('/app/manage/regForms');
  await page.getByRole('button', { name: 'Run Review' }).click();
  await expect.poll(isMarked).toBe(true);
});

test('the founder of a new club sees a preview of the suggested questions', async ({
  pageOf,
  server: { world },
}) => {
  // The club has to exist in the server's world before the founder's page is opened for it, so
  // createClub is awaited first.
  const page = await pageOf('Marta López', await createClub(world));
  await page.goto('/app/manage/regForms');
  await page.getByText('5 questions').waitFor();
  await page.getByRole('button', { name: 'Preview' }).first().click();
  await page.getByText('All questions').click();
  await page.locator('app-option-menu').getByText('Everybody').click();
  const form = page.frameLocator('app-reg-form-preview iframe');
  await expect(form.getByText(/medical conditions or allergies/)).toBeVisible({ timeout: 12_000 });
});

test('in a new club, an administrator can switch questions on and then remind the members', async ({
  pageOf,
  server: { world },
}) => {
  const page = await pageOf('Marta López', await createClub(world));
  // The width is read from the founder's page, so the test can decide to skip only after that page
  // has been opened.
  test.skip((page.viewportSize()?.width ?? 0) < 600, 'The table of members needs a wide window.');
  await page.goto('/app/manage');
  await page.getByText('Registration forms').first().click();
  await page.getByRole('button', { name: 'Edit the form' }).click();
  const list = page.locator('app-reg-options-list');
  await list.getByRole('button', { name: 'Switch questions on or off' }).click();
  await list.getByRole('switch', { name: /code of conduct/ }).click();
  await list.getByRole('button', { name: 'Finish' }).click();
  await list.getByRole('button', { name: 'Close' }).click();

  // The club’s tools stay beside the page, so the app isn’t loaded again here.
  await page.getByText('Members centre').filter({ visible: true }).first().click();
  await page.getByRole('button', { name: 'Tools', exact: true }).click();
  await page.getByText('Chase reg. forms').click();
  await page.getByRole('button', { name: 'Make visible' }).click();
  await expect(page.getByText('2 members found')).toBeVisible();
});
