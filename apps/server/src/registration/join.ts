import { localCaptchaToken } from '@common/captcha-token';
import { countries } from '@common/countries';
import { markupToText } from '@common/markup-text';
import { ageOf, hasRefusedPhotos, isAdult, normalisedBirthday } from '@common/members';
import { checkForWelcomeLabels } from '@common/registration-options';
import { websiteName } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type {
  ChildCheck,
  ClubRegisterData,
  OpenClub,
  RegistrationLabel,
  RegistrationOption,
  RegistrationPerson,
  RegistrationSaveRequest,
  RegistrationSaveResult,
  TeamRegistrationData,
} from '@common/wire/registration';
import { chatsOf } from '../chats/state';
import { registeredLetter, welcomeLetter } from '../contacts/letters';
import { bringIn } from '../contacts/profiles';
import { Contacts, labelsOf } from '../contacts/records';
import { bringGuardiansToAll } from '../contacts/roles';
import { changeSignIn } from '../contacts/sign-in-changes';
import { directoryOf, keptOf, sinceFirst } from '../contacts/state';
import { inviteToPlanned } from '../events/state';
import { type Paths, Redirect, refuseUnless, Session, StatusRefusal } from '../handlers';
import { freeTextLetter, type Language, nameOf, safeName, sendLetter } from '../letters';
import { words } from '../members-center/letters';
import { parseForm } from '../shapes';
import {
  accountOf,
  isClaimed,
  isGuarded,
  isInCare,
  isMeant,
  isNamedByTwo,
  isProven,
  keepInvitations,
  ownerOf,
  plain,
  proved,
  register,
  waysInto,
} from '../sign-up/accounts';
import { foundClub } from '../sign-up/clubs';
import { noteAction } from '../sign-up/marks';
import { type Account, areaState, type Member, type StoredClub, type World } from '../world';
import { addPlaces, wasEntered } from './places';
import { questionsOf } from './questions';
import { isSamePerson } from './same-person';

interface Saved {
  text: string;
  result: RegistrationSaveResult;
  /** Whom the form brought into the app. */
  people: readonly Account[];
}

/** By its id, so that a form that is sent again registers nobody twice. */
const savedOf = areaState(() => new Map<string, Saved>());

