// Takes the pictures for docs/pieces.md again, from the watch build: npm run pieces
import { chromium, type Page } from '@playwright/test';
import { mkdirSync, rmSync } from 'node:fs';
import { serve } from '../apps/server/src/serve';
import { rememberLogin } from '../e2e/sign-in';
import config from '../playwright.config';

const folder = 'docs/pieces';
rmSync(folder, { recursive: true, force: true });
mkdirSync(folder, { recursive: true });
const server = await serve({ watch: true });
const { args = [], ...options } = config.use?.launchOptions ?? {};
// Without this, the space between letters would be rounded to whole pixels.
const browser = await chromium.launch({ ...options, args: [...args, '--font-render-hinting=none'] });
try {
  const context = await browser.newContext({
    ...config.use?.contextOptions,
    baseURL: server.url,
    locale: 'en-GB',
    viewport: { width: 390, height: 640 },
  });
  await rememberLogin(context, server.world, 'Noor Haddad');
  const page = await context.newPage();
  page.on('console', (message) => message.type() === 'error' && console.error(message.text()));
  page.on('pageerror', (error) => console.error(error.message));

  await openPieces(page);
  for (const piece of await page.locator('section[id]').all()) {
    await piece.screenshot({ path: `${folder}/${await piece.getAttribute('id')}.png` });
  }
  for (const button of await page.locator('[data-opens]').all()) {
    const name = await button.getAttribute('data-opens');
    const needsTimeToLoad = name === 'share-to';
    await button.click();
    await page.waitForTimeout(needsTimeToLoad ? 5000 : 500);
    await page.screenshot({ path: `${folder}/${name}.png` });
    await openPieces(page);
  }
} finally {
  await browser.close();
  server.close();
}

/** Opens the page with all shared components. */
async function openPieces(page: Page): Promise<void> {
  await page.goto('/pieces', { waitUntil: 'networkidle' });
  await page.locator('section[id]').first().waitFor();
}
