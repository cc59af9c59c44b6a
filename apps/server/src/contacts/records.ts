import { Environment } from '@common/environment';
import {
  currentManagerLabelIds,
  fullName,
  isLive,
  labelsById,
  managesAnyLabel,
  parseGender,
  relativeIds,
} from '@common/members';
import { canManageMembers } from '@common/rights';
import { SCHOOL, sports } from '@common/sports';
import { DAY_MS } from '@common/time';
import {
  type ServerOnly,
  type Visibility,
  familyMemberIds,
  NOTHING_VISIBLE,
  visibilityFor,
  visibleContact,
} from '@common/visibility';
import type {
  AddressLabel,
  ClubRole,
  Contact,
  ContactAddress,
  ContactLabel,
  Relations,
} from '@common/wire/contacts';
import type { Session } from '../handlers';
import { isPersonalPass } from '../passes';
import { canReadNotes } from '../protection/written-about-members';
import { formCompletedAt } from '../registration/form-completion';
import { createDemoTeamSite } from '../website/demo-teams';
import type { Account, Member, StoredClub, Team, TeamRole, World } from '../world';
import { enteredPersonOf } from './entered-people';
import {
  type Directory,
  createDemoAddress,
  createLabel,
  directoryOf,
  findFormerRecord,
  fitnessLeagueTeam,
} from './state';

type ClubContext = Pick<Session, 'world' | 'club'>;

/** All teams, sections and groups of a club, also deleted ones and those of earlier seasons. */
export function labelsOf(world: World, club: string): ContactLabel[] {
  const { labels } = directoryOf(world);
  for (const team of world.teamsOf(club)) {
    if (!labels.has(team.teamId)) {
      labels.set(team.teamId, createLabelOfTeam(world, team));
    }
  }
  const addressBookId = world.clubs.get(club)?.addressBookId;
  return [...labels.values()].filter((label) => label.addressBookId === addressBookId);
}

/** Returns these teams and sections, together with all teams below them at any level. */
export function withTeamsBelow({ world, club }: ClubContext, teamIds: readonly number[]): number[] {
  const labels = labelsOf(world, club).filter(isLive);
  const collectedIds = new Set(teamIds);
  let previousCount: number;
  do {
    previousCount = collectedIds.size;
    for (const { contactLabelId, parentContactLabelId } of labels) {
      if (collectedIds.has(parentContactLabelId)) {
        collectedIds.add(contactLabelId);
      }
    }
  } while (collectedIds.size > previousCount);
  return [...collectedIds];
}

/** The accepted members of these teams, and with `includeTeamsBelow` also those of all teams below them. */
export function membersOfTeams(
  { world, club }: ClubContext,
  teamIds: readonly number[],
  { includeTeamsBelow }: { includeTeamsBelow: boolean },
): Member[] {
  const includedTeamIds = new Set(includeTeamsBelow ? withTeamsBelow({ world, club }, teamIds) : teamIds);
  return world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => includedTeamIds.has(teamId)));
}

export function rolesOf(world: World, club: string): ClubRole[] {
  return directoryOf(world).roles.get(club) ?? [];
}

/** Marks the club’s record as changed. Other devices then load all teams and groups again. */
export function makeDevicesReloadLabels(clubRecord: StoredClub): void {
  clubRecord.lastEditedTimestamp = Date.now();
}

function createLabelOfTeam(world: World, team: Team): ContactLabel {
  const { teamId, club, name, kind, parentId, orderIndex } = team;
  const { addressBookId = 0, sportCodeId = -1 } = world.clubs.get(club) ?? {};
  const label: ContactLabel = {
    ...createLabel(teamId, addressBookId, name, orderIndex),
    parentContactLabelId: parentId,
    parentSectionContactLabelId: parentId,
    displayTeam: kind === 'team',
    displayAddressBook: kind === 'section',
    displayManagement: kind === 'group' && /committee/i.test(name),
    sportCodeId: findSportCode(name) ?? sportCodeId,
  };
  const isInMainDemoClub = club === 'saltmarsh';
  if (isInMainDemoClub && kind === 'team') {
    label.sitesData = createDemoTeamSite(world, team);
  }
  if (isInMainDemoClub && name === fitnessLeagueTeam) {
    const leagueStart = Date.now() - 30 * DAY_MS;
    label.fitnessLeague = leagueStart;
  }
  return label;
}

