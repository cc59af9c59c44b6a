/*
 * Posts registration forms to the handlers from `joinPaths` and checks what they leave behind in a
 * `World`. `person` builds one entry of a form, and `setUp` returns `save`, which sends a form and
 * hands back the reply. The tests then read accounts, memberships, contacts, letters and
 * notifications from that same world. The first argument of `save` identifies the form: the same
 * one sent again changes what it saved before, while a new one has to find known people by other
 * means. Existing accounts are claimed with a `userHash`, or for a child through a guardian’s, so
 * many tests first take ids and hashes from an earlier reply. Steps within a test build on each
 * other and can’t be reordered freely.
 */
import { localCaptchaToken } from '@common/captcha-token';
import { countries } from '@common/countries';
import type {
  RegistrationPerson,
  RegistrationSaveResult,
  TeamRegistrationData,
} from '@common/wire/registration';
import { describe, expect, it } from 'vitest';
import { removeFromClub } from '../contacts/leaving-club';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { PathRequest } from '../handlers';
import { recipientsOf } from '../letters';
import { notificationsOf } from '../newsfeed/notifications';
import { findOrCreateConfirmedAccount } from '../sign-up/accounts';
import { actionsAndAttributesOf } from '../sign-up/marks';
import { requestSender } from '../testing/asking';
import { type Account, World } from '../world';
import { joinPaths } from './join';

/**
 * The blank base of each address. `person` copies it before it adds the fields of a test, so the
 * tests can share this object without changing it.
 */
const emptyAddress = {
  addressBookId: 101,
  address1: '',
  address2: '',
  city: '',
  postCode: '',
  state: '',
  occupation: '',
};
/**
 * Builds a form entry in which a test names just the fields that matter to it. `address` is taken
 * out of the overrides and merged field by field. If it stayed in `more`, the last spread would
 * replace the whole address: with `{ address: { city: 'Talavera' } }`, `postCode` would be missing
 * instead of blank. A `lastName` in `more` replaces Ruiz, but `fullName` stays as built here.
 */
const person = (
  firstName: string,
  email: string,
  { address, ...more }: Partial<RegistrationPerson> = {},
): RegistrationPerson => ({
  firstName,
  lastName: 'Ruiz',
  fullName: `${firstName} Ruiz`,
  email,
  gender: '',
  dateOfBirth: '',
  mobileObj: {},
  mobileNumber: '',
  countryName: '',
  countryId: 0,
  registrationLabelIds: [],
  address: { ...emptyAddress, ...address },
  ...more,
});

/**
 * Each call creates its own world, so accounts and letters of one test can’t reach another. The
 * handlers are bound to that world, which is why checks have to use the `world` returned here.
 */
function setUp() {
  const world = new World();
  const paths = joinPaths(world);
  // The family travels as a JSON string inside a form field, as the handler expects it, so
  // properties that are undefined disappear on the way. `userId` is 0 because nobody is signed in:
  // whoever claims an account has to prove it within the form. The call is synchronous, so a
  // refusal reaches `toThrow` directly.
  const save = (uuid: string, players: object[], guardians: object[] = [], club = 'saltmarsh') =>
    paths['POST /brivel/Club/SaveRegistration.do']?.({
      fields: {
        registration: JSON.stringify({ uuid, club, players, guardians }),
        recaptchaToken: localCaptchaToken('SaveRegistration'),
      },
      userId: 0,
    } as unknown as PathRequest) as RegistrationSaveResult;
  return { world, paths, save };
}

// Covers a form that is resent unchanged, for example because the first reply got lost.
it('adds a family to the waiting room only once, however often the form is sent', () => {
  const { world, save } = setUp();
  const family = [[person('Leo', '')], [person('Ana', 'ana@people.example')]] as const;
  const reply = save('one', [...family[0]], [...family[1]]);
  // Counted after the first save, so the comparison below measures what the second one adds.
  const after = world.members('saltmarsh').length;
  // The whole reply has to be equal, including the ids and the hash, so that the sender can carry
  // on with either of the two.
  expect(save('one', [...family[0]], [...family[1]])).toEqual(reply);

  expect(world.members('saltmarsh')).toHaveLength(after);
  const [child] = reply.players;
  const member = world.membership('saltmarsh', child!.userAccountId);
  expect(member?.waiting).toBeDefined();
  expect(member?.guardianIds).toEqual([reply.userAccountId]);
  // The ids at the top level of the reply belong to the guardian and not to the child, because the
  // guardian is the one who continues with the account.
  expect(world.ownerOf(reply.userHash)).toBe(reply.userAccountId);
});

it('records that new members have completed their profile in the form, since they are not signed in yet', () => {
  const { world, save } = setUp();
  // Ana’s form states a gender and Leo’s doesn’t. Both leave the birthday blank, so that field
  // can’t be what decides here.
  const ana = save('one', [person('Ana', 'ana@people.example', { gender: 'FEMALE' })]);
  const leo = save('two', [person('Leo', 'leo@people.example')]);
  const { actions } = actionsAndAttributesOf(world);
  // `!!` treats a person without any recorded actions like one who merely lacks this action. Both
  // count as not completed.
  expect([ana, leo].map((one) => !!actions.get(one.userAccountId)?.has('hasCompletedProfile'))).toEqual([
    true,
    false,
  ]);
});

it('registers nobody twice if a form is sent again with changes, and keeps everyone who was saved first', () => {
  const { world, save } = setUp();
  // The guardian’s address is misspelt on purpose (`peple`). The second form corrects it, which
  // has to change her account instead of creating another.
  const first = save('one', [person('Leo', ''), person('Kofi', '')], [person('Ana', 'ana@peple.example')]);
  const ana = person('Ana', 'ana@people.example');
  // Mia stands in Kofi’s place, and Léo in Leo’s. Léo has to keep the account of Leo, while Mia
  // needs a new one, so the place in the list can’t be the sole criterion.
  const { players, userAccountId } = save('one', [person('Léo', ''), person('Mia', '')], [ana]);
  // Collects everyone with the surname Ruiz, which `person` gives by default, and so leaves out
  // the other members of the club. The result keeps the order of the member list, where the
  // guardian is expected before the children.
  const family = world.members('saltmarsh').flatMap((member) => {
    const { lastName, firstName, email } = world.accounts.get(member.userAccountId)!;
    return lastName === 'Ruiz' ? [[member.userAccountId, firstName, email]] : [];
  });
  const [leo, kofi] = first.players.map((player) => player.userAccountId);
  const mia = players[1]?.userAccountId;
  expect([userAccountId, players[0]?.userAccountId]).toEqual([first.userAccountId, leo]);
  expect(family).toEqual([
    [userAccountId, 'Ana', 'ana@people.example'],
    [leo, 'Léo', ''],
    [kofi, 'Kofi', ''],
    [mia, 'Mia', ''],
  ]);
  // Ana has since proved that the address is hers, so an older form can no longer change her account.
  findOrCreateConfirmedAccount(world, ana.email);
  expect(() => save('one', [person('Leo', '')], [ana])).toThrow('already an account');
});

