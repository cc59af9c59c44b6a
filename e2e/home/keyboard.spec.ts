/*
 * Drives the app mostly with the keyboard, and checks where the focus goes. Many tests share a
 * pattern: press Enter on a button, close what has opened, and expect the focus on the same button
 * or on what took its place. Playwright's press moves the focus to its element before it sends the
 * key, so those steps need no separate focus call. Some tests need a wide window and skip
 * themselves below 568 pixels, also if the window has no fixed size, because the width then counts
 * as 0.
 */
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a keyboard user opens and closes the menu and a dialog, and the focus returns to the button', async ({
  page,
}) => {
  await page.goto('/app/dashboard');
  const menu = page.getByRole('button', { name: 'Your profile and menu' });
  await menu.focus();
  await page.keyboard.press('Enter');
  // The menu could be in the document but outside the window, so check its position and not only
  // its visibility.
  await expect(page.getByRole('button', { name: 'Log out' })).toBeInViewport();
  await page.keyboard.press('Escape');
  await expect(menu).toBeFocused();

  const change = page.getByRole('button', { name: 'Change club' });
  await change.focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog', { name: 'Switch club' })).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(change).toBeFocused();
});

test('a keyboard user answers an event, and the focus moves to the answer', async ({ page }) => {
  await page.goto('/');
  await page.getByRole('button', { name: 'Yes', exact: true }).first().press('Enter');
  // After the answer, a button with another name stands for it. That button must have the focus,
  // or the user would have to start again from the top.
  await expect(page.getByRole('button', { name: 'Yes. Change' }).first()).toBeFocused();
});

test('a keyboard user moves through a long list, and more entries are loaded', async ({
  pageOf,
  isMobile,
}) => {
  const page = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  // The wide layout has its own address, with md/ in it.
  await page.goto(`/app/manage/${isMobile ? '' : 'md/'}notifications`);
  await page.getByRole('button', { name: 'Choose', exact: true }).click();
  await page.getByRole('checkbox', { name: /^Beatriz Pereira/ }).focus();
  const next = page.getByRole('checkbox', { name: /^Benedict Abara/ });
  // The next entry only has to be in the document, not in view, because Tab scrolls to it. Without
  // this wait, Tab could leave the list before more entries are loaded, and land on whatever
  // follows it.
  await next.waitFor({ state: 'attached' });
  await page.keyboard.press('Tab');
  await expect(next).toBeFocused();
});

test('a member types quickly into the search, and no letter is lost', async ({ page }) => {
  await page.goto('/app/club');
  await page.getByRole('button', { name: 'Search' }).last().click();
  const search = page.getByRole('searchbox');
  // The keys go to whatever has the focus, so wait until that is the search box. Otherwise the
  // first letters could get lost in the test itself.
  await expect(search).toBeFocused();
  await page.keyboard.type('under 12 otters');
  await expect(search).toHaveValue('under 12 otters');
  await expect(page.getByText('No results for')).toBeHidden();
});

test('a keyboard user closes an explanation with the Escape key', async ({ page }) => {
  await page.goto('/app/settings');
  const about = page.getByRole('button', { name: /^(More info|What this does)/ }).first();
  await about.click();
  const explanation = page.locator('ion-popover app-info-box');
  await expect(explanation).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(explanation).toBeHidden();
});

test('a keyboard user opens and closes an event, and the focus and the window’s title follow @wide', async ({
  page,
}) => {
  test.skip(
    (page.viewportSize()?.width ?? 0) < 568,
    'Only a wide window shows the event beside the calendar.',
  );
  await page.goto('/app/events');
  await expect(page).toHaveTitle(/^Calendar/);
  const matches = page.locator('app-event-item').filter({ hasText: 'meet 13:15' }).getByRole('link');
  // The calendar draws further matches in the meantime, so remember which one is opened.
  const address = await matches.first().getAttribute('href');
  // A locator with first() is evaluated again at each use, and could mean another match later. The
  // address keeps pointing to the same one.
  const match = page.locator(`app-event-item a[href="${address}"]`);
  await match.press('Enter');
  const pane = page.locator('app-open-event');
  await expect(pane.getByRole('heading', { name: 'Match', exact: true })).toBeFocused();
  // A title such as “A, B | Match | C” fits: two parts with a comma between them, then the name of
  // the page.
  await expect(page).toHaveTitle(/^[^|,]+, [^|]+ \| Match \|/);
  await pane.getByRole('button', { name: 'Close' }).press('Enter');
  await expect(match).toBeFocused();
  await expect(page).toHaveTitle(/^Calendar/);

  // With the mouse, the event opens too, but its heading must not take the focus. The title is
  // awaited first, so that the event is open when the missing focus is checked.
  await match.click();
  await expect(page).toHaveTitle(/Match/);
  await expect(pane.getByRole('heading', { name: 'Match', exact: true })).not.toBeFocused();
});

test('a keyboard user cancels a payment, and the focus returns to the button', async ({ page }) => {
  await page.goto('/app/payments');
  const pay = page.getByRole('button', { name: 'Pay all' });
  await pay.press('Enter');
  await expect(page.getByRole('button', { name: 'By card', exact: true })).toBeVisible();
  await page.keyboard.press('Escape');
  // Wait for the sheet to leave the page before looking at the focus.
  await expect(page.locator('ion-action-sheet')).toHaveCount(0);
  await expect(pay).toBeFocused();
});

