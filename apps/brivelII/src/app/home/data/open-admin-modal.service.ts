import { Service } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** A status such as "open", or something that the menu should show immediately. */
export type AdminMenuStatus = string | { pop: unknown };

/** Lets any part of the app open the club's admin menu. */
@Service()
export class OpenAdminModalService {
  private readonly adminModalStatus = new BehaviorSubject<AdminMenuStatus | undefined>(undefined);

  setMenu(status: string, pop?: unknown): void {
    this.adminModalStatus.next(pop === undefined ? status : { pop });
  }

  getMenu(): Observable<AdminMenuStatus | undefined> {
    return this.adminModalStatus;
  }
}
