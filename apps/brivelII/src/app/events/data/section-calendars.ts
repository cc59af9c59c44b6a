import { isCurrent, isLabelManager, isLive, labelsById } from '@common/members';
import { seesFixtures } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** The sections and teams with a calendar of their own that a member manages. */
export function clubSectionsIManage(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  const byId = labelsById(labels);
  return labels.filter(
    (label) =>
      hasCalendar(label) &&
      isLabelManager({ ...user, voucherAdministrator: false }, [label.contactLabelId], byId),
  );
}

/** Those to which a member can turn: all of them for who runs the club or sees the fixtures of every team. */
export function calendarsFor(user: CurrentUser, labels: readonly ContactLabel[]): ContactLabel[] {
  if (!seesFixtures(user)) return clubSectionsIManage(user, labels);
  return labels.filter((label) => label.displayAddressBook && isLive(label) && isCurrent(label));
}

const hasCalendar = (label: ContactLabel) =>
  (label.displayAddressBook || label.displayTeam) && isLive(label) && isCurrent(label);
