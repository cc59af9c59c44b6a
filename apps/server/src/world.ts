import { fullName } from '@common/members';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@common/time';
import type { ServerOnly } from '@common/visibility';
import type { TeamSiteData } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import type { Method, Push } from '@common/wire/wire';
import type { PersonalFields } from '@common/writers';
import { createHmac, randomBytes, randomInt, randomUUID } from 'node:crypto';
import { isDeclined } from './contacts/state';
import { seedClubs } from './demo/clubs';
import { Outbox } from './outbox/outbox';

/** A club as the server stores it. */
export type StoredClub = ServerOnly<ClubRecord>;

/** A person who can sign in. They have one account for all of their clubs. */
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
  /** When the person signed up, or -1 if a club added them and they never did. */
  registered: number;
  lastActive: number;
  /** When this record last changed. Apps load only what has changed since their last sync. */
  edited: number;
  /** Whether this is one of Brivel’s own support staff, whom everybody can ask for help. */
  isSupportUser?: boolean;
  brivelSettings?: CurrentUser['brivelSettings'];
  notificationSettings?: CurrentUser['notificationSettings'];
  /** The number of the club that the person opened last, on any device. */
  lastDravoVoucherId?: number;
  /**
   * The people whom the family named as parents in a club’s registration form. They count as parents in all clubs, and
   * no club’s officers can change this.
   */
  parentIds?: number[];
}

/** A team, a section with several teams, or a group such as the committee. */
export interface Team {
  teamId: number;
  club: string;
  name: string;
  kind: 'section' | 'team' | 'group';
  /** The section that contains this team, or 0. */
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
  /**
   * The people who act for this member at the moment. They see, change, hear of and pay for what concerns the member.
   * `World.findGuardianIds` decides who they are.
   */
  readonly guardianIds: readonly number[];
  /**
   * Everybody who was named as a guardian in the registration form, or by the club’s officers. The club may not have
   * accepted them, or they may have left. So use this only to change the list, or to show it to officers.
   */
  namedGuardianIds: number[];
  joined: number;
  /** When the member joined for the first time. Only set if they have left the club and come back since. */
  firstJoined?: number;
  /**
   * What the club’s officers typed about somebody who already had an account. The officers see and change only this
   * copy until the person opens the club in the app. Otherwise, anybody could create a club and add strangers, to see
   * their details.
   */
  detailsTypedByClub?: Account;
  /**
   * Personal details that the club’s managers have corrected. They apply in this club only, and not in the family’s own
   * record.
   */
  correctedDetails?: Partial<PersonalFields>;
  /**
   * The email addresses and phone numbers to which the club sent its first invitation. Only set if the member has
   * followed the link in it, and has entered another address or number there.
   */
  invitedAddresses?: string[];
  /**
   * The invited addresses and numbers that the member had confirmed as their own, before they changed how they sign in.
   */
  confirmedAddresses?: string[];
  /** Set until the club accepts the member. Before that, the member sees only the waiting room. */
  waiting?: {
    since: number;
    teamId: number;
    message: string;
    /** Whether a child has named this person as guardian in its own registration, without their code. */
    isNamedByChild?: boolean;
  };
  /**
   * Whether the club had removed this adult, and a coach has brought them back to a team of adults. Only an administrator
   * can let them join a team of children.
   */
  isBackThroughCoach?: boolean;
  edited: number;
}

/**
 * What a pass is for:
 *
 * - `site`: to publish pages of the club’s website
 * - `render`: to draw such a page
 * - `registration`: to open the club’s registration form from an email
 * - `assume`: to show an administrator the app as a member sees it
 * - `link`: to tell a phone that scans a QR code which member it belongs to
 */
export type Purpose = 'site' | 'render' | 'registration' | 'assume' | 'link';

/** A page of a club’s website while it is being drawn, and afterwards as visitors see it. */
export interface DrawnPage {
  startedAt: number;
  /** The members whom the page may name. */
  namedUserIds: Set<number>;
  /**
   * This field and the following ones are copies from the time when the page was drawn. So visitors don’t see later
   * changes until somebody publishes them.
   */
  record?: SitePage;
  text?: string;
  settings?: string;
  menu?: string;
  sponsors?: string;
  /** The menu without entries that lead nowhere at the moment. */
  drawnMenu?: string;
  /** Whether the club has no published home page yet. Then the menu is empty. */
  hasNoSite?: boolean;
  teams?: ReadonlyMap<number, TeamSiteData | undefined>;
  /**
   * Whether a webmaster is publishing this page. Then the page shows the latest titles of other pages, even if nobody
   * has published these titles yet.
   */
  hasLatestTitles?: boolean;
}