it('lets a mother register after she entered the birthday of her child for herself', () => {
  const { world, save } = setUp();
  // Gives a date early in the year, so that the age is the given number for nearly the whole year.
  // During the first weeks it can be one less, which doesn’t matter for 9 or 40.
  const bornYearsAgo = (years: number) => ({ dateOfBirth: `1/2/${new Date().getFullYear() - years}` });
  const leo = person('Leo', '', bornYearsAgo(9));
  const register = (age: number) =>
    save('one', [leo], [person('Ana', 'ana@people.example', bornYearsAgo(age))]);
  expect(() => register(9)).toThrow('Only an adult');

  // Uses the same form id as the refused attempt. The birthday checked below must be the second
  // one, so the refused form may not leave its data behind.
  const { userAccountId } = register(40);
  expect(world.accounts.get(userAccountId)?.dob).toBe(bornYearsAgo(40).dateOfBirth);
});

// Recognition depends on two things together: the proven account of the parent, and the child’s
// name and birthday. The steps below change one of them at a time.
it('recognises a child whom a parent registers again, and shows that the child is in the waiting room', () => {
  const { world, save } = setUp();
  const birthday = `1/2/${new Date().getFullYear() - 9}`;
  const leo = person('Leo', '', { dateOfBirth: birthday });
  const first = save('one', [leo], [person('Ana', 'ana@people.example')]);
  const { userAccountId, userHash } = first;
  const ana = person('Ana', 'ana@people.example', { userAccountId, userHash });
  // A random id makes each call a new form. Otherwise the server could find the child by the form
  // and not by the details.
  const again = (more: object) => save(crypto.randomUUID(), [{ ...leo, ...more }], [ana]).players[0]!;

  // The name differs in case and has a leading space, but still means the same child. The reply
  // has to repeat the first one, except that `waiting` must be true whatever the first reply said.
  expect(again({ firstName: ' leo' })).toEqual({ ...first.players[0], waiting: true });
  // The same name with a birthday two years later is another child, such as a cousin, and gets its
  // own account.
  expect(again({ dateOfBirth: `1/2/${new Date().getFullYear() - 7}` }).userAccountId).not.toBe(
    first.players[0]?.userAccountId,
  );
  // Eve enters exactly the same child but isn’t the parent who registered him. She gets a separate
  // account, so matching details alone don’t lead to an existing child.
  const stranger = save('other', [leo], [person('Eve', 'eve@people.example')]);
  expect(stranger.players[0]?.userAccountId).not.toBe(first.players[0]?.userAccountId);
  // Clearing the mark has the effect of accepting the mother into the club. From then on the reply
  // has to report her as a contact.
  world.membership('saltmarsh', userAccountId)!.waiting = undefined;
  expect(save('last', [leo], [ana]).guardians[0]?.contactAccount).toBe(true);
});

it('recognises a child who left the club with a parent and comes back, and still respects what the parents refused', () => {
  const { world, save } = setUp();
  const club = 'saltmarsh';
  const leo = person('Leo', '', { dateOfBirth: `1/2/${new Date().getFullYear() - 9}` });
  const parents = [person('Ana', 'ana@people.example'), person('Pablo', 'pablo@people.example')];
  const first = save('one', [leo], parents);
  const childId = first.players[0]!.userAccountId;
  const [ana] = first.guardians;
  // Looks the person up anew at each call, because the contact is needed before they leave and
  // again after they have come back.
  const contactOf = (id: number) => new Contacts(world, club).find(id)!;
  const { addresses } = directoryOf(world);
  // Stored under the address id before the child leaves. The check near the end shows that this
  // refusal is still in force after the return.
  addresses.set(contactOf(childId).address.addressId, { photoPermission: false });
  // Only the child and Ana leave. Pablo stays a member, which makes it meaningful that the child
  // comes back without him as guardian.
  for (const id of [childId, ana!.userAccountId]) {
    removeFromClub({ world, club }, contactOf(id));
  }

  const { userAccountId, userHash } = ana!;
  // The stranger registers first, while the child’s old account is without a membership. That is
  // when it could most easily be handed to the wrong family.
  const stranger = save('two', [leo], [person('Eve', 'eve@people.example')]);
  const again = save('three', [leo], [person('Ana', 'ana@people.example', { userAccountId, userHash })]);
  expect(stranger.players[0]?.userAccountId).not.toBe(childId);
  expect(again.players[0]?.userAccountId).toBe(childId);
  expect(contactOf(childId).address.photoPermission).toBe(false);
  // The mother hasn’t named the father this time. She may have a reason.
  expect(world.membership(club, childId)?.guardianIds).toEqual([userAccountId]);
});

it('puts declined people back into the waiting room when they register again', () => {
  const { world, save } = setUp();
  const ana = person('Ana', 'ana@people.example');
  const { players, userAccountId, userHash } = save('one', [person('Leo', '')], [ana]);
  const { addresses } = directoryOf(world);
  const ids = [userAccountId, players[0]!.userAccountId];
  // Writes the refusal straight into the address data, as if administrator 9 had declined both
  // people. The message is there to show which parts outlast a new registration.
  for (const id of ids) {
    const { addressId } = world.membership('saltmarsh', id)!;
    const waitingData = { message: 'Hello', declinedById: 9, declined: 1 };
    addresses.set(addressId, { ...addresses.get(addressId), waitingData });
  }
  // Leo’s entry has his id but no hash. Ana’s proof in the same form speaks for him.
  const leo = person('Leo', '', { userAccountId: ids[1] });
  save('two', [leo], [person('Ana', 'ana@people.example', { userAccountId, userHash })]);
  const waiting = ids.map((id) => new Contacts(world, 'saltmarsh').find(id)?.address.waitingData);
  // This also ensures that both people still have waiting data. Without it, the next check would
  // pass even if the data were gone, since `some` finds nothing in undefined entries.
  expect(waiting).toMatchObject([{ message: 'Hello' }, { message: 'Hello' }]);
  expect(waiting.some((data) => data?.declinedById)).toBe(false);
});

