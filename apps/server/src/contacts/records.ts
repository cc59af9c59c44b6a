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
import { checkedAt } from '../registration/checked';
import { teamSite } from '../website/demo-teams';
import type { Account, Member, Team, TeamRole, World } from '../world';
import { type Directory, createDemoAddress, createLabel, directoryOf, fitnessLeagueTeam } from './state';

/** All teams, sections and groups of a club, also deleted ones and those of earlier seasons. */
export function labelsOf(world: World, club: string): ContactLabel[] {
  const { labels } = directoryOf(world);
  for (const team of world.teamsOf(club)) {
    if (!labels.has(team.teamId)) {
      labels.set(team.teamId, labelOf(world, team));
    }
  }
  const addressBookId = world.clubs.get(club)?.addressBookId;
  return [...labels.values()].filter((label) => label.addressBookId === addressBookId);
}

function labelOf(world: World, team: Team): ContactLabel {
  const { teamId, club, name, kind, parentId, orderIndex } = team;
  const { addressBookId = 0, sportCodeId = -1 } = world.clubs.get(club) ?? {};
  return {
    ...createLabel(teamId, addressBookId, name, orderIndex),
    parentContactLabelId: parentId,
    parentSectionContactLabelId: parentId,
    displayTeam: kind === 'team',
    displayAddressBook: kind === 'section',
    displayManagement: kind === 'group' && /committee/i.test(name),
    sportCodeId: sportOf(name) ?? sportCodeId,
    ...(club === 'saltmarsh' && kind === 'team' && { sitesData: teamSite(world, team) }),
    ...(club === 'saltmarsh' && name === fitnessLeagueTeam && { fitnessLeague: Date.now() - 30 * DAY_MS }),
  };
}

/** Finds the sport in a team’s name, for clubs with several sports. */
function sportOf(team: string): number | undefined {
  const found = Object.entries(sports).find(
    ([code, sport]) => Number(code) !== SCHOOL && team.includes(sport),
  );
  return found && Number(found[0]);
}

/** Makes up which device and version of the app somebody in a demo club uses. */
function demoDevice({ userAccountId, brivelSettings }: Account) {
  const versions = [Environment.appVersion.ios, Environment.appVersion.ios, '2.1.60', '2.0.12', '1.9.4'];
  const device = [
    { iosApp: true, name: 'iPhone' },
    { androidApp: true, name: 'Pixel 8' },
  ][userAccountId % 3];
  if (!device) return {};

  const { name, ...app } = device;
  const appVersions = { [name]: versions[userAccountId % versions.length] ?? '' };
  return { ...app, brivelSettings: { appVersions, ...brivelSettings } };
}

