import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { ServerOnly } from '@common/visibility';
import type { TeamSiteData } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import type { Method, Push } from '@common/wire/wire';
import type { PersonalFields } from '@common/writers';
import { createHmac, randomBytes, randomInt, randomUUID } from 'node:crypto';
import { seedClubs } from './demo/clubs';
import { Outbox } from './outbox/outbox';

/** A club as the server keeps it. */
export type StoredClub = ServerOnly<ClubRecord>;

/** A person who can sign in, whatever the club. */
export interface Account extends Pick<
  CurrentUser,
  | 'userAccountId'
  | 'firstName'
  | 'lastName'
  | 'email'
  | 'dob'
  | 'gender'
  | 'occupation'
  | 'mobiles'
  | 'portraitSource'
  | 'hasProfileImage'
> {
  countryId: number;
  countryName: string;
  timezoneOffset: number;
  /** -1 when the person never signed up but was entered by a club. */
  registered: number;
  lastActive: number;
  /** When this record changed last; a sync asks for what is newer. */
  edited: number;
  /** One of the product's own people, whom everybody can ask for help. */
  isSupportUser?: boolean;
  brivelSettings?: CurrentUser['brivelSettings'];
  notificationSettings?: CurrentUser['notificationSettings'];
  /** The club that they opened last, on whatever device. */
  lastDravoVoucherId?: number;
  /** Whom their family named as their parents in a club's form. It holds in all clubs, and no officer changes it. */
  parentIds?: number[];
}

/** A team, a section above teams, or a group such as the committee. */
export interface Team {
  teamId: number;
  club: string;
  name: string;
  kind: 'section' | 'team' | 'group';
  /** The section it belongs to; 0 at the top. */
  parentId: number;
  orderIndex: number;
}

/** What a member is on one team. */
export interface TeamRole {
  addressLabelId: number;
  teamId: number;
  /** Such as "Player", "Manager", "Coach", "Guardian" or "Member". */
  name: string;
  isManager: boolean;
  isPlayer: boolean;
}

/** One person's place in one club. */
export interface Member {
  addressId: number;
  userAccountId: number;
  club: string;
  /** May do everything in the club. */
  administrator: boolean;
  /** May do everything with its money. */
  treasurer: boolean;
  /** Some administrators look after other things, and see none of it. */
  noPayments?: boolean;
  roles: TeamRole[];
  /** Who answers and pays for this member in this club, whether its form or its officers say so. */
  guardianIds: number[];
  joined: number;
  /** Their first day in the club, where they left it and came back. */
  firstJoined?: number;
  /**
   * What the club typed of somebody who had an account already. Until they open the club it knows nothing else of them
   * and changes nothing else: anybody can make a club and enter anybody there.
   */
  entered?: Account;
  /** What the club's managers changed of what is the family's. It holds in this club only. */
  corrected?: Partial<PersonalFields>;
  /** Where the club invited them before somebody with a mailed link changed it. */
  invitedAt?: string[];
  /** Where the club invited them and they had shown to read, before they changed with what they sign in. */
  readAt?: string[];
  /** Not accepted yet: sees nothing of the club but the waiting room. */
  waiting?: { since: number; teamId: number; message: string };
  edited: number;
}

/**
 * What a credential is for that isn't a device's own: `site` tells the sites server who publishes, `render` lets the app
 * draw the pages for it, `registration` is in mailed links to the club's form, `assume` shows an administrator the app as a member sees it, and `link` does
 * nothing but name a member to a phone that scans its code. What a page draws has none.
 */
export type Purpose = 'site' | 'render' | 'registration' | 'assume' | 'link';

/** A page of a club's website while it is drawn, and as visitors have it since then. */
export interface DrawnPage {
  since: number;
  /** Everybody whom it may name. */
  people: Set<number>;
  /**
   * Its record, its text, the settings, the menu and the sponsors of the site, and what its team shows of itself: what
   * somebody has begun to change later isn't for visitors yet.
   */
  record?: SitePage;
  text?: string;
  settings?: string;
  menu?: string;
  sponsors?: string;
  /** The menu without entries that would lead visitors nowhere just now. */
  drawnMenu?: string;
  /** The club has published no first page yet, so the menu has no entries at all. */
  hasNoSite?: boolean;
  teams?: ReadonlyMap<number, TeamSiteData | undefined>;
  /** A webmaster publishes it: its lists name other pages as these are now, and not as they were published. */
  hasLatestTitles?: boolean;
}