/** Finds the sport in a team’s name, for clubs with several sports. */
function findSportCode(teamName: string): number | undefined {
  const sportCodes = Object.keys(sports).map(Number);
  return sportCodes.find((code) => code !== SCHOOL && teamName.includes(sports[code] as string));
}

/** Makes up which device and version of the app somebody in a demo club uses. */
function createDemoDevice({ userAccountId, brivelSettings }: Account) {
  const devices = [
    { iosApp: true, deviceName: 'iPhone' },
    { androidApp: true, deviceName: 'Pixel 8' },
    undefined,
  ];
  const device = devices[userAccountId % devices.length];
  if (!device) return {};

  const { deviceName, ...usedApp } = device;
  const latestVersion = Environment.appVersion.ios;
  const versions = [latestVersion, latestVersion, '2.1.60', '2.0.12', '1.9.4'];
  const version = versions[userAccountId % versions.length] ?? '';
  return { ...usedApp, brivelSettings: { appVersions: { [deviceName]: version }, ...brivelSettings } };
}

/**
 * The fields of an account that its clubs may see. All other fields are private, such as the club that the person
 * opened last.
 */
function visibleAccountFields(account: Account) {
  const { userAccountId, firstName, lastName, email, dob, gender, occupation, mobiles } = account;
  const { portraitSource, hasProfileImage, countryId, countryName, timezoneOffset, registered } = account;
  const { isSupportUser, notificationSettings } = account;
  return {
    userAccountId,
    firstName,
    lastName,
    email,
    dob,
    gender,
    occupation,
    mobiles,
    portraitSource,
    hasProfileImage,
    countryId,
    countryName,
    timezoneOffset,
    registered,
    ...(isSupportUser && { isSupportUser }),
    ...(notificationSettings && { notificationSettings }),
  };
}

