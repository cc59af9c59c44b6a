import { ageOf, isAdult, normalisedBirthday } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type {
  RegistrationPerson,
  RegistrationSaveRequest,
  RegistrationSaveResult,
} from '@common/wire/registration';
import { chatsOf } from '../chats/state';
import { Contacts, labelsOf } from '../contacts/records';
import { addGuardiansToAllTeams } from '../contacts/roles';
import { changeSignIn } from '../contacts/sign-in-changes';
import { addressFieldsOnReturn, directoryOf, restoreFirstJoined } from '../contacts/state';
import { inviteToFutureEvents } from '../events/state';
import { refuseUnless, Session } from '../handlers';
import {
  accountWithEmail,
  accountWithNumber,
  isInvitedPerson,
  needsGuardian,
  plainPhoneNumber,
} from '../sign-up/accounts';
import { storeUserAction } from '../sign-up/marks';
import type { Account, Member, World } from '../world';
import { FamilyAccounts, isAcceptedMember } from './family-accounts';
import { currentGroupId, findOpenGroups } from './open-groups';
import { joinMoreTeams, wasEntered } from './places';
import { isSamePerson } from './same-person';
import { sendGroupWelcome, sendRegistrationLetter } from './welcome-letters';

/** The people of a registration form, and what the club knew of them before. */
interface Family {
  guardians: readonly Account[];
  guardianIds: readonly number[];
  players: readonly Player[];
  /** The members whom the club had accepted before this form. */
  acceptedMemberIds: ReadonlySet<number>;
  /** Whether a guardian is a member already, and so may bring children into the club without the waiting room. */
  mayChildrenSkipWaitingRoom: boolean;
}

interface Player {
  account: Account;
  formEntry: RegistrationPerson;
  /** The player’s position in the form. */
  index: number;
  /** The teams and groups that were chosen in the form. */
  chosenGroupIds: readonly number[];
  /** Whether the guardians in the form answer for this player. */
  hasGuardiansInForm: boolean;
}

/** Saves a registration form: enters the family into the club, or into its waiting room. */
export class Registration {
  private readonly familyAccounts: FamilyAccounts;
  private readonly accountByPerson = new Map<RegistrationPerson, Account>();
  private readonly labels: ContactLabel[];
  /** The teams and groups that newcomers may choose. */
  private readonly openGroupIds: ReadonlySet<number>;
  /** The chosen groups whose managers have to agree first, by the player’s id. */
  private readonly requestedGroupIds = new Map<number, readonly number[]>();

  constructor(
    private readonly world: World,
    private readonly form: RegistrationSaveRequest,
    private readonly userId: number,
    previouslyCreated: readonly Account[],
  ) {
    this.familyAccounts = new FamilyAccounts(world, form, userId, previouslyCreated);
    this.labels = labelsOf(world, form.club);
    this.openGroupIds = new Set(findOpenGroups(this.labels).map(({ contactLabelId }) => contactLabelId));
  }

  /** The accounts that didn’t exist before this form. */
  get createdAccounts(): readonly Account[] {
    return this.familyAccounts.createdAccounts;
  }

  save(): RegistrationSaveResult {
    const { world, form } = this;
    refuseUnless(world.clubs.has(form.club) && form.players.length, 'We can’t find this club');

    const family = this.findFamily();
    this.addGuardiansToClub(family);
    for (const player of family.players) {
      this.addPlayerToClub(family, player);
    }
    this.recordClubsOpened();
    this.updatePersonalDetails();

    const registrant = this.findRegistrant(family);
    this.sendLetters(family, registrant);
    // People who register in a browser aren’t signed in there, so the app can’t note this itself.
    if (registrant.gender) {
      storeUserAction(world, registrant.userAccountId, 'hasCompletedProfile');
    }
    this.pushToAdministrators(family, registrant);
    return this.createResult(family, registrant);
  }

