import type { Request } from '@common/wire/wire';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { chatsOf } from '../chats/state';
import { calendarPaths, createCalendarUrl } from '../events/calendar-file';
import { type PathRequest, Session } from '../handlers';
import { recipientsOf } from '../letters';
import { questionsOfClub } from '../registration/questions';
import { requestSender } from '../testing/asking';
import { registrationPerson, sendRegistration } from '../testing/registration';
import { completeRequest } from '../testing/whole';
import { type Account, type World as ServerWorld, World } from '../world';

// Rule 1: A guardian counts from when the club accepts them until they are removed.

const club = 'saltmarsh';
const administrator = 'Gwenllian Prys-Abercrombie';

/** Karim is named as a guardian of Sami, whose mother Noor has been in the club for long. */
function setUp() {
  const world = new World();
  const ask = requestSender(world);
  const [noor, sami] = [world.personNamed('Noor Haddad'), world.personNamed('Sami Haddad')];
  const child = world.membership(club, sami.userAccountId)!;
  const karim = world.addAccount({ firstName: 'Karim', lastName: 'Vale', email: 'karim@people.example' });
  const member = world.joinClub(club, karim.userAccountId, {
    waiting: { since: Date.now(), teamId: 0, message: '' },
  });
  child.namedGuardianIds.push(karim.userAccountId);
  const saveDecision = (address: object) =>
    ask(administrator, 'updateProfile', {
      addressId: member.addressId,
      addressBookId: 101,
      targetUserAccountId: karim.userAccountId,
      updateFields: { address },
    } as never);
  const { userAccountId: administratorId } = world.personNamed(administrator);
  const accept = () => saveDecision({ acceptedById: administratorId });
  const decline = () => saveDecision({ waitingData: { declinedById: administratorId } });
  const link = { guardianUserId: karim.userAccountId, dependantUserId: sami.userAccountId };
  const remove = () => ask(administrator, 'deleteUserRelation', link);
  return { world, ask, noor, sami, child, karim, member, accept, decline, remove };
}

/** Tries everything that a guardian may do for Sami, and returns what works. */
async function findAccess(world: ServerWorld, { userAccountId: guardianId }: Account) {
  const ask = requestSender(world);
  const name = world.accounts.get(guardianId)!.firstName;
  const { userAccountId: childId } = world.personNamed('Sami Haddad');
  const works = async (attempt: () => unknown): Promise<boolean> => {
    try {
      return !!(await attempt());
    } catch {
      return false;
    }
  };
  const fullName = `${name} ${world.accounts.get(guardianId)!.lastName}`;
  const question = questionsOfClub(world, club).find(({ type }) => type === 'TEXT')!;
  const access = {
    see: await works(async () => {
      const request = { addressBookId: 101, userAccountIds: [childId] };
      return (await ask(fullName, 'getContacts', request)).contacts[0]?.address.address1;
    }),
    knowAtSignIn: await works(async () => {
      const { user } = await ask(fullName, 'initUser', {} as never);
      return user.dependants?.[101]?.[childId];
    }),
    change: await works(() => {
      const value = { userAccountId: childId, textValue: 'None' };
      return ask(fullName, 'answerRegistrationOption', {
        registrationOption: { ...question, value },
      } as never);
    }),
    readAlong: chatsOf(world)
      .guardians.withGuardians(club, [childId], { isByChoice: true })
      .includes(guardianId),
    hearOf: recipientsOf({ world, club, userId: 0 }, [childId]).some(({ id }) => id === guardianId),
    pay: new Session(world, guardianId, club).canActFor(childId),
  };
  return Object.entries(access).flatMap(([right, isAllowed]) => (isAllowed ? [right] : []));
}

const everything = ['see', 'knowAtSignIn', 'change', 'readAlong', 'hearOf', 'pay'];

