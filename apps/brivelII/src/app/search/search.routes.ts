import type { AreaRoutes } from '@app/area-routes';

export default {
  slots: {
    search: () => import('./components/search-results.component').then((m) => m.SearchResultsComponent),
    tools: [() => import('./components/search-tool.component').then((m) => m.SearchToolComponent)],
  },
} satisfies AreaRoutes;
