import { inject, Service } from '@angular/core';
import { ensureAddress } from '@app/contacts/data/with-address';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { isOnTeam } from '../data/team-squad';

/** The server returns at most this number of members for each request. */
const MAX_MEMBERS_PER_REQUEST = 50;

/**
 * Loads the members who are named on a public page. They always come from the server, in case somebody has just
 * withdrawn their consent.
 */
@Service()
export class DrawnMembersService {
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);

  /** Returns the members by their ids, without people who have left the club. Throws if the server can't be reached. */
  async loadMembers(ids: readonly (number | undefined)[]): Promise<ReadonlyMap<number, Contact>> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const validIds = [...new Set(ids)].filter((id): id is number => !!id && id > 0);
    const members = new Map<number, Contact>();
    for (let start = 0; start < validIds.length; start += MAX_MEMBERS_PER_REQUEST) {
      const userAccountIds = validIds.slice(start, start + MAX_MEMBERS_PER_REQUEST);
      const { contacts } = await this.socket.request('getContacts', { addressBookId, userAccountIds });
      // The server also returns former members, and people whom the club has yet to accept. Leave them out.
      const currentMembers = contacts
        .map(ensureAddress)
        .filter((contact) => !isDeletedMember(contact) && !isWaiting(contact));
      for (const member of currentMembers) {
        members.set(member.userAccountId, member);
      }
    }
    return members;
  }

  /** Loads the members with these ids who currently belong to the team. */
  async loadTeamMembers(
    contactLabelId: number,
    ids: readonly (number | undefined)[],
  ): Promise<ReadonlyMap<number, Contact>> {
    const members = await this.loadMembers(ids);
    const isTeamMember = isOnTeam(contactLabelId);
    return new Map([...members].filter(([, member]) => isTeamMember(member)));
  }
}

/** Whether the member has explicitly agreed to be named in public. */
export const hasAgreedToBeNamed = (contact: Contact | undefined): contact is Contact =>
  contact?.address.publicationConsent === true;
