import type { AreaRoutes } from '@app/area-routes';
import { wait } from '@common/wait';

const results = () => import('./components/search-results.component').then((m) => m.SearchResultsComponent);

export default {
  slots: {
    search: results,
    tools: [() => import('./components/search-tool.component').then((m) => m.SearchToolComponent)],
    // Load the search some seconds after the start, so that it also works without a connection.
    onceSignedIn: async () => {
      await wait(3000);
      await results().catch(() => undefined);
    },
  },
} satisfies AreaRoutes;