/** Reads the members of a club in the form that the app uses. */
export class Contacts {
  private readonly directory: Directory;
  private readonly addressBookId: number;
  /** For each guardian or relative, the ids of the members to whom they are related. */
  private readonly dependantIds = new Map<number, number[]>();

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.directory = directoryOf(world);
    this.addressBookId = world.clubs.get(club)?.addressBookId ?? 0;
    for (const { userAccountId, namedGuardianIds, addressId } of world.members(club)) {
      const relativeIds = this.directory.relatives.get(addressId) ?? [];
      for (const id of [...namedGuardianIds, ...relativeIds]) {
        this.dependantIds.set(id, [...(this.dependantIds.get(id) ?? []), userAccountId]);
      }
    }
  }

  /** Returns the club’s members, either all of them or only those with a requested id. */
  all({ includesFormerMembers = false, isRequestedId = (id: number) => id > 0 } = {}): ServerOnly<Contact>[] {
    const { world, club, directory } = this;
    const members = world.members(club).filter(({ userAccountId }) => isRequestedId(userAccountId));
    const contacts = members.map((member) => this.contactOf(member));
    if (!includesFormerMembers) return contacts;

    const formerContacts = [...(directory.formerMembers.get(club)?.values() ?? [])].filter(
      ({ userAccountId }) => isRequestedId(userAccountId) && !world.membership(club, userAccountId),
    );
    return [...contacts, ...formerContacts];
  }

  /** Finds a member, or somebody who has left the club. */
  find(userAccountId: number): ServerOnly<Contact> | undefined {
    const { world, club, directory } = this;
    const member = world.membership(club, userAccountId);
    return member ? this.contactOf(member) : directory.formerMembers.get(club)?.get(userAccountId);
  }

  contactOf(member: Member): ServerOnly<Contact> {
    const { userAccountId, isAdministrator, edited, roles } = member;
    const account = this.world.personIn(this.club, userAccountId);
    if (!account) throw new Error(`Member ${userAccountId} has no account`);

    const usesDemoDevice = this.world.isDemo(this.club) && account.registered > -1;
    return {
      unseen: true,
      ...visibleAccountFields(account),
      fullName: fullName(account),
      addressBookId: this.addressBookId,
      address: this.addressOf(member),
      addressLabels: roles.map((role) => this.addressLabelOf(role)),
      dependants: this.dependantsOf(member),
      guardians: this.guardiansOf(member),
      voucherAdministrator: isAdministrator,
      iosApp: false,
      androidApp: false,
      brivelSettings: account.brivelSettings,
      ...(usesDemoDevice ? createDemoDevice(account) : undefined),
      lastActiveTimestamp: account.lastActive,
      lastEditedTimestamp: Math.max(edited, account.edited),
      deleted: -1,
      regData: { checked: formCompletedAt(this.world, member) },
    };
  }

  /** What the club stores about a member. In a demo club, this data is made up when somebody first needs it. */
  private addressOf(member: Member): ContactAddress {
    const { world, club, directory, addressBookId } = this;
    const { addressId, userAccountId, joined, waiting, isTreasurer } = member;
    const storedFields =
      directory.addresses.get(addressId) ?? (world.isDemo(club) ? createDemoAddress(member) : {});
    directory.addresses.set(addressId, storedFields);

    const registeredAt = world.personIn(club, userAccountId)?.registered ?? -1;
    const officerFields: Partial<ContactAddress> = isTreasurer
      ? { clubAccesses: { title: 'Treasurer', roleRef: 'treasurer', access: { isTreasurer: true } } }
      : {};
    const address: ContactAddress = {
      addressId,
      addressBookId,
      deleted: -1,
      inactive: -1,
      invitationDateTimestamp: -1,
      createdTimestamp: joined,
      contactAccount: registeredAt === -1,
      acceptedById: 0,
      ...officerFields,
      ...storedFields,
    };
    if (waiting) {
      const account = world.accounts.get(userAccountId)!;
      const removedBefore = findFormerRecord(world, club, account)?.address.deleted;
      if (removedBefore) {
        address.removedBefore = removedBefore;
      }
      address.acceptedById = 0;
      address.waitingData = {
        registered: waiting.since,
        groupToJoin: waiting.teamId,
        message: waiting.message,
        ...storedFields.waitingData,
      };
    }
    return address;
  }

  /**
   * Whether an administrator who doesn’t belong to a family can decide about its members. People whom the club has only
   * invited don’t count.
   */
  hasAdministratorOutside(familyIds: ReadonlySet<number>): boolean {
    return this.world
      .members(this.club)
      .filter(({ isAdministrator, waiting, detailsTypedByClub }) => {
        const hasOpenedClub = !waiting && !detailsTypedByClub;
        return isAdministrator && hasOpenedClub;
      })
      .some((member) => !familyIds.has(member.userAccountId) && canManageMembers(this.contactOf(member)));
  }

  /** The fields of a member’s address that were changed since they joined. */
  storedAddressOf({ address }: ServerOnly<Contact>): Partial<ContactAddress> | undefined {
    return this.directory.addresses.get(address.addressId);
  }

  private addressLabelOf({ addressLabelId, teamId, ...role }: TeamRole): AddressLabel {
    const clubRoles = this.directory.roles.get(this.club) ?? [];
    return {
      addressLabelId,
      contactLabelId: teamId,
      clubRole: clubRoles.find(({ name }) => name === role.name) ?? { clubRoleId: -1, ...role },
      deletedTimestamp: -1,
      stopEventNotifications: -1,
      stopEventMessages: -1,
      ...this.directory.teamNotificationStops.get(addressLabelId),
    };
  }

  private dependantsOf({ userAccountId }: Member): Relations {
    const dependantIds = this.dependantIds.get(userAccountId) ?? [];
    return this.createRelations(dependantIds, (dependantId) => {
      const guardianIds = this.world.membership(this.club, dependantId)?.namedGuardianIds ?? [];
      return {
        userRelationId: relationId(userAccountId, dependantId),
        dependant: true,
        guardian: guardianIds.includes(userAccountId),
        relationshipType: this.relationshipOf(userAccountId, dependantId),
      };
    });
  }

  private guardiansOf({ userAccountId, addressId, namedGuardianIds }: Member): Relations {
    const relativeIds = this.directory.relatives.get(addressId) ?? [];
    const presentIds = [...namedGuardianIds, ...relativeIds].filter((id) => !this.hasLeftClub(id));
    return this.createRelations(presentIds, (guardianId) => ({
      userRelationId: relationId(guardianId, userAccountId),
      guardian: namedGuardianIds.includes(guardianId),
      relationshipType: this.relationshipOf(guardianId, userAccountId),
    }));
  }

  /** Whether a relative has left the club. The member’s record still contains them, because they may come back. */
  private hasLeftClub(userAccountId: number): boolean {
    const { world, club, directory } = this;
    const isFormerMember = !!directory.formerMembers.get(club)?.has(userAccountId);
    return isFormerMember && !world.membership(club, userAccountId);
  }

  private createRelations(userIds: number[], createRelation: (userId: number) => object): Relations {
    if (!userIds.length) return {};

    const relations = userIds.map((id) => [id, { userAccountId: id, ...createRelation(id) }]);
    return { [this.addressBookId]: Object.fromEntries(relations) };
  }

  /** How a guardian is related to a child, such as “Mother”. If nothing is stored, the guardian’s gender decides. */
  private relationshipOf(guardianId: number, childId: number): string {
    const storedRelationship = this.directory.relationships.get(`${guardianId} ${childId}`);
    if (storedRelationship !== undefined) return storedRelationship;

    const gender = parseGender(this.world.personIn(this.club, guardianId)?.gender);
    if (gender === 'female') return 'Mother';
    return gender === 'male' ? 'Father' : 'Guardian';
  }
}

