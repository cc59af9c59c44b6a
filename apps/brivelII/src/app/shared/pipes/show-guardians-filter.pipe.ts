import { Pipe, type PipeTransform } from '@angular/core';
import { isInCurrentSeason, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';

interface GuardianFilterOptions {
  showGuardians: boolean;
  /** With these teams, only the members' roles in them count. Teams of other seasons are ignored. */
  contactLabels?: ContactLabel[];
}

/** Removes members who are only guardians. */
@Pipe({ name: 'showGuardiansFilter' })
export class ShowGuardiansFilterPipe implements PipeTransform {
  transform(members: Contact[], { showGuardians, contactLabels }: GuardianFilterOptions): Contact[] {
    if (showGuardians) return members;
    const teams =
      contactLabels &&
      new Set(
        contactLabels
          .filter((label) => isLive(label) && isInCurrentSeason(label))
          .map(({ contactLabelId }) => contactLabelId),
      );
    return members.filter(({ addressLabels }) =>
      addressLabels.some(
        (place) =>
          isLive(place) && place.clubRole.name !== 'Guardian' && (!teams || teams.has(place.contactLabelId)),
      ),
    );
  }
}