/** How people come into a club: they look at it, say who they are, and wait to be let in. */
export const joinPaths = (world: World): Paths => ({
  'GET /club/register/?forward=json': ({ rest }): ClubRegisterData => {
    const voucher = world.clubs.get(rest);
    if (!voucher) throw new StatusRefusal(404, 'There is no such club');
    return { voucher: openClub(voucher), registrationLabels: openGroups(labelsOf(world, rest)) };
  },

  'GET /brivel/Club/TeamRegistration.do': ({ query }): TeamRegistrationData => {
    const code = query.get('teamId') ?? '';
    const linked = /^[0-9a-s]{1,5}$/i.test(code) ? world.teams.get(parseInt(code, 29)) : undefined;
    // A link on last season's poster leads to the team as it is now.
    const team = linked && world.teams.get(currentGroup(labelsOf(world, linked.club), linked.teamId) ?? 0);
    const club = world.clubs.get(team?.club ?? code);
    refuseUnless(club, 'There is no such team');
    const contacts = new Contacts(world, club.club);
    const members = world
      .members(club.club)
      .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => teamId === team?.teamId));
    return {
      dravoVoucher: foundClub(club),
      ...(team && {
        contactLabel: {
          contactLabelId: team.teamId,
          name: team.name,
          displayTeam: !!labelsOf(world, club.club).find(
            ({ contactLabelId }) => contactLabelId === team.teamId,
          )?.displayTeam,
        },
      }),
      // Anybody can ask, so it tells nobody's name, and shows no child, nor who doesn't want to be seen.
      members: members.map((member) => ({
        portraitSource: hasRefusedPhotos(contacts.contact(member)) ? '' : portraitOf(world, member),
      })),
      membersCount: members.length,
    };
  },

  'POST /brivel/Club/RegistrationOptions.do': ({ query }): RegistrationOption[] => {
    const id = Number(query.get('dravoVoucherId'));
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === id);
    refuseUnless(club && query.get('tag') === 'Privacy Notice', 'There is nothing to read');
    return (questionsOf(world).questions.get(club.club) ?? []).filter(({ tag }) => tag === 'Privacy Notice');
  },

  /** Where the product's site leads a phone to its store. */
  'GET /club/mobile/': ({ rest }) => new Redirect(`/welcome?club=${encodeURIComponent(rest)}`),
  'GET /bweb/mobile.jsp': () => new Redirect('/welcome'),
  'GET /bweb/21/bookADemo.jsp': () => new Redirect('/welcome'),

  'GET /drills/utils/terms.jsp': ({ language }) => terms[language],
  'GET /vel/templates/brivel/registration/newUser/userConfirmation': ({ language }) => welcomeFrame(language),

  /** Plays the outside service that knows the addresses of a postcode. */
  'GET /outside/addresses/find/': ({ rest }) => {
    if (!/^[a-z]{1,2}\d[a-z\d]?\d[a-z]{2}$/i.test(rest)) throw new StatusRefusal(404, 'Not found');
    return {
      addresses: [2, 4, 6, 8].map((number) => {
        const home = { line_1: `${number} Marsh Lane`, town_or_city: 'Saltmarsh', county: 'Essex' };
        return {
          ...home,
          line_2: '',
          country: 'England',
          formatted_address: [home.line_1, '', home.town_or_city, home.county],
        };
      }),
    };
  },

  /** Nobody but the parents of a child learns anything by it. */
  'POST /brivel/Club/ChildCheck.do': ({ fields, userId }): ChildCheck => {
    const { club = '', userAccountId } = fields;
    const child = world.accounts.get(Number(userAccountId));
    const empty: RegistrationSaveRequest = {
      uuid: '',
      club,
      registered: 'other',
      players: [],
      guardians: [],
    };
    return { needsCode: !child || !new Registration(world, empty, userId, []).brings(child) };
  },

  'POST /brivel/Club/SaveRegistration.do': ({ fields, userId }): RegistrationSaveResult | 'regGroup' => {
    const text = fields['registration'] ?? '{}';
    const asked = parseForm('registration', text);
    const before = savedOf(world).get(asked.uuid);
    if (before?.text === text) return before.result;

    // It writes to addresses that anybody may type.
    const isPerson = fields['recaptchaToken'] === localCaptchaToken('SaveRegistration');
    refuseUnless(userId || isPerson, 'We couldn’t check that you’re a person. Please try again.');
    const labels = labelsOf(world, asked.club);
    const groups = asked.players.flatMap(({ registrationLabelIds }) => registrationLabelIds);
    // Nothing is saved then: the person chooses again.
    if (groups.some((id) => !currentGroup(labels, id))) return 'regGroup';

    // The answer got lost, and the family may have changed something since. Whoever has proven who they are says so again.
    const sent = before?.people.filter((one) => !isClaimed(world, one)) ?? [];
    const registration = new Registration(world, asked, userId, sent);
    const result = registration.save();
    const people = [...new Set([...sent, ...registration.people])];
    if (asked.uuid) {
      savedOf(world).set(asked.uuid, { text, result, people });
    }
    return result;
  },
});

/** What newcomers may choose, each below its section as far as that is offered, too. */
function openGroups(labels: ContactLabel[]): RegistrationLabel[] {
  const offered = labels.filter(
    ({ displayRegistration, deletedDate = -1 }) => displayRegistration && !(deletedDate > 0),
  );
  const isOffered = new Set(offered.map(({ contactLabelId }) => contactLabelId));
  const below = (parentId: number, depthIndex: number): RegistrationLabel[] =>
    offered
      .filter(({ parentContactLabelId: id }) => (isOffered.has(id) ? id : 0) === parentId)
      .sort((one, other) => one.orderIndex - other.orderIndex)
      .flatMap((label) => {
        const { contactLabelId, name, displayTeam, parentContactLabelId } = label;
        const { archiveSeasonId, newSeasonId, registrationSettings } = label;
        const section = labels.find((other) => other.contactLabelId === parentContactLabelId)?.name;
        const { requiresGuardian } = registrationSettings ?? {};
        return [
          {
            contactLabelId,
            name,
            depthIndex,
            displayTeam,
            parentContactLabelId,
            archiveSeasonId,
            newSeasonId,
            requiresGuardian,
            section,
          },
          ...below(contactLabelId, depthIndex + 1),
        ];
      });
  return below(0, 0);
}

