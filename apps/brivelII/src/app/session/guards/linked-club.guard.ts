import { inject } from '@angular/core';
import type { CanActivateFn } from '@angular/router';
import { LinkedClubService } from '../data/linked-club.service';

/** Opens the club that a link in an email names, as in `?clubCode=saltmarsh`, before the page itself. */
export const linkedClubGuard: CanActivateFn = async ({ queryParamMap }) => {
  const clubCode = queryParamMap.get('clubCode');
  if (clubCode) {
    await inject(LinkedClubService).switchToClub(clubCode);
  }
  return true;
};
