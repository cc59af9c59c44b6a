/*
 * Checks how a club deals with an adult who was removed and turns up again by registering, by
 * being entered by hand or as the guardian of a new child. Each test starts from a new world in
 * which the administrator has written a note about the man and then removed him. Actions go
 * through requests sent under a person's name, so the rights of that person decide the outcome.
 * The tests then compare the replies, or look straight into the world, where a refused request
 * must have changed nothing.
 */
import type { Method, Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { defaultRoles, directoryOf } from '../contacts/state';
import { requestSender } from '../testing/asking';
import { registrationPerson, sendRegistration } from '../testing/registration';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

// Whoever was removed comes back only through an administrator, who reads why they left.

const club = 'saltmarsh';
/**
 * These names have to belong to members of the club in a new world, because the helpers look
 * people up by name.
 */
const administrator = 'Gwenllian Prys-Abercrombie';
const coachOfChildren = 'Oluwaseun Adébáyò-Fairweather';
const managerOfMen = 'Mateusz Łuczak';
const notes = 'Must not work with children';
/**
 * This repeats the text thrown by `refuseToBringBack`. `toThrow` looks for it in the message, so a
 * request that fails for some other reason doesn't pass as this refusal.
 */
const refusal =
  'Somebody with this name or these contact details was removed from the club. Please ask an administrator to add this person.';

/** Removes Tomasz Quill from the club, after an administrator has made a note about him. */
async function setUp() {
  const world = new World();
  // Looked up before the removal, so that `registerAgain` can reuse his name, birthday and address
  // afterwards.
  const removedMan = world.personNamed('Tomasz Quill');
  const send = requestSender(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = <M extends Method>(name: string, method: M, fields: object) =>
    send(name, method, completeRequest(method, fields) as Request<M>);
  // Takes the first team that the person manages, and fails if there is none. That is why the
  // tests pass a coach here, not the administrator.
  const teamOf = (manager: string) =>
    world.membership(club, id(manager))!.roles.find(({ isManager }) => isManager)!.teamId;
  const targetUserAccountId = removedMan.userAccountId;
  // The note has to be written while he is still a member. The record kept at his removal then
  // carries it, and that record is what administrators are shown later.
  await ask(administrator, 'updateProfile', { targetUserAccountId, updateFields: { address: { notes } } });
  await ask(administrator, 'deleteContact', { targetUserAccountId });

  /** Registers the man again, with his account or a new one. Returns his account id. */
  const registerAgain = (registrationLabelIds: number[] = [], { withNewAccount = false } = {}) => {
    const { firstName, lastName, dob, email } = removedMan;
    // With his own account, he proves who he is with a fresh credential. With a new one, there is
    // only another address, so the club can recognise him just by his name and birthday.
    const account = withNewAccount
      ? { email: 'new@people.example' }
      : { email, userAccountId: targetUserAccountId, userHash: world.createCredential(targetUserAccountId) };
    const player = registrationPerson(firstName, lastName, dob ?? '', { ...account, registrationLabelIds });
    const { players } = sendRegistration(world, { registered: 'myself', players: [player], guardians: [] });
    return players[0]!.userAccountId;
  };
  // The value of `acceptedById` is the same whoever accepts. Only the sender of the request
  // differs, so the outcome depends on the sender's rights.
  const accept = (name: string, userAccountId: number) =>
    ask(name, 'updateProfile', {
      targetUserAccountId: userAccountId,
      updateFields: { address: { acceptedById: 1 } },
    });
  return { world, id, ask, teamOf, registerAgain, accept };
}

// The last column is the club's `waitingRoom` setting. In the third case it is off, so others
// would join at once, but he must still turn up among the waiting people.
it.each([
  ['with his account', { withNewAccount: false }, true],
  ['with a new account', { withNewAccount: true }, true],
  ['in a club that lets everybody else join at once', { withNewAccount: false }, false],
])('shows administrators why a man was removed if he registers again %s', async (_, options, waitingRoom) => {
  const { world, ask, registerAgain } = await setUp();
  world.clubs.get(club)!.registrationSettings = { waitingRoom };
  const userAccountId = registerAgain([], options);
  const { waitingUsers } = await ask(administrator, 'waitingUsers', {});
  const applicant = waitingUsers.find((member) => member.userAccountId === userAccountId);
  // `removedBefore` tells the administrator that he isn't new, and the old note has to have moved
  // to his new application, even if he came with another account.
  expect(applicant?.address).toMatchObject({ notes, removedBefore: expect.any(Number) });
});

it('lets only an administrator accept a removed man into a team of children', async () => {
  const { world, teamOf, registerAgain, accept } = await setUp();
  const userAccountId = registerAgain([teamOf(coachOfChildren)]);
  await expect(accept(coachOfChildren, userAccountId)).rejects.toThrow(refusal);
  // The refusal must leave him waiting. Otherwise he would be an accepted member, and `wasRemoved`
  // would no longer look at his former record.
  expect(world.membership(club, userAccountId)?.waiting).toBeDefined();
  await accept(administrator, userAccountId);
  expect(world.membership(club, userAccountId)?.waiting).toBeUndefined();
});

// Ben himself was never removed. The refusal comes from his guardian, who would return to the club
// along with him.
it('lets only an administrator accept the child of a removed man', async () => {
  const { world, teamOf, accept } = await setUp();
  const { userAccountId, firstName, lastName, email, dob } = world.personNamed('Tomasz Quill');
  const account = { email, userAccountId, userHash: world.createCredential(userAccountId) };
  // Somebody born on 1 January has had their birthday on every day of the year, so Ben is 11
  // whenever the test runs.
  const birthday = `01/01/${new Date().getFullYear() - 11}`;
  const registrationLabelIds = [teamOf(coachOfChildren)];
  const { players } = sendRegistration(world, {
    players: [registrationPerson('Ben', lastName, birthday, { registrationLabelIds })],
    guardians: [registrationPerson(firstName, lastName, dob ?? '', account)],
  });
  const childId = players[0]!.userAccountId;
  await expect(accept(coachOfChildren, childId)).rejects.toThrow(refusal);
  await accept(administrator, childId);
});

it('lets a manager accept him into a team of men, from where no coach can take him to the children', async () => {
  const { world, ask, teamOf, registerAgain, accept } = await setUp();
  const userAccountId = registerAgain([teamOf(managerOfMen)]);
  // This is allowed because the team consists mainly of adults. From now on he is an accepted
  // member, so `wasRemoved` relies on `isBackThroughCoach` and still returns true for him.
  await accept(managerOfMen, userAccountId);
  expect(world.membership(club, userAccountId)?.waiting).toBeUndefined();

  const { clubRoleId } = defaultRoles.find(({ name }) => name === 'Manager')!;
  const place = { targetUserId: userAccountId, contactLabelId: teamOf(coachOfChildren), clubRoleId };
  await expect(ask(coachOfChildren, 'labelUser', place)).rejects.toThrow(refusal);
  // The administrator may do what the coach was just refused, with the same request.
  await ask(administrator, 'labelUser', place);
  // Now that he is on the team, the coach can change his role.
  const { clubRoleId: newRoleId } = defaultRoles.find(({ isPlayer }) => isPlayer)!;
  await ask(coachOfChildren, 'labelUser', { ...place, clubRoleId: newRoleId });
});

// The first case matches only by address, the second only by name, and the third by address
// although the first name is another one. Differences between capital and small letters must not
// hide a match.
it.each([
  ['with his address', { firstName: 'Tom', lastName: '', email: 'tomasz@club.example' }],
  ['with a new address', { firstName: 'tomasz', lastName: 'Quill', email: 'new@people.example' }],
  ['with his address for a child', { firstName: 'Ben', lastName: 'Quill', email: 'TOMASZ@club.example' }],
])('lets only administrators and managers of adults enter him again, %s', async (_, person) => {
  const { world, ask, teamOf } = await setUp();
  const { clubRoleId } = defaultRoles.find(({ name }) => name === 'Manager')!;
  // `manager` says whose team he is entered into, which lets the administrator use the coach's
  // team. The return is confirmed from the start, as she would otherwise get the notes as a reply
  // and no contact.
  const enter = (name: string, manager = name) =>
    ask(name, 'inviteUser', {
      ...person,
      clubRoleId,
      contactLabelId: teamOf(manager),
      isReturnConfirmed: true,
    });
  const before = world.members(club).length;
  await expect(enter(coachOfChildren)).rejects.toThrow(refusal);
  // Nobody may be left behind in the club by a refused invitation.
  expect(world.members(club)).toHaveLength(before);

  const { contact } = await enter(managerOfMen);
  const place = { targetUserId: contact!.userAccountId, contactLabelId: teamOf(coachOfChildren), clubRoleId };
  await expect(ask(coachOfChildren, 'labelUser', place)).rejects.toThrow(refusal);
  // Removes him again, so that the administrator also starts with somebody who isn't a member.
  await ask(administrator, 'deleteContact', { targetUserAccountId: contact!.userAccountId });
  expect((await enter(administrator, coachOfChildren)).contact).toBeDefined();
});

it('shows an administrator the notes about him before she can enter him again, and keeps them once', async () => {
  const { ask } = await setUp();
  const person = { firstName: 'Tomasz', lastName: 'Quill', email: 'tomasz@club.example' };
  const request = { ...person, address: { notes: 'Plays on Fridays' } };
  // Without the confirmation, the reply has the notes and no contact, so nobody has been entered
  // yet.
  expect(await ask(administrator, 'inviteUser', request)).toEqual({
    removedAdult: { name: 'Tomasz Quill', notes },
  });
  const { contact } = await ask(administrator, 'inviteUser', { ...request, isReturnConfirmed: true });
  const bothNotes = `${notes}\nPlays on Fridays`;
  expect(contact?.address.notes).toBe(bothNotes);

  // Next season, she imports the same list again, and later one with another note.
  for (const [newNotes, expectedNotes] of [
    ['Plays on Fridays', bothNotes],
    ['Plays', `${bothNotes}\nPlays`],
  ]) {
    await ask(administrator, 'deleteContact', { targetUserAccountId: contact!.userAccountId });
    const newRequest = { ...request, address: { notes: newNotes }, isReturnConfirmed: true };
    const reply = await ask(administrator, 'inviteUser', newRequest);
    // Notes are compared as whole lines. "Plays on Fridays" is there already and isn't added
    // again, but "Plays" is only a part of that line, so it becomes a third one.
    expect(reply.contact?.address.notes).toBe(expectedNotes);
  }
});

it.each([
  ['with a birthday', true],
  ['without a birthday', false],
])('lets a coach enter new people, and former players who are children, %s', async (_, hasBirthday) => {
  const { world, ask, id, teamOf } = await setUp();
  const { clubRoleId } = defaultRoles.find(({ isPlayer }) => isPlayer)!;
  const sami = world.personNamed('Sami Haddad');
  // Has to happen before the removal and before `dob` is read below. Without a birthday, only a
  // guardian in the former record can show that he was a child.
  if (!hasBirthday) {
    sami.dob = '';
  }
  await ask(administrator, 'deleteContact', { targetUserAccountId: id('Sami Haddad') });
  for (const { firstName, lastName, dob } of [sami, { firstName: 'Nia', lastName: 'Okafor', dob: '' }]) {
    const person = {
      firstName,
      lastName,
      dob,
      email: '',
      contactLabelId: teamOf(coachOfChildren),
      clubRoleId,
    };
    expect((await ask(coachOfChildren, 'inviteUser', person)).contact).toBeDefined();
  }
});

it('lets a coach enter a boy with the name of a removed man whose birthday the club doesn’t know', async () => {
  const { world, ask, teamOf } = await setUp();
  const { firstName, lastName } = world.personNamed('Tomasz Quill');
  // With no birthday in the record, `isSamePerson` can't tell namesakes apart by their age.
  for (const record of directoryOf(world).formerMembers.get(club)!.values()) {
    record.dob = '';
  }
  const place = {
    contactLabelId: teamOf(coachOfChildren),
    clubRoleId: defaultRoles.find(({ isPlayer }) => isPlayer)!.clubRoleId,
  };
  const enter = (dob: string) =>
    ask(coachOfChildren, 'inviteUser', { firstName, lastName, dob, email: '', ...place });
  // An adult of this name could be the removed man, so the coach is refused. For an 11-year-old,
  // `findRemovedAdults` ignores namesakes, and the same request succeeds.
  await expect(enter('01/01/1980')).rejects.toThrow(refusal);
  expect((await enter(`01/01/${new Date().getFullYear() - 11}`)).contact).toBeDefined();
});
