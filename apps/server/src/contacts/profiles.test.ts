/*
 * Checks who can change names, birthdays and email addresses, and whether a change reaches the
 * person’s own account or stays inside one club. Each test builds its own world with `setUp`,
 * sends requests as a named person and then looks at the account objects, which the server changes
 * in place. Several tests also write to the world directly, to reach a state without the requests
 * that would lead there. The steps within a test build on each other, so their order matters.
 */
import { expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { notificationsOf } from '../newsfeed/notifications';
import { createPass } from '../passes';
import { RequestDispatcher } from '../request-dispatcher';
import { requestSender } from '../testing/asking';
import { World } from '../world';

const [administrator, coach] = ['Gwenllian Prys-Abercrombie', 'Oluwaseun Adébáyò-Fairweather'];
const club = 'saltmarsh';

function setUp() {
  const world = new World();
  const ask = requestSender(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  // People are looked up by their current name at the moment of the call. After a change of name,
  // later calls have to use the new one, as with Leo, who becomes Leon.
  const change = (who: string, whose: string, updateFields: object, into = club) =>
    ask(
      who,
      'updateProfile',
      { addressId: 1, addressBookId: 1, targetUserAccountId: id(whose), updateFields },
      { club: into },
    );
  return { world, ask, id, change };
}

/** Creates a club that belongs to `owner`. The family has opened this club once. */
function trap(world: World, owner: number, family: number[]) {
  // Copies an existing club so that the new one has all the fields of a club. The three values
  // below replace those by which the two would otherwise be confused.
  world.clubs.set('trap', {
    ...world.clubs.get('tern')!,
    club: 'trap',
    dravoVoucherId: 900,
    addressBookId: 900,
  });
  world.joinClub('trap', owner, { isAdministrator: true, joined: Date.now() + 1 });
  for (const one of family) {
    // The owner is named as guardian of each family member, in this club’s membership alone.
    world.joinClub('trap', one, { namedGuardianIds: [owner], joined: Date.now() + 1 });
  }
}

it('keeps a manager’s changes to a family within the club, and still adds the parents to a child’s conversations', async () => {
  const { world, ask, id, change } = setUp();
  const sami = world.personNamed('Sami Haddad');
  // Copies the two values now, because `sami` is the live account and would change along with a
  // wrongly stored update.
  const own = { firstName: sami.firstName, dob: sami.dob };
  trap(world, id('Tomasz Quill'), [sami.userAccountId]);

  const grown = { firstName: 'Sam', dob: '01/02/1990' };
  for (const [who, into] of [
    [coach, club],
    ['Tomasz Quill', 'trap'],
  ] as const) {
    // The answer shows the manager’s version, while the account itself has to keep the family’s
    // name and birthday.
    const { contacts } = await change(who, 'Sami Haddad', grown, into);
    expect(contacts).toMatchObject([grown]);
    expect(sami).toMatchObject(own);
    const wish = { localId: 1, userAccountIds: [sami.userAccountId], title: 'x', image: '', labels: null };
    const { conversationId } = await ask(who, 'createConversation', { ...wish } as never, { club: into });
    const people = chatsOf(world)
      .all.get(conversationId)!
      .members.map(({ userAccountId }) => userAccountId);
    // With a birthday in 1990, Sami looks like an adult to this club. His mother must be added
    // nevertheless.
    expect(people).toContain(id('Noor Haddad'));
  }

  // The family’s own changes replace the managers’ and apply in all clubs.
  await change('Noor Haddad', 'Sami Haddad', { ...grown, firstName: 'Samir' });
  // Noor sends the same 1990 birthday that the coach has already entered, and the account keeps
  // its own. The new name is stored.
  expect(sami).toMatchObject({ ...own, firstName: 'Samir' });
  const nameIn = (place: string) => world.personIn(place, sami.userAccountId)?.firstName;
  expect([nameIn(club), nameIn('trap'), nameIn('brannocs')]).toEqual(['Samir', 'Samir', 'Samir']);
});

it('does not let a child change their own birthday to become an adult', async () => {
  const { world, change } = setUp();
  const sami = world.personNamed('Sami Haddad');
  const { dob } = sami;
  for (const older of ['01/02/1990', '0/0/0']) {
    await expect(change('Sami Haddad', 'Sami Haddad', { dob: older })).rejects.toThrow('parent');
  }
  expect(sami.dob).toBe(dob);
  // Sending the stored birthday again is no change, so it must not block the other fields of the
  // request.
  await change('Sami Haddad', 'Sami Haddad', { dob, occupation: 'Pupil' });
  expect(sami.occupation).toBe('Pupil');
  await change('Noor Haddad', 'Sami Haddad', { dob: '01/02/1990' });
  expect(sami.dob).toBe('01/02/1990');
});

it('tells the coach if a family makes its child younger or older, and the administrators if the coach is in this family', async () => {
  const { world, id, change } = setUp();
  const sami = world.personNamed('Sami Haddad');
  const dob = sami.dob!;
  // Replaces the digits at the end, which are the year: 01/02/2015 would become 01/02/2016.
  const younger = dob.replace(/\d+$/, (year) => `${Number(year) + 1}`);
  const newsOf = (name: string) =>
    notificationsOf(world)
      .visibleFor(id(name))
      .filter(({ dravoVoucher }) => dravoVoucher?.club === club)
      .flatMap(({ directMessage }) => directMessage?.message ?? [])
      .filter((message) => message.includes('date of birth'));
  const yearOf = (birthday: string) => birthday.split('/').at(-1);

  // None of these three changes may cause a message: an unchanged birthday, a correction by the
  // coach himself, and a new birthday for the mother, who is no child.
  await change('Noor Haddad', 'Sami Haddad', { dob, occupation: 'Pupil' });
  await change(coach, 'Sami Haddad', { dob: younger });
  await change('Noor Haddad', 'Noor Haddad', { dob: '01/02/1990' });
  expect(newsOf(coach)).toEqual([]);

  // The mother replaces what the coach has corrected.
  await change('Noor Haddad', 'Sami Haddad', { dob });
  // The text is read as a regular expression, so the dots after the years are escaped. It also
  // fixes the order: old year, new year, then who changed it.
  expect(newsOf(coach)).toEqual([
    expect.stringMatching(`Sami Haddad.*${yearOf(younger)}\\. Now.*${yearOf(dob)}\\..*Noor Haddad`),
  ]);
  // Sami may make himself a year younger, and the coach hears of this too.
  await change('Sami Haddad', 'Sami Haddad', { dob: younger });
  expect(newsOf(coach)).toHaveLength(2);
  expect(newsOf(administrator)).toEqual([]);

  // Makes the coach a guardian, and so part of the family. The next message goes to the
  // administrator, and the coach’s count stays at two.
  world.membership(club, sami.userAccountId)!.namedGuardianIds.push(id(coach));
  await change('Noor Haddad', 'Sami Haddad', { dob });
  expect(newsOf(coach)).toHaveLength(2);
  expect(newsOf(administrator)).toHaveLength(1);
});

it('does not let a mailed link change a birthday in other clubs', async () => {
  const { world, id } = setUp();
  const userHash = world.issuePass(createPass('registration', id('Noor Haddad'), club));
  const sami = { addressId: 1, addressBookId: 1, targetUserAccountId: id('Sami Haddad') };
  const fields = { ...sami, updateFields: { dob: '01/02/1990' } };
  const before = world.personNamed('Sami Haddad').dob;
  const answer = await new RequestDispatcher(world).answer({
    method: 'updateProfile',
    club,
    userHash,
    ...fields,
  });
  // The request has to succeed. Otherwise, a mere refusal would also leave the birthday unchanged
  // and the test would prove nothing.
  expect(JSON.parse(answer!).responseType).toBe('success');
  expect(world.personNamed('Sami Haddad').dob).toBe(before);
});

it('lets the club change the birthday of a child that it entered, until the child has a parent', async () => {
  const { world, ask, id, change } = setUp();
  const typed = { firstName: 'Leo', lastName: 'Vale', email: '', mobileNumber: '', dob: '01/02/1999' };
  const invite = { ...typed, contactLabelId: 0, clubRoleId: 0, delayInvite: true };
  const { contact } = await ask(administrator, 'inviteUser', invite);
  const leo = world.accounts.get(contact!.userAccountId)!;
  await change(administrator, 'Leo Vale', { firstName: 'Leon' });
  expect(leo.firstName).toBe('Leon');
  const relation = { guardianUserId: id('Noor Haddad'), dependantUserId: leo.userAccountId };
  await ask(administrator, 'addUserRelation', { ...relation, guardian: true, relationshipType: 'Mother' });
  // Counts back from the current year, so that Leon is a child whenever the test runs. In 2030,
  // the year would be 2021.
  const dob = `01/02/${new Date().getFullYear() - 9}`;
  await change(administrator, 'Leon Vale', { dob });
  // The same administrator could turn the adult of 1999 into a child, but can’t turn the child
  // back into an adult.
  await change(administrator, 'Leon Vale', { dob: '01/02/1999' });
  expect(leo.dob).toBe(dob);
});

it('lets a mother correct the birthday of a son whom only one club knows, until he signs in himself', async () => {
  const { world, ask, id, change } = setUp();
  const typed = { firstName: 'Leo', lastName: 'Vale', email: 'leo@people.example', dob: '01/02/2015' };
  const invite = { ...typed, mobileNumber: '', contactLabelId: 0, clubRoleId: 0, delayInvite: true };
  const { contact } = await ask(administrator, 'inviteUser', invite);
  const leo = world.accounts.get(contact!.userAccountId)!;
  const relation = { guardianUserId: id('Noor Haddad'), dependantUserId: leo.userAccountId };
  await ask(administrator, 'addUserRelation', { ...relation, guardian: true, relationshipType: 'Mother' });
  await change(administrator, 'Leo Vale', { dob: '01/02/1999' });
  expect(leo.dob).toBe('01/02/2015');
  await change('Noor Haddad', 'Leo Vale', { dob: '01/02/2000' });
  expect(leo.dob).toBe('01/02/2000');
  // Resets the birthday that the mother has just changed and marks Leo as registered. Her next
  // change then leaves his account as it is.
  Object.assign(leo, { dob: '01/02/2015', registered: Date.now() });
  await change('Noor Haddad', 'Leo Vale', { dob: '01/02/2001' });
  expect(leo.dob).toBe('01/02/2015');
});

it('asks members before their proven address changes, even if an administrator named himself as their father', async () => {
  const { world, ask, id, change } = setUp();
  const bo = world.personNamed('Bo Li');
  const { email } = bo;
  Object.assign(world.membership(club, id('Tomasz Quill'))!, { isAdministrator: true });
  const relation = { guardianUserId: id('Tomasz Quill'), dependantUserId: bo.userAccountId };
  await change('Tomasz Quill', 'Bo Li', { dob: '01/02/2015' });
  await ask('Tomasz Quill', 'addUserRelation', { ...relation, guardian: true, relationshipType: 'Father' });
  // Children who can sign in themselves also have to confirm a new address.
  for (const dob of [bo.dob, '01/02/2015']) {
    // The first round keeps the birthday Bo has, the second makes him a child in his own account
    // as well.
    Object.assign(bo, { dob });
    const profile = { firstName: 'Bo', lastName: 'Li', email: 'mine@people.example' };
    const wish = { ...profile, targetUserAccountId: bo.userAccountId };
    expect(await ask('Tomasz Quill', 'updateProfile', wish)).toMatchObject({ toConfirm: true });
    expect(bo.email).toBe(email);
    const question = world.outbox.letters.at(-1);
    // The question goes to the old address, whose owner has to agree before the new one counts.
    expect(question?.to).toBe(email);
    // Otherwise, they would think that the club wants it.
    expect(question?.text).toMatch(/^Tomasz Quill from Saltmarsh Athletic wants to change how /);
  }
});
