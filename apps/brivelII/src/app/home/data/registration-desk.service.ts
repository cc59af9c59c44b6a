import { inject, Injectable, Injector } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class RegistrationDeskService {
  private readonly account = inject(UserAccountService);
  private readonly firstView = inject(FirstViewService);
  private readonly injector = inject(Injector);
  private readonly storage = inject(KeyValueStorage);
  private readonly slot = inject(AREA_SLOTS).find(({ registration }) => registration)?.registration;
  private opened?: Promise<RegistrationDesk>;
  private readonly forms = async () =>
    ((await this.slot?.(this.injector)) as RegistrationDesk).regFormRequired;

  /**
   * Whether the person or a dependant has to fill in a form. It is "known" if this was already true at the last start,
   * so it can appear at the top of the home page immediately. A "new" one appears further down, to avoid moving the
   * page.
   */
  readonly formDue: Observable<'known' | 'new' | undefined> = this.slot
    ? combineLatest([this.account.currentUser, this.account.clubService.currentClub]).pipe(
        filter(([{ userAccountId }, { club }]) => !!userAccountId && !!club),
        map(([{ userAccountId }, { club }]) => `${userAccountId}@${club}`),
        distinctUntilChanged(),
        switchMap((place) => this.formDueAt(place)),
      )
    : of(undefined);

  desk(): Promise<RegistrationDesk> | undefined {
    if (!this.opened) {
      const opened = this.slot?.(this.injector);
      this.opened = opened;
      // If the area can't be loaded, the next call tries again.
      opened?.catch(() => (this.opened = undefined));
    }
    return this.opened;
  }

  async openRegistrationForm(): Promise<void> {
    await (await this.desk())?.openRegistrationForm();
  }

  private formDueAt(place: string): Observable<'known' | 'new' | undefined> {
    const found = lazyStream(this.firstView.delayUntilFirstPageVisible(this.forms), this.injector).pipe(
      map((forms) => !!forms?.length),
      tap((isDue) => void this.keep(place, isDue)),
    );
    return from(this.kept()).pipe(
      map((places) => places.includes(place)),
      switchMap((wasDue) =>
        concat(of(wasDue), found).pipe(map((isDue) => (isDue ? (wasDue ? 'known' : 'new') : undefined))),
      ),
    );
  }

  private async kept(): Promise<string[]> {
    return (await this.storage.get(formsDueKey).catch(() => ''))?.split(' ') ?? [];
  }

  private async keep(place: string, isDue: boolean): Promise<void> {
    const places = await this.kept();
    if (places.includes(place) === isDue || !this.account.rememberMe) return;
    const others = places.filter((one) => one && one !== place);
    // If the device has no space left, the form only appears a little later.
    await this.storage
      .set(formsDueKey, [...others, ...(isDue ? [place] : [])].join(' '))
      .catch(() => undefined);
  }
}
