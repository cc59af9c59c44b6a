import { isInCurrentSeason, isLive } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';

/** A person whom members and parents can ask about a team, with their roles. */
export interface KeyContact {
  contact: Contact;
  /** For example "Manager, Under 12 Otters". */
  teams: string;
}

export const GUARDIAN_ROLE = 'Guardian';

/** A member's current roles in a team or group. Empty if they aren't in it. */
export function rolesInTeam(
  { addressLabels }: { addressLabels?: AddressLabel[] },
  { contactLabelId }: Pick<ContactLabel, 'contactLabelId'>,
): AddressLabel[] {
  const roles = addressLabels ?? [];
  return roles.filter((role) => isLive(role) && role.contactLabelId === contactLabelId);
}

/** Whether somebody is a member of a team. Parents can also be listed in a team, but only because of their child. */
export function isTeamMember(contact: Contact, label: ContactLabel): boolean {
  const isCurrentTeam = isLive(label) && isInCurrentSeason(label);
  const hasOwnRole = rolesInTeam(contact, label).some(({ clubRole }) => clubRole.name !== GUARDIAN_ROLE);
  return isCurrentTeam && hasOwnRole;
}

export function isOnlyGuardian(member: { addressLabels?: AddressLabel[] }, label: ContactLabel): boolean {
  const roles = rolesInTeam(member, label);
  return roles.length > 0 && roles.every(({ clubRole }) => clubRole.name === GUARDIAN_ROLE);
}

/** The managers of a team, followed by those of its section. Each person is listed once. */
export function keyContacts(
  contacts: readonly Contact[],
  label: ContactLabel,
  labels: readonly ContactLabel[],
  translateRole = (role: string) => role,
): KeyContact[] {
  const findManagers = (team: ContactLabel): KeyContact[] =>
    contacts.flatMap((contact) => {
      const managerRole = rolesInTeam(contact, team).find(({ clubRole }) => clubRole.isManager);
      if (!managerRole) return [];
      return { contact, teams: `${translateRole(managerRole.clubRole.name)}, ${team.name}` };
    });
  const section = labels.find(
    (other) => other.contactLabelId === label.parentContactLabelId && isLive(other),
  );
  const teamManagers = findManagers(label);
  const sectionManagers = section ? findManagers(section) : [];
  const teamManagerIds = new Set(teamManagers.map(({ contact }) => contact.userAccountId));
  return [
    ...teamManagers,
    ...sectionManagers.filter(({ contact }) => !teamManagerIds.has(contact.userAccountId)),
  ];
}
