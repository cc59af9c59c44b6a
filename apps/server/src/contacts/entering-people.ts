import { countryByCode } from '@common/countries';
import { isInCurrentSeason, isLive, parsePosition, relativeIds } from '@common/members';
import { simplifiedName } from '@common/same-person';
import type { ContactAddress, InvitationReply, NewContact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { type HandlerRequest, refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { inviteMember } from '../members-center/invitation';
import {
  findNotesAboutRemoved,
  findRemovedAdults,
  isBroughtBackByCoach,
  refuseToBringBack,
} from '../protection/removed-people';
import { isMissingId, matchesId } from '../record-access';
import { storeTextAnswer } from '../registration/questions';
import { plainPhoneNumber } from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { withoutAddress } from './entered-people';
import { putOnTeam } from './joining-team';
import { connectGuardian, findPlace, type PlaceInClub } from './place-in-club';
import { team as openTeam } from './record-access';
import { labelsOf, MemberView, rolesOf } from './records';
import { refuseUnlessCanGiveRole } from './roles';
import {
  addressFieldsFromFormerMembership,
  directoryOf,
  findFormerRecord,
  formerGuardianIdsOf,
  restoreFirstJoined,
} from './state';

type InviteRequest = HandlerRequest<'inviteUser'>;

/** Adds a new person to the club, and invites them. If this isn’t possible, the reply says why. */
export function enterPerson(request: InviteRequest, session: Session): InvitationReply {
  const { world, club } = session;
  const team = isMissingId(request.contactLabelId)
    ? undefined
    : openTeam(session, request.contactLabelId, 'manage');
  refuseUnless(team || session.rights.canManageMembers, 'You can’t invite people here');
  refuseUnless(request.firstName?.trim(), 'A member needs a name');
  const role = rolesOf(world, club).find(({ clubRoleId }) => matchesId(request.clubRoleId, clubRoleId));
  refuseUnlessCanGiveRole(session, role?.name);

  const accountWithAddress = findAccount(session, request);
  const place = findPlace(session, request, accountWithAddress);
  const refusal = explainMissingPlace(session, place);
  if (refusal) return { message: refusal };

  const removedAdultIds = findRemovedAdults(session, request, accountWithAddress);
  refuseToBringBack(session, removedAdultIds, team ? [team.teamId] : []);
  const removedAdult = findNotesAboutRemoved(session, removedAdultIds);
  if (removedAdult && !request.isReturnConfirmed) return { removedAdult };

  const isBackThroughCoach = isBroughtBackByCoach(session, removedAdultIds);
  const existingAccount = place.kind === 'owner' ? accountWithAddress : undefined;
  const isUnknownPerson = !!existingAccount && wasOnlyTypedByFormerClubs(session, existingAccount);
  const member = addMember(session, request, place, existingAccount, isUnknownPerson);
  member.isBackThroughCoach = isBackThroughCoach;
  if (role && team) {
    putOnTeam(world, member, team.teamId, role);
  } else if (!team && role?.name !== 'Guardian') {
    addToRegistrationGroup(world, member);
  }
  if (place.kind === 'dependant' && place.member) {
    connectGuardian(session, member, place.member);
  }
  const isInvited = !request.delayInvite && !!inviteMember(session, member.userAccountId);
  storeNewAddress(session, member, request, isInvited, isUnknownPerson);
  for (const answer of request.registrationOptionValues ?? []) {
    const { clubRegistrationOptionId, registrationOptionValue } = answer;
    const { textValue } = registrationOptionValue;
    storeTextAnswer(session, clubRegistrationOptionId, member.userAccountId, textValue, isUnknownPerson);
  }
  return { contact: new MemberView(session).member(member) };
}

/** Finds the account with the email address or phone number of a new member. */
function findAccount(
  { world }: Session,
  { email = '', mobileNumber = '' }: WithUntrustedIds<NewContact>,
  excludedAccount?: Account,
): Account | undefined {
  const searchedEmail = email.trim().toLowerCase();
  const searchedNumber = plainPhoneNumber(mobileNumber);
  return [...world.accounts.values()].find((account) => {
    const hasEmail = !!searchedEmail && account.email.toLowerCase() === searchedEmail;
    const hasNumber =
      !!searchedNumber && account.mobiles.some(({ number }) => plainPhoneNumber(number) === searchedNumber);
    return account !== excludedAccount && (hasEmail || hasNumber);
  });
}

/**
 * Whether an account was only created by clubs that have since removed the person, for example after importing a wrong
 * list.
 */
function wasOnlyTypedByFormerClubs({ world }: Session, { userAccountId, registered }: Account): boolean {
  const hasSignedUp = registered !== -1;
  const isInAnyClub = world.clubsOf(userAccountId).length > 0;
  if (hasSignedUp || isInAnyClub) return false;

  const formerContacts = [...directoryOf(world).formerMembers.values()].flatMap(
    (formerMembers) => formerMembers.get(userAccountId) ?? [],
  );
  const hadGuardian = formerContacts.some(
    ({ guardians, addressBookId }) => relativeIds(guardians, addressBookId).length > 0,
  );
  return !hadGuardian;
}

/** Says why somebody isn’t added to the club. */
function explainMissingPlace({ world, club }: Session, { kind, member }: PlaceInClub): string | undefined {
  if (kind === 'taken') return 'Another member has this email address or phone number';
  if (kind !== 'known' || !member) return undefined;

  const { firstName } = world.personIn(club, member.userAccountId) as Account;
  return `${firstName} is ${member.waiting ? 'waiting to be let in' : 'already part of this club'}`;
}

/** Adds somebody to the club. If they have no account yet, they get one. */
function addMember(
  session: Session,
  request: InviteRequest,
  { kind, member: addressOwner }: PlaceInClub,
  existingAccount: Account | undefined,
  isUnknownPerson: boolean,
): Member {
  const { world, club, clubRecord } = session;
  if (existingAccount && isUnknownPerson) {
    replaceOutdatedDetails(session, request, existingAccount);
  }
  const fields = { ...readAccountFields(request), ...countryOfClub(clubRecord) };
  const account = existingAccount ?? world.addAccount(kind === 'owner' ? fields : withoutAddress(fields));
  const guardianIds = kind === 'dependant' && addressOwner ? [addressOwner.userAccountId] : [];
  const namedGuardianIds = [...formerGuardianIdsOf(world, club, account), ...guardianIds];
  const member = world.joinClub(club, account.userAccountId, { namedGuardianIds });
  if (existingAccount || kind === 'shared') {
    member.detailsTypedByClub = createClubsOwnRecord(clubRecord, account.userAccountId, request);
  }
  restoreFirstJoined(world, member);
  return member;
}

/** If only a person’s former clubs have filled in the account, replaces their details with those from this club. */
function replaceOutdatedDetails(session: Session, request: InviteRequest, account: Account): void {
  const isUsedByOther = !!findAccount(session, request, account);
  if (!isUsedByOther) {
    Object.assign(account, readAccountFields(request));
  }
}

/** New members get the club’s country, because most of them live there. */
function countryOfClub({ countryCode }: Pick<ClubRecord, 'countryCode'>) {
  const { id = 0, name = '' } = countryByCode(countryCode) ?? {};
  return { countryId: id, countryName: name };
}

/** Creates the club’s own record of somebody who already has an account. It contains only what the club typed. */
const createClubsOwnRecord = (
  clubRecord: Pick<ClubRecord, 'countryCode'>,
  userAccountId: number,
  request: InviteRequest,
): Account => ({
  ...readAccountFields(request),
  ...countryOfClub(clubRecord),
  timezoneOffset: 0,
  portraitSource: '',
  hasProfileImage: false,
  userAccountId,
  edited: Date.now(),
});

function readAccountFields(request: InviteRequest) {
  const { firstName = '', lastName = '', email = '', dob = '', gender = '', occupation = '' } = request;
  const { mobileNumber } = request;
  const mobiles = mobileNumber ? [{ number: mobileNumber, mobileVerified: false }] : [];
  const neverSignedIn = { registered: -1, lastActive: -1 };
  return { firstName, lastName, email, dob, gender, occupation, mobiles, ...neverSignedIn };
}

/** Adds a member without a team to the group for new registrations, so that the club’s lists contain them. */
function addToRegistrationGroup(world: World, member: Member): void {
  const registrationGroup = labelsOf(world, member.club).find((label) => {
    const isGroup = !label.displayTeam && !label.displayAddressBook;
    return label.displayRegistration && isGroup && isLive(label) && isInCurrentSeason(label);
  });
  const playerRole = rolesOf(world, member.club).find(({ isPlayer }) => isPlayer);
  if (registrationGroup && playerRole) {
    putOnTeam(world, member, registrationGroup.contactLabelId, playerRole);
  }
}

/**
 * Stores the address and notes that the club has entered about a new member. For members who have come back, the earlier
 * notes are still there, and consents that they refused before stay refused.
 */
function storeNewAddress(
  { world, club }: Session,
  { addressId, userAccountId }: Member,
  request: InviteRequest,
  isInvited: boolean,
  isUnknownPerson: boolean,
): void {
  const { address = {} } = request;
  const earlierNotes = findEarlierNotes(world, club, userAccountId, request) ?? '';
  const newNotes = address.notes?.trim() ?? '';
  // Last season’s list contains the same notes.
  const hasSameNotes = `\n${earlierNotes}\n`.includes(`\n${newNotes}\n`);
  const notes = hasSameNotes ? earlierNotes : [earlierNotes, newNotes].filter(Boolean).join('\n');
  const now = Date.now();
  const earlierFields = isUnknownPerson ? {} : addressFieldsFromFormerMembership(world, club, userAccountId);
  directoryOf(world).addresses.set(addressId, {
    ...earlierFields,
    ...selectPostalFields({ ...address, notes }),
    position: parsePosition(address.position),
    invitationDateTimestamp: isInvited ? now : -1,
    inactive: address.inactive === true ? now : -1,
    contactAccount: true,
  });
}

/**
 * The club’s notes about a member who comes back. If nobody has ever used the account, it may have belonged to somebody else
 * with the same address.
 */
function findEarlierNotes(
  world: World,
  club: string,
  userAccountId: number,
  { firstName = '', lastName = '' }: InviteRequest,
): string | undefined {
  const account = world.accounts.get(userAccountId);
  const formerRecord = account && findFormerRecord(world, club, account);
  const wasUsed = !!account && account.registered !== -1;
  const isSameName =
    !!formerRecord && simplifiedName(formerRecord) === simplifiedName({ firstName, lastName });
  return wasUsed || isSameName ? formerRecord?.address.notes : undefined;
}

/** The postal address and notes of a new member. Fields that would give them rights are left out. */
function selectPostalFields(address: NonNullable<InviteRequest['address']>): Partial<ContactAddress> {
  const { address1, address2, address3, city, state, postCode, notes } = address;
  const fields = { address1, address2, address3, city, state, postCode, notes };
  return Object.fromEntries(Object.entries(fields).filter(([, text]) => text));
}
