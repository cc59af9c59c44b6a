import { isInCurrentSeason, isLabelManager, isLive, labelsById } from '@common/members';
import { canSeeAllFixtures } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** The sections and teams that a member manages, and that have their own calendar. */
export function clubSectionsIManage(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  const byId = labelsById(labels);
  // Administrators can manage every team. Here, only the teams count in which they have the role of a manager.
  const userWithoutAdminRights = { ...user, voucherAdministrator: false };
  const isManagedByUser = ({ contactLabelId }: ContactLabel) =>
    isLabelManager(userWithoutAdminRights, [contactLabelId], byId);
  return labels.filter((label) => hasCalendar(label) && isManagedByUser(label));
}

/**
 * The calendars that a member can open. People who may see all fixtures get those of the sections, which include their
 * teams, those of teams without a section, and those of their own teams.
 */
export function calendarsFor(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  const managedCalendars = clubSectionsIManage(user, labels);
  if (!canSeeAllFixtures(user)) return managedCalendars;

  const byId = labelsById(labels);
  const isInCalendarOfSection = ({ parentSectionContactLabelId }: ContactLabel) => {
    const section = byId.get(parentSectionContactLabelId);
    return !!section && hasCalendar(section);
  };
  return labels.filter((label) => {
    const isSection = label.displayAddressBook;
    const isListed = isSection || !isInCalendarOfSection(label) || managedCalendars.includes(label);
    return hasCalendar(label) && isListed;
  });
}

const hasCalendar = (label: ContactLabel) =>
  (label.displayAddressBook || label.displayTeam) && isLive(label) && isInCurrentSeason(label);
