import { fullName } from '@common/members';
import { FOOTBALL, MULTI_SPORT, SCHOOL } from '@common/sports';
import { DAY_MS } from '@common/time';
import { support } from '../chats/chats';
import { seasonId } from '../payments/products/seasons';
import type { Account, Member, StoredClub, Team, World } from '../world';
import { familyNames, mensNames, womensNames } from './names';
import { daysFromToday, Dice } from './tools';

/** Creates the demo: two large clubs, an empty one and a school. The people are the same at every start. */
export function seedClubs(world: World): void {
  const saltmarsh = addClub(world, 'saltmarsh', 'Saltmarsh Athletic', ['#7b1e3e', '#8fcbec']);
  const tern = addClub(world, 'tern', 'Tern Point Netball & Basketball Association', ['#ffe27a', '#0a6b70']);
  const hollowood = addClub(world, 'hollowood', 'Hollowood Harriers', ['#f26a21', '#0b0c0f']);
  const brannocs = addClub(world, 'brannocs', 'St Brannoc’s School', ['#2d4a7c', '#ffffff']);

  saltmarsh.registrationSettings = { waitingRoom: true };
  // The ids of these accounts are the same as those of the clubs.
  for (const club of [saltmarsh, tern]) {
    Object.assign(club, {
      stripeConnectedAccountId: club.dravoVoucherId,
      goCardlessAccountId: club.dravoVoucherId,
    });
  }
  // This club has monthly payments.
  tern.autoPayLimit = 60;
  saltmarsh.partnerData = {
    brivelKindred: {
      live: true,
      fundraisingDate: daysFromToday(-120),
      target: 500,
      boostStartDate: daysFromToday(-14),
      lastNotifiedMembers: daysFromToday(-9),
    },
    brivelLottery: {
      live: true,
      tickets: 48,
      microSiteUrl: '/outside/lottery/saltmarsh',
      emailImageUrl: '/media/scenes/match-3-saltmarsh.svg',
    },
  };
  Object.assign(saltmarsh, {
    billingAddressId: 1,
    billingAddress: {
      address1: 'The Boathouse',
      address2: '2 Quay Lane',
      city: 'Saltmarsh',
      postCode: 'SM4 2QL',
    },
  });
  saltmarsh.sitesData = {
    clubEmail: { general: ['hello@saltmarsh.example'], juniors: ['juniors@saltmarsh.example'] },
    sitesContent: { publishedEvents: true, teamNews: false, promotedContent: true },
    siteColours: { primary: '#7b1e3e', primaryContrast: '#ffffff', secondary: '#8fcbec' },
    setup: { domain: 'saltmarsh.example' },
    pagesBackupTime: daysFromToday(-300),
    siteSettingsExistTime: daysFromToday(-300),
  };
  saltmarsh.socialHandles = { instagram: 'saltmarshathletic', twitter: 'saltmarshath' };
  for (const club of [saltmarsh, tern, brannocs]) {
    club.clientSettings = { customise: { clubDocuments: true } };
    club.editedRegistrationOptions = daysFromToday(-90);
  }
  const cast = addMainCharacters(world, saltmarsh.club);
  const filler = new DemoMembers(world);
  filler.addMembers(saltmarsh.club, world.size === 'big' ? 5000 : 130);

  const section = (club: string, name: string) =>
    world.addTeam({ club, name, kind: 'section', parentId: 0 }).teamId;
  const netball = section(tern.club, 'Netball');
  const basketball = section(tern.club, 'Basketball');
  const terns: [string, number][] = [
    ['Netball Firsts', netball],
    ['Netball Seconds', netball],
    ['Walking Netball', netball],
    ['Mini Terns', netball],
    ['Under 13 Netball', netball],
    ['Men’s Basketball', basketball],
    ['Women’s Basketball', basketball],
    ['Under 15 Basketball', basketball],
  ];
  const teams = terns.map(([name, parentId]) =>
    world.addTeam({ club: tern.club, name, kind: 'team', parentId }),
  );
  joinTeams(world, tern.club, cast.noor, [teams[2], 'Player']);
  joinTeams(world, tern.club, cast.maelle, [teams[0], 'Player']);
  joinTeams(world, tern.club, cast.wren, [teams[0], 'Manager']).isAdministrator = true;
  joinTeams(world, tern.club, cast.laila, [teams[3], 'Player']).guardianIds = [cast.noor.userAccountId];
  filler.addMembers(tern.club, 95);

  hollowood.createdDateTimestamp = daysFromToday(-2);
  joinTeams(world, hollowood.club, cast.gwen).isAdministrator = true;

  const years = ['Year 7', 'Year 8', 'Year 9'].map((name) =>
    world.addTeam({ club: brannocs.club, name: `${name} Football`, kind: 'team', parentId: 0 }),
  );
  // This club is so old that it uses the earlier registration form.
  brannocs.createdDateTimestamp = daysFromToday(-2400);
  brannocs.requireOptInSeasonId = seasonId(brannocs.club);
  joinTeams(world, brannocs.club, cast.seun, [years[0], 'Manager']).isAdministrator = true;
  joinTeams(world, brannocs.club, cast.noor, [years[0], 'Guardian']);
  joinTeams(world, brannocs.club, cast.sami, [years[0], 'Player']).guardianIds = [cast.noor.userAccountId];
  filler.addMembers(brannocs.club, 30);
  addSupport(world);
  addCricket(world, tern.club, cast.wren);
}

