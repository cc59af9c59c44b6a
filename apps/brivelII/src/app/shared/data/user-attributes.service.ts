import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { UserAttribute } from '@common/wire/sign-up';
import { map, type Observable } from 'rxjs';
import { ActionsAndAttributesService } from './actions-and-attributes.service';

/** Reads and writes named values that the server stores for the signed-in person. Each club has its own. */
@Service()
export class UserAttributesService {
  private readonly socket = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly store = inject(ActionsAndAttributesService);

  /**
   * Emits the person's attributes with these names, false if there are none, or undefined while they are loading. They
   * can belong to any club, so filter them by `dravoVoucherId` if necessary.
   */
  hasAttribute(names: string | string[]): Observable<UserAttribute[] | false | undefined> {
    const requestedNames = [names].flat();
    return this.store.actionsAndAttributes.pipe(
      map((loaded) => {
        if (!loaded) return undefined;
        const attributes = loaded.attributes.filter(({ name }) => requestedNames.includes(name));
        return attributes.length > 0 && attributes;
      }),
    );
  }

  /**
   * Saves an attribute. Returns the saved one with its id, which is needed to change it later, or false if saving
   * fails.
   */
  async record(attribute: UserAttribute): Promise<UserAttribute | false> {
    try {
      const { attribute: savedAttribute } = await this.socket.request('setAttribute', { attribute });
      this.store.updateLoadedValue((loaded) => {
        const otherAttributes = loaded.attributes.filter(
          ({ attributeId }) => attributeId !== savedAttribute.attributeId,
        );
        return { ...loaded, attributes: [...otherAttributes, savedAttribute] };
      });
      return savedAttribute;
    } catch {
      return false;
    }
  }

  /** Saves a value for the signed-in person in the current club. */
  recordAttribute(name: string, value: string): Promise<UserAttribute | false> {
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const { userAccountId } = this.account.getCurrentUser();
    // Compare the person's id, too, because the club itself may have an attribute with the same name.
    const existingAttribute = this.store.loadedValue?.attributes.find(
      (attribute) =>
        attribute.name === name &&
        attribute.dravoVoucherId === dravoVoucherId &&
        attribute.userAccountId === userAccountId,
    );
    return this.record({
      attributeId: existingAttribute?.attributeId ?? -1,
      userAccountId,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name,
      value,
    });
  }
}
