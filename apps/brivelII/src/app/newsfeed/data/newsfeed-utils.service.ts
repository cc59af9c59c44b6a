import { Injectable } from '@angular/core';
import { ageOf, isLive, managerLabelIds } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

const ADULT = 18;

/** Who may write in the newsfeed. */
@Injectable({ providedIn: 'root' })
export class NewsfeedUtilsService {
  /** What the club decided, for somebody who writes about these teams. Children never post. */
  postPermission(labels: readonly ContactLabel[], user: CurrentUser, club: ClubRecord): boolean {
    const age = ageOf(user.dob);
    if (typeof age === 'number' && age <= ADULT) return false;
    const allowed = club.newsfeedSettings?.postPermission;
    if (!allowed) return true;
    if (user.voucherAdministrator) return [1, 2, 4].includes(allowed);
    const places = user.addressLabels?.filter(isLive) ?? [];
    const own = labels.filter(
      (label) =>
        isLive(label) && places.some(({ contactLabelId }) => contactLabelId === label.contactLabelId),
    );
    const isOnCommittee = own.some(({ displayManagement }) => displayManagement);
    const managed = managerLabelIds(places);
    const isManager = own.some(({ contactLabelId }) => managed.has(contactLabelId));
    return (allowed === 1 && (isManager || isOnCommittee)) || (allowed === 2 && isOnCommittee);
  }
}
