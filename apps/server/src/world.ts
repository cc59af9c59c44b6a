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

/** A club as the server stores it. */
export type StoredClub = ServerOnly<ClubRecord>;

/** A person who can sign in. It doesn’t belong to one club. */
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
  /** -1 if a club entered the person, and they never signed up. */
  registered: number;
  lastActive: number;
  /** When this record was last changed. A sync asks for newer records. */
  edited: number;
  /** Whether this is one of Brivel’s own support staff, whom everybody can ask for help. */
  isSupportUser?: boolean;
  brivelSettings?: CurrentUser['brivelSettings'];
  notificationSettings?: CurrentUser['notificationSettings'];
  /** The club that the person opened last, on any device. */
  lastDravoVoucherId?: number;
  /**
   * The people whom the family named as parents in a club’s registration form. This applies in all clubs, and officers
   * can’t change it.
   */
  parentIds?: number[];
}

/** A team, a section with several teams, or a group such as the committee. */
export interface Team {
  teamId: number;
  club: string;
  name: string;
  kind: 'section' | 'team' | 'group';
  /** The section to which it belongs, or 0. */
  parentId: number;
  orderIndex: number;
}

/** A member’s role in one team. */
export interface TeamRole {
  addressLabelId: number;
  teamId: number;
  /** For example "Player", "Manager", "Coach", "Guardian" or "Member". */
  name: string;
  isManager: boolean;
  isPlayer: boolean;
}

/** A person’s place in one club. */
export interface Member {
  addressId: number;
  userAccountId: number;
  club: string;
  isAdministrator: boolean;
  /** Whether the member may manage all of the club’s money. */
  isTreasurer: boolean;
  /** Whether an administrator is excluded from the club’s money. */
  noPayments?: boolean;
  roles: TeamRole[];
  /** The people who act and pay for this member in this club. Its registration form or its officers name them. */
  guardianIds: number[];
  joined: number;
  /** When the member first joined, if they left the club and came back. */
  firstJoined?: number;
  /**
   * What the club typed about somebody who already had an account. Until that person opens the club, the club sees and
   * changes only this copy, because anybody can create a club and enter strangers.
   */
  detailsTypedByClub?: Account;
  /**
   * Personal details that the club’s managers have corrected. They apply in this club only, and not in the family’s own
   * record.
   */
  correctedDetails?: Partial<PersonalFields>;
  /**
   * The addresses and numbers to which the club sent invitations, before somebody with an emailed link changed them.
   */
  invitedAddresses?: string[];
  /** The invited addresses and numbers that the person had confirmed before they changed how they sign in. */
  confirmedAddresses?: string[];
  /** Set until the club accepts the member. Until then they see only the waiting room. */
  waiting?: { since: number; teamId: number; message: string };
  edited: number;
}

/**
 * What a pass is for. `site` tells the server of the clubs’ websites who publishes a page, `render` lets the app draw
 * such pages, `registration` opens the club’s registration form from an email, `assume` shows an administrator the app
 * as a member sees it, and `link` only tells a phone that scans a code which member it is. A pass for a public calendar
 * has no purpose.
 */
export type Purpose = 'site' | 'render' | 'registration' | 'assume' | 'link';

/** A page of a club’s website while it is being drawn, and afterwards as visitors see it. */
export interface DrawnPage {
  startedAt: number;
  /** Everybody whom the page may name. */
  namedUserIds: Set<number>;
  /**
   * The page, its text, the settings, menu and sponsors of the website, and the data of its teams when it was drawn.
   * Visitors don’t see later changes until these are published.
   */
  record?: SitePage;
  text?: string;
  settings?: string;
  menu?: string;
  sponsors?: string;
  /** The menu without entries that lead nowhere at the moment. */
  drawnMenu?: string;
  /** Whether the club has published no first page yet. Then the menu is empty. */
  hasNoSite?: boolean;
  teams?: ReadonlyMap<number, TeamSiteData | undefined>;
  /**
   * Whether a webmaster is publishing this page. Then its lists show the latest titles of other pages, even if these
   * aren’t published.
   */
  hasLatestTitles?: boolean;
}

