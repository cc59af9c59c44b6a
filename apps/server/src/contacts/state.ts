import { teamEmailName } from '@common/mail-name';
import { guardianIdsOf, normalisedBirthday } from '@common/members';
import { isSamePerson, mayBeSamePerson } from '@common/same-person';
import { websiteLanguage } from '@common/site-pages';
import type { ServerOnly } from '@common/visibility';
import type {
  AddressLabel,
  ClubData,
  ClubRole,
  Contact,
  ContactAddress,
  ContactLabel,
} from '@common/wire/contacts';
import { areaState } from '../area-state';
import { ENGLAND } from '../demo/clubs';
import { daysFromToday, Dice } from '../demo/tools';
import { createDemoSeasons } from '../payments/products/seasons';
import { mayNeedGuardian } from '../sign-up/accounts';
import { type Account, type Member, type Team, type World } from '../world';

/** What the server stores about the people and teams of all clubs, in addition to who is on which team. */
export interface Directory {
  /** All teams, sections and groups with their details, also those that were deleted. */
  labels: Map<number, ContactLabel>;
  /** The roles that members can have in each club, such as “Coach”. */
  roles: Map<string, ClubRole[]>;
  /** The stored fields of each member’s `address`, by address id. */
  addresses: Map<number, Partial<ContactAddress>>;
  /** How a guardian is related to a child, such as "Mother". The key consists of both ids. */
  relationships: Map<string, string>;
  /** Relatives who aren’t guardians, by the member’s address id. */
  relatives: Map<number, Set<number>>;
  /** When members turned off the notifications of a team, by the id of their role in it. */
  teamNotificationStops: Map<number, Pick<AddressLabel, 'stopEventNotifications' | 'stopEventMessages'>>;
  /** When members joined and left their teams, by the member’s address id. */
  teamHistory: Map<number, { teamId: number; role: string; added: boolean; time: number }[]>;
  /** The former members of each club, as they were when they left. */
  formerMembers: Map<string, Map<number, ServerOnly<Contact>>>;
}

/** The roles that every club has. They have the same ids everywhere. */
export const defaultRoles: ClubRole[] = [
  { clubRoleId: 1, name: 'Player', isManager: false, isPlayer: true },
  { clubRoleId: 2, name: 'Manager', isManager: true, isPlayer: false },
  { clubRoleId: 3, name: 'Coach', isManager: true, isPlayer: false },
  { clubRoleId: 4, name: 'Guardian', isManager: false, isPlayer: false },
  { clubRoleId: 5, name: 'Member', isManager: false, isPlayer: false },
];

/** Whether the club has declined somebody who wanted to join. It can still accept them later. */
export const isDeclined = (world: World, member: Member | undefined): boolean =>
  !!member?.waiting && !!directoryOf(world).addresses.get(member.addressId)?.waitingData?.declinedById;

/** When a member last left one of these teams, or 0. */
export function lastDepartureFrom(
  world: World,
  { addressId }: Pick<Member, 'addressId'>,
  teamIds: readonly number[],
): number {
  const changes = directoryOf(world).teamHistory.get(addressId) ?? [];
  const departures = changes.filter(({ added, teamId }) => !added && teamIds.includes(teamId));
  return Math.max(0, ...departures.map(({ time }) => time));
}

export const directoryOf = areaState((world: World): Directory => {
  const directory: Directory = {
    labels: new Map(),
    roles: new Map(),
    addresses: new Map(),
    relationships: new Map(),
    relatives: new Map(),
    teamNotificationStops: new Map(),
    teamHistory: new Map(),
    formerMembers: new Map(),
  };
  for (const { club, addressBookId } of world.demoClubs()) {
    directory.roles.set(club, [...defaultRoles]);
    if (world.teamsOf(club).length) {
      addNewMembersGroup(world, directory, club, addressBookId);
      addTeamsOfLastSeason(world, directory, club, addressBookId);
    }
  }
  setUpMonthlyPayments(world, directory);
  addNewDemoMembers(world);
  appointSocialMediaOfficer(world, directory);
  joinFitnessLeague(world, directory);
  appointWebmasters(world, directory);
  return directory;
});

