import { countries } from '@common/countries';
import { parsePosition } from '@common/members';
import { mergeChanges } from '@common/merge-changes';
import type {
  BrivelSettings,
  ClubData,
  ProfileFieldsUpdate,
  ProfileUpdate,
  SettingsBefore,
} from '@common/wire/contacts';
import { Refusal, refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import { isEnteredByClub } from '../registration/team-requests';
import { storageOf } from '../shared/storage';
import { checkPassword, mayNeedGuardian, plainPhoneNumber } from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { changeAddress, type MemberProfile } from './address-changes';
import { isLastAdministrator } from './administrators';
import { canSignIn } from './entered-people';
import { moveMember } from './moving-member';
import { openClub, pushToAdministrators } from './opening-club';
import { moveToNewAddress } from './place-in-club';
import { storePersonalDetails } from './profiles';
import { member as openMember } from './record-access';
import { MemberView, pushMember } from './records';
import { canChangeSignIn, changeSignIn, type ConfirmationStatus } from './sign-in-changes';
import { directoryOf } from './state';
import { reportHiddenMember, storeAddressFields } from './stored-address';

function openProfile(session: Session, requestedId: UntrustedId | number): MemberProfile {
  const member = openMember(session, requestedId, 'see');
  const view = new MemberView(session);
  return { member, contact: view.contacts.contactOf(member), view };
}

/**
 * Returns the account if it is the signed-in person’s own. For other members, returns the record that this club may see
 * and change.
 */
export function findEditableAccount({ world, club, userId, pass }: Session, userAccountId: number): Account {
  const isSignedIn = !pass;
  const isOwnAccount = isSignedIn && userAccountId === userId;
  const ownAccount = isOwnAccount ? world.accounts.get(userId) : undefined;
  return ownAccount ?? (world.familyRecordOf(club, userAccountId) as Account);
}

/**
 * Whether the signed-in person may edit a member’s profile. Managers such as coaches may only do so until the member
 * has filled it in.
 */
function canEditProfile(session: Session, { contact, view }: MemberProfile): boolean {
  const isEnteredByClub = contact.address.contactAccount;
  return (
    session.canActFor(contact.userAccountId) ||
    session.rights.canEditAllDetails ||
    (isEnteredByClub && view.canManageMember(contact))
  );
}

/**
 * Whether the signed-in person may change the address or number with which a member signs in. Coaches may not, because
 * they can add any member to their team, and could then take over the account.
 */
const canChangeSignInDetails = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || session.rights.canEditAllDetails;

/** Stores a profile that the app sends as a whole. */
export function saveProfile(update: WithUntrustedIds<ProfileUpdate>, session: Session) {
  const { userId } = session;
  const isOwnProfile =
    isMissingId(update.targetUserAccountId) || matchesId(update.targetUserAccountId, userId);
  refuseUnless(update.firstName.trim(), 'A member needs a name');
  const hasNewPlace = isOwnProfile && openClub(session, update);
  const profile = openProfile(session, update.targetUserAccountId ?? userId);
  const { contact, member } = profile;
  refuseUnless(canEditProfile(session, profile), 'You can’t change this profile');
  const hasNewEmail = update.email.trim().toLowerCase() !== contact.email.toLowerCase();
  if (!hasNewEmail) return storeProfile(session, profile, update, { isOwnProfile, hasNewPlace });

  refuseUnless(
    canChangeSignInDetails(session, contact.userAccountId),
    'Only administrators who can see members’ details can do this',
  );
  const movedMember = isOwnProfile ? undefined : correctAddress(session, member, update);
  if (movedMember) {
    const movedProfile = openProfile(session, movedMember.userAccountId);
    // If the address is that of a child’s guardian, the child has none of its own.
    const email = movedMember.detailsTypedByClub?.email ?? '';
    return storeProfile(session, movedProfile, { ...update, email }, { isOwnProfile, hasNewPlace });
  }

  const otherAccount = findOtherAccount(session, update.email, member);
  if (otherAccount) return moveMembershipToOtherAccount(session, member, otherAccount, update);

  return storeProfile(session, profile, update, { isOwnProfile, hasNewPlace });
}

function storeProfile(
  session: Session,
  profile: MemberProfile,
  update: WithUntrustedIds<ProfileUpdate>,
  { isOwnProfile, hasNewPlace }: { isOwnProfile: boolean; hasNewPlace: boolean },
) {
  const { member } = profile;
  const { userAccountId } = member;
  const account = findEditableAccount(session, userAccountId);
  const edited = Date.now();
  savePersonalDetails(session, member, update);
  const confirmation = changeSignIn(session, account, { email: update.email.trim() });
  account.edited = edited;
  // The address in the request may belong to the person in whose place the club had entered this one.
  if (!hasNewPlace) {
    saveAddress(session, profile, update);
  }

  if (isOwnProfile && !session.pass) {
    // People who fill in their own profile no longer count as entered by the club. With a link, an administrator may be
    // doing it for them.
    storeAddressFields(session, member, { contactAccount: false });
  }
  if (hasNewPlace) {
    pushToAdministrators(session, member);
  }
  return {
    userAccountId,
    ...(isOwnProfile ? { lastEdited: edited } : { targetUserAccountId: userAccountId }),
    ...confirmation,
    contacts: [new MemberView(session).member(member)],
  };
}

/**
 * Corrects the address of somebody who has never opened the club. The club can invite them again at once. Returns the
 * member if they have moved to another account.
 */
function correctAddress(
  session: Session,
  member: Member,
  update: WithUntrustedIds<ProfileUpdate>,
): Member | undefined {
  const { world, pass, rights } = session;
  const { userAccountId, guardianIds } = member;
  const email = update.email.trim();
  const canOpenClub = canSignIn(world, userAccountId) || guardianIds.length > 0;
  const isEntered = isEnteredByClub(world, member) || !canOpenClub;
  const canCorrect =
    !pass &&
    rights.canEditAllDetails &&
    canChangeSignIn(session, findEditableAccount(session, userAccountId));
  if (!email || !isEntered || !canCorrect) return undefined;

  const movedMember = moveToNewAddress(session, member, update, email);
  storeAddressFields(session, movedMember ?? member, { contactAccount: true, invitationDateTimestamp: -1 });
  return movedMember;
}

/**
 * Finds another account with a member’s new email address. If only the club has typed the member’s address, nobody signs in
 * with it, so it may also belong to another account.
 */
function findOtherAccount(
  { world }: Session,
  email: string,
  { userAccountId, detailsTypedByClub }: Member,
): Account | undefined {
  const searchedEmail = email.trim().toLowerCase();
  if (!searchedEmail || detailsTypedByClub) return undefined;

  return [...world.accounts.values()].find(
    (account) => account.email.toLowerCase() === searchedEmail && account.userAccountId !== userAccountId,
  );
}

function savePersonalDetails(
  session: Session,
  member: Member,
  update: WithUntrustedIds<ProfileUpdate>,
): void {
  const { firstName, lastName, gender, dob, occupation, countryId } = update;
  const country = countries.find(({ id }) => matchesId(countryId, id));
  const countryFields = country ? { countryId: country.id, countryName: country.name } : {};
  const details = { firstName, lastName, gender, dob, occupation, ...countryFields };
  storePersonalDetails(session, member, details);
}

function saveAddress(
  session: Session,
  profile: MemberProfile,
  { address }: WithUntrustedIds<ProfileUpdate>,
): void {
  if (!address) return;

  // Another parent may have taken over the payments since the app loaded the profile, so the payer isn’t changed here.
  const changesWithoutPayer: Partial<typeof address> = { ...address };
  delete changesWithoutPayer.autoPayerId;
  delete changesWithoutPayer.autoPayAgreed;
  changeAddress(session, profile, changesWithoutPayer);
}

/**
 * Changes only the fields of a profile that the request contains, such as the phone number. All others stay as they
 * are.
 */
export function changeProfileFields(update: WithUntrustedIds<ProfileFieldsUpdate>, session: Session) {
  const { updateFields: fields } = update;
  const profile = openProfile(session, update.targetUserAccountId);
  const { member, contact, view } = profile;
  const { userAccountId } = contact;
  refuseUnless(
    session.canActFor(userAccountId) || view.canManageMember(contact),
    'You can’t change this profile',
  );

  const account = findEditableAccount(session, userAccountId);
  const confirmation = changePhoneNumbers(session, member, account, fields);
  changePersonalFields(session, member, fields);
  rememberLastClub(session, userAccountId, fields);
  changeAccountSettings(session, profile, account, update);
  account.edited = Date.now();
  changeAddressFields(session, profile, update);
  return {
    userAccountId: session.userId,
    targetUserAccountId: userAccountId,
    ...confirmation,
    contacts: [new MemberView(session).member(member)],
  };
}

type RequestedFields = WithUntrustedIds<ProfileFieldsUpdate>['updateFields'];

/** Changes a member’s phone numbers. Says whether the new number has to be confirmed first. */
function changePhoneNumbers(
  session: Session,
  member: Member,
  account: Account,
  { mobiles }: RequestedFields,
): ConfirmationStatus {
  if (!mobiles) return {};

  // People sign in with their phone number. So changing it needs more rights than changing other fields.
  refuseUnless(canChangeSignInDetails(session, member.userAccountId), 'You can’t change this phone number');
  const newNumbers = new Set(mobiles.map(({ number }) => plainPhoneNumber(number)));
  const isTaken = [...session.world.accounts.values()].some(
    (otherAccount) =>
      otherAccount !== account &&
      otherAccount.mobiles.some(({ number }) => newNumbers.has(plainPhoneNumber(number))),
  );
  // Nobody can sign in with a number that only this club has stored. So another account may have the same number.
  const isOnlyStoredInClub = !!member.detailsTypedByClub;
  refuseUnless(!isTaken || isOnlyStoredInClub, 'Somebody else has this phone number');
  return changeSignIn(session, account, { mobiles });
}

function changePersonalFields(session: Session, member: Member, fields: RequestedFields): void {
  const { firstName, lastName, gender, dob, occupation, portraitSource } = fields;
  const details = { firstName, lastName, gender, dob, occupation };
  const isPortraitRemoved = portraitSource === '';
  if (!isPortraitRemoved) {
    storePersonalDetails(session, member, details);
    return;
  }

  const detailsWithoutPortrait = { ...details, portraitSource, hasProfileImage: false };
  const appliesInAllClubs = storePersonalDetails(session, member, detailsWithoutPortrait);
  const { world } = session;
  const { userAccountId } = member;
  const clubs = appliesInAllClubs ? world.clubsOf(userAccountId).map(({ club }) => club) : [member.club];
  for (const club of clubs) {
    reportHiddenMember(world, club, userAccountId);
  }
  deleteUnusedPortraits(world, userAccountId);
}

/** Deletes the person’s earlier portraits. A club may still show one that it has added itself. */
function deleteUnusedPortraits(world: World, userAccountId: number): void {
  const clubs = world.clubsOf(userAccountId).map(({ club }) => club);
  const people = [
    world.accounts.get(userAccountId),
    ...clubs.map((club) => world.personIn(club, userAccountId)),
  ];
  const visiblePortraits = people.map((person) => person?.portraitSource);
  const storage = storageOf(world);
  for (const path of storage.pathsIn(`users/${userAccountId}`)) {
    if (!visiblePortraits.includes(`/storage/${path}`)) {
      storage.remove(path);
    }
  }
}

function rememberLastClub(
  session: Session,
  userAccountId: number,
  { lastDravoVoucherId }: RequestedFields,
): void {
  const { world, userId } = session;
  const lastClub = world
    .clubsOf(userId)
    .find(({ dravoVoucherId }) => matchesId(lastDravoVoucherId, dravoVoucherId));
  if (lastClub && userAccountId === userId) {
    session.user.lastDravoVoucherId = lastClub.dravoVoucherId;
  }
}

function changeAccountSettings(
  session: Session,
  profile: MemberProfile,
  account: Account,
  { updateFields, before }: WithUntrustedIds<ProfileFieldsUpdate>,
): void {
  const { brivelSettings, notificationSettings } = updateFields;
  if (canEditProfile(session, profile)) {
    if (brivelSettings) {
      changeSettings(session, account, brivelSettings, before);
    }
    if (notificationSettings) {
      account.notificationSettings = notificationSettings;
    }
    return;
  }

  // Managers such as coaches may change a member’s registration with the sport’s governing body, but not which
  // notifications the member gets.
  if (brivelSettings && profile.view.canManageMember(profile.contact)) {
    account.brivelSettings = { ...account.brivelSettings, ...selectGoverningBodyFields(brivelSettings) };
  }
}

/** Keeps only the fields about the sport’s governing body, which managers of the member may change. */
function selectGoverningBodyFields(settings: BrivelSettings): BrivelSettings {
  const { ngbRegistration, ngbMembershipId, ehParticipation } = settings;
  return {
    ...(ngbRegistration !== undefined && { ngbRegistration }),
    ...(ngbMembershipId !== undefined && { ngbMembershipId }),
    ...(ehParticipation !== undefined && { ehParticipation }),
  };
}

/** Changes the settings of an account. Only its owner can see and change the list of blocked people. */
export function changeSettings(
  { userId, pass }: Session,
  account: Account,
  requestedSettings: BrivelSettings,
  before?: SettingsBefore,
): BrivelSettings {
  const latestSettings = account.brivelSettings ?? {};
  const newSettings = before
    ? mergeChanges(before.brivelSettings, requestedSettings, latestSettings)
    : requestedSettings;
  const isOwnAccount = account.userAccountId === userId && !pass;
  if (isOwnAccount) {
    account.brivelSettings = newSettings;
    return newSettings;
  }

  const { contactsFilter: blockedPeople } = latestSettings;
  account.brivelSettings = { ...newSettings, contactsFilter: blockedPeople };
  const settingsWithoutBlockedPeople = requestedSettings;
  return settingsWithoutBlockedPeople;
}

function changeAddressFields(
  session: Session,
  profile: MemberProfile,
  { updateFields, sendConfirmationEmail }: WithUntrustedIds<ProfileFieldsUpdate>,
): void {
  const { address } = updateFields;
  if (!address) return;

  const { member } = profile;
  const { position, ...otherFields } = address;
  const positionFields = position === undefined ? {} : { position: parsePosition(position) ?? null };
  const changes = { ...otherFields, ...positionFields };
  const hasChangedAddress = changeAddress(session, profile, changes, sendConfirmationEmail);
  const hasChangedPayment = changePaymentMethod(session, member, address.clubData);
  refuseUnless(hasChangedAddress || hasChangedPayment, 'Your role doesn’t cover this');

  // Updates the menu on the member’s devices, because their rights have changed.
  if (address.clubAccesses) {
    pushMember(session, 'activateUser', member, [member.userAccountId]);
  }
}

/** Sets how a member makes monthly payments. Only the member can choose a method. Treasurers can only remove it. */
function changePaymentMethod(
  session: Session,
  payer: Member,
  { autoPay }: Pick<ClubData, 'autoPay'> = {},
): boolean {
  const { rights, pass, userId, world } = session;
  const { paymentMethod } = autoPay ?? {};
  if (paymentMethod === undefined) return false;

  const isPayer = payer.userAccountId === userId && !pass;
  const isEnded = !paymentMethod;
  const canChange = isPayer || (isEnded && rights.canManagePayments);
  if (!canChange) return false;

  const { clubData } = directoryOf(world).addresses.get(payer.addressId) ?? {};
  storeAddressFields(session, payer, { clubData: { ...clubData, autoPay: { paymentMethod } } });
  return true;
}

/**
 * Moves a membership to another account, because the request contains that account’s email address. The request must
 * also prove, with a password or credential, that the account belongs to the member.
 */
function moveMembershipToOtherAccount(
  session: Session,
  member: Member,
  otherAccount: Account,
  ownerProof: Pick<ProfileUpdate, 'password' | 'ownerHash'>,
) {
  const { world, userId } = session;
  const { userAccountId: previousId } = member;
  const { userAccountId: newId } = otherAccount;
  refuseUnlessCanMove(session, previousId, otherAccount, ownerProof);

  removeRightsAndPayment(session, member);
  const newMember = moveMember(session, member, newId, {
    isAdministrator: false,
    isTreasurer: false,
    noPayments: false,
    roles: member.roles.filter(({ isManager }) => !isManager),
  });
  moveParentsAndChildren(session, previousId, otherAccount);

  const isOwnPlace = previousId === userId;
  if (!isOwnPlace) {
    const contacts = [new MemberView(session).member(newMember)];
    return { userAccountId: newId, targetUserAccountId: newId, contacts };
  }
  const contacts = [new MemberView(session.forMember(newId)).member(newMember)];
  return { userAccountId: newId, userHash: world.createCredential(newId), contacts };
}

function refuseUnlessCanMove(
  session: Session,
  previousId: number,
  otherAccount: Account,
  ownerProof: Pick<ProfileUpdate, 'password' | 'ownerHash'>,
): void {
  const { world, club } = session;
  const otherMember = world.membership(club, otherAccount.userAccountId);
  const reason = `${otherAccount.firstName} is already part of this club`;
  // Administrators see the addresses of members who have opened the club. They hear this before anybody is sent a code.
  const canSeeOtherMember = session.rights.canSeeAllDetails && !otherMember?.detailsTypedByClub;
  refuseUnless(!otherMember || !canSeeOtherMember, reason);

  const previousAccount = world.accounts.get(previousId) as Account;
  refuseUnless(canChangeSignIn(session, previousAccount), 'Somebody else has this email address');
  refuseUnlessOwner(session, otherAccount, ownerProof);
  refuseUnless(!otherMember, reason);
  // The other account doesn’t get the member’s rights. So the last administrator can’t move to another account.
  refuseUnless(!isLastAdministrator(session, previousId), 'A club needs an administrator');
}

/**
 * Refuses to move a membership to another account, unless the request proves that this account belongs to the member.
 * The app then asks for the password.
 */
function refuseUnlessOwner(
  { world }: Session,
  { userAccountId }: Account,
  { password = '', ownerHash = '' }: Pick<ProfileUpdate, 'password' | 'ownerHash'>,
): void {
  const hasCredential = world.ownerOf(ownerHash) === userAccountId;
  if (hasCredential) return;

  const hasRightPassword = !!password && checkPassword(world, userAccountId, password);
  if (!hasRightPassword) {
    throw new Refusal('Somebody else has this email address', {
      existing: password ? 'passwordIncorrect' : 'passwordRequired',
      existingUserId: userAccountId,
    });
  }
}

/** Removes what a membership loses when it moves to another account: the member’s rights and payment method. */
function removeRightsAndPayment({ world }: Session, { addressId }: Member): void {
  const { addresses } = directoryOf(world);
  const address = { ...addresses.get(addressId) };
  delete address.clubAccesses;
  delete address.isWebmaster;
  // The owner of the other account hasn’t agreed to automatic payments.
  address.clubData = { ...address.clubData, autoPay: undefined };
  addresses.set(addressId, address);
}

/** Copies the parents and children of the previous account to the one that has taken over its membership. */
function moveParentsAndChildren({ world, userId }: Session, previousId: number, newAccount: Account): void {
  const isOwnAccount = previousId === userId;
  const parentIds = world.accounts.get(previousId)?.parentIds;
  const keepsParents = isOwnAccount || mayNeedGuardian(newAccount);
  if (parentIds && keepsParents) {
    newAccount.parentIds ??= parentIds;
  }
  // If the previous account isn’t the signed-in person’s own, it belongs to their child, who has no children.
  if (isOwnAccount) {
    addAsParentOfChildren(world, previousId, newAccount.userAccountId);
  }
}

/** Makes somebody’s new account a parent of all children of the previous account. */
function addAsParentOfChildren(world: World, previousId: number, newId: number): void {
  // If other clubs still use the previous account, it stays a parent, too.
  const isPreviousStillUsed = world.clubsOf(previousId).length > 0;
  const replacingIds = isPreviousStillUsed ? [previousId, newId] : [newId];
  for (const child of world.accounts.values()) {
    child.parentIds = child.parentIds?.flatMap((id) => (id === previousId ? replacingIds : id));
  }
}
