import { inject, Service } from '@angular/core';
import type { UserAttribute } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';
import { ActionsAndAttributesService } from './actions-and-attributes.service';

/** The user id in attributes that belong to the whole club. */
const CLUB_USER_ID = 0;

/** Reads named values that the server stores for the current club. */
@Service()
export class ClubAttributesService {
  private readonly store = inject(ActionsAndAttributesService);

  /** Emits the club's attributes with this name, or undefined while they are loading. */
  hasAttribute(name: string): Observable<UserAttribute[] | undefined> {
    const isRequested = (attribute: UserAttribute) =>
      attribute.name === name && attribute.userAccountId === CLUB_USER_ID;
    return this.store.actionsAndAttributes.pipe(map((loaded) => loaded?.attributes.filter(isRequested)));
  }
}