/** What a credential stands for that isn’t a person’s own: one member, one club and one purpose. */
export interface Pass {
  userAccountId: number;
  /** Empty if support staff look into all clubs of a person. */
  club: string;
  /** Without a purpose, the pass belongs to a page that shows the club’s calendar or one event to everybody. */
  purpose?: Purpose;
  /** The person who received the link: the member or a guardian. */
  recipientId?: number;
  /** The only event that may be drawn, with its players. */
  eventFixtureId?: number;
  /** The page that is being drawn with this pass. */
  drawnPage?: DrawnPage;
  /** When the pass expires. Without this, it is valid until it is withdrawn. */
  expiresAt?: number;
}

interface IssuedCode {
  code: string;
  secret: string;
  /** When this code and earlier ones for the same address were sent. */
  sendTimes: number[];
  expiresAt: number;
  isUsed: boolean;
  wrongTries: number;
}

export interface WorldOptions {
  /** `big` adds a club of 5,000 members. Areas create more demo data for it, too. */
  size?: 'usual' | 'big';
  /** The key for credentials. With the same key, they stay valid after a restart. */
  key?: string;
  /** Whether test cards can pay, and administrators can mark payments as done. */
  testPayments?: boolean;
  /** Whether the demo data is arranged as if today were a Thursday, so that tests find the same events on every day. */
  alwaysThursday?: boolean;
}

const MAX_WRONG_TRIES = 5;
/**
 * The number of digits of a long code. Nobody can guess it, so it allows many more wrong tries, and strangers can’t
 * lock out its owner by trying.
 */
const LONG_CODE_DIGITS = 8;
const MAX_WRONG_TRIES_OF_LONG_CODE = 5000;
/** How many codes an address can get in an hour without waiting. After that, it gets one a minute. */
const CODES_WITHOUT_WAITING = 5;
const MAX_WRONG_TRIES_PER_HOUR = 20;

export interface RenamedTeam {
  teamId: number;
  previousName: string;
  name: string;
}

/**
 * Codes that clubs can’t have, because Brivel uses them for its website, its support and the folder with all clubs’
 * icons.
 */
const RESERVED_CLUB_CODES = ['brivel', 'support', 'favicons'];

/** All data of one local server. Areas store their own records with `areaState`. */
export class World {
  readonly accounts = new Map<number, Account>();
  /** The clubs by their code. */
  readonly clubs = new Map<string, StoredClub>();
  /** Clubs without members, such as Brivel’s own, which has a website. */
  readonly clubsWithoutMembers = new Map<string, StoredClub>();
  readonly teams = new Map<number, Team>();
  readonly outbox = new Outbox();
  /** Accounts whose email address nobody has confirmed yet. */
  readonly unverifiedAccountIds = new Set<number>();
  /** People who are using the app for the first time, and haven’t opened a club yet. */
  private readonly newcomers = new Set<number>();
  readonly size: 'usual' | 'big';
  readonly testPayments: boolean;
  readonly alwaysThursday: boolean;
  /** Sends a push, and is set by the server. Without connections, it does nothing. */
  sendPush: (push: OutgoingPush) => unknown = () => 0;
  /** The names of a person’s open connections, one for each device. */
  connectionUuidsOf: (userAccountId: number) => string[] = () => [];

  /** Called when somebody is no longer in a club. */
  readonly memberLeftListeners: ((club: string, userAccountId: number, left?: Member) => void)[] = [];
  /** Called when a member no longer wants to be named in public, or removes their picture. */
  readonly memberHiddenListeners: ((club: string, userAccountId: number) => void)[] = [];
  /** Called when a member is removed from a team. */
  readonly teamLeftListeners: ((club: string, userAccountId: number, teamId: number) => void)[] = [];
  /** Called when a team or section is renamed. */
  readonly teamRenamedListeners: ((club: string, team: RenamedTeam) => void)[] = [];
  /** Called when one of the club’s events or venues changes. */
  readonly calendarListeners: ((club: string) => void)[] = [];
  /** Called when the server ends. */
  readonly shutdownListeners: (() => void)[] = [];

  /**
   * The address of the app, or empty once the server has ended. It is set by the server, because requests could name
   * any address.
   */
  origin = '';

