import { countries, countryByCode } from '@common/countries';
import {
  guardianIdsOf,
  isInCurrentSeason,
  isLive,
  isWaiting,
  parsePosition,
  relativeIds,
} from '@common/members';
import { mergeChanges } from '@common/merge-changes';
import type { Rights } from '@common/rights';
import { HOUR_MS } from '@common/time';
import { EVERYTHING_VISIBLE, visibleContact, type ServerOnly } from '@common/visibility';
import type {
  BrivelSettings,
  ClubData,
  Contact,
  ContactAddress,
  ContactsMethods,
  NewContact,
  ProfileFieldsUpdate,
  ProfileUpdate,
  SettingsBefore,
} from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { chatsOf } from '../chats/state';
import { attendanceOf } from '../events/events';
import { calendarOf, inviteToFutureEvents } from '../events/state';
import {
  allow,
  Refusal,
  refuseUnless,
  Session,
  type Handlers,
  type UntrustedId,
  type WithUntrustedIds,
} from '../handlers';
import { invite } from '../members-center/invitation';
import { createPass } from '../passes';
import { removeMonthlyPayer } from '../payments/accounts/monthly-payment';
import { moveInvoicesToMember } from '../payments/invoices/handing-on';
import { withdrawPaymentRequests } from '../payments/invoices/not-joining';
import { isMissingId, matchesAnyId, matchesId } from '../record-access';
import { handOnAnswers, keepText } from '../registration/questions';
import { isSamePerson } from '../registration/same-person';
import { visibleClubRecord } from '../session/clubs';
import { checkPassword, isGuardianInTwoClubs, mayNeedGuardian, plainPhoneNumber } from '../sign-up/accounts';
import type { Account, Member, Purpose, StoredClub, World } from '../world';
import { changeAddress } from './address-changes';
import { administratorIdsOf, isLastAdministrator } from './administrators';
import { confirmChildMembership, storePersonalDetails } from './profiles';
import { account, member, team } from './record-access';
import { Contacts, labelsOf, MemberView, pushMember } from './records';
import { putOnTeam, refuseUnlessCanGiveRole, removeFormerGuardian, rolesOf } from './roles';
import { canChangeSignIn, changeSignIn } from './sign-in-changes';
import { addressFieldsOnReturn, directoryOf, restoreFirstJoined } from './state';
import { reportHiddenMember, storeAddressFields } from './stored-address';

/** Rights that ordinary members don’t have. */
const administering = [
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
    'canSetUpClub',
    'clubFixtures',
  ] as const),
] satisfies (keyof Rights)[];

