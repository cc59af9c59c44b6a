import {
  ageOf,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  isWaiting,
  lacksGuardian,
  relativeIds,
} from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';

/** A guardian who isn't on the team of their child. */
export interface MissingGuardianRole {
  guardian: Contact;
  dependant: Contact;
  contactLabel: ContactLabel;
}

/** A guardian on a team that none of their children belongs to. */
export interface UnneededGuardianRole {
  guardian: Contact;
  contactLabel: ContactLabel;
  role: AddressLabel;
  /** A team of the guardian's children, to which the guardian can be moved. */
  childTeam?: ContactLabel;
}

export interface GuardianReview {
  guardians: Contact[];
  guardiansNotLinked: MissingGuardianRole[];
  guardiansLinksNoDep: UnneededGuardianRole[];
  depWithNoGuardian: Contact[];
}

/** Finds missing and unnecessary roles of guardians in the teams of this season. */
export function reviewGuardians(
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  addressBookId: number,
): GuardianReview {
  const present = members.filter((member) => !isDeletedMember(member) && !isWaiting(member));
  const byId = new Map(present.map((member) => [member.userAccountId, member]));
  const teams = new Map(
    labels
      .filter((label) => label.displayTeam && isLive(label) && isInCurrentSeason(label))
      .map((label) => [label.contactLabelId, label]),
  );
  const placesOf = ({ addressLabels }: Contact) =>
    addressLabels.filter((place) => isLive(place) && teams.has(place.contactLabelId));
  const dependantsOf = ({ dependants }: Contact) =>
    relativeIds(dependants, addressBookId)
      .filter((id) => dependants[addressBookId]?.[id]?.guardian !== false)
      .flatMap((id) => byId.get(id) ?? []);

  const found: GuardianReview = {
    guardians: [],
    guardiansNotLinked: [],
    guardiansLinksNoDep: [],
    depWithNoGuardian: present.filter((member) => lacksGuardian(member, addressBookId)),
  };
  for (const guardian of present) {
    const dependants = dependantsOf(guardian);
    if (!dependants.length) continue;
    found.guardians.push(guardian);
    const own = placesOf(guardian);
    const theirs = new Map<number, ContactLabel>();
    for (const dependant of dependants) {
      for (const { contactLabelId, clubRole } of placesOf(dependant)) {
        const contactLabel = teams.get(contactLabelId);
        if (!contactLabel) continue;
        theirs.set(contactLabelId, contactLabel);
        // Guardians only have to be on a team if their child is one of its players and under 18.
        const isPlayer = clubRole.isPlayer && isJunior(dependant);
        if (!isPlayer || own.some((place) => place.contactLabelId === contactLabelId)) continue;
        found.guardiansNotLinked.push({ guardian, dependant, contactLabel });
      }
    }
    const [better] = theirs.values();
    for (const place of own) {
      const contactLabel = teams.get(place.contactLabelId);
      // People with another role, such as a player or physio, are on the team for themselves.
      const isGuardian = place.clubRole.name === 'Guardian';
      if (!contactLabel || !isGuardian || theirs.has(place.contactLabelId)) continue;
      found.guardiansLinksNoDep.push({ guardian, contactLabel, role: place, childTeam: better });
    }
  }
  return found;
}

function isJunior({ dob }: Contact): boolean {
  const age = ageOf(dob);
  return age === 'Unknown' || age < 18;
}
