import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS, type RegistrationDesk } from '@app/area-slots';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { formsDueKey } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import {
  combineLatest,
  concat,
  distinctUntilChanged,
  filter,
  from,
  map,
  type Observable,
  of,
  switchMap,
  tap,
} from 'rxjs';

/** Gives access to the area for registration, which is loaded when it is needed. */
@Service()
export class RegistrationDeskService {
  private readonly account = inject(UserAccountService);
  private readonly firstView = inject(FirstViewService);
  private readonly injector = inject(Injector);
  private readonly storage = inject(KeyValueStorage);
  private readonly deskSlot = inject(AREA_SLOTS).find(({ registration }) => registration)?.registration;
  private loadedDesk?: Promise<RegistrationDesk>;
  private readonly loadRequiredForms = async () => {
    const desk = (await this.deskSlot?.(this.injector)) as RegistrationDesk;
    return desk.regFormRequired;
  };

  /**
   * Whether the person or a dependant has to fill in a form. It is "known" if this was already true at the last start,
   * so it can appear at the top of the home page immediately. A "new" one appears further down, to avoid moving the
   * page.
   */
  readonly formDue: Observable<'known' | 'new' | undefined> = this.deskSlot
    ? combineLatest([this.account.currentUser, this.account.clubService.currentClub]).pipe(
        filter(([{ userAccountId }, { club }]) => !!userAccountId && !!club),
        map(([{ userAccountId }, { club }]) => `${userAccountId}@${club}`),
        distinctUntilChanged(),
        switchMap((personAndClub) => this.watchFormDue(personAndClub)),
      )
    : of(undefined);

  loadDesk(): Promise<RegistrationDesk> | undefined {
    if (!this.loadedDesk) {
      this.loadedDesk = this.deskSlot?.(this.injector);
      // If the area can't be loaded, the next call tries again.
      this.loadedDesk?.catch(() => (this.loadedDesk = undefined));
    }
    return this.loadedDesk;
  }

  async openRegistrationForm(): Promise<void> {
    const desk = await this.loadDesk();
    await desk?.openRegistrationForm();
  }

  private watchFormDue(personAndClub: string): Observable<'known' | 'new' | undefined> {
    const loadForms = this.firstView.delayUntilFirstPageVisible(this.loadRequiredForms);
    const isFormDue = lazyStream(loadForms, this.injector).pipe(
      map((forms) => !!forms?.length),
      tap((isDue) => void this.storeFormDue(personAndClub, isDue)),
    );
    return from(this.readStoredFormsDue()).pipe(
      map((storedFormsDue) => storedFormsDue.includes(personAndClub)),
      switchMap((wasDue) => {
        const stateIfDue = wasDue ? 'known' : 'new';
        return concat(of(wasDue), isFormDue).pipe(map((isDue) => (isDue ? stateIfDue : undefined)));
      }),
    );
  }

  /** Returns the people and clubs for which a form was due at the last start, such as "7@saltmarsh". */
  private async readStoredFormsDue(): Promise<string[]> {
    const storedText = await this.storage.get(formsDueKey).catch(() => '');
    return storedText?.split(' ') ?? [];
  }

  private async storeFormDue(personAndClub: string, isDue: boolean): Promise<void> {
    const storedFormsDue = await this.readStoredFormsDue();
    const wasDue = storedFormsDue.includes(personAndClub);
    if (wasDue === isDue || !this.account.rememberMe) return;

    const formsDue = storedFormsDue.filter((entry) => entry && entry !== personAndClub);
    if (isDue) {
      formsDue.push(personAndClub);
    }
    // If the device has no space left, the form only appears a little later.
    await this.storage.set(formsDueKey, formsDue.join(' ')).catch(() => undefined);
  }
}
