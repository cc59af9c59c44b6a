// Creates the PDFs that clubs print and fill in, from HTML pages: npx tsx tools/papers.ts
import { chromium } from '@playwright/test';
import { fileURLToPath } from 'node:url';
import config from '../playwright.config';

const folder = fileURLToPath(new URL('../apps/server/src/fundraising/papers/', import.meta.url));
const browser = await chromium.launch(config.use?.launchOptions);
const page = await browser.newPage();
for (const name of ['poster', 'direct-debit']) {
  await page.goto(`file://${folder}${name}.html`);
  await page.evaluate(() => document.fonts.ready);
  await page.pdf({ path: `${folder}${name}.pdf`, preferCSSPageSize: true, printBackground: true });
}
await browser.close();
