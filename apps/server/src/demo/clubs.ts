/*
 * Fills an in-memory world with demo clubs, teams and people. Each club record is stored first and
 * then changed in place, so later steps add settings to the same object. Hand-written people join
 * before the generated ones, and count towards the size that a club is filled up to. Random
 * choices come from one seeded dice that the generated clubs share, so the order of the calls
 * decides who exists. Dates are counted from today, which keeps ages and membership periods the
 * same whenever the demo starts.
 */
import { fullName } from '@common/members';
import { FOOTBALL, MULTI_SPORT, SCHOOL } from '@common/sports';
import { DAY_MS } from '@common/time';
import { stableSeasonIdOf } from '../payments/products/seasons';
import type { Account, Member, StoredClub, Team, World } from '../world';
import { familyNames, mensNames, womensNames } from './names';
import { daysFromToday, Dice } from './tools';

/** Creates the demo: two large clubs, an empty one and a school. The people are the same at every start. */
export function seedClubs(world: World): void {
  // Each call takes the next club id, and the address book and payment account ids are derived
  // from it. A new club should therefore be added after these, or the ids of the later ones move.
  const saltmarsh = addClub(world, 'saltmarsh', 'Saltmarsh Athletic', ['#7b1e3e', '#8fcbec']);
  const tern = addClub(world, 'tern', 'Tern Point Netball & Basketball Association', ['#ffe27a', '#0a6b70']);
  const hollowood = addClub(world, 'hollowood', 'Hollowood Harriers', ['#f26a21', '#0b0c0f']);
  const brannocs = addClub(world, 'brannocs', 'St Brannoc’s School', ['#2d4a7c', '#ffffff']);
  addSettings(saltmarsh);
  for (const club of [saltmarsh, tern]) {
    // The payment accounts have the same ids as the clubs.
    club.stripeConnectedAccountId = club.dravoVoucherId;
    club.goCardlessAccountId = club.dravoVoucherId;
  }
  for (const club of [saltmarsh, tern, brannocs]) {
    // The object is created anew in each round, so that a later change to the settings of one club
    // doesn’t reach the others.
    club.clientSettings = { customise: { clubDocuments: true } };
    club.editedRegistrationOptions = daysFromToday(-90);
  }

  // The named people have to join before the club is filled. They count towards its size, and a
  // team that one of them manages gets no generated manager.
  const people = addMainCharacters(world, saltmarsh.club);
  const demoMembers = new DemoMembers(world);
  // The thirteen named people are included in this number, so the small world gets about 117
  // generated members here. The size also decides how often the dice is rolled, so the generated
  // people of the next clubs differ between the two sizes.
  demoMembers.addMembers(saltmarsh.club, world.size === 'big' ? 5000 : 130);

  // A club needs this limit before its members can agree to monthly payments.
  tern.autoPayLimit = 60;
  // The teams must exist before members are generated, because each generated member is put into
  // one of them.
  addTernTeams(world, tern.club, people);
  demoMembers.addMembers(tern.club, 95);

  hollowood.createdDateTimestamp = daysFromToday(-2);
  // Without any roles, the person joins the club but no team.
  joinTeams(world, hollowood.club, people.gwen).isAdministrator = true;

  // Clubs that were created this long ago still use the previous registration form.
  brannocs.createdDateTimestamp = daysFromToday(-2400);
  brannocs.requireOptInSeasonId = stableSeasonIdOf(brannocs.club);
  addSchoolTeams(world, brannocs.club, people);
  demoMembers.addMembers(brannocs.club, 30);

  addSupport(world);
  // This has to come after the club was filled, because the cricket players are picked from its
  // members. It also keeps the filling from giving the cricket team a manager and players of its
  // own.
  addCricket(world, tern.club, people.wren);
}

type MainCharacters = ReturnType<typeof createMainPeople>;