export const memberHandlers: Handlers<ContactsMethods> = {
  syncAddressBook: allow('account', ({ syncTimestamp }, session) => {
    refuseUnless(session.world.membership(session.club, session.userId), 'There is no active address link');
    // The app sends this request when the person opens the club. If they came by a link with a pass, somebody else may
    // be using the link.
    const { world, userId, member: own } = session;
    const arrived = session.pass ? [] : world.recordClubOpened(session.club, userId);
    const brought = world
      .members(session.club)
      .filter(
        (child) => !session.pass && child.detailsTypedByClub && isGuardianInTwoClubs(world, child, userId),
      );
    for (const child of brought) {
      confirmChildMembership(session, child);
    }
    for (const member of [...arrived, ...brought]) {
      tellAdministrators(session, member);
    }
    const view = new MemberView(session);
    const changed = view.contacts
      .all({ deleted: true })
      .filter((contact) => contact.lastEditedTimestamp > syncTimestamp && view.canKnowOf(contact))
      .map((contact) => view.show(contact));
    const { clubRecord } = session;
    // The person may have been accepted since the last sync, and may now see more of the club’s record.
    const latest = Math.max(clubRecord.lastEditedTimestamp, own.edited);
    const news = syncTimestamp > -1 && latest > syncTimestamp;
    return { contacts: changed, ...(news && { updatedClub: visibleClubRecord(session, clubRecord) }) };
  }),

  getContacts: allow('waiting', ({ userAccountIds, userNames }, session) => {
    const view = new MemberView(session);
    const asked = view.contacts.all({ deleted: true, among: matchesAnyId(userAccountIds) });
    const names = new Set(userNames?.map((email) => email.toLowerCase()));
    // On the club’s website, an email address in a text is replaced by a form that writes to the member. This only
    // works if the app learns whose address it is.
    const hidesEmails = session.pass?.purpose === 'render';
    // If people may not see an email address, they don’t learn whose it is, either.
    const named = names.size
      ? view.contacts
          .all()
          .filter((contact) => names.has(contact.email.toLowerCase()))
          .filter((contact) => view.canSeeDetails(contact) || hidesEmails)
      : [];
    const known = [...asked, ...named].filter((contact) => view.canKnowOf(contact));
    for (const { userAccountId } of known) {
      session.pass?.drawnPage?.namedUserIds.add(userAccountId);
    }
    return {
      contacts: known.map((contact) => {
        const isNamed = hidesEmails && names.has(contact.email.toLowerCase());
        return { ...view.show(contact), ...(isNamed && { email: contact.email }) };
      }),
    };
  }),

  getMembers: (_, session) => {
    const view = new MemberView(session);
    return {
      contacts: view.contacts
        .all({ deleted: true })
        .filter((contact) => view.canKnowOf(contact))
        .map((contact) => view.show(contact)),
    };
  },

  getSupportContact: allow('account', ({ targetUserAccountId }, session) => {
    const { world, user } = session;
    refuseUnless(user.isSupportUser, 'Only support staff can do this');
    const contact = forSupport(world, account(session, targetUserAccountId, 'see').userAccountId);
    refuseUnless(contact, 'We can’t find this member');
    return { contact };
  }),
  allClubAdministrators: allow('account', ({ lastActive }, { world, user }) => {
    refuseUnless(user.isSupportUser, 'Only support staff can do this');
    const ids = [...world.clubs.keys()]
      .flatMap((club) => world.members(club))
      .filter(({ isAdministrator }) => isAdministrator)
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => (world.accounts.get(id)?.lastActive ?? -1) >= lastActive);
    return { clubAdministators: [...new Set(ids)].flatMap((id) => forSupport(world, id) ?? []) };
  }),

  userActivity: ({ userAccountIds, purpose }, session) => {
    const { world, club, user, userId, pass } = session;
    const isKnown = (id: number) => user.isSupportUser || !!world.membership(club, id);
    const asked = [...world.accounts.keys()].filter(isKnown).filter(matchesAnyId(userAccountIds));
    const userData = asked.flatMap((id) => {
      const account = world.personIn(club, id);
      if (!account) return [];

      const isMember = !!world.membership(club, id);
      const isThere =
        !world.membership(club, id)?.detailsTypedByClub && world.connectionUuidsOf(id).length > 0;
      const lastActive = isThere ? Date.now() : account.lastActive;
      // People who came by a link with a pass can’t get further links.
      const mayHave = () =>
        !pass && (id === userId || user.isSupportUser || canOpenAppAs(session, id, purpose));
      if (!purpose || !mayHave()) return [{ userAccountId: id, lastActive }];

      const link = createPass(purpose, id, isMember ? club : '');
      const identifier = world.issuePass(id === userId ? { ...link, recipientId: id } : link);
      return [{ userAccountId: id, lastActive, identifier }];
    });
    return { userData };
  },

  inviteUser: (person, session) => {
    const { world, club } = session;
    const { contactLabelId, clubRoleId } = person;
    const onto = isMissingId(contactLabelId) ? undefined : team(session, contactLabelId, 'manage');
    refuseUnless(onto || session.rights.canManageMembers, 'You can’t invite people here');
    refuseUnless(person.firstName?.trim(), 'A member needs a name');
    const role = rolesOf(world, club).find((known) => matchesId(clubRoleId, known.clubRoleId));
    refuseUnlessCanGiveRole(session, role?.name);
    const known = findAccount(session, person);
    const there = known && world.membership(club, known.userAccountId);
    if (there) {
      const { firstName } = world.personIn(club, known.userAccountId) as Account;
      return {
        message: `${firstName} is ${there.waiting ? 'waiting to be let in' : 'already part of this club'}`,
      };
    }

    const isAnew = !!known && isNobodysWord(session, known);
    // Only clubs that have removed this person again had entered their details. So the new details replace the old
    // ones.
    if (isAnew && !findAccount(session, person, known)) {
      Object.assign(known, profileOf(person));
    }
    const account = known ? typed(session, known.userAccountId, person) : addAccount(session, person);
    const left = directoryOf(world).formerMembers.get(club)?.get(account.userAccountId);
    const member = world.joinClub(club, account.userAccountId, {
      ...(known && { detailsTypedByClub: account }),
      // People who are grown up by now come back without guardians.
      guardianIds: left && mayNeedGuardian(known ?? account) ? guardianIdsOf(left, left.addressBookId) : [],
    });
    restoreFirstJoined(world, member);
    if (role && onto) {
      putOnTeam(world, member, onto.teamId, role);
    } else if (!onto && role?.name !== 'Guardian') {
      welcome(world, member);
    }
    const invited = !person.delayInvite && invite(session, account.userAccountId);
    const { inactive, ...address } = person.address ?? {};
    directoryOf(world).addresses.set(member.addressId, {
      ...(!isAnew && addressFieldsOnReturn(world, club, account.userAccountId)),
      ...postal(address),
      position: parsePosition(address.position),
      invitationDateTimestamp: invited ? Date.now() : -1,
      inactive: inactive === true ? Date.now() : -1,
      contactAccount: account.registered === -1,
    });
    for (const { clubRegistrationOptionId: id, registrationOptionValue } of person.registrationOptionValues ??
      []) {
      keepText(session, id, account.userAccountId, registrationOptionValue.textValue, isAnew);
    }
    return { contact: new MemberView(session).member(member) };
  },

  resendInvite: ({ targetUserAccountId }, session) => {
    const invited = member(session, targetUserAccountId, 'decide');
    const { invitationDateTimestamp } = new MemberView(session).contacts.contactOf(invited).address;
    if (Date.now() - invitationDateTimestamp < HOUR_MS) return { message: 'The last invite isnt old enough' };

    refuseUnless(invite(session, invited.userAccountId), 'That did not seem to be a phone number');
    storeAddressFields(session, invited, { invitationDateTimestamp: Date.now() });
    return { contact: new MemberView(session).member(invited) };
  },

  deleteContact: ({ targetUserAccountId, sameAs }, session) => {
    const gone = member(session, targetUserAccountId, 'remove');
    refuseUnless(!isLastAdministrator(session, gone.userAccountId), 'A club needs an administrator');
    refuseUnless(
      !isOnlyGuardianOfAny(session, gone),
      'A child in the club has no other guardian. Add one first.',
    );
    if (!isMissingId(sameAs)) {
      refuseUnless(
        session.rights.canSeeAllDetails,
        'Only administrators who can see members’ details can do this',
      );
      const staying = member(session, sameAs, 'decide');
      const { userAccountId } = staying;
      const stays = session.world.accounts.get(userAccountId)!;
      const twice = session.world.accounts.get(gone.userAccountId)!;
      refuseUnless(
        isSamePerson(stays, { ...twice, dateOfBirth: twice.dob ?? '' }),
        'These are two different people',
      );
      // The two records of a child may complete each other: a coach may have entered only the name, and a parent the
      // birthday.
      if (!session.world.personIn(session.club, userAccountId)?.dob) {
        storePersonalDetails(session, staying, { dob: twice.dob });
      }
      handOnAnswers(session, gone.userAccountId, userAccountId);
      moveInvoicesToMember(session, gone.userAccountId, userAccountId);
    }
    const view = new MemberView(session);
    const before = view.contacts.contactOf(gone);
    const isTurnedAway = isWaiting(before) && !before.address.waitingData?.declinedById;
    const deletedContact = view.show(removeFromClub(session, before));
    if (isTurnedAway) {
      withdrawPaymentRequests(gone.userAccountId, session);
    }
    // When parents have no other child on a team, they leave the team and its chats, too.
    for (const id of gone.guardianIds) {
      removeFormerGuardian(session, id, gone);
      const parent = session.world.membership(session.club, id);
      if (parent) {
        pushMember(session, 'activateUser', parent, [id]);
      }
    }
    return { deletedContact };
  },

  updateProfile: allow('waiting', (update, session) =>
    'updateFields' in update ? updateFields(update, session) : updateWhole(update, session),
  ),

  /**
   * Marks a member as active or inactive. Members may do this themselves, although they can’t change the field
   * `inactive` in their profile.
   */
  activateUser: allow('waiting', ({ targetUserAccountId, active, notifyAll }, session) => {
    const back = member(session, targetUserAccountId, 'speak');
    storeAddressFields(session, back, { inactive: active ? -1 : Date.now() });
    if (notifyAll) {
      tellAdministrators(session, back);
    }
    return {};
  }),

  updateBrivelSettings: allow('account', ({ brivelSettings, before, targetUserAccountId }, session) => {
    const isOwn = targetUserAccountId === undefined || matchesId(targetUserAccountId, session.userId);
    const id = isOwn ? session.userId : member(session, targetUserAccountId, 'speak').userAccountId;
    const account = profileFor(session, id);
    account.edited = Date.now();
    return { brivelSettings: changeSettings(session, account, brivelSettings, before) };
  }),

  clubAdmin: ({ targetUserAccountId, action }, session) => {
    refuseUnless(action === 'add' || action === 'remove', 'Somebody is an administrator, or not');
    const isOwnEnd = action === 'remove' && !session.pass && matchesId(targetUserAccountId, session.userId);
    const officer = isOwnEnd ? session.member : member(session, targetUserAccountId, 'appoint');
    const last = action === 'remove' && isLastAdministrator(session, officer.userAccountId);
    refuseUnless(!last, 'A club needs an administrator');
    refuseUnless(action === 'remove' || !officer.waiting, 'Please accept them into the club first');
    Object.assign(officer, { isAdministrator: action === 'add', edited: Date.now() });
    pushMember(session, 'activateUser', officer, [officer.userAccountId]);
    return { contact: new MemberView(session).member(officer) };
  },

  /** Tells webmasters whether the person who is editing a page is still online. */
  connectedDevices: ({ targetUserAccountId }, session) => {
    const { userAccountId } = member(session, targetUserAccountId, 'see');
    const deviceKeys = session.hasOpenedClub(userAccountId)
      ? session.world.connectionUuidsOf(userAccountId)
      : [];
    return { connectedDevices: { deviceKeys } };
  },

  getContactsAttendance: ({ targetUserAccountId, from, to }, session) => {
    const { userAccountId } = member(session, targetUserAccountId, 'details');
    return { eventFixtures: attendanceOf(session, userAccountId, from, to) };
  },

  /** The signed-in person’s rights decide who is returned. The labels in the request don’t matter. */
  waitingUsers: (_, session) => {
    const view = new MemberView(session);
    return {
      waitingUsers: view.contacts
        .all()
        .filter((contact) => isWaiting(contact) && view.canManageMember(contact))
        .map((contact) => view.show(contact)),
    };
  },
};

