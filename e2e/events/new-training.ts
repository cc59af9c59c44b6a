import { expect, type Page } from '@playwright/test';

/** Opens the form for a new event from the calendar, and stops at the question which type of event it is. */
export async function openNewEventForm(page: Page): Promise<void> {
  const isPhone = (page.viewportSize()?.width ?? 0) < 568;
  const addButton = page.getByRole('button', { name: 'Add event', exact: true });
  const moreButton = page.getByRole('button', { name: 'More', exact: true });
  // The button “Add event” only appears when the app knows that the person is a coach.
  await expect(async () => {
    // The previous attempt may have opened the form after all, just after its timeout.
    const isFormOpen = await page.locator('app-new-event').isVisible();
    if (isFormOpen) return;

    const isInMenu = isPhone && !(await addButton.isVisible());
    if (isInMenu) {
      await page.keyboard.press('Escape');
      await moreButton.press('Enter', { timeout: 3000 });
    }
    await addButton.press('Enter', { timeout: 3000 });
  }).toPass();
}

/** Adds a training session from the calendar and fills in its title, but doesn't save it. */
export async function fillTraining(page: Page, title: string): Promise<void> {
  await openNewEventForm(page);
  await page.locator('app-new-event').getByText('Training', { exact: true }).click();
  const form = page.locator('app-edit-event');
  await form.getByLabel('Title').fill(title);
  // The coach only has this team, so the form selects it by itself.
  await expect(form.getByRole('heading', { name: 'Women’s 2nds' })).toBeVisible();
}

/** Saves the training session without notifying anybody. */
export async function saveTraining(page: Page): Promise<void> {
  const form = page.locator('app-edit-event');
  await form.getByRole('button', { name: 'Done', exact: true }).press('Enter');
  await form.getByRole('button', { name: 'Save', exact: true }).click();
}
