import { isCurrent, isLabelManager, isLive, labelsById } from '@common/members';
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

/** Those to which an administrator can turn. */
export const clubSections = (labels: readonly ContactLabel[]) =>
  labels.filter((label) => label.displayAddressBook && isLive(label) && isCurrent(label));

const hasCalendar = (label: ContactLabel) =>
  (label.displayAddressBook || label.displayTeam) && isLive(label) && isCurrent(label);
