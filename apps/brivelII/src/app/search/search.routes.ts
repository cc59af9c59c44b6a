import type { AreaRoutes } from '@app/area-routes';
import { wait } from '@common/wait';

const PRELOAD_DELAY_MS = 3000;

const loadSearchResults = () =>
  import('./components/search-results.component').then((m) => m.SearchResultsComponent);

/** Loads the search some seconds after the start, so that it also works if the connection is lost later. */
async function preloadSearchResults(): Promise<void> {
  await wait(PRELOAD_DELAY_MS);
  try {
    await Promise.all([loadSearchResults(), import('./data/search-guide')]);
  } catch {
    // There is no connection. The files will be loaded when somebody opens the search.
  }
}

export default {
  slots: {
    search: loadSearchResults,
    tools: [() => import('./components/search-tool.component').then((m) => m.SearchToolComponent)],
    onceSignedIn: preloadSearchResults,
  },
} satisfies AreaRoutes;
