import type { Page } from '@playwright/test';
import sharp from 'sharp';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 30_000 };

async function open(page: Page) {
  await page.goto('/app/chats');
  await page.locator('app-chat-row', { hasText: 'Women’s 2nds' }).click();
  await expect(page.getByPlaceholder('Message')).toBeVisible();
}

async function attach(page: Page, choice: string) {
  await page.getByRole('button', { name: 'Attach', exact: true }).click();
  await page.getByRole('button', { name: choice }).click();
}

const mud = () =>
  sharp({ create: { width: 300, height: 200, channels: 3, background: '#7a5c3a' } })
    .png()
    .toBuffer();

async function choosePhoto(page: Page) {
  const chooser = page.waitForEvent('filechooser');
  await attach(page, 'Folders');
  await (await chooser).setFiles({ name: 'mud.png', mimeType: 'image/png', buffer: await mud() });
  await expect(page.locator('app-upload-progress')).toContainText('mud.png');
}

test('a member sends a photo and a GIF, and a colleague sees them', async ({ page, colleague }) => {
  await Promise.all([open(page), open(colleague)]);
  await choosePhoto(page);
  await page.getByPlaceholder('Message').fill('The pitch today');
  await page.getByRole('button', { name: 'Send' }).click();
  const photo = colleague.locator('app-chat-message', { hasText: 'The pitch today' }).locator('img').last();
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);

  await attach(page, 'Gif');
  await page.getByPlaceholder('Search GIFs').fill('hockey');
  await page.getByRole('button', { name: 'hockey stick GIF' }).click();
  await page.getByRole('button', { name: 'Send' }).click();
  await expect(colleague.getByRole('img', { name: 'hockey stick GIF' })).toBeVisible();
});

test('a member who leaves a chat finds their unsent GIF and document there again', async ({ page }) => {
  await open(page);
  await attach(page, 'Gif');
  await page.getByPlaceholder('Search GIFs').fill('hockey');
  await page.getByRole('button', { name: 'hockey stick GIF' }).click();
  await attach(page, 'Club Documents');
  await page.locator('ion-modal').getByText('How to find us').click();
  const footer = page.locator('app-chat-footer');
  await expect(footer).toContainText('How to find us');

  const turnTo = async (title: string) => {
    await page.goBack();
    await page.locator('app-chat-row', { hasText: title }).click();
    await expect(page.locator('app-chat h1', { hasText: title })).toBeVisible();
  };
  await turnTo('Tour committee');
  await expect(footer).not.toContainText('How to find us');
  await turnTo('Women’s 2nds');
  await expect(footer.getByRole('img', { name: 'hockey stick GIF' })).toBeVisible();
  await expect(footer).toContainText('How to find us');
  await page.getByRole('button', { name: 'Send' }).click();
  const sent = page.locator('app-chat-message').last();
  await expect(sent.getByRole('img', { name: 'hockey stick GIF' })).toBeVisible();
  await expect(sent).toContainText('How to find us');
  await page.reload();
  await expect(sent).toContainText('How to find us');
  await expect(footer).not.toContainText('How to find us');
});

test('a member sends a document, and a colleague opens it', async ({ page, colleague }) => {
  await Promise.all([open(page), open(colleague)]);
  const chooser = page.waitForEvent('filechooser');
  await attach(page, 'Folders');
  const buffer = Buffer.from('%PDF-1.4');
  await (await chooser).setFiles({ name: 'Año 1.pdf', mimeType: 'application/pdf', buffer });
  await page.getByRole('button', { name: 'Send' }).click();
  const [document] = await Promise.all([
    colleague.context().waitForEvent('request', (request) => request.url().endsWith('.pdf')),
    colleague.getByRole('button', { name: 'Año 1' }).click(),
  ]);
  expect((await document.response())?.status()).toBe(200);
});

test('a member whose photo couldn’t be uploaded can send the message again', async ({
  page,
  server,
  announced,
}) => {
  announced.push(/Failed to load resource|Error setting up/);
  await open(page);
  await choosePhoto(page);
  server.trouble('setUpAwsSketch', { refuse: 'The storage is full' });
  await page.getByPlaceholder('Message').fill('Mud');
  await page.getByRole('button', { name: 'Send' }).click();
  await page.locator('ion-toast').getByRole('button', { name: 'Ok', exact: true }).click();
  const message = page.locator('app-chat-message', { hasText: 'Mud' });
  await message.getByRole('button', { name: 'Not sent. Tap to try again' }).click();
  await expect(message.getByRole('img', { name: /Sent|Delivered|Read/ })).toBeVisible();
  expect(server.received('sendMessageMkII').at(-1)?.fields['attachments']).toHaveLength(1);
});

test('a member creates a poll, and can try again after an error', async ({ page, server }) => {
  await open(page);
  await page.getByText('Brilliant tonight').scrollIntoViewIfNeeded();
  await expect(page.getByRole('button', { name: 'Go to the latest message' })).toBeVisible();
  await attach(page, 'Create Poll');
  const form = page.locator('app-create-poll');
  const send = form.getByRole('button', { name: 'Send' });
  await form.getByPlaceholder('Ask question').fill('Who drives?');
  await form.getByPlaceholder('Add').first().fill('Me');
  await expect(send).toBeDisabled();
  await form.getByPlaceholder('Add').last().fill('Not me');
  server.trouble('savePoll', { refuse: 'Not now' });
  await send.click();
  await expect(page.getByText('Not now')).toBeVisible();
  // The form still has the question and its options, so the member can send the poll again.
  await send.click();
  await expect(form).toBeHidden();
  expect(server.received('savePoll')).toHaveLength(2);
  // The chat scrolls to the new poll, although the member was reading older messages.
  await expect(page.locator('app-poll-message', { hasText: 'Who drives?' })).toBeInViewport({ ratio: 0.9 });
  await page.goto('/app/chats');
  await expect(page.locator('app-chat-row').first()).toContainText('Poll: Who drives?', synced);
});
