import { inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { isInCurrentSeason } from '@common/members';
import { type Rights, rightsOf } from '@common/rights';
import {
  combineLatest,
  distinctUntilChanged,
  filter,
  first,
  firstValueFrom,
  map,
  type Observable,
  shareReplay,
} from 'rxjs';
import { StoredLabelsService } from './stored-labels.service';
import { UserAccountService } from './user-account.service';

/** A visitor, and everybody until the club has told what they are there. */
const none = rightsOf({}, []);

/** What the signed-in person is and may do in the current club. Ask here wherever that decides something. */
@Injectable({ providedIn: 'root' })
export class RightsService {
  private readonly account = inject(UserAccountService);

  private readonly state = combineLatest([this.account.member, inject(StoredLabelsService).labels]).pipe(
    map(([member, labels]) => ({
      rights: member ? rightsOf(member, labels?.filter(isInCurrentSeason) ?? []) : none,
      isKnown: !!member && !!labels,
    })),
    shareReplay(1),
  );

  /** Grows while a club is being loaded, so that a screen shows first what is sure. */
  readonly changes: Observable<Rights> = this.state.pipe(
    map(({ rights }) => rights),
    distinctUntilChanged(),
  );
  readonly rights = toSignal(this.changes, { requireSync: true });

  /** The same once all of it is sure, and after every change. */
  readonly loadedRights: Observable<Rights> = this.state.pipe(
    filter(({ isKnown }) => isKnown),
    map(({ rights }) => rights),
    distinctUntilChanged(),
  );

  /** False while a club is being loaded. */
  readonly areRightsLoaded = toSignal(this.state.pipe(map(({ isKnown }) => isKnown)), { requireSync: true });

  /** For guards: yes as soon as that is sure, and no once everything is known. */
  hasAnyRight(...rights: (keyof Rights)[]): Promise<boolean> {
    const any = (one: Rights) => rights.some((right) => one[right]);
    return firstValueFrom(
      this.state.pipe(
        first((state) => state.isKnown || any(state.rights)),
        map((state) => any(state.rights)),
      ),
    );
  }
}