it('asks only for the new team if a child was declined and is registered for another one', () => {
  const { world, save } = setUp();
  // Restricted to the kind `team`, since `teamsOf` also returns groups of other kinds.
  const [firstTeam, otherTeam] = world.teamsOf('saltmarsh').filter(({ kind }) => kind === 'team');
  const leo = (team = firstTeam) => person('Leo', '', { registrationLabelIds: [team!.teamId] });
  const { players, userAccountId, userHash } = save('one', [leo()], [person('Ana', 'ana@people.example')]);
  // These membership objects are fetched before the second form and read after it, so the checks
  // depend on the server changing them in place.
  const family = [players[0]!.userAccountId, userAccountId].map((id) => world.membership('saltmarsh', id)!);
  for (const { addressId } of family) {
    directoryOf(world).addresses.set(addressId, {
      waitingData: { message: '', declinedById: 9, declined: 1, groupToJoin: firstTeam?.teamId },
    });
  }
  save('two', [leo(otherTeam)], [person('Ana', 'ana@people.example', { userAccountId, userHash })]);
  const [child, mother] = family;
  // One entry is expected, not two: the new choice replaces the declined one instead of being
  // added to it. The same holds for the mother, who chose no team herself and follows her child.
  expect(child?.roles.map(({ teamId }) => teamId)).toEqual([otherTeam?.teamId]);
  const { waitingData } = new Contacts(world, 'saltmarsh').contactOf(child!).address;
  expect(waitingData?.groupToJoin).toBe(otherTeam?.teamId);
  expect(mother?.roles.map(({ teamId }) => teamId)).toEqual([otherTeam?.teamId]);
});

it('does not accept a child as the guardian of another child', () => {
  const { world, save } = setUp();
  const { userAccountId, email } = world.personNamed('Sami Haddad');
  // Sami’s credential is genuine, so the refusal can’t be due to a missing proof. His age is what
  // rules him out as a guardian.
  const sami = person('Sami', email, { userAccountId, userHash: world.createCredential(userAccountId) });
  expect(() => save('one', [person('Leo', '')], [sami])).toThrow('adult');
});

it('moves a child’s e-mail address to the mother’s new account, and keeps the child’s own account', () => {
  const { world, save } = setUp();
  // The child’s account holds the address that the mother is about to enter for herself. As an
  // address identifies one account, hers can’t be created until his gives it up.
  const leo = world.addAccount({ firstName: 'Leo', lastName: 'Ruiz', email: 'ana@people.example' });
  world.joinClub('saltmarsh', leo.userAccountId);
  const [ana, birthday] = [person('Ana', 'ana@people.example'), `1/2/${new Date().getFullYear() - 9}`];
  const { userAccountId } = leo;
  const child = (userHash: string) => person('Leo', '', { userAccountId, userHash, dateOfBirth: birthday });
  // Knowing the child’s id isn’t enough to take the address away from his account. Without a valid
  // hash, the form ends like any other that uses a taken address.
  expect(() => save('one', [child('guess')], [ana])).toThrow(/already an account/);

  const reply = save('two', [child(world.createCredential(userAccountId))], [ana]);
  expect(reply.players[0]?.userAccountId).toBe(userAccountId);
  // Both sides are checked together, because the address must neither be lost nor remain on two
  // accounts.
  expect([leo.email, world.accounts.get(reply.userAccountId)?.email]).toEqual(['', 'ana@people.example']);
  expect(world.membership('saltmarsh', userAccountId)?.guardianIds).toEqual([reply.userAccountId]);
  // The club has already accepted the child and writes to that address.
  expect(reply.guardians[0]?.waiting).toBe(false);
});

it('saves the family’s address for each of its members', () => {
  const { world, save } = setUp();
  const address = { address1: 'Calle Mayor, 12', city: 'Talavera', postCode: '45600' };
  // The cast is needed because the address is incomplete. `person` fills in its remaining fields.
  const there = { address, countryId: 1207 } as Partial<RegistrationPerson>;
  const { players, userAccountId } = save(
    'one',
    [person('Leo', '', there)],
    [person('Ana', 'ana@people.example', there)],
  );
  const contacts = new Contacts(world, 'saltmarsh');
  for (const id of [players[0]!.userAccountId, userAccountId]) {
    expect(contacts.find(id)?.address).toMatchObject(address);
    // The form sends the id of a country, but the account stores its name. The expected name comes
    // from the shared table, so this test doesn’t depend on its spelling.
    expect(world.accounts.get(id)?.countryName).toBe(countries.find((country) => country.id === 1207)?.name);
  }
});

it('gives nobody access to another person’s account by its e-mail address', () => {
  const { world, save } = setUp();
  const { userAccountId, email } = world.personNamed('Wren Ito');
  // There are two different refusals. An entry without any proof learns that the account exists,
  // while an id with a wrong hash is asked to confirm first.
  expect(() => save('one', [person('Wren', email)])).toThrow(/already an account/);
  expect(() => save('two', [person('Wren', email, { userAccountId, userHash: 'guess' })])).toThrow(
    /confirm first/,
  );
  const userHash = world.sharedCredentialOf(userAccountId);
  // With the right hash, the same entry is accepted, and the hash in the reply opens Wren’s
  // account and no other.
  const { userHash: given } = save('three', [person('Wren', email, { userAccountId, userHash })]);
  expect(world.ownerOf(given)).toBe(userAccountId);
});

it('restores a returning member’s account with their new surname, address and number', () => {
  const { world, save } = setUp();
  const { userAccountId, email } = world.personNamed('Wren Ito');
  // Ends the membership but not the account, so the form below has to find the account by its id
  // and hash.
  world.leaveClub('saltmarsh', userAccountId);
  const address = { address1: '2 New Lane', postCode: 'CM1 1AA' };
  const newDetails = {
    mobileNumber: '+447911123456',
    address,
    userAccountId,
    userHash: world.createCredential(userAccountId),
  };
  save('one', [person('Wren', 'wren@new.example', newDetails as Partial<RegistrationPerson>)]);

  const wren = world.accounts.get(userAccountId)!;
  // The surname Ruiz comes from the default in `person`. It replaces the old one because the hash
  // proves that Wren herself sent the form.
  expect(wren).toMatchObject({ lastName: 'Ruiz', mobiles: [{ number: '+447911123456' }] });
  expect(new Contacts(world, 'saltmarsh').find(userAccountId)?.address).toMatchObject(address);
  // The new e-mail address is used only after the member has confirmed it.
  expect(wren.email).toBe(email);
  // The letter goes to the new address while the account still has the old one, so a mistyped
  // address can’t lock Wren out.
  expect(world.outbox.letters.some(({ to }) => to === 'wren@new.example')).toBe(true);
});

