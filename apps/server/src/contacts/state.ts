import { teamEmailName } from '@common/mail-name';
import { websiteLanguage } from '@common/site-pages';
import type { ServerOnly } from '@common/visibility';
import type { AddressLabel, ClubRole, Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import { ENGLAND } from '../demo/clubs';
import { daysFromToday, Dice } from '../demo/tools';
import { createDemoSeasons } from '../payments/products/seasons';
import { areaState, type Member, type Team, type World } from '../world';

/** What the server stores about the people and teams of all clubs, in addition to who is on which team. */
export interface Directory {
  /** All teams, sections and groups with their details, also those that were deleted. */
  labels: Map<number, ContactLabel>;
  /** The roles of each club. */
  roles: Map<string, ClubRole[]>;
  /** The stored fields of each member’s `address`, by address id. */
  addresses: Map<number, Partial<ContactAddress>>;
  /** How a guardian is related to a child, such as "Mother". The key consists of both ids. */
  relationships: Map<string, string>;
  /** Relatives who aren’t guardians, by the member’s address id. */
  relatives: Map<number, Set<number>>;
  /** The members who turned off a team’s notifications, by address label id. */
  teamNotificationStops: Map<number, Pick<AddressLabel, 'stopEventNotifications' | 'stopEventMessages'>>;
  /** When members joined and left their teams, by address id. */
  teamHistory: Map<number, { teamId: number; role: string; added: boolean; time: number }[]>;
  /** People who have left each club, as they were then. */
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
    if (!world.teamsOf(club).length) continue;
    const group = addNewcomers(world, directory, club, addressBookId);
    for (const member of world.members(club)) {
      if (member.waiting && !member.roles.length) {
        world.assignToTeam(member, group.teamId, 'Player');
      }
    }
    lastSeason(world, directory, club, addressBookId);
  }
  monthlyPayers(world, directory);
  newcomers(world);
  voice(world, directory);
  strivers(world, directory);
  webmasters(world, directory);
  return directory;
});

/** Creates what a new club needs: the usual roles, and a group for people who join without a team. */
export function createClubDirectory(world: World, club: string, addressBookId: number): void {
  const directory = directoryOf(world);
  directory.roles.set(club, [...defaultRoles]);
  addNewcomers(world, directory, club, addressBookId, Date.now());
}

function addNewcomers(
  world: World,
  { labels }: Directory,
  club: string,
  addressBookId: number,
  createdDateTimestamp = daysFromToday(-400),
): Team {
  const { countryCode = '' } = world.clubs.get(club) ?? {};
  const name = websiteLanguage({ countryCode }) === 'es' ? 'Nuevos miembros' : 'New members';
  const group = world.addTeam({ club, name, kind: 'group', parentId: 0 });
  const label = createLabel(group.teamId, addressBookId, group.name, 90);
  labels.set(group.teamId, { ...label, createdDateTimestamp, displayRegistration: true });
  return group;
}

/** In demo clubs with monthly payments, parents pay for their children, and most people have chosen how to pay. */
function monthlyPayers(world: World, { addresses }: Directory): void {
  for (const { club, currency, autoPayLimit: upTo = 0 } of world.demoClubs()) {
    for (const member of upTo ? world.members(club) : []) {
      const { addressId, userAccountId, guardianIds } = member;
      const { clubData, ...address } = addresses.get(addressId) ?? createDemoAddress(member);
      const autoPay = { paymentMethod: 'STRIPE' } as const;
      addresses.set(addressId, {
        ...address,
        autoPayerId: guardianIds[0] ?? userAccountId,
        autoPayAgreed: { upTo, currency },
        clubData: { ...clubData, ...(userAccountId % 5 && { autoPay }) },
      });
    }
  }
}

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

/** Adds two teams of the previous season to a demo club. Some players have changed teams since. */
function lastSeason(world: World, { labels }: Directory, club: string, addressBookId: number) {
  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  const [, season] = createDemoSeasons(world, club);
  if (!season) return;
  const archived = teams.slice(0, 2).map((team) => {
    const contactLabelId = world.nextId('team');
    labels.set(contactLabelId, {
      ...createLabel(contactLabelId, addressBookId, team.name, team.orderIndex),
      displayTeam: true,
      archiveSeasonId: season.clubSeasonId,
      newSeasonId: team.teamId,
      createdDateTimestamp: daysFromToday(-760),
    });
    return { now: team.teamId, then: contactLabelId };
  });
  for (const { userAccountId, roles } of world.members(club)) {
    const role = roles.find(({ teamId }) => archived.some(({ now }) => now === teamId));
    const changed = userAccountId % 5 === 0;
    const place = archived.find(({ now }) => (now === role?.teamId) !== changed);
    if (role && place) {
      roles.push({ ...role, addressLabelId: world.nextId('addressLabel'), teamId: place.then });
    }
  }
}