  private readonly credentialKey: string;
  private readonly startedAt = Date.now();
  /** The demo clubs, which have people and a past from the start. */
  private readonly demoClubCodes: ReadonlySet<string>;
  /** The ids of the demo’s people by the names that they had at the start. */
  private readonly demoUserIdsByName: ReadonlyMap<string, number>;
  private readonly sharedCredentials = new Map<number, string>();
  private readonly sharedCredentialOwners = new Map<string, number>();
  private readonly endedCredentials = new Set<string>();
  /** Signs out connections whose credentials are no longer valid. It is set by the server. */
  signOutInvalidConnections: () => void = () => undefined;
  private readonly passes = new Map<string, Pass>();
  private readonly memberships = new Map<string, Map<number, Member>>();
  private readonly lastIds = new Map<string, number>();
  /** Counts wrong codes and passwords. */
  readonly failedAttempts = new FailedAttempts();
  /** The last one-time code for each address, number or other purpose, even if it was used or has expired. */
  readonly issuedCodes = new Map<string, IssuedCode>();

  constructor({
    size = 'usual',
    key = randomUUID(),
    testPayments = false,
    alwaysThursday = false,
  }: WorldOptions = {}) {
    this.size = size;
    this.testPayments = testPayments;
    this.alwaysThursday = alwaysThursday;
    this.credentialKey = key;
    seedClubs(this);
    this.demoClubCodes = new Set(this.clubs.keys());
    this.demoUserIdsByName = new Map([...this.accounts].map(([id, account]) => [fullName(account), id]));
  }

  /** The clubs that get demo data. A club that somebody creates begins empty. */
  demoClubs(): StoredClub[] {
    return [...this.clubs.values()].filter(({ club }) => this.isDemo(club));
  }

  isDemo(club: string): boolean {
    return this.demoClubCodes.has(club);
  }

  /** Whether a member was already in the club when the server started. Only these have demo data. */
  isDemoMember({ joined }: Member): boolean {
    return joined < this.startedAt;
  }

  demoMembers(club: string): Member[] {
    return this.members(club).filter((member) => this.isDemoMember(member));
  }

  /** Whether a new club can have this code. */
  isClubCodeAvailable(code: string): boolean {
    return (
      !RESERVED_CLUB_CODES.includes(code) && !this.clubs.has(code) && !this.clubsWithoutMembers.has(code)
    );
  }