/** Fills in the settings that the largest demo club has chosen. */
function addSettings(club: StoredClub): void {
  club.registrationSettings = { waitingRoom: true };
  club.partnerData = {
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
  Object.assign(club, {
    billingAddressId: 1,
    billingAddress: {
      address1: 'The Boathouse',
      address2: '2 Quay Lane',
      city: 'Saltmarsh',
      postCode: 'SM4 2QL',
    },
  });
  club.sitesData = {
    clubEmail: { general: ['hello@saltmarsh.example'], juniors: ['juniors@saltmarsh.example'] },
    sitesContent: { publishedEvents: true, teamNews: false, promotedContent: true },
    siteColours: { primary: '#7b1e3e', primaryContrast: '#ffffff', secondary: '#8fcbec' },
    setup: { domain: 'saltmarsh.example' },
    pagesBackupTime: daysFromToday(-300),
    siteSettingsExistTime: daysFromToday(-300),
  };
  club.socialHandles = { instagram: 'saltmarshathletic', twitter: 'saltmarshath' };
}

function addTernTeams(world: World, club: string, people: MainCharacters): void {
  const addSection = (name: string) => world.addTeam({ club, name, kind: 'section', parentId: 0 }).teamId;
  const netball = addSection('Netball');
  const basketball = addSection('Basketball');
  // The names matter: they decide the age and gender of generated members. “Walking Netball” gets
  // women between 40 and 66, “Under 13 Netball” gets families with children, and “Men’s
  // Basketball” gets men.
  const addTeam = (name: string, parentId: number) => world.addTeam({ club, name, kind: 'team', parentId });
  const netballFirsts = addTeam('Netball Firsts', netball);
  addTeam('Netball Seconds', netball);
  const walkingNetball = addTeam('Walking Netball', netball);
  const miniTerns = addTeam('Mini Terns', netball);
  addTeam('Under 13 Netball', netball);
  addTeam('Men’s Basketball', basketball);
  addTeam('Women’s Basketball', basketball);
  addTeam('Under 15 Basketball', basketball);

  joinTeams(world, club, people.noor, [walkingNetball, 'Player']);
  joinTeams(world, club, people.maelle, [netballFirsts, 'Player']);
  joinTeams(world, club, people.wren, [netballFirsts, 'Manager']).isAdministrator = true;
  // Laila is a full member here, while she still waits in the largest club. Guardians are named
  // for each membership, so Noor has to be named again in each club that her children join.
  const laila = joinTeams(world, club, people.laila, [miniTerns, 'Player']);
  laila.namedGuardianIds = [people.noor.userAccountId];
}

function addSchoolTeams(world: World, club: string, people: MainCharacters): void {
  // All three teams are created, but only the first is needed by name. The other two are filled by
  // the generated members.
  const [year7] = ['Year 7', 'Year 8', 'Year 9'].map((year) =>
    world.addTeam({ club, name: `${year} Football`, kind: 'team', parentId: 0 }),
  );
  joinTeams(world, club, people.seun, [year7, 'Manager']).isAdministrator = true;
  joinTeams(world, club, people.noor, [year7, 'Guardian']);
  const sami = joinTeams(world, club, people.sami, [year7, 'Player']);
  sami.namedGuardianIds = [people.noor.userAccountId];
}

function addCricket(world: World, club: string, captain: Account) {
  const team = world.addTeam({ club, name: 'Indoor Cricket', kind: 'team', parentId: 0 });
  // Keeps members who play in some team and have no guardians, which leaves out children and
  // parents who are only guardians.
  const adults = world
    .members(club)
    .filter(({ roles, guardianIds }) => !guardianIds.length && roles.some(({ isPlayer }) => isPlayer));
  // Takes the last thirteen of the list, or all of them if there are fewer. The list is a filtered
  // copy, so assigning the new role can’t change which members are visited.
  for (const member of adults.slice(-13)) {
    world.assignToTeam(member, team.teamId, 'Player');
  }
  joinTeams(world, club, captain, [team, 'Player']);
}

/** Adds Brivel’s support. Everybody can chat with it, and it has a club of its own. */
function addSupport(world: World) {
  // These ids are fixed, unlike those of other clubs and people. The address book id that addClub
  // derives is therefore replaced below.
  const { club, addressBookId, userAccountId } = support;
  const supportClub = addClub(world, club, 'Brivel Support', ['#1d2433', '#ffffff']);
  supportClub.addressBookId = addressBookId;
  const email = 'support@club.example';
  // The account is added directly and not with addPerson, which would give it a phone number and a
  // portrait.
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

/** The fields of a demo person who has no photo. */
const withoutPortrait = { portraitSource: '', hasProfileImage: false };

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
  // Callers go on changing this record after it was stored, for example to set a limit or a
  // creation date. It must stay the same object as the one in the world.
  return record;
}

/** Adds the teams of the largest demo club, and the people whom tests and screenshots name. */
function addMainCharacters(world: World, club: string) {
  const teams = addMainTeams(world, club);
  const people = createMainPeople(world);
  addMainMembers(world, club, teams, people);
  addWaitingMembers(world, club, teams, people);
  // This link belongs to the account and holds in every club. The guardians named in a membership
  // are separate, and are set where the child joins.
  for (const child of [people.sami, people.laila]) {
    child.parentIds = [people.noor.userAccountId];
  }
  return people;
}

type MainTeams = ReturnType<typeof addMainTeams>;

function addMainTeams(world: World, club: string) {
  const seniors = world.addTeam({ club, name: 'Seniors', kind: 'section', parentId: 0 }).teamId;
  const juniors = world.addTeam({ club, name: 'Juniors', kind: 'section', parentId: 0 }).teamId;
  // Groups such as the committee are neither sections nor teams. The generated members skip them,
  // so only named people belong to them.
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
  return { mens1, mens2, womens1, womens2, veterans, otters, committee, social, tour };
}

function createMainPeople(world: World) {
  // The fields in `more` come last and win. So the children’s empty email replaces the one made
  // from their first name, such as “inigo” for Íñigo.
  const create = (firstName: string, lastName: string, gender: string, years: number, more = {}) => {
    const email = `${toEmailName(firstName)}@club.example`;
    return addPerson(world, { firstName, lastName, email, gender, dob: birthdayAtAge(years), ...more });
  };
  return {
    noor: create('Noor', 'Haddad', 'Female', 38, { occupation: 'Paramedic' }),
    sami: create('Sami', 'Haddad', 'Male', 11.4, { email: '' }),
    laila: create('Laila', 'Haddad', 'Female', 8.2, { email: '' }),
    seun: create('Oluwaseun', 'Adébáyò-Fairweather', 'Male', 34, { occupation: 'Teacher' }),
    maelle: create('Maëlle', 'Kowalczyk', 'Female', 31),
    gwen: create('Gwenllian', 'Prys-Abercrombie', 'Female', 61, { occupation: 'Retired' }),
    bo: create('Bo', 'Li', 'Male', 29, { occupation: 'Accountant' }),
    jo: create('Jó', 'Baptista', 'Female', 24, withoutPortrait),
    wren: create('Wren', 'Ito', 'Female', 27),
    mateusz: create('Mateusz', 'Łuczak', 'Male', 42, withoutPortrait),
    inigo: create('Íñigo', 'Etxeberria', 'Male', 11, withoutPortrait),
    priyanka: create('Priyanka', 'Venkataraghavan', 'Female', 22, withoutPortrait),
    tomasz: create('Tomasz', 'Quill', 'Male', 19),
  };
}

function addMainMembers(world: World, club: string, teams: MainTeams, people: MainCharacters): void {
  const { mens1, mens2, womens1, womens2, veterans, otters, committee, social, tour } = teams;
  // Returns the member, so that a flag or a guardian can be set in the same statement. Unlike
  // joinTeams, it demands both a team and a role in each pair.
  const join = (account: Account, ...roles: [Team, Role][]) => joinTeams(world, club, account, ...roles);
  join(people.gwen, [committee, 'Manager'], [veterans, 'Player']).isAdministrator = true;
  join(people.bo, [mens1, 'Player'], [committee, 'Member']).isTreasurer = true;
  join(people.maelle, [womens2, 'Manager'], [social, 'Member'], [tour, 'Member']);
  join(people.seun, [otters, 'Coach'], [mens1, 'Player']);
  join(people.noor, [womens2, 'Player'], [otters, 'Guardian']);
  join(people.sami, [otters, 'Player']).namedGuardianIds = [people.noor.userAccountId];
  join(people.jo, [womens1, 'Player'], [womens2, 'Player']);
  join(people.wren, [womens2, 'Player']);
  join(people.mateusz, [mens1, 'Player'], [veterans, 'Player'], [mens2, 'Manager']);
  join(people.tomasz);
}

/** Adds people who are still waiting for the club to accept them. */
function addWaitingMembers(
  world: World,
  club: string,
  { otters, womens1 }: MainTeams,
  { noor, laila, inigo, priyanka }: MainCharacters,
): void {
  const addWaitingMember = (account: Account, team: Team, daysAgo: number, message: string) => {
    // The member gets the role in the team at once. Only the `waiting` field, which names the same
    // team, marks that the club hasn’t accepted them yet.
    const member = joinTeams(world, club, account, [team, 'Player']);
    // Replaces the date that joinTeams has set, and must come before the next line, which uses it
    // as the start of the wait.
    member.joined = daysFromToday(-daysAgo, 18, 20);
    member.waiting = { since: member.joined, teamId: team.teamId, message };
    return member;
  };
  const lailasMessage = 'Laila would like to play with her brother';
  addWaitingMember(laila, otters, 1, lailasMessage).namedGuardianIds = [noor.userAccountId];
  addWaitingMember(inigo, otters, 3, '');
  addWaitingMember(priyanka, womens1, 5, 'I played for my university, on the left');
}

/**
 * Taken from the third parameter of assignToTeam, so the roles allowed here follow the world’s
 * own.
 */
type Role = Parameters<World['assignToTeam']>[2];

/**
 * Team and role are optional, because a team that was picked out of a list may be undefined for
 * the compiler. A missing team is skipped, and a missing role means “Player”.
 */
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
  // The person’s own fields are spread last, so they win over these defaults. An empty email stays
  // empty, because only a missing field gets the default.
  const account = world.addAccount({
    email: `${toEmailName(person.firstName)}.${toEmailName(person.lastName)}@club.example`,
    registered: daysFromToday(-390),
    lastActive: daysFromToday(0) - 3 * DAY_MS,
    edited: daysFromToday(-20),
    ...ENGLAND,
    ...person,
  });
  const { userAccountId: id } = account;
  // The phone number and the portrait need the id, so they are added once the account exists. Id
  // 42 gives the digits “042”, and so does id 1042, so numbers can repeat in a large world.
  const lastDigits = String(id % 1000).padStart(3, '0');
  account.mobiles = [{ number: `+447700900${lastDigits}`, mobileVerified: true }];
  // Only a missing source leads to a portrait. The empty source in `withoutPortrait` isn’t
  // undefined, so such a person keeps none.
  const hasPortrait = person.portraitSource === undefined;
  if (hasPortrait) {
    account.portraitSource = `/media/portraits/${id}.svg`;
    account.hasProfileImage = true;
  }
  return account;
}

