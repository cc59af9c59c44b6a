/*
 * Defines the URLs of the help centre and what this area offers to the rest of the app: an action
 * that opens the demos and a source of help entries. The same routes serve visitors and signed-in
 * people. Pages and services are imported inside functions, so their code is loaded only when a
 * route or slot is used.
 */
import type { Routes } from '@angular/router';
import type { AreaRoutes } from '@app/area-routes';
import { redirectToFittingUrl } from './fitting-help.guard';

const nothingSelected = () =>
  import('@app/shared/components/nothing-selected.component').then((m) => m.NothingSelectedComponent);

const loadComponent = () => import('./pages/feature.page').then((m) => m.FeaturePageComponent);

/**
 * The order matters: `features/md/products` must reach the child routes first. Otherwise
 * `features/:key1/:key2` would match it, with `md` as the key. `features/products` fits no child,
 * so the router goes on to the routes after the list.
 */
const helpPages: Routes = [
  {
    path: 'features',
    loadComponent: () => import('./pages/features.page').then((m) => m.FeaturesPage),
    // On wide screens, a help page appears beside the list.
    children: [
      {
        path: '',
        pathMatch: 'full',
        data: { icon: 'help-buoy', hint: 'features.choose' },
        loadComponent: nothingSelected,
      },
      { path: 'md/:key1', canActivate: [redirectToFittingUrl], loadComponent },
      { path: 'md/:key1/:key2', canActivate: [redirectToFittingUrl], loadComponent },
    ],
  },
  { path: 'features/:key1', canActivate: [redirectToFittingUrl], loadComponent },
  { path: 'features/:key1/:key2', canActivate: [redirectToFittingUrl], loadComponent },
];

/**
 * The route in `anyTab` has no guard, so its URL is the same on phones and wide screens.
 */
export default {
  // People who aren't signed in can open these pages, too.
  root: helpPages,
  app: helpPages,
  anyTab: [{ path: 'features/:key1', data: { fromSearch: true }, loadComponent }],
  slots: {
    actions: {
      demos: async (app) => {
        const { ModalService, sidePanel } = await import('@app/shared/modal.service');
        const { onboardingDemos } = await import('./features.screens');
        const inputs = { isPreview: false, isMobileOverride: false };
        await app.get(ModalService).open(onboardingDemos, inputs, sidePanel);
      },
    },
    help: async (app) => {
      const { FeaturesService } = await import('./data/features.service');
      return app.get(FeaturesService).getFeaturesData();
    },
  },
} satisfies AreaRoutes;
