import { isWaiting } from '@common/members';
import { isValidPrice } from '@common/money';
import type { Rights } from '@common/rights';
import type { ServerOnly } from '@common/visibility';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import { addressWriters } from '@common/writers';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { monthlyPaymentRules } from '../payments/accounts/monthly-payment';
import { isMissingId, matchesId } from '../record-access';
import { isChildsOwnChange } from '../registration/protective-answers';
import type { Member } from '../world';
import { allowedChanges } from '../writing';
import { announceChangedRights } from './administrator-letters';
import { isLastAdministrator } from './administrators';
import { isOfficer, member as openMember } from './record-access';
import type { MemberView } from './records';
import { type AddressChange, storeAddressFields } from './stored-address';
import { announceDecision, applyDecision, readDecision } from './waiting-room';

/** The member whose profile is being changed, and a view of what the signed-in person may see of the club. */
export interface MemberProfile {
  member: Member;
  contact: ServerOnly<Contact>;
  view: MemberView;
}

/**
 * Changes what the club stores about a member. Leaves out the fields that the signed-in person may not change, and
 * returns false if no field remains.
 */
export function changeAddress(
  session: Session,
  profile: MemberProfile,
  requested: WithUntrustedIds<Partial<ContactAddress>>,
  sendConfirmationEmail = false,
): boolean {
  const { member, contact } = profile;
  const allowedFields = selectAllowedFields(session, profile, requested);
  const change: AddressChange = { session, member, contact, requested, allowedFields };

  keepRefusalsOfParents(change);
  refuseToLimitLastAdministrator(change);
  setPayer(change);
  setPaymentAgreement(change);
  keepPaymentMethod(change);
  forbidRemovingMedicalMark(change);
  addMessageFromWaitingRoom(change);
  storeWhoAccepted(change);

  const decision = readDecision(change);
  applyDecision(change, decision);
  storeAddressFields(session, member, allowedFields);
  copyPaymentRights(change);
  announceChangedRights(session, contact, {
    ...contact,
    address: { ...contact.address, ...allowedFields },
  });
  announceDecision(session, member, decision, sendConfirmationEmail);
  return Object.keys(allowedFields).length > 0;
}

function selectAllowedFields(
  session: Session,
  { member, contact, view }: MemberProfile,
  requested: WithUntrustedIds<Partial<ContactAddress>>,
): Partial<ContactAddress> {
  const { rights, pass } = session;
  const isFamily = session.canActFor(contact.userAccountId);
  const isManager = !session.member.waiting && view.canManageMember(contact);
  const isSignedIn = !pass;

  const canWrite = (requiredRight: keyof Rights | 'family' | 'manager' | 'notes' | 'profile'): boolean => {
    switch (requiredRight) {
      case 'family':
        return isFamily || rights.canEditAllDetails;
      case 'profile':
        return isFamily || (isManager && view.canSeeDetails(contact));
      case 'manager':
        return isManager && (rights.canSetUpClub || !isOfficer(session, member));
      case 'notes':
        // Otherwise, somebody could replace notes that they can’t read.
        return canWrite('manager') && view.canReadNotes(contact);
      case 'canSetUpClub':
        // People who have opened the app with a link aren’t signed in, and can’t give rights to anybody.
        return rights.canSetUpClub && isSignedIn;
      default:
        return rights[requiredRight];
    }
  };
  return allowedChanges(requested, addressWriters, canWrite);
}

/**
 * A child can’t undo a refusal of photos or publication, or join a fitness league again from which a guardian has removed
 * it. Only the child’s parents can.
 */
function keepRefusalsOfParents({ session, member, contact, allowedFields }: AddressChange): void {
  if (!isChildsOwnChange(session, member)) return;

  const { photoPermission, publicationConsent } = contact.address;
  const hasRefusedPhotos = photoPermission === false;
  const isRefused = {
    photoPermission: hasRefusedPhotos,
    // Publication includes photos, so a refusal of photos is also a refusal of publication.
    publicationConsent: hasRefusedPhotos || publicationConsent === false,
  };
  const consentNames = ['photoPermission', 'publicationConsent'] as const;
  const forbiddenConsents = consentNames.filter((name) => {
    const isNewlyGiven = !!allowedFields[name] && !contact.address[name];
    return isRefused[name] && isNewlyGiven;
  });
  const { fitnessLeagueOptIn = 0, fitnessLeagueOptOut = 0 } = contact.address;
  const isKeptOutOfLeague = fitnessLeagueOptIn < 1 && fitnessLeagueOptOut > 0;
  const leagueNames = (['fitnessLeagueOptIn', 'fitnessLeagueOptOut'] as const).filter(
    (name) => isKeptOutOfLeague && allowedFields[name] !== undefined,
  );
  const forbiddenNames = [...forbiddenConsents, ...leagueNames];
  for (const name of forbiddenNames) {
    delete allowedFields[name];
  }

  // The app sometimes sends the whole profile, and the consents in it may be outdated. So only refuse the request if it
  // changes nothing else.
  const changesNothingElse = forbiddenNames.length > 0 && !Object.keys(allowedFields).length;
  refuseUnless(!changesNothingElse, 'Only your parent or guardian can change this “No”. Please ask them.');
}