/** Adds two people who joined this week and aren’t on a team yet. */
function newcomers(world: World) {
  const group = world.teamsOf('saltmarsh').find(({ name }) => name === 'New members');
  if (!group) return;
  const people = [
    { firstName: 'Kitty', lastName: 'Marlow-Teague', gender: 'Female', dob: '14/02/1998' },
    { firstName: 'Ravi', lastName: 'Solanki', gender: 'Male', dob: '30/09/2001' },
  ];
  for (const [index, person] of people.entries()) {
    const email = `${person.firstName}.${person.lastName}@club.example`.toLowerCase();
    const { userAccountId } = world.addAccount({
      ...person,
      ...ENGLAND,
      email,
      registered: daysFromToday(-index - 1),
    });
    const member = world.joinClub('saltmarsh', userAccountId, { joined: daysFromToday(-index - 1) });
    world.assignToTeam(member, group.teamId, 'Player');
  }
}

/** Makes a demo member responsible for the club’s social media. */
function voice(world: World, { addresses }: Directory) {
  const member = world.membership('saltmarsh', world.personNamed('Maëlle Kowalczyk').userAccountId);
  if (!member) return;
  const clubAccesses = {
    title: 'Communications',
    roleRef: 'commsOfficer',
    access: { socialMedia: true },
  } as const;
  const address = addresses.get(member.addressId) ?? createDemoAddress(member);
  addresses.set(member.addressId, { ...address, clubAccesses });
}

/** Makes two demo members webmasters, so that both can edit the same page. */
function webmasters(world: World, { addresses }: Directory) {
  for (const name of ['Gwenllian Prys-Abercrombie', 'Maëlle Kowalczyk']) {
    const member = world.membership('saltmarsh', world.personNamed(name).userAccountId);
    if (!member) continue;
    const address = addresses.get(member.addressId) ?? createDemoAddress(member);
    addresses.set(member.addressId, { ...address, isWebmaster: true });
  }
}

/** The demo team that takes part in a fitness league. */
export const fitnessLeagueTeam = 'Women’s 2nds';

function strivers(world: World, { addresses }: Directory): void {
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === fitnessLeagueTeam);
  const members = world
    .members('saltmarsh')
    .filter(({ roles }) => roles.some(({ teamId }) => teamId === team?.teamId));
  for (const [index, member] of members.entries()) {
    if (index % 5 === 4) continue;
    const address = addresses.get(member.addressId) ?? createDemoAddress(member);
    addresses.set(member.addressId, {
      ...address,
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
  const plays = roles.some(({ isPlayer }) => isPlayer);
  return {
    address1: `${dice.between(1, 90)} ${dice.pick(streets)}`,
    city: club === 'tern' ? 'Tern Point' : 'Saltmarsh',
    postCode: `SM${dice.between(1, 9)} ${dice.between(1, 9)}QT`,
    country: 'GB',
    photoPermission: dice.chance(0.85),
    publicationConsent: dice.chance(0.7),
    hasMedicalData: dice.chance(0.2),
    isFirstAider: dice.chance(0.06),
    ...(plays && { position: { shirtNo: String(dice.between(1, 40)), position: dice.pick(positions) } }),
    ...(club === 'tern' && plays && { clubData: { playCricket: { memberId: playCricketId(addressId) } } }),
  };
}

/** The member’s id in Play-Cricket. */
export const playCricketId = (addressId: number) => 6_000_000 + addressId;

/** Stores when somebody who has come back first joined the club. */
export function restoreFirstJoined(world: World, member: Member): void {
  const before = directoryOf(world).formerMembers.get(member.club)?.get(member.userAccountId);
  if (before) {
    member.firstJoined = before.address.createdTimestamp;
  }
}

/**
 * Returns what still applies when somebody comes back to a club: refused consents, the medical mark and unwanted
 * emails.
 */
export function addressFieldsOnReturn(
  world: World,
  club: string,
  userAccountId: number,
): Partial<ContactAddress> {
  const before = directoryOf(world).formerMembers.get(club)?.get(userAccountId)?.address;
  if (!before) return {};

  const { photoPermission, publicationConsent, hasMedicalData } = before;
  const { stopBrivelMailTimestamp, stopBrivelNewMessageTimestamp } = before;
  const { stopBrivelSummaryEmailTimestamp, stopEventPrompts } = before;
  return {
    ...(photoPermission === false && { photoPermission }),
    ...(publicationConsent === false && { publicationConsent }),
    ...(hasMedicalData && { hasMedicalData }),
    stopBrivelMailTimestamp,
    stopBrivelNewMessageTimestamp,
    stopBrivelSummaryEmailTimestamp,
    stopEventPrompts,
  };
}
