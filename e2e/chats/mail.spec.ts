/*
 * Drives the email form from the contact search to the outbox of the test server. One open form
 * goes through every stage: it is incomplete, gets typed and pasted text, has its first send
 * refused, and closes after a slow second send. The final assertions therefore read the subject
 * and text that were entered before the refusal, which shows that a failed attempt loses nothing.
 */
import { expect, test } from '../journey';

test.use({ as: 'Oluwaseun Adébáyò-Fairweather', club: 'saltmarsh' });

test('a coach emails the guardian of a child', async ({ page, server, announced }) => {
  await page.goto('/app/contacts');
  await page.getByPlaceholder(/^Search \d+ members/).fill('Sami Haddad');
  await page.locator('app-contacts app-contact', { hasText: 'Sami Haddad' }).click();
  await page.getByRole('button', { name: 'Message', exact: true }).click();
  await page.getByText('Email the guardian').click();
  await page.locator('ion-alert').getByRole('button', { name: 'Ok', exact: true }).click();

  announced.push(/kit\.example/);
  const mail = page.locator('app-compose-email');
  const send = mail.getByRole('button', { name: 'Send' });
  await mail.getByLabel('Subject').fill('Boots');
  // A subject alone isn't enough. Send stays disabled until the message has text.
  await expect(send).toBeDisabled();
  await mail.getByRole('button', { name: 'Bold' }).click();
  // The keyboard types into whatever has the focus, so this relies on the Bold button leaving the
  // cursor in the message.
  await page.keyboard.type('Bring <two> pairs');
  const text = mail.getByRole('textbox', { name: 'Message', exact: true });
  await text.evaluate((element) => {
    const clipboardData = new DataTransfer();
    const markup = '<p style="font-family: Algerian">of studs</p><img src="https://kit.example/studs.png">';
    clipboardData.setData('text/html', markup);
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await expect(text).toContainText('of studs');
  await expect(mail).toContainText('your readers will see them');
  await expect(text.locator('[style*=Algerian]')).toHaveCount(0);
  server.trouble('cmSmartEmail', { refuse: 'Not today' });
  const refusal = page.locator('ion-toast', { hasText: 'We couldn’t send the email' });
  await send.click();
  await expect(refusal).toBeVisible();
  // The delay of 1.5 seconds holds back the answer long enough for the loading indicator to be
  // seen.
  server.trouble('cmSmartEmail', { delay: 1500 });
  await send.click();
  // A loading indicator covers the page until the email is sent.
  await expect(page.locator('ion-loading')).toBeVisible();
  await expect(mail).toBeHidden();
  await expect(refusal).toBeHidden();
  const letter = server.world.outbox.letters.at(-1);
  expect([letter?.to, letter?.subject]).toEqual(['noor@club.example', 'Boots']);
  expect(letter?.text).toContain('pairs');
});