/** Adds a cricket team to a club with several sports. */
function addCricket(world: World, club: string, captain: Account) {
  const team = world.addTeam({ club, name: 'Indoor Cricket', kind: 'team', parentId: 0 });
  const adults = world
    .members(club)
    .filter(({ roles, guardianIds }) => !guardianIds.length && roles.some(({ isPlayer }) => isPlayer));
  for (const member of adults.slice(-13)) {
    world.assignToTeam(member, team.teamId, 'Player');
  }
  joinTeams(world, club, captain, [team, 'Player']);
}

/** Adds Brivel’s support. Everybody can chat with it, and it has a club of its own. */
function addSupport(world: World) {
  const { club, addressBookId, userAccountId } = support;
  Object.assign(addClub(world, club, 'Brivel Support', ['#1d2433', '#ffffff']), { addressBookId });
  const email = 'support@club.example';
  world.addAccount({
    userAccountId,
    firstName: 'Brivel',
    lastName: 'Support',
    email,
    isSupportUser: true,
    ...ENGLAND,
  });
  world.joinClub(club, userAccountId);
}

/** The country of the demo’s people. */
export const ENGLAND = { countryId: 1000, countryName: 'England' };

/** The sports of the demo clubs that aren’t for football. */
const sportIds: Record<string, number> = { tern: MULTI_SPORT, brannocs: SCHOOL };

function addClub(world: World, club: string, title: string, [bgColor, highlight]: [string, string]) {
  const dravoVoucherId = world.nextId('club');
  const record: StoredClub = {
    unseen: true,
    dravoVoucherId,
    club,
    addressBookId: 100 + dravoVoucherId,
    title,
    branding: { logo: `/media/crests/${club}.svg`, bgColor, highlight, clubNameNotVisible: false },
    currency: 'GBP',
    countryCode: 'GB',
    sportCodeId: sportIds[club] ?? FOOTBALL,
    timezone: 'Europe/London',
    groupIcon: `/media/crests/${club}.svg`,
    bannerImage: '',
    createdDateTimestamp: daysFromToday(-900),
    lastEditedTimestamp: daysFromToday(-30),
  };
  world.clubs.set(club, record);
  return record;
}