/** A credential for one member, one club and one purpose. */
export interface Pass {
  userAccountId: number;
  /** Empty when the product's own people look into all clubs of somebody. */
  club: string;
  /** Without one a page shows the club's calendar to anybody on the web, or an event. */
  purpose?: Purpose;
  /** Who was sent the link: the member, or who answers for them. */
  readerId?: number;
  /** The one event to draw, with who plays. */
  eventFixtureId?: number;
  /** The page that is drawn with it. */
  drawn?: DrawnPage;
  /** When it ends; without it, it lasts until it is withdrawn. */
  until?: number;
}

interface IssuedCode {
  code: string;
  secret: string;
  /** When this was sent, and others for the same before it. */
  sent: number[];
  until: number;
  used: boolean;
  wrong: number;
}

export interface WorldOptions {
  /** `big`: one club of 5,000 members. Areas read it to seed as much of their own. */
  size?: 'usual' | 'big';
  /** Credentials come from it, so they stay valid over a restart with the same key. */
  key?: string;
  /** No real money moves: cards for trying out pay, and administrators may do as if something were paid. */
  testPayments?: boolean;
  /** The demo's weeks lie around every day as around a Thursday: who tests finds the same events next. */
  alwaysThursday?: boolean;
}

const wrongTriesACode = 5;
/** Nobody guesses one of these, however often they try, and so nobody keeps its owner out by trying. */
const longCode = 8;
const wrongTriesALongCode = 5000;
/** Of codes for one address; after that one a minute. */
const codesAtOnce = 5;
const wrongTriesAnHour = 20;

export interface RenamedTeam {
  teamId: number;
  before: string;
  name: string;
}

/** The product's own, of its website, its support and the folder of all clubs' icons. Some are there once somebody asks. */
const ownCodes = ['brivel', 'support', 'favicons'];

/** All that one local server remembers. Areas keep their own records in it through `areaState`. */
export class World {
  readonly accounts = new Map<number, Account>();
  /** By code. */
  readonly clubs = new Map<string, StoredClub>();
  /** Clubs without members, such as the product's own, whose website explains it. */
  readonly clubsWithoutMembers = new Map<string, StoredClub>();
  readonly teams = new Map<number, Team>();
  readonly outbox = new Outbox();
  /** Accounts of an address that nobody has proven to read yet. */
  readonly unverifiedAccountIds = new Set<number>();
  /** Who has come for the first time, and opened no club yet. */
  private readonly newcomers = new Set<number>();
  readonly size: 'usual' | 'big';
  readonly testPayments: boolean;
  readonly alwaysThursday: boolean;
  /** Set by the server while it has connections. */
  deliver: (push: Delivery) => unknown = () => 0;
  /** The names of a person's connections, one for each device that is there now. */
  devicesOf: (userAccountId: number) => string[] = () => [];

  /** What an area does when somebody is no longer in a club. */
  readonly memberLeftListeners: ((club: string, userAccountId: number, left?: Member) => void)[] = [];
  /** The same when a member doesn't want to be named in public any more, or takes their picture away. */
  readonly memberHiddenListeners: ((club: string, userAccountId: number) => void)[] = [];
  /** The same when a member is taken off a team. */
  readonly teamLeftListeners: ((club: string, userAccountId: number, teamId: number) => void)[] = [];
  /** The same when a team or section gets another name than it had `before`. */
  readonly teamRenamedListeners: ((club: string, team: RenamedTeam) => void)[] = [];
  /** The same when one of the club's events is changed, or a venue. */
  readonly calendarListeners: ((club: string) => void)[] = [];
  /** What an area ends together with the server. */
  readonly shutdownListeners: (() => void)[] = [];

  /** Where the app is served; empty once the server has ended. Set by the server: no request is believed in this. */
  origin = '';

