import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** A state such as "open", or what the menu shall show at once. */
export type AdminMenuStatus = string | { pop: unknown };

/** Carries the wish to open the club's admin menu from wherever it is felt to who shows it. */
@Injectable({ providedIn: 'root' })
export class OpenAdminModalService {
  private readonly adminModalStatus = new BehaviorSubject<AdminMenuStatus | undefined>(undefined);

  setMenu(status: string, pop?: unknown): void {
    this.adminModalStatus.next(pop === undefined ? status : { pop });
  }

  getMenu(): Observable<AdminMenuStatus | undefined> {
    return this.adminModalStatus;
  }
}