  /** Finds or creates everybody’s account, and checks that the guardians may answer for the players. */
  private findFamily(): Family {
    const { world, form } = this;
    // Parents who also play are in the form twice. Their entry among the players has all details.
    const guardians = form.guardians.map((guardian) =>
      this.findOrCreateAccount(form.players[guardian.plays ?? -1] ?? guardian),
    );
    const playerAccounts = form.players.map((person) => this.findOrCreateAccount(person));
    refuseInvalidGuardians(guardians, playerAccounts);

    const familyIds = [...guardians, ...playerAccounts].map(({ userAccountId }) => userAccountId);
    const acceptedMemberIds = new Set(
      familyIds.filter((id) => isAcceptedMember(world.membership(form.club, id))),
    );
    const guardianIds = guardians.map(({ userAccountId }) => userAccountId);
    const { waitingRoomNewDependentsSkip } = world.clubs.get(form.club)?.registrationSettings ?? {};
    const canBringChildren =
      waitingRoomNewDependentsSkip !== false && guardianIds.some((id) => acceptedMemberIds.has(id));

    const players = form.players.map((person, index): Player => {
      const account = this.findOrCreateAccount(person);
      const chosenGroupIds = this.chosenGroupIdsOf(person);
      const hasGuardians = isRepresentedByGuardians(account, guardians, playerAccounts);
      return { account, formEntry: person, index, chosenGroupIds, hasGuardiansInForm: hasGuardians };
    });
    return {
      guardians,
      guardianIds,
      players,
      acceptedMemberIds,
      mayChildrenSkipWaitingRoom: canBringChildren,
    };
  }

  private findOrCreateAccount(person: RegistrationPerson): Account {
    const account = this.accountByPerson.get(person) ?? this.familyAccounts.findOrCreateAccount(person);
    this.accountByPerson.set(person, account);
    return account;
  }

  /** The groups that the person chose. A group of last season stands for its copy in this season. */
  private chosenGroupIdsOf({ registrationLabelIds }: RegistrationPerson): number[] {
    const groupIds = registrationLabelIds.flatMap((id) => currentGroupId(this.labels, id) ?? []);
    return [...new Set(groupIds)];
  }

  private get usesWaitingRoom(): boolean {
    const { registrationSettings } = this.world.clubs.get(this.form.club) ?? {};
    return registrationSettings?.waitingRoom !== false;
  }

  /** Puts the guardians on the teams of their new children. Guardians who also play are entered as players. */
  private addGuardiansToClub({ guardians, players }: Family): void {
    const { world, form } = this;
    const newChildren = players.filter(
      ({ account, hasGuardiansInForm }) =>
        hasGuardiansInForm && !world.membership(form.club, account.userAccountId),
    );
    const teamIds = [...new Set(newChildren.flatMap(({ chosenGroupIds }) => chosenGroupIds))];
    for (const guardian of guardians) {
      const isPlayer = players.some(({ account }) => account === guardian);
      if (isPlayer) continue;

      const { userAccountId } = guardian;
      const mustWait = this.usesWaitingRoom && !this.familyAccounts.expectedParentIds.has(userAccountId);
      this.addToClub(userAccountId, mustWait, teamIds, 'Guardian');
    }
  }

  private addPlayerToClub(family: Family, player: Player): void {
    const { world, form } = this;
    const { account } = player;
    const { userAccountId } = account;
    const previousMember = world.membership(form.club, userAccountId);
    const chosenGroupIds = this.withoutDefaultGroup(player.chosenGroupIds, previousMember);

    const getsGuardians =
      player.hasGuardiansInForm && (!previousMember || this.familyAccounts.mayAddGuardians(previousMember));
    const isChild = getsGuardians && needsGuardian(account);
    if (isChild) {
      this.addParents(account, family.guardianIds);
    }

    const skipsWaitingRoom = !this.usesWaitingRoom || (family.mayChildrenSkipWaitingRoom && isChild);
    // The other parent may have registered the same child. An administrator has to merge the two records in that case.
    const isDuplicate = isChild && !previousMember && this.hasNamesake(account);
    const mustWait = isDuplicate || !skipsWaitingRoom;
    const directGroupIds = chosenGroupIds.filter(
      (id) => this.isOpenGroup(id) || (mustWait && this.isTeam(id)),
    );
    const member = previousMember
      ? this.requestAgainIfDeclined(previousMember)
      : this.addToClub(userAccountId, mustWait, directGroupIds, 'Player');

    const hasNewGuardian = isChild && family.guardianIds.some((id) => !member.guardianIds.includes(id));
    if (isChild) {
      member.guardianIds = [...new Set([...member.guardianIds, ...family.guardianIds])];
    } else if (getsGuardians) {
      // Some groups ask adults for an emergency contact. This person is stored as a relative, and can’t act for the
      // adult.
      this.addRelatives(member, family.guardianIds);
    }

    const requestedGroupIds = previousMember
      ? this.joinMoreGroups(previousMember, chosenGroupIds, skipsWaitingRoom)
      : this.joinFirstGroups(member, chosenGroupIds, directGroupIds);
    this.requestedGroupIds.set(userAccountId, requestedGroupIds);
    if (hasNewGuardian && !member.waiting) {
      addGuardiansToAllTeams(world, member);
    }
    if (getsGuardians) {
      this.storeRelationships(family, player);
    }
  }

