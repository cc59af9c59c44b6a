import { inject, Injectable } from '@angular/core';
import type { UserAttribute } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';
import { UserMarksService } from './user-marks.service';

/** Stands in the rows that belong to a club, not to a person. */
const WHOLE_CLUB = 0;

/** Named values that the server keeps for the current club. */
@Injectable({ providedIn: 'root' })
export class ClubAttributesService {
  private readonly store = inject(UserMarksService);

  /** Undefined until it is known, then the club's rows of this name. */
  hasAttribute(name: string): Observable<UserAttribute[] | undefined> {
    return this.store.marks.pipe(
      map((marks) =>
        marks?.attributes.filter((row) => row.name === name && row.userAccountId === WHOLE_CLUB),
      ),
    );
  }
}
