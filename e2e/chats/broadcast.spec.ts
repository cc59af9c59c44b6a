/*
 * Drives the composer for broadcasts and notifications from choosing recipients to sending, and
 * then checks both the page and the requests that the server received. Most steps act as the
 * administrator. Tests that need a reader open a second page with pageOf, because what a recipient
 * sees depends on who is signed in. Recipients come from a chooser that opens over the composer,
 * either as a team through chooseTeam or as a filtered selection of people. Sending always takes
 * two clicks, Send and then the confirmation Send now.
 */
import type { Page } from '@playwright/test';
import { notificationsOf } from '../../apps/server/src/newsfeed/notifications';
import { expect, test } from '../journey';

test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

/**
 * Sending and the first load of a reader's page can outlast the default timeout of an expectation.
 */
const late = { timeout: 30_000 };

/**
 * Expects the composer to be open already. Returns once Done is clicked, with the team as
 * recipient and the composer in front again.
 */
async function chooseTeam(page: Page): Promise<void> {
  await page.locator('app-push-notifications').getByRole('button', { name: 'Choose' }).click();
  const chooser = page.locator('app-forward-message-page');
  await chooser.locator('ion-segment-button', { hasText: 'Teams' }).click();
  // The pattern is anchored at the start only, so that the label may go on after the team's name.
  await chooser.getByRole('checkbox', { name: /^Women’s 2nds/ }).click();
  await chooser.getByRole('button', { name: 'Done', exact: true }).click();
}

test('an administrator sends a broadcast to a team, saves the list, and sends another one to it', async ({
  page,
  server,
}) => {
  await page.goto('/app/chats');
  await page.getByRole('button', { name: 'New Chat' }).click();
  await page.locator('ion-modal').getByText('Many people', { exact: true }).click();

  const composer = page.locator('app-push-notifications');
  await chooseTeam(page);
  await composer.getByRole('switch', { name: 'Save these recipients' }).click();
  await composer.getByLabel('List name').fill('Kit');
  await composer.getByRole('textbox', { name: 'Message' }).fill('Kit is here!');
  await composer.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Send now' }).click();
  await expect(page.getByText('Broadcast Sent Successfully')).toBeVisible(late);
  // One request carries the whole broadcast, however many people are in the team.
  expect(server.received('sendMessageMkII')).toHaveLength(1);
  expect(server.received('sendMessageMkII')[0]?.fields['message']).toContain('Kit is here!');

  // After the broadcast, the app offers to open a chat with the sent messages. A message in this chat goes to the same
  // people.
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  // The form is empty again, without the name of the saved list.
  await expect(composer.getByLabel('List name')).toBeHidden();
  await page
    .getByRole('alertdialog', { name: 'Open' })
    .getByRole('button', { name: 'Ok', exact: true })
    .click();
  // The message info lists everybody who got the broadcast, although each has it in a separate chat.
  const sent = page.locator('app-chat-message', { hasText: 'Kit is here!' });
  // The right click opens the message's menu. It gets the long timeout because the new chat may
  // still be loading.
  await sent.click({ button: 'right', ...late });
  await page.getByText('Message Info', { exact: true }).click();
  const info = page.locator('app-message-info');
  await expect(info).toContainText('Wren Ito', late);
  // The info has to be closed first, since it would cover the button that the next step needs.
  await info.getByRole('button', { name: 'Close' }).click();

  await page.getByRole('button', { name: 'Message them' }).click();
  // Writing to the same people again starts with an empty message but keeps the saved list: its
  // name and its team are filled in.
  await expect(composer.getByRole('textbox', { name: 'Message' })).toHaveValue('');
  await expect(composer.getByLabel('List name')).toHaveValue('Kit');
  await expect(composer.locator('app-recipient-chips')).toContainText('Women’s 2nds');
});

test('an administrator sends a notification that opens each member’s own profile', async ({
  page,
  pageOf,
  server,
}) => {
  await page.goto('/app/manage/notifications');
  const composer = page.locator('app-push-notifications');
  // The content is only the start of a PDF, which is enough here because the file is never sent.
  const kit = { name: 'kit.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') };
  // The file is attached before the switch to Notification, since the warning about attachments
  // depends on both.
  await composer.locator('input[type=file]').setInputFiles(kit);
  await composer.locator('ion-segment-button', { hasText: 'Notification' }).click();
  await expect(composer.getByText('your attachment won’t be sent')).toBeVisible();
  await chooseTeam(page);
  await composer.locator('ion-select').click();
  await page.locator('ion-popover').getByText('Recipients Profile Page').click();
  await composer.getByRole('textbox', { name: 'Message' }).fill('Is your address right?');
  await composer.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Send now' }).click();
  await expect(page.getByText('Notification sent')).toBeVisible(late);
  // The link is a symbolic target without anybody's id, so the same notification can lead each
  // reader to their own profile.
  expect(server.received('sendNotification')[0]?.fields['targetUrl']).toBe('contact:myProfile');
  // Sending also clears the attachment, and with it the warning.
  await expect(composer.getByText('your attachment won’t be sent')).toBeHidden();
  // The next notification starts without a link.
  await expect(composer.locator('ion-select')).toContainText('Web Address');

  // Reads as a member of the chosen team, in a page of her own beside the administrator's.
  const reader = await pageOf('Maëlle Kowalczyk', 'saltmarsh');
  await reader.goto('/app/notifications');
  await reader.locator('app-notification-item', { hasText: 'Is your address right?' }).click();
  await expect(reader.locator('app-contact-detail')).toContainText('Maëlle', late);
});

