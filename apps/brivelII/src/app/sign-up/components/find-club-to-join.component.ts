import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, output, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { FoundClub } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { catchError, of, startWith, switchMap, timer } from 'rxjs';
import { ClubSearchService } from '../data/club-search.service';
import { FoundClubComponent } from './found-club.component';

type Found = FoundClub[] | 'hint' | 'waiting' | 'failed';
const few = 2;

/** Searches for a club by part of its name. */
@Component({
  selector: 'app-find-club-to-join',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    FoundClubComponent,
    NotLoadedComponent,
    ShirtComponent,
    TranslatePipe,
  ],
  templateUrl: './find-club-to-join.component.html',
  styleUrl: './find-club-to-join.component.css',
})
export class FindClubToJoinComponent {
  private readonly clubSearch = inject(ClubSearchService);

  readonly selected = output<FoundClub>();

  private readonly user = toSignal(inject(UserAccountService).currentUser);
  protected readonly isSignedIn = computed(() => (this.user()?.userAccountId ?? 0) > 0);

  protected readonly name = signal('');
  protected readonly attempt = signal(0);
  protected readonly next = (count: number) => count + 1;
  private readonly searchResult = toSignal(
    toObservable(computed(() => ({ name: this.name(), attempt: this.attempt() }))).pipe(
      switchMap(({ name }) =>
        name.trim().length < few
          ? of<Found>('hint')
          : timer(250).pipe(
              switchMap(() => this.clubSearch.findByName(name.trim())),
              startWith<Found>('waiting'),
              catchError(() => of<Found>('failed')),
            ),
      ),
    ),
    { initialValue: 'hint' as Found },
  );
  protected readonly clubData = computed(() => {
    const found = this.searchResult();
    return typeof found === 'string' ? [] : found;
  });
  protected readonly visibleState = computed(() => {
    const found = this.searchResult();
    if (typeof found === 'string') return found;
    return found.length ? 'clubs' : 'none';
  });

  protected selectClub(club: FoundClub): void {
    this.selected.emit(club);
  }
}
