import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact, SquadEntry } from '@common/wire/contacts';
import { filter, firstValueFrom, timeout } from 'rxjs';
import { DrawnMembersService } from '../render/drawn-members.service';
import { isOnTeam } from './team-squad';

/** On a new device the members come bit by bit. */
const LOADS = 15_000;

/** The people of a team for its page on the website. */
@Injectable({ providedIn: 'root' })
export class TeamMembersService {
  private readonly addressBook = inject(AddressBookService);
  private readonly members = inject(DrawnMembersService);

  /**
   * Who is on the team or in its stored squad, as the server knows them now: somebody may have said a minute ago that
   * they don't want to be published.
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
