import { ageOf, isAdult, normalisedBirthday } from '@common/members';
import { hasSimilarFirstName, isSamePerson, mayBeSamePerson } from '@common/same-person';
import type { ContactAddress, ContactLabel } from '@common/wire/contacts';
import type {
  RegistrationPerson,
  RegistrationSaveRequest,
  RegistrationSaveResult,
} from '@common/wire/registration';
import type { RegistrationSettings } from '@common/wire/session';
import { chatsOf } from '../chats/state';
import { peopleEnteredWithAddressOf } from '../contacts/entered-people';
import { addGuardiansToAllTeams } from '../contacts/joining-team';
import { askToConfirmGuardian, reportNewGuardian } from '../contacts/new-guardians';
import { lookAfter, openClub } from '../contacts/opening-club';
import { Contacts, labelsOf } from '../contacts/records';
import { removeFromTeam } from '../contacts/roles';
import { changeSignIn } from '../contacts/sign-in-changes';
import { addressFieldsFromFormerMembership, directoryOf, restoreFirstJoined } from '../contacts/state';
import { reportTakenName } from '../contacts/taken-names';
import { inviteToFutureEvents } from '../events/joining-team';
import { refuseUnless, Session } from '../handlers';
import type { Sender } from '../letters';
import { wasRemoved } from '../protection/removed-people';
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
import { isEnteredByClub, joinMoreTeams, markAsSelfRegistered, notifyTeamManagers } from './team-requests';
import { sendGroupWelcome, sendRegistrationLetter } from './welcome-letters';

/** The people of a registration form, and what the club knew of them before. */
interface Family {
  guardians: readonly Account[];
  guardianIds: readonly number[];
  players: readonly Player[];
  /** The members whom the club had accepted before this form. */
  acceptedMemberIds: ReadonlySet<number>;
}

/**
 * How the guardians in the form are stored: as guardians of a child, or as relatives of an adult. Some groups ask
 * adults for an emergency contact, who can’t act for them.
 */