/** The birthday of somebody of this age, in the format "dd/MM/yyyy". */
function birthdayAtAge(years: number): string {
  // The average year has 365.25 days because of leap years. An age of 11.4 gives 4163.85, so the
  // birthday is 4164 days ago.
  const days = Math.round(years * 365.25);
  return new Date(daysFromToday(-days)).toLocaleDateString('en-GB');
}

/** Changes a name so that it can be a part of an email address. */
const toEmailName = (name: string) =>
  name
    .normalize('NFD')
    .replace(/ł/gi, 'l')
    .replace(/ø/gi, 'o')
    .replace(/ı/g, 'i')
    .replace(/[^a-z]/gi, '')
    .toLowerCase();

/** Adds random members to the demo clubs. */
class DemoMembers {
  /**
   * The fixed seed makes the rolls repeat at every start. All clubs filled by this object share
   * the dice, so one roll more or less changes everybody who is generated after it.
   */
  private readonly dice = new Dice(2026);
  /**
   * Holds full names across all the clubs that are filled. The hand-written people aren’t in it.
   */
  private readonly usedNames = new Set<string>();

  constructor(private readonly world: World) {}

  /** Gives each team a manager, and adds players until the club is large enough. */
  addMembers(club: string, clubSize: number) {
    const teams = this.world.teamsOf(club).filter(({ kind }) => kind === 'team');
    for (const team of teams) {
      // Both conditions must hold for the same role. Mateusz plays for the Men’s 1sts and manages
      // the Men’s 2nds, so he counts as a manager only for the 2nds.
      const isManager = ({ roles }: Member) =>
        roles.some((role) => role.teamId === team.teamId && role.isManager);
      const hasManager = this.world.members(club).some(isManager);
      if (!hasManager) {
        this.addToTeam(club, this.createAdult(team), team, 'Manager');
      }
    }
    // The size is checked again before each round, but a family joins as a whole. With 129 of 130
    // members, two parents and two children bring the club to 133.
    for (let index = 0; this.world.members(club).length < clubSize; index++) {
      // Goes round the teams in turn, so that they grow evenly: with 8 teams, index 8 is the first
      // team again. The club needs at least one team, because otherwise there is nothing to pick
      // and reading the name fails.
      const team = teams[index % teams.length] as Team;
      const childrensAge = ageOfPlayers(team.name);
      if (childrensAge) {
        this.addFamily(club, team, childrensAge);
      } else {
        this.addToTeam(club, this.createAdult(team), team, 'Player');
      }
    }
  }