/** Creates what a new club needs: the usual roles, and a group for people who join without a team. */
export function createClubDirectory(world: World, club: string, addressBookId: number): void {
  const directory = directoryOf(world);
  directory.roles.set(club, [...defaultRoles]);
  createNewMembersGroup(world, directory, club, addressBookId, Date.now());
}

/** Creates the group for people who join without a team, and adds those who are already waiting to join. */
function addNewMembersGroup(world: World, directory: Directory, club: string, addressBookId: number): void {
  const group = createNewMembersGroup(world, directory, club, addressBookId, daysFromToday(-400));
  const waitingMembers = world.members(club).filter(({ waiting, roles }) => waiting && !roles.length);
  for (const member of waitingMembers) {
    world.assignToTeam(member, group.teamId, 'Player');
  }
}

function createNewMembersGroup(
  world: World,
  { labels }: Directory,
  club: string,
  addressBookId: number,
  createdDateTimestamp: number,
): Team {
  const { countryCode = '' } = world.clubs.get(club) ?? {};
  const name = websiteLanguage({ countryCode }) === 'es' ? 'Nuevos miembros' : 'New members';
  const group = world.addTeam({ club, name, kind: 'group', parentId: 0 });
  const label = createLabel(group.teamId, addressBookId, group.name, 90);
  labels.set(group.teamId, { ...label, createdDateTimestamp, displayRegistration: true });
  return group;
}

/** In demo clubs with monthly payments, parents pay for their children, and most people have chosen how to pay. */
function setUpMonthlyPayments(world: World, directory: Directory): void {
  const clubsWithPayments = world.demoClubs().filter(({ autoPayLimit }) => autoPayLimit);
  for (const { club, currency, autoPayLimit = 0 } of clubsWithPayments) {
    for (const member of world.members(club)) {
      const { userAccountId, namedGuardianIds } = member;
      const hasChosenMethod = userAccountId % 5 !== 0;
      const paymentFields: ClubData = hasChosenMethod ? { autoPay: { paymentMethod: 'STRIPE' } } : {};
      const { clubData } = demoAddressOf(directory, member);
      changeDemoAddress(directory, member, {
        autoPayerId: namedGuardianIds[0] ?? userAccountId,
        autoPayAgreed: { upTo: autoPayLimit, currency },
        clubData: { ...clubData, ...paymentFields },
      });
    }
  }
}

const demoAddressOf = ({ addresses }: Directory, member: Member): Partial<ContactAddress> =>
  addresses.get(member.addressId) ?? createDemoAddress(member);

function changeDemoAddress(directory: Directory, member: Member, changes: Partial<ContactAddress>): void {
  const address = demoAddressOf(directory, member);
  directory.addresses.set(member.addressId, { ...address, ...changes });
}

/** Creates a team, section or group with default settings. */
export function createLabel(
  contactLabelId: number,
  addressBookId: number,
  name: string,
  orderIndex: number,
): ContactLabel {
  return {
    contactLabelId,
    addressBookId,
    name,
    parentContactLabelId: 0,
    parentSectionContactLabelId: 0,
    orderIndex,
    deletedDate: -1,
    archiveSeasonId: 0,
    createdDateTimestamp: daysFromToday(-400),
    displayTeam: false,
    displayAddressBook: false,
    displaySubSection: false,
    displayRegistration: false,
    displayManagement: false,
    displayCommunications: true,
    sportCodeId: -1,
    emailUserName: teamEmailName(name),
  };
}