/** The group itself, or after a change of season its copy; nothing when it is gone. */
function currentGroup(labels: readonly ContactLabel[], id: number): number | undefined {
  const label = labels.find(({ contactLabelId }) => contactLabelId === id);
  if (!label || label.deletedDate > 0) return undefined;
  const { archiveSeasonId, newSeasonId = 0 } = label;
  return archiveSeasonId > 0 && newSeasonId && newSeasonId !== id ? currentGroup(labels, newSeasonId) : id;
}

/** Its accounts, addresses and settings are nobody's business who only looks at it. */
function openClub(club: StoredClub): OpenClub {
  const { addressBookId, bannerImage, countryCode, currency, sportCodeId, timezone } = club;
  const { registrationSettings, editedRegistrationOptions } = club;
  const more = {
    websiteDomain: websiteName(club),
    editedRegistrationOptions,
    addressBookId,
    bannerImage,
    countryCode,
    currency,
    sportCodeId,
    timezone,
  };
  return { ...foundClub(club), ...more, registrationSettings };
}

const isKnown = (member?: Member) => !!member && !member.waiting;

class Registration {
  private readonly proven = new Set<number>();
  /** Those who are here themselves, and not only brought along. */
  private readonly present = new Set<number>();
  /** Those of them who had an account before. */
  private readonly own = new Set<number>();
  /** Parents by whose address the club knew a child that it has let in. */
  private readonly expected = new Set<number>();
  /** Those of whom the form may say whose children they are. */
  private readonly families = new Set<Account>();
  readonly people: Account[] = [];

  constructor(
    private readonly world: World,
    private readonly asked: RegistrationSaveRequest,
    private readonly userId: number,
    /** Whom the same form brought into the app before, and who hasn't proven anything since. */
    private readonly sent: readonly Account[],
  ) {
    if (userId) {
      this.enterAs(userId);
    }
  }

