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
    team: Pick<ContactLabel, 'contactLabelId'> | undefined,
    allMembers: readonly Contact[],
  ): string {
    return this.roles.describeRolesInTeam(member, team, getMembersById(allMembers));
  }
}

/** Stores the map, because a list calls this pipe for each row with the same members. */
function getMembersById(members: readonly Contact[]): Map<number, Contact> {
  const cachedMembersById = membersByIdCache.get(members);
  if (cachedMembersById) return cachedMembersById;

  const membersById = new Map(members.map((member) => [member.userAccountId, member]));
  membersByIdCache.set(members, membersById);
  return membersById;
}