/** Adds a member without a team to the group for new registrations, so that the club’s lists contain them. */
function welcome(world: World, member: Member): void {
  const group = labelsOf(world, member.club).find(
    (label) =>
      label.displayRegistration &&
      !label.displayTeam &&
      !label.displayAddressBook &&
      isLive(label) &&
      isInCurrentSeason(label),
  );
  const player = rolesOf(world, member.club).find(({ isPlayer }) => isPlayer);
  if (group && player) {
    putOnTeam(world, member, group.contactLabelId, player);
  }
}

const withoutClub = ({ userAccountId, registered, edited }: Account): Member => ({
  userAccountId,
  addressId: -1,
  club: '',
  joined: registered,
  edited,
  isAdministrator: false,
  isTreasurer: false,
  roles: [],
  guardianIds: [],
});

/** Returns what support staff see of a person: all their clubs, with those that they run first. */
function forSupport(world: World, userAccountId: number): Contact | undefined {
  const runs = ({ club }: StoredClub) => Number(!!world.membership(club, userAccountId)?.isAdministrator);
  const clubs = world.clubsOf(userAccountId).sort((one, other) => runs(other) - runs(one));
  const [first] = clubs;
  const account = world.accounts.get(userAccountId);
  if (!account) return undefined;

  const contacts = new Contacts(world, first?.club ?? '');
  const contact = first ? contacts.find(userAccountId) : contacts.contactOf(withoutClub(account));
  if (!contact) return undefined;

  const dravoVouchers = clubs.map(({ club, title, createdDateTimestamp }) => ({
    club,
    title,
    createdDateTimestamp,
  }));
  return { ...visibleContact(EVERYTHING_VISIBLE, contact), dravoVouchers };
}

