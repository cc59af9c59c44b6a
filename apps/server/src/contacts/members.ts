import { countryByCode } from '@common/countries';
import { isInCurrentSeason, isLive, isWaiting, parsePosition, relativeIds } from '@common/members';
import type { Rights } from '@common/rights';
import { isSamePerson, simplifiedName } from '@common/same-person';
import { HOUR_MS } from '@common/time';
import { EVERYTHING_VISIBLE, visibleContact, type ServerOnly } from '@common/visibility';
import type {
  Contact,
  ContactAddress,
  ContactsMethods,
  LinkPurpose,
  NewContact,
} from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { attendanceOf } from '../events/events';
import {
  allow,
  refuseUnless,
  Session,
  type HandlerRequest,
  type Handlers,
  type WithUntrustedIds,
} from '../handlers';
import { inviteMember } from '../members-center/invitation';
import { createPass } from '../passes';
import { moveInvoicesToMember } from '../payments/invoices/handing-on';
import { withdrawPaymentRequests } from '../payments/invoices/not-joining';
import {
  findNotesAboutRemoved,
  findRemovedAdults,
  isBroughtBackByCoach,
  refuseToBringBack,
} from '../protection/removed-people';
import { isMissingId, matchesAnyId, matchesId } from '../record-access';
import { copyAnswers, storeTextAnswer } from '../registration/questions';
import { isEnteredByClub } from '../registration/team-requests';
import { visibleClubRecord } from '../session/clubs';
import { plainPhoneNumber } from '../sign-up/accounts';
import type { Account, Member, Purpose, StoredClub, World } from '../world';
import { announceAdministrator } from './administrator-letters';
import { isLastAdministrator } from './administrators';
import { withoutAddress } from './entered-people';
import { addGuardiansToAllTeams, putOnTeam } from './joining-team';
import { findAbandonedChild, removeFromClub } from './leaving-club';
import { pushToAdministrators, recordClubOpened } from './opening-club';
import { findPlace, handOnPlace, type PlaceInClub } from './place-in-club';
import { changeProfileFields, changeSettings, findEditableAccount, saveProfile } from './profile-changes';
import { storePersonalDetails } from './profiles';
import { account as openAccount, member as openMember, team as openTeam } from './record-access';
import { Contacts, labelsOf, MemberView, pushMember, rolesOf } from './records';
import { refuseUnlessCanGiveRole, removeFormerGuardian } from './roles';
import {
  addressFieldsFromFormerMembership,
  directoryOf,
  findFormerRecord,
  formerGuardianIdsOf,
  restoreFirstJoined,
} from './state';
import { storeAddressFields } from './stored-address';
import { reportFirstGuardian } from './wrong-addresses';

/**
 * An administrator can’t open the app as a member who has one of these rights, unless the administrator has this right,
 * too.
 */
const officerRights = [
  ...([
    'clubAdmin',
    'isTreasurer',
    'isSectionTreasurer',
    'sectionManager',
    'canManagePayments',
    'canManageMembers',
  ] as const),
  ...([
    'canEditProducts',
    'canEditWebsite',
    'canManageMedia',
    'canSeeAllDetails',
    'canEditAllDetails',
    'canSetUpClub',
    'clubFixtures',
  ] as const),
] satisfies (keyof Rights)[];

