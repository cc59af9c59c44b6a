import { execSync } from 'node:child_process';

/** What a browser without windows needs is a third less work when it comes without those of a desktop. */
const names = ['chromium-headless-shell', 'chromium', 'google-chrome'];

/** The browser that draws pages and plays journeys; nothing when this machine has none. */
export function browserPath(): string {
  const search = names.map((name) => `command -v ${name}`).join(' || ');
  return process.env['CHROME'] ?? execSync(`${search} || true`, { encoding: 'utf8' }).trim();
}

export const noBrowser =
  'Websites can’t be published here without Chromium or Chrome: install it, or name its path in CHROME.';