  private readonly key: string;
  private readonly start = Date.now();
  /** The clubs that were there at the start, with people and a past. */
  private readonly begun: ReadonlySet<string>;
  /** As people were called at the start, by whom. */
  private readonly names: ReadonlyMap<string, number>;
  private readonly hashes = new Map<number, string>();
  private readonly owners = new Map<string, number>();
  private readonly ended = new Set<string>();
  /** Set by the server: lets go of the connections whose credentials don't hold any more. */
  cutOff: () => void = () => undefined;
  private readonly passes = new Map<string, Pass>();
  private readonly memberships = new Map<string, Map<number, Member>>();
  private readonly lastIds = new Map<string, number>();
  /** Of codes and passwords. */
  readonly failedAttempts = new WrongTries();
  /** The last one-time code for each address, number or other purpose, also when it was used or is too old. */
  readonly codes = new Map<string, IssuedCode>();

  constructor({
    size = 'usual',
    key = randomUUID(),
    testPayments = false,
    alwaysThursday = false,
  }: WorldOptions = {}) {
    this.size = size;
    this.testPayments = testPayments;
    this.alwaysThursday = alwaysThursday;
    this.key = key;
    seedClubs(this);
    this.begun = new Set(this.clubs.keys());
    this.names = new Map([...this.accounts].map(([id, account]) => [fullName(account), id]));
  }

  /** Demo data is for these only: a club that somebody makes begins empty. */
  demoClubs(): StoredClub[] {
    return [...this.clubs.values()].filter(({ club }) => this.isDemo(club));
  }

  isDemo(club: string): boolean {
    return this.begun.has(club);
  }

  /** Whoever joined since the server started has done nothing in the club yet. */
  hasPast({ joined }: Member): boolean {
    return joined < this.start;
  }

  demoMembers(club: string): Member[] {
    return this.members(club).filter((member) => this.hasPast(member));
  }

  /** Whether a new club may have this code. */
  isFree(code: string): boolean {
    return !ownCodes.includes(code) && !this.clubs.has(code) && !this.clubsWithoutMembers.has(code);
  }

  /** The next id of a kind of record, from 1, so that a restart gives the demo data the same ids. */
  nextId(kind: string): number {
    const id = (this.lastIds.get(kind) ?? 0) + 1;
    this.lastIds.set(kind, id);
    return id;
  }

  addAccount(person: Partial<Account> & Pick<Account, 'firstName' | 'lastName' | 'email'>): Account {
    const { userAccountId = 1000 + this.nextId('account') } = person;
    const account: Account = {
      userAccountId,
      dob: '',
      gender: '',
      occupation: '',
      mobiles: [],
      portraitSource: '',
      hasProfileImage: false,
      countryId: 0,
      countryName: '',
      timezoneOffset: 0,
      registered: Date.now(),
      lastActive: Date.now(),
      edited: Date.now(),
      ...person,
    };
    this.accounts.set(userAccountId, account);
    // With the address in it, nobody who signed up before a restart becomes another who then gets the same id.
    const credential = createHmac('sha256', this.key).update(`${userAccountId} ${account.email}`);
    const hash = credential.digest('hex');
    this.hashes.set(userAccountId, hash);
    this.owners.set(hash, userAccountId);
    return account;
  }

  /** Others hear of it with their next sync when it is news: the first time, or the first in a day. */
  recordActivity(userAccountId: number): void {
    const account = this.accounts.get(userAccountId);
    if (!account) return;

    const now = Date.now();
    if (account.lastActive < 0) {
      this.newcomers.add(userAccountId);
    }
    if (now - account.lastActive > DAY_MS) {
      account.edited = now;
    }
    account.lastActive = now;
  }

  /** For journeys and pictures, which name who they are. Demo data finds people also when they have another name now. */
  personNamed(name: string): Account {
    const found =
      [...this.accounts.values()].find((account) => fullName(account) === name) ??
      this.accounts.get(this.names.get(name) ?? 0);
    if (!found) throw new Error(`The demo clubs have no ${name}`);
    return found;
  }

  /**
   * What all devices of an account had in common before each got a credential of its own. It still holds, so that
   * nobody is signed out, and is exchanged when the app starts. It is handed out no more.
   */
  userHash(userAccountId: number): string {
    return this.hashes.get(userAccountId) ?? '';
  }

  /** A credential for the device on which somebody has just signed in. It ends when they log out there. */
  signIn(userAccountId: number): string {
    const name = `${userAccountId}_${randomBytes(16).toString('hex')}`;
    return `${name}_${this.seal(userAccountId, name)}`;
  }

  signOut(credential: string): void {
    if (this.owners.has(credential)) return;
    this.ended.add(credential);
    this.cutOff();
  }

