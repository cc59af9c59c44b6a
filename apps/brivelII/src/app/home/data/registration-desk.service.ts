import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS, type RegistrationDesk } from '@app/area-slots';
import { from, map, type Observable, of, startWith, switchMap } from 'rxjs';

/** The way to the club's registration, once that area is there. */
@Injectable({ providedIn: 'root' })
export class RegistrationDeskService {
  private readonly injector = inject(Injector);
  private readonly slot = inject(AREA_SLOTS).find(({ registration }) => registration)?.registration;
  private opened?: Promise<RegistrationDesk>;

  /** The person or a dependant still has a form to fill in. */
  readonly formDue: Observable<boolean> = this.slot
    ? from(this.slot(this.injector)).pipe(
        switchMap(({ regFormRequired }) => regFormRequired),
        map((forms) => !!forms?.length),
        startWith(false),
      )
    : of(false);

  desk(): Promise<RegistrationDesk> | undefined {
    return (this.opened ??= this.slot?.(this.injector));
  }

  async openRegistrationForm(): Promise<void> {
    await (await this.desk())?.openRegistrationForm();
  }
}
