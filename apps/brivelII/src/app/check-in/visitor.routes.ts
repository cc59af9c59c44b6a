import type { Routes } from '@angular/router';

const checkIn = () => import('./pages/checkin-main.page').then((m) => m.CheckinMainComponent);

/** All that the check-in app needs of this area. */
export const visitorRoutes: Routes = [
  { path: 'kestro', loadComponent: checkIn },
  { path: 'kestro/:locationShortCode', loadComponent: checkIn },
];