  /**
   * If a club offers only one group, such as “New members”, the form chooses it for everybody. People who are in the club
   * already don’t have to join it.
   */
  private withoutDefaultGroup(groupIds: readonly number[], previousMember?: Member): readonly number[] {
    const hasOneOpenGroup = this.openGroupIds.size === 1;
    if (!isAcceptedMember(previousMember) || !hasOneOpenGroup) return groupIds;
    return groupIds.filter((id) => !this.isOpenGroup(id) || this.isTeam(id));
  }

  private isOpenGroup(groupId: number): boolean {
    return this.openGroupIds.has(groupId);
  }

  private isTeam(groupId: number): boolean {
    return this.labels.some(({ contactLabelId, displayTeam }) => contactLabelId === groupId && displayTeam);
  }

  private addParents(child: Account, guardianIds: readonly number[]): void {
    if (!this.familyAccounts.accountsWithEditableParents.has(child)) return;

    const { parentIds = [] } = child;
    child.parentIds = [...new Set([...parentIds, ...guardianIds])];
  }

  /** Puts somebody who was in the club before on more teams. Returns those whose managers have to agree first. */
  private joinMoreGroups(member: Member, groupIds: readonly number[], skipsWaitingRoom: boolean): number[] {
    // `wasEntered` also stores that the person has registered, so it has to run in any case.
    const wasEnteredByClub = wasEntered(this.world, member);
    const canJoinOpenGroups = wasEnteredByClub || skipsWaitingRoom;
    return joinMoreTeams(this.world, member, groupIds, (id) => {
      if (member.waiting) return this.isOpenGroup(id) || this.isTeam(id);
      return canJoinOpenGroups && this.isOpenGroup(id);
    });
  }

  /** Adds a new member to the events and chats of their groups. Returns the groups whose managers have to agree first. */
  private joinFirstGroups(
    member: Member,
    chosenGroupIds: readonly number[],
    directGroupIds: readonly number[],
  ): number[] {
    const { world } = this;
    inviteToFutureEvents(world, member, directGroupIds);
    chatsOf(world).updateTeamChats(member, directGroupIds);
    if (member.waiting) return [];

    const otherGroupIds = chosenGroupIds.filter((id) => !directGroupIds.includes(id));
    const isOpen = () => false;
    return joinMoreTeams(world, member, otherGroupIds, isOpen);
  }

  /** Stores what the guardians are to the player, such as “Mother”. */
  private storeRelationships({ guardianIds }: Family, { account, index }: Player): void {
    const { relationships } = directoryOf(this.world);
    for (const [guardianIndex, guardian] of this.form.guardians.entries()) {
      const relationship = guardian.relationships?.[index] || guardian.relationshipToPlayer;
      if (relationship) {
        relationships.set(`${guardianIds[guardianIndex]} ${account.userAccountId}`, relationship);
      }
    }
  }

  private updatePersonalDetails(): void {
    for (const [person, account] of this.accountByPerson) {
      this.updatePostalAddress(account.userAccountId, person);
      this.updateNameAndSignInDetails(account, person);
    }
  }

