// This module is part of each build. `tools/bundle.js` makes every `import()` use it.

import { preloadScript } from '../apps/brivelII/src/app/startup/cache-script.ts';

/** The promises of all files that were requested, by the name of the file. */
const files = new Map();

async function need(file) {
  const { href } = new URL(file, import.meta.url);
  // Don't request files that were already loaded when the app started.
  const hasCome = ({ responseStatus }) => responseStatus === 200;
  if (performance.getEntriesByName(href, 'resource').some(hasCome) || (await preloadScript(href))) return;
  files.delete(file);
  throw new TypeError(`Failed to fetch dynamically imported module: ${href}`);
}

/**
 * Loads the files in `names`, and only then imports them. When an `import()` fails, the browser remembers this until
 * the page is reloaded. Without this function, a page that couldn't be opened offline would also fail later.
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