it('replaces what the club entered about an invited member with what the member registers', () => {
  const { world, save } = setUp();
  const ana = findOrCreateConfirmedAccount(world, 'ana@people.example');
  Object.assign(ana, { firstName: 'Ana', lastName: 'Ruiz', dob: '12/06/1990' });
  const { userAccountId } = ana;
  // The surname Marsh exists solely in the club’s copy of the details, while the account says
  // Ruiz. The surname found at the end therefore tells which of the two is in use.
  world.joinClub('saltmarsh', userAccountId, {
    detailsTypedByClub: { ...ana, lastName: 'Marsh', registered: -1 },
  });
  const userHash = world.createCredential(userAccountId);
  const mobileNumber = '+447700900999';
  save('one', [person('Ana', 'ana@people.example', { userAccountId, userHash, mobileNumber })]);
  expect(world.personIn('saltmarsh', userAccountId)).toMatchObject({
    lastName: 'Ruiz',
    mobiles: [{ number: mobileNumber }],
  });
});

it('makes children active at once, even if other new members start as inactive', () => {
  const { world, save } = setUp();
  // Leo has no birthday in the form below. He counts as a child because he is registered together
  // with a guardian.
  world.clubs.get('saltmarsh')!.registrationSettings = { newMembersInactive: true };
  const { players, guardians } = save('one', [person('Leo', '')], [person('Ana', 'ana@people.example')]);
  const isInactive = [...players, ...guardians].map(({ userAccountId }) => {
    // The mark is read from the address data of each membership. Someone without such data counts
    // as active.
    const { addressId } = world.membership('saltmarsh', userAccountId)!;
    return !!directoryOf(world).addresses.get(addressId)?.inactive;
  });
  expect(isInactive).toEqual([false, true]);
});

it('gives nobody access to an account that the club entered', () => {
  const { world, save } = setUp();
  const entered = world.addAccount({ firstName: 'Ana', lastName: 'Ruiz', email: 'ana@people.example' });
  // -1 marks an account whose owner has never registered. It is protected like any other, since
  // knowing the address doesn’t prove that Ana sent the form.
  entered.registered = -1;
  world.joinClub('saltmarsh', entered.userAccountId);
  expect(() => save('one', [person('Ana', 'ana@people.example')])).toThrow(/already an account/);
});

it('adds a child’s existing account only together with the child’s parent', () => {
  const { world, save } = setUp();
  const noor = world.personNamed('Noor Haddad');
  const { userAccountId } = world.personNamed('Sami Haddad');
  const child = person('Sami', '', { userAccountId });
  // Ana has no connection to Sami, and the form has no hash for him. It isn’t refused, but the
  // child gets a new account, so the existing one stays untouched.
  const [other] = save('one', [child], [person('Ana', 'ana@people.example')]).players;
  expect(other?.userAccountId).not.toBe(userAccountId);
  // A wrong hash is treated differently from a missing one: the form is refused instead of
  // creating another account.
  expect(() => save('guess', [{ ...child, userHash: 'guess' }])).toThrow(/confirm first/);
  // The child’s entry is the same as in the first attempt. The added proof of his mother’s account
  // is what makes the difference.
  const proof = { userAccountId: noor.userAccountId, userHash: world.sharedCredentialOf(noor.userAccountId) };
  expect(save('two', [child], [person('Noor', noor.email, proof)]).players[0]?.userAccountId).toBe(
    userAccountId,
  );
});