  /**
   * Ends all that got into an account before, and all links in its name. The clubs in which it is go on knowing what they
   * typed, until the person opens them.
   */
  renewCredentials(userAccountId: number): void {
    const account = this.accounts.get(userAccountId);
    if (!account) return;

    this.owners.delete(this.userHash(userAccountId));
    const hash = randomBytes(32).toString('hex');
    this.hashes.set(userAccountId, hash);
    this.owners.set(hash, userAccountId);
    for (const [credential, pass] of this.passes) {
      if (pass.userAccountId === userAccountId) {
        this.passes.delete(credential);
      }
    }
    for (const { club } of this.clubsOf(userAccountId)) {
      const member = this.membership(club, userAccountId);
      if (member) {
        member.entered ??= structuredClone(account);
      }
    }
    this.cutOff();
  }

  /** Whose own credential it is, or 0. */
  ownerOf(credential: string): number {
    const [, name = '', id, seal] = /^((\d+)_[\da-f]{32})_([\da-f]{64})$/.exec(credential) ?? [];
    const userAccountId = Number(id);
    const holds = seal && this.accounts.has(userAccountId) && seal === this.seal(userAccountId, name);
    if (holds) return this.ended.has(credential) ? 0 : userAccountId;
    return this.owners.get(credential) ?? 0;
  }

  /** Of the account, so that it stays valid over a restart, but not for who gets the same id then. */
  private seal(userAccountId: number, name: string): string {
    return createHmac('sha256', this.userHash(userAccountId)).update(name).digest('hex');
  }

  /** A credential that does no more than its purpose, in the name of a member. */
  issuePass(pass: Pass): string {
    const credential = randomUUID();
    for (const [old, { until = Infinity }] of this.passes) {
      if (until < Date.now()) {
        this.passes.delete(old);
      }
    }
    this.passes.set(credential, pass);
    return credential;
  }

  withdrawPass(credential: string): void {
    this.passes.delete(credential);
  }

  /** What the credential stands for, while it holds. */
  passFor(credential: string): Pass | undefined {
    const pass = this.passes.get(credential);
    return pass && (pass.until ?? Infinity) > Date.now() ? pass : undefined;
  }

  addTeam(team: Omit<Team, 'teamId' | 'orderIndex'>): Team {
    const teamId = this.nextId('team');
    const added = { teamId, orderIndex: teamId, ...team };
    this.teams.set(teamId, added);
    return added;
  }

  /** Puts a person into a club, or gives the place that is there already. */
  join(club: string, userAccountId: number, fields: Partial<Member> = {}): Member {
    const members = this.memberships.get(club) ?? new Map<number, Member>();
    this.memberships.set(club, members);
    const known = members.get(userAccountId) ?? {
      addressId: this.nextId('address'),
      userAccountId,
      club,
      administrator: false,
      treasurer: false,
      roles: [],
      guardianIds: [],
      joined: Date.now(),
      edited: Date.now(),
    };
    const member = Object.assign(known, fields);
    members.set(userAccountId, member);
    return member;
  }

  leave(club: string, userAccountId: number): void {
    const left = this.membership(club, userAccountId);
    this.memberships.get(club)?.delete(userAccountId);
    for (const follow of this.memberLeftListeners) {
      follow(club, userAccountId, left);
    }
  }

  /** Puts a member on a team; a second time it changes the role there. */
  assign(member: Member, teamId: number, role: 'Player' | 'Manager' | 'Coach' | 'Guardian' | 'Member') {
    const known = member.roles.find((other) => other.teamId === teamId);
    const fields = {
      name: role as string,
      isManager: role === 'Manager' || role === 'Coach',
      isPlayer: role === 'Player',
    };
    if (known) return Object.assign(known, fields);

    const added: TeamRole = { addressLabelId: this.nextId('addressLabel'), teamId, ...fields };
    member.roles.push(added);
    return added;
  }

  /** Everybody in the club, those in the waiting room included. */
  members(club: string): Member[] {
    return [...(this.memberships.get(club)?.values() ?? [])];
  }

  membership(club: string, userAccountId: number): Member | undefined {
    return this.memberships.get(club)?.get(userAccountId);
  }

  /** The clubs of a person, also those that did not accept them yet. */
  clubsOf(userAccountId: number): StoredClub[] {
    return [...this.clubs.values()].filter(({ club }) => this.membership(club, userAccountId));
  }