it('gives guardians their rights when the club accepts them, and takes them away when they are removed', async () => {
  const { world, noor, karim, accept, remove } = setUp();
  expect(await findAccess(world, noor)).toEqual(everything);
  expect(await findAccess(world, karim)).toEqual([]);
  await accept();
  expect(await findAccess(world, karim)).toEqual(everything);
  await remove();
  expect(await findAccess(world, karim)).toEqual([]);
  expect(await findAccess(world, noor)).toEqual(everything);
});

it('gives a declined guardian no rights, even if the child has to wait again', async () => {
  const { world, karim, child, decline } = setUp();
  await decline();
  expect(await findAccess(world, karim)).toEqual([]);
  child.waiting = { since: Date.now(), teamId: 0, message: '' };
  expect(await findAccess(world, karim)).toEqual([]);
});

it('lets a family that registers together see and complete its details while it waits', async () => {
  const { world, karim, child } = setUp();
  child.waiting = { since: Date.now(), teamId: 0, message: '' };
  expect(await findAccess(world, karim)).toEqual(everything);
});

it('gives an adult whom a girl has named as her guardian no rights until the club accepts them', async () => {
  const { world, ask } = setUp();
  const birthday = `01/01/${new Date().getFullYear() - 15}`;
  const girl = registrationPerson('Vera', 'Soto', birthday, { email: 'vera@people.example' });
  const stranger = registrationPerson('Inma', 'Soto', '01/02/1985', { email: 'inma@people.example' });
  sendRegistration(world, { registered: 'myself', players: [girl], guardians: [stranger] });
  const { userAccountId: girlId } = world.personNamed('Vera Soto');
  const { userAccountId: guardianId } = world.personNamed('Inma Soto');
  const findBirthday = async () => {
    const request = { addressBookId: 101, userAccountIds: [girlId] };
    return (await ask('Inma Soto', 'getContacts', request)).contacts[0]?.dob;
  };
  expect(await findBirthday()).toBeUndefined();

  const { userAccountId: acceptedById } = world.personNamed(administrator);
  for (const targetUserAccountId of [girlId, guardianId]) {
    await ask(administrator, 'updateProfile', {
      addressId: world.membership(club, targetUserAccountId)!.addressId,
      addressBookId: 101,
      targetUserAccountId,
      updateFields: { address: { acceptedById } },
    } as never);
  }
  expect(await findBirthday()).toBe(birthday);
});

it('tells the child’s other guardians of a new one, who joins the child’s teams', async () => {
  const { world, noor, child, karim, member, accept } = setUp();
  // The child has been in the club for longer than the new guardian.
  expect(member.joined - child.joined).toBeGreaterThan(0);
  // The email is sent a little later, so that the administrator can still undo the decision.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await accept();
  await vi.advanceTimersByTimeAsync(10_000);
  const letters = world.outbox.letters.filter(({ subject }) => subject === 'Sami has a new guardian');
  expect(letters.map(({ to }) => to)).toEqual([noor.email]);
  expect(letters[0]?.text).toContain('Karim Vale can now see and change everything about Sami');
  const teamIds = member.roles.map(({ teamId }) => teamId);
  expect(teamIds).toEqual(child.roles.map(({ teamId }) => teamId));
  expect(karim.email).not.toBe(noor.email);
});

it('tells the other administrators if one of them makes himself a child’s guardian', async () => {
  const { world, ask, sami, child } = setUp();
  child.joined -= 60_000;
  const coach = 'Oluwaseun Adébáyò-Fairweather';
  const { userAccountId: guardianUserId } = world.personNamed(coach);
  world.membership(club, guardianUserId)!.isAdministrator = true;
  const link = { guardianUserId, dependantUserId: sami.userAccountId, relationshipType: 'Uncle' };
  await ask(coach, 'addUserRelation', { ...link, guardian: true });
  const letters = world.outbox.letters.filter(({ subject }) => subject.endsWith('has a new guardian'));
  const readers = [administrator, 'Noor Haddad'].map((name) => world.personNamed(name).email);
  expect(letters.map(({ to }) => to).sort()).toEqual(readers.sort());
  expect(letters.every(({ text }) => text.includes(coach))).toBe(true);
});

