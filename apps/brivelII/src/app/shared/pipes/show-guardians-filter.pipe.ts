import { Pipe, type PipeTransform } from '@angular/core';
import { isInCurrentSeason, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';

interface GuardianFilterOptions {
  showGuardians: boolean;
  /** If teams are given, only the members' roles in these teams count. Teams of other seasons are ignored. */
  contactLabels?: ContactLabel[];
}

/** Removes members who are only guardians. */
@Pipe({ name: 'showGuardiansFilter' })
export class ShowGuardiansFilterPipe implements PipeTransform {
  transform(members: Contact[], { showGuardians, contactLabels }: GuardianFilterOptions): Contact[] {
    if (showGuardians) return members;

    const currentTeams = contactLabels?.filter((team) => isLive(team) && isInCurrentSeason(team));
    const currentTeamIds = currentTeams && new Set(currentTeams.map(({ contactLabelId }) => contactLabelId));
    return members.filter(({ addressLabels }) =>
      addressLabels.some((role) => {
        const isInTeams = !currentTeamIds || currentTeamIds.has(role.contactLabelId);
        return isLive(role) && role.clubRole.name !== 'Guardian' && isInTeams;
      }),
    );
  }
}