export const memberHandlers: Handlers<ContactsMethods> = {
  syncAddressBook: allow('account', ({ syncTimestamp }, session) => {
    const { world, club, userId } = session;
    refuseUnless(world.membership(club, userId), 'There is no active address link');
    const { member: ownMember, clubRecord } = session;
    // People whom the club has entered open it when they complete their profile.
    if (!session.pass && !isEnteredByClub(world, ownMember)) {
      recordClubOpened(session);
    }

    const view = new MemberView(session);
    const changedContacts = view.contacts
      .all({ includesFormerMembers: true })
      .filter((contact) => contact.lastEditedTimestamp > syncTimestamp)
      .flatMap((contact) => view.showForSync(contact) ?? []);
    // Members who have just been accepted may see more of the club’s record. So send it again, even if the club hasn’t
    // changed.
    const clubChangedAt = Math.max(clubRecord.lastEditedTimestamp, ownMember.edited);
    const isFirstSync = syncTimestamp <= -1;
    if (isFirstSync || clubChangedAt <= syncTimestamp) return { contacts: changedContacts };

    return { contacts: changedContacts, updatedClub: visibleClubRecord(session, clubRecord) };
  }),

  getContacts: allow('waiting', ({ userAccountIds, userNames = [] }, session) => {
    const view = new MemberView(session);
    const contactsById = view.contacts.all({
      includesFormerMembers: true,
      isRequestedId: matchesAnyId(userAccountIds),
    });
    const requestedEmails = new Set(userNames.map((email) => email.toLowerCase()));
    const hasRequestedEmail = ({ email }: Pick<Contact, 'email'>) => requestedEmails.has(email.toLowerCase());
    // On the club’s website, an email address in a text is replaced by a form that writes to the member. This only
    // works if the app learns whose address it is.
    const isForWebsite = session.pass?.purpose === 'render';
    // If people may not see an email address, they don’t learn whose it is, either.
    const contactsByEmail = requestedEmails.size
      ? view.contacts
          .all()
          .filter((contact) => hasRequestedEmail(contact) && (isForWebsite || view.canSeeDetails(contact)))
      : [];
    const knownContacts = [...contactsById, ...contactsByEmail].filter((contact) => view.canKnowOf(contact));
    for (const { userAccountId } of knownContacts) {
      session.pass?.drawnPage?.namedUserIds.add(userAccountId);
    }
    return {
      contacts: knownContacts.map((contact) => {
        const shownContact = view.show(contact);
        const needsEmail = isForWebsite && hasRequestedEmail(contact);
        return needsEmail ? { ...shownContact, email: contact.email } : shownContact;
      }),
    };
  }),

  getMembers: (_, session) => {
    const view = new MemberView(session);
    const contacts = view.contacts.all({ includesFormerMembers: true });
    const knownContacts = contacts.filter((contact) => view.canKnowOf(contact));
    return { contacts: knownContacts.map((contact) => view.show(contact)) };
  },

  getSupportContact: allow('account', ({ targetUserAccountId }, session) => {
    const { world, user } = session;
    refuseUnless(user.isSupportUser, 'Only support staff can do this');
    const { userAccountId } = openAccount(session, targetUserAccountId, 'see');
    const contact = createContactForSupport(world, userAccountId);
    refuseUnless(contact, 'We can’t find this member');
    return { contact };
  }),

  allClubAdministrators: allow('account', ({ lastActive: activeSince }, { world, user }) => {
    refuseUnless(user.isSupportUser, 'Only support staff can do this');
    const administratorIds = [...world.clubs.keys()]
      .flatMap((club) => world.members(club))
      .filter(({ isAdministrator }) => isAdministrator)
      .map(({ userAccountId }) => userAccountId);
    const activeIds = [...new Set(administratorIds)].filter(
      (id) => (world.accounts.get(id)?.lastActive ?? -1) >= activeSince,
    );
    return { clubAdministators: activeIds.flatMap((id) => createContactForSupport(world, id) ?? []) };
  }),

  userActivity: ({ userAccountIds, purpose }, session) => {
    const { world, club, user } = session;
    const canSeeActivityOf = (id: number) => user.isSupportUser || !!world.membership(club, id);
    const requestedIds = [...world.accounts.keys()]
      .filter(canSeeActivityOf)
      .filter(matchesAnyId(userAccountIds));
    const userData = requestedIds.flatMap((userAccountId) => {
      const account = world.personIn(club, userAccountId);
      if (!account) return [];

      const lastActive = isOnline(session, userAccountId) ? Date.now() : account.lastActive;
      const getsLink = !!purpose && canCreateLink(session, userAccountId, purpose);
      if (!getsLink) return [{ userAccountId, lastActive }];

      const identifier = createLinkPass(session, userAccountId, purpose);
      return [{ userAccountId, lastActive, identifier }];
    });
    return { userData };
  },

  inviteUser: (request, session) => {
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
      addGuardiansToAllTeams(world, member);
      reportFirstGuardian(session, member, place.member.userAccountId);
      pushMember(session, 'activateUser', place.member, [place.member.userAccountId]);
    }
    const isInvited = !request.delayInvite && !!inviteMember(session, member.userAccountId);
    storeNewAddress(session, member, request, isInvited, isUnknownPerson);
    for (const answer of request.registrationOptionValues ?? []) {
      const { clubRegistrationOptionId, registrationOptionValue } = answer;
      const { textValue } = registrationOptionValue;
      storeTextAnswer(session, clubRegistrationOptionId, member.userAccountId, textValue, isUnknownPerson);
    }
    return { contact: new MemberView(session).member(member) };
  },

  resendInvite: ({ targetUserAccountId }, session) => {
    const member = openMember(session, targetUserAccountId, 'manage');
    const { invitationDateTimestamp } = new MemberView(session).contacts.contactOf(member).address;
    const wasJustInvited = Date.now() - invitationDateTimestamp < HOUR_MS;
    if (wasJustInvited) return { message: 'The last invite isnt old enough' };

    refuseUnless(inviteMember(session, member.userAccountId), 'That did not seem to be a phone number');
    storeAddressFields(session, member, { invitationDateTimestamp: Date.now() });
    return { contact: new MemberView(session).member(member) };
  },

  deleteContact: ({ targetUserAccountId, sameAs }, session) => {
    const { world, club } = session;
    const member = openMember(session, targetUserAccountId, 'remove');
    const { userAccountId, namedGuardianIds } = member;
    refuseUnless(!isLastAdministrator(session, userAccountId), 'A club needs an administrator');
    const abandonedChild = findAbandonedChild(session, member);
    refuseUnless(!abandonedChild, `${abandonedChild} has no other guardian in the club. Add one first.`);
    if (!isMissingId(sameAs)) {
      mergeDuplicate(session, member, sameAs);
    }

    const view = new MemberView(session);
    const contact = view.contacts.contactOf(member);
    const isDeclinedByRemoval = isWaiting(contact) && !contact.address.waitingData?.declinedById;
    announceAdministrator(session, contact, undefined);
    const deletedContact = view.show(removeFromClub(session, contact));
    if (isDeclinedByRemoval) {
      withdrawPaymentRequests(userAccountId, session);
    }
    // Parents also leave the teams and chats of the removed child, unless another child of theirs is there.
    for (const guardianId of namedGuardianIds) {
      removeFormerGuardian(session, guardianId, member);
      const guardian = world.membership(club, guardianId);
      if (guardian) {
        pushMember(session, 'activateUser', guardian, [guardianId]);
      }
    }
    handOnPlace(session, member);
    return { deletedContact };
  },

  updateProfile: allow('waiting', (update, session) =>
    'updateFields' in update ? changeProfileFields(update, session) : saveProfile(update, session),
  ),

  /** Marks a member as active or inactive. Members may also do this themselves. */
  activateUser: allow('waiting', ({ targetUserAccountId, active, notifyAll }, session) => {
    const member = openMember(session, targetUserAccountId, 'actFor');
    storeAddressFields(session, member, { inactive: active ? -1 : Date.now() });
    if (notifyAll) {
      pushToAdministrators(session, member);
    }
    return {};
  }),

  updateBrivelSettings: allow('account', ({ brivelSettings, before, targetUserAccountId }, session) => {
    const isForOneself = targetUserAccountId === undefined || matchesId(targetUserAccountId, session.userId);
    const userAccountId = isForOneself
      ? session.userId
      : openMember(session, targetUserAccountId, 'actFor').userAccountId;
    const account = findEditableAccount(session, userAccountId);
    account.edited = Date.now();
    return { brivelSettings: changeSettings(session, account, brivelSettings, before) };
  }),

  clubAdmin: ({ targetUserAccountId, action }, session) => {
    refuseUnless(action === 'add' || action === 'remove', 'An administrator can only be added or removed');
    const willBeAdministrator = action === 'add';
    const isResigning =
      !willBeAdministrator && !session.pass && matchesId(targetUserAccountId, session.userId);
    const member = isResigning ? session.member : openMember(session, targetUserAccountId, 'giveRights');
    const { userAccountId } = member;
    refuseUnless(
      willBeAdministrator || !isLastAdministrator(session, userAccountId),
      'A club needs an administrator',
    );
    refuseUnless(!willBeAdministrator || !member.waiting, 'Please accept them into the club first');

    const { contacts } = new MemberView(session);
    const contactBefore = contacts.contactOf(member);
    Object.assign(member, { isAdministrator: willBeAdministrator, edited: Date.now() });
    announceAdministrator(session, contactBefore, contacts.contactOf(member));
    pushMember(session, 'activateUser', member, [userAccountId]);
    return { contact: new MemberView(session).member(member) };
  },

  /** Tells webmasters whether the person who is editing a page is still online. */
  connectedDevices: ({ targetUserAccountId }, session) => {
    const { userAccountId } = openMember(session, targetUserAccountId, 'see');
    const deviceKeys = session.hasOpenedClub(userAccountId)
      ? session.world.connectionUuidsOf(userAccountId)
      : [];
    return { connectedDevices: { deviceKeys } };
  },

  getContactsAttendance: ({ targetUserAccountId, from, to }, session) => {
    const { userAccountId } = openMember(session, targetUserAccountId, 'seeDetails');
    return { eventFixtures: attendanceOf(session, userAccountId, from, to) };
  },

  /**
   * Returns the people who are waiting to join, if the signed-in person may decide about them. The teams in the request
   * are ignored.
   */
  waitingUsers: (_, session) => {
    const view = new MemberView(session);
    const waitingContacts = view.contacts
      .all()
      .filter((contact) => isWaiting(contact) && view.canManageMember(contact));
    return { waitingUsers: waitingContacts.map((contact) => view.show(contact)) };
  },
};