/** The id of the relation between a guardian and a child. It is the same in the records of both people. */
const relationId = (guardianId: number, childId: number) => guardianId * 100_000 + childId;

/** Removes guardianships that don’t count. Other relatives stay. */
export function filterGuardianships(
  relations: Relations,
  addressBookId: number,
  isCurrent: (userAccountId: number) => boolean,
): Relations {
  const currentEntries = Object.entries(relations[addressBookId] ?? {}).filter(
    ([id, relation]) => !relation?.guardian || isCurrent(Number(id)),
  );
  return currentEntries.length ? { [addressBookId]: Object.fromEntries(currentEntries) } : {};
}

/** Removes the list of people whom a member has blocked. Nobody else may see it, not even with a link. */
export function withoutBlockedPeople<Person extends Pick<Contact, 'brivelSettings'>>(person: Person): Person {
  const { brivelSettings } = person;
  if (!brivelSettings?.contactsFilter) return person;

  return { ...person, brivelSettings: { ...brivelSettings, contactsFilter: undefined } };
}

/**
 * Until people open a club, it sees only what it has typed about them. They themselves see their real details, and whom
 * the club has entered.
 */
function withOwnDetails(
  { world, userId, pass }: Session,
  member: Member,
  contact: ServerOnly<Contact>,
): ServerOnly<Contact> {
  const account = world.accounts.get(userId);
  const hasOpenedClub = !member.detailsTypedByClub && !contact.address.contactAccount;
  if (pass || !account || hasOpenedClub) return contact;

  const address = { ...contact.address, enteredPerson: enteredPersonOf(world, member) };
  return { ...contact, ...visibleAccountFields(account), fullName: fullName(account), address };
}