  /** The person who goes on in the app: adults who register themselves, or else the first guardian. */
  private findRegistrant({ guardians, players }: Family): Account {
    const playerAccounts = players.map(({ account }) => account);
    const isAdultPlayer = this.form.registered === 'myself' && isAdult(ageOf(playerAccounts[0]?.dob));
    const [registrant] = isAdultPlayer ? playerAccounts : [...guardians, ...playerAccounts];
    return registrant!;
  }

  private sendLetters({ players }: Family, registrant: Account): void {
    const { world, form, userId, labels } = this;
    const sender = { world, club: form.club, userId };
    for (const { account, formEntry, chosenGroupIds } of players) {
      const requestedGroupIds = this.requestedGroupIds.get(account.userAccountId);
      const joinedGroupId = chosenGroupIds.find((id) => !requestedGroupIds?.includes(id));
      sendGroupWelcome(sender, account, formEntry, labels, joinedGroupId);
    }
    sendRegistrationLetter(sender, registrant, this.isWaiting(registrant));
  }

  private isWaiting({ userAccountId }: Account): boolean {
    return !!this.world.membership(this.form.club, userAccountId)?.waiting;
  }

  private pushToAdministrators({ players }: Family, { userAccountId }: Account): void {
    const { world, form } = this;
    const administrators = world.members(form.club).filter(({ isAdministrator }) => isAdministrator);
    const registeredPlayers = players.map(({ account }) => ({
      userAccountId: account.userAccountId,
      waiting: this.isWaiting(account),
    }));
    world.push(
      'registration',
      form.club,
      { userAccountId, players: registeredPlayers },
      administrators.map((administrator) => administrator.userAccountId),
    );
  }

  private createResult(family: Family, registrant: Account): RegistrationSaveResult {
    const describe = (account: Account) => ({
      userAccountId: account.userAccountId,
      contactAccount: family.acceptedMemberIds.has(account.userAccountId),
      waiting: this.isWaiting(account),
    });
    return {
      userAccountId: registrant.userAccountId,
      userHash: this.createCredential(registrant),
      mobileNumber: registrant.mobiles[0]?.number ?? '',
      players: family.players.map(({ account }) => {
        const hasRequestedGroups = !!this.requestedGroupIds.get(account.userAccountId)?.length;
        return { ...describe(account), ...(hasRequestedGroups && { asked: true }) };
      }),
      guardians: family.guardians.map((guardian) => ({
        ...describe(guardian),
        userHash: this.createCredential(guardian),
      })),
    };
  }

  /** Whether the club has a member with the same name and birthday. */
  private hasNamesake({ userAccountId, firstName, lastName, dob }: Account): boolean {
    const { world, form } = this;
    const child = { firstName, lastName, dateOfBirth: dob ?? '' };
    return (
      !!normalisedBirthday(dob) &&
      world.members(form.club).some((member) => {
        const other = world.accounts.get(member.userAccountId);
        const isOther = !member.waiting && member.userAccountId !== userAccountId;
        return isOther && !!other && !!normalisedBirthday(other.dob) && isSamePerson(other, child);
      })
    );
  }

  /** Registering counts as opening the club, for people whom the club had entered and invited. */
  private recordClubsOpened(): void {
    const { world, form } = this;
    for (const id of this.familyAccounts.returningUserIds) {
      const member = world.membership(form.club, id);
      if (member?.detailsTypedByClub && isInvitedPerson(world, member)) {
        world.recordClubOpened(form.club, id);
      }
    }
  }

  private addRelatives({ addressId, userAccountId }: Member, ids: readonly number[]): void {
    const { relatives } = directoryOf(this.world);
    const others = ids.filter((id) => id !== userAccountId);
    relatives.set(addressId, new Set([...(relatives.get(addressId) ?? []), ...others]));
  }