  /** The next id for a kind of record, starting at 1. So the demo data has the same ids after a restart. */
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
    // The credential also depends on the email address. Otherwise a new account could get the same id after a restart,
    // and with it the credential of somebody else.
    const credential = createHmac('sha256', this.credentialKey).update(`${userAccountId} ${account.email}`);
    const hash = credential.digest('hex');
    this.sharedCredentials.set(userAccountId, hash);
    this.sharedCredentialOwners.set(hash, userAccountId);
    return account;
  }

  /** Stores when a person was last active. Other members learn about it at their next sync, but only once a day. */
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

  /** Finds a demo person by name, for tests and pictures. It also finds people who have been renamed. */
  personNamed(name: string): Account {
    const found =
      [...this.accounts.values()].find((account) => fullName(account) === name) ??
      this.accounts.get(this.demoUserIdsByName.get(name) ?? 0);
    if (!found) throw new Error(`The demo clubs have no ${name}`);
    return found;
  }

  /**
   * The credential that all devices of an account used to share. It is still valid, so that nobody is signed out, and
   * the app exchanges it at its start. New devices don’t get it.
   */
  sharedCredentialOf(userAccountId: number): string {
    return this.sharedCredentials.get(userAccountId) ?? '';
  }

  /** Creates a credential for the device on which somebody has just signed in. It is valid until they log out there. */
  createCredential(userAccountId: number): string {
    const name = `${userAccountId}_${randomBytes(16).toString('hex')}`;
    return `${name}_${this.signatureOf(userAccountId, name)}`;
  }

  endCredential(credential: string): void {
    if (this.sharedCredentialOwners.has(credential)) return;
    this.endedCredentials.add(credential);
    this.signOutInvalidConnections();
  }

  /**
   * Ends all credentials of an account, and all links in its name. The person’s clubs only see what they know now,
   * until the person opens them again.
   */
  renewCredentials(userAccountId: number): void {
    const account = this.accounts.get(userAccountId);
    if (!account) return;

    this.sharedCredentialOwners.delete(this.sharedCredentialOf(userAccountId));
    const hash = randomBytes(32).toString('hex');
    this.sharedCredentials.set(userAccountId, hash);
    this.sharedCredentialOwners.set(hash, userAccountId);
    for (const [credential, pass] of this.passes) {
      if (pass.userAccountId === userAccountId) {
        this.passes.delete(credential);
      }
    }
    for (const { club } of this.clubsOf(userAccountId)) {
      const member = this.membership(club, userAccountId);
      if (member) {
        member.detailsTypedByClub ??= structuredClone(account);
      }
    }
    this.signOutInvalidConnections();
  }

  /** Returns the account that a credential belongs to, or 0. A pass belongs to nobody. */
  ownerOf(credential: string): number {
    const [, name = '', id, seal] = /^((\d+)_[\da-f]{32})_([\da-f]{64})$/.exec(credential) ?? [];
    const userAccountId = Number(id);
    const holds = seal && this.accounts.has(userAccountId) && seal === this.signatureOf(userAccountId, name);
    if (holds) return this.endedCredentials.has(credential) ? 0 : userAccountId;
    return this.sharedCredentialOwners.get(credential) ?? 0;
  }

  /**
   * Signs a credential with the account’s own secret. So it stays valid after a restart, but not for another account
   * with the same id.
   */
  private signatureOf(userAccountId: number, name: string): string {
    return createHmac('sha256', this.sharedCredentialOf(userAccountId)).update(name).digest('hex');
  }

  /** Creates a credential that can only be used for the purpose of a pass. */
  issuePass(pass: Pass): string {
    const credential = randomUUID();
    for (const [old, { expiresAt = Infinity }] of this.passes) {
      if (expiresAt < Date.now()) {
        this.passes.delete(old);
      }
    }
    this.passes.set(credential, pass);
    return credential;
  }

  withdrawPass(credential: string): void {
    this.passes.delete(credential);
  }

  /** Returns the pass for a credential, unless it has expired. */
  passFor(credential: string): Pass | undefined {
    const pass = this.passes.get(credential);
    return pass && (pass.expiresAt ?? Infinity) > Date.now() ? pass : undefined;
  }

  addTeam(team: Omit<Team, 'teamId' | 'orderIndex'>): Team {
    const teamId = this.nextId('team');
    const added = { teamId, orderIndex: teamId, ...team };
    this.teams.set(teamId, added);
    return added;
  }

  /** Adds a person to a club, or changes their membership if they are in it already. */
  joinClub(club: string, userAccountId: number, fields: Partial<Member> = {}): Member {
    const members = this.memberships.get(club) ?? new Map<number, Member>();
    this.memberships.set(club, members);
    const known = members.get(userAccountId) ?? {
      addressId: this.nextId('address'),
      userAccountId,
      club,
      isAdministrator: false,
      isTreasurer: false,
      roles: [],
      guardianIds: [],
      joined: Date.now(),
      edited: Date.now(),
    };
    const member = Object.assign(known, fields);
    members.set(userAccountId, member);
    return member;
  }

  leaveClub(club: string, userAccountId: number): void {
    const left = this.membership(club, userAccountId);
    this.memberships.get(club)?.delete(userAccountId);
    for (const follow of this.memberLeftListeners) {
      follow(club, userAccountId, left);
    }
  }

  /** Adds a member to a team, or changes their role in it. */
  assignToTeam(member: Member, teamId: number, role: 'Player' | 'Manager' | 'Coach' | 'Guardian' | 'Member') {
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

  /** Everybody in the club, also people who are waiting to be accepted. */
  members(club: string): Member[] {
    return [...(this.memberships.get(club)?.values() ?? [])];
  }

  membership(club: string, userAccountId: number): Member | undefined {
    return this.memberships.get(club)?.get(userAccountId);
  }

  /** The person’s clubs, also those that haven’t accepted them yet. */
  clubsOf(userAccountId: number): StoredClub[] {
    return [...this.clubs.values()].filter(({ club }) => this.membership(club, userAccountId));
  }

  /** The person’s memberships in the clubs that they have opened. */
  openedMembershipsOf(userAccountId: number): Member[] {
    return this.clubsOf(userAccountId)
      .map(({ club }) => this.membership(club, userAccountId) as Member)
      .filter(({ detailsTypedByClub }) => !detailsTypedByClub);
  }

  /** The guardians of a member, without those who are no longer in the club. */
  currentGuardianIds({ club, guardianIds }: Member): number[] {
    return guardianIds.filter((id) => this.membership(club, id));
  }

  /**
   * The parents of a child in all clubs: people whom the family named as parents, and who are still guardians in one of
   * the memberships in `clubs`. By default, these are the memberships that the family has opened.
   */
  parentIdsOf(userAccountId: number, clubs = this.openedMembershipsOf(userAccountId)): number[] {
    const { parentIds = [] } = this.accounts.get(userAccountId) ?? {};
    return parentIds.filter((id) => clubs.some((member) => this.currentGuardianIds(member).includes(id)));
  }

  /** A person’s details as this club shows them, with the corrections of its managers. */
  personIn(club: string, userAccountId: number): Account | undefined {
    const { correctedDetails } = this.membership(club, userAccountId) ?? {};
    const record = this.familyRecordOf(club, userAccountId);
    return record && correctedDetails ? { ...record, ...correctedDetails } : record;
  }

  /**
   * A person’s details as their family entered them, or as the club typed them before the person opened it. Use this to
   * decide who is a child, because managers can’t change it.
   */
  familyRecordOf(club: string, userAccountId: number): Account | undefined {
    return this.membership(club, userAccountId)?.detailsTypedByClub ?? this.accounts.get(userAccountId);
  }

  /**
   * Notes that somebody has opened the club, so that it may know them and their children. Returns the members whom it
   * knows from now on, and the person if they are new to the app.
   */
  recordClubOpened(club: string, userAccountId: number): Member[] {
    const isTheirs = ({ userAccountId: id }: Member) =>
      id === userAccountId || this.parentIdsOf(id).includes(userAccountId);
    const known = this.members(club).filter((member) => member.detailsTypedByClub && isTheirs(member));
    for (const member of known) {
      delete member.detailsTypedByClub;
      delete member.confirmedAddresses;
      member.edited = Date.now();
    }
    const own = this.newcomers.delete(userAccountId) && this.membership(club, userAccountId);
    return own && !known.includes(own) ? [...known, own] : known;
  }

  teamsOf(club: string): Team[] {
    return [...this.teams.values()].filter((team) => team.club === club);
  }

  /** Whether somebody manages a team: administrators manage all teams, and managers their own and those below. */
  canManageTeam(club: string, userAccountId: number, teamId: number): boolean {
    const member = this.membership(club, userAccountId);
    if (!member || member.waiting || this.teams.get(teamId)?.club !== club) return false;
    return member.isAdministrator || this.isManagerOfTeam(member, teamId);
  }

  /** Whether a member is a manager of the team or of a section above it. Being an administrator isn’t enough. */
  isManagerOfTeam(member: Pick<Member, 'roles'>, teamId: number): boolean {
    const led = this.withSectionsAbove(teamId);
    return member.roles.some((role) => role.isManager && led.has(role.teamId));
  }

  /** The ids of a team and of all sections above it. */
  withSectionsAbove(teamId: number): ReadonlySet<number> {
    const found = new Set<number>();
    for (let team = this.teams.get(teamId); team && !found.has(team.teamId);) {
      found.add(team.teamId);
      team = this.teams.get(team.parentId);
    }
    return found;
  }

  /** Sends a push to all connected members of a club, or only to some people. */
  push<M extends Method>(method: M, club: string, data: Push<M>, userIds?: number[]): void {
    this.sendPush({ method, club, data, userIds });
  }

  /**
   * Creates a one-time code that is valid for 15 minutes, and replaces the previous one. `proves` is what the code
   * confirms, such as an email address. The secret does the same in a link.
   */
  issueCode(codeKey: string, digits = 5): { code: string; secret: string } {
    const code = String(randomInt(10 ** digits)).padStart(digits, '0');
    const secret = randomBytes(16).toString('hex');
    const now = Date.now();
    const before = this.issuedCodes.get(codeKey)?.sendTimes.filter((time) => time > now - HOUR_MS) ?? [];
    const issued = {
      code,
      secret,
      sendTimes: [...before, now],
      expiresAt: now + 15 * MINUTE_MS,
      isUsed: false,
      wrongTries: 0,
    };
    this.issuedCodes.set(codeKey, issued);
    return { code, secret };
  }

  /** How many digits a new code needs. After many wrong tries, it is longer. */
  nextCodeLength(codeKey: string): number {
    return this.failedAttempts.areTooMany(codeKey) ? LONG_CODE_DIGITS : 5;
  }

  /** The length of the current code, if it is still valid. A short code no longer counts after a wrong try. */
  usableCodeLength(codeKey: string): number | undefined {
    const issued = this.issuedCodes.get(codeKey);
    const isLong = issued?.code.length === LONG_CODE_DIGITS;
    const isUntried =
      !!issued && (isLong ? issued.wrongTries < MAX_WRONG_TRIES_OF_LONG_CODE : !issued.wrongTries);
    const holds = isUntried && !issued.isUsed && issued.expiresAt > Date.now();
    return holds ? issued.code.length : undefined;
  }

  /**
   * Whether an address must wait for another code, because it got several in the last hour and the latest is still
   * valid.
   */
  mustWaitForCode(codeKey: string): boolean {
    const { code = '', sendTimes = [], isUsed, wrongTries = 0 } = this.issuedCodes.get(codeKey) ?? {};
    const isLong = code.length >= LONG_CODE_DIGITS;
    const most = isLong ? MAX_WRONG_TRIES_OF_LONG_CODE : MAX_WRONG_TRIES;
    const holds = !isUsed && wrongTries < most && (isLong || !this.failedAttempts.areTooMany(codeKey));
    return (
      holds && sendTimes.length >= CODES_WITHOUT_WAITING && (sendTimes.at(-1) ?? 0) > Date.now() - MINUTE_MS
    );
  }

  /** Returns what the secret in a link confirms, unless a newer code has replaced it. */
  codeKeyOfSecret(secret: string): string | undefined {
    return [...this.issuedCodes].find(([, issued]) => issued.secret === secret)?.[0];
  }

  /** Checks a code or the secret of a link. Each can be used once. */
  redeemCode(codeKey: string, enteredCode: string): 'right' | 'wrong' | 'used' | 'old' | 'ended' | 'busy' {
    const issued = this.issuedCodes.get(codeKey);
    const isLink = !!issued && enteredCode === issued.secret;
    const isLong = !!issued && issued.code.length >= LONG_CODE_DIGITS;
    if (!isLink && !isLong && this.failedAttempts.areTooMany(codeKey)) return 'busy';

    const most = isLong ? MAX_WRONG_TRIES_OF_LONG_CODE : MAX_WRONG_TRIES;
    if (!isLink && issued && issued.wrongTries >= most) return 'ended';
    if (!isLink && enteredCode !== issued?.code) {
      this.failedAttempts.add(codeKey);
      if (issued) {
        issued.wrongTries++;
      }
      return 'wrong';
    }
    if (issued.isUsed) return 'used';
    if (issued.expiresAt < Date.now()) return 'old';

    issued.isUsed = true;
    this.failedAttempts.forget(codeKey);
    return 'right';
  }
}

