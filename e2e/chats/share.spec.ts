import type { Page } from '@playwright/test';
import sharp from 'sharp';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

/** A new device only starts to load its chats after five seconds, so the tests have to wait longer for them. */
const synced = { timeout: 60_000 };

/**
 * Errors that only the simulated iPhone causes. It has no setting for the text size and no folder for cached photos.
 */
const standIn = /Native implementation will be used|status of 404/;

/** What the app passes to the phone when it calls one of its functions. */
interface Asked {
  key: string;
  value: string;
  eventName: string;
}

/** Simulates the app on an iPhone, and shares a text or a photo from another app. */
async function shareInto(page: Page, shared: string) {
  await page.addInitScript((value) => {
    const kept: Record<string, (key: string, value: string) => unknown> = {
      get: (key) => ({ value: localStorage.getItem(`brivel.${key}`) }),
      set: (key, text) => localStorage.setItem(`brivel.${key}`, text),
      remove: (key) => localStorage.removeItem(`brivel.${key}`),
    };
    const answers: Record<string, (method: string, asked: Asked) => unknown> = {
      App: () => ({ version: '2.1.75', build: '1' }),
      AppGroupStorage: (method) => method === 'get' && { value },
      Keyboard: () => undefined,
      Preferences: (method, { key, value: text }) => kept[method]?.(key, text),
      StatusBar: () => undefined,
    };
    const methods = {
      find: (isWanted: (method: { name: string }) => boolean) =>
        isWanted({ name: 'addListener' }) ? { rtype: 'callback' } : { rtype: 'promise' },
    };
    // The phone stores the shared text or photo until the app asks for it.
    const shares = new Promise((happened) => addEventListener('shared', happened));
    const Capacitor = {
      PluginHeaders: Object.keys(answers).map((name) => ({ name, methods })),
      nativePromise: async (plugin: string, method: string, asked: Asked) => answers[plugin]?.(method, asked),
      nativeCallback: async (
        _plugin: string,
        _method: string,
        { eventName }: Asked,
        tell: (link: object) => void,
      ) => {
        const link = { url: 'brivelshareto://mobileclipper?' };
        if (eventName === 'appUrlOpen') {
          void shares.then(() => tell(link));
        }
      },
    };
    Object.assign(window, { Capacitor, CapacitorCustomPlatform: { name: 'ios', plugins: {} } });
  }, shared);
  await page.goto('/app/chats');
  await expect(page.locator('app-chat-row').first()).toBeVisible(synced);
  await page.evaluate(() => dispatchEvent(new Event('shared')));
  const screen = page.locator('app-share-received');
  await screen.getByRole('checkbox', { name: 'Chat' }).click();
  await screen.getByRole('button', { name: 'Send' }).click();
  await expect(page.locator('app-choose-chat ion-item').first()).toBeVisible();
  await page.locator('app-choose-chat').getByRole('button', { name: 'Women’s 2nds' }).click();
}

test('a member shares a text from another app to a chat', async ({ page, server, announced }) => {
  announced.push(standIn);
  await shareInto(page, 'Pitch 3 <moved>');
  await expect(page.locator('app-chat-message', { hasText: 'Pitch 3 <moved>' })).toBeVisible();
  await expect.poll(() => server.received('sendMessageMkII').length).toBe(1);
});

test('a member whose shared photo couldn’t be uploaded can send it again in the chat', async ({
  page,
  server,
  announced,
}) => {
  announced.push(standIn, /Failed to load resource|Error setting up/);
  const picture = await sharp({ create: { width: 300, height: 200, channels: 3, background: '#7a5c3a' } })
    .png()
    .toBuffer();
  server.trouble('setUpAwsSketch', { refuse: 'The storage is full' });
  await shareInto(page, `data:image/png;base64,${picture.toString('base64')}`);
  await expect(page.locator('ion-toast')).toContainText('A file couldn’t be sent');
  await page.locator('ion-toast').getByRole('button', { name: 'Ok', exact: true }).click();
  await page.getByRole('button', { name: 'Not sent. Tap to try again' }).click();
  await expect.poll(() => server.received('sendMessageMkII').length).toBe(1);
  expect(server.received('sendMessageMkII')[0]?.fields['attachments']).toHaveLength(1);
});