/** Says what people can do with a credential that doesn’t sign them in, such as the one in an emailed link. */
export interface Pass {
  userAccountId: number;
  /**
   * The only club for which the pass is valid. It is empty for support staff, who can look at all clubs of a person.
   */
  club: string;
  /** Without a purpose, the pass belongs to a page that shows the club’s calendar or one event to everybody. */
  purpose?: Purpose;
  /**
   * The person who received the link: the member, a guardian, or the officer who created it to act for the member. What
   * somebody confirms with the link is stored in the name of this person.
   */
  recipientId?: number;
  /** The only event that may be drawn, with its players. */
  eventFixtureId?: number;
  /** The page that is being drawn with this pass. */
  drawnPage?: DrawnPage;
  /** When the pass expires. Without this, it is valid until it is withdrawn. */
  expiresAt?: number;
  /**
   * Whether the person who has the link may still act for the member. The server asks this at each request. A pass that
   * somebody only has for themselves doesn’t need it.
   */
  isStillAllowed?: () => boolean;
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
  /** The secret key for credentials. If it stays the same, people are still signed in after a restart. */
  key?: string;
  /** Whether test cards can pay, and administrators can mark payments as done. */
  testPayments?: boolean;
  /** Whether the demo data is arranged as if today were a Thursday, so that tests find the same events on every day. */
  alwaysThursday?: boolean;
}

const SHORT_CODE_DIGITS = 5;
const MAX_WRONG_TRIES = 5;

