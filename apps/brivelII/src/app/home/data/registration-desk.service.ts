import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS, type RegistrationDesk } from '@app/area-slots';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { followJob } from '@app/shared/data/follow-job';
import { map, type Observable, of, startWith } from 'rxjs';

/** The way to the club's registration, once that area is there. */
@Injectable({ providedIn: 'root' })
export class RegistrationDeskService {
  private readonly injector = inject(Injector);
  private readonly slot = inject(AREA_SLOTS).find(({ registration }) => registration)?.registration;
  private opened?: Promise<RegistrationDesk>;
  private readonly forms = async () =>
    ((await this.slot?.(this.injector)) as RegistrationDesk).regFormRequired;

  /** The person or a dependant still has a form to fill in. */
  readonly formDue: Observable<boolean> = this.slot
    ? followJob(inject(FirstViewService).after(this.forms), this.injector).pipe(
        map((forms) => !!forms?.length),
        startWith(false),
      )
    : of(false);

  desk(): Promise<RegistrationDesk> | undefined {
    if (!this.opened) {
      const opened = this.slot?.(this.injector);
      this.opened = opened;
      // Without a connection its files may not come: the next call asks for them again.
      opened?.catch(() => (this.opened = undefined));
    }
    return this.opened;
  }

  async openRegistrationForm(): Promise<void> {
    await (await this.desk())?.openRegistrationForm();
  }
}