/**
 * Counts wrong tries for each address or account separately, so that nobody is locked out by guesses at somebody else’s
 * code.
 */
class FailedAttempts {
  private readonly times = new Map<string, number[]>();

  areTooMany(key: string): boolean {
    return this.recentTimes(key).length >= MAX_WRONG_TRIES_PER_HOUR;
  }

  add(key: string): void {
    for (const known of this.times.keys()) {
      if (!this.recentTimes(known).length) {
        this.times.delete(known);
      }
    }
    this.times.set(key, [...this.recentTimes(key), Date.now()]);
  }

  forget(key: string): void {
    this.times.delete(key);
  }

  private recentTimes(key: string): number[] {
    return (this.times.get(key) ?? []).filter((time) => time > Date.now() - HOUR_MS);
  }
}

export interface OutgoingPush {
  method: string;
  club: string;
  data: unknown;
  userIds?: number[];
  /** Sends the push only to the browser that shows this QR code and waits to be signed in. */
  qrId?: string;
  /** The connection whose request caused the push, and that doesn’t need it. */
  excludedConnection?: unknown;
}

const statesOfWorlds = new WeakMap<World, unknown[]>();
/** The data of all areas that have been used so far. */
export const statesOf = (world: World): readonly unknown[] => statesOfWorlds.get(world) ?? [];

/**
 * The records of an area. Demo data is created when somebody first asks for them, so an area can use the demo data of
 * another.
 *
 *     export const eventsOf = areaState((world) => demoEvents(world));
 *     // in a handler, of any area
 *     eventsOf(world).get(eventFixtureId)
 */
export function areaState<State>(createState: (world: World) => State): (world: World) => State {
  const states = new WeakMap<World, State>();
  const seeding = new WeakSet<World>();
  return (world) => {
    if (!states.has(world)) {
      if (seeding.has(world)) throw new Error('Two areas wait for the demo data of each other');
      seeding.add(world);
      const state = createState(world);
      states.set(world, state);
      statesOfWorlds.set(world, [...statesOf(world), state]);
    }
    return states.get(world) as State;
  };
}
