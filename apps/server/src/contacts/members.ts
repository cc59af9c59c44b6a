import { isWaiting } from '@common/members';
import type { Rights } from '@common/rights';
import { isSamePerson } from '@common/same-person';
import { HOUR_MS } from '@common/time';
import { EVERYTHING_VISIBLE, visibleContact, type ServerOnly } from '@common/visibility';
import type { Contact, ContactsMethods, LinkPurpose } from '@common/wire/contacts';
import { attendanceOf } from '../events/events';
import { reportLostClub } from '../events/leaving-team';
import { allow, refuseUnless, Session, type Handlers } from '../handlers';
import { inviteMember } from '../members-center/invitation';
import { createPass } from '../passes';
import { moveInvoicesToMember } from '../payments/invoices/handing-on';
import { withdrawPaymentRequests } from '../payments/invoices/not-joining';
import { hasBlocked } from '../protection/blocked-people';
import { isMissingId, matchesAnyId, matchesId } from '../record-access';
import { copyAnswers } from '../registration/questions';
import { isEnteredByClub } from '../registration/team-requests';
import { visibleClubRecord } from '../session/clubs';
import type { Account, Member, Purpose, StoredClub, World } from '../world';
import { announceChangedRights } from './administrator-letters';
import { isLastAdministrator, refuseToRemoveOtherParent } from './administrators';
import { enterPerson } from './entering-people';
import { findAbandonedChild, removeFromClub } from './leaving-club';
import { pushToAdministrators, recordClubOpened } from './opening-club';
import { handOnPlace } from './place-in-club';
import { changeProfileFields, changeSettings, findEditableAccount, saveProfile } from './profile-changes';
import { storePersonalDetails } from './profiles';
import { account as openAccount, member as openMember } from './record-access';
import { Contacts, MemberView, pushMember } from './records';
import { removeFormerGuardian } from './roles';
import { storeAddressFields } from './stored-address';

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

      const lastActive = lastActivityOf(account, session);
      const getsLink = !!purpose && canCreateLink(session, userAccountId, purpose);
      if (!getsLink) return [{ userAccountId, lastActive }];

      const identifier = createLinkPass(session, userAccountId, purpose);
      return [{ userAccountId, lastActive, identifier }];
    });
    return { userData };
  },

  inviteUser: enterPerson,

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
    if (isMissingId(sameAs)) {
      refuseToRemoveOtherParent(session, userAccountId);
      reportLostClub(session, member);
    } else {
      mergeDuplicate(session, member, sameAs);
    }

    const view = new MemberView(session);
    const contact = view.contacts.contactOf(member);
    const isDeclinedByRemoval = isWaiting(contact) && !contact.address.waitingData?.declinedById;
    announceChangedRights(session, contact, undefined);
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
    announceChangedRights(session, contactBefore, contacts.contactOf(member));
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

/** When somebody last used the app, or 0 if they have blocked the signed-in person. Officers and coaches still see it. */
function lastActivityOf({ userAccountId, lastActive }: Account, session: Session): number {
  if (hasBlocked(session.world, userAccountId, session.userId)) {
    const view = new MemberView(session);
    const contact = view.contacts.find(userAccountId);
    if (!contact || !view.canSeeActivity(contact)) return 0;
  }
  return isOnline(session, userAccountId) ? Date.now() : lastActive;
}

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
