// This module is added to each build. `tools/bundle.js` wraps every `import()` with it.

import { preloadScript } from '../apps/brivelII/src/app/startup/cache-script.ts';

/** The promises of all requested files, by name. */
const files = new Map();

async function need(file) {
  const { href } = new URL(file, import.meta.url);
  // Some files were already loaded at the start of the app.
  const hasCome = ({ responseStatus }) => responseStatus === 200;
  if (performance.getEntriesByName(href, 'resource').some(hasCome) || (await preloadScript(href))) return;
  files.delete(file);
  throw new TypeError(`Failed to fetch dynamically imported module: ${href}`);
}

/**
 * Loads the files in `names`, and then imports them. If an import itself failed, the browser would remember this until
 * the page is reloaded, and the person couldn't open the page or dialog even after the connection is back.
 */
export async function fetched(names, load) {
  await Promise.all(
    names
      .split(' ')
      .filter(Boolean)
      .map((file) => {
        if (!files.has(file)) files.set(file, need(file));
        return files.get(file);
      }),
  );
  return load();
}