  save(): RegistrationSaveResult {
    const { world, asked } = this;
    const club = world.clubs.get(asked.club);
    refuseUnless(club && asked.players.length, 'There is no such club');
    const accounts = new Map<RegistrationPerson, Account>();
    const accountOf = (person: RegistrationPerson) => {
      const account = accounts.get(person) ?? this.account(person);
      accounts.set(person, account);
      return account;
    };
    // Parents who play, too, are one person, who answers for the others.
    const guardians = asked.guardians.map((person) => accountOf(asked.players[person.plays ?? -1] ?? person));
    const players = asked.players.map(accountOf);
    const guardianIds = guardians.map(({ userAccountId }) => userAccountId);
    const isOwn = players.some(
      ({ userAccountId, dob }) => guardianIds.includes(userAccountId) && !isAdult(ageOf(dob)),
    );
    refuseUnless(!isOwn, 'Nobody is their own guardian');
    const areAdults = guardians.every(({ dob }) => isAdult(ageOf(dob)));
    refuseUnless(areAdults, 'Only an adult can answer for somebody');
    const places = [...guardians, ...players].map(({ userAccountId }) => ({
      userAccountId,
      contactAccount: isKnown(world.membership(asked.club, userAccountId)),
    }));
    const { waitingRoom, waitingRoomNewDependentsSkip: skips } = club.registrationSettings ?? {};
    const waits = waitingRoom !== false;
    // Members bring in who is in their care, unless the club wants to see them first.
    const isBroughtIn =
      skips !== false &&
      guardianIds.some((id) => {
        const guardian = world.membership(asked.club, id);
        return guardian && !guardian.waiting;
      });
    const placeOf = (id: number) => places.find(({ userAccountId }) => userAccountId === id)!;

    const labels = labelsOf(world, asked.club);
    const teamsOf = asked.players.map(({ registrationLabelIds }) => [
      ...new Set(registrationLabelIds.flatMap((id) => currentGroup(labels, id) ?? [])),
    ]);
    // Where a parent plays, too, no other adult is in their care who can sign in.
    const isFamilyTeam = guardians.some((guardian) => players.includes(guardian));
    const isCaredFor = (player: Account) =>
      !!guardians.length && (!isFamilyTeam || (isInCare(player) && !guardians.includes(player)));
    const isNew = ({ userAccountId }: Account) => !world.membership(asked.club, userAccountId);
    const newInCare = players.map((player) => isCaredFor(player) && isNew(player));
    const theirTeams = [...new Set(teamsOf.flatMap((ids, place) => (newInCare[place] ? ids : [])))];
    for (const account of guardians) {
      const { userAccountId } = account;
      const mustWait = waits && !this.expected.has(userAccountId);
      if (!players.includes(account)) {
        this.enter(userAccountId, mustWait, theirTeams, 'Guardian');
      }
    }
    const offered = new Set(openGroups(labels).map(({ contactLabelId }) => contactLabelId));
    const isTeam = (id: number) =>
      labels.some(({ contactLabelId, displayTeam }) => contactLabelId === id && displayTeam);
    const hopedFor = new Map<number, number[]>();
    players.forEach((account, place) => {
      const { userAccountId } = account;
      const known = world.membership(asked.club, userAccountId);
      // Nobody chose the one group in which a club gathers whoever is new.
      const isGiven = (id: number) => isKnown(known) && offered.size === 1 && offered.has(id) && !isTeam(id);
      const chosen = (teamsOf[place] ?? []).filter((id) => !isGiven(id));
      const isCared = isCaredFor(account) && (!known || this.mayAddGuardians(known));
      const isChild = isCared && isInCare(account);
      if (isChild && this.families.has(account)) {
        const { parentIds = [] } = account;
        account.parentIds = [...new Set([...parentIds, ...guardianIds])];
      }
      // The other parent may have been quicker. Nobody may claim a child, so an administrator joins the two.
      const isTwin = isChild && !known && this.isHere(account);
      const mustWait = isTwin || (waits && !(isBroughtIn && isChild));
      const groups = chosen.filter((id) => offered.has(id) || (mustWait && isTeam(id)));
      const member = known ? this.askAgain(known) : this.enter(userAccountId, mustWait, groups, 'Player');
      const isNewFamily = isChild && guardianIds.some((id) => !member.guardianIds.includes(id));
      if (isChild) {
        member.guardianIds = [...new Set([...member.guardianIds, ...guardianIds])];
      }
      // Some groups ask adults for somebody to call, who does nothing in their name.
      else if (isCared) {
        this.relate(member, guardianIds);
      }
      if (known) {
        const mayEnter = wasEntered(world, known) || !waits || (isBroughtIn && isChild);
        hopedFor.set(
          userAccountId,
          addPlaces(world, known, chosen, (id) =>
            known.waiting ? offered.has(id) || isTeam(id) : mayEnter && offered.has(id),
          ),
        );
      } else {
        inviteToPlanned(world, member, groups);
        chatsOf(world).followTeams(member, groups);
        const others = chosen.filter((id) => !groups.includes(id));
        if (!member.waiting) {
          hopedFor.set(
            userAccountId,
            addPlaces(world, member, others, () => false),
          );
        }
      }
      if (isNewFamily && !member.waiting) {
        bringGuardiansToAll(world, member);
      }
      if (!isCared) return;
      asked.guardians.forEach(({ relationships, relationshipToPlayer }, index) => {
        const relation = relationships?.[place] || relationshipToPlayer;
        const link = `${guardianIds[index]} ${userAccountId}`;
        if (relation) {
          directoryOf(world).relationships.set(link, relation);
        }
      });
    });

    this.markAsOpened();
    for (const [person, account] of accounts) {
      this.keepAddress(account.userAccountId, person);
      this.renew(account, person);
    }

    // A child goes on as whoever answers for them.
    const isOwnWay = asked.registered === 'myself' && isAdult(ageOf(players[0]?.dob));
    const [registrant] = isOwnWay ? players : [...guardians, ...players];
    const sender = { world, club: club.club, userId: this.userId };
    const choice = { invites: true };
    players.forEach(({ userAccountId }, place) => {
      const first = teamsOf[place]?.find((id) => !hopedFor.get(userAccountId)?.includes(id));
      const label = labels.find(({ contactLabelId }) => contactLabelId === first);
      const above = label && checkForWelcomeLabels(label, labels);
      const greeting = labels.find(({ contactLabelId }) => contactLabelId === above) ?? label;
      const { welcomeLive, welcomeSubject = '', welcomeEmail = '' } = greeting?.registrationSettings ?? {};
      if (!welcomeLive) return;

      const { firstName, lastName } = asked.players[place]!;
      const merge = (text: string) =>
        text
          .replaceAll('!{firstName}', nameOf(sender, firstName))
          .replaceAll('!{lastName}', safeName(lastName));
      const own = { subject: merge(welcomeSubject), text: merge(markupToText(welcomeEmail)) };
      sendLetter(sender, [userAccountId], freeTextLetter, own, choice);
    });
    const link = `${world.origin}/welcome?club=${club.club}`;
    if (registrant) {
      const { userAccountId } = registrant;
      const letter = world.membership(asked.club, userAccountId)?.waiting ? registeredLetter : welcomeLetter;
      sendLetter(sender, [userAccountId], letter, { link }, choice);
    }
    // Who registers in a browser isn't signed in by it, and so can't note that themselves.
    if (registrant?.gender) {
      noteAction(world, registrant.userAccountId, 'hasCompletedProfile');
    }
    const registered = players.map(({ userAccountId }) => ({
      ...placeOf(userAccountId),
      waiting: !!world.membership(asked.club, userAccountId)?.waiting,
      ...(hopedFor.get(userAccountId)?.length && { asked: true }),
    }));
    // Who runs the club hears at once who stands at its door.
    const administrators = world.members(asked.club).filter(({ administrator }) => administrator);
    world.push(
      'registration',
      asked.club,
      {
        userAccountId: registrant!.userAccountId,
        players: registered.map(({ userAccountId, waiting }) => ({ userAccountId, waiting })),
      },
      administrators.map(({ userAccountId }) => userAccountId),
    );
    return {
      userAccountId: registrant!.userAccountId,
      userHash: this.hashFor(registrant!),
      mobileNumber: registrant!.mobiles[0]?.number ?? '',
      players: registered,
      guardians: guardians.map((account) => ({
        ...placeOf(account.userAccountId),
        waiting: !!world.membership(asked.club, account.userAccountId)?.waiting,
        userHash: this.hashFor(account),
      })),
    };
  }