  /** Those that the person has opened, and so trusts. */
  openedMembershipsOf(userAccountId: number): Member[] {
    return this.clubsOf(userAccountId)
      .map(({ club }) => this.membership(club, userAccountId) as Member)
      .filter(({ entered }) => !entered);
  }

  /** Who answers for somebody in a club: whom it has deleted does so no more. */
  guardiansIn({ club, guardianIds }: Member): number[] {
    return guardianIds.filter((id) => this.membership(club, id));
  }

  /**
   * Who answers for a child beyond one club: those whom its family named as its parents, while they do so in a club that it
   * has opened, or in one of `clubs`.
   */
  parentsOf(userAccountId: number, clubs = this.openedMembershipsOf(userAccountId)): number[] {
    const { parentIds = [] } = this.accounts.get(userAccountId) ?? {};
    return parentIds.filter((id) => clubs.some((member) => this.guardiansIn(member).includes(id)));
  }

  /** A person as this club knows them, to show to its people. */
  personIn(club: string, userAccountId: number): Account | undefined {
    const { corrected } = this.membership(club, userAccountId) ?? {};
    const record = this.familyRecordOf(club, userAccountId);
    return record && corrected ? { ...record, ...corrected } : record;
  }

  /**
   * A person as their family says, or as the club typed them before they opened it. What protects a child goes by this, and
   * not by what a manager corrected.
   */
  familyRecordOf(club: string, userAccountId: number): Account | undefined {
    return this.membership(club, userAccountId)?.entered ?? this.accounts.get(userAccountId);
  }

  /**
   * Somebody opened the club: it may know them, and the children whose parents they are.
   * Answers with those whom it knows since then, and with who was never in the app before.
   */
  recordClubOpened(club: string, userAccountId: number): Member[] {
    const isTheirs = ({ userAccountId: id }: Member) =>
      id === userAccountId || this.parentsOf(id).includes(userAccountId);
    const known = this.members(club).filter((member) => member.entered && isTheirs(member));
    for (const member of known) {
      delete member.entered;
      delete member.readAt;
      member.edited = Date.now();
    }
    const own = this.newcomers.delete(userAccountId) && this.membership(club, userAccountId);
    return own && !known.includes(own) ? [...known, own] : known;
  }

  teamsOf(club: string): Team[] {
    return [...this.teams.values()].filter((team) => team.club === club);
  }

  /** Administrators manage every team, managers theirs and the teams below. */
  manages(club: string, userAccountId: number, teamId: number): boolean {
    const member = this.membership(club, userAccountId);
    if (!member || member.waiting || this.teams.get(teamId)?.club !== club) return false;
    return member.administrator || this.managesTeam(member, teamId);
  }

  /** As a manager of the team or of what it belongs to, whatever else they are in the club. */
  managesTeam(member: Pick<Member, 'roles'>, teamId: number): boolean {
    const led = this.withSectionsAbove(teamId);
    return member.roles.some((role) => role.isManager && led.has(role.teamId));
  }

  /** The ids of a team and of all sections to which it belongs. */
  withSectionsAbove(teamId: number): ReadonlySet<number> {
    const found = new Set<number>();
    for (let team = this.teams.get(teamId); team && !found.has(team.teamId);) {
      found.add(team.teamId);
      team = this.teams.get(team.parentId);
    }
    return found;
  }

  /** Sends to everybody in the club who is connected, or to some people only, wherever they are. */
  push<M extends Method>(method: M, club: string, data: Push<M>, userIds?: number[]): void {
    this.deliver({ method, club, data, userIds });
  }

  /**
   * A one-time code for a quarter of an hour. It is short enough to be guessed, so it goes with what it proves, such as an
   * address, and the next one takes its place. The secret is the same for a link, which names nobody.
   */
  issueCode(proves: string, digits = 5): { code: string; secret: string } {
    const code = String(randomInt(10 ** digits)).padStart(digits, '0');
    const secret = randomBytes(16).toString('hex');
    const now = Date.now();
    const before = this.codes.get(proves)?.sent.filter((time) => time > now - HOUR_MS) ?? [];
    const issued = {
      code,
      secret,
      sent: [...before, now],
      until: now + 15 * MINUTE_MS,
      used: false,
      wrong: 0,
    };
    this.codes.set(proves, issued);
    return { code, secret };
  }

