import { expect, type Page } from '@playwright/test';

/** From the calendar to the question what kind of event it is to be. */
export async function startEvent(page: Page): Promise<void> {
  const isPhone = (page.viewportSize()?.width ?? 0) < 568;
  const add = page.getByRole('button', { name: 'Add event', exact: true });
  // The menu offers it once the app knows that the person coaches.
  await expect(async () => {
    if (isPhone && !(await add.isVisible())) {
      await page.keyboard.press('Escape');
      await page.getByRole('button', { name: 'More', exact: true }).press('Enter', { timeout: 3000 });
    }
    await add.press('Enter', { timeout: 3000 });
  }).toPass();
}

/** From the calendar to the filled form of a training for the coach's team; it is not saved yet. */
export async function fillTraining(page: Page, title: string): Promise<void> {
  await startEvent(page);
  await page.locator('app-new-event').getByText('Training', { exact: true }).click();
  const form = page.locator('app-edit-event');
  await form.getByLabel('Title').fill(title);
  await form.getByText('Teams', { exact: true }).click();
  const teams = page.locator('app-choose-teams');
  await teams.getByText('Women’s 2nds', { exact: true }).click();
  const done = teams.getByRole('button', { name: 'Done' });
  // Until it can take the focus, the key would reach the team again.
  await expect(done).toBeEnabled();
  await done.press('Enter');
  await teams.waitFor({ state: 'detached' });
}

/** Without telling anybody. */
export async function saveTraining(page: Page): Promise<void> {
  const form = page.locator('app-edit-event');
  await form.getByRole('button', { name: 'Done', exact: true }).press('Enter');
  await form.getByRole('button', { name: 'Save', exact: true }).click();
}