it('tells adults what their new guardian can do, which isn’t to read their chats', async () => {
  const { world, ask, noor } = setUp();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const partner = { firstName: 'Rob', lastName: 'Vale', email: 'rob@people.example' };
  const { userAccountId: guardianUserId } = world.addAccount(partner);
  world.joinClub(club, guardianUserId);
  const link = { guardianUserId, dependantUserId: noor.userAccountId };
  await ask(administrator, 'addUserRelation', { ...link, guardian: true, relationshipType: 'Partner' });
  await vi.advanceTimersByTimeAsync(10_000);
  const letters = world.outbox.letters.filter(({ subject }) => subject.startsWith('Rob Vale'));
  expect(letters.map(({ to }) => to)).toEqual([noor.email]);
  expect(letters[0]?.text).toContain('reply and pay for you');
  expect(letters[0]?.text).not.toContain('chats');
});

it('removes a guardian from the club and from the child’s groups, unless they have another reason to be there', async () => {
  const { world, child, sami, noor, karim, member, accept, remove } = setUp();
  await accept();
  const bo = world.personNamed('Bo Li').userAccountId;
  const chats = chatsOf(world);
  const group = chats.startChat(club, [bo, sami.userAccountId], { conversationType: 'Group' });
  const isInGroup = ({ userAccountId }: Account) =>
    group.members.some((other) => other.userAccountId === userAccountId && other.removedDateTimestamp === -1);
  expect([noor, karim].map(isInGroup)).toEqual([true, true]);

  const ownTeam = [...world.teams.values()].find((team) => team.club === club && team.kind === 'team')!;
  world.assignToTeam(member, ownTeam.teamId, 'Player');
  await remove();
  expect([noor, karim].map(isInGroup)).toEqual([true, false]);
  expect(world.membership(club, karim.userAccountId)?.roles.map(({ name }) => name)).toEqual(['Player']);

  member.roles = [];
  child.namedGuardianIds.push(karim.userAccountId);
  world.assignToTeam(member, child.roles[0]!.teamId, 'Guardian');
  await remove();
  expect(world.membership(club, karim.userAccountId)).toBeUndefined();
});

it('removes a former guardian from the group of the team’s parents, but not from his other groups', async () => {
  const { world, child, noor, karim, member, accept, remove } = setUp();
  await accept();
  const [{ teamId }] = child.roles as [(typeof child.roles)[0]];
  const team = world.members(club).filter(({ roles }) => roles.some((role) => role.teamId === teamId));
  const idsOfRole = (name: string) =>
    team
      .filter(({ roles }) => roles.some((role) => role.teamId === teamId && role.name === name))
      .map(({ userAccountId }) => userAccountId);
  const bo = world.personNamed('Bo Li').userAccountId;
  const start = (ids: number[]) => chatsOf(world).startChat(club, ids, { conversationType: 'Group' });
  const groups = [
    start([...idsOfRole('Coach'), ...idsOfRole('Guardian')]),
    start([karim.userAccountId, noor.userAccountId, bo]),
  ];
  const ownTeam = world.teamsOf(club).find(({ name }) => name === 'Men’s 1sts')!;
  world.assignToTeam(member, ownTeam.teamId, 'Player');
  const findGroupsOf = ({ userAccountId }: Account) =>
    groups.map(({ members }) =>
      members.some((other) => other.userAccountId === userAccountId && other.removedDateTimestamp === -1),
    );
  expect(findGroupsOf(karim)).toEqual([true, true]);
  await remove();
  expect(findGroupsOf(karim)).toEqual([false, true]);
  expect(findGroupsOf(noor)).toEqual([true, true]);
});