/** What the signed-in person may see of the club’s members. */
export class MemberView {
  readonly contacts: Contacts;
  readonly ownContact: ServerOnly<Contact>;
  private readonly showOwnDetails: (ownContact: ServerOnly<Contact>) => ServerOnly<Contact>;
  /** Whether the person is still waiting to be accepted into the club. */
  private readonly isWaiting: boolean;
  /** Whether somebody uses a link to act for the person, such as an administrator. */
  private readonly usesLink: boolean;
  private readonly labels: Map<number, ContactLabel>;
  private readonly managedLabelIds: Set<number>;
  private readonly familyIds: ReadonlySet<number>;
  private readonly dependantIds: readonly number[];
  private readonly visibilityOf: (contact: ServerOnly<Contact>) => Visibility;
  /**
   * The ids of all guardians of the signed-in person’s children, such as the other parent. This includes those whom the
   * club has yet to accept, so that parents see whom they have named.
   */
  private readonly guardianIdsOfChildren: Set<number>;

  constructor(session: Session) {
    const { world, club, member, pass } = session;
    this.contacts = new Contacts(world, club);
    this.isWaiting = !!member.waiting;
    this.usesLink = !!pass;
    this.showOwnDetails = (ownContact) => withOwnDetails(session, member, ownContact);
    const ownRecord = this.showOwnDetails(this.contacts.contactOf(member));
    const contact = this.withCurrentFamily(ownRecord, session);
    // An emailed link can be passed on. So it never gives the special rights that its recipient has as an officer.
    const isFromEmail = pass?.purpose === 'registration';
    this.ownContact = isFromEmail
      ? { ...contact, address: { ...contact.address, clubAccesses: undefined } }
      : contact;
    this.labels = labelsById(labelsOf(world, club));
    // Everybody can open a public page. So it shows no member’s details, even if an administrator created it.
    const isForPublicPage = !!pass && !isPersonalPass(pass);
    this.visibilityOf = isForPublicPage ? () => NOTHING_VISIBLE : visibilityFor(this.ownContact, this.labels);
    this.managedLabelIds = currentManagerLabelIds(this.ownContact.addressLabels, this.labels);
    this.familyIds = familyMemberIds(this.ownContact);
    this.dependantIds = this.findDependantIds();
    this.guardianIdsOfChildren = new Set(
      this.dependantIds.flatMap((id) => world.membership(club, id)?.namedGuardianIds ?? []),
    );
  }

  /**
   * The club’s record of the signed-in person, without the children for whom they can’t act yet, and without their own
   * guardians whom the club has yet to accept. Only officers see these, because they decide about them.
   */
  private withCurrentFamily(contact: ServerOnly<Contact>, session: Session): ServerOnly<Contact> {
    const { dependants, guardians, addressBookId } = contact;
    const { guardianIds } = session.member;
    return {
      ...contact,
      dependants: filterGuardianships(dependants, addressBookId, (id) => session.canActFor(id)),
      guardians: filterGuardianships(guardians, addressBookId, (id) => guardianIds.includes(id)),
    };
  }

  /**
   * The ids of the signed-in person’s children and other dependants. Relatives for whom the person can’t act aren’t
   * included.
   */
  private findDependantIds(): number[] {
    const { dependants, addressBookId } = this.ownContact;
    return relativeIds(dependants, addressBookId).filter((id) => dependants[addressBookId]?.[id]?.guardian);
  }

  isFamily({ userAccountId }: ServerOnly<Contact>): boolean {
    return this.familyIds.has(userAccountId);
  }

  /** Whether the signed-in person manages a team of this member, or the team that the member is waiting to join. */
  managesTeamOf({ addressLabels, address }: ServerOnly<Contact>): boolean {
    const labelIds = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    const requestedLabelId = Number(address.waitingData?.groupToJoin ?? 0);
    if (requestedLabelId) {
      labelIds.push(requestedLabelId);
    }
    return managesAnyLabel(this.managedLabelIds, labelIds, this.labels);
  }

  /** Whether the signed-in person may see the member’s address, phone number, notes and similar details. */
  canSeeDetails(contact: ServerOnly<Contact>): boolean {
    return this.visibilityOf(contact).details;
  }