/** Adds the main characters of the demo, whom tests, screenshots and the start page name. */
function addMainCharacters(world: World, club: string) {
  const person = (firstName: string, lastName: string, gender: string, years: number, more = {}) => {
    const email = `${toEmailName(firstName)}@club.example`;
    return addPerson(world, { firstName, lastName, email, gender, dob: birthdayAtAge(years), ...more });
  };

  const seniors = world.addTeam({ club, name: 'Seniors', kind: 'section', parentId: 0 }).teamId;
  const juniors = world.addTeam({ club, name: 'Juniors', kind: 'section', parentId: 0 }).teamId;
  const add = (name: string, parentId: number, kind: Team['kind'] = 'team') =>
    world.addTeam({ club, name, kind, parentId });
  const mens1 = add('Men’s 1sts', seniors);
  const mens2 = add('Men’s 2nds', seniors);
  const womens1 = add('Women’s 1sts', seniors);
  const womens2 = add('Women’s 2nds', seniors);
  const veterans = add('Veterans', seniors);
  const otters = add('Under 12 Otters', juniors);
  add('Under 14 Herons', juniors);
  add('Under 10 Sprats', juniors);
  const committee = add('Committee', 0, 'group');
  const social = add('Social committee', 0, 'group');
  const tour = add('Tour committee', 0, 'group');

  const noor = person('Noor', 'Haddad', 'Female', 38, { occupation: 'Paramedic' });
  const sami = person('Sami', 'Haddad', 'Male', 11.4, { email: '' });
  const laila = person('Laila', 'Haddad', 'Female', 8.2, { email: '' });
  const seun = person('Oluwaseun', 'Adébáyò-Fairweather', 'Male', 34, { occupation: 'Teacher' });
  const maelle = person('Maëlle', 'Kowalczyk', 'Female', 31);
  const gwen = person('Gwenllian', 'Prys-Abercrombie', 'Female', 61, { occupation: 'Retired' });
  const bo = person('Bo', 'Li', 'Male', 29, { occupation: 'Accountant' });
  const jo = person('Jó', 'Baptista', 'Female', 24, { portraitSource: '', hasProfileImage: false });
  const wren = person('Wren', 'Ito', 'Female', 27);
  const mateusz = person('Mateusz', 'Łuczak', 'Male', 42, { portraitSource: '', hasProfileImage: false });
  const inigo = person('Íñigo', 'Etxeberria', 'Male', 11, { portraitSource: '', hasProfileImage: false });
  const priyanka = person('Priyanka', 'Venkataraghavan', 'Female', 22, {
    portraitSource: '',
    hasProfileImage: false,
  });
  const tomasz = person('Tomasz', 'Quill', 'Male', 19);

  const here = (account: Account, ...roles: [Team, Role][]) => joinTeams(world, club, account, ...roles);
  const parents = [noor.userAccountId];
  here(gwen, [committee, 'Manager'], [veterans, 'Player']).isAdministrator = true;
  here(bo, [mens1, 'Player'], [committee, 'Member']).isTreasurer = true;
  here(maelle, [womens2, 'Manager'], [social, 'Member'], [tour, 'Member']);
  here(seun, [otters, 'Coach'], [mens1, 'Player']);
  here(noor, [womens2, 'Player'], [otters, 'Guardian']);
  here(sami, [otters, 'Player']).guardianIds = parents;
  here(jo, [womens1, 'Player'], [womens2, 'Player']);
  here(wren, [womens2, 'Player']);
  here(mateusz, [mens1, 'Player'], [veterans, 'Player'], [mens2, 'Manager']);
  here(tomasz);
  const waits = (account: Account, team: Team, days: number, message: string) => {
    const joined = daysFromToday(-days, 18, 20);
    const waiting = { since: joined, teamId: team.teamId, message };
    Object.assign(here(account, [team, 'Player']), { joined, waiting });
  };
  waits(laila, otters, 1, 'Laila would like to play with her brother');
  waits(inigo, otters, 3, '');
  waits(priyanka, womens1, 5, 'I played for my university, on the left');
  world.membership(club, laila.userAccountId)!.guardianIds = parents;
  for (const child of [sami, laila]) {
    child.parentIds = [...parents];
  }
  return { noor, sami, laila, seun, maelle, gwen, wren };
}

type Role = Parameters<World['assignToTeam']>[2];

function joinTeams(world: World, club: string, { userAccountId }: Account, ...roles: [Team?, Role?][]) {
  const member = world.joinClub(club, userAccountId, {
    joined: daysFromToday(-400),
    edited: daysFromToday(-20),
  });
  for (const [team, role = 'Player'] of roles) {
    if (team) {
      world.assignToTeam(member, team.teamId, role);
    }
  }
  return member;
}

function addPerson(world: World, person: Partial<Account> & Pick<Account, 'firstName' | 'lastName'>) {
  const account = world.addAccount({
    email: `${toEmailName(person.firstName)}.${toEmailName(person.lastName)}@club.example`,
    registered: daysFromToday(-390),
    lastActive: daysFromToday(0) - 3 * DAY_MS,
    edited: daysFromToday(-20),
    ...ENGLAND,
    ...person,
  });
  const { userAccountId: id } = account;
  account.mobiles = [{ number: `+447700900${String(id % 1000).padStart(3, '0')}`, mobileVerified: true }];
  if (person.portraitSource === undefined) {
    account.portraitSource = `/media/portraits/${id}.svg`;
    account.hasProfileImage = true;
  }
  return account;
}