it('ends a calendar link when its owner is no longer an accepted guardian', async () => {
  const { world, child, karim, member, accept, remove } = setUp();
  await accept();
  const [{ teamId }] = child.roles as [(typeof child.roles)[0]];
  const url = createCalendarUrl(new Session(world, karim.userAccountId, club), teamId)!;
  const [[path, open]] = Object.entries(calendarPaths(world)) as [
    [string, (request: PathRequest) => unknown],
  ];
  const openCalendar = () => open({ subpath: `GET ${url}`.slice(path.length) } as PathRequest);
  expect(openCalendar()).toBeDefined();
  member.waiting = { since: Date.now(), teamId: 0, message: '' };
  expect(openCalendar).toThrow('can’t find');
  member.waiting = undefined;
  expect(openCalendar()).toBeDefined();
  await remove();
  expect(openCalendar).toThrow('can’t find');
});

it('registers the child again as another person, who has to wait, if the sender isn’t its guardian', async () => {
  const { world, sami, karim, remove, accept } = setUp();
  await accept();
  await remove();
  const userHash = world.createCredential(karim.userAccountId);
  const { userAccountId, email } = karim;
  const father = registrationPerson('Karim', 'Vale', '01/02/1980', { userAccountId, email, userHash });
  const players = [registrationPerson('Sami', 'Haddad', sami.dob!)];
  const result = sendRegistration(world, { players, guardians: [father] }, userAccountId);
  expect(result.players[0]?.userAccountId).not.toBe(sami.userAccountId);
  expect(result.players[0]?.waiting).toBe(true);
  expect(await findAccess(world, karim)).toEqual([]);
});

it.each([
  ['by a child without a guardian', true],
  ['by himself, as the child’s parent in another club', false],
])('asks an administrator about a member who is named as a guardian %s', async (_, isNamedByChild) => {
  const { world, ask, sami, noor, child, karim, accept, remove } = setUp();
  await accept();
  world.assignToTeam(world.membership(club, karim.userAccountId)!, child.roles[0]!.teamId, 'Player');
  if (isNamedByChild) {
    child.namedGuardianIds = [];
  } else {
    await remove();
    sami.parentIds = [noor.userAccountId, karim.userAccountId];
    world.joinClub('tern', karim.userAccountId);
    world.joinClub('tern', sami.userAccountId, { namedGuardianIds: [karim.userAccountId] });
  }
  const withProof = ({ userAccountId }: Account) => ({
    userAccountId,
    userHash: world.createCredential(userAccountId),
  });
  const proofOfChild = isNamedByChild ? withProof(sami) : { userAccountId: sami.userAccountId };
  const players = [registrationPerson('Sami', 'Haddad', sami.dob!, proofOfChild)];
  const guardians = [registrationPerson('Karim', 'Vale', '01/02/1980', withProof(karim))];
  sendRegistration(world, { players, guardians }, players[0]!.userAccountId);
  expect(await findAccess(world, karim)).toEqual([]);
  const letter = world.outbox.letters.find(({ subject }) => subject.startsWith('Is Karim Vale a guardian'));
  expect(letter?.to).toBe(world.personNamed(administrator).email);

  const link = { guardianUserId: karim.userAccountId, dependantUserId: sami.userAccountId };
  await ask(administrator, 'addUserRelation', { ...link, guardian: true, relationshipType: 'Father' });
  expect(await findAccess(world, karim)).toEqual(everything);
});

