import { isInCurrentSeason, isLabelManager, isLive, labelsById } from '@common/members';
import { canSeeAllFixtures } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** The sections and teams that a member manages, and that have their own calendar. */
export function clubSectionsIManage(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  const byId = labelsById(labels);
  return labels.filter(
    (label) =>
      hasCalendar(label) &&
      isLabelManager({ ...user, voucherAdministrator: false }, [label.contactLabelId], byId),
  );
}

/**
 * The calendars that a member can open. People who may see all fixtures get those of the sections, which include their
 * teams, those of teams without a section, and those of their own teams.
 */
export function calendarsFor(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  const own = clubSectionsIManage(user, labels);
  if (!canSeeAllFixtures(user)) return own;
  const known = labelsById(labels);
  const isWithin = ({ parentSectionContactLabelId }: ContactLabel) => {
    const section = known.get(parentSectionContactLabelId);
    return !!section && hasCalendar(section);
  };
  return labels.filter(
    (label) => hasCalendar(label) && (label.displayAddressBook || !isWithin(label) || own.includes(label)),
  );
}

const hasCalendar = (label: ContactLabel) =>
  (label.displayAddressBook || label.displayTeam) && isLive(label) && isInCurrentSeason(label);
