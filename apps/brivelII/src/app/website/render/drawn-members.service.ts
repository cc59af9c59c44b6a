import { inject, Injectable } from '@angular/core';
import { withAddress } from '@app/contacts/data/with-address';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { isOnTeam } from '../data/team-squad';

/** The server answers for so many at once. */
const BATCH = 50;

/**
 * The members that a public page names, as the server knows them now: what somebody agreed to may have changed a minute
 * ago.
 */
@Injectable({ providedIn: 'root' })
export class DrawnMembersService {
  private readonly clubs = inject(ClubService);
  private readonly wss = inject(WebsocketService);

  /** By their id; who isn't in the club any more is missing. Fails when the server doesn't say. */
  async of(ids: readonly (number | undefined)[]): Promise<ReadonlyMap<number, Contact>> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const asked = [...new Set(ids)].filter((id): id is number => !!id && id > 0);
    const found = new Map<number, Contact>();
    for (let start = 0; start < asked.length; start += BATCH) {
      const userAccountIds = asked.slice(start, start + BATCH);
      const { contacts } = await this.wss.request('getContacts', { addressBookId, userAccountIds });
      // The server also knows who was here before.
      const isHere = (contact: Contact) => !isDeletedMember(contact) && !isWaiting(contact);
      for (const contact of contacts.map(withAddress).filter(isHere)) {
        found.set(contact.userAccountId, contact);
      }
    }
    return found;
  }

  /** The same, but only who is on the team by now. */
  async onTeam(
    contactLabelId: number,
    ids: readonly (number | undefined)[],
  ): Promise<ReadonlyMap<number, Contact>> {
    const members = await this.of(ids);
    return new Map([...members].filter(([, member]) => isOnTeam(contactLabelId)(member)));
  }
}

/** Said yes to being named in public. */
export const agreedToBeNamed = (contact: Contact | undefined): contact is Contact =>
  contact?.address.publicationConsent === true;
