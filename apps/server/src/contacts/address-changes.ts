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
 * Changes what the club stores about a member, as far as the signed-in person may do so. Returns false if they may change
 * none of the requested fields.
 */
export function changeAddress(
  session: Session,
  profile: MemberProfile,
  requested: WithUntrustedIds<Partial<ContactAddress>>,
  sendConfirmationEmail = false,
): boolean {
  const { member, contact } = profile;
  const fields = selectAllowedFields(session, profile, requested);
  const change: AddressChange = { session, member, contact, requested, fields };

  keepRefusalsOfParents(change);
  refuseToLimitLastAdministrator(change);
  setPayer(change);
  setPaymentAgreement(change);
  keepPaymentMethod(change);
  keepMedicalMark(change);
  addMessageFromWaitingRoom(change);
  storeWhoAccepted(change);

  const decision = readDecision(change);
  applyDecision(change, decision);
  storeAddressFields(session, member, fields);
  copyPaymentRights(change);
  announceDecision(session, member, decision, sendConfirmationEmail);
  return Object.keys(fields).length > 0;
}

function selectAllowedFields(
  session: Session,
  { member, contact, view }: MemberProfile,
  requested: WithUntrustedIds<Partial<ContactAddress>>,
): Partial<ContactAddress> {
  const { rights, pass } = session;
  const isFamily = session.canActFor(contact.userAccountId);
  const isManager = !session.member.waiting && view.canManageMember(contact);

  const canWrite = (writer: keyof Rights | 'family' | 'manager' | 'profile'): boolean => {
    switch (writer) {
      case 'family':
        return isFamily || rights.canSeeAllDetails;
      case 'profile':
        return isFamily || (isManager && view.canSeeDetails(contact));
      case 'manager':
        return isManager && (rights.canSetUpClub || !isOfficer(session, member));
      case 'canSetUpClub':
        // With a pass, somebody uses the app as another member. They can’t give rights to people then.
        return rights.canSetUpClub && !pass;
      default:
        return rights[writer];
    }
  };
  return allowedChanges(requested, addressWriters, canWrite);
}

/** If photos or publication were refused for a child, the child can't allow them again. Only the parents can. */
function keepRefusalsOfParents({ session, member, contact, fields }: AddressChange): void {
  if (!isChildsOwnChange(session, member)) return;

  const { photoPermission, publicationConsent } = contact.address;
  const hasRefusedPhotos = photoPermission === false;
  const isRefused = {
    photoPermission: hasRefusedPhotos,
    // Consent to publication would allow photos, too.
    publicationConsent: hasRefusedPhotos || publicationConsent === false,
  };
  const refusedFields = (['photoPermission', 'publicationConsent'] as const).filter(
    (field) => isRefused[field] && fields[field] && !contact.address[field],
  );
  for (const field of refusedFields) {
    delete fields[field];
  }

  // The app may send the whole profile with an outdated consent. So only refuse the request if it changes nothing else.
  const isNothingLeft = refusedFields.length > 0 && !Object.keys(fields).length;
  refuseUnless(!isNothingLeft, 'Only your parent or guardian can change this “No”. Please ask them.');
}

function refuseToLimitLastAdministrator({ session, contact, fields }: AddressChange): void {
  const losesAdministratorRights = !!fields.clubAccesses?.access?.noClubAdmin;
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
  const { session, contact, requested, fields } = change;
  const { userId } = session;
  const payerId = requested.autoPayerId;
  const startsPaying = matchesId(payerId, userId);
  const stopsPaying = payerId !== undefined && isMissingId(payerId) && contact.address.autoPayerId === userId;
  if (startsPaying) {
    refuseSecondPayer(change);
  }

  const isFamily = session.canActFor(contact.userAccountId);
  if (isFamily && startsPaying) {
    fields.autoPayerId = userId;
  } else if (isFamily && stopsPaying) {
    fields.autoPayerId = 0;
  } else if (fields.autoPayerId && !isMissingId(payerId)) {
    fields.autoPayerId = openMember(session, payerId, 'see').userAccountId;
  }
}

/** If one parent pays for a child already, the other parent can’t take over. */
function refuseSecondPayer({ session, member, fields }: AddressChange): void {
  const { world, club, userId } = session;
  const paysForThemselves = member.userAccountId === userId;
  const canNameAnyPayer = !!fields.autoPayerId;
  if (paysForThemselves || canNameAnyPayer) return;

  const agreement = monthlyPaymentRules(world, club)?.agreementFor(member.userAccountId);
  const hasOtherPayer = !!agreement?.limit && agreement.payerId !== userId;
  refuseUnless(!hasOtherPayer, 'Somebody else already pays for this member');
}

/** Sets how much may be taken each month. Only the payers themselves can agree to an amount. */
function setPaymentAgreement({ session, contact, requested, fields }: AddressChange): void {
  const { autoPayerId: previousPayerId } = contact.address;
  const payerId = fields.autoPayerId ?? previousPayerId;
  if (payerId !== previousPayerId) {
    fields.autoPayAgreed = null;
  }

  const { autoPayAgreed } = requested;
  const isPayer = matchesId(requested.autoPayerId, session.userId) && !session.pass;
  const canAgree = isPayer && session.canActFor(contact.userAccountId);
  if (canAgree && autoPayAgreed && isValidPrice(autoPayAgreed.upTo)) {
    fields.autoPayAgreed = autoPayAgreed;
  }
}

/** Administrators may change the club’s own data about a member, but not how the member pays. */
function keepPaymentMethod({ contact, fields }: AddressChange): void {
  if (!fields.clubData) return;

  const { clubData } = contact.address;
  fields.clubData = { ...clubData, ...fields.clubData, autoPay: clubData?.autoPay };
}

/** Nobody can remove the mark that there is medical information about a member, because first aiders rely on it. */
function keepMedicalMark({ fields }: AddressChange): void {
  if (!fields.hasMedicalData) {
    delete fields.hasMedicalData;
  }
}

/** People in the waiting room may write a message to the club, but change nothing else about their registration. */
function addMessageFromWaitingRoom({ contact, requested, fields }: AddressChange): void {
  const message = requested.waitingData?.message;
  if (!fields.waitingData && isWaiting(contact) && message !== undefined) {
    fields.waitingData = { ...contact.address.waitingData, message };
  }
}

/** Stores who has accepted the member. This is always the signed-in person, even if the request names somebody else. */
function storeWhoAccepted({ session, fields }: AddressChange): void {
  if (fields.acceptedById) {
    fields.acceptedById = session.userId;
  }
}

/** Copies the member’s rights to the club’s money into their record, where the server checks them. */
function copyPaymentRights({ member, fields }: AddressChange): void {
  if (!fields.clubAccesses) return;

  const { isTreasurer, noPayments } = fields.clubAccesses.access ?? {};
  member.isTreasurer = !!isTreasurer;
  member.noPayments = !!noPayments;
}
