// This module is part of each build. `tools/bundle.js` makes every `import()` use it.

import { preloadScript } from '../apps/brivelII/src/app/startup/cache-script.ts';

/**
 * Loads the files in `fileNames`, and only then imports them. When an `import()` fails, the browser remembers this until
 * the page is reloaded. Without this function, a page that couldn't be opened offline would also fail later.
 */
export async function fetched(fileNames, importFiles) {
  const files = fileNames.split(' ').filter(Boolean);
  await Promise.all(files.map(load));
  return importFiles();
}

async function load(file) {
  const { href } = new URL(file, import.meta.url);
  if (await preloadScript(href)) return;

  throw new TypeError(`Failed to fetch dynamically imported module: ${href}`);
}
