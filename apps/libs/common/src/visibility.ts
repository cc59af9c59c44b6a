import {
  ageGroupOf,
  currentManagerLabelIds,
  isLive,
  isSectionTreasurer,
  managesAnyLabel,
  relativeIds,
  withDescendantLabels,
} from './members';
import { canManagePayments, canSeeAllDetails, isTreasurer, publicClubAccesses } from './rights';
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
   * Who pays for a member each month, and the limit for that. Without this data, it looks as if the member had to pay
   * by hand.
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
export function familyMemberIds(member: ServerOnly<Contact>): ReadonlySet<number> {
  const { userAccountId, addressBookId, dependants, guardians } = member;
  const guardianships = [dependants, guardians].flatMap((relations) =>
    relativeIds(relations, addressBookId).filter((id) => relations[addressBookId]?.[id]?.guardian),
  );
  return new Set([userAccountId, ...guardianships]);
}

/**
 * Returns a function that says how much a member can see of another one. Members see everything about their family and
 * the teams that they manage, and administrators about everybody. Treasurers and managers also see the ages in their
 * section.
 */
export function visibilityFor(
  me: ServerOnly<Contact>,
  labels: ReadonlyMap<number, ContactLabel>,
): (contact: ServerOnly<Contact>) => Visibility {
  const familyIds = familyMemberIds(me);
  const managedIds = currentManagerLabelIds(me.addressLabels, labels);
  const treasurerIds = me.addressLabels
    .filter((place) => isSectionTreasurer({ addressLabels: [place] }, labels))
    .map((place) => place.contactLabelId);
  const labelsWithPayments = withDescendantLabels(treasurerIds, labels);

  // Managers pick players from other teams of their section.
  const managedSectionIds = [...managedIds].map((id) => labels.get(id)?.parentSectionContactLabelId ?? 0);
  const sectionIds = [...treasurerIds, ...managedSectionIds].filter((id) => id > 0);
  const labelsWithPersonalData = withDescendantLabels(sectionIds, labels);

  return (contact) => {
    if (familyIds.has(contact.userAccountId) || canSeeAllDetails(me)) return EVERYTHING_VISIBLE;

    const labelIds = currentOrRequestedLabelIds(contact);
    const details = managesAnyLabel(managedIds, labelIds, labels);
    return {
      details,
      personalData: details || isTreasurer(me) || labelIds.some((id) => labelsWithPersonalData.has(id)),
      monthlyPayments: details || canManagePayments(me) || labelIds.some((id) => labelsWithPayments.has(id)),
    };
  };
}

/** The labels that a member is on. People who are waiting to be accepted may have chosen a team. */
function currentOrRequestedLabelIds(contact: ServerOnly<Contact>): number[] {
  const labelIds = contact.addressLabels.filter(isLive).map((place) => place.contactLabelId);
  const requestedId = Number(contact.address.waitingData?.groupToJoin ?? 0);
  return requestedId ? [...labelIds, requestedId] : labelIds;
}

/** A member's record with only what somebody else may see of it. */
export function visibleContact(
  visibility: Visibility,
  { unseen, ...contact }: ServerOnly<Contact> | Contact,
): Contact {
  void unseen;
  const visible = visibility.details ? contact : withoutDetails(contact, visibility.monthlyPayments);
  if (visibility.personalData) return visible;
  return { ...visible, dob: null, gender: '', occupation: '', ageGroup: ageGroupOf(contact) };
}

/** Only what is needed to list members, show their names and contact them in the app. */
function withoutDetails(contact: Contact, showMonthlyPayments: boolean): Contact {
  const address = publicAddress(contact.address);
  if (showMonthlyPayments) {
    Object.assign(address, monthlyPaymentFields(contact.address));
  }

  const visible: Contact = { ...contact, email: '', mobiles: [], address };
  if (contact.brivelSettings) {
    visible.brivelSettings = null;
  }
  for (const field of privateFields) {
    delete visible[field];
  }
  return visible;
}

function monthlyPaymentFields(address: ContactAddress): Partial<ContactAddress> {
  const { autoPayerId, autoPayLimit, autoPayAgreed, clubData } = address;
  const fields: Partial<ContactAddress> = { autoPayerId, autoPayLimit, autoPayAgreed };
  if (clubData?.autoPay) {
    fields.clubData = { playCricket: clubData.playCricket, autoPay: clubData.autoPay };
  }
  return fields;
}

function publicAddress(address: ContactAddress): ContactAddress {
  const visible: ContactAddress = {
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
    visible.position = address.position;
  }
  if (address.photoPermission !== undefined) {
    visible.photoPermission = address.photoPermission;
  }
  if (address.publicationConsent !== undefined) {
    visible.publicationConsent = address.publicationConsent;
  }
  if (address.waitingData) {
    visible.waitingData = {};
  }
  // Scorecards identify players by this id, and team mates see how each other's season is going.
  const { playCricket } = address.clubData ?? {};
  if (playCricket) {
    visible.clubData = { playCricket };
  }
  const { clubAccesses } = address;
  if (clubAccesses?.title || clubAccesses?.roleRef) {
    visible.clubAccesses = publicClubAccesses(clubAccesses);
  }
  return visible;
}