/**
 * Whether somebody may create a link that opens the app as another member. They need all the rights that this member
 * has. A link to the registration form gives no rights, so it only needs an administrator who manages members.
 */
export function canOpenAppAs(session: Session, userAccountId: number, purpose: Purpose = 'assume'): boolean {
  const { rights, world, club } = session;
  const theirs = new Session(world, userAccountId, club).rights;
  const isAbove =
    purpose === 'registration' || administering.every((right) => rights[right] || !theirs[right]);
  return session.isAdministrator && rights.canManageMembers && isAbove;
}

/** Returns a member as they are before a change. */
function profileOfMember(session: Session, named: UntrustedId | number) {
  const found = member(session, named, 'see');
  const view = new MemberView(session);
  return { member: found, contact: view.contacts.contactOf(found), view };
}

/** Removes a member from the club. Their record is kept, in case they come back. */
export function removeFromClub(
  { world, club }: Pick<Session, 'world' | 'club'>,
  contact: ServerOnly<Contact>,
): ServerOnly<Contact> {
  const now = Date.now();
  const createdTimestamp =
    world.membership(club, contact.userAccountId)?.firstJoined ?? contact.address.createdTimestamp;
  const deletedContact: ServerOnly<Contact> = {
    ...contact,
    deleted: now,
    lastEditedTimestamp: now,
    address: { ...contact.address, createdTimestamp, deleted: now },
  };
  const { formerMembers } = directoryOf(world);
  formerMembers.set(club, new Map(formerMembers.get(club)).set(contact.userAccountId, deletedContact));
  world.leaveClub(club, contact.userAccountId);
  world.push('deleteContact', club, {}, [contact.userAccountId]);
  // Other devices have to learn that this person is no longer a guardian or payer.
  for (const other of world.members(club)) {
    removeMonthlyPayer(world, other, contact.userAccountId);
    if (other.guardianIds.includes(contact.userAccountId)) {
      other.edited = now;
    }
  }
  return deletedContact;
}