/**
 * The number of digits of a long code. After many wrong tries, the next code is long. Nobody can guess it, so it allows
 * many more tries, and strangers can’t lock a member out by entering wrong codes.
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
  /** The ids of people who have just signed up, and haven’t opened a club yet. */
  private readonly newcomers = new Set<number>();
  readonly size: 'usual' | 'big';
  readonly testPayments: boolean;
  readonly alwaysThursday: boolean;
  /** Sends a push to the connected apps. `Connections` sets this function. */
  sendPush: (push: OutgoingPush) => unknown = () => 0;
  /** The UUIDs of a person’s open connections, one for each device. `Connections` sets this function. */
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
   * The address of the app, for links in emails. It is empty after the server has ended. It never comes from a request,
   * because the sender could write any address there.
   */
  origin = '';

  private readonly credentialKey: string;
  private readonly startedAt = Date.now();
  /** The codes of the clubs with demo data. */
  private readonly demoClubCodes: ReadonlySet<string>;
  /** The ids of the demo’s people by their original names. */
  private readonly demoUserIdsByName: ReadonlyMap<string, number>;
  private readonly sharedCredentials = new Map<number, string>();
  private readonly sharedCredentialOwners = new Map<string, number>();
  private readonly endedCredentials = new Set<string>();
  /** The owners of credentials that stay valid on one device, although the person was signed out on all others. */
  private readonly keptCredentialOwners = new Map<string, number>();
  /** Signs out connections whose credentials are no longer valid. `Connections` sets this function. */
  signOutInvalidConnections: () => void = () => undefined;
  private readonly passes = new Map<string, Pass>();
  private readonly memberships = new Map<string, Map<number, Member>>();
  private readonly lastIds = new Map<string, number>();
  readonly failedAttempts = new FailedAttempts();
  /** The last one-time code for each `codeKey`, even if it was used or has expired. `issueCode` explains the keys. */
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

  /** Whether a member was already in the club when the server started. Demo data is made up only for such members. */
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
    const accountKey = `${userAccountId} ${account.email}`;
    const credential = createHmac('sha256', this.credentialKey).update(accountKey).digest('hex');
    this.setSharedCredential(userAccountId, credential);
    return account;
  }

  private setSharedCredential(userAccountId: number, credential: string): void {
    this.sharedCredentials.set(userAccountId, credential);
    this.sharedCredentialOwners.set(credential, userAccountId);
  }

  /** Stores when a person was last active. Other members’ apps load the new time, but at most once a day. */
  recordActivity(userAccountId: number): void {
    const account = this.accounts.get(userAccountId);
    if (!account) return;

    const now = Date.now();
    const wasNeverActive = account.lastActive < 0;
    if (wasNeverActive) {
      this.newcomers.add(userAccountId);
    }
    const hasOldTime = now - account.lastActive > DAY_MS;
    if (hasOldTime) {
      account.edited = now;
    }
    account.lastActive = now;
  }

  /** Finds a demo person by name, for tests and pictures. It also finds people who have been renamed. */
  personNamed(name: string): Account {
    const accountWithName = [...this.accounts.values()].find((account) => fullName(account) === name);
    const account = accountWithName ?? this.accounts.get(this.demoUserIdsByName.get(name) ?? 0);
    if (!account) throw new Error(`The demo clubs have no ${name}`);
    return account;
  }

  /**
   * The credential that all devices of an account used to share. It is still valid, so that nobody is signed out. When
   * the app starts, it replaces this credential by one that only its device has.
   */
  sharedCredentialOf(userAccountId: number): string {
    return this.sharedCredentials.get(userAccountId) ?? '';
  }

  /** Creates a credential for the device on which somebody has just signed in. It is valid until they log out there. */
  createCredential(userAccountId: number): string {
    const unsigned = `${userAccountId}_${randomBytes(16).toString('hex')}`;
    return `${unsigned}_${this.signatureOf(userAccountId, unsigned)}`;
  }

  endCredential(credential: string): void {
    // The person’s other devices may still use the same credential.
    const isShared = this.sharedCredentialOwners.has(credential);
    if (isShared) return;

    this.endedCredentials.add(credential);
    this.keptCredentialOwners.delete(credential);
    this.signOutInvalidConnections();
  }

  /**
   * Signs a person out on all devices, and ends the links that were sent in their name. The person’s clubs keep a copy
   * of the details that they know now. They see later changes only after the person has opened the club again.
   */
  renewCredentials(userAccountId: number): void {
    const account = this.accounts.get(userAccountId);
    if (!account) return;

    this.hideLaterChangesFromClubs(account);
    this.signOutEverywhere(userAccountId);
  }

  /**
   * Signs a person out on all devices, and ends the links that were sent in their name. The device with the credential
   * `keptCredential` stays signed in.
   */
  signOutEverywhere(userAccountId: number, keptCredential = ''): void {
    this.sharedCredentialOwners.delete(this.sharedCredentialOf(userAccountId));
    this.setSharedCredential(userAccountId, randomBytes(32).toString('hex'));
    for (const [credential, ownerId] of this.keptCredentialOwners) {
      if (ownerId === userAccountId) {
        this.keptCredentialOwners.delete(credential);
      }
    }
    if (keptCredential) {
      this.keptCredentialOwners.set(keptCredential, userAccountId);
    }
    for (const [credential, pass] of this.passes) {
      if (pass.userAccountId === userAccountId) {
        this.passes.delete(credential);
      }
    }
    this.signOutInvalidConnections();
  }

  /**
   * Gives each of the person’s clubs a copy of the details that it knows now. From now on, the club sees only this
   * copy.
   */
  private hideLaterChangesFromClubs(account: Account): void {
    const { userAccountId } = account;
    for (const { club } of this.clubsOf(userAccountId)) {
      const member = this.membership(club, userAccountId);
      if (member) {
        member.detailsTypedByClub ??= structuredClone(account);
      }
    }
  }

  /** Returns the id of the person whom a credential signs in, or 0. A pass signs nobody in. */
  ownerOf(credential: string): number {
    const parts = /^((\d+)_[\da-f]{32})_([\da-f]{64})$/.exec(credential);
    const [, unsigned = '', id, signature] = parts ?? [];
    const userAccountId = Number(id);
    const isSigned =
      !!signature &&
      this.accounts.has(userAccountId) &&
      signature === this.signatureOf(userAccountId, unsigned);
    if (isSigned) return this.endedCredentials.has(credential) ? 0 : userAccountId;

    return this.sharedCredentialOwners.get(credential) ?? this.keptCredentialOwners.get(credential) ?? 0;
  }

  /**
   * Signs a credential with the account’s own secret. The credential stays valid after a restart, but not for another
   * account that gets the same id.
   */
  private signatureOf(userAccountId: number, text: string): string {
    const secret = this.sharedCredentialOf(userAccountId);
    return createHmac('sha256', secret).update(text).digest('hex');
  }

  /** Creates a credential that can only be used for the purpose of a pass. */
  issuePass(pass: Pass): string {
    this.removeExpiredPasses();
    const credential = randomUUID();
    this.passes.set(credential, pass);
    return credential;
  }

  private removeExpiredPasses(): void {
    for (const [credential, { expiresAt = Infinity }] of this.passes) {
      if (expiresAt < Date.now()) {
        this.passes.delete(credential);
      }
    }
  }

  withdrawPass(credential: string): void {
    this.passes.delete(credential);
  }

  /** Ends the links to a club’s registration form that were sent to this person. */
  withdrawFormLinksSentTo(recipientId: number, club: string): void {
    for (const [credential, pass] of this.passes) {
      const isSentToPerson = pass.recipientId === recipientId && pass.club === club;
      if (pass.purpose === 'registration' && isSentToPerson) {
        this.passes.delete(credential);
      }
    }
  }

  /**
   * Returns the pass for a credential, unless it has expired or the person who has the link may no longer act for the
   * member.
   */
  passFor(credential: string): Pass | undefined {
    const pass = this.passes.get(credential);
    if (!pass) return undefined;

    const { expiresAt = Infinity, isStillAllowed = () => true } = pass;
    const isValid = expiresAt > Date.now() && isStillAllowed();
    return isValid ? pass : undefined;
  }

  addTeam(team: Omit<Team, 'teamId' | 'orderIndex'>): Team {
    const teamId = this.nextId('team');
    const newTeam = { teamId, orderIndex: teamId, ...team };
    this.teams.set(teamId, newTeam);
    return newTeam;
  }

  /** Adds a person to a club, or changes their membership if they are in it already. */
  joinClub(club: string, userAccountId: number, fields: Partial<Omit<Member, 'guardianIds'>> = {}): Member {
    const members = this.memberships.get(club) ?? new Map<number, Member>();
    this.memberships.set(club, members);
    const storedMember = members.get(userAccountId) ?? this.createMember(club, userAccountId);
    // If the fields are copied from another membership, they contain its current guardians. These can’t be stored.
    const { guardianIds, ...storedFields } = fields as Partial<Member>;
    void guardianIds;
    const member = Object.assign(storedMember, storedFields);
    members.set(userAccountId, member);
    return member;
  }

  private createMember(club: string, userAccountId: number): Member {
    const findGuardianIds = (member: Member) => this.findGuardianIds(member);
    return {
      addressId: this.nextId('address'),
      userAccountId,
      club,
      isAdministrator: false,
      isTreasurer: false,
      roles: [],
      namedGuardianIds: [],
      get guardianIds() {
        return findGuardianIds(this);
      },
      joined: Date.now(),
      edited: Date.now(),
    };
  }

  /**
   * The people who are a member’s guardians at the moment. A guardian counts from when the club accepts them until they
   * are removed. But families who register together also wait together. So a waiting guardian counts as long as the
   * child is waiting, too. This isn’t so if the child has named the guardian alone, because this could be anybody.
   */
  private findGuardianIds(child: Member): number[] {
    return child.namedGuardianIds.filter((id) => {
      const guardian = this.membership(child.club, id);
      if (!guardian) return false;

      const isFamilyWaiting = !!guardian.waiting && !!child.waiting && !guardian.waiting.isNamedByChild;
      if (!isFamilyWaiting) return !guardian.waiting;

      const isOnlyGuardianDeclined = isDeclined(this, guardian) && !isDeclined(this, child);
      return !isOnlyGuardianDeclined;
    });
  }

  leaveClub(club: string, userAccountId: number): void {
    const formerMember = this.membership(club, userAccountId);
    this.memberships.get(club)?.delete(userAccountId);
    for (const listener of this.memberLeftListeners) {
      listener(club, userAccountId, formerMember);
    }
  }

  /** Adds a member to a team, or changes their role in it. */
  assignToTeam(member: Member, teamId: number, role: 'Player' | 'Manager' | 'Coach' | 'Guardian' | 'Member') {
    const existingRole = member.roles.find((other) => other.teamId === teamId);
    const fields = {
      name: role as string,
      isManager: role === 'Manager' || role === 'Coach',
      isPlayer: role === 'Player',
    };
    if (existingRole) return Object.assign(existingRole, fields);

    const newRole: TeamRole = { addressLabelId: this.nextId('addressLabel'), teamId, ...fields };
    member.roles.push(newRole);
    return newRole;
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

  /**
   * The ids of a child’s parents: the people whom the family has named as parents, if they are still guardians of the
   * child in at least one of the `memberships`. By default, these are the child’s memberships in all clubs that the
   * family has opened.
   */
  parentIdsOf(userAccountId: number, memberships = this.openedMembershipsOf(userAccountId)): number[] {
    const { parentIds = [] } = this.accounts.get(userAccountId) ?? {};
    const guardianIds = new Set(memberships.flatMap((member) => member.guardianIds));
    return parentIds.filter((id) => guardianIds.has(id));
  }

  /** A person’s details as this club shows them, with the corrections of its managers. */
  personIn(club: string, userAccountId: number): Account | undefined {
    const person = this.familyRecordOf(club, userAccountId);
    const member = this.membership(club, userAccountId);
    if (!person || !member?.correctedDetails) return person;

    return { ...person, ...member.correctedDetails };
  }

  /**
   * A person’s details as their family entered them, or as the club typed them before the person opened it. Use this to
   * decide who is a child, because managers can’t change it.
   */
  familyRecordOf(club: string, userAccountId: number): Account | undefined {
    return this.membership(club, userAccountId)?.detailsTypedByClub ?? this.accounts.get(userAccountId);
  }

  /**
   * Records that somebody has opened a club. From now on, the club sees the real details of this person and their
   * children, and not what it has typed about them. Returns the members whose details change for the club.
   */
  recordClubOpened(club: string, userAccountId: number): Member[] {
    const isSelfOrChild = ({ userAccountId: id }: Member) =>
      id === userAccountId || this.parentIdsOf(id).includes(userAccountId);
    const changedMembers = this.members(club).filter(
      (member) => member.detailsTypedByClub && isSelfOrChild(member),
    );
    for (const member of changedMembers) {
      delete member.detailsTypedByClub;
      delete member.confirmedAddresses;
      member.edited = Date.now();
    }
    // A newcomer opens their first club. Tell the club about it, even if it already knows all of their details.
    const isNewcomer = this.newcomers.has(userAccountId);
    this.newcomers.delete(userAccountId);
    const ownMembership = this.membership(club, userAccountId);
    if (isNewcomer && ownMembership && !changedMembers.includes(ownMembership)) {
      changedMembers.push(ownMembership);
    }
    return changedMembers;
  }

  teamsOf(club: string): Team[] {
    return [...this.teams.values()].filter((team) => team.club === club);
  }

  /** Administrators can manage all teams. Managers can manage their own teams, and the teams in their sections. */
  canManageTeam(club: string, userAccountId: number, teamId: number): boolean {
    const member = this.membership(club, userAccountId);
    if (!member || member.waiting || this.teams.get(teamId)?.club !== club) return false;
    return member.isAdministrator || this.isManagerOfTeam(member, teamId);
  }

  /** Whether a member is a manager of the team or of a section above it. Being an administrator isn’t enough. */
  isManagerOfTeam(member: Pick<Member, 'roles'>, teamId: number): boolean {
    const teamAndSectionIds = this.withSectionsAbove(teamId);
    return member.roles.some((role) => role.isManager && teamAndSectionIds.has(role.teamId));
  }

  /** The ids of a team and of all sections above it. */
  withSectionsAbove(teamId: number): ReadonlySet<number> {
    const ids = new Set<number>();
    let team = this.teams.get(teamId);
    while (team && !ids.has(team.teamId)) {
      ids.add(team.teamId);
      team = this.teams.get(team.parentId);
    }
    return ids;
  }

  /** Sends a push to all connected members of a club, or only to some people. */
  push<M extends Method>(method: M, club: string, data: Push<M>, userIds?: number[]): void {
    this.sendPush({ method, club, data, userIds });
  }

  /**
   * Creates a one-time code that is valid for 15 minutes, and replaces the previous one for the same `codeKey`. The key
   * says what the code confirms, such as an email address. For a link, there is a secret, which can be used in place of
   * the code.
   */
  issueCode(codeKey: string, digits = SHORT_CODE_DIGITS): { code: string; secret: string } {
    const code = String(randomInt(10 ** digits)).padStart(digits, '0');
    const secret = randomBytes(16).toString('hex');
    const now = Date.now();
    const previousSendTimes = this.issuedCodes.get(codeKey)?.sendTimes ?? [];
    const recentSendTimes = previousSendTimes.filter((time) => time > now - HOUR_MS);
    const issued = {
      code,
      secret,
      sendTimes: [...recentSendTimes, now],
      expiresAt: now + 15 * MINUTE_MS,
      isUsed: false,
      wrongTries: 0,
    };
    this.issuedCodes.set(codeKey, issued);
    return { code, secret };
  }

  /** How many digits a new code needs. After many wrong tries, it is longer. */
  nextCodeLength(codeKey: string): number {
    return this.failedAttempts.areTooMany(codeKey) ? LONG_CODE_DIGITS : SHORT_CODE_DIGITS;
  }

  /**
   * The length of the latest code, or undefined if a new code has to be sent. After somebody has entered a wrong short
   * code, a new one is sent, too.
   */
  usableCodeLength(codeKey: string): number | undefined {
    const issued = this.issuedCodes.get(codeKey);
    if (!issued || issued.isUsed || issued.expiresAt <= Date.now()) return undefined;

    const isUsable = isLongCode(issued)
      ? issued.wrongTries < MAX_WRONG_TRIES_OF_LONG_CODE
      : issued.wrongTries === 0;
    return isUsable ? issued.code.length : undefined;
  }

  /**
   * Whether an address has to wait before it gets another code. This is the case if it has received several codes in
   * the last hour, and the latest can still be used.
   */
  mustWaitForCode(codeKey: string): boolean {
    const issued = this.issuedCodes.get(codeKey);
    if (!issued || issued.isUsed || issued.wrongTries >= maxWrongTriesOf(issued)) return false;

    const isLockedOut = !isLongCode(issued) && this.failedAttempts.areTooMany(codeKey);
    if (isLockedOut) return false;

    const lastSentAt = issued.sendTimes.at(-1) ?? 0;
    const isRecent = lastSentAt > Date.now() - MINUTE_MS;
    return isRecent && issued.sendTimes.length >= CODES_WITHOUT_WAITING;
  }

  /**
   * Finds the `codeKey`, such as an email address, for which a link with this secret was sent. Returns undefined if a
   * newer link has replaced this one.
   */
  codeKeyOfSecret(secret: string): string | undefined {
    for (const [codeKey, issued] of this.issuedCodes) {
      if (issued.secret === secret) return codeKey;
    }
    return undefined;
  }

  /**
   * Checks a code, or the secret from a link. Each can be used only once. The result is `ended` after too many wrong
   * tries with this code, and `busy` after too many wrong tries with several codes in the last hour.
   */
  redeemCode(codeKey: string, enteredCode: string): 'right' | 'wrong' | 'used' | 'old' | 'ended' | 'busy' {
    const issued = this.issuedCodes.get(codeKey);
    const isFromLink = !!issued && enteredCode === issued.secret;
    const isLong = !!issued && isLongCode(issued);
    if (!isFromLink && !isLong && this.failedAttempts.areTooMany(codeKey)) return 'busy';

    if (!issued) {
      this.failedAttempts.add(codeKey);
      return 'wrong';
    }
    if (!isFromLink && issued.wrongTries >= maxWrongTriesOf(issued)) return 'ended';

    if (!isFromLink && enteredCode !== issued.code) {
      this.failedAttempts.add(codeKey);
      issued.wrongTries++;
      return 'wrong';
    }
    if (issued.isUsed) return 'used';
    if (issued.expiresAt < Date.now()) return 'old';

    issued.isUsed = true;
    this.failedAttempts.forget(codeKey);
    return 'right';
  }
}

