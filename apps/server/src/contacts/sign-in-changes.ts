import { ageOf, fullName, isAdult, isYoungChild } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import { DAY_MS } from '@common/time';
import type { ContactsMethods, SignInConsent } from '@common/wire/contacts';
import type { Mobile } from '@common/wire/session';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { allow, FileResponse, type Handlers, type Paths, refuseUnless, type Session } from '../handlers';
import { type Language, safeName, sendLetterToAddress } from '../letters';
import { createExternalFormPage } from '../payments/checkout/outside-page';
import {
  accountWithNumber,
  addressesAndNumbersOf,
  addressForCode,
  firstAddressesOf,
  isConfirmedByOwner,
  needsGuardian,
  plainPhoneNumber,
  recordConfirmation,
  registeredAccount,
  rememberConfirmedInvitations,
  removePassword,
} from '../sign-up/accounts';
import type { Account, World } from '../world';
import { confirmPages, signInChangeTexts, signInLetters, type VisibleSignInChange } from './letters';

// In this file, an “address” is an email address or a phone number with which somebody signs in.

/** The email address and phone numbers with which somebody signs in, or only those that change. */
interface SignInDetails {
  email?: string;
  mobiles?: Mobile[];
}

/**
 * What has to be confirmed:
 *
 * - `ownChange`: that somebody’s own new address is right
 * - `changeByClub`: that a club may change somebody’s address. The owner of the account, or a child’s parent, decides.
 * - `foreignAddress`: that the account contains somebody else’s address. The address is then removed from the account.
 */
type ConfirmationKind = 'ownChange' | 'changeByClub' | 'foreignAddress';

interface PendingChange extends SignInDetails {
  kind: ConfirmationKind;
  /**
   * Whether letters show only a part of the new address. This is for letters to parents who may no longer be guardians.
   */
  isHidden?: boolean;
  /**
   * The account’s shared credential when the change was requested. Once the credential is renewed, the change can’t be
   * confirmed any more.
   */
  sharedCredential: string;
  expiresAt: number;
}

/** The changes that still have to be confirmed, by the secret in their link. */
const pendingChangesOf = areaState(() => new Map<string, PendingChange>());

const CONFIRMATION_PERIOD_MS = 14 * DAY_MS;

/** Says whether a change has to be confirmed first, and by whom. Empty if it is already stored. */
export type ConfirmationStatus = { toConfirm?: boolean; consent?: SignInConsent };

/**
 * Changes the email address or phone numbers with which somebody signs in. Some changes have to be confirmed first,
 * because a typing error could lock the owner out and let a stranger in.
 */
export function changeSignIn(
  session: Session,
  account: Account,
  requested: SignInDetails,
): ConfirmationStatus {
  const { world, userId, pass } = session;
  const changes = selectChanges(account, requested);
  if (!Object.keys(changes).length) return {};

  const isSignedIn = !pass;
  const isOwnAccount = isSignedIn && account === world.accounts.get(userId);
  if (isOwnAccount) return changeOwnSignIn(session, account, changes) ? { toConfirm: true } : {};

  const confirmingPeople = findConfirmingPeople(session, account);
  const canChangeAlone =
    canChangeSignIn(session, account) &&
    (isYoungChild(account.dob) || !removesConfirmedAddress(world, account, changes));
  const canNobodyConfirm = !confirmingPeople.addresses.length;
  if (canChangeAlone || canNobodyConfirm) {
    rememberInvitedAddresses(session, account);
    const [invitedAddress = ''] = addressesAndNumbersOf(account);
    const isCorrected = isSignedIn && findRemovedAddresses(account, changes).includes(invitedAddress);
    if (isCorrected) {
      // A stranger may have received the invitation.
      world.withdrawFormLinksSentTo(account.userAccountId, session.club);
    }
    const removedAddresses = findRemovedConfirmedAddresses(world, account, changes);
    replaceSignIn(world, account, changes);
    reportRemovedAddresses(session, account, removedAddresses);
    return {};
  }

  askToConfirmChange(session, account, changes, confirmingPeople);
  const { who, addresses } = confirmingPeople;
  const [address = ''] = addresses;
  return { toConfirm: true, consent: who === 'member' ? { from: who, address } : { from: 'parents' } };
}