  private addFamily(club: string, team: Team, age: number) {
    const { dice } = this;
    const lastName = dice.pick(familyNames);
    const numberOfParents = dice.chance(0.4) ? 2 : 1;
    const parents = Array.from({ length: numberOfParents }, () => {
      // Parents share the family’s last name, and join the child’s team as guardians. Their gender
      // is left to the dice.
      const parent = this.createPerson(dice.between(33, 52), { lastName });
      return this.addToTeam(club, parent, team, 'Guardian');
    });
    const rollNumberOfChildren = () => (dice.chance(0.25) ? 2 : 1);
    // The number is rolled anew at each check. The first child always comes, since the roll is at
    // least 1. A second comes with a chance of 0.25, and a third never, since the roll is at most
    // 2. Storing the number in a variable would use fewer rolls and change all later people.
    for (let count = 0; count < rollNumberOfChildren(); count++) {
      // Spreads the children below the team’s age. For an age of 12, a roll of 0.5 gives 11.1, to
      // which createPerson adds up to half a year for a roll of 1.
      const account = this.createPerson(age - dice.roll() * 1.8, { lastName });
      // Children have no email address or phone number. Their parents get all messages.
      account.email = '';
      account.mobiles = [];
      const member = this.addToTeam(club, account, team, 'Player');
      account.parentIds = parents.map(({ userAccountId }) => userAccountId);
      // Copies the list, so that a change to the guardians in this club doesn’t change the parents
      // in the account.
      member.namedGuardianIds = [...account.parentIds];
    }
  }