  /** An account that is there already only goes to who proved that it is theirs. */
  private account(person: RegistrationPerson): Account {
    const { world } = this;
    const claimed = world.accounts.get(person.userAccountId ?? 0);
    if (claimed) {
      const { userAccountId } = claimed;
      if (world.ownerOf(person.userHash ?? '') === userAccountId) {
        this.enterAs(userAccountId);
      }
      if (this.present.has(userAccountId)) {
        this.own.add(userAccountId);
      }
      if (this.proven.has(userAccountId)) {
        if (!claimed.parentIds || this.isChild(claimed)) {
          this.families.add(claimed);
        }
        return complete(world, claimed, person);
      }
      const child = this.asChild(claimed, person);
      if (child) return child;
      refuseUnless(isInCare(claimed) && !person.userHash, 'Please prove first that this account is yours');
      // Who is a guardian only by another club's word registers the child as one who is new here.
      return this.account(withoutWaysOf(claimed, person));
    }

    const email = person.email.trim().toLowerCase();
    const again = this.sentBefore(person);
    const owner = () =>
      [person.mobileNumber ? ownerOf(world, person.mobileNumber) : undefined, accountOf(world, email)].find(
        (one) => one && one !== again,
      );
    const first = owner();
    const read = first ? this.lend(first, person) : [];
    const known = owner();
    const child = again ? undefined : this.childNamed(person);
    refuseUnless(
      !known || known === child,
      'Somebody with this number or email address already has an account',
    );
    const found = child && this.asChild(child, person);
    if (found) return found;

    const account = complete(world, again ? withoutProfile(again, email) : register(world, email), person);
    for (const way of read) {
      proved(world, account, way, account.userAccountId);
    }
    if (first && read.length && isKnown(world.membership(this.asked.club, first.userAccountId))) {
      this.expected.add(account.userAccountId);
    }
    this.people.push(account);
    this.families.add(account);
    this.enterAs(account.userAccountId);
    return account;
  }

