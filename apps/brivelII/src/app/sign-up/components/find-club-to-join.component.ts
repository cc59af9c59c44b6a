/*
 * Turns what the person types into a list of clubs and one state that says what to show. The typed
 * name and a retry counter are joined in one signal; its changes go through an observable to the
 * search service, and the latest result comes back as a signal. The list and the visible state are
 * both derived from that result. Choosing a club only emits it, so the parent decides what
 * follows.
 */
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
import { catchError, type Observable, of, startWith, switchMap, timer } from 'rxjs';
import { ClubSearchService } from '../data/club-search.service';
import { FoundClubComponent } from './found-club.component';

/** The clubs that were found, or why none are shown. "hint" asks the person to type a name. */
type SearchResult = FoundClub[] | 'hint' | 'waiting' | 'failed';
const MIN_SEARCH_LENGTH = 2;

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
  /**
   * Only the change counts: each change makes a new object in `search`, so the search runs again
   * although the name is the same.
   */
  private readonly attempt = signal(0);
  // A new attempt searches for the same name again.
  private readonly search = computed(() => ({ name: this.name().trim(), attempt: this.attempt() }));
  /**
   * `switchMap` drops the pending wait or request when the name changes, so a late answer to an
   * older name can't replace a newer one.
   */
  private readonly searchResult = toSignal(
    toObservable(this.search).pipe(switchMap(({ name }) => this.findClubs(name))),
    { initialValue: 'hint' as SearchResult },
  );
  protected readonly clubData = computed(() => {
    const result = this.searchResult();
    return typeof result === 'string' ? [] : result;
  });
  /**
   * An empty array becomes "none", so a search without matches differs from "hint", where nothing
   * was searched.
   */
  protected readonly visibleState = computed(() => {
    const result = this.searchResult();
    if (typeof result === 'string') return result;
    return result.length ? 'clubs' : 'none';
  });

  protected retry(): void {
    this.attempt.update((attempt) => attempt + 1);
  }

  /**
   * The error is caught inside this inner observable. Outside `switchMap`, it would end the whole
   * stream, and neither typing nor `retry` would search again.
   */
  private findClubs(name: string): Observable<SearchResult> {
    if (name.length < MIN_SEARCH_LENGTH) return of('hint');

    // Wait until the person pauses typing.
    return timer(250).pipe(
      switchMap(() => this.clubSearch.findByName(name)),
      startWith<SearchResult>('waiting'),
      catchError(() => of<SearchResult>('failed')),
    );
  }

  protected selectClub(club: FoundClub): void {
    this.selected.emit(club);
  }
}