/** The fields of an account that its clubs may see. Others are private, such as the club that was opened last. */
function profileOf(account: Account) {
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
  /** The ids of the children of each guardian. */
  private readonly children = new Map<number, number[]>();

  constructor(
    private readonly world: World,
    private readonly club: string,
  ) {
    this.directory = directoryOf(world);
    this.addressBookId = world.clubs.get(club)?.addressBookId ?? 0;
    for (const { userAccountId, guardianIds, addressId } of world.members(club)) {
      for (const id of [...guardianIds, ...(this.directory.relatives.get(addressId) ?? [])]) {
        this.children.set(id, [...(this.children.get(id) ?? []), userAccountId]);
      }
    }
  }

  /** All members, and with `deleted` also people who have left. */
  all({ deleted = false, among = (id: number) => id > 0 } = {}): ServerOnly<Contact>[] {
    const left = deleted
      ? [...(this.directory.formerMembers.get(this.club)?.values() ?? [])].filter(
          ({ userAccountId }) => among(userAccountId) && !this.world.membership(this.club, userAccountId),
        )
      : [];
    const members = this.world.members(this.club).filter(({ userAccountId }) => among(userAccountId));
    return [...members.map((member) => this.contactOf(member)), ...left];
  }

  find(userAccountId: number): ServerOnly<Contact> | undefined {
    const member = this.world.membership(this.club, userAccountId);
    return member ? this.contactOf(member) : this.directory.formerMembers.get(this.club)?.get(userAccountId);
  }

  contactOf(member: Member): ServerOnly<Contact> {
    const { userAccountId, isAdministrator, edited, roles } = member;
    const account = this.world.personIn(this.club, userAccountId);
    if (!account) throw new Error(`Member ${userAccountId} has no account`);

    const { lastActive, edited: accountEdited } = account;
    const relatives = this.directory.relatives.get(member.addressId) ?? [];
    return {
      unseen: true,
      ...profileOf(account),
      fullName: fullName(account),
      addressBookId: this.addressBookId,
      address: this.address(member),
      addressLabels: roles.map((role) => this.addressLabel(role)),
      dependants: this.relations(this.children.get(userAccountId) ?? [], (id) => ({
        userRelationId: relationId(userAccountId, id),
        dependant: true,
        guardian: !!this.world.membership(this.club, id)?.guardianIds.includes(userAccountId),
        relationshipType: this.relationship(userAccountId, id),
      })),
      guardians: this.relations(
        [...member.guardianIds, ...relatives].filter((id) => !this.hasLeft(id)),
        (id) => ({
          userRelationId: relationId(id, userAccountId),
          guardian: member.guardianIds.includes(id),
          relationshipType: this.relationship(id, userAccountId),
        }),
      ),
      voucherAdministrator: isAdministrator,
      iosApp: false,
      androidApp: false,
      brivelSettings: account.brivelSettings,
      ...(this.world.isDemo(this.club) && account.registered > -1 && demoDevice(account)),
      lastActiveTimestamp: lastActive,
      lastEditedTimestamp: Math.max(edited, accountEdited),
      deleted: -1,
      regData: { checked: checkedAt(this.world, member) },
    };
  }

  private address(member: Member): ContactAddress {
    const { addressId, joined, waiting, isTreasurer } = member;
    const kept =
      this.directory.addresses.get(addressId) ??
      (this.world.isDemo(this.club) ? createDemoAddress(member) : {});
    this.directory.addresses.set(addressId, kept);
    return {
      addressId,
      addressBookId: this.addressBookId,
      deleted: -1,
      inactive: -1,
      invitationDateTimestamp: -1,
      createdTimestamp: joined,
      contactAccount: (this.world.personIn(this.club, member.userAccountId)?.registered ?? -1) === -1,
      acceptedById: 0,
      ...(isTreasurer && {
        clubAccesses: { title: 'Treasurer', roleRef: 'treasurer', access: { isTreasurer: true } } as const,
      }),
      ...kept,
      ...(waiting && {
        waitingData: {
          registered: waiting.since,
          groupToJoin: waiting.teamId,
          message: waiting.message,
          ...kept.waitingData,
        },
        acceptedById: 0,
      }),
    };
  }

  private addressLabel({ addressLabelId, teamId, ...role }: TeamRole): AddressLabel {
    const stopped = this.directory.teamNotificationStops.get(addressLabelId);
    return {
      addressLabelId,
      contactLabelId: teamId,
      clubRole: this.clubRole(role),
      deletedTimestamp: -1,
      stopEventNotifications: -1,
      stopEventMessages: -1,
      ...stopped,
    };
  }

  private clubRole(role: Omit<ClubRole, 'clubRoleId'>): ClubRole {
    const roles = this.directory.roles.get(this.club) ?? [];
    return roles.find(({ name }) => name === role.name) ?? { clubRoleId: -1, ...role };
  }

  /** Whether a guardian has left the club. If they come back, they are a guardian again. */
  private hasLeft(userAccountId: number): boolean {
    const { world, club, directory } = this;
    return !world.membership(club, userAccountId) && !!directory.formerMembers.get(club)?.has(userAccountId);
  }

  private relations(ids: number[], link: (id: number) => object): Relations {
    if (!ids.length) return {};
    const links = ids.map((id) => [id, { userAccountId: id, ...link(id) }]);
    return { [this.addressBookId]: Object.fromEntries(links) };
  }

  private relationship(guardianId: number, childId: number): string {
    const storedRelationship = this.directory.relationships.get(`${guardianId} ${childId}`);
    if (storedRelationship !== undefined) return storedRelationship;

    const gender = parseGender(this.world.personIn(this.club, guardianId)?.gender);
    if (gender === 'female') return 'Mother';
    return gender === 'male' ? 'Father' : 'Guardian';
  }
}

/** The id of a relation is the same on the guardian’s and on the child’s side. */
const relationId = (guardianId: number, childId: number) => guardianId * 100_000 + childId;

