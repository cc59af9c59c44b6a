import { Pipe, type PipeTransform } from '@angular/core';
import { roleInTeam } from '@common/role-in-team';
import type { Contact, ContactLabel } from '@common/wire/contacts';

const byId = new WeakMap<readonly Contact[], Map<number, Contact>>();

/** "Coach, Mother of Ann Lee"; nothing for players. */
@Pipe({ name: 'roleInTeam' })
export class RoleInTeamPipe implements PipeTransform {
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
    return roleInTeam(member, label, members);
  }
}