/** Whether a member is using the app now. Clubs don’t learn this about people who haven’t opened the club yet. */
function isOnline({ world, club }: Session, userAccountId: number): boolean {
  const hasYetToOpenClub = !!world.membership(club, userAccountId)?.detailsTypedByClub;
  return !hasYetToOpenClub && world.connectionUuidsOf(userAccountId).length > 0;
}

/**
 * Whether the signed-in person may create a link that opens the app as this member. Everybody may create one for
 * themselves.
 */
function canCreateLink(session: Session, userAccountId: number, purpose: Purpose): boolean {
  const { pass, userId, user } = session;
  const isAlreadyUsingLink = !!pass;
  if (isAlreadyUsingLink) return false;

  return userAccountId === userId || !!user.isSupportUser || canOpenAppAs(session, userAccountId, purpose);
}

function createLinkPass(session: Session, userAccountId: number, purpose: LinkPurpose): string {
  const { world, club, userId } = session;
  const isForOneself = userAccountId === userId;
  const isMember = !!world.membership(club, userAccountId);
  if (!isForOneself && isMember) return issueOfficersPass(session, userAccountId, purpose);

  const pass = createPass(purpose, userAccountId, isMember ? club : '');
  return world.issuePass(isForOneself ? { ...pass, recipientId: userAccountId } : pass);
}

