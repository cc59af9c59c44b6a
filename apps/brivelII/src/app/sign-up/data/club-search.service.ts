import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import type { FoundClub } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';

/** Searches for clubs. This also works for people who aren't signed in. */
@Service()
export class ClubSearchService {
  private readonly http = inject(HttpService);

  findByName(name: string): Observable<FoundClub[]> {
    return this.http.get<FoundClub[]>('/brivel/Club/Find.do', { name, dec: 'none' });
  }

  /** Emits undefined if there is no club with this code. */
  findByCode(clubCode: string): Observable<FoundClub | undefined> {
    const clubs = this.http.get<FoundClub[]>('/brivel/Club/Find.do', { club: clubCode, dec: 'none' });
    return clubs.pipe(map(([club]) => club));
  }
}