/** Shows the member to administrators at once, without a reload. */
function tellAdministrators(session: Session, member: Member): void {
  pushMember(session, 'activateUser', member, administratorIdsOf(session));
}

function findAccount(
  { world }: Session,
  { email, mobileNumber }: WithUntrustedIds<NewContact>,
  except?: Account,
): Account | undefined {
  const mail = email?.trim().toLowerCase();
  const phone = plainPhoneNumber(mobileNumber ?? '');
  return [...world.accounts.values()].find(
    (account) =>
      account !== except &&
      ((mail && account.email.toLowerCase() === mail) ||
        (phone && account.mobiles.some(({ number }) => plainPhoneNumber(number) === phone))),
  );
}

/**
 * Whether everything known about a person was typed by clubs that have removed them again, for example after importing
 * a wrong list. Then the person never signed up, and has never had a guardian.
 */
function isNobodysWord({ world }: Session, { userAccountId, registered }: Account): boolean {
  if (registered !== -1 || world.clubsOf(userAccountId).length) return false;
  const past = [...directoryOf(world).formerMembers.values()].flatMap(
    (left) => left.get(userAccountId) ?? [],
  );
  return past.every(({ guardians, addressBookId }) => !relativeIds(guardians, addressBookId).length);
}

function addAccount({ world, clubRecord }: Session, person: WithUntrustedIds<NewContact>): Account {
  return world.addAccount({ ...profileOf(person), ...countryOfClub(clubRecord) });
}

/** New members get the club’s country, because most of them live there. */
function countryOfClub({ countryCode }: Pick<ClubRecord, 'countryCode'>) {
  const { id = 0, name = '' } = countryByCode(countryCode) ?? {};
  return { countryId: id, countryName: name };
}

/** Creates the club’s own record of somebody who already has an account. It contains only what the club typed. */
function typed(
  { clubRecord }: Session,
  userAccountId: number,
  person: WithUntrustedIds<NewContact>,
): Account {
  const there = { ...countryOfClub(clubRecord), timezoneOffset: 0 };
  const withoutPicture = { portraitSource: '', hasProfileImage: false };
  return { ...profileOf(person), ...there, ...withoutPicture, userAccountId, edited: Date.now() };
}

function profileOf({ mobileNumber, ...person }: WithUntrustedIds<NewContact>) {
  const { firstName = '', lastName = '', email = '', dob = '', gender = '', occupation = '' } = person;
  const mobiles = mobileNumber ? [{ number: mobileNumber, mobileVerified: false }] : [];
  const never = { registered: -1, lastActive: -1 };
  return { firstName, lastName, email, dob, gender, occupation, mobiles, ...never };
}

/** The postal address and notes of a new member. Fields that would give them rights are left out. */
function postal({
  address1,
  address2,
  address3,
  city,
  state,
  postCode,
  notes,
}: WithUntrustedIds<Partial<ContactAddress>>) {
  const fields = { address1, address2, address3, city, state, postCode, notes };
  return Object.fromEntries(Object.entries(fields).filter(([, text]) => text));
}