  /**
   * Whether the signed-in person may know of this member. People who are waiting to be accepted are only visible to
   * their family, and to the managers and administrators who decide about them.
   */
  canKnowOf(contact: ServerOnly<Contact>): boolean {
    const isRelated = this.isFamily(contact) || this.guardianIdsOfChildren.has(contact.userAccountId);
    if (isRelated) return true;
    if (this.isWaiting) return false;

    const { waitingData, acceptedById } = contact.address;
    const isAccepted = !waitingData || acceptedById > 0;
    return isAccepted || this.canManageMember(contact);
  }

  /**
   * Whether the signed-in person may decide about a member. Managers may do so for their team, and some administrators
   * for everybody.
   */
  canManageMember(contact: ServerOnly<Contact>): boolean {
    if (this.isWaiting) return false;

    return canManageMembers(this.ownContact) || this.managesTeamOf(contact);
  }

  /** Whether the signed-in person may read and change the club’s notes about a member. */
  canReadNotes(contact: ServerOnly<Contact>): boolean {
    const { userAccountId: ownId } = this.ownContact;
    const familyIds = new Set([ownId, ...this.dependantIds, ...this.guardianIdsOfChildren]);
    return canReadNotes({
      canManageMember: this.canManageMember(contact),
      isFamily: familyIds.has(contact.userAccountId),
      isOnlyDecider: () =>
        canManageMembers(this.ownContact) && !this.contacts.hasAdministratorOutside(familyIds),
    });
  }

  /**
   * Whether the signed-in person may see when a member last used the app. Somebody who is blocked can’t, because a former
   * partner could go on watching the member. Officers and coaches need it for their lists.
   */
  canSeeActivity(contact: ServerOnly<Contact>): boolean {
    const blockedIds = contact.brivelSettings?.contactsFilter?.blockedUserAccountIds ?? [];
    return !blockedIds.includes(this.ownContact.userAccountId) || this.canSeeDetails(contact);
  }

  /** A current member, with only what the signed-in person may see. */
  member(member: Member): Contact {
    return this.show(this.contacts.contactOf(member));
  }

  /** What the signed-in person’s device has to store about a member, or undefined if it must not know of them. */
  showForSync(contact: ServerOnly<Contact>): Contact | undefined {
    if (this.canKnowOf(contact)) return this.show(contact);

    // The device may still have the record of somebody who had been accepted, and now has to wait again.
    const storedAddress = this.contacts.storedAddressOf(contact);
    const hasToWaitAgain = storedAddress?.acceptedById === 0;
    return hasToWaitAgain ? this.showAsRemoved(contact) : undefined;
  }

  private showAsRemoved(contact: ServerOnly<Contact>): Contact {
    return this.show({
      ...contact,
      firstName: '',
      lastName: '',
      portraitSource: '',
      addressLabels: [],
      dependants: {},
      guardians: {},
      address: { ...contact.address, deleted: contact.lastEditedTimestamp },
    });
  }

  show(contact: ServerOnly<Contact>): Contact {
    const isOwn = contact.userAccountId === this.ownContact.userAccountId;
    const { dependants, guardians } = this.ownContact;
    const ownFields = isOwn ? { ...this.showOwnDetails(contact), dependants, guardians } : contact;
    const visibleFields = isOwn && !this.usesLink ? ownFields : withoutBlockedPeople(ownFields);
    const shownContact = visibleContact(this.visibilityOf(contact), visibleFields);
    if (!this.canSeeActivity(contact)) {
      shownContact.lastActiveTimestamp = 0;
    }
    const hasHiddenNotes = !!shownContact.address.notes && !this.canReadNotes(contact);
    if (!hasHiddenNotes) return shownContact;

    return { ...shownContact, address: { ...shownContact.address, notes: '' } };
  }
}

/** Sends a member’s record to several people, each with only what they may see. */
export function pushMember(
  session: Session,
  method: 'acceptedUser' | 'activateUser' | 'labelUser',
  member: Member,
  receiverIds: number[],
): void {
  const { world, club } = session;
  const currentReceiverIds = [...new Set(receiverIds)].filter((id) => world.membership(club, id));
  for (const receiverId of currentReceiverIds) {
    const contact = new MemberView(session.forMember(receiverId)).member(member);
    session.push(method, { contact }, [receiverId]);
  }
}
