import {
  ageGroupOf,
  currentManagerLabelIds,
  isLive,
  isSectionTreasurer,
  managesAnyLabel,
  relativeIds,
  withDescendantLabels,
} from './members';
import { canManagePayments, canSeeAllDetails, isTreasurer } from './rights';
import type { Contact, ContactAddress, ContactLabel } from './wire/contacts';

/**
 * A record as the server stores it. The types of replies and pushes don't accept it, so it can't be sent by mistake. Only
 * code that checks who may see what turns it into a record that can be sent.
 */
export type ServerOnly<Record extends { unseen?: never }> = Omit<Record, 'unseen'> & { unseen: true };

/** How much one member can see of another. */
export interface Visibility {
  /** Addresses, phone numbers, and the club's notes. */
  details: boolean;
  /** Date of birth, gender and occupation. Other members only see whether somebody is under 18. */
  personalData: boolean;
  /**
   * Who pays for a member each month, and the limit for that. Without them, it looks as if the member had to pay by hand.
   */
  monthlyPayments: boolean;
}

export const EVERYTHING_VISIBLE: Visibility = { details: true, personalData: true, monthlyPayments: true };
export const NOTHING_VISIBLE: Visibility = { details: false, personalData: false, monthlyPayments: false };

const privateFields = [
  'phoneNumber',
  'networkLogins',
  'notificationSettings',
  'registrationOptions',
] as const satisfies (keyof Contact)[];

/**
 * The ids of a member, their guardians and their dependants. An aunt who isn't a child's guardian sees no more of the child
 * than other members do.
 */
export function familyMemberIds(me: ServerOnly<Contact>): ReadonlySet<number> {
  const { userAccountId, addressBookId, dependants, guardians } = me;
  const kin = [dependants, guardians].flatMap((relations) =>
    relativeIds(relations, addressBookId).filter((id) => relations[addressBookId]?.[id]?.guardian),
  );
  return new Set([userAccountId, ...kin]);
}

/**
 * Returns a function that says how much a member can see of another one. Members see everything of their family and of the
 * teams that they manage, and administrators see everything of everybody. Treasurers also see ages, at least in their
 * section. So do managers, because they pick players from other teams of their section.
 */
export function visibilityFor(
  me: ServerOnly<Contact>,
  labels: ReadonlyMap<number, ContactLabel>,
): (contact: ServerOnly<Contact>) => Visibility {
  const { addressLabels } = me;
  const family = familyMemberIds(me);
  const managed = currentManagerLabelIds(addressLabels, labels);
  const kept = addressLabels.filter((place) => isSectionTreasurer({ addressLabels: [place] }, labels));
  const pickedFrom = [...managed].map((id) => labels.get(id)?.parentSectionContactLabelId ?? 0);
  const sections = [...kept.map((place) => place.contactLabelId), ...pickedFrom].filter((id) => id > 0);
  const near = sections.length ? withDescendantLabels(sections, labels) : new Set<number>();
  const booked = withDescendantLabels(
    kept.map((place) => place.contactLabelId),
    labels,
  );
  return (contact) => {
    if (family.has(contact.userAccountId) || canSeeAllDetails(me)) return EVERYTHING_VISIBLE;

    const places = contact.addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    // People who are waiting to be accepted may have chosen a team.
    const hoped = Number(contact.address.waitingData?.groupToJoin ?? 0);
    if (hoped) {
      places.push(hoped);
    }
    const details = managesAnyLabel(managed, places, labels);
    return {
      details,
      personalData: details || isTreasurer(me) || places.some((id) => near.has(id)),
      monthlyPayments: details || canManagePayments(me) || places.some((id) => booked.has(id)),
    };
  };
}

/** A member's record with only what somebody else may see of it. */
export function visibleContact(
  { details, personalData, monthlyPayments }: Visibility,
  { unseen, ...contact }: ServerOnly<Contact> | Contact,
): Contact {
  void unseen;
  const known = details ? contact : withoutDetails(contact, monthlyPayments);
  if (personalData) return known;
  return { ...known, dob: null, gender: '', occupation: '', ageGroup: ageGroupOf(contact) };
}

/** Only what is needed to list members, show their names and contact them in the app. */
function withoutDetails(contact: Contact, money: boolean): Contact {
  const { address, brivelSettings } = contact;
  const known = { ...shownAddress(address), ...(money && monthlyPart(address)) };
  const shown: Contact = { ...contact, email: '', mobiles: [], address: known };
  if (brivelSettings) {
    shown.brivelSettings = null;
  }
  for (const field of privateFields) {
    delete shown[field];
  }
  return shown;
}

function monthlyPart(address: ContactAddress): Partial<ContactAddress> {
  const { autoPayerId, autoPayLimit, autoPayAgreed, clubData } = address;
  const { autoPay, playCricket } = clubData ?? {};
  return { autoPayerId, autoPayLimit, autoPayAgreed, ...(autoPay && { clubData: { playCricket, autoPay } }) };
}

function shownAddress(address: ContactAddress): ContactAddress {
  const shown: ContactAddress = {
    addressId: address.addressId,
    addressBookId: address.addressBookId,
    createdTimestamp: address.createdTimestamp,
    deleted: address.deleted,
    inactive: address.inactive,
    invitationDateTimestamp: address.invitationDateTimestamp,
    contactAccount: address.contactAccount,
    acceptedById: address.acceptedById,
  };
  if (address.position) {
    shown.position = address.position;
  }
  if (address.photoPermission !== undefined) {
    shown.photoPermission = address.photoPermission;
  }
  if (address.publicationConsent !== undefined) {
    shown.publicationConsent = address.publicationConsent;
  }
  if (address.waitingData) {
    shown.waitingData = {};
  }
  // Scorecards identify players by this id, and team mates see how each other's season is going.
  const { playCricket } = address.clubData ?? {};
  if (playCricket) {
    shown.clubData = { playCricket };
  }
  // Everybody can see who has which post in the club, but not which rights they have.
  const { title, roleRef } = address.clubAccesses ?? {};
  if (title || roleRef) {
    shown.clubAccesses = { title, roleRef };
  }
  return shown;
}
