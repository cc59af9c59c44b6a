import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { filter, firstValueFrom, timeout } from 'rxjs';
import { DrawnMembersService } from '../render/drawn-members.service';
import { isOnTeam } from './team-squad';

/** How long to wait for the members, in milliseconds. On a new device, they load bit by bit. */
const ADDRESS_BOOK_TIMEOUT_MS = 15_000;

/** Loads the members of a team for its page on the website. */
@Service()
export class TeamMembersService {
  private readonly addressBook = inject(AddressBookService);
  private readonly drawnMembers = inject(DrawnMembersService);

  /**
   * Loads the members of the team and of its saved squad. They are always loaded from the server, because somebody may
   * have just withdrawn their consent to be published.
   */
  async loadMembers(
    contactLabelId: number,
    squad: readonly SquadEntry[] = [],
  ): Promise<ReadonlyMap<number, Contact>> {
    await this.waitForAddressBook();
    const contacts = await firstDefinedValue(this.addressBook.viewAddressBook);
    const teamMembers = contacts
      .filter(isOnTeam(contactLabelId))
      .filter((member) => !isDeletedMember(member) && !isWaiting(member));
    const userAccountIds = [...teamMembers, ...squad].map(({ userAccountId }) => userAccountId);
    return this.drawnMembers.loadTeamMembers(contactLabelId, userAccountIds);
  }

  /** Waits until all members are loaded, or until the timeout. */
  private async waitForAddressBook(): Promise<void> {
    const isReady = this.addressBook.full2022AddressBookReady.pipe(
      filter(Boolean),
      timeout(ADDRESS_BOOK_TIMEOUT_MS),
    );
    await firstValueFrom(isReady).catch(() => undefined);
  }
}