function selectChanges(account: Account, { email, mobiles }: SignInDetails): SignInDetails {
  const changes: SignInDetails = {};
  if (email !== undefined && email.toLowerCase() !== account.email.toLowerCase()) {
    changes.email = email;
  }
  if (mobiles && listNumbers(mobiles) !== listNumbers(account.mobiles)) {
    changes.mobiles = withStoredVerification(mobiles, account);
  }
  return changes;
}

const listNumbers = (mobiles: Mobile[]) =>
  mobiles
    .map(({ number }) => number)
    .sort()
    .join();

/** Only marks those numbers as verified that are already verified in the account. The request could claim anything. */
function withStoredVerification(mobiles: Mobile[], account: Account): Mobile[] {
  const verifiedNumbers = account.mobiles
    .filter(({ mobileVerified }) => mobileVerified)
    .map(({ number }) => number);
  return mobiles.map((mobile) => ({
    ...mobile,
    mobileVerified: verifiedNumbers.includes(mobile.number),
  }));
}

/**
 * Keeps an invitation valid if the invited person’s address is changed through an emailed link. Otherwise, a stranger
 * with this link could lock the invited person out.
 */
function rememberInvitedAddresses({ world, club, pass }: Session, account: Account): void {
  const member = world.membership(club, account.userAccountId);
  const isClubsOwnRecord = member?.detailsTypedByClub === account;
  if (!member || !isClubsOwnRecord) return;

  const isChangedByOfficer = !pass;
  const earlierAddresses = member.invitedAddresses ?? [];
  member.invitedAddresses = isChangedByOfficer
    ? undefined
    : [...earlierAddresses, ...addressesAndNumbersOf(account)];
}

/** The people who are asked whether an address in an account may change, and where they are asked. */
interface ConfirmingPeople {
  who: 'member' | 'parents' | 'formerParents';
  addresses: string[];
}

/** Asks the account’s owner, or a child’s parents, whether the club may change an address in the account. */
function askToConfirmChange(
  session: Session,
  account: Account,
  changes: SignInDetails,
  { who, addresses }: ConfirmingPeople,
): void {
  const { world, club, clubRecord, userId, pass } = session;
  const requester = pass ? undefined : world.personIn(club, userId);
  const areFormerParents = who === 'formerParents';
  const createLetter = signInLetters.confirmChange[websiteLanguage(clubRecord)];
  const letter = createLetter({
    // A former partner may ask for the change. In the club’s name alone, people would agree to it.
    requester: requester ? safeName(fullName(requester)) : '',
    club: safeName(clubRecord.title),
    change: describeChange({ ...changes, isHidden: areFormerParents }),
    link: createConfirmationLink(world, account, 'changeByClub', changes, areFormerParents),
    childName: who === 'member' ? undefined : safeName(account.firstName),
  });
  for (const address of addresses) {
    world.outbox.sendMessage(address, letter);
  }
}

/** Tells the readers of addresses that a child’s guardian has removed them from the child’s account. */
function reportRemovedAddresses(
  session: Session,
  { firstName }: Account,
  addresses: readonly string[],
): void {
  const { world, clubRecord } = session;
  const createLetter = signInLetters.removedFromChild[websiteLanguage(clubRecord)];
  const letter = createLetter({ club: safeName(clubRecord.title), childName: safeName(firstName) });
  for (const address of addresses) {
    world.outbox.sendMessage(address, letter);
  }
}

/**
 * Whether a change would remove an address that has been confirmed. Unless the account belongs to a young child, only
 * its owner can do that.
 */
const removesConfirmedAddress = (world: World, account: Account, changes: SignInDetails): boolean =>
  findRemovedConfirmedAddresses(world, account, changes).length > 0;

function findRemovedConfirmedAddresses(world: World, account: Account, changes: SignInDetails): string[] {
  const isClubsOwnRecord = account !== world.accounts.get(account.userAccountId);
  if (isClubsOwnRecord) return [];

  return findRemovedAddresses(account, changes).filter((address) =>
    isConfirmedByOwner(world, account, address),
  );
}

