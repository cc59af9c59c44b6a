import type { ContactLabel } from '@common/wire/contacts';
import type { RegistrationLabel } from '@common/wire/registration';

/** The teams and groups that newcomers may choose, each below its section if that can be chosen, too. */
export function findOpenGroups(labels: ContactLabel[]): RegistrationLabel[] {
  const offered = labels.filter(
    ({ displayRegistration, deletedDate = -1 }) => displayRegistration && !(deletedDate > 0),
  );
  const isOffered = new Set(offered.map(({ contactLabelId }) => contactLabelId));
  const below = (parentId: number, depthIndex: number): RegistrationLabel[] =>
    offered
      .filter(({ parentContactLabelId: id }) => (isOffered.has(id) ? id : 0) === parentId)
      .sort((one, other) => one.orderIndex - other.orderIndex)
      .flatMap((label) => {
        const { contactLabelId, name, displayTeam, parentContactLabelId } = label;
        const { archiveSeasonId, newSeasonId, registrationSettings } = label;
        const section = labels.find((other) => other.contactLabelId === parentContactLabelId)?.name;
        const { requiresGuardian } = registrationSettings ?? {};
        return [
          {
            contactLabelId,
            name,
            depthIndex,
            displayTeam,
            parentContactLabelId,
            archiveSeasonId,
            newSeasonId,
            requiresGuardian,
            section,
          },
          ...below(contactLabelId, depthIndex + 1),
        ];
      });
  return below(0, 0);
}

/**
 * The id that a group has in the current season. Its archived copies from earlier seasons have other ids. Undefined if
 * the group was deleted.
 */
export function currentGroupId(labels: readonly ContactLabel[], groupId: number): number | undefined {
  const label = labels.find(({ contactLabelId }) => contactLabelId === groupId);
  if (!label || label.deletedDate > 0) return undefined;
  const { archiveSeasonId, newSeasonId = 0 } = label;
  return archiveSeasonId > 0 && newSeasonId && newSeasonId !== groupId
    ? currentGroupId(labels, newSeasonId)
    : groupId;
}
