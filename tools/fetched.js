// Goes into each build: `tools/bundle.js` leads every import() through it.

import { bring } from '../apps/brivelII/src/app/startup/cache-script.ts';

/** By file: that it came, or is on its way. */
const files = new Map();

async function need(file) {
  const { href } = new URL(file, import.meta.url);
  // The start of the app brought some already.
  const hasCome = ({ responseStatus }) => responseStatus === 200;
  if (performance.getEntriesByName(href, 'resource').some(hasCome) || (await bring(href))) return;
  files.delete(file);
  throw new TypeError(`Failed to fetch dynamically imported module: ${href}`);
}

/**
 * Imports once all `names` are there. Browsers remember an import that failed until the page is loaded again, so who was
 * in a tunnel could never open that page or dialog afterwards.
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