/**
 * Creates a credential with which an officer acts for another member. It ends when the officer loses the right to do
 * this, even if the officer has already opened the app with it.
 */
export function issueOfficersPass(
  { world, club, userId: officerId }: Pick<Session, 'world' | 'club' | 'userId'>,
  userAccountId: number,
  purpose: LinkPurpose,
): string {
  const isStillAllowed = () => {
    const isSupportUser = !!world.accounts.get(officerId)?.isSupportUser;
    const areBothMembers = [officerId, userAccountId].every((id) => world.membership(club, id));
    const officersSession = new Session(world, officerId, club);
    return isSupportUser || (areBothMembers && canOpenAppAs(officersSession, userAccountId, purpose));
  };
  const pass = createPass(purpose, userAccountId, club);
  return world.issuePass({ ...pass, recipientId: officerId, isStillAllowed });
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

/** Stands in for the membership of somebody who is in no club. */
const createEmptyMembership = ({ userAccountId, registered, edited }: Account): Member => ({
  userAccountId,
  addressId: -1,
  club: '',
  joined: registered,
  edited,
  isAdministrator: false,
  isTreasurer: false,
  roles: [],
  namedGuardianIds: [],
  guardianIds: [],
});

/**
 * Returns what support staff see of a person, with all of the person’s clubs. Clubs that the person runs come first.
 */
function createContactForSupport(world: World, userAccountId: number): Contact | undefined {
  const account = world.accounts.get(userAccountId);
  if (!account) return undefined;

  const isAdministratorOf = (club: string) => !!world.membership(club, userAccountId)?.isAdministrator;
  const clubs = world.clubsOf(userAccountId);
  const administeredClubs = clubs.filter(({ club }) => isAdministratorOf(club));
  const otherClubs = clubs.filter(({ club }) => !isAdministratorOf(club));
  const sortedClubs = [...administeredClubs, ...otherClubs];
  const contact = findContactForSupport(world, account, sortedClubs[0]);
  if (!contact) return undefined;

  const dravoVouchers = sortedClubs.map(({ club, title, createdDateTimestamp }) => ({
    club,
    title,
    createdDateTimestamp,
  }));
  return { ...visibleContact(EVERYTHING_VISIBLE, contact), dravoVouchers };
}

/**
 * Returns the contact that support staff see for a person in this club. People who are in no club have no address and
 * no roles.
 */
function findContactForSupport(
  world: World,
  account: Account,
  clubRecord: StoredClub | undefined,
): ServerOnly<Contact> | undefined {
  const contacts = new Contacts(world, clubRecord?.club ?? '');
  return clubRecord
    ? contacts.find(account.userAccountId)
    : contacts.contactOf(createEmptyMembership(account));
}

/**
 * Whether the signed-in person is an administrator who may create a link that opens the app as another member. The
 * administrator needs all rights of that member, unless the link only opens the registration form.
 */
export function canOpenAppAs(session: Session, userAccountId: number, purpose: Purpose = 'assume'): boolean {
  const { rights, world, club } = session;
  const rightsOfMember = new Session(world, userAccountId, club).rights;
  const hasAllTheirRights = officerRights.every((right) => rights[right] || !rightsOfMember[right]);
  const isOnlyForForm = purpose === 'registration';
  const canManageMembers = session.isAdministrator && rights.canManageMembers;
  return canManageMembers && (isOnlyForForm || hasAllTheirRights);
}

/**
 * If somebody is in the club twice, moves the answers and payments of the duplicate to the record that stays. Also
 * copies the birthday if the staying record has none.
 */
function mergeDuplicate(session: Session, duplicate: Member, stayingId: number | undefined): void {
  const { world, club } = session;
  refuseUnless(
    session.rights.canEditAllDetails,
    'Only administrators who can see members’ details can do this',
  );
  const stayingMember = openMember(session, stayingId, 'manage');
  const stayingAccount = world.accounts.get(stayingMember.userAccountId)!;
  const duplicateAccount = world.accounts.get(duplicate.userAccountId)!;
  refuseUnless(isSamePerson(stayingAccount, duplicateAccount), 'These are two different people');

  // Only the duplicate may have a birthday, for example if a coach has entered the child without one.
  const hasBirthday = !!world.personIn(club, stayingMember.userAccountId)?.dob;
  if (!hasBirthday) {
    storePersonalDetails(session, stayingMember, { dob: duplicateAccount.dob });
  }
  copyAnswers(session, duplicate.userAccountId, stayingMember.userAccountId);
  moveInvoicesToMember(session, duplicate.userAccountId, stayingMember.userAccountId);
}

type InviteRequest = HandlerRequest<'inviteUser'>;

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