function findRemovedAddresses(account: Account, changes: SignInDetails): string[] {
  const remainingAddresses = addressesAndNumbersOf({ ...account, ...changes });
  return addressesAndNumbersOf(account).filter((address) => !remainingAddresses.includes(address));
}

/**
 * Finds the people who have to confirm a change: the account’s owner, or else the parents. For a young child, the parents
 * are asked first, because somebody else may read the messages to the child’s address. Former guardians are only asked if
 * there is nobody else.
 */
function findConfirmingPeople({ world, userId }: Session, account: Account): ConfirmingPeople {
  const findOthers = (userIds: readonly number[]) =>
    userIds.filter((id) => id !== userId).flatMap((id) => world.accounts.get(id) ?? []);
  const decidingAddresses = firstAddressesOf(world, findOthers(findDecidingParentIds(world, account)));
  if (isYoungChild(account.dob) && decidingAddresses.length) {
    return { who: 'parents', addresses: decidingAddresses };
  }

  const [ownAddress] = addressesAndNumbersOf(account);
  if (ownAddress) {
    return { who: 'member', addresses: [addressForCode(world, account, ownAddress)] };
  }

  if (decidingAddresses.length) {
    return { who: 'parents', addresses: decidingAddresses };
  }

  const formerParents = findOthers(account.parentIds ?? []);
  return { who: 'formerParents', addresses: firstAddressesOf(world, formerParents) };
}

/** Changes somebody’s own address or numbers. Returns true if the change has to be confirmed first. */
function changeOwnSignIn(session: Session, account: Account, changes: SignInDetails): boolean {
  const { world, clubRecord } = session;
  const currentAddresses = addressesAndNumbersOf(account);
  const isLockedOut =
    currentAddresses.length > 0 && !addressesAndNumbersOf({ ...account, ...changes }).length;
  refuseUnless(!isLockedOut, 'You need an email address or a phone number to sign in with');

  const { email, mobiles } = changes;
  const { email: previousEmail } = account;
  const newMobile = mobiles?.[0];
  const canSignInByEmail = !!previousEmail && isConfirmedByOwner(world, account, previousEmail.toLowerCase());
  const needsNumber = currentAddresses.length > 0 && !canSignInByEmail;
  const isEmailPending = !!previousEmail && !!email;
  const isNumberPending = needsNumber && !!newMobile && !newMobile.mobileVerified;

  const immediateChanges = { ...changes };
  if (isEmailPending) {
    delete immediateChanges.email;
  }
  if (isNumberPending) {
    delete immediateChanges.mobiles;
  }
  applyChanges(world, account, immediateChanges);

  if (email) {
    sendOwnConfirmation(session, account, email, { email });
  }
  if (isNumberPending) {
    sendOwnConfirmation(session, account, newMobile.number, { mobiles: [newMobile] });
  }
  if (isEmailPending) {
    const letter = signInLetters.newAddress[websiteLanguage(clubRecord)]({ address: email });
    world.outbox.sendMessage(previousEmail, letter);
  }
  return isEmailPending || isNumberPending;
}

/** Sends a link to somebody’s new address or number. Opening the link proves that the person gets messages there. */
function sendOwnConfirmation(
  session: Session,
  account: Account,
  newAddress: string,
  changes: SignInDetails,
): void {
  const language = websiteLanguage(session.clubRecord);
  const link = createConfirmationLink(session.world, account, 'ownChange', changes);
  sendLetterToAddress(session, newAddress, language, signInLetters.confirmOwn, { link });
}

/**
 * Changes how somebody signs in. Other people may have used an address that was confirmed, such as a former partner. So
 * if it is replaced, everybody is signed out, except on the device with the credential `keptCredential`.
 */
