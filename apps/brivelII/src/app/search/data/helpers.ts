import { isContactForQuestions } from '@app/contacts/data/member-picker';
import type { PageLink } from '@app/home/data/goto-page.service';
import { managerLabelIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** Whom somebody can ask if the search doesn't help them. */
export type Helper = 'coach' | 'administrator' | 'support';

export const helperLinks: Record<Helper, PageLink> = {
  coach: { funcName: 'startChat' },
  administrator: { appPath: '/app/contacts/contactAdmins' },
  support: { funcName: 'support' },
};

/**
 * Returns who can help this person. `familyTeamIds` are the teams of the person and their children. In a new club with a
 * single member, only the support team can.
 */
export function findHelpers(
  user: Pick<CurrentUser, 'userAccountId' | 'addressLabels'>,
  familyTeamIds: readonly number[],
  members: readonly Contact[],
): Helper[] {
  const otherMembers = members.filter(({ userAccountId }) => userAccountId !== user.userAccountId);
  const ownTeamIds = managerLabelIds(user.addressLabels);
  const coachedTeamIds = familyTeamIds.filter((id) => !ownTeamIds.has(id));
  const isCoachOfFamily = ({ addressLabels }: Contact) => {
    const managedIds = managerLabelIds(addressLabels);
    return coachedTeamIds.some((id) => managedIds.has(id));
  };

  const helpers: Helper[] = [];
  if (otherMembers.some(isCoachOfFamily)) {
    helpers.push('coach');
  }
  if (otherMembers.some(isContactForQuestions)) {
    helpers.push('administrator');
  }
  return [...helpers, 'support'];
}
