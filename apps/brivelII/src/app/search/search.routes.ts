import type { AreaRoutes } from '@app/area-routes';
import { wait } from '@common/wait';

const results = () => import('./components/search-results.component').then((m) => m.SearchResultsComponent);

export default {
  slots: {
    search: results,
    tools: [() => import('./components/search-tool.component').then((m) => m.SearchToolComponent)],
    // Load the search results component some seconds after the start. Then the search also works if the connection is
    // lost later.
    onceSignedIn: async () => {
      await wait(3000);
      await results().catch(() => undefined);
    },
  },
} satisfies AreaRoutes;