function replaceSignIn(world: World, account: Account, changes: SignInDetails, keptCredential = ''): void {
  const { userAccountId } = account;
  const mustSignOut = removesConfirmedAddress(world, account, changes);
  applyChanges(world, account, changes);
  if (!mustSignOut) return;

  const previousCredential = world.sharedCredentialOf(userAccountId);
  removePassword(world, userAccountId);
  world.signOutEverywhere(userAccountId, keptCredential);
  if (keptCredential) {
    keepOwnPendingChanges(world, previousCredential, world.sharedCredentialOf(userAccountId));
  }
}

/** Keeps the links valid with which somebody confirms further changes of their own, such as a new phone number. */
function keepOwnPendingChanges(world: World, previousCredential: string, sharedCredential: string): void {
  for (const change of pendingChangesOf(world).values()) {
    if (change.kind === 'ownChange' && change.sharedCredential === previousCredential) {
      change.sharedCredential = sharedCredential;
    }
  }
}

/** Stores a new email address or phone number. A new email address counts as unconfirmed. */
function applyChanges(world: World, account: Account, changes: SignInDetails): void {
  const isClubsOwnRecord = account !== world.accounts.get(account.userAccountId);
  if (isClubsOwnRecord) {
    Object.assign(account, changes);
    return;
  }

  rememberConfirmedInvitations(world, account);
  Object.assign(account, changes);
  if (changes.email) {
    world.unverifiedAccountIds.add(account.userAccountId);
  }
}

/**
 * Explains to the reader of an address why no sign-in code came: the address isn’t confirmed, so the code went to
 * another address of the account. The reader can also remove the address from the account.
 */
export function explainWhereCodeWent(
  world: World,
  account: Account,
  address: string,
  language: Language,
): void {
  const isEmail = address.includes('@');
  const mobiles = account.mobiles.filter(({ number }) => plainPhoneNumber(number) === address);
  const unconfirmedDetails = isEmail ? { email: address } : { mobiles };
  const letter = signInLetters.codeElsewhere[language]({
    isEmail,
    confirmLink: createConfirmationLink(world, account, 'ownChange', unconfirmedDetails),
    removeLink: createConfirmationLink(world, account, 'foreignAddress', unconfirmedDetails),
  });
  world.outbox.sendMessage(address, letter);
}

/** Creates the link that confirms a change. A newer change replaces an earlier one of the same kind. */
function createConfirmationLink(
  world: World,
  { userAccountId }: Account,
  kind: ConfirmationKind,
  changes: SignInDetails,
  isHidden = false,
): string {
  const sharedCredential = world.sharedCredentialOf(userAccountId);
  removeReplacedChanges(world, sharedCredential, kind, changes);

  const secret = randomUUID();
  const expiresAt = Date.now() + CONFIRMATION_PERIOD_MS;
  pendingChangesOf(world).set(secret, { ...changes, kind, isHidden, sharedCredential, expiresAt });
  // The new address may be mistyped, and a stranger may read the letter. So this link opens the app, where only the
  // owner of the account can confirm the change.
  const path = kind === 'ownChange' ? '/app/confirm/' : '/brivel/profile/confirm/';
  return `${world.origin}${path}${secret}`;
}

/** Removes earlier unconfirmed changes of the same kind and the same field, because the new change replaces them. */
function removeReplacedChanges(
  world: World,
  sharedCredential: string,
  kind: ConfirmationKind,
  newChanges: SignInDetails,
): void {
  const pendingChanges = pendingChangesOf(world);
  for (const [secret, pendingChange] of pendingChanges) {
    const isSameKind = pendingChange.sharedCredential === sharedCredential && pendingChange.kind === kind;
    const isReplaced = isSameKind && Object.keys(newChanges).some((field) => field in pendingChange);
    if (isReplaced) {
      pendingChanges.delete(secret);
    }
  }
}

/**
 * Whether the signed-in person may change how the owner of an account signs in. The owner may, and so may the club that
 * created the account, and a parent who is the owner’s guardian in all clubs.
 */
export function canChangeSignIn(session: Session, account: Account): boolean {
  const { world, club, userId, pass } = session;
  const isClubsOwnRecord = world.membership(club, account.userAccountId)?.detailsTypedByClub === account;
  if (isClubsOwnRecord) return true;

  const isSignedIn = !pass;
  if (!isSignedIn) return false;

  const isOwnAccount = account.userAccountId === userId;
  return isOwnAccount || isUnusedAccountOfClub(session, account) || isParentInAllClubs(session, account);
}

