import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import type { FoundClub } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';

/** Finds clubs for people who are not signed in. */
@Injectable({ providedIn: 'root' })
export class ClubSearchService {
  private readonly http = inject(HttpService);

  named(name: string): Observable<FoundClub[]> {
    return this.http.get<FoundClub[]>('/brivel/Club/Find.do', { name, dec: 'none' });
  }

  /** None when there is no such club. */
  withCode(club: string): Observable<FoundClub | undefined> {
    return this.http
      .get<FoundClub[]>('/brivel/Club/Find.do', { club, dec: 'none' })
      .pipe(map(([found]) => found));
  }
}
