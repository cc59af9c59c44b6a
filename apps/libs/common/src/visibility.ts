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
 * A record as the server keeps it. No reply and no push takes one: only what says who may see what of it makes one that
 * can be sent.
 */
export type ServerOnly<Record extends { unseen?: never }> = Omit<Record, 'unseen'> & { unseen: true };

/** How much one member is told of another. */
export interface Visibility {
  /** Addresses, phone numbers, and what the club notes. */
  details: boolean;
  /** Date of birth, gender and occupation. Others only learn whether somebody is under 18. */
  personal: boolean;
  /** Who pays for them every month, and how much at most: else it looks as if they owed that by hand. */
  money: boolean;
}

export const EVERYTHING_VISIBLE: Visibility = { details: true, personal: true, money: true };
export const NOTHING_VISIBLE: Visibility = { details: false, personal: false, money: false };

const privateFields = [
  'phoneNumber',
  'networkLogins',
  'notificationSettings',
  'registrationOptions',
] as const satisfies (keyof Contact)[];

/** Oneself and one's kin. An aunt who doesn't answer for a child sees no more of it than others. */
export function familyOf(me: ServerOnly<Contact>): ReadonlySet<number> {
  const { userAccountId, addressBookId, dependants, guardians } = me;
  const kin = [dependants, guardians].flatMap((relations) =>
    relativeIds(relations, addressBookId).filter((id) => relations[addressBookId]?.[id]?.guardian),
  );
  return new Set([userAccountId, ...kin]);
}

/**
 * What a member is told of the others in a club: everything of their family and of those on teams that they manage,
 * administrators of everybody. Treasurers also need ages, those of a section in their section, and so do managers for
 * players whom they pick from other teams of their section.
 */
export function visibilityFor(
  me: ServerOnly<Contact>,
  labels: ReadonlyMap<number, ContactLabel>,
): (contact: ServerOnly<Contact>) => Visibility {
  const { addressLabels } = me;
  const family = familyOf(me);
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
    // Who waits to be let in hopes for a team.
    const hoped = Number(contact.address.waitingData?.groupToJoin ?? 0);
    if (hoped) {
      places.push(hoped);
    }
    const details = managesAnyLabel(managed, places, labels);
    return {
      details,
      personal: details || isTreasurer(me) || places.some((id) => near.has(id)),
      money: details || canManagePayments(me) || places.some((id) => booked.has(id)),
    };
  };
}

/** A member as somebody may know them. */
export function visibleContact(
  { details, personal, money }: Visibility,
  { unseen, ...contact }: ServerOnly<Contact> | Contact,
): Contact {
  void unseen;
  const known = details ? contact : withoutDetails(contact, money);
  if (personal) return known;
  return { ...known, dob: null, gender: '', occupation: '', ageGroup: ageGroupOf(contact) };
}

/** Enough to list, name and reach them in the app. */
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
  // Scorecards name players by it, and team mates read how their season goes.
  const { playCricket } = address.clubData ?? {};
  if (playCricket) {
    shown.clubData = { playCricket };
  }
  // Everybody may know whom to turn to, and nobody what they may do.
  const { title, roleRef } = address.clubAccesses ?? {};
  if (title || roleRef) {
    shown.clubAccesses = { title, roleRef };
  }
  return shown;
}