/** The birthday of somebody of this age, in the format "dd/MM/yyyy". */
const birthdayAtAge = (years: number) =>
  new Date(daysFromToday(-Math.round(years * 365.25))).toLocaleDateString('en-GB');

const toEmailName = (name: string) =>
  name
    .normalize('NFD')
    .replace(/ł/gi, 'l')
    .replace(/ø/gi, 'o')
    .replace(/ı/g, 'i')
    .replace(/[^a-z]/gi, '')
    .toLowerCase();

/** Fills the demo’s teams with players and coaches, and with parents if the players are children. */
class DemoMembers {
  private readonly dice = new Dice(2026);
  private readonly usedNames = new Set<string>();

  constructor(private readonly world: World) {}

  addMembers(club: string, clubSize: number) {
    const teams = this.world.teamsOf(club).filter(({ kind }) => kind === 'team');
    const count = () => this.world.members(club).length;
    for (const team of teams) {
      const managed = this.world
        .members(club)
        .some(({ roles }) => roles.some((role) => role.teamId === team.teamId && role.isManager));
      if (!managed) {
        this.addToTeam(club, this.createAdult(team), team, 'Manager');
      }
    }
    for (let turn = 0; count() < clubSize; turn++) {
      const team = teams[turn % teams.length] as Team;
      const age = ageOfPlayers(team.name);
      if (!age) {
        this.addToTeam(club, this.createAdult(team), team, 'Player');
      } else {
        this.addFamily(club, team, age);
      }
    }
  }

  private addFamily(club: string, team: Team, age: number) {
    const { dice } = this;
    const lastName = dice.pick(familyNames);
    const parents = Array.from({ length: dice.chance(0.4) ? 2 : 1 }, () =>
      this.addToTeam(club, this.createPerson(dice.between(33, 52), { lastName }), team, 'Guardian'),
    );
    for (let child = 0; child < (dice.chance(0.25) ? 2 : 1); child++) {
      const account = this.createPerson(age - dice.roll() * 1.8, { lastName });
      // Children have no email address or phone number. Their parents get all messages.
      account.email = '';
      account.mobiles = [];
      const member = this.addToTeam(club, account, team, 'Player');
      account.parentIds = parents.map(({ userAccountId }) => userAccountId);
      member.guardianIds = [...account.parentIds];
    }
  }

  private addToTeam(club: string, account: Account, team: Team, role: Role): Member {
    const joined = daysFromToday(-this.dice.between(10, 1500));
    const member = this.world.joinClub(club, account.userAccountId, { joined, edited: daysFromToday(-9) });
    this.world.assignToTeam(member, team.teamId, role);
    return member;
  }

  private createAdult(team: Team) {
    const gender = /women|netball/i.test(team.name) ? 'Female' : /^men/i.test(team.name) ? 'Male' : undefined;
    const years = /veteran|walking/i.test(team.name) ? [40, 66] : [18, 37];
    return this.createPerson(this.dice.between(years[0] as number, years[1] as number), { gender });
  }

  private createPerson(age: number, { lastName, gender }: { lastName?: string; gender?: string }): Account {
    const { dice } = this;
    const sex = gender ?? (dice.chance(0.5) ? 'Female' : 'Male');
    let name: { firstName: string; lastName: string };
    let tries = 0;
    do {
      name = {
        firstName: dice.pick(sex === 'Female' ? womensNames : mensNames),
        lastName: lastName ?? dice.pick(familyNames),
      };
    } while (this.usedNames.has(fullName(name)) && tries++ < 20);
    this.usedNames.add(fullName(name));
    const bare = dice.chance(0.35) ? { portraitSource: '', hasProfileImage: false } : {};
    return addPerson(this.world, {
      ...name,
      ...bare,
      gender: sex,
      dob: birthdayAtAge(age + dice.roll() * 0.5),
      lastActive: daysFromToday(0) - dice.between(0, 60) * DAY_MS,
    });
  }
}

/** The age of a team’s players according to its name, or 0 for adults. */
function ageOfPlayers(team: string): number {
  const [, under, year] = /Under (\d+)|Year (\d+)/.exec(team) ?? [];
  if (under) return Number(under);
  if (year) return Number(year) + 5;
  return /Mini/.test(team) ? 9 : 0;
}