function isOnlyGuardianOfAny({ world, club }: Session, { userAccountId }: Member): boolean {
  return world.members(club).some(({ guardianIds }) => {
    const present = guardianIds.filter((id) => world.membership(club, id));
    return present.length === 1 && present[0] === userAccountId;
  });
}

function updateWhole(update: WithUntrustedIds<ProfileUpdate>, session: Session) {
  const { world, userId } = session;
  const named = update.targetUserAccountId ?? userId;
  const { member, contact, view } = profileOfMember(session, named);
  refuseUnless(mayEdit(session, view, contact), 'You can’t change this profile');
  refuseUnless(update.firstName.trim(), 'A member needs a name');
  const own = contact.userAccountId === userId;
  const email = update.email.trim().toLowerCase();
  const isSame = email === contact.email.toLowerCase();
  refuseUnless(
    isSame || givesWayIn(session, contact.userAccountId),
    'Only administrators who can see members’ details can do this',
  );
  const other =
    email &&
    !member.detailsTypedByClub &&
    !isSame &&
    [...world.accounts.values()].find(
      (known) => known.email.toLowerCase() === email && known.userAccountId !== contact.userAccountId,
    );
  if (other) return handOver(session, member, other, update);

  const account = profileFor(session, contact.userAccountId);
  const edited = Date.now();
  const country = countries.find(({ id }) => matchesId(update.countryId, id));
  const { firstName, lastName, gender, dob, occupation } = update;
  storePersonalDetails(session, member, {
    firstName,
    lastName,
    gender,
    dob,
    occupation,
    ...(country && { countryId: country.id, countryName: country.name }),
  });
  const toConfirm = changeSignIn(session, account, { email: update.email.trim() });
  account.edited = edited;
  // Another parent may have taken over the payments since the app loaded the profile, so the payer isn’t changed here.
  const { autoPayerId, autoPayAgreed, ...address } = update.address ?? {};
  void [autoPayerId, autoPayAgreed];
  if (update.address) {
    changeAddress(session, { member, contact, view }, address);
  }
  // People who fill in their own profile no longer count as entered by the club.
  if (own) {
    storeAddressFields(session, member, { contactAccount: false });
  }
  return {
    userAccountId: contact.userAccountId,
    ...(own ? { lastEdited: edited } : { targetUserAccountId: contact.userAccountId }),
    ...(toConfirm && { toConfirm }),
    contacts: [new MemberView(session).member(member)],
  };
}

/** Returns the person’s own account, or the record of a member that the club may see and change. */
function profileFor({ world, club, userId, pass }: Session, userAccountId: number): Account {
  const own = !pass && userAccountId === userId ? world.accounts.get(userId) : undefined;
  return own ?? (world.familyRecordOf(club, userAccountId) as Account);
}

/**
 * Whether the person may edit a profile: their own, their dependants’, and those of people whom the club entered and
 * who haven’t signed up.
 */
function mayEdit(session: Session, view: MemberView, contact: ServerOnly<Contact>): boolean {
  const isOpen = contact.address.contactAccount && view.canManageMember(contact);
  return session.canActFor(contact.userAccountId) || session.rights.canSeeAllDetails || isOpen;
}

/**
 * Whether the person may change how a member signs in. A member’s coach may not: any coach can add any member to their
 * team, and could then take over the account.
 */
const givesWayIn = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || session.rights.canSeeAllDetails;

/**
 * Gives a member’s place in the club to the other account that has this email address. The owner of that account has to
 * prove it with a password or credential.
 */