describe('a removed father whose address is in the account of his young son', () => {
  const setUpFather = async (dob: string) => {
    const all = setUp();
    const { world, sami, karim, accept, remove } = all;
    await accept();
    Object.assign(sami, { dob, email: 'second@karim.example', registered: Date.now() });
    sami.parentIds = [karim.userAccountId, all.noor.userAccountId];
    world.unverifiedAccountIds.delete(sami.userAccountId);
    const credential = world.createCredential(sami.userAccountId);
    await remove();
    const { userAccountId: targetUserAccountId, firstName, lastName } = sami;
    const changeEmail = (name: string, email: string) =>
      all.ask(name, 'updateProfile', { targetUserAccountId, firstName, lastName, dob, email } as never);
    const isSignedIn = () => world.ownerOf(credential) === sami.userAccountId;
    return { ...all, changeEmail, isSignedIn };
  };
  const yearsAgo = (years: number) => `01/01/${new Date().getFullYear() - years}`;

  it.each([
    ['can no longer sign in as his son as soon as the mother removes the address', 8, false],
    ['has to be asked if his son is old enough to have confirmed the address himself', 15, true],
  ])('%s', async (_, age, staysSignedIn) => {
    const { world, sami, changeEmail, isSignedIn } = await setUpFather(yearsAgo(age));
    expect(isSignedIn()).toBe(true);
    await changeEmail('Noor Haddad', '');
    expect([isSignedIn(), sami.email]).toEqual([staysSignedIn, staysSignedIn ? 'second@karim.example' : '']);
    expect(world.outbox.letters.some(({ to }) => to === 'second@karim.example')).toBe(true);
  });

  it('isn’t asked if the club wants to change the address, but the mother is', async () => {
    const { world, noor, changeEmail } = await setUpFather(yearsAgo(8));
    await changeEmail(administrator, 'sami@people.example');
    const readers = world.outbox.letters
      .filter(({ subject }) => subject.startsWith('Please confirm'))
      .map(({ to }) => to);
    expect(readers).toEqual([noor.email]);
  });
});

it('doesn’t make somebody a guardian again who was removed from the club and comes back', async () => {
  const { world, ask, noor, karim, accept } = setUp();
  await accept();
  await ask(administrator, 'deleteContact', { targetUserAccountId: karim.userAccountId });
  world.joinClub(club, karim.userAccountId);
  expect(await findAccess(world, karim)).toEqual([]);
  expect(await findAccess(world, noor)).toEqual(everything);
});

it('doesn’t let an administrator remove the other parent of her child, or let him in again', async () => {
  const { world, ask, noor, sami, karim, member, accept } = setUp();
  await accept();
  const mother = 'Noor Haddad';
  world.membership(club, noor.userAccountId)!.isAdministrator = true;
  const { userAccountId: targetUserAccountId } = karim;
  const profile = { targetUserAccountId, addressId: member.addressId, addressBookId: 101 };
  const link = { guardianUserId: karim.userAccountId, dependantUserId: sami.userAccountId };
  const address = { acceptedById: 0, waitingData: { registered: 1 } };
  const ways = [
    () => ask(mother, 'deleteUserRelation', link),
    () => ask(mother, 'addUserRelation', { ...link, guardian: false, relationshipType: 'Uncle' }),
    () => ask(mother, 'updateProfile', { ...profile, updateFields: { address } } as never),
    () => ask(mother, 'deleteContact', { targetUserAccountId }),
  ];
  for (const remove of ways) {
    await expect(remove()).rejects.toThrow('about your own family');
  }
  expect(world.membership(club, karim.userAccountId)).toBe(member);
  expect(await findAccess(world, karim)).toEqual(everything);

  // If the club has removed him and knows why, she can’t let him in again, either.
  await ask(administrator, 'updateProfile', {
    ...profile,
    updateFields: { address: { notes: 'Has hit a boy' } },
  } as never);
  await ask(administrator, 'deleteContact', { targetUserAccountId });
  const { firstName, lastName, email } = karim;
  const invitation = completeRequest<Request<'inviteUser'>>('inviteUser', {
    firstName,
    lastName,
    email,
    isReturnConfirmed: true,
  });
  await expect(ask(mother, 'inviteUser', invitation)).rejects.toThrow('about your own family');
  await ask(administrator, 'inviteUser', invitation);
  expect(world.membership(club, targetUserAccountId)).toBeDefined();
});

it('lets the only administrator of a club remove the other parent of her child', async () => {
  const { world, ask, sami, noor, karim, accept } = setUp();
  await accept();
  world.membership(club, noor.userAccountId)!.isAdministrator = true;
  world.membership(club, world.personNamed(administrator).userAccountId)!.isAdministrator = false;
  const link = { guardianUserId: karim.userAccountId, dependantUserId: sami.userAccountId };
  await ask('Noor Haddad', 'deleteUserRelation', link);
  expect(await findAccess(world, karim)).toEqual([]);
});
