// This module is part of each build. `tools/bundle.js` makes every `import()` use it.

import { preloadScript } from '../apps/brivelII/src/app/startup/cache-script.ts';

/** The promises of all files that were requested, by the name of the file. */
const requestedFiles = new Map();

/**
 * Loads the files in `fileNames`, and only then imports them. When an `import()` fails, the browser remembers this until
 * the page is reloaded. Without this function, a page that couldn't be opened offline would also fail later.
 */
export async function fetched(fileNames, importFiles) {
  const files = fileNames.split(' ').filter(Boolean);
  await Promise.all(files.map(loadOnce));
  return importFiles();
}

function loadOnce(file) {
  if (!requestedFiles.has(file)) {
    requestedFiles.set(file, load(file));
  }
  return requestedFiles.get(file);
}

async function load(file) {
  const { href } = new URL(file, import.meta.url);
  // Don't request files that were already loaded when the app started.
  const downloads = performance.getEntriesByName(href, 'resource');
  const isLoaded = downloads.some(({ responseStatus }) => responseStatus === 200);
  if (isLoaded || (await preloadScript(href))) return;

  requestedFiles.delete(file);
  throw new TypeError(`Failed to fetch dynamically imported module: ${href}`);
}