  /** Whoever changed something after a lost answer is still the same by their name, address or number. */
  private sentBefore(person: RegistrationPerson): Account | undefined {
    const ways = [person.email.trim().toLowerCase(), plain(person.mobileNumber)];
    return this.sent.find(
      (one) =>
        !this.present.has(one.userAccountId) &&
        (isSamePerson(one, person) || waysInto(one).some((way) => ways.includes(way))),
    );
  }

  /**
   * Clubs often know a child by the address or number of a parent. It goes to the parent once they register themselves:
   * whoever is in the child's account already. Answers with what they have shown to read, which may be less.
   */
  private lend(known: Account, parent: RegistrationPerson): string[] {
    const { world, asked, userId } = this;
    const { userAccountId } = known;
    const child = asked.players.find((player) => player !== parent && player.userAccountId === userAccountId);
    const isTheirs = userId === userAccountId || world.ownerOf(child?.userHash ?? '') === userAccountId;
    if (!child || !isTheirs || isAdult(ageOf(known.dob || child.dateOfBirth))) return [];

    const read = [parent.email.trim().toLowerCase(), plain(parent.mobileNumber)].filter(
      (way) => waysInto(known).includes(way) && isProven(world, known, way),
    );
    keepInvitations(world, known);
    if (known.email.toLowerCase() === parent.email.trim().toLowerCase()) {
      known.email = '';
    }
    known.mobiles = known.mobiles.filter(({ number }) => plain(number) !== plain(parent.mobileNumber));
    return read;
  }

  /** Parents register their children season after season, and may have done so a minute ago. */
  private childNamed(person: RegistrationPerson): Account | undefined {
    const { world, present } = this;
    const clubs = new Set([...present].flatMap((id) => world.clubsOf(id).map(({ club }) => club)));
    return [...clubs]
      .flatMap((club) => world.members(club))
      .filter(({ guardianIds }) => guardianIds.some((id) => present.has(id)))
      .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
      .filter((child) => isSamePerson(child, person))
      .find((child) => this.isChild(child) || this.isNamedHere(child));
  }

  /** Whether the club has a member with the same name and birthday. */
  private isHere({ userAccountId, firstName, lastName, dob }: Account): boolean {
    const { world, asked } = this;
    const child = { firstName, lastName, dateOfBirth: dob ?? '' };
    return (
      !!normalisedBirthday(dob) &&
      world.members(asked.club).some((member) => {
        const other = world.accounts.get(member.userAccountId);
        const isOther = !member.waiting && member.userAccountId !== userAccountId;
        return isOther && !!other && !!normalisedBirthday(other.dob) && isSamePerson(other, child);
      })
    );
  }

  /** Whom the club had invited has opened it by this: from now on it knows what they say of themselves. */
  private markAsOpened(): void {
    const { world, asked } = this;
    for (const id of this.own) {
      const member = world.membership(asked.club, id);
      if (member?.entered && isMeant(world, member)) {
        world.recordClubOpened(asked.club, id);
      }
    }
  }

  private enterAs(userAccountId: number): void {
    this.proven.add(userAccountId);
    this.present.add(userAccountId);
  }

  /** Whether somebody who is here may bring this child along. Else it needs its own code. */
  brings(account: Account): boolean {
    return this.isChild(account) || this.isNamedHere(account);
  }

  /** The account, if it is that of a child of somebody who is here. */
  private asChild(account: Account, person: RegistrationPerson): Account | undefined {
    if (!this.brings(account)) return undefined;
    if (!this.isChild(account)) return this.describe(account, person);
    this.proven.add(account.userAccountId);
    this.families.add(account);
    return complete(this.world, account, person);
  }