test('a parent opens a notification for a child, and chooses whose profile to see', async ({
  pageOf,
  server,
}) => {
  const { world } = server;
  const [mother, son] = [world.personNamed('Noor Haddad'), world.personNamed('Sami Haddad')];
  const directMessage = { message: 'Is your address right?', targetUrl: 'contact:myProfile' };
  // Puts the notification straight into the mother's list on the server, so no composer is needed.
  // Her son is named as the dependant it concerns, which is why the app has to ask whose profile
  // to open.
  notificationsOf(world).add(mother.userAccountId, 'saltmarsh', 'created', [], Date.now(), {
    contentType: 'DirectMessage',
    directMessage,
    dependants: [son.userAccountId],
  });
  const reader = await pageOf('Noor Haddad', 'saltmarsh');
  await reader.goto('/app/notifications');
  await reader.locator('app-notification-item', { hasText: 'Is your address right?' }).click();
  // The sheet offers a choice of profiles. Choosing the son must show his contact details and not
  // hers.
  await reader.locator('ion-action-sheet').getByText('Sami Haddad').click();
  await expect(reader.locator('app-contact-detail')).toContainText('Sami Haddad', late);
});

test('an administrator shares a folder of club documents with a team', async ({ page, server }) => {
  await page.goto('/app/club/documents');
  await page.getByRole('button', { name: 'More about' }).first().click();
  await page.locator('app-file-menu-popover').getByText('Share with members').click();
  const composer = page.locator('app-push-notifications');
  // The composer opens with a message about the folder already written, so the test chooses
  // recipients and sends without typing anything.
  await expect(composer.getByText('has shared the folder')).toBeVisible(late);
  await chooseTeam(page);
  await composer.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Send now' }).click();
  await expect(page.getByText('Broadcast Sent Successfully')).toBeVisible(late);
  // The message has to contain a link into the club's documents, not just the name of the folder.
  expect(server.received('sendMessageMkII')[0]?.fields['message']).toContain('/app/club/documents/');
});

test('an administrator writes to everybody with payments due, and has to confirm before leaving without sending', async ({
  page,
  server,
}) => {
  await page.goto('/app/manage/notifications');
  const composer = page.locator('app-push-notifications');
  const message = composer.getByRole('textbox', { name: 'Message' });
  await message.fill('Please pay by Friday');
  // The preview below the form repeats the text as a chat message, which shows that the composer
  // has taken it in.
  await expect(composer.locator('app-chat-message')).toContainText('Please pay by Friday');
  // She looks up something in another app, and the phone reloads the page.
  page.on('dialog', (dialog) => dialog.accept());
  await page.reload();
  // The draft has to survive the reload.
  await expect(message).toHaveValue('Please pay by Friday');
  await composer.getByRole('button', { name: 'Choose' }).click();
  const chooser = page.locator('app-forward-message-page');
  await chooser.getByRole('button', { name: 'Filter', exact: true }).click();
  await page.getByRole('checkbox', { name: 'With payments due' }).click();
  await page.getByRole('button', { name: 'Apply' }).click();
  const { userAccountId } = server.world.personNamed('Noor Haddad');
  // Waits until somebody without payments due has gone from the list. Select All would otherwise
  // take in people whom the filter is about to remove.
  await expect(chooser.locator('app-contact', { hasText: 'Ade Abara' })).toHaveCount(0, late);
  await chooser.getByRole('checkbox', { name: 'Select All' }).click();
  await chooser.getByRole('button', { name: 'Done', exact: true }).click();

  // Leaving with an unsent message asks for confirmation. Cancel stays in the composer and keeps
  // text and recipients, so the broadcast can be sent right after it.
  await composer.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  await composer.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('button', { name: 'Send now' }).click();
  await expect(page.getByText('Broadcast Sent Successfully')).toBeVisible(late);
  // She has a payment due, so her id has to be among the recipients that Select All took from the
  // filtered list.
  expect(server.received('sendMessageMkII')[0]?.fields['userAccountIds']).toContain(userAccountId);
});

test('a member replies privately to the sender of a broadcast', async ({ pageOf }) => {
  const reader = await pageOf('Noor Haddad', 'saltmarsh');
  await reader.goto('/app/chats/open/3');
  // A function instead of a fixed locator, because the test looks for one message in the broadcast
  // and another in the private chat.
  const message = (text: string) => reader.locator('app-chat-message', { hasText: text });
  await message('Floodlights').getByText('Floodlights').click({ button: 'right' });
  // Waits for the menu to open before checking that Quote is missing. Without this, the count of
  // zero would also pass while no menu is there.
  await expect(reader.getByText('Forward', { exact: true })).toBeVisible();
  await expect(reader.getByText('Quote', { exact: true })).toHaveCount(0);
  await reader.keyboard.press('Escape');
  await reader.getByRole('button', { name: 'Message Gwenllian' }).click();
  // This older message belongs to the private chat, so seeing it proves that the button opened the
  // existing conversation.
  await expect(message('The spare keys are in the tea tin')).toBeVisible();
});