/**
 * Whether only this club has used an account so far. Its owner has never signed in, is in no other club, and has no
 * parents who would have to decide.
 */
function isUnusedAccountOfClub({ world, club }: Session, account: Account): boolean {
  const { userAccountId, registered, dob, parentIds } = account;
  const canSignIn = addressesAndNumbersOf(account).length > 0;
  const hasNeverSignedIn = !canSignIn || registered === -1;
  const isOnlyInThisClub = world.openedMembershipsOf(userAccountId).every((member) => member.club === club);
  const age = ageOf(dob);
  const isKnownAdult = age !== 'Unknown' && isAdult(age);
  const dependsOnNobody = isKnownAdult || !parentIds?.length;
  return hasNeverSignedIn && isOnlyInThisClub && dependsOnNobody;
}

/**
 * Whether the signed-in person is a parent of the account’s owner, and the owner’s guardian in all clubs. Adult owners
 * who can sign in need no guardian, so the result is false for them.
 */
function isParentInAllClubs({ world, userId }: Session, account: Account): boolean {
  const { userAccountId } = account;
  const isGuardianEverywhere = world
    .openedMembershipsOf(userAccountId)
    .every(({ guardianIds }) => guardianIds.includes(userId));
  const isParent = findDecidingParentIds(world, account).includes(userId);
  return needsGuardian(account) && isGuardianEverywhere && isParent;
}

/**
 * The people who decide how a child signs in: its parents. If none of the parents is a guardian of a young child any
 * more, or the family has named none, its present guardians decide. Administrators don’t, because they could make
 * themselves the guardian of any child.
 */
function findDecidingParentIds(world: World, { userAccountId, dob }: Account): number[] {
  const parentIds = world.parentIdsOf(userAccountId);
  if (parentIds.length || !isYoungChild(dob)) return parentIds;

  const guardianIds = world
    .openedMembershipsOf(userAccountId)
    .flatMap((member) =>
      member.guardianIds.filter((id) => !world.membership(member.club, id)?.isAdministrator),
    );
  return [...new Set(guardianIds)];
}

/** Describes a change for letters and pages. */
function describeChange({
  email,
  mobiles,
  isHidden,
}: SignInDetails & Pick<PendingChange, 'isHidden'>): VisibleSignInChange {
  const show = (address: string) => (isHidden ? abbreviateAddress(address) : address);
  const change: VisibleSignInChange = { isHidden: !!isHidden && !!(email || mobiles?.length) };
  if (email !== undefined) {
    change.email = show(email);
  }
  if (mobiles) {
    change.numbers = mobiles.map(({ number }) => show(number)).join(', ');
  }
  return change;
}

/** Shortens an address or number so that only people who know it recognise it, such as "k…@m…e" or "…23". */
function abbreviateAddress(address: string): string {
  if (!address) return '';

  const isEmail = address.includes('@');
  if (!isEmail) return `…${address.slice(-2)}`;

  const [name = '', domain = ''] = address.split('@');
  return `${name.charAt(0)}…@${domain.charAt(0)}…${domain.slice(-1)}`;
}

/** Finds the change behind a link that hasn’t expired, and the account that it belongs to. */
function findPendingChange(world: World, secret: string): { account: Account; change: PendingChange } {
  const change = pendingChangesOf(world).get(secret);
  const account = world.accounts.get(world.ownerOf(change?.sharedCredential ?? ''));
  const isValid = !!change && !!account && change.expiresAt > Date.now();
  refuseUnless(isValid, 'This link has expired, or you have already confirmed it');
  return { account, change };
}

function confirmChange(
  world: World,
  secret: string,
  language: Language = 'en',
  keptCredential?: string,
): void {
  const { account, change } = findPendingChange(world, secret);
  if (change.kind === 'foreignAddress') {
    removeForeignAddress(world, account, change, language);
  } else {
    applyConfirmedChange(world, account, change, keptCredential);
  }
  account.edited = Date.now();
  pendingChangesOf(world).delete(secret);
}

