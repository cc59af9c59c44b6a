import { execSync } from 'node:child_process';

/**
 * The names of the browsers that can draw pages. The first one that is installed is used. `chromium-headless-shell` is
 * the fastest, because it has no window.
 */
const browserNames = ['chromium-headless-shell', 'chromium', 'google-chrome'];

/** The path of the browser that draws pages and runs tests, or an empty text if this computer has none. */
export function browserPath(): string {
  const chosenPath = process.env['CHROME'];
  if (chosenPath !== undefined) return chosenPath;

  const searchCommand = browserNames.map((name) => `command -v ${name}`).join(' || ');
  return execSync(`${searchCommand} || true`, { encoding: 'utf8' }).trim();
}

export const noBrowser =
  'Websites can’t be published here without Chromium or Chrome: install it, or name its path in CHROME.';