test('a keyboard user moves and deletes the options of a poll, and the focus stays on them @wide', async ({
  page,
}) => {
  test.skip((page.viewportSize()?.width ?? 0) < 568, 'On a phone, the screen keyboard would open.');
  await page.goto('/app/chats');
  await page.getByRole('button', { name: /^Under 12 Otters parents Group/ }).press('Enter');
  // Wait until the chat has the focus.
  await expect(page.locator('h1', { hasText: 'Under 12 Otters parents' })).toBeFocused();
  await page.getByRole('button', { name: 'Attach' }).press('Enter');
  await page.getByRole('button', { name: 'Create Poll' }).press('Enter');
  const poll = page.locator('ion-modal.show-modal');
  // The first text box is for the question, so the options start at 1.
  const option = (at: number) => poll.getByRole('textbox').nth(at);
  await option(1).fill('Red');
  await option(2).fill('Blue');
  // The button is found by the name of its option and not by its place, so it follows Red. The
  // order goes from Red, Blue to Blue, Red, and then back to Red, Blue.
  const red = poll.getByRole('button', { name: /^Move Red/ });
  await red.press('ArrowDown');
  await expect(poll.getByRole('textbox', { name: 'Option 2' })).toHaveValue('Red');
  await expect(red).toBeFocused();
  await red.press('ArrowUp');
  await expect(option(1)).toHaveValue('Red');
  await expect(red).toBeFocused();

  // Add another option before one is deleted. The first delete button then removes Red, and Blue
  // moves up to its place, where the focus must land.
  await poll.getByRole('button', { name: 'Add option' }).press('Enter');
  await poll
    .getByRole('button', { name: /^(Delete|Remove)/ })
    .first()
    .press('Enter');
  await expect(option(1)).toHaveValue('Blue');
  await expect(option(1)).toBeFocused();
});

test('a screen reader announces how many things are new, and the names of dialogs', async ({ page }) => {
  await page.goto('/app/dashboard');
  // The numbers depend on the data, so any digits fit, and the word payment may be singular or
  // plural.
  await expect(page.getByRole('button', { name: /^Change club, \d+ new$/ })).toBeVisible();
  await expect(
    page.getByRole('button', { name: /^Your profile and menu, \d+ payments? due$/ }),
  ).toBeVisible();
  await page.goto('/app/events');
  // In a wide window, the month view has a second filter button. Use the one of the list.
  await page.getByRole('button', { name: 'Filter', exact: true }).first().press('Enter');
  await expect(page.getByRole('dialog', { name: 'Filter', exact: true })).toBeVisible();
});

test.describe('an administrator with a keyboard', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('closes a dialog with the Escape key, although a tap beside it wouldn’t close it', async ({
    page,
  }) => {
    await page.goto('/app/media');
    await page.getByRole('button', { name: /^Filter/ }).click();
    const dialog = page.locator('ion-modal.show-modal');
    await expect(dialog.getByRole('heading', { name: 'Filter' })).toBeVisible();
    await page.keyboard.press('Escape');
    await expect(dialog).toBeHidden();
  });

  test('reaches the next card of the website with a single Tab @wide', async ({ page }) => {
    test.skip((page.viewportSize()?.width ?? 0) < 568, 'The website can only be edited on a wide screen.');
    await page.goto('/app/website');
    const cards = page.locator('app-feature-card .card');
    // One Tab from the second card must reach the third. Buttons inside the card would take
    // further Tabs if they were in the tab order.
    await cards.nth(1).focus();
    await page.keyboard.press('Tab');
    await expect(cards.nth(2)).toBeFocused();
  });

  test('closes an explanation for good, and the focus moves to the next button', async ({ page }) => {
    await page.goto('/app/manage/products');
    await page.getByRole('button', { name: 'Set up', exact: true }).press('Enter');
    const explanation = page.locator('ion-modal.show-modal');
    await expect(explanation.getByRole('heading').first()).toBeVisible();
    await page.keyboard.press('Escape');
    await expect(explanation).toBeHidden();
    // The focus goes to a different button from the one that was pressed, unlike after the dialogs
    // in the tests above.
    await expect(page.getByRole('button', { name: 'All', exact: true })).toBeFocused();
  });

  test('saves a new event, and the focus moves to the last question and back to the button @wide', async ({
    page,
  }) => {
    test.skip((page.viewportSize()?.width ?? 0) < 568, 'On a phone, the form is opened from the menu.');
    await page.goto('/app/events');
    await page.getByRole('button', { name: 'Add event' }).first().press('Enter');
    await page.locator('app-new-event').getByText('Training', { exact: true }).click();
    const form = page.locator('app-edit-event');
    await form.getByLabel('Title').fill('Throw-ins');
    await form.getByText('Teams', { exact: true }).click();
    // Other dialogs may be open below the one with the teams, so take the last.
    const teams = page.locator('ion-modal').last();
    await teams.getByText('Women’s 2nds', { exact: true }).click();
    await teams.getByRole('button', { name: 'Done' }).click();
    const done = form.getByRole('button', { name: 'Done', exact: true });
    await done.press('Enter');
    // The first Done leads to one more question, which gets the focus. Back leads to the form
    // again, with the focus on Done, so a keyboard user can continue where they were.
    await expect(form.getByRole('group', { name: 'Notify invitees' })).toBeFocused();
    await form.getByRole('button', { name: 'Back', exact: true }).press('Enter');
    await expect(done).toBeFocused();
  });
});