const isLongCode = ({ code }: IssuedCode): boolean => code.length >= LONG_CODE_DIGITS;

const maxWrongTriesOf = (issued: IssuedCode): number =>
  isLongCode(issued) ? MAX_WRONG_TRIES_OF_LONG_CODE : MAX_WRONG_TRIES;

/** Counts the wrong codes and passwords of the last hour, separately for each address or account. */
class FailedAttempts {
  private readonly times = new Map<string, number[]>();

  areTooMany(key: string): boolean {
    return this.recentTimes(key).length >= MAX_WRONG_TRIES_PER_HOUR;
  }

  add(key: string): void {
    for (const storedKey of this.times.keys()) {
      const isOutdated = !this.recentTimes(storedKey).length;
      if (isOutdated) {
        this.times.delete(storedKey);
      }
    }
    this.times.set(key, [...this.recentTimes(key), Date.now()]);
  }

  forget(key: string): void {
    this.times.delete(key);
  }

  private recentTimes(key: string): number[] {
    const times = this.times.get(key) ?? [];
    return times.filter((time) => time > Date.now() - HOUR_MS);
  }
}

export interface OutgoingPush {
  method: string;
  club: string;
  data: unknown;
  userIds?: number[];
  /** If this is set, only the browser that shows this QR code gets the push. Somebody is signing in there. */
  qrId?: string;
  /** The connection that caused the push. It gets no push, because it has the reply. */
  originConnection?: unknown;
}