  private addToClub(
    userAccountId: number,
    mustWait: boolean,
    teamIds: readonly number[],
    role: 'Player' | 'Guardian',
  ): Member {
    const { world, form } = this;
    const previousMember = world.membership(form.club, userAccountId);
    if (previousMember) return this.requestAgainIfDeclined(previousMember);

    const requestedTeamId = role === 'Player' ? (teamIds[0] ?? 0) : 0;
    const waiting = mustWait ? { since: Date.now(), teamId: requestedTeamId, message: '' } : undefined;
    const member = world.joinClub(form.club, userAccountId, waiting && { waiting });
    restoreFirstJoined(world, member);
    for (const teamId of teamIds) {
      world.assignToTeam(member, teamId, role);
    }
    const { newMembersInactive } = world.clubs.get(form.club)?.registrationSettings ?? {};
    // Members become active when they log in. Children may never do so, and are active at once.
    const isInactive = newMembersInactive && !needsGuardian(world.accounts.get(userAccountId)!);
    directoryOf(world).addresses.set(member.addressId, {
      ...addressFieldsOnReturn(world, form.club, userAccountId),
      ...(isInactive && { inactive: Date.now() }),
    });
    return member;
  }

  /** Moves people whom the club had declined back among those who wait, so that administrators see them again. */
  private requestAgainIfDeclined(member: Member): Member {
    const { addresses } = directoryOf(this.world);
    const kept = addresses.get(member.addressId);
    if (!member.waiting || !kept?.waitingData?.declinedById) return member;

    const registered = Date.now();
    const waitingData = { ...kept.waitingData, registered };
    delete waitingData.declinedById;
    delete waitingData.declined;
    addresses.set(member.addressId, { ...kept, waitingData });
    return Object.assign(member, { edited: registered, waiting: { ...member.waiting, since: registered } });
  }

  /** Stores the parts of the address that the club doesn’t have yet, or the whole address if the person has moved. */
  private updatePostalAddress(userAccountId: number, { address }: RegistrationPerson): void {
    const { world, form } = this;
    const member = world.membership(form.club, userAccountId);
    if (!member) return;

    const known = new Contacts(world, form.club).contactOf(member).address;
    const { addresses } = directoryOf(world);
    const hasMoved = !!address.address1 && !!address.postCode && address.postCode !== known.postCode;
    const filled = (['address1', 'address2', 'city', 'state', 'postCode'] as const).filter(
      (field) => hasMoved || (!known[field] && address[field]),
    );
    addresses.set(member.addressId, {
      ...addresses.get(member.addressId),
      ...Object.fromEntries(filled.map((field) => [field, address[field] ?? ''])),
    });
  }

  /**
   * People may come back after years with another surname, email address or phone number. They have to confirm a new email
   * address or number before they can sign in with it.
   */
  private updateNameAndSignInDetails(account: Account, person: RegistrationPerson): void {
    const { world, form } = this;
    const { userAccountId, lastName } = account;
    const isThem = isSamePerson(account, { ...person, lastName });
    if (!this.familyAccounts.returningUserIds.has(userAccountId) || !isThem || !isAdult(ageOf(account.dob)))
      return;

    account.lastName = person.lastName || lastName;
    const email = person.email.trim().toLowerCase();
    const number = plainPhoneNumber(person.mobileNumber);
    const isNew = number && !accountWithNumber(world, number);
    changeSignIn(new Session(world, userAccountId, form.club), account, {
      ...(email && !accountWithEmail(world, email) && { email }),
      ...(isNew && { mobiles: [{ number: person.mobileNumber, mobileVerified: false }] }),
    });
  }

  private createCredential({ userAccountId }: Account): string {
    return this.familyAccounts.authenticatedIds.has(userAccountId)
      ? this.world.createCredential(userAccountId)
      : '';
  }
}

function refuseInvalidGuardians(guardians: readonly Account[], players: readonly Account[]): void {
  const isOwnGuardian = players.some((player) => guardians.includes(player) && !isAdult(ageOf(player.dob)));
  refuseUnless(!isOwnGuardian, 'Nobody can be their own guardian');
  const areAdults = guardians.every(({ dob }) => isAdult(ageOf(dob)));
  refuseUnless(areAdults, 'Only an adult can answer for somebody');
}

/** Whether the guardians answer for this player. */
function isRepresentedByGuardians(
  player: Account,
  guardians: readonly Account[],
  players: readonly Account[],
): boolean {
  if (!guardians.length) return false;

  const hasPlayingGuardian = guardians.some((guardian) => players.includes(guardian));
  if (!hasPlayingGuardian) return true;

  // If a parent plays, too, the guardians in the form only answer for the family’s children, and not for other adults.
  return needsGuardian(player) && !guardians.includes(player);
}
