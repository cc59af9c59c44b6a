/*
 * Types dates key by key into the browser's own date field, as month, day and year: 08312027
 * becomes 2027-08-31.
 */
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

test('an administrator types a date with a year of four or two digits @wide', async ({ page }, {
  project,
}) => {
  test.skip(project.name === 'phone', 'On a phone, people choose dates from a calendar.');
  await page.goto('/app/manage/editClubDetails');
  const toggle = page.locator('ion-toggle', { hasText: 'cut-off' });
  // Click only if the switch is off, because a click would otherwise turn it off.
  if ((await toggle.getAttribute('aria-checked')) !== 'true') {
    await toggle.click();
  }
  const date = page.locator('input[type=date]');
  await date.focus();
  await page.keyboard.type('08312027', { delay: 100 });
  await expect(date).toHaveValue('2027-08-31');
  await date.blur();
  await date.focus();
  await page.keyboard.type('083128', { delay: 100 });
  // Enter completes the short year. The browser alone would read 28 as the year 0028.
  await page.keyboard.press('Enter');
  await expect(date).toHaveValue('2028-08-31');
});