  /** Where only clubs say whose child it is, it stays as it is, and this one learns what it didn't know. */
  private describe(account: Account, person: RegistrationPerson): Account {
    const { world, asked, present } = this;
    const member = world.membership(asked.club, account.userAccountId)!;
    const userId = member.guardianIds.find((id) => present.has(id)) ?? 0;
    const { dateOfBirth: dob, gender, address } = person;
    bringIn({ world, userId }, member, { dob, gender, occupation: address.occupation });
    return account;
  }

  /** Of a parent who is here. */
  private isChild(account: Account): boolean {
    const { world, present, asked } = this;
    const { userAccountId, parentIds, lastActive } = account;
    if (!isInCare(account)) return false;
    if (world.parentsOf(userAccountId).some((id) => present.has(id))) return true;

    // It holds nothing but what one club typed: the first of those whom that club named takes it along to another.
    const isUnclaimed = !parentIds && !waysInto(account).length && lastActive < 0;
    return (
      isUnclaimed &&
      world
        .openedMembershipsOf(userAccountId)
        .some((member) => member.club !== asked.club && this.hasGuardian(member))
    );
  }

  /** Of somebody who is here and answers for the child by this club's word. */
  private isNamedHere(account: Account): boolean {
    const { world, asked, present } = this;
    const member = world.membership(asked.club, account.userAccountId);
    if (!member || !isGuarded(account)) return false;
    return member.entered
      ? [...present].some((id) => isNamedByTwo(world, member, id))
      : this.hasGuardian(member);
  }

  private hasGuardian({ club, guardianIds }: Member): boolean {
    const { world, present } = this;
    return guardianIds.some((id) => {
      const guardian = world.membership(club, id);
      return present.has(id) && !!guardian && isMeant(world, guardian);
    });
  }

  /** In a club that knows them already only a guardian there brings another, or a parent, or an administrator. */
  private mayAddGuardians({ userAccountId, guardianIds }: Member): boolean {
    const { world, asked, present } = this;
    return (
      !isInCare(world.accounts.get(userAccountId)!) ||
      [...guardianIds, ...world.parentsOf(userAccountId)].some((id) => present.has(id)) ||
      // Nobody answers for them yet, as the app tells who is under 18.
      (!guardianIds.length && present.has(userAccountId)) ||
      [...present].some((id) => {
        const member = world.membership(asked.club, id);
        return !!member && !member.waiting && member.administrator;
      })
    );
  }

  private relate({ addressId, userAccountId }: Member, ids: readonly number[]): void {
    const { relatives } = directoryOf(this.world);
    const others = ids.filter((id) => id !== userAccountId);
    relatives.set(addressId, new Set([...(relatives.get(addressId) ?? []), ...others]));
  }

  private enter(
    userAccountId: number,
    waits: boolean,
    teamIds: readonly number[],
    role: 'Player' | 'Guardian',
  ): Member {
    const { world, asked } = this;
    const before = world.membership(asked.club, userAccountId);
    if (before) return this.askAgain(before);

    const hopedFor = role === 'Player' ? (teamIds[0] ?? 0) : 0;
    const waiting = waits ? { since: Date.now(), teamId: hopedFor, message: '' } : undefined;
    const member = world.join(asked.club, userAccountId, waiting && { waiting });
    sinceFirst(world, member);
    for (const teamId of teamIds) {
      world.assign(member, teamId, role);
    }
    const { newMembersInactive } = world.clubs.get(asked.club)?.registrationSettings ?? {};
    // Members become active when they log in, and children may never do.
    const isInactive = newMembersInactive && !isInCare(world.accounts.get(userAccountId)!);
    directoryOf(world).addresses.set(member.addressId, {
      ...keptOf(world, asked.club, userAccountId),
      ...(isInactive && { inactive: Date.now() }),
    });
    return member;
  }