  /** How many digits a code needs that is typed: more once somebody was guessing. */
  digitsFor(proves: string): number {
    return this.failedAttempts.areTooMany(proves) ? longCode : 5;
  }

  /** The length of the code that was issued for this, while it holds and nobody has tried another in its place. */
  untriedCode(proves: string): number | undefined {
    const issued = this.codes.get(proves);
    const isLong = issued?.code.length === longCode;
    const isUntried = !!issued && (isLong ? issued.wrong < wrongTriesALongCode : !issued.wrong);
    const holds = isUntried && !issued.used && issued.until > Date.now();
    return holds ? issued.code.length : undefined;
  }

  /** Whether an address has had enough codes for now, and the last of them holds. */
  hasEnoughCodes(proves: string): boolean {
    const { code = '', sent = [], used, wrong = 0 } = this.codes.get(proves) ?? {};
    const isLong = code.length >= longCode;
    const most = isLong ? wrongTriesALongCode : wrongTriesACode;
    const holds = !used && wrong < most && (isLong || !this.failedAttempts.areTooMany(proves));
    return holds && sent.length >= codesAtOnce && (sent.at(-1) ?? 0) > Date.now() - MINUTE_MS;
  }

  /** What the secret of a link proves, while no later one was sent. */
  provenBy(secret: string): string | undefined {
    return [...this.codes].find(([, issued]) => issued.secret === secret)?.[0];
  }

  /** Whether it is the code, or the secret, that was issued for this. It holds once. */
  redeemCode(proves: string, tried: string): 'right' | 'wrong' | 'used' | 'old' | 'ended' | 'busy' {
    const issued = this.codes.get(proves);
    const isLink = !!issued && tried === issued.secret;
    const isLong = !!issued && issued.code.length >= longCode;
    if (!isLink && !isLong && this.failedAttempts.areTooMany(proves)) return 'busy';

    const most = isLong ? wrongTriesALongCode : wrongTriesACode;
    if (!isLink && issued && issued.wrong >= most) return 'ended';
    if (!isLink && tried !== issued?.code) {
      this.failedAttempts.add(proves);
      if (issued) {
        issued.wrong++;
      }
      return 'wrong';
    }
    if (issued.used) return 'used';
    if (issued.until < Date.now()) return 'old';

    issued.used = true;
    this.failedAttempts.forget(proves);
    return 'right';
  }
}

/** Counts what was tried wrongly, for each thing by itself: nobody is kept out by guesses at somebody else's. */
class WrongTries {
  private readonly times = new Map<string, number[]>();

  areTooMany(what: string): boolean {
    return this.recent(what).length >= wrongTriesAnHour;
  }

  add(what: string): void {
    for (const known of this.times.keys()) {
      if (!this.recent(known).length) {
        this.times.delete(known);
      }
    }
    this.times.set(what, [...this.recent(what), Date.now()]);
  }

  forget(what: string): void {
    this.times.delete(what);
  }

  private recent(what: string): number[] {
    return (this.times.get(what) ?? []).filter((time) => time > Date.now() - HOUR_MS);
  }
}

export interface Delivery {
  method: string;
  club: string;
  data: unknown;
  userIds?: number[];
  /** Only to the browser that shows this QR code and waits to be signed in. It is told once. */
  qrId?: string;
  /** The connection that caused it, and knows. */
  except?: unknown;
}

const allStates = new WeakMap<World, unknown[]>();
/** The records of all areas that were asked for so far. */
export const statesOf = (world: World): readonly unknown[] => allStates.get(world) ?? [];

/**
 * The records of an area in a world. They are seeded when somebody first asks for them, so the demo data of
 * one area can build on that of another:
 *
 *     export const eventsOf = areaState((world) => demoEvents(world));
 *     // in a handler, of any area
 *     eventsOf(world).get(eventFixtureId)
 */
export function areaState<State>(seed: (world: World) => State): (world: World) => State {
  const states = new WeakMap<World, State>();
  const seeding = new WeakSet<World>();
  return (world) => {
    if (!states.has(world)) {
      if (seeding.has(world)) throw new Error('Two areas wait for the demo data of each other');
      seeding.add(world);
      const state = seed(world);
      states.set(world, state);
      allStates.set(world, [...statesOf(world), state]);
    }
    return states.get(world) as State;
  };
}
