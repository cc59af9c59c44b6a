import { inject, Service } from '@angular/core';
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

/** The rights of visitors, and of everybody until the club has loaded. */
const noRights = rightsOf({}, []);

/**
 * The rights of the signed-in person in the current club. Pages and services ask here before they show or do something
 * that needs a right.
 */
@Service()
export class RightsService {
  private readonly account = inject(UserAccountService);

  private readonly rightsState = combineLatest([
    this.account.member,
    inject(StoredLabelsService).labels,
  ]).pipe(
    map(([member, labels]) => ({
      rights: member ? rightsOf(member, labels?.filter(isInCurrentSeason) ?? []) : noRights,
      isKnown: !!member && !!labels,
    })),
    shareReplay(1),
  );

  /** The current rights. While a club is loading, some of them may still be missing. */
  readonly rightsChanges: Observable<Rights> = this.rightsState.pipe(
    map(({ rights }) => rights),
    distinctUntilChanged(),
  );
  readonly rights = toSignal(this.rightsChanges, { requireSync: true });

  /** Emits the rights only when they are complete, and after every change. */
  readonly loadedRights: Observable<Rights> = this.rightsState.pipe(
    filter(({ isKnown }) => isKnown),
    map(({ rights }) => rights),
    distinctUntilChanged(),
  );

  /** False while a club is loading. */
  readonly areRightsLoaded = toSignal(this.rightsState.pipe(map(({ isKnown }) => isKnown)), {
    requireSync: true,
  });

  /**
   * Whether the person has one of these rights. Resolves to true as soon as this is certain, and to false only when all
   * rights are known.
   */
  hasAnyRight(...rightNames: (keyof Rights)[]): Promise<boolean> {
    const hasAnyOfThem = (rights: Rights) => rightNames.some((name) => rights[name]);
    const result = this.rightsState.pipe(
      first(({ rights, isKnown }) => isKnown || hasAnyOfThem(rights)),
      map(({ rights }) => hasAnyOfThem(rights)),
    );
    return firstValueFrom(result);
  }
}