/** Adds two teams of the previous season to a demo club. Some players have moved to another team since. */
function addTeamsOfLastSeason(
  world: World,
  { labels }: Directory,
  club: string,
  addressBookId: number,
): void {
  const [, lastSeason] = createDemoSeasons(world, club);
  if (!lastSeason) return;

  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  const archivedTeams = teams.slice(0, 2).map((team) => {
    const archivedId = world.nextId('team');
    labels.set(archivedId, {
      ...createLabel(archivedId, addressBookId, team.name, team.orderIndex),
      displayTeam: true,
      archiveSeasonId: lastSeason.clubSeasonId,
      newSeasonId: team.teamId,
      createdDateTimestamp: daysFromToday(-760),
    });
    return { currentId: team.teamId, archivedId };
  });
  for (const { userAccountId, roles } of world.members(club)) {
    const role = roles.find(({ teamId }) => archivedTeams.some(({ currentId }) => currentId === teamId));
    const hasChangedTeam = userAccountId % 5 === 0;
    const lastTeam = archivedTeams.find(({ currentId }) => {
      const isCurrentTeam = currentId === role?.teamId;
      return hasChangedTeam ? !isCurrentTeam : isCurrentTeam;
    });
    if (role && lastTeam) {
      const addressLabelId = world.nextId('addressLabel');
      roles.push({ ...role, addressLabelId, teamId: lastTeam.archivedId });
    }
  }
}

/** Adds two people who joined this week and aren’t on a team yet. */
function addNewDemoMembers(world: World): void {
  const group = world.teamsOf('saltmarsh').find(({ name }) => name === 'New members');
  if (!group) return;

  const people = [
    { firstName: 'Kitty', lastName: 'Marlow-Teague', gender: 'Female', dob: '14/02/1998' },
    { firstName: 'Ravi', lastName: 'Solanki', gender: 'Male', dob: '30/09/2001' },
  ];
  for (const [index, person] of people.entries()) {
    const email = `${person.firstName}.${person.lastName}@club.example`.toLowerCase();
    const joined = daysFromToday(-index - 1);
    const { userAccountId } = world.addAccount({ ...person, ...ENGLAND, email, registered: joined });
    const member = world.joinClub('saltmarsh', userAccountId, { joined });
    world.assignToTeam(member, group.teamId, 'Player');
  }
}

/** Makes a demo member responsible for the club’s social media. */
function appointSocialMediaOfficer(world: World, directory: Directory): void {
  const member = findDemoMember(world, 'Maëlle Kowalczyk');
  if (!member) return;

  changeDemoAddress(directory, member, {
    clubAccesses: { title: 'Communications', access: { socialMedia: true } },
  });
}

/** Makes two demo members webmasters, so that both can edit the same page. */
function appointWebmasters(world: World, directory: Directory): void {
  for (const name of ['Gwenllian Prys-Abercrombie', 'Maëlle Kowalczyk']) {
    const member = findDemoMember(world, name);
    if (member) {
      changeDemoAddress(directory, member, { isWebmaster: true });
    }
  }
}

const findDemoMember = (world: World, name: string): Member | undefined =>
  world.membership('saltmarsh', world.personNamed(name).userAccountId);

/** The demo team that takes part in a fitness league. */
export const fitnessLeagueTeam = 'Women’s 2nds';

/** Four of five members of the demo team have joined the fitness league. */
function joinFitnessLeague(world: World, directory: Directory): void {
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === fitnessLeagueTeam);
  const teamMembers = world
    .members('saltmarsh')
    .filter(({ roles }) => roles.some(({ teamId }) => teamId === team?.teamId));
  const participants = teamMembers.filter((_, index) => index % 5 !== 4);
  for (const member of participants) {
    changeDemoAddress(directory, member, {
      fitnessLeagueOptIn: daysFromToday(-30),
      fitnessLeagueOptOut: -1,
    });
  }
}

const positions = ['Goalkeeper', 'Defender', 'Midfielder', 'Forward'];
const streets = ['Harbour Lane', 'Mill Street', 'Chapel Rise', 'Station Road', 'Quayside', 'Orchard Close'];