function refuseToLimitLastAdministrator({ session, contact, allowedFields }: AddressChange): void {
  const losesAdministratorRights = !!allowedFields.clubAccesses?.access?.noClubAdmin;
  refuseUnless(
    !losesAdministratorRights || !isLastAdministrator(session, contact.userAccountId),
    'A club needs an administrator. Make somebody else one first.',
  );
}

/**
 * Sets who pays for the member each month. Everybody may start and stop paying for themselves and their children. Only
 * people who can edit the club’s products may name somebody else.
 */
function setPayer(change: AddressChange): void {
  const { session, contact, requested, allowedFields } = change;
  const { userId } = session;
  const payerId = requested.autoPayerId;
  const startsPaying = matchesId(payerId, userId);
  const stopsPaying = payerId !== undefined && isMissingId(payerId) && contact.address.autoPayerId === userId;
  if (startsPaying) {
    refuseSecondPayer(change);
  }

  const isFamily = session.canActFor(contact.userAccountId);
  const namesOtherPayer = !!allowedFields.autoPayerId && !isMissingId(payerId);
  if (isFamily && startsPaying) {
    allowedFields.autoPayerId = userId;
  } else if (isFamily && stopsPaying) {
    allowedFields.autoPayerId = 0;
  } else if (namesOtherPayer) {
    allowedFields.autoPayerId = openMember(session, payerId, 'see').userAccountId;
  }
}

/** If one parent pays for a child already, the other parent can’t take over. */
function refuseSecondPayer({ session, member, allowedFields }: AddressChange): void {
  const { world, club, userId } = session;
  const paysForThemselves = member.userAccountId === userId;
  const canNameAnyPayer = !!allowedFields.autoPayerId;
  if (paysForThemselves || canNameAnyPayer) return;

  const agreement = monthlyPaymentRules(world, club)?.agreementFor(member.userAccountId);
  const hasOtherPayer = !!agreement?.limit && agreement.payerId !== userId;
  refuseUnless(!hasOtherPayer, 'Somebody else already pays for this member');
}

/** Sets how much the club may take from the payer each month. Only the payer can agree to an amount. */
function setPaymentAgreement({ session, contact, requested, allowedFields }: AddressChange): void {
  const { autoPayerId: previousPayerId } = contact.address;
  const payerId = allowedFields.autoPayerId ?? previousPayerId;
  if (payerId !== previousPayerId) {
    allowedFields.autoPayAgreed = null;
  }

  const { autoPayAgreed } = requested;
  const isPayer = matchesId(requested.autoPayerId, session.userId) && !session.pass;
  const canAgree = isPayer && session.canActFor(contact.userAccountId);
  if (canAgree && autoPayAgreed && isValidPrice(autoPayAgreed.upTo)) {
    allowedFields.autoPayAgreed = autoPayAgreed;
  }
}

/** Administrators may change the club’s own data about a member, but not how the member pays. */
function keepPaymentMethod({ contact, allowedFields }: AddressChange): void {
  if (!allowedFields.clubData) return;

  const { clubData } = contact.address;
  allowedFields.clubData = { ...clubData, ...allowedFields.clubData, autoPay: clubData?.autoPay };
}

/** Nobody can remove the mark that there is medical information about a member, because first aiders rely on it. */
function forbidRemovingMedicalMark({ allowedFields }: AddressChange): void {
  const isMarkRemoved = !allowedFields.hasMedicalData;
  if (isMarkRemoved) {
    delete allowedFields.hasMedicalData;
  }
}

/** People in the waiting room may write a message to the club, but change nothing else about their registration. */
function addMessageFromWaitingRoom({ contact, requested, allowedFields }: AddressChange): void {
  const message = requested.waitingData?.message;
  const mayOnlyWriteMessage = isWaiting(contact) && !allowedFields.waitingData;
  if (mayOnlyWriteMessage && message !== undefined) {
    allowedFields.waitingData = { ...contact.address.waitingData, message };
  }
}

/** Stores who has accepted the member. This is always the signed-in person, even if the request names somebody else. */
function storeWhoAccepted({ session, allowedFields }: AddressChange): void {
  if (allowedFields.acceptedById) {
    allowedFields.acceptedById = session.userId;
  }
}

/** Copies the member’s rights to the club’s money from the profile to the `Member`, where the server checks them. */
function copyPaymentRights({ member, allowedFields }: AddressChange): void {
  if (!allowedFields.clubAccesses) return;

  const { isTreasurer, noPayments } = allowedFields.clubAccesses.access ?? {};
  member.isTreasurer = !!isTreasurer;
  member.noPayments = !!noPayments;
}
