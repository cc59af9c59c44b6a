import {
  ageGroupOf,
  isLive,
  isSectionTreasurer,
  managesAny,
  managesNow,
  relativeIds,
  withLabelsBelow,
} from './members';
import { isTreasurer, seesAllDetails } from './rights';
import type { Contact, ContactAddress, ContactLabel } from './wire/contacts';

/**
 * A record as the server keeps it. No reply and no push takes one: only what says who may see what of it makes one that
 * can be sent.
 */
export type Unseen<Record extends { unseen?: never }> = Omit<Record, 'unseen'> & { unseen: true };

/** How much one member is told of another. */
export interface Sight {
  /** Addresses, phone numbers, and what the club notes. */
  details: boolean;
  /** Date of birth, gender and occupation. Others only learn whether somebody is under 18. */
  personal: boolean;
}

const privateFields = [
  'phoneNumber',
  'networkLogins',
  'notificationSettings',
  'registrationOptions',
] as const satisfies (keyof Contact)[];

/** Oneself and one's kin. An aunt who doesn't answer for a child sees no more of it than others. */
export function familyOf(me: Unseen<Contact>): ReadonlySet<number> {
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
export function sightOf(
  me: Unseen<Contact>,
  labels: ReadonlyMap<number, ContactLabel>,
): (contact: Unseen<Contact>) => Sight {
  const { addressLabels } = me;
  const family = familyOf(me);
  const managed = managesNow(addressLabels, labels);
  const kept = addressLabels.filter((place) => isSectionTreasurer({ addressLabels: [place] }, labels));
  const pickedFrom = [...managed].map((id) => labels.get(id)?.parentSectionContactLabelId ?? 0);
  const sections = [...kept.map((place) => place.contactLabelId), ...pickedFrom].filter((id) => id > 0);
  const near = sections.length ? withLabelsBelow(sections, labels) : new Set<number>();
  return (contact) => {
    if (family.has(contact.userAccountId)) return { details: true, personal: true };
    if (seesAllDetails(me)) return { details: true, personal: true };
    const places = contact.addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    // Who waits to be let in hopes for a team.
    const hoped = Number(contact.address.waitingData?.groupToJoin ?? 0);
    if (hoped) places.push(hoped);
    const details = managesAny(managed, places, labels);
    return { details, personal: details || isTreasurer(me) || places.some((id) => near.has(id)) };
  };
}

/** A member as somebody may know them. */
export function shownWith(
  { details, personal }: Sight,
  { unseen, ...contact }: Unseen<Contact> | Contact,
): Contact {
  void unseen;
  const known = details ? contact : withoutDetails(contact);
  if (personal) return known;
  return { ...known, dob: null, gender: '', occupation: '', ageGroup: ageGroupOf(contact) };
}

/** Enough to list, name and reach them in the app. */
function withoutDetails(contact: Contact): Contact {
  const { address, brivelSettings } = contact;
  const shown: Contact = { ...contact, email: '', mobiles: [], address: shownAddress(address) };
  if (brivelSettings) shown.brivelSettings = null;
  for (const field of privateFields) delete shown[field];
  return shown;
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
  if (address.position) shown.position = address.position;
  if (address.photoPermission !== undefined) shown.photoPermission = address.photoPermission;
  if (address.publicationConsent !== undefined) shown.publicationConsent = address.publicationConsent;
  if (address.waitingData) shown.waitingData = {};
  // Scorecards name players by it, and team mates read how their season goes.
  const { playCricket } = address.clubData ?? {};
  if (playCricket) shown.clubData = { playCricket };
  // Everybody may know whom to turn to, and nobody what they may do.
  const { title, roleRef } = address.clubAccesses ?? {};
  if (title || roleRef) shown.clubAccesses = { title, roleRef };
  return shown;
}