const hasNumber = (mobiles: Mobile[] = [], { number }: Mobile): boolean =>
  mobiles.some((mobile) => plainPhoneNumber(mobile.number) === plainPhoneNumber(number));

/** Removes an address from an account, because its reader has said that the account belongs to somebody else. */
function removeForeignAddress(
  world: World,
  account: Account,
  { email, mobiles }: PendingChange,
  language: Language,
): void {
  if (email && account.email.toLowerCase() === email) {
    account.email = '';
  }
  account.mobiles = account.mobiles.filter((mobile) => !hasNumber(mobiles, mobile));

  const [remainingAddress] = addressesAndNumbersOf(account);
  if (remainingAddress) {
    const removedAddress = email ?? mobiles?.[0]?.number ?? '';
    world.outbox.sendMessage(remainingAddress, signInLetters.released[language]({ removedAddress }));
  }
}

function applyConfirmedChange(
  world: World,
  account: Account,
  { kind, email, mobiles }: PendingChange,
  keptCredential?: string,
): void {
  const accountWithEmail = email ? registeredAccount(world, email.toLowerCase()) : undefined;
  const isEmailTaken = !!accountWithEmail && accountWithEmail !== account;
  refuseUnless(!isEmailTaken, 'Another account now has this email address');
  const isNumberTaken = mobiles?.some(({ number }) => {
    const otherAccount = accountWithNumber(world, number);
    return !!otherAccount && otherAccount !== account;
  });
  refuseUnless(!isNumberTaken, 'Another account now has this phone number');

  const changes: SignInDetails = {};
  if (email !== undefined) {
    changes.email = email;
  }
  // If the owner confirms a number that is already in the account, the other numbers stay.
  const isAlreadyStored =
    kind === 'ownChange' && account.mobiles.some((mobile) => hasNumber(mobiles, mobile));
  if (mobiles && !isAlreadyStored) {
    changes.mobiles = mobiles;
  }
  replaceSignIn(world, account, changes, keptCredential);

  const confirmedAddress = email?.toLowerCase() || plainPhoneNumber(mobiles?.[0]?.number ?? '');
  if (kind === 'ownChange' && confirmedAddress) {
    recordConfirmation(world, account, confirmedAddress, account.userAccountId);
  }
}

export const signInHandlers: Handlers<ContactsMethods> = {
  confirmSignIn: allow('account', ({ secret }, { world, userId, pass, credential }) => {
    const { account, change } = findPendingChange(world, secret);
    const isOwner = !pass && change.kind === 'ownChange' && account.userAccountId === userId;
    refuseUnless(isOwner, 'This link is for another account. Log in there, and open it again.');
    confirmChange(world, secret, undefined, credential);
    return {};
  }),
};

export const signInChangePaths = (world: World): Paths => {
  const findChangeForPage = (secret: string) => {
    const { change } = findPendingChange(world, secret);
    refuseUnless(change.kind !== 'ownChange', 'Please confirm this in the app');
    return change;
  };
  return {
    // Some email programs open all links to check them. So opening this page changes nothing, and only its button does.
    'GET /brivel/profile/confirm/': ({ subpath: secret, language }) => {
      const change = findChangeForPage(secret);
      const texts = confirmPages[language];
      const isForeignAddress = change.kind === 'foreignAddress';
      const explanation = isForeignAddress
        ? texts.foreignAddress
        : signInChangeTexts[language](describeChange(change));
      const buttons = { yes: isForeignAddress ? texts.removeButton : texts.changeButton };
      return new FileResponse(
        'text/html',
        createExternalFormPage(texts.question, explanation, buttons, language),
      );
    },
    'POST /brivel/profile/confirm/': ({ subpath: secret, language }) => {
      findChangeForPage(secret);
      confirmChange(world, secret, language);
      const { thanks, backToApp } = confirmPages[language];
      return new FileResponse('text/html', createExternalFormPage(thanks, backToApp, {}, language));
    },
  };
};
