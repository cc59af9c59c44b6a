import type { ContactLabel } from '@common/wire/contacts';
import type { RegistrationLabel } from '@common/wire/registration';

/** The teams and groups that newcomers may choose, each below its section if that can be chosen, too. */
export function findOpenGroups(labels: ContactLabel[]): RegistrationLabel[] {
  const openLabels = labels.filter(
    ({ displayRegistration, deletedDate = -1 }) => displayRegistration && !(deletedDate > 0),
  );
  const openIds = new Set(openLabels.map(({ contactLabelId }) => contactLabelId));
  // If the section above a group can’t be chosen, the group is shown at the top, where the parent’s id is 0.
  const shownParentId = ({ parentContactLabelId: id }: ContactLabel) => (openIds.has(id) ? id : 0);
  const findGroupsBelow = (parentId: number, depthIndex: number): RegistrationLabel[] =>
    openLabels
      .filter((label) => shownParentId(label) === parentId)
      .sort((one, other) => one.orderIndex - other.orderIndex)
      .flatMap((label) => [
        toRegistrationLabel(label, labels, depthIndex),
        ...findGroupsBelow(label.contactLabelId, depthIndex + 1),
      ]);
  return findGroupsBelow(0, 0);
}

function toRegistrationLabel(
  label: ContactLabel,
  labels: ContactLabel[],
  depthIndex: number,
): RegistrationLabel {
  const { contactLabelId, name, displayTeam, parentContactLabelId, archiveSeasonId, newSeasonId } = label;
  const parentLabel = labels.find((other) => other.contactLabelId === parentContactLabelId);
  return {
    contactLabelId,
    name,
    depthIndex,
    displayTeam,
    parentContactLabelId,
    archiveSeasonId,
    newSeasonId,
    requiresGuardian: label.registrationSettings?.requiresGuardian,
    section: parentLabel?.name,
  };
}

/**
 * The id that a group has in the current season. Its archived copies from earlier seasons have other ids. Undefined if
 * the group was deleted.
 */
export function currentGroupId(labels: readonly ContactLabel[], groupId: number): number | undefined {
  const group = labels.find(({ contactLabelId }) => contactLabelId === groupId);
  if (!group || group.deletedDate > 0) return undefined;

  const { archiveSeasonId, newSeasonId: nextGroupId = 0 } = group;
  const isArchived = archiveSeasonId > 0;
  const hasNextGroup = !!nextGroupId && nextGroupId !== groupId;
  return isArchived && hasNextGroup ? currentGroupId(labels, nextGroupId) : groupId;
}