function handOver(
  session: Session,
  member: Member,
  other: Account,
  { password = '', ownerHash = '' }: Pick<ProfileUpdate, 'password' | 'ownerHash'>,
) {
  const { world, club, userId } = session;
  const { userAccountId } = other;
  const isOwn = member.userAccountId === userId;
  const isTheirs = canChangeSignIn(session, world.accounts.get(member.userAccountId) as Account);
  refuseUnless(isTheirs, 'Somebody else has this email address');
  const isOwner = world.ownerOf(ownerHash) === userAccountId;
  if (!isOwner && !(password && checkPassword(world, userAccountId, password))) {
    throw new Refusal('Somebody else has this email address', {
      existing: password ? 'passwordIncorrect' : 'passwordRequired',
      existingUserId: userAccountId,
    });
  }

  refuseUnless(!world.membership(club, userAccountId), `${other.firstName} is already part of this club`);
  // The other account doesn’t get the member’s rights. So the club’s last administrator can’t hand over their place.
  refuseUnless(!isLastAdministrator(session, member.userAccountId), 'A club needs an administrator');
  const { addresses, relatives } = directoryOf(world);
  keepRelations(session, member, userAccountId);
  const { clubAccesses, isWebmaster, clubData, ...address } = addresses.get(member.addressId) ?? {};
  void [clubAccesses, isWebmaster];
  // The owner of the other account hasn’t agreed to payments from their card.
  addresses.set(member.addressId, { ...address, clubData: { ...clubData, autoPay: undefined } });
  calendarOf(world, club).moveInvitations(member.userAccountId, userAccountId);
  world.leaveClub(club, member.userAccountId);
  const roles = member.roles.filter(({ isManager }) => !isManager);
  const withoutRights = {
    isAdministrator: false,
    isTreasurer: false,
    noPayments: false,
    roles,
    userAccountId,
  };
  const joined = world.joinClub(club, userAccountId, { ...member, ...withoutRights, edited: Date.now() });
  const newer = (id: number) => (id === member.userAccountId ? userAccountId : id);
  for (const other of world.members(club)) {
    other.guardianIds = other.guardianIds.map(newer);
    const related = relatives.get(other.addressId);
    if (related) {
      relatives.set(other.addressId, new Set([...related].map(newer)));
    }
    const known = addresses.get(other.addressId);
    // The new account hasn’t agreed to any monthly payment yet.
    if (known?.autoPayerId === member.userAccountId) {
      addresses.set(other.addressId, { ...known, autoPayerId: userAccountId, autoPayAgreed: null });
    }
  }
  handOnFamily(session, member.userAccountId, other);
  const teamIds = joined.roles.map(({ teamId }) => teamId);
  inviteToFutureEvents(world, joined, teamIds);
  chatsOf(world).updateTeamChats(joined, teamIds);
  handOnAnswers(session, member.userAccountId, userAccountId);
  moveInvoicesToMember(session, member.userAccountId, userAccountId);
  return {
    userAccountId,
    ...(isOwn ? { userHash: world.createCredential(userAccountId) } : { targetUserAccountId: userAccountId }),
    contacts: [new MemberView(isOwn ? session.forMember(userAccountId) : session).member(joined)],
  };
}

/**
 * Passes on the parents and children of an account. People who continue with their own second account keep both. If a
 * parent gives a child its own account, only the child’s parents are passed on.
 */
function handOnFamily({ world, userId }: Session, before: number, account: Account): void {
  const isOwn = before === userId;
  const parentIds = world.accounts.get(before)?.parentIds;
  if (parentIds && (isOwn || mayNeedGuardian(account))) {
    account.parentIds ??= parentIds;
  }
  if (!isOwn) return;

  // The previous account may still be in other clubs, so it also stays a parent.
  const accounts = [...(world.clubsOf(before).length ? [before] : []), account.userAccountId];
  for (const child of world.accounts.values()) {
    child.parentIds = child.parentIds?.flatMap((id) => (id === before ? accounts : id));
  }
}

/**
 * Keeps how the member is related to others. For example, a mother stays the mother, whatever gender the new account
 * has.
 */
function keepRelations({ world, club }: Session, member: Member, newId: number): void {
  const { relationships } = directoryOf(world);
  const { dependants, guardians, addressBookId } = new Contacts(world, club).contactOf(member);
  for (const [childId, link] of Object.entries(dependants[addressBookId] ?? {})) {
    if (link?.relationshipType) {
      relationships.set(`${newId} ${childId}`, link.relationshipType);
    }
  }
  for (const [guardianId, link] of Object.entries(guardians[addressBookId] ?? {})) {
    if (link?.relationshipType) {
      relationships.set(`${guardianId} ${newId}`, link.relationshipType);
    }
  }
}