type GuardianType = 'guardian' | 'relative';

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
  /** The guardians in the form whom an administrator has to confirm first. */
  private readonly unconfirmedGuardianIds = new Set<number>();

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
    this.recordClubsOpened(family);
    this.addBrothersAndSisters(family);
    this.updatePersonalDetails();

    const registrant = this.findRegistrant(family);
    this.sendLetters(family, registrant);
    // The app usually records that a profile is complete. People who register in a browser aren’t signed in, so the
    // server records it for them.
    const hasCompletedProfile = !!registrant.gender;
    if (hasCompletedProfile) {
      storeUserAction(world, registrant.userAccountId, 'hasCompletedProfile');
    }
    this.pushToAdministrators(family, registrant);
    return this.createResult(family, registrant);
  }

  /** Finds or creates everybody’s account, and checks that the guardians may answer for the players. */
  private findFamily(): Family {
    const { form } = this;
    // Parents sometimes enter their child’s birthday for themselves. Refuse this before it is stored in an account,
    // because a corrected form wouldn’t replace it there.
    refuseUnlessAdults(form.guardians.map(({ dateOfBirth }) => dateOfBirth));
    const guardians = form.guardians.map((guardian) => {
      // Parents who also play are in the form twice. Their entry among the players has all details.
      const entryAsPlayer = form.players[guardian.plays ?? -1];
      return this.findOrCreateAccount(entryAsPlayer ?? guardian);
    });
    for (const [index, guardian] of guardians.entries()) {
      this.separateFromChild(guardian, form.guardians[index]!);
    }
    const playerAccounts = form.players.map((person) => this.findOrCreateAccount(person));
    refuseInvalidGuardians(guardians, playerAccounts);

    const guardianIds = guardians.map(({ userAccountId }) => userAccountId);
    const playerIds = playerAccounts.map(({ userAccountId }) => userAccountId);
    const acceptedIds = [...guardianIds, ...playerIds].filter((id) =>
      isAcceptedMember(this.memberWithId(id)),
    );
    const acceptedMemberIds = new Set(acceptedIds);
    const players = playerAccounts.map((account, index): Player => {
      const formEntry = form.players[index]!;
      return {
        account,
        formEntry,
        index,
        chosenGroupIds: this.chosenGroupIdsOf(formEntry),
        hasGuardiansInForm: isRepresentedByGuardians(account, guardians, playerAccounts),
      };
    });
    return { guardians, guardianIds, players, acceptedMemberIds };
  }

  /**
   * The club may have entered a child with the address of a guardian. Then the child gets an account of its own.
   * Otherwise, it would be registered a second time, and the guardian would take its first place.
   */
  private separateFromChild(account: Account, guardian: RegistrationPerson): void {
    const { world, form, familyAccounts } = this;
    const { userAccountId } = account;
    const member = this.memberWithId(userAccountId);
    const { detailsTypedByClub: enteredPerson } = member ?? {};
    const isReturning = familyAccounts.returningUserIds.has(userAccountId);
    if (!member || !enteredPerson || !isReturning || !isInvitedPerson(world, member)) return;

    const isEntered = (person: RegistrationPerson) => mayBeSamePerson(enteredPerson, person);
    // If nobody has opened any club with this account, it contains only what clubs have typed.
    const isChildsAccount =
      !world.openedMembershipsOf(userAccountId).length && !hasSimilarFirstName(account, guardian);
    const isOtherPerson = !isEntered(guardian) && (isChildsAccount || form.players.some(isEntered));
    if (!isOtherPerson) return;

    const { firstName, lastName, dob, gender } = isChildsAccount
      ? { ...guardian, dob: guardian.dateOfBirth }
      : account;
    const ownDetails = { firstName, lastName, dob, gender, answersForEnteredPerson: true };
    openClub(new Session(world, userAccountId, form.club), ownDetails);
  }

  /** The club may have entered more children with the address of a guardian. The guardian looks after them, too. */
  private addBrothersAndSisters({ guardianIds }: Family): void {
    const { world, form } = this;
    for (const guardianId of guardianIds) {
      const guardian = this.memberWithId(guardianId);
      if (guardian && !guardian.waiting && !guardian.detailsTypedByClub) {
        lookAfter(new Session(world, guardianId, form.club), peopleEnteredWithAddressOf(world, guardian));
      }
    }
  }

  /** Stores that invited people have opened the club. Filling in its form counts as opening it. */
  private recordClubsOpened({ players }: Family): void {
    const { world, form } = this;
    const playerIds = new Set(players.map(({ account }) => account.userAccountId));
    for (const userAccountId of this.familyAccounts.returningUserIds) {
      const member = this.memberWithId(userAccountId);
      const { detailsTypedByClub: enteredPerson } = member ?? {};
      // If the club may have entered another child in the place of a guardian, the app asks the guardian later.
      const isEnteredPerson =
        !!enteredPerson && mayBeSamePerson(enteredPerson, world.accounts.get(userAccountId)!);
      const isOpenedNow =
        member?.detailsTypedByClub &&
        isInvitedPerson(world, member) &&
        (isEnteredPerson || playerIds.has(userAccountId));
      if (isOpenedNow) {
        world.recordClubOpened(form.club, userAccountId);
      }
    }
  }

  private sendLetters({ players }: Family, registrant: Account): void {
    const { labels, sender } = this;
    for (const { account, formEntry, chosenGroupIds } of players) {
      const requestedGroupIds = this.requestedGroupIds.get(account.userAccountId);
      const joinedGroupId = chosenGroupIds.find((id) => !requestedGroupIds?.includes(id));
      sendGroupWelcome(sender, account, formEntry, labels, joinedGroupId);
    }
    // The letter says whether the club still has to accept somebody. Even if the parents are members already, a new
    // child may have to wait.
    const accounts = players.map(({ account }) => account);
    const isAnybodyWaiting = [registrant, ...accounts].some((person) => this.isWaiting(person));
    sendRegistrationLetter(sender, registrant, accounts, isAnybodyWaiting);
  }

  /** Shows the new people in the apps of the administrators. */
  private pushToAdministrators({ players }: Family, { userAccountId }: Account): void {
    const { world, form } = this;
    const registeredPlayers = players.map(({ account }) => ({
      userAccountId: account.userAccountId,
      waiting: this.isWaiting(account),
    }));
    const administratorIds = world
      .members(form.club)
      .filter(({ isAdministrator }) => isAdministrator)
      .map((administrator) => administrator.userAccountId);
    const registration = { userAccountId, players: registeredPlayers };
    world.push('registration', form.club, registration, administratorIds);
  }

  private createResult({ players, guardians, acceptedMemberIds }: Family, registrant: Account) {
    const describeAccount = (account: Account) => ({
      userAccountId: account.userAccountId,
      contactAccount: acceptedMemberIds.has(account.userAccountId),
      waiting: this.isWaiting(account),
    });
    const result: RegistrationSaveResult = {
      userAccountId: registrant.userAccountId,
      userHash: this.createCredential(registrant),
      mobileNumber: registrant.mobiles[0]?.number ?? '',
      players: [],
      guardians: [],
    };
    for (const { account } of players) {
      const player: RegistrationSaveResult['players'][0] = describeAccount(account);
      const hasRequestedGroups = !!this.requestedGroupIds.get(account.userAccountId)?.length;
      if (hasRequestedGroups) {
        player.asked = true;
      }
      result.players.push(player);
    }
    for (const guardian of guardians) {
      const description = describeAccount(guardian);
      const isUnconfirmed = this.unconfirmedGuardianIds.has(guardian.userAccountId);
      result.guardians.push({
        ...description,
        userHash: this.createCredential(guardian),
        waiting: description.waiting || isUnconfirmed,
      });
    }
    return result;
  }

  /**
   * Returns a credential with which the person can continue in the app. It is an empty text if they haven’t proven who
   * they are, or if this is somebody else’s device.
   */
  private createCredential(account: Account): string {
    const { userAccountId } = account;
    const isAuthenticated = this.familyAccounts.authenticatedIds.has(userAccountId);
    const canContinue = isAuthenticated && !this.isOnOthersDevice(account);
    return canContinue ? this.world.createCredential(userAccountId) : '';
  }

  /**
   * Whether somebody is registering themselves, and this is another person in their form. For example, a boy’s mother
   * has only entered a code on his phone to agree.
   */
  private isOnOthersDevice(account: Account): boolean {
    const { registered, players } = this.form;
    const [registrant] = players;
    return registered === 'myself' && !!registrant && account !== this.accountByPerson.get(registrant);
  }

  /** Finds or creates the account of a person in the form. If it is called again, it returns the same account. */
  private findOrCreateAccount(person: RegistrationPerson): Account {
    const account = this.accountByPerson.get(person) ?? this.familyAccounts.findOrCreateAccount(person);
    this.accountByPerson.set(person, account);
    return account;
  }

  /**
   * The ids of the groups that a person has chosen. If one of them is an archived copy from an earlier season, the
   * current group replaces it.
   */
  private chosenGroupIdsOf({ registrationLabelIds }: RegistrationPerson): number[] {
    const groupIds = registrationLabelIds.flatMap((id) => currentGroupId(this.labels, id) ?? []);
    return [...new Set(groupIds)];
  }

  /**
   * Puts the guardians on the teams of their new children. Guardians who also play are left out, because they join as
   * players.
   */
  private addGuardiansToClub({ guardians, players }: Family): void {
    const newChildren = players.filter(
      ({ account, hasGuardiansInForm }) => hasGuardiansInForm && !this.memberWithId(account.userAccountId),
    );
    const teamIds = [...new Set(newChildren.flatMap(({ chosenGroupIds }) => chosenGroupIds))];
    const playerAccounts = players.map(({ account }) => account);
    const otherGuardians = guardians.filter((guardian) => !playerAccounts.includes(guardian));
    for (const { userAccountId } of otherGuardians) {
      const isKnownToClub = this.familyAccounts.parentIdsKnownToClub.has(userAccountId);
      const mustWait = this.usesWaitingRoom && !isKnownToClub;
      const isNewMember = !this.memberWithId(userAccountId);
      const { waiting } = this.addToClub(userAccountId, mustWait, teamIds, 'Guardian');
      if (waiting && isNewMember && this.isOnlyNamedByChild(userAccountId)) {
        waiting.isNamedByChild = true;
      }
    }
  }

  /** Whether a child has registered itself, and this guardian hasn’t entered a code to agree. */
  private isOnlyNamedByChild(guardianId: number): boolean {
    return this.form.registered === 'myself' && !this.familyAccounts.returningUserIds.has(guardianId);
  }

  private addPlayerToClub(family: Family, player: Player): void {
    const { account, chosenGroupIds } = player;
    const { userAccountId } = account;
    const previousMember = this.memberWithId(userAccountId);
    const guardianType = this.guardianTypeFor(player, previousMember);
    const isChild = guardianType === 'guardian';
    const unconfirmedIds =
      isChild && previousMember ? this.findUnconfirmedGuardianIds(previousMember, family.guardianIds) : [];
    const guardianIds = family.guardianIds.filter((id) => !unconfirmedIds.includes(id));
    if (isChild && guardianIds.length) {
      this.addParents(account, guardianIds);
    }

    // Even in a club without a waiting room, adults who were removed before have to wait, and so do their children.
    const areGuardiansWaiting =
      isChild && guardianIds.length > 0 && guardianIds.every((id) => this.memberWithId(id)?.waiting);
    const skipsWaitingRoom = this.usesWaitingRoom
      ? isChild && this.mayChildrenSkipWaitingRoom(family)
      : !areGuardiansWaiting;
    const member = previousMember
      ? this.requestAgainIfDeclined(previousMember, chosenGroupIds)
      : this.addNewPlayer(player, isChild, skipsWaitingRoom);
    const previousGuardianIds = member.guardianIds;
    this.storeGuardians(member, guardianIds, guardianType);
    this.askToConfirmGuardians(member, unconfirmedIds);
    const newGuardianIds = member.guardianIds.filter((id) => !previousGuardianIds.includes(id));

    const requestedGroupIds = previousMember
      ? this.joinMoreGroups(previousMember, chosenGroupIds, skipsWaitingRoom)
      : this.joinFirstGroups(member, chosenGroupIds);
    this.requestedGroupIds.set(userAccountId, requestedGroupIds);
    if (newGuardianIds.length && !member.waiting) {
      addGuardiansToAllTeams(this.world, member);
    }
    if (previousMember) {
      for (const guardianId of newGuardianIds) {
        reportNewGuardian(this.sender, member, guardianId);
      }
    }
    if (guardianType) {
      this.storeRelationships(family, player);
    }
  }

  /**
   * Whether the guardians in the form become this player’s guardians or only relatives. Undefined if the player has no
   * guardians in the form, or if the form may not add any.
   */
  private guardianTypeFor(
    { account, hasGuardiansInForm }: Player,
    previousMember: Member | undefined,
  ): GuardianType | undefined {
    const mayNameGuardians = !previousMember || this.familyAccounts.mayNameGuardians(previousMember);
    if (!hasGuardiansInForm || !mayNameGuardians) return undefined;
    return needsGuardian(account) ? 'guardian' : 'relative';
  }

  /**
   * The guardians in the form about whom the club still has to decide, because the child is in the club already, and no
   * present guardian of the child has sent the form. People who have to wait are decided about in the waiting room.
   */
  private findUnconfirmedGuardianIds(child: Member, guardianIds: readonly number[]): number[] {
    if (this.familyAccounts.mayAcceptGuardians(child)) return [];

    return guardianIds.filter((id) => {
      const isKnownToClub = this.familyAccounts.parentIdsKnownToClub.has(id);
      return !isKnownToClub && !this.memberWithId(id)?.waiting;
    });
  }

  /**
   * Whether the family’s children join the club at once, because it has already accepted a child of theirs. Otherwise,
   * any member could invent a child, and read the parents’ chat of its team.
   */
  private mayChildrenSkipWaitingRoom({ guardianIds, acceptedMemberIds }: Family): boolean {
    const isAllowedByClub = this.clubSettings.waitingRoomNewDependentsSkip !== false;
    const acceptedGuardianIds = guardianIds.filter((id) => acceptedMemberIds.has(id));
    const hasAcceptedChild = this.world
      .members(this.form.club)
      .some((member) => !member.waiting && acceptedGuardianIds.some((id) => member.guardianIds.includes(id)));
    return isAllowedByClub && hasAcceptedChild;
  }

  private addNewPlayer(
    { account, chosenGroupIds }: Player,
    isChild: boolean,
    skipsWaitingRoom: boolean,
  ): Member {
    // The other parent may have registered the same child. Then the child has to wait, so that an administrator can
    // merge the two records.
    const isDuplicate = isChild && this.hasNamesake(account);
    const mustWait = isDuplicate || !skipsWaitingRoom;
    const groupIds = chosenGroupIds.filter((id) =>
      mustWait ? this.canJoinWhileWaiting(id) : this.isOpenGroup(id),
    );
    return this.addToClub(account.userAccountId, mustWait, groupIds, 'Player');
  }

  /** Whether the club has accepted another member with the same name and birthday. */
  private hasNamesake({ userAccountId, firstName, lastName, dob }: Account): boolean {
    const { world, form } = this;
    if (!normalisedBirthday(dob)) return false;

    const child = { firstName, lastName, dateOfBirth: dob ?? '' };
    const otherMembers = world
      .members(form.club)
      .filter((member) => !member.waiting && member.userAccountId !== userAccountId);
    return otherMembers.some((member) => {
      const account = world.accounts.get(member.userAccountId);
      return !!account && !!normalisedBirthday(account.dob) && isSamePerson(account, child);
    });
  }

  private storeGuardians(
    member: Member,
    guardianIds: readonly number[],
    guardianType: GuardianType | undefined,
  ): void {
    if (guardianType === 'guardian') {
      member.namedGuardianIds = [...new Set([...member.namedGuardianIds, ...guardianIds])];
    } else if (guardianType === 'relative') {
      this.addRelatives(member, guardianIds);
    }
  }

  /** Stores people as relatives, who have no rights, and asks the administrators whether they are the child’s guardians. */
  private askToConfirmGuardians(child: Member, guardianIds: readonly number[]): void {
    this.addRelatives(child, guardianIds);
    for (const guardianId of guardianIds) {
      this.unconfirmedGuardianIds.add(guardianId);
      askToConfirmGuardian(this.sender, child, guardianId);
    }
  }

  private updatePersonalDetails(): void {
    for (const [person, account] of this.accountByPerson) {
      this.updatePostalAddress(account.userAccountId, person);
      this.updateNameAndSignInDetails(account, person);
    }
  }

  /** Stores the parts of the address that the club doesn’t have yet, or the whole address if the person has moved. */
  private updatePostalAddress(userAccountId: number, { address: enteredAddress }: RegistrationPerson): void {
    const { world, form } = this;
    const member = this.memberWithId(userAccountId);
    if (!member) return;

    const currentAddress = new Contacts(world, form.club).contactOf(member).address;
    const { address1, postCode } = enteredAddress;
    const hasMoved = !!address1 && !!postCode && postCode !== currentAddress.postCode;
    const { addresses } = directoryOf(world);
    const storedAddress = { ...addresses.get(member.addressId) };
    for (const field of ['address1', 'address2', 'city', 'state', 'postCode'] as const) {
      const isNewPart = !currentAddress[field] && enteredAddress[field];
      if (hasMoved || isNewPart) {
        storedAddress[field] = enteredAddress[field] ?? '';
      }
    }
    addresses.set(member.addressId, storedAddress);
  }

  /**
   * People may come back after years with another surname, email address or phone number. They have to confirm a new
   * email address or number before they can sign in with it.
   */
  private updateNameAndSignInDetails(account: Account, person: RegistrationPerson): void {
    const { world, form } = this;
    const { userAccountId, lastName } = account;
    const isReturning = this.familyAccounts.returningUserIds.has(userAccountId);
    // If more than the surname differs, somebody else’s details were entered.
    const hasSameFirstNameAndBirthday = isSamePerson(account, { ...person, lastName });
    const canUpdateDetails = isReturning && hasSameFirstNameAndBirthday && isAdult(ageOf(account.dob));
    if (!canUpdateDetails) return;

    account.lastName = person.lastName || lastName;
    const newDetails = findUnusedSignInDetails(world, person);
    changeSignIn(new Session(world, userAccountId, form.club), account, newDetails);
  }

  /**
   * Finds the person who continues in the app after the registration. This is an adult who has registered for
   * themselves, or else the first guardian.
   */
  private findRegistrant({ guardians, players }: Family): Account {
    const playerAccounts = players.map(({ account }) => account);
    const [firstPlayer] = playerAccounts;
    const isAdultPlayer = this.form.registered === 'myself' && isAdult(ageOf(firstPlayer?.dob));
    const registrant = isAdultPlayer ? firstPlayer : (guardians[0] ?? firstPlayer);
    return registrant!;
  }

  private memberWithId(userAccountId: number): Member | undefined {
    return this.world.membership(this.form.club, userAccountId);
  }

  private get clubSettings(): RegistrationSettings {
    return this.world.clubs.get(this.form.club)?.registrationSettings ?? {};
  }

  private get sender(): Sender {
    return { world: this.world, club: this.form.club, userId: this.userId };
  }

  private get usesWaitingRoom(): boolean {
    return this.clubSettings.waitingRoom !== false;
  }

  private addParents(child: Account, guardianIds: readonly number[]): void {
    if (!this.familyAccounts.accountsWithEditableParents.has(child)) return;

    const { parentIds = [] } = child;
    child.parentIds = [...new Set([...parentIds, ...guardianIds])];
  }

  /** Puts a member on more teams. Returns the teams whose managers have to agree first. */
  private joinMoreGroups(
    member: Member,
    chosenGroupIds: readonly number[],
    skipsWaitingRoom: boolean,
  ): number[] {
    const { world } = this;
    const wasEnteredByClub = isEnteredByClub(world, member);
    markAsSelfRegistered(world, member);
    if (member.waiting) {
      return joinMoreTeams(world, member, chosenGroupIds, (id) => this.canJoinWhileWaiting(id));
    }

    const groupIds = chosenGroupIds.filter((id) => !this.isDefaultGroup(id));
    const needsApproval = !wasEnteredByClub && !skipsWaitingRoom;
    return joinMoreTeams(world, member, groupIds, (id) => !needsApproval && this.isOpenGroup(id));
  }

  /**
   * Adds a new member to the events and chats of their groups. Returns the groups whose managers have to agree first.
   */
  private joinFirstGroups(member: Member, chosenGroupIds: readonly number[]): number[] {
    const { world } = this;
    const joinedGroupIds = member.roles.map(({ teamId }) => teamId);
    inviteToFutureEvents(world, member, joinedGroupIds);
    chatsOf(world).updateTeamChats(member, joinedGroupIds);
    if (member.waiting) return [];

    // Nobody has accepted this member, so the managers have to know. Somebody could invent a child to be on its team.
    notifyTeamManagers(world, member, joinedGroupIds, 'joined');
    const otherGroupIds = chosenGroupIds.filter((id) => !joinedGroupIds.includes(id));
    // None of the other groups is open. Their managers have to agree first.
    const isOpen = () => false;
    return joinMoreTeams(world, member, otherGroupIds, isOpen);
  }

  /** Stores how the guardians are related to the player, such as “Mother”. */
  private storeRelationships({ guardianIds }: Family, { account, index }: Player): void {
    const { relationships } = directoryOf(this.world);
    for (const [guardianIndex, guardian] of this.form.guardians.entries()) {
      const relationship = guardian.relationships?.[index] || guardian.relationshipToPlayer;
      if (relationship) {
        relationships.set(`${guardianIds[guardianIndex]} ${account.userAccountId}`, relationship);
      }
    }
  }

  private isOpenGroup(groupId: number): boolean {
    return this.openGroupIds.has(groupId);
  }

  /** People who have to wait may choose any team, because an administrator decides about them anyway. */
  private canJoinWhileWaiting(groupId: number): boolean {
    return this.isOpenGroup(groupId) || this.isTeam(groupId);
  }

  private isTeam(groupId: number): boolean {
    return this.labels.some(({ contactLabelId, displayTeam }) => contactLabelId === groupId && displayTeam);
  }

  /**
   * If a club offers only one group, such as “New members”, the form chooses it for everybody. People who are in the
   * club already don’t have to join it.
   */
  private isDefaultGroup(groupId: number): boolean {
    const isOnlyChoice = this.openGroupIds.size === 1 && this.isOpenGroup(groupId);
    return isOnlyChoice && !this.isTeam(groupId);
  }

  private isWaiting({ userAccountId }: Account): boolean {
    return !!this.memberWithId(userAccountId)?.waiting;
  }

  private addRelatives({ addressId, userAccountId }: Member, relativeIds: readonly number[]): void {
    const { relatives } = directoryOf(this.world);
    const previousIds = relatives.get(addressId) ?? [];
    const newIds = relativeIds.filter((id) => id !== userAccountId);
    relatives.set(addressId, new Set([...previousIds, ...newIds]));
  }

  /** Adds somebody to the club or its waiting room, and to these teams. Existing members stay as they are. */
  private addToClub(
    userAccountId: number,
    mustWait: boolean,
    teamIds: readonly number[],
    role: 'Player' | 'Guardian',
  ): Member {
    const { world, form } = this;
    const previousMember = this.memberWithId(userAccountId);
    if (previousMember) return this.requestAgainIfDeclined(previousMember);

    const hasToWait = mustWait || wasRemoved(world, form.club, userAccountId);
    const requestedTeamId = role === 'Player' ? (teamIds[0] ?? 0) : 0;
    const waiting = { since: Date.now(), teamId: requestedTeamId, message: '' };
    // Former guardians don’t come back by themselves: a parent may have left them out of the form on purpose.
    const member = world.joinClub(form.club, userAccountId, hasToWait ? { waiting } : undefined);
    restoreFirstJoined(world, member);
    for (const teamId of teamIds) {
      world.assignToTeam(member, teamId, role);
    }
    this.storeFirstAddress(member);
    reportTakenName(world, world.accounts.get(userAccountId)!, '', [form.club]);
    return member;
  }

  private storeFirstAddress({ addressId, userAccountId }: Member): void {
    const { world, form } = this;
    const address: Partial<ContactAddress> = addressFieldsFromFormerMembership(
      world,
      form.club,
      userAccountId,
    );
    // Some clubs only make new members active when they log in. Children may never log in, so they are active at once.
    const mayNeverLogIn = needsGuardian(world.accounts.get(userAccountId)!);
    const startsAsInactive = this.clubSettings.newMembersInactive && !mayNeverLogIn;
    if (startsAsInactive) {
      address.inactive = Date.now();
    }
    directoryOf(world).addresses.set(addressId, address);
  }

  /**
   * If the club had declined a member, puts the member back into the waiting room, so that administrators see the new
   * request. Newly chosen groups replace those of the previous request.
   */
  private requestAgainIfDeclined(member: Member, chosenGroupIds: readonly number[] = []): Member {
    const { addresses } = directoryOf(this.world);
    const address = addresses.get(member.addressId);
    const { waiting } = member;
    const isDeclined = !!waiting && !!address?.waitingData?.declinedById;
    if (!isDeclined) return member;

    const registered = Date.now();
    const [firstGroupId] = chosenGroupIds.filter((id) => !this.isDefaultGroup(id));
    const waitingData = { ...address.waitingData, registered };
    delete waitingData.declinedById;
    delete waitingData.declined;
    member.edited = registered;
    member.waiting = { ...waiting, since: registered };
    if (firstGroupId) {
      waitingData.groupToJoin = firstGroupId;
      member.waiting.teamId = firstGroupId;
      this.leaveOtherGroups(member, chosenGroupIds);
      this.addWaitingGuardians(member, firstGroupId);
    }
    addresses.set(member.addressId, { ...address, waitingData });
    return member;
  }

  /**
   * Adds a child’s guardians to a group if they are waiting, too. Other guardians join it when the club accepts the
   * child.
   */
  private addWaitingGuardians(child: Member, groupId: number): void {
    for (const guardianId of child.guardianIds) {
      const guardian = this.memberWithId(guardianId);
      const isInGroup = guardian?.roles.some(({ teamId }) => teamId === groupId);
      if (guardian?.waiting && !isInGroup) {
        this.world.assignToTeam(guardian, groupId, 'Guardian');
      }
    }
  }

  /** Removes a player from all groups of this season that they haven’t chosen. */
  private leaveOtherGroups(member: Member, chosenGroupIds: readonly number[]): void {
    const formerRoles = member.roles.filter(({ teamId, isPlayer }) => {
      const isThisSeason = currentGroupId(this.labels, teamId) === teamId;
      return isPlayer && isThisSeason && !chosenGroupIds.includes(teamId);
    });
    for (const role of formerRoles) {
      removeFromTeam(this.world, member, role);
    }
  }
}

