import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { UserAttribute } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';
import { UserMarksService } from './user-marks.service';

/** Named values that the server keeps for the signed-in person, one row a club. */
@Injectable({ providedIn: 'root' })
export class UserAttributesService {
  private readonly wss = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly store = inject(UserMarksService);

  /**
   * Undefined until it is known, then the person's rows of these names, or false when there is none.
   * They are those of all clubs: filter by `dravoVoucherId` where the club matters.
   */
  hasAttribute(names: string | string[]): Observable<UserAttribute[] | false | undefined> {
    const wanted = [names].flat();
    return this.store.marks.pipe(
      map((marks) => {
        const rows = marks?.attributes.filter(({ name }) => wanted.includes(name));
        return rows && (rows.length ? rows : false);
      }),
    );
  }

  /** Answers with the saved row, whose id a later change of it needs, or with false when it could not be saved. */
  async record(attribute: UserAttribute): Promise<UserAttribute | false> {
    try {
      const { attribute: saved } = await this.wss.request('setAttribute', { attribute });
      this.store.change((marks) => ({
        ...marks,
        attributes: [
          ...marks.attributes.filter(({ attributeId }) => attributeId !== saved.attributeId),
          saved,
        ],
      }));
      return saved;
    } catch {
      return false;
    }
  }

  /** Sets a value of the signed-in person in the current club. */
  recordAttribute(name: string, value: string): Promise<UserAttribute | false> {
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const { userAccountId } = this.account.getCurrentUser();
    // The club may have a row of the same name.
    const known = this.store.known?.attributes.find(
      (row) =>
        row.name === name && row.dravoVoucherId === dravoVoucherId && row.userAccountId === userAccountId,
    );
    return this.record({
      attributeId: known?.attributeId ?? -1,
      userAccountId,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name,
      value,
    });
  }
}
