import type { Routes } from '@angular/router';

const checkIn = () => import('./pages/checkin-main.page').then((m) => m.CheckinMainComponent);

/** The pages of this area that the check-in app for visitors needs. */
export const visitorRoutes: Routes = [
  { path: 'kestro', loadComponent: checkIn },
  { path: 'kestro/:locationShortCode', loadComponent: checkIn },
];
