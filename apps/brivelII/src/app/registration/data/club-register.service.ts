import { Injectable } from '@angular/core';

/** Joining a club. */
@Injectable({ providedIn: 'root' })
export class ClubRegisterService {
  /** A page on which somebody registers is open: services then load no more than it needs. */
  isRegForm(): boolean {
    return /^\/reg(\/|$)/.test(location.pathname);
  }
}
