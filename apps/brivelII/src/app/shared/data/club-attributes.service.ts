import { inject, Injectable } from '@angular/core';
import type { UserAttribute } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';
import { UserMarksService } from './user-marks.service';

/** The user id in attributes that belong to the whole club. */
const WHOLE_CLUB = 0;

/** Reads named values that the server stores for the current club. */
@Injectable({ providedIn: 'root' })
export class ClubAttributesService {
  private readonly store = inject(UserMarksService);

  /** Emits the club's attributes with this name, or undefined while they are loading. */
  hasAttribute(name: string): Observable<UserAttribute[] | undefined> {
    return this.store.marks.pipe(
      map((marks) =>
        marks?.attributes.filter((row) => row.name === name && row.userAccountId === WHOLE_CLUB),
      ),
    );
  }
}
