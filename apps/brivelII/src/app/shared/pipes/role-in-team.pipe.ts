import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { RoleNamesService } from '../data/role-names.service';

const byId = new WeakMap<readonly Contact[], Map<number, Contact>>();

/** "Coach, Mother of Ann Lee"; nothing for players. */
@Pipe({ name: 'roleInTeam' })
export class RoleInTeamPipe implements PipeTransform {
  private readonly roles = inject(RoleNamesService);

  transform(
    member: Contact,
    label: Pick<ContactLabel, 'contactLabelId'> | undefined,
    allMembers: readonly Contact[],
  ): string {
    let members = byId.get(allMembers);
    if (!members) {
      // A list asks once for each of its rows.
      members = new Map(allMembers.map((one) => [one.userAccountId, one]));
      byId.set(allMembers, members);
    }
    return this.roles.inTeam(member, label, members);
  }
}
