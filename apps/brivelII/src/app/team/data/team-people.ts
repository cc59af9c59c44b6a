import { isInCurrentSeason, isLive } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';

/** A person to ask about a team, with their roles. */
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
  return addressLabels?.filter((place) => isLive(place) && place.contactLabelId === contactLabelId) ?? [];
}

/** Whether somebody is a member of a team. Parents who are only listed for their child aren't. */
export function isTeamMember(contact: Contact, label: ContactLabel): boolean {
  return (
    isLive(label) &&
    isInCurrentSeason(label) &&
    rolesInTeam(contact, label).some(({ clubRole }) => clubRole.name !== GUARDIAN_ROLE)
  );
}

export function isOnlyGuardian(member: { addressLabels?: AddressLabel[] }, label: ContactLabel): boolean {
  const places = rolesInTeam(member, label);
  return places.length > 0 && places.every(({ clubRole }) => clubRole.name === GUARDIAN_ROLE);
}

/** The managers of a team, followed by those of its section. Each person is listed once. */
export function keyContacts(
  contacts: readonly Contact[],
  label: ContactLabel,
  labels: readonly ContactLabel[],
  nameOf = (role: string) => role,
): KeyContact[] {
  const parent = labels.find((other) => other.contactLabelId === label.parentContactLabelId && isLive(other));
  const managersOf = (place: ContactLabel) =>
    contacts.flatMap((contact) => {
      const role = rolesInTeam(contact, place).find(({ clubRole }) => clubRole.isManager)?.clubRole;
      return role ? { contact, teams: `${nameOf(role.name)}, ${place.name}` } : [];
    });
  const all = [label, ...(parent ? [parent] : [])].flatMap(managersOf);
  const seen = new Set<number>();
  return all.filter(({ contact }) => seen.size !== seen.add(contact.userAccountId).size);
}