/** Removes the list of people whom a member has blocked. Nobody else may see it. */
function withoutBlocked(contact: ServerOnly<Contact>): ServerOnly<Contact> {
  const { brivelSettings } = contact;
  if (!brivelSettings?.contactsFilter) return contact;
  return { ...contact, brivelSettings: { ...brivelSettings, contactsFilter: undefined } };
}

/** What the signed-in person may see of the club’s members. */
export class MemberView {
  readonly contacts: Contacts;
  readonly ownContact: ServerOnly<Contact>;
  private readonly labels: Map<number, ContactLabel>;
  private readonly managed: Set<number>;
  private readonly family: ReadonlySet<number>;
  private readonly sight: (contact: ServerOnly<Contact>) => Visibility;
  /** All guardians of the person’s own children. */
  private readonly parents: Set<number>;

  constructor(private readonly session: Session) {
    const { world, club, member } = session;
    this.contacts = new Contacts(world, club);
    const me = this.contacts.contactOf(member);
    // An emailed link can be passed on, so it never shows what an officer may see.
    const isMailed = session.pass?.purpose === 'registration';
    this.ownContact = isMailed ? { ...me, address: { ...me.address, clubAccesses: undefined } } : me;
    this.labels = labelsById(labelsOf(world, club));
    // A page that everybody can open shows nobody’s details, whoever created it.
    const isPage = session.pass && !isPersonalPass(session.pass);
    this.sight = isPage ? () => NOTHING_VISIBLE : visibilityFor(this.ownContact, this.labels);
    this.managed = currentManagerLabelIds(this.ownContact.addressLabels, this.labels);
    const { dependants, addressBookId } = this.ownContact;
    this.family = familyMemberIds(this.ownContact);
    const children = relativeIds(dependants, addressBookId).filter(
      (id) => dependants[addressBookId]?.[id]?.guardian,
    );
    this.parents = new Set(children.flatMap((id) => world.membership(club, id)?.guardianIds ?? []));
  }

  isFamily({ userAccountId }: ServerOnly<Contact>): boolean {
    return this.family.has(userAccountId);
  }

  /** Whether the person manages a team of this member, or the team that the member is waiting to join. */
  managesTeamOf({ addressLabels, address }: ServerOnly<Contact>): boolean {
    const places = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    const hoped = Number(address.waitingData?.groupToJoin ?? 0);
    return managesAnyLabel(this.managed, hoped ? [...places, hoped] : places, this.labels);
  }

  /** Whether the person may see the member’s address, phone number, notes and similar details. */
  canSeeDetails(contact: ServerOnly<Contact>): boolean {
    return this.sight(contact).details;
  }

  /**
   * Whether the person may know of this member. People who are still waiting to be accepted are only shown to their
   * family and to those who decide about them.
   */
  canKnowOf(contact: ServerOnly<Contact>): boolean {
    if (this.isFamily(contact) || this.parents.has(contact.userAccountId)) return true;
    if (this.session.member.waiting) return false;
    return !contact.address.waitingData || contact.address.acceptedById > 0 || this.canManageMember(contact);
  }

  canManageMember(contact: ServerOnly<Contact>): boolean {
    return !this.session.member.waiting && (canManageMembers(this.ownContact) || this.managesTeamOf(contact));
  }

  /** A current member, with only what the person may see. */
  member(member: Member): Contact {
    return this.show(this.contacts.contactOf(member));
  }

  show(contact: ServerOnly<Contact>): Contact {
    const isOwn = contact.userAccountId === this.ownContact.userAccountId;
    const shown = visibleContact(this.sight(contact), isOwn ? contact : withoutBlocked(contact));
    // Notes about a member are only for managers.
    if (this.canManageMember(contact) || !shown.address.notes) return shown;
    return { ...shown, address: { ...shown.address, notes: '' } };
  }
}

/** Sends a member’s record to several people, each with only what they may see. */
export function pushMember(
  session: Session,
  method: 'acceptedUser' | 'activateUser' | 'labelUser',
  member: Member,
  readers: number[],
): void {
  const { world, club } = session;
  for (const id of new Set(readers)) {
    if (!world.membership(club, id)) continue;
    const contact = new MemberView(session.forMember(id)).member(member);
    session.push(method, { contact }, [id]);
  }
}