// These tests settle which account a child ends up with. It depends on which clubs name the
// guardian, on whether the child’s account has an e-mail address, and on whose hashes the form
// contains.
describe('a child', () => {
  const dateOfBirth = '01/02/2015';
  /** Sets up a child whose two guardians are named by only one club, and forms for three clubs. */
  function setUpChild(account: Partial<Account> = {}) {
    const { world, paths, save } = setUp();
    // Describes an account that nobody has signed in to. `account` is spread after it, so a test
    // can give the child an e-mail address or remove the birthday.
    const neverUsed = { email: '', dob: dateOfBirth, registered: -1, lastActive: -1 };
    const child = world.addAccount({ firstName: 'Leo', lastName: 'Ruiz', ...neverUsed, ...account });
    const proofOf = (name: string) => {
      const { userAccountId } = world.personNamed(name);
      return { userAccountId, userHash: world.sharedCredentialOf(userAccountId) };
    };
    const [wren, bo] = [proofOf('Wren Ito'), proofOf('Bo Li')];
    const member = world.joinClub('saltmarsh', child.userAccountId, {
      namedGuardianIds: [wren.userAccountId, bo.userAccountId],
    });
    const { userAccountId } = child;
    // Contains the child’s id but no hash. A test that wants to prove the child’s own account adds
    // `userHash` through `more`.
    const leo = person('Leo', '', { userAccountId, dateOfBirth, email: child.email });
    // The form id combines club and parent, so each such pair is a form of its own. The parent is
    // entered as Ana without an e-mail address, whoever the proof belongs to, so the server has to
    // go by the proof and not by the name.
    const registerIn = (club: string, parent: typeof wren, more: object = {}) =>
      save(`${club} ${parent.userAccountId}`, [{ ...leo, ...more }], [person('Ana', '', parent)], club)
        .players[0]!.userAccountId;
    return { world, paths, child, member, wren, bo, registerIn, proofOf };
  }

  it('keeps its account in the club that named its guardians, and that club tells other clubs nothing', () => {
    const { child, member, wren, registerIn } = setUpChild({ email: 'leo@people.example' });
    expect(registerIn('saltmarsh', wren, { mobileNumber: '+447700900444' })).toBe(child.userAccountId);
    // The phone number from the form isn’t written to the shared account, and no parent is
    // recorded there, since other clubs would see both. Bo also remains a guardian although the
    // form didn’t mention him.
    expect([child.mobiles, child.parentIds, member.guardianIds.length]).toEqual([[], undefined, 2]);
  });

  it('gets a new account in another club if only one club names the guardian, unless the form has the child’s own code', () => {
    const { world, child, wren, registerIn } = setUpChild({ email: 'leo@people.example' });
    const other = registerIn('tern', wren);
    expect(other).not.toBe(child.userAccountId);
    // The new account has no e-mail address, because the original one keeps it. Wren is recorded
    // as the parent of the new account right away.
    expect(world.accounts.get(other)).toMatchObject({ email: '', parentIds: [wren.userAccountId] });
    expect(world.parentIdsOf(child.userAccountId)).toEqual([]);
    // With the child’s own hash, the word of a single club is no longer needed. This step comes
    // last because it links Wren to the original account.
    expect(registerIn('hollowood', wren, { userHash: world.sharedCredentialOf(child.userAccountId) })).toBe(
      child.userAccountId,
    );
    expect(world.parentIdsOf(child.userAccountId)).toEqual([wren.userAccountId]);
  });

  it('keeps its account if only one club knows it and a guardian from there brings it to another club', () => {
    // Unlike in the test above, the child has no e-mail address here, so nobody else could be
    // using the account.
    const { world, child, wren, bo, registerIn } = setUpChild();
    expect(registerIn('tern', wren, { mobileNumber: '+447700900444' })).toBe(child.userAccountId);
    expect(world.parentIdsOf(child.userAccountId)).toEqual([wren.userAccountId]);
    expect(registerIn('hollowood', wren)).toBe(child.userAccountId);
    // The same club named Bo as guardian too, but by now the child belongs to more than one club
    // and Wren is recorded as the parent. The order matters: Bo has to come after her.
    expect(registerIn('brannocs', bo)).not.toBe(child.userAccountId);
  });

  it('gets the birthday that a guardian enters if the club has none', () => {
    const { world, child, wren, registerIn } = setUpChild({ dob: '', email: 'leo@people.example' });
    registerIn('saltmarsh', wren);
    expect(world.personIn('saltmarsh', child.userAccountId)?.dob).toBe(dateOfBirth);
  });

  it('keeps its account if two clubs name the same guardian, but not for a guardian who only named himself', () => {
    const { world, child, wren, registerIn, proofOf } = setUpChild({ email: 'leo@people.example' });
    const founder = proofOf('Tomasz Quill');
    // In the first round, Tomasz is named by the club `tern` alone, which he could have arranged
    // himself. In the second, `hollowood` names Wren, whom `saltmarsh` already named, so two clubs
    // agree. The expected result is therefore false, then true.
    const found = [founder, wren].map((guardian, place) => {
      const club = ['tern', 'hollowood'][place]!;
      const guardianIds = [guardian.userAccountId];
      world.joinClub(club, guardian.userAccountId);
      world.joinClub(club, child.userAccountId, {
        detailsTypedByClub: { ...child, dob: '' },
        namedGuardianIds: guardianIds,
      });
      return registerIn(club, guardian) === child.userAccountId;
    });
    expect(found).toEqual([false, true]);
    // Once the guardian has registered the child, the details that this club had typed give way to
    // the account’s own.
    expect(world.membership('hollowood', child.userAccountId)?.detailsTypedByClub).toBeUndefined();
  });

  it('keeps the birthday that only the second club entered when a guardian named by both clubs opens that club', async () => {
    const { world, child, wren } = setUpChild({ dob: '' });
    const guardianIds = [wren.userAccountId];
    // The birthday exists only in these typed details. If they were dropped without first copying
    // it, it would be lost.
    const entered = { ...child, dob: dateOfBirth };
    const member = world.joinClub('tern', child.userAccountId, {
      detailsTypedByClub: entered,
      namedGuardianIds: guardianIds,
    });
    const opened = { syncTimestamp: -1, timezoneOffset: 0 } as const;
    // Opening the club means loading its address book. No form is sent in this test, so this
    // request alone has to bring about the change.
    await requestSender(world)('Wren Ito', 'syncAddressBook', opened, { club: 'tern' });
    expect([member.detailsTypedByClub, world.personIn('tern', child.userAccountId)?.dob]).toEqual([
      undefined,
      dateOfBirth,
    ]);
  });

  it('needs its own code if only another club names its guardian, but not after a parent has registered it', () => {
    const { child, paths, wren, registerIn, world } = setUpChild({ email: 'leo@people.example' });
    // Asks as a signed-in guardian, unlike `save`, which sends 0 as the user.
    const needsCode = (club: string, { userAccountId: userId } = wren) => {
      const fields = { club, userAccountId: String(child.userAccountId) };
      return paths['POST /brivel/Club/ChildCheck.do']!({ fields, userId } as unknown as PathRequest);
    };
    // Has to be asked before the registration below, because that records Wren as the parent and
    // changes the answer for other clubs.
    const before = ['saltmarsh', 'tern'].map((club) => needsCode(club));
    registerIn('tern', wren, { userHash: world.sharedCredentialOf(child.userAccountId) });
    expect([...before, needsCode('hollowood')]).toEqual(
      [false, true, false].map((isNeeded) => ({ needsCode: isNeeded })),
    );
  });
});

it('makes the person who registers a dependant their guardian, who also gets their e-mails, whatever the dependant’s age', () => {
  const { world, save } = setUp();
  // Kwame is an adult without an e-mail address of his own, so letters for him need another
  // reader.
  const [kwame, ana] = [
    person('Kwame', '', { dateOfBirth: '01/02/2001' }),
    person('Ana', 'ana@people.example'),
  ];
  const { players, userAccountId } = save('one', [kwame], [ana]);
  const [{ userAccountId: son }] = players as [RegistrationSaveResult['players'][0]];
  expect(world.membership('saltmarsh', son)?.guardianIds).toEqual([userAccountId]);
  // Asks who receives a letter that is addressed to the son alone. The mother has to be among the
  // readers although she isn’t selected.
  const readers = recipientsOf({ world, club: 'saltmarsh', userId: 0 }, [son]);
  expect(readers.map(({ id }) => id)).toContain(userAccountId);
});