  /** Who was declined and registers once more stands among those who wait: else nobody would see them there. */
  private askAgain(member: Member): Member {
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

  /** Where they live, as far as the club doesn't know it yet, or all of it once they have moved. */
  private keepAddress(userAccountId: number, { address }: RegistrationPerson): void {
    const { world, asked } = this;
    const member = world.membership(asked.club, userAccountId);
    if (!member) return;

    const known = new Contacts(world, asked.club).contact(member).address;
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
   * People come back after years with another surname, email address or number. With what they sign in changes once they
   * confirm it.
   */
  private renew(account: Account, person: RegistrationPerson): void {
    const { world, asked } = this;
    const { userAccountId, lastName } = account;
    const isThem = isSamePerson(account, { ...person, lastName });
    if (!this.own.has(userAccountId) || !isThem || !isAdult(ageOf(account.dob))) return;

    account.lastName = person.lastName || lastName;
    const email = person.email.trim().toLowerCase();
    const number = plain(person.mobileNumber);
    const isNew = number && !ownerOf(world, number);
    changeSignIn(new Session(world, userAccountId, asked.club), account, {
      ...(email && !accountOf(world, email) && { email }),
      ...(isNew && { mobiles: [{ number: person.mobileNumber, mobileVerified: false }] }),
    });
  }

  private hashFor({ userAccountId }: Account): string {
    return this.present.has(userAccountId) ? this.world.signIn(userAccountId) : '';
  }
}

/** Another child of that name, who has none of this one's ways to sign in. */
function withoutWaysOf(child: Account, person: RegistrationPerson): RegistrationPerson {
  const ways = waysInto(child);
  return {
    ...person,
    userAccountId: 0,
    ...(ways.includes(person.email.trim().toLowerCase()) && { email: '' }),
    ...(ways.includes(plain(person.mobileNumber)) && { mobileNumber: '', mobileObj: {} }),
  };
}

/** What they typed first may have been a slip. */
const withoutProfile = (account: Account, email: string): Account =>
  Object.assign(account, {
    firstName: '',
    lastName: '',
    dob: '',
    gender: '',
    occupation: '',
    email,
    mobiles: [],
  });

/** What the person typed now fills what was empty. */
function complete(world: World, account: Account, person: RegistrationPerson): Account {
  account.firstName ||= person.firstName;
  account.lastName ||= person.lastName;
  account.gender ||= person.gender;
  account.dob ||= person.dateOfBirth;
  account.occupation ||= person.address.occupation;
  const country = countries.find(({ id }) => id === person.countryId);
  if (country && !account.countryId) {
    Object.assign(account, { countryId: country.id, countryName: country.name });
  }
  // Who has a number already signs in with it.
  if (person.mobileNumber && !account.mobiles.length && !ownerOf(world, person.mobileNumber)) {
    account.mobiles.push({ number: person.mobileNumber, mobileVerified: false });
  }
  account.edited = Date.now();
  return account;
}

function portraitOf(world: World, { userAccountId }: Member): string {
  const account = world.accounts.get(userAccountId);
  return account?.hasProfileImage && account.dob && isAdult(ageOf(account.dob)) ? account.portraitSource : '';
}

const welcomeFrame = (language: Language) => `<!doctype html><html><body>
<p><img src="!portraitSrc" alt="" width="64" height="64"></p>
<div id="userContent"></div>
<p>${words[language].end}</p>
</body></html>`;

const terms: Record<Language, string> = {
  en: `<h2>Terms and conditions</h2>
<p>These terms are between you and the makers of Brivel. They are short, because you have a match to get to.</p>
<h3>What you may expect</h3>
<p>The app does what it says, and your club’s data stays your club’s. We look after it as if it were our own team sheet.</p>
<h3>What we expect</h3>
<p>Use your own name, be kind in the chats, and register children only if you are responsible for them.</p>
<h3>Leaving</h3>
<p>You can leave at any time, and take your data with you.</p>`,
  es: `<h2>Términos y condiciones</h2>
<p>Estas condiciones son entre tú y quienes hacemos Brivel. Son cortas, porque tienes un partido al que llegar.</p>
<h3>Qué puedes esperar</h3>
<p>La app hace lo que dice, y los datos de tu club siguen siendo de tu club. Los cuidamos como si fueran nuestra propia alineación.</p>
<h3>Qué esperamos</h3>
<p>Usa tu propio nombre, sé amable en los chats e inscribe a menores solo si eres responsable de ellos.</p>
<h3>Darte de baja</h3>
<p>Puedes irte cuando quieras y llevarte tus datos.</p>`,
};