/** Makes up a member’s address, consents and position. They are the same at every start. */
export function createDemoAddress({ addressId, roles, club }: Member): Partial<ContactAddress> {
  const dice = new Dice(addressId);
  const address: Partial<ContactAddress> = {
    address1: `${dice.between(1, 90)} ${dice.pick(streets)}`,
    city: club === 'tern' ? 'Tern Point' : 'Saltmarsh',
    postCode: `SM${dice.between(1, 9)} ${dice.between(1, 9)}QT`,
    country: 'GB',
    photoPermission: dice.chance(0.85),
    publicationConsent: dice.chance(0.7),
    hasMedicalData: dice.chance(0.2),
    isFirstAider: dice.chance(0.06),
  };
  const isPlayer = roles.some((role) => role.isPlayer);
  if (!isPlayer) return address;

  address.position = { shirtNo: String(dice.between(1, 40)), position: dice.pick(positions) };
  if (club === 'tern') {
    address.clubData = { playCricket: { memberId: playCricketId(addressId) } };
  }
  return address;
}

/** Makes up the id that a member has on the website Play-Cricket. */
export const playCricketId = (addressId: number) => 6_000_000 + addressId;

/**
 * The club’s record of somebody who was removed before. People who come back with another account are found by their name
 * and birthday.
 */
export function findFormerRecord(
  world: World,
  club: string,
  account: Account,
): ServerOnly<Contact> | undefined {
  const { userAccountId, dob } = account;
  const formerRecords = directoryOf(world).formerMembers.get(club);
  const record = formerRecords?.get(userAccountId);
  // The club may have removed a child whom it had entered with this person’s address.
  const isOwnRecord = !!record && (!record.address.contactAccount || mayBeSamePerson(record, account));
  const ownRecord = isOwnRecord ? record : undefined;
  if (ownRecord || !formerRecords || !normalisedBirthday(dob)) return ownRecord;

  const joined = world.membership(club, userAccountId)?.joined ?? Date.now();
  return [...formerRecords.values()].find((record) => {
    // If somebody was in the club twice, a record was removed while they stayed.
    const hadLeftBefore = record.deleted <= joined;
    return hadLeftBefore && !!normalisedBirthday(record.dob) && isSamePerson(record, account);
  });
}

/** Restores the date on which a returning member first joined the club. */
export function restoreFirstJoined(world: World, member: Member): void {
  const formerContact = directoryOf(world).formerMembers.get(member.club)?.get(member.userAccountId);
  if (formerContact) {
    member.firstJoined = formerContact.address.createdTimestamp;
  }
}

/** The guardians whom a returning member had in this club before. Adults don’t get them back. */
export function formerGuardianIdsOf(world: World, club: string, account: Account): number[] {
  const formerContact = directoryOf(world).formerMembers.get(club)?.get(account.userAccountId);
  const getsGuardiansBack = !!formerContact && mayNeedGuardian(account);
  return getsGuardiansBack ? guardianIdsOf(formerContact, formerContact.addressBookId) : [];
}

/**
 * Returns what still applies when a former member comes back: the club’s notes, which may say why they left, refused
 * consents, emails that the member has turned off, and whether there is medical information.
 */
export function addressFieldsFromFormerMembership(
  world: World,
  club: string,
  userAccountId: number,
): Partial<ContactAddress> {
  const account = world.accounts.get(userAccountId);
  const formerContact = account && findFormerRecord(world, club, account);
  if (!formerContact) return {};

  const { notes, photoPermission, publicationConsent, hasMedicalData } = formerContact.address;
  const { stopBrivelMailTimestamp, stopBrivelNewMessageTimestamp } = formerContact.address;
  const { stopBrivelSummaryEmailTimestamp, stopEventPrompts } = formerContact.address;
  return {
    ...(notes && { notes }),
    ...(photoPermission === false && { photoPermission }),
    ...(publicationConsent === false && { publicationConsent }),
    ...(hasMedicalData && { hasMedicalData }),
    stopBrivelMailTimestamp,
    stopBrivelNewMessageTimestamp,
    stopBrivelSummaryEmailTimestamp,
    stopEventPrompts,
  };
}
