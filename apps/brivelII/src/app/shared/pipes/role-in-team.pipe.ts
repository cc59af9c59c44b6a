import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { RoleNamesService } from '../data/role-names.service';

const membersByIdCache = new WeakMap<readonly Contact[], Map<number, Contact>>();

/** Describes a member's roles in a team, such as "Coach, Mother of Ann Lee". Returns an empty text for players. */
@Pipe({ name: 'roleInTeam' })
export class RoleInTeamPipe implements PipeTransform {
  private readonly roles = inject(RoleNamesService);

  transform(
    member: Contact,
    label: Pick<ContactLabel, 'contactLabelId'> | undefined,
    allMembers: readonly Contact[],
  ): string {
    let members = membersByIdCache.get(allMembers);
    if (!members) {
      // Store the map, because a list calls this pipe for each row with the same members.
      members = new Map(allMembers.map((one) => [one.userAccountId, one]));
      membersByIdCache.set(allMembers, members);
    }
    return this.roles.inTeam(member, label, members);
  }
}