it('keeps an adult’s guardian and payer after the adult signs in, until an administrator removes them', async () => {
  const { world, save } = setUp();
  const ask = requestSender(world);
  const kwame = person('Kwame', '', { dateOfBirth: '01/02/1985' });
  const { players, userAccountId } = save('one', [kwame], [person('Ana', 'ana@people.example')]);
  const account = world.accounts.get(players[0]!.userAccountId)!;
  const member = world.membership('saltmarsh', account.userAccountId)!;
  const { addresses } = directoryOf(world);
  addresses.set(member.addressId, { ...addresses.get(member.addressId), autoPayerId: userAccountId });
  // A function and not a value, because the pair is compared once after the sign-in and once after
  // the removal.
  const guardiansAndPayer = () => [member.guardianIds, addresses.get(member.addressId)?.autoPayerId];
  // The address has to be set first. The next line looks for an account with it and would
  // otherwise create a second Kwame.
  account.email = 'kwame@people.example';
  findOrCreateConfirmedAccount(world, account.email);
  await ask('Kwame Ruiz', 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
  expect(guardiansAndPayer()).toEqual([[userAccountId], userAccountId]);
  const relation = { guardianUserId: userAccountId, dependantUserId: account.userAccountId };
  // An administrator ends the relation. This also clears the payer, for whom 0 means nobody, so
  // the mother doesn’t go on paying for someone she is no longer linked to.
  await ask('Gwenllian Prys-Abercrombie', 'deleteUserRelation', relation);
  expect(guardiansAndPayer()).toEqual([[], 0]);
});

it('accepts a further child of a family at once, unless the club wants to approve all children first', () => {
  const { world, save } = setUp();
  const { userAccountId, email } = world.personNamed('Noor Haddad');
  const noor = person('Noor', email, { userAccountId, userHash: world.sharedCredentialOf(userAccountId) });
  // The form id is also the child’s first name, so each call registers another child of the same
  // mother.
  const isWaiting = (uuid: string) => save(uuid, [person(uuid, '')], [noor]).players[0]?.waiting;
  expect(isWaiting('one')).toBe(false);
  const club = world.clubs.get('saltmarsh')!;
  club.registrationSettings = { ...club.registrationSettings, waitingRoomNewDependentsSkip: false };
  expect(isWaiting('two')).toBe(true);
  const subjects = world.outbox.letters.map(({ subject }) => subject);
  // The two letters match the two outcomes in order: a welcome for the child who was accepted, and
  // a notice about the one who has to wait.
  expect(subjects).toEqual([
    expect.stringContaining('Welcome'),
    expect.stringContaining('has received a registration'),
  ]);
});

it('lets a member who invents two children wait with them, and not into their team', () => {
  const { world, save } = setUp();
  const { userAccountId, firstName, email } = world.personNamed('Mateusz Łuczak');
  const userHash = world.sharedCredentialOf(userAccountId);
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const team = labelsOf(world, 'saltmarsh').find(({ contactLabelId }) => contactLabelId === teamId)!;
  // Opens the team to registrations, so that a closed team can’t be the reason why Mateusz stays
  // out of it.
  team.displayRegistration = true;
  const child = { dateOfBirth: `01/01/${new Date().getFullYear() - 11}`, registrationLabelIds: [teamId] };
  // The second round is the important one. A parent with a child in the club may bring further
  // children in at once, but a first child who is still waiting mustn’t count for that.
  for (const uuid of ['Ben', 'Tom']) {
    const guardian = person(firstName, email, { userAccountId, userHash });
    expect(save(uuid, [person(uuid, '', child)], [guardian]).players[0]?.waiting).toBe(true);
  }
  const { roles } = world.membership('saltmarsh', userAccountId)!;
  expect(roles.map((role) => role.teamId)).not.toContain(teamId);
});

it('tells the adult whom a teenager has named as guardian who has registered', () => {
  const { world, save } = setUp();
  const year = new Date().getFullYear() - 15;
  // The first name contains a web address. The letter expected below says just Lia, so text from a
  // form can’t place a link in a letter to somebody else.
  const lia = person('Lia www.shop.example', 'lia@people.example', { dateOfBirth: `01/01/${year}` });
  save('one', [lia], [person('Ana', 'ana@people.example')]);
  // Compares the complete outbox: one letter to the adult, and none to the teenager.
  expect(world.outbox.letters.map(({ to, text }) => [to, text])).toEqual([
    [
      'ana@people.example',
      expect.stringMatching(/^Hello Ana, .* has received a registration for Lia with your/),
    ],
  ]);
});

it('shows a team’s public registration page without names and without children', () => {
  const { world, paths } = setUp();
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const found = paths['GET /brivel/Club/TeamRegistration.do']?.({
    query: new URLSearchParams({ teamId: team.teamId.toString(29) }),
  } as PathRequest) as TeamRegistrationData;
  expect(found.contactLabel?.name).toBe(team.name);
  expect(found.members.flatMap((member) => Object.keys(member))).not.toContain('firstName');
  const child = world.personNamed('Sami Haddad');
  // Leaving out names isn’t enough for children. Their portraits mustn’t appear either.
  expect(found.members).not.toContainEqual({ portraitSource: child.portraitSource });
});

it('leaves members who refuse photos out of a team’s public registration page', () => {
  const { world, paths } = setUp();
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!;
  const { userAccountId, portraitSource } = world.personNamed('Wren Ito');
  const shown = () => {
    const request = { query: new URLSearchParams({ teamId: teamId.toString(29) }) } as PathRequest;
    const found = paths['GET /brivel/Club/TeamRegistration.do']?.(request) as TeamRegistrationData;
    return found.members.some((member) => member.portraitSource === portraitSource);
  };
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const { addresses } = directoryOf(world);
  // `publicationConsent` is false in both cases, so the permission for photos is the one thing
  // that differs between them.
  const allows = (photoPermission: boolean) =>
    addresses.set(addressId, { ...addresses.get(addressId), photoPermission, publicationConsent: false });
  // Shows first that the portrait can appear at all. Otherwise the second check could pass for an
  // unrelated reason.
  allows(true);
  expect(shown()).toBe(true);
  allows(false);
  expect(shown()).toBe(false);
});

it('tells visitors what they need to join a club, but nothing about its money', () => {
  const { world, paths } = setUp();
  // Plants recognisable values in the club’s private fields, so that a leak into a public reply
  // can be found as text.
  const club = { ...world.clubs.get('saltmarsh')!, billingAddress: { address1: '1 Secret Lane' } };
  world.clubs.set('saltmarsh', { ...club, stripeConnectedAccountId: 4711, clientSettings: {} });
  // One request serves both paths. The first reads the club from `subpath`, and the second from
  // `teamId`, which can hold a club’s name instead of a team’s number.
  const request = { subpath: 'saltmarsh', query: new URLSearchParams({ teamId: 'saltmarsh' }) };
  for (const path of ['GET /club/register/?forward=json', 'GET /brivel/Club/TeamRegistration.do'] as const) {
    // Searching the serialised reply also covers nested objects. The title has to be found, which
    // rules out that an empty reply passes.
    const text = JSON.stringify(paths[path]!(request as PathRequest));
    expect(text).toContain(club.title);
    expect(text).not.toMatch(/Secret|4711|billing|clientSettings|partnerData/);
  }
});

it('adds people to every team that they chose, and gives a parent who plays no guardian', () => {
  const { world, save } = setUp();
  const [one, two] = world.teamsOf('saltmarsh').filter(({ kind }) => kind === 'team');
  const ids = [one!.teamId, two!.teamId];
  const ana = person('Ana', 'ana@people.example', {
    dateOfBirth: '1/2/1980',
    registrationLabelIds: [ids[1]!],
  });
  const leo = person('Leo', '', {
    dateOfBirth: `1/2/${new Date().getFullYear() - 9}`,
    registrationLabelIds: ids,
  });
  // `plays: 0` says that this guardian is the player at index 0 of the first list. Without that
  // link, Ana would be in the form as two people.
  const { players, guardians } = save('one', [ana, leo], [{ ...ana, plays: 0 }]);
  const [mother, child] = players.map(({ userAccountId }) => world.membership('saltmarsh', userAccountId)!);
  expect(guardians[0]?.userAccountId).toBe(mother?.userAccountId);
  expect([mother?.guardianIds, child?.guardianIds]).toEqual([[], [mother?.userAccountId]]);
  // The mother gets the one team that she chose for herself, even though her child joins both.
  expect([mother, child].map((member) => member?.roles.map(({ teamId }) => teamId))).toEqual([[ids[1]], ids]);
});

it('adds people to this season’s copy of a group, and saves nothing if the group was deleted', () => {
  const { world, save } = setUp();
  // A positive `archiveSeasonId` marks a group of a past season, and `newSeasonId` leads to its
  // successor. An old link to the form can still contain the old id.
  const old = labelsOf(world, 'saltmarsh').find(({ archiveSeasonId }) => archiveSeasonId > 0)!;
  const [player] = save('one', [
    person('Ana', 'a@people.example', { registrationLabelIds: [old.contactLabelId] }),
  ]).players;
  const { roles } = world.membership('saltmarsh', player!.userAccountId)!;
  expect(roles.map(({ teamId }) => teamId)).toEqual([old.newSeasonId]);

  const count = world.accounts.size;
  old.deletedDate = Date.now();
  const gone = person('Joe', 'j@people.example', { registrationLabelIds: [old.contactLabelId] });
  // The reply is a plain string here, not a result with people. Array elements are evaluated from
  // left to right, so the number of accounts is read after the attempt to save.
  expect([save('two', [gone]), world.accounts.size]).toEqual(['regGroup', count]);
});

it('makes new members inactive if the club’s settings say so', () => {
  const { world, save } = setUp();
  const club = world.clubs.get('saltmarsh')!;
  club.registrationSettings = { ...club.registrationSettings, newMembersInactive: true };
  const { userAccountId } = save('one', [person('Ana', 'ana@people.example')]);
  // `inactive` has to be a number above 1, so a mere flag wouldn’t pass.
  expect(new Contacts(world, 'saltmarsh').find(userAccountId)?.address.inactive).toBeGreaterThan(1);
});

it('adds an existing member to another team, or asks the team’s managers', () => {
  const { world, save } = setUp();
  const labels = labelsOf(world, 'saltmarsh');
  const teamNamed = (teamName: string) => labels.find(({ name }) => name === teamName)!;
  const wren = world.personNamed('Wren Ito');
  const wrensAccount = {
    userAccountId: wren.userAccountId,
    userHash: world.sharedCredentialOf(wren.userAccountId),
  };
  // Starts with a choice that mustn’t bother any manager: an existing member who picks the group
  // for new members.
  const newMembersGroupIds = [teamNamed('New members').contactLabelId];
  const again = save('zero', [
    person('Wren', wren.email, { ...wrensAccount, registrationLabelIds: newMembersGroupIds }),
  ]);
  expect(again.players[0]?.asked).toBeUndefined();

  for (const name of ['Veterans', 'Under 12 Otters', 'Under 14 Herons']) {
    teamNamed(name).displayRegistration = true;
  }
  // Takes the surname and birthday from the account. With the defaults of `person`, each form
  // would rename these members to Ruiz.
  const personWithProof = (name: string, ...teams: string[]) => {
    const { userAccountId, firstName, lastName, email, dob } = world.personNamed(name);
    const ids = { userAccountId, userHash: world.sharedCredentialOf(userAccountId) };
    const registrationLabelIds = teams.map((one) => teamNamed(one).contactLabelId);
    return person(firstName, email, { ...ids, lastName, dateOfBirth: dob ?? '', registrationLabelIds });
  };
  const rolesByTeam = (name: string) =>
    new Map(
      world
        .membership('saltmarsh', world.personNamed(name).userAccountId)!
        .roles.map((role) => [world.teams.get(role.teamId)?.name, role.name]),
    );
  /**
   * Returns the teams for which managers were asked to accept a member. Everybody who was asked must manage the team.
   */
  const requestedTeams = () => {
    // Goes through the notifications of all members, not just of the managers. If someone was
    // asked who can’t manage the team, the text `somebody else` turns up in the result and the
    // comparison fails.
    const teams = world.members('saltmarsh').flatMap(({ userAccountId }) =>
      notificationsOf(world)
        .visibleFor(userAccountId)
        .flatMap(({ interactionType, contactLabel }) => {
          if (interactionType.name !== 'asked' || !contactLabel) return [];
          const canManageTeam = world.canManageTeam('saltmarsh', userAccountId, contactLabel.contactLabelId);
          return canManageTeam ? contactLabel.name : 'somebody else';
        }),
    );
    // A team with several managers yields several notifications, hence the set. Sorting makes the
    // result independent of the order of members.
    return [...new Set(teams)].sort();
  };

  const before = rolesByTeam('Noor Haddad');
  // Noor’s teams must stay as they were until a manager of the Veterans has accepted her.
  const asks = save('one', [personWithProof('Noor Haddad', 'Veterans', 'Women’s 2nds')]);
  expect(asks.players[0]).toMatchObject({ waiting: false, asked: true });
  expect([rolesByTeam('Noor Haddad'), requestedTeams()]).toEqual([before, ['Veterans']]);

  // A member registers her child for another team. The child stays on the first team, and the mother is on both as a
  // guardian.
  save(
    'two',
    [personWithProof('Sami Haddad', 'Under 14 Herons', 'Committee')],
    [personWithProof('Noor Haddad')],
  );
  // The child joins the open Under 14 Herons at once, but the Committee has to be asked, as the
  // next list of requests shows.
  expect([...rolesByTeam('Sami Haddad').keys()]).toEqual(['Under 12 Otters', 'Under 14 Herons']);
  expect(rolesByTeam('Noor Haddad')).toEqual(new Map([...before, ['Under 14 Herons', 'Guardian']]));
  expect(requestedTeams()).toEqual(['Committee', 'Veterans']);

  const club = world.clubs.get('saltmarsh')!;
  // Without a waiting room, nobody has to approve a change of team. Noor joins the Veterans
  // directly, and her open request for them disappears.
  club.registrationSettings = { ...club.registrationSettings, waitingRoom: false };
  expect(save('three', [personWithProof('Noor Haddad', 'Veterans')]).players[0]?.asked).toBeUndefined();
  expect(rolesByTeam('Noor Haddad').get('Veterans')).toBe('Player');
  expect(requestedTeams()).toEqual(['Committee']);

  // The mother, who was only a guardian on her child’s team, now joins as a player.
  save('four', [personWithProof('Noor Haddad', 'Under 14 Herons')]);
  expect(rolesByTeam('Noor Haddad').get('Under 14 Herons')).toBe('Player');
});

it('offers people in the waiting room only the groups that are open to new members', () => {
  const { world, save } = setUp();
  const committee = world.teamsOf('saltmarsh').find(({ name }) => name === 'Committee')!;
  const { userAccountId, email } = world.personNamed('Priyanka Venkataraghavan');
  // Her hash is valid, so she is recognised as the person who is already waiting. The committee is
  // withheld because of her status and not for lack of proof.
  const own = { userAccountId, userHash: world.sharedCredentialOf(userAccountId) };
  save('again', [person('Priyanka', email, { ...own, registrationLabelIds: [committee.teamId] })]);
  const { roles } = world.membership('saltmarsh', userAccountId)!;
  expect(roles.map(({ teamId }) => teamId)).not.toContain(committee.teamId);
});

it('adds a parent who is already a member to the new child’s team, and tells its manager', () => {
  const { world, save } = setUp();
  const { userAccountId, email } = world.personNamed('Noor Haddad');
  const noor = person('Noor', email, { userAccountId, userHash: world.sharedCredentialOf(userAccountId) });
  const label = labelsOf(world, 'saltmarsh').find(({ name }) => name === 'Under 14 Herons')!;
  label.displayRegistration = true;
  const herons = label.contactLabelId;
  // Noor’s own entry names no team. Her role there follows from the child’s choice.
  save('one', [person('Mina', '', { registrationLabelIds: [herons] })], [noor]);
  const { roles } = world.membership('saltmarsh', userAccountId)!;
  expect(roles.find(({ teamId }) => teamId === herons)?.name).toBe('Guardian');
  const manager = world.members('saltmarsh').find((member) => world.isManagerOfTeam(member, herons))!;
  const news = notificationsOf(world).visibleFor(manager.userAccountId);
  expect(news.map(({ interactionType }) => interactionType.name)).toContain('joined');
});

it('does not let members bypass the waiting room or take over a child by naming someone as their dependant', () => {
  const { world, save } = setUp();
  const personWithProof = (name: string) => {
    const { userAccountId, firstName, email } = world.personNamed(name);
    return person(firstName, email, { userAccountId, userHash: world.createCredential(userAccountId) });
  };
  const committee = world.teamsOf('saltmarsh').find(({ name }) => name === 'Committee')!.teamId;
  // Ana is an adult with an e-mail address of her own. Noor can’t become her guardian merely by
  // entering her as a dependant.
  const friend = person('Ana', 'ana@people.example', {
    dateOfBirth: '01/02/1990',
    registrationLabelIds: [committee],
  });
  const [added] = save('one', [friend], [personWithProof('Noor Haddad')]).players;
  const member = world.membership('saltmarsh', added!.userAccountId)!;
  expect([!!member.waiting, member.roles, member.guardianIds]).toEqual([true, [], []]);

  const sami = world.personNamed('Sami Haddad').userAccountId;
  const tomasz = world.personNamed('Tomasz Quill').userAccountId;
  // A single club names Tomasz as Sami’s guardian. That isn’t enough for him to get hold of the
  // child’s account through another club.
  world.joinClub('tern', sami, { namedGuardianIds: [tomasz], joined: Date.now() });
  const child = person('Sami', '', { userAccountId: sami });
  expect(save('two', [child], [personWithProof('Tomasz Quill')]).players[0]?.userAccountId).not.toBe(sami);
});

it('puts a child into the waiting room if another parent registered the same child before, since only an administrator may merge the two', () => {
  const { world, save } = setUp();
  const club = world.clubs.get('saltmarsh')!;
  // With the waiting room switched off, new people normally get in directly. If the first child
  // still has to wait, the similarity must be the reason.
  club.registrationSettings = { ...club.registrationSettings, waitingRoom: false };
  const sami = world.personNamed('Sami Haddad');
  const { guardianIds } = world.membership('saltmarsh', sami.userAccountId)!;
  const waits = (uuid: string, dateOfBirth: string) => {
    // Capitals and an apostrophe within the surname mustn’t hide that this is the same child.
    const child = { ...person('SAMI', '', { dateOfBirth }), lastName: 'Had’dad' };
    return save(uuid, [child], [person('Yusuf', `${uuid}@people.example`)]).players[0]?.waiting;
  };
  // Changes the last digit of the birthday and stays within one digit: 4 becomes 5, and 9 becomes
  // 0.
  const otherYear = sami.dob!.replace(/\d$/, (digit) => String((Number(digit) + 1) % 10));
  expect([waits('one', sami.dob!), waits('two', otherYear)]).toEqual([true, false]);
  expect(world.membership('saltmarsh', sami.userAccountId)?.guardianIds).toEqual(guardianIds);
});

it('moves a phone number’s proof from a child’s account to the parent’s, and no other proof', () => {
  const { world, save } = setUp();
  const [email, mobileNumber] = ['later@people.example', '+447700955700'];
  const dateOfBirth = `1/2/${new Date().getFullYear() - 9}`;
  // Runs the same steps for a number that was never proven and for one that was, so the results
  // can differ only in the proof.
  for (const [uuid, proves] of [
    ['a', false],
    ['b', true],
  ] as const) {
    // Each round has its own address and number, ending in 0 or 1. Otherwise the second family
    // would run into the accounts of the first.
    const [mail, number] = [`${uuid}.${email}`, `${mobileNumber}${Number(proves)}`];
    const leo = save(uuid, [person('Leo', mail, { dateOfBirth, mobileNumber: number })]);
    const child = world.accounts.get(leo.userAccountId)!;
    if (proves) {
      child.mobiles[0]!.mobileVerified = true;
    }
    const { userAccountId, userHash } = leo;
    // The child gives up both contacts by leaving them blank, and his hash proves that the form
    // may change his account.
    const registeredLeo = person('Leo', '', { dateOfBirth, userAccountId, userHash });
    const ana = person('Ana', mail, { mobileNumber: number, dateOfBirth: '1/2/1985' });
    const { guardians } = save(`${uuid} again`, [registeredLeo], [ana]);
    const parent = world.accounts.get(guardians[0]!.userAccountId)!;
    expect([parent.email, child.email, child.mobiles]).toEqual([mail, '', []]);
    // The mother still has to confirm the e-mail address herself, even when the proof of the phone
    // number has moved to her.
    expect(world.unverifiedAccountIds.has(parent.userAccountId)).toBe(true);
    expect(parent.mobiles).toEqual([{ number, mobileVerified: proves }]);
  }
});
