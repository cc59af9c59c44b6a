import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { filter, firstValueFrom, timeout } from 'rxjs';
import { DrawnMembersService } from '../render/drawn-members.service';
import { isOnTeam } from './team-squad';

/** How long to wait for the members, in milliseconds. On a new device, they load bit by bit. */
const LOADS = 15_000;

/** Loads the members of a team for its page on the website. */
@Injectable({ providedIn: 'root' })
export class TeamMembersService {
  private readonly addressBook = inject(AddressBookService);
  private readonly members = inject(DrawnMembersService);

  /**
   * Loads the members of the team and of its saved squad. They are requested from the server, because somebody may have
   * just withdrawn their consent to be published.
   */
  async of(contactLabelId: number, squad: readonly SquadEntry[] = []): Promise<ReadonlyMap<number, Contact>> {
    const complete = this.addressBook.full2022AddressBookReady.pipe(filter(Boolean), timeout(LOADS));
    await firstValueFrom(complete).catch(() => undefined);
    const team = (await firstDefinedValue(this.addressBook.viewAddressBook))
      .filter(isOnTeam(contactLabelId))
      .filter((one) => !isDeletedMember(one) && !isWaiting(one));
    return this.members.onTeam(
      contactLabelId,
      [...team, ...squad].map(({ userAccountId }) => userAccountId),
    );
  }
}