function updateFields(update: WithUntrustedIds<ProfileFieldsUpdate>, session: Session) {
  const { world, userId } = session;
  const { updateFields: fields } = update;
  const { member, contact, view } = profileOfMember(session, update.targetUserAccountId);
  const { userAccountId: targetUserAccountId } = contact;
  refuseUnless(
    session.canActFor(targetUserAccountId) || view.canManageMember(contact),
    'You can’t change this profile',
  );
  const account = profileFor(session, targetUserAccountId);
  const { address, brivelSettings, notificationSettings, mobiles } = fields;
  let toConfirm = false;
  if (mobiles) {
    // Anybody who has the phone number can sign in with it.
    refuseUnless(givesWayIn(session, targetUserAccountId), 'You can’t change this phone number');
    const numbers = new Set(mobiles.map(({ number }) => plainPhoneNumber(number)));
    const isTaken = [...world.accounts.values()].some(
      (other) =>
        other !== account && other.mobiles.some(({ number }) => numbers.has(plainPhoneNumber(number))),
    );
    refuseUnless(!isTaken || member.detailsTypedByClub, 'Somebody else has this phone number');
    toConfirm = changeSignIn(session, account, { mobiles });
  }
  const { firstName, lastName, gender, dob, occupation, portraitSource } = fields;
  const isForAll = storePersonalDetails(session, member, {
    firstName,
    lastName,
    gender,
    dob,
    occupation,
    ...(portraitSource === '' && { portraitSource, hasProfileImage: false }),
  });
  if (portraitSource === '') {
    const clubs = isForAll ? world.clubsOf(targetUserAccountId).map(({ club }) => club) : [member.club];
    for (const club of clubs) {
      reportHiddenMember(world, club, targetUserAccountId);
    }
  }
  const last = world
    .clubsOf(userId)
    .find(({ dravoVoucherId }) => matchesId(fields.lastDravoVoucherId, dravoVoucherId));
  if (last && targetUserAccountId === userId) {
    session.user.lastDravoVoucherId = last.dravoVoucherId;
  }
  // A coach may not change which notifications a member gets.
  if (mayEdit(session, view, contact)) {
    if (brivelSettings) {
      changeSettings(session, account, brivelSettings, update.before);
    }
    if (notificationSettings) {
      account.notificationSettings = notificationSettings;
    }
  } else if (brivelSettings && view.canManageMember(contact)) {
    account.brivelSettings = { ...account.brivelSettings, ...governingBodyMarksOf(brivelSettings) };
  }
  account.edited = Date.now();
  if (address) {
    const { position, ...others } = address;
    const known = position === undefined ? {} : { position: parsePosition(position) ?? null };
    const wanted = { ...others, ...known };
    const isKept = changeAddress(session, { member, contact, view }, wanted, update.sendConfirmationEmail);
    const isPayment = payFrom(session, member, address.clubData);
    refuseUnless(isKept || isPayment, 'Your role doesn’t cover this');
    // Updates the menu on the member’s devices, because their rights have changed.
    if (address.clubAccesses) {
      pushMember(session, 'activateUser', member, [targetUserAccountId]);
    }
  }
  const contacts = [new MemberView(session).member(member)];
  return { userAccountId: userId, targetUserAccountId, ...(toConfirm && { toConfirm }), contacts };
}

/** Keeps only the fields about governing bodies, which managers of the member may change. */
function governingBodyMarksOf(sent: BrivelSettings): BrivelSettings {
  const { ngbRegistration, ngbMembershipId, ehParticipation } = sent;
  return {
    ...(ngbRegistration !== undefined && { ngbRegistration }),
    ...(ngbMembershipId !== undefined && { ngbMembershipId }),
    ...(ehParticipation !== undefined && { ehParticipation }),
  };
}

/**
 * Sets how somebody makes their monthly payments. Only the payers themselves can choose this. The club’s treasurers can
 * only end it.
 */
function payFrom(session: Session, payer: Member, { autoPay }: Pick<ClubData, 'autoPay'> = {}): boolean {
  const { rights, pass, userId, world } = session;
  const { paymentMethod } = autoPay ?? {};
  const isOwn = payer.userAccountId === userId && !pass;
  if (paymentMethod === undefined || !(isOwn || (!paymentMethod && rights.canManagePayments))) return false;

  const { clubData } = directoryOf(world).addresses.get(payer.addressId) ?? {};
  storeAddressFields(session, payer, { clubData: { ...clubData, autoPay: { paymentMethod } } });
  return true;
}

/** Changes a person’s settings. Only the person themselves sees and changes whom they have blocked. */
function changeSettings(
  { userId }: Session,
  account: Account,
  sent: BrivelSettings,
  before?: SettingsBefore,
): BrivelSettings {
  const latest = account.brivelSettings ?? {};
  const settings = before ? mergeChanges(before.brivelSettings, sent, latest) : sent;
  const { contactsFilter } = latest;
  const isOwn = account.userAccountId === userId;
  account.brivelSettings = isOwn ? settings : { ...settings, ...(contactsFilter && { contactsFilter }) };
  return isOwn ? settings : sent;
}
