import { expect, type Page } from '@playwright/test';

/** From the calendar to the question what kind of event it is to be. */
export async function startEvent(page: Page): Promise<void> {
  const isPhone = (page.viewportSize()?.width ?? 0) < 568;
  const add = page.getByRole('button', { name: 'Add event', exact: true });
  // The menu offers it once the app knows that the person coaches.
  await expect(async () => {
    // A key may be heard only after its press was given up.
    if (await page.locator('app-new-event').isVisible()) return;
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
  // It is the only team that the coach looks after.
  await expect(form.getByRole('heading', { name: 'Women’s 2nds' })).toBeVisible();
}

/** Without telling anybody. */
export async function saveTraining(page: Page): Promise<void> {
  const form = page.locator('app-edit-event');
  await form.getByRole('button', { name: 'Done', exact: true }).press('Enter');
  await form.getByRole('button', { name: 'Save', exact: true }).click();
}