/**
 * Returns the email address and phone number that somebody has entered. Leaves out any that is already in an account.
 */
function findUnusedSignInDetails(
  world: World,
  person: RegistrationPerson,
): Partial<Pick<Account, 'email' | 'mobiles'>> {
  const details: Partial<Pick<Account, 'email' | 'mobiles'>> = {};
  const email = person.email.trim().toLowerCase();
  if (email && !accountWithEmail(world, email)) {
    details.email = email;
  }
  const number = plainPhoneNumber(person.mobileNumber);
  if (number && !accountWithNumber(world, number)) {
    details.mobiles = [{ number: person.mobileNumber, mobileVerified: false }];
  }
  return details;
}

function refuseInvalidGuardians(guardians: readonly Account[], players: readonly Account[]): void {
  const isOwnGuardian = players.some((player) => guardians.includes(player) && !isAdult(ageOf(player.dob)));
  refuseUnless(!isOwnGuardian, 'Nobody can be their own guardian');
  refuseUnlessAdults(guardians.map(({ dob }) => dob));
}

function refuseUnlessAdults(birthdays: readonly Account['dob'][]): void {
  const areAdults = birthdays.every((birthday) => isAdult(ageOf(birthday)));
  refuseUnless(areAdults, 'Only an adult can answer for somebody');
}

/** Whether the guardians in the form answer for this player, or the player answers alone. */
function isRepresentedByGuardians(
  player: Account,
  guardians: readonly Account[],
  players: readonly Account[],
): boolean {
  if (!guardians.length) return false;

  const hasPlayingGuardian = guardians.some((guardian) => players.includes(guardian));
  if (!hasPlayingGuardian) return true;

  // If a parent plays, too, the guardians in the form only answer for the family’s children, and not for other adults.
  const isChildOfFamily = needsGuardian(player) && !guardians.includes(player);
  return isChildOfFamily;
}
