import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator adds a question, and sees it as members get it', async ({ page, server }) => {
  await page.goto('/app/manage');
  await page.getByText('Registration forms').first().click();
  await page.getByRole('button', { name: 'Add question' }).click();
  const editor = page.locator('app-reg-question-editor');
  await editor.getByLabel('Question', { exact: true }).fill('Which size of shirt, !{fullName}?');
  await expect(editor.getByText('Which size of shirt, Gwenllian Prys-Abercrombie?')).toBeVisible();
  await editor.getByRole('switch', { name: 'Members are asked this' }).click();
  server.trouble('saveRegistrationOption', { refuse: 'Not today' });
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('The question couldn’t be saved')).toBeVisible();
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect(page.getByText('Question saved')).toBeVisible();
  await editor.getByRole('button', { name: 'Done' }).click();
  await expect(page.getByText('9 questions')).toBeVisible();

  await page.getByRole('button', { name: 'Edit the form' }).click();
  const list = page.locator('app-reg-options-list');
  await expect(list.getByRole('button', { name: /Which size of shirt/ })).toContainText('Live');
  await list.getByRole('button', { name: 'Preview' }).click();
  await page.getByText('Only live questions').click();
  await page.locator('app-option-menu').getByText('Adults').click();
  const form = page.frameLocator('app-reg-form-preview iframe');
  await expect(form.getByText('Emergency contact number')).toBeVisible();
});