  private addToTeam(club: string, account: Account, team: Team, role: Role): Member {
    const joined = daysFromToday(-this.dice.between(10, 1500));
    const member = this.world.joinClub(club, account.userAccountId, { joined, edited: daysFromToday(-9) });
    this.world.assignToTeam(member, team.teamId, role);
    return member;
  }

  private createAdult(team: Team) {
    const isForOlderPeople = /veteran|walking/i.test(team.name);
    const age = isForOlderPeople ? this.dice.between(40, 66) : this.dice.between(18, 37);
    return this.createPerson(age, { gender: genderOfPlayers(team.name) });
  }

  private createPerson(age: number, { lastName, gender }: { lastName?: string; gender?: string }): Account {
    const { dice } = this;
    // The dice is only rolled if no gender was given, so passing one also shifts the later rolls.
    const chosenGender = gender ?? (dice.chance(0.5) ? 'Female' : 'Male');
    const name = this.chooseName(chosenGender, lastName);
    const hasPortrait = !dice.chance(0.35);
    return addPerson(this.world, {
      ...name,
      ...(hasPortrait ? {} : withoutPortrait),
      gender: chosenGender,
      dob: birthdayAtAge(age + dice.roll() * 0.5),
      lastActive: daysFromToday(0) - dice.between(0, 60) * DAY_MS,
    });
  }

  /** Chooses a random name, and tries to find one that nobody has yet. */
  private chooseName(gender: string, lastName?: string): { firstName: string; lastName: string } {
    const firstNames = gender === 'Female' ? womensNames : mensNames;
    const rollName = () => ({
      firstName: this.dice.pick(firstNames),
      lastName: lastName ?? this.dice.pick(familyNames),
    });
    let name = rollName();
    // The first name can be followed by 20 more tries. After that a name is used twice, because a
    // family’s fixed last name may have no unused first names left and the loop would never end.
    for (let tries = 0; tries < MAX_NAME_TRIES && this.usedNames.has(fullName(name)); tries++) {
      name = rollName();
    }
    this.usedNames.add(fullName(name));
    return name;
  }
}

const MAX_NAME_TRIES = 20;

/** The gender of a team’s players according to its name, or undefined if both can play in it. */
function genderOfPlayers(teamName: string): string | undefined {
  // Women are tested first, and “men” only counts at the start, so “Women’s 1sts” can’t be taken
  // for a men’s team. “Veterans” matches neither.
  if (/women|netball/i.test(teamName)) return 'Female';
  if (/^men/i.test(teamName)) return 'Male';
  return undefined;
}

/** The age of children in the year before “Year 1”. */
const AGE_BEFORE_YEAR_1 = 5;

/** The age of a team’s players according to its name, or 0 for adults. */
function ageOfPlayers(teamName: string): number {
  // Only one of the two groups can match, and without a match both are undefined. “Under 12
  // Otters” gives 12, and “Year 7 Football” gives 7 + 5 = 12.
  const [, maxAge, schoolYear] = /Under (\d+)|Year (\d+)/.exec(teamName) ?? [];
  if (maxAge) return Number(maxAge);
  if (schoolYear) return Number(schoolYear) + AGE_BEFORE_YEAR_1;
  return /Mini/.test(teamName) ? 9 : 0;
}

/** Brivel’s support, with whom everybody can chat. The app recognises these values. */
export const support = { userAccountId: 1, addressBookId: 1, club: 'support' };
