/*
 * Plays club members' requests against an in-memory `World` and checks both the replies and the
 * records left behind. Most tests begin with `setUp`, then send named requests through `ask` as a
 * particular person, so the sender's role decides what comes back or which refusal is thrown.
 * Effects without a reply are read elsewhere: letters from `world.outbox`, pushes through a
 * replaced `sendPush`, stored roles through `membership`. Order matters within a test, because
 * later requests build on the records that earlier ones changed.
 */
import { DAY_MS } from '@common/time';
import type { Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { calendarPaths } from '../events/calendar-file';
import { calendarOf, eventsOf, type StoredEvent } from '../events/state';
import type { FileResponse, PathRequest } from '../handlers';
import { ledgerOf } from '../payments/invoices/ledger';
import { questionsAndAnswersOf } from '../registration/questions';
import { findOrCreateConfirmedAccount } from '../sign-up/accounts';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { type Account, World } from '../world';
import { rolesOf } from './records';
import { signInChangePaths } from './sign-in-changes';
import { directoryOf } from './state';

/**
 * Each call builds its own `World`, so roles, letters or accounts changed by one test can't reach
 * the next. The helpers returned here all close over that one world, and mixing helpers from two
 * calls would compare ids of unrelated records.
 */
function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = requestSender(world);
  // If no team has this name, the id becomes 0 and the test fails later, at the first request or
  // lookup that uses it, so a renamed team shows up there and not here.
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')?.teamId ?? 0;
  return { world, id, ask, otters };
}

/**
 * Sorting without a comparison function goes by character code, so accented capitals come after
 * plain ones. Expected lists must follow this: “Íñigo” stands after “Laila” and even after
 * “Priyanka”. `map` has already made a new array, so the order of the reply itself isn't changed.
 */
const firstNames = (contacts: Contact[]) => contacts.map(({ firstName }) => firstName).sort();
const coach = 'Oluwaseun Adébáyò-Fairweather';
const administrator = 'Gwenllian Prys-Abercrombie';

it('shows members only the contact details that their role allows', async () => {
  const { ask, id, world } = setUp();
  // People whose details are withheld still appear in the reply, with empty fields. The helper
  // therefore counts a contact as reached if an e-mail address, a phone number or a postcode was
  // sent, since one of these is enough to contact somebody.
  const reached = async (name: string) => {
    const { contacts } = await ask(name, 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
    return contacts.filter(({ email, mobiles, address }) => email || mobiles.length || address.postCode);
  };
  // The exact comparison matters here: a mother gets details for herself and her two children, and
  // one more reachable contact would fail the test.
  expect(firstNames(await reached('Noor Haddad'))).toEqual(['Laila', 'Noor', 'Sami']);
  // A coach sees the contact details of his team and of people who have applied to it.
  const team = firstNames(await reached(coach));
  // A coach's list may contain further people, so this checks just that a parent, a player and an
  // applicant are in it. The next line supplies the limit, a member whose details he must not get.
  expect(team).toEqual(expect.arrayContaining(['Noor', 'Sami', 'Laila']));
  expect(team).not.toContain('Maëlle');
  expect((await reached(administrator)).length).toBeGreaterThan(100);

  // The reply keeps the order of the requested ids, so `[true, false]` means that the mother sees
  // her own identifier but not that of an unrelated member.
  const userAccountIds = [id('Noor Haddad'), id('Wren Ito')];
  const { userData } = await ask('Noor Haddad', 'userActivity', { userAccountIds, purpose: 'registration' });
  expect(userData.map(({ identifier }) => !!identifier)).toEqual([true, false]);
  // Looking somebody up by e-mail address could reveal whether the address belongs to a member. An
  // ordinary member therefore gets the same empty list as for an unknown address, with no error
  // that would give it away, while the administrator gets the contact.
  const byMail = { addressBookId: 101, userNames: [world.personNamed('Wren Ito').email] };
  expect(await ask('Noor Haddad', 'getContacts', byMail)).toEqual({ contacts: [] });
  expect((await ask(administrator, 'getContacts', byMail)).contacts).toMatchObject([{ firstName: 'Wren' }]);
});

it('sends birthdays only to people who need them, and only the age group to others', async () => {
  const { ask, world } = setUp();
  const sami = world.personNamed('Sami Haddad');
  // The occupation gets a known value, so that the checks below can tell a withheld occupation
  // from one that was never entered.
  Object.assign(sami, { occupation: 'Pupil' });
  const seen = async (name: string) => {
    const { contacts } = await ask(name, 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
    const { userAccountId } = world.personNamed(name);
    // The reader's own entry is left out, because people may see their own birthday. With it, the
    // empty list expected for the stranger below couldn't be a fair test of what he learns about
    // others.
    const others = contacts.filter((contact) => contact.userAccountId !== userAccountId);
    const told = others.filter(({ dob, gender, occupation }) => dob || gender || occupation);
    return { told, sami: others.find((contact) => contact.userAccountId === sami.userAccountId) };
  };
  const stranger = await seen('Tomasz Quill');
  expect(stranger.told).toEqual([]);
  // The contact is still sent, with each protected field blanked in its own way: null for the
  // birthday and empty text for the other two. The age group remains, so the app can treat him as
  // a child without knowing his date of birth.
  expect(stranger.sami).toMatchObject({ dob: null, gender: '', occupation: '', ageGroup: 'under18' });
  expect(firstNames((await seen('Noor Haddad')).told)).toEqual(['Laila', 'Sami']);
  for (const name of [coach, 'Bo Li', administrator]) {
    expect((await seen(name)).sami).toMatchObject({ dob: sami.dob, occupation: 'Pupil' });
  }
});

it('keeps the old e-mail address until the owner confirms the new one', async () => {
  const { ask, id, world } = setUp();
  const wren = world.personNamed('Wren Ito');
  const before = wren.email;
  const { firstName, lastName, gender, dob, occupation } = wren;
  const profile = { firstName, lastName, gender, dob, occupation, targetUserAccountId: id('Wren Ito') };
  const save = (email: string) =>
    ask('Wren Ito', 'updateProfile', completeRequest('updateProfile', { ...profile, email }));
  const confirm = (address: string) => {
    // Letters are filtered by recipient before the last one is taken, so a link sent to an earlier
    // address can still be found after newer letters have gone elsewhere. The secret is whatever
    // follows `confirm/` up to the next white space.
    const { text } = world.outbox.letters.filter(({ to }) => to === address).at(-1)!;
    const [, secret = ''] = /confirm\/(\S+)/.exec(text) ?? [];
    return ask('Wren Ito', 'confirmSignIn', { secret });
  };
  // A mistyped address must not lock the member out. The request is answered with `toConfirm`, the
  // stored address stays as it was, and the latest letter goes to the old address, whose owner
  // thereby hears of the change.
  expect(await save('wren@gmial.example')).toMatchObject({ toConfirm: true });
  expect(wren.email).toBe(before);
  expect(world.outbox.letters.at(-1)).toMatchObject({ to: before });

  // The second request replaces the first one. The link sent to the mistyped address has expired
  // by then, although it was never used, and just the link for the newer address completes the
  // change.
  await save('wren@gmail.example');
  await expect(confirm('wren@gmial.example')).rejects.toThrow('This link has expired');
  await confirm('wren@gmail.example');
  expect(wren.email).toBe('wren@gmail.example');

  // A first address is saved at once, but is proven only after its owner has confirmed it.
  wren.email = '';
  await save('wren@home.example');
  expect([wren.email, world.unverifiedAccountIds.has(wren.userAccountId)]).toEqual([
    'wren@home.example',
    true,
  ]);
  // The address was already stored, so confirming it changes one thing here: the account leaves
  // the set of unverified accounts.
  await confirm('wren@home.example');
  expect(world.unverifiedAccountIds.has(wren.userAccountId)).toBe(false);
});

it('moves a membership to another account only with a proof that the account is the member’s', async () => {
  const { ask, id, world } = setUp();
  const other = world.addAccount({ firstName: 'Wren', lastName: 'Ito', email: 'wren@work.example' });
  const wren = id('Wren Ito');
  // Counts what belongs to one account in this club, in the order answers, invoices, team
  // conversations and future events accepted with “Yes”. Running it for the old account before the
  // move and for the new one afterwards shows whether everything went along. Answers are found by
  // a key made of the question id, a space and the account id.
  const owned = (userId: number) => {
    const { questionsByClub, answers } = questionsAndAnswersOf(world);
    const told = (questionsByClub.get('saltmarsh') ?? []).filter(({ registrationOptionId }) =>
      answers.has(`${registrationOptionId} ${userId}`),
    );
    const invoices = ledgerOf(world)('saltmarsh').findInvoices((one) => one.userAccountId === userId);
    const teams = chatsOf(world)
      .visibleTo(userId)
      .filter(({ club, record }) => club === 'saltmarsh' && record.labels?.length);
    const calendar = calendarOf(world, 'saltmarsh');
    const isComing = (event: StoredEvent) => calendar.inviteesOf(event).get(userId)?.responseType === 'Yes';
    return [told.length, invoices.length, teams.length, calendar.futureEvents.filter(isComing).length];
  };
  const before = owned(wren);
  // Each of the four counts must start above zero. Otherwise the comparison at the end could pass
  // with 0 equal to 0, although nothing of that kind had been moved.
  expect(before.every(Boolean)).toBe(true);
  const save = (ownerHash: string) =>
    ask('Wren Ito', 'updateProfile', {
      firstName: 'Wren',
      lastName: 'Ito',
      email: other.email,
      ownerHash,
      targetUserAccountId: id('Wren Ito'),
    });
  // An empty proof and a valid credential of an unrelated account are refused alike. What counts
  // is a credential for the very account that has the address, not just any valid one.
  await expect(save('')).rejects.toThrow('Somebody else');
  await expect(save(world.createCredential(id('Bo Li')))).rejects.toThrow('Somebody else');
  // The reply contains the id of the other account, because the membership now belongs to that
  // one. Code that keeps using the id it sent would look for a member who has moved.
  const { userAccountId } = await save(world.createCredential(other.userAccountId));
  expect(userAccountId).toBe(other.userAccountId);
  expect(world.membership('saltmarsh', userAccountId)).toBeDefined();
  // The new account takes over the member’s answers, invoices, events and team conversation.
  expect(owned(userAccountId)).toEqual(before);
});

it('tells an administrator without a code that somebody else in the club has this email address', async () => {
  const { ask, id, world } = setUp();
  const save = (name: string) =>
    ask(administrator, 'updateProfile', {
      firstName: 'Wren',
      lastName: 'Ito',
      email: world.personNamed(name).email,
      targetUserAccountId: id('Wren Ito'),
    });
  // No proof is sent with this request, so the answer can't be a move to the other account. The
  // administrator gets the name of the member with this address instead, which helps to find a
  // double entry.
  await expect(save('Bo Li')).rejects.toThrow('Bo is already part of this club');

  // The club has only entered Bo itself, so it mustn’t learn which address he really has.
  const bo = world.membership('saltmarsh', id('Bo Li'))!;
  // Once the club has typed details of its own for this member, the message must not confirm his
  // real address. The same request now gets the neutral wording without his name. The cast leaves
  // out fields of the type that the test doesn't need.
  bo.detailsTypedByClub = { firstName: 'Bo', lastName: 'Li', email: 'bo@typed.example' } as never;
  await expect(save('Bo Li')).rejects.toThrow('Somebody else has this email address');
});

it('does not let a coach take over a member’s place by entering his own address for them', async () => {
  const { ask, id, world, otters } = setUp();
  const { roles } = world.membership('saltmarsh', id(coach))!;
  const { teamId } = roles.find(({ isManager }) => isManager)!;
  // The invited person and the separate account share one name, so a mismatch of names can't be
  // the reason for the refusals below.
  const kim = { firstName: 'Kim', lastName: 'Vale' };
  const invited = completeRequest<Request<'inviteUser'>>('inviteUser', {
    ...kim,
    email: 'kim@people.example',
  });
  const { contact } = await ask(administrator, 'inviteUser', invited);
  const { userAccountId: targetUserId } = contact!;
  const manager = world.membership('saltmarsh', targetUserId)!;
  // The invited person becomes a manager of one team and a player of a team that the coach runs.
  // The coach thus has a say over a person who also has rights of their own, and changing their
  // sign-in address would hand those rights to somebody else.
  world.assignToTeam(manager, otters, 'Manager');
  world.assignToTeam(manager, teamId, 'Player');
  const own = world.addAccount({ ...kim, email: 'coach.two@people.example' });
  // The credential is genuine in every call, so the coach isn't refused for lack of proof. The
  // refusal rests on who is asking and whose address would change.
  const change = (who: string, email: string) =>
    ask(who, 'updateProfile', {
      ...kim,
      email,
      ownerHash: world.createCredential(own.userAccountId),
      targetUserAccountId: targetUserId,
    });
  // Both kinds of address are tried: one that already has an account, and one that nobody uses.
  // Either would let the coach sign in as this member, so both are left to administrators.
  for (const email of [own.email, 'new@people.example']) {
    await expect(change(coach, email)).rejects.toThrow('administrators');
  }
  // With the address unchanged, the same request from the coach succeeds. He may still edit the
  // profile, and just the change of address is kept from him.
  await change(coach, 'kim@people.example');

  // The member may already have an account with another address. That account joins the teams, but not as a manager.
  await change(administrator, own.email);
  // The number of roles is checked along with the manager flags, because an account without any
  // role would also contain no `true`. The expected pair means that the teams were passed on and
  // the manager right was not.
  const places = world.membership('saltmarsh', own.userAccountId)!.roles.map((role) => role.isManager);
  expect([places.length > 0, places.includes(true)]).toEqual([true, false]);
});

it('keeps a mother’s children linked to her when she changes to another account', async () => {
  const { ask, id, world } = setUp();
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  // Collects the kinds of relationship that lead to the child and to the other member, in the
  // order of the reply. Comparing this list before and after the move reveals a lost link as well
  // as one that was stored twice.
  const related = async () => {
    const userAccountIds = [sami, id('Wren Ito')];
    const { contacts } = await ask(administrator, 'getContacts', { addressBookId: 101, userAccountIds });
    return contacts.flatMap(({ guardians }) =>
      Object.values(guardians[101] ?? {}).map((link) => link?.relationshipType),
    );
  };
  // This link has `guardian: false`, unlike the mother's link to her son. With both in the list,
  // the test covers relatives who decide for somebody and relatives who don't.
  const aunt = { guardianUserId: noor, dependantUserId: id('Wren Ito'), guardian: false };
  await ask(administrator, 'addUserRelation', { ...aunt, relationshipType: 'Aunt' });
  const before = await related();
  expect(before).toEqual(expect.arrayContaining(['Mother', 'Aunt']));

  const other = world.addAccount({ firstName: 'Noor', lastName: 'Haddad', email: 'noor@work.example' });
  const ownerHash = world.createCredential(other.userAccountId);
  const profile = { firstName: 'Noor', lastName: 'Haddad', email: other.email, ownerHash };
  await ask('Noor Haddad', 'updateProfile', { ...profile, targetUserAccountId: noor });
  // The other account must take over both links. If they still pointed to the former account, the
  // types would vanish from this list or no longer match it.
  expect(await related()).toEqual(before);
});

it('changes the sign-in details of a member of several clubs only after the member confirms the change', async () => {
  const { ask, id, world } = setUp();
  const noor = world.personNamed('Noor Haddad');
  const [before, given] = [noor.mobiles, [{ number: '+447700900999', mobileVerified: false }]];
  const fields = { addressId: 0, addressBookId: 101, targetUserAccountId: noor.userAccountId };
  const change = { ...fields, updateFields: { mobiles: given } };
  // The test depends on this: because she is in several clubs, one club's administrator can't
  // change how she signs in everywhere. With a single club, another rule could apply, as the end
  // of this test shows.
  expect(world.clubsOf(noor.userAccountId).length).toBeGreaterThan(1);
  const consent = { from: 'member', address: noor.email };
  // The administrator's request is accepted but not carried out. The reply says whose consent is
  // awaited and where the letter went, and the next line checks that the phone numbers haven't
  // changed yet.
  expect(await ask(administrator, 'updateProfile', change)).toMatchObject({ toConfirm: true, consent });
  expect(noor.mobiles).toEqual(before);

  const { to, text } = world.outbox.letters.at(-1)!;
  expect(to).toBe(noor.email);
  const [, rest = ''] = /confirm\/(\S+)/.exec(text) ?? [];
  // The page's handler is called directly with the rest of the link as its path, without `ask`. No
  // signed-in sender is involved, so the secret in the letter is what authorises the change.
  signInChangePaths(world)['POST /brivel/profile/confirm/']!({
    subpath: rest,
    language: 'en',
  } as PathRequest);
  expect(noor.mobiles).toEqual(given);

  // The club may change the details of people whom it entered and who have never signed in.
  const wren = id('Wren Ito');
  // Both conditions of the exception are set up here: the account is marked as never signed in,
  // and the loop below takes it out of the other clubs. If it stayed in one of them, the
  // administrator would be changing a record that another club shares.
  world.accounts.get(wren)!.registered = -1;
  for (const { club } of world.clubsOf(wren)) {
    if (club !== 'saltmarsh') {
      world.leaveClub(club, wren);
    }
  }
  const mobiles = [{ number: '+447700900998', mobileVerified: false }];
  // The shared fields come first and the two after them replace the mother's id and phone number.
  // Putting the spread last would send her data again.
  await ask(administrator, 'updateProfile', {
    ...change,
    targetUserAccountId: wren,
    updateFields: { mobiles },
  });
  expect(world.accounts.get(wren)!.mobiles).toEqual(mobiles);
});

it('asks the parents of a young child with an address of its own, and names the child', async () => {
  const { ask, id, world } = setUp();
  const kofi = { firstName: 'Kofi', lastName: 'Haddad', email: 'kofi@haddad.example', dob: '01/02/2019' };
  const noor = id('Noor Haddad');
  const { userAccountId } = world.addAccount({ ...kofi, parentIds: [noor] });
  // The parent is recorded twice, on the account and as the guardian named in this club. These are
  // separate records, and a later test gives them different contents to see which of them decides.
  world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: [noor] });
  const change = { ...kofi, email: 'new@haddad.example', targetUserAccountId: userAccountId };
  const reply = await ask(administrator, 'updateProfile', change);
  // `toEqual` also rules out an `address` in the consent, so the administrator learns that the
  // parents were asked but not where the letter went. The letter itself names the child, since a
  // parent could have several.
  expect(reply.consent).toEqual({ from: 'parents' });
  const letter = world.outbox.letters.at(-1);
  expect(letter?.to).toBe(world.personNamed('Noor Haddad').email);
  expect(letter?.text).toContain('how Kofi signs in');
});

it('asks a child’s guardian to confirm a new address, and hides the address from a parent whom the club removed', async () => {
  const { ask, id, world } = setUp();
  const [noor, bo] = [id('Noor Haddad'), id('Bo Li')];
  const son = { firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015' };
  // Both parents are on the account, while each round below names different guardians for the
  // club. The child starts without an address, and since no letter is confirmed, the second round
  // begins from the same state.
  const { userAccountId: targetUserAccountId } = world.addAccount({ ...son, parentIds: [noor, bo] });
  const asked = async (guardianIds: number[]) => {
    // The number of letters is noted before the request, so that `slice` returns just those of
    // this round. Each result lists the recipient, whether the letter shows the new address, and
    // whether the page behind its link does.
    const before = world.outbox.letters.length;
    world.joinClub('saltmarsh', targetUserAccountId, { namedGuardianIds: guardianIds });
    const email = 'kofi@haddad.example';
    await ask(administrator, 'updateProfile', { ...son, email, targetUserAccountId });
    return world.outbox.letters.slice(before).map(({ to, text }) => {
      const [, rest = ''] = /confirm\/(\S+)/.exec(text) ?? [];
      const page = signInChangePaths(world)['GET /brivel/profile/confirm/']!({
        subpath: rest,
        language: 'en',
      } as PathRequest) as FileResponse;
      return [to, text.includes(email), String(page.content).includes(email)];
    });
  };
  const [hers, his] = ['Noor Haddad', 'Bo Li'].map((name) => world.personNamed(name).email);
  // With one guardian named in the club, she alone gets a letter, and she sees the new address.
  // With none named, both parents from the account are asked, but neither the letter nor the page
  // shows them the address that the club entered.
  expect(await asked([noor])).toEqual([[hers, true, true]]);
  expect(await asked([])).toEqual([
    [hers, false, false],
    [his, false, false],
  ]);
});

it('keeps a child linked to the mother who moves the child to its existing account', async () => {
  const { ask, id, world } = setUp();
  const kofi = { firstName: 'Kofi', lastName: 'Haddad', dob: '01/02/2012' };
  const parentIds = [id('Noor Haddad')];
  const { userAccountId } = world.addAccount({ ...kofi, email: '', parentIds });
  world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: parentIds });
  // The child's own account has an address but no parents, while the one in the club has a parent
  // but no address. The move must join the two, or the mother would lose her child by giving him
  // his own sign-in.
  const own = world.addAccount({ ...kofi, email: 'kofi@people.example' });
  const login = { email: own.email, ownerHash: world.createCredential(own.userAccountId) };
  await ask('Noor Haddad', 'updateProfile', { ...kofi, ...login, targetUserAccountId: userAccountId });
  expect(world.parentIdsOf(own.userAccountId)).toEqual(parentIds);
});

it('lets only members with the right role change other members and teams', async () => {
  const { ask, id, otters, world } = setUp();
  const [noor, wren] = [id('Noor Haddad'), id('Wren Ito')];
  const place = { targetUserId: wren, contactLabelId: otters, clubRoleId: 1, sendNotifications: false };
  // The same request is sent twice and differs just in its sender, so the result depends on the
  // role: the mother is refused, and the coach of this team may add the player.
  await expect(ask('Noor Haddad', 'labelUser', place)).rejects.toThrow('managers');
  await expect(ask(coach, 'labelUser', place)).resolves.toMatchObject({
    addressLabel: { userAccountId: wren },
  });
  // Two managers add the same player, one of them before the player became a coach.
  const [team] = world.membership('saltmarsh', wren)!.roles.filter(({ teamId }) => teamId === otters);
  // `team` is the stored role itself, not a copy, so this makes the player a coach directly in the
  // world. The repeated request still asks for the old role id, and `keepsRole` makes the existing
  // role win. Without that flag, a second manager with an outdated screen could take the new role
  // away.
  Object.assign(team!, { name: 'Coach', isManager: true, isPlayer: false });
  await ask(coach, 'labelUser', { ...place, keepsRole: true });
  expect(team).toMatchObject({ name: 'Coach', isManager: true });
  // A coach may move a player to the team’s own section, but to no other.
  const section = world.teams.get(otters)!.parentId;
  // Any section other than the team's own will do here. It shows that the coach's right to use a
  // section comes from its place above his team, not from it being a section.
  const other = world
    .teamsOf('saltmarsh')
    .find(({ kind, teamId }) => kind === 'section' && teamId !== section);
  await ask(coach, 'labelUser', { ...place, contactLabelId: section });
  const elsewhere = ask(coach, 'labelUser', { ...place, contactLabelId: other!.teamId });
  await expect(elsewhere).rejects.toThrow('managers');
  const mine = { contactLabelId: otters, name: 'Mine' };
  await expect(ask('Noor Haddad', 'saveUpdateContactLabel', mine)).rejects.toThrow('managers');
  // Webmasters may change only the team’s page on the website.
  const page = { contactLabelId: otters, sitesData: { public: false } };
  await expect(ask('Noor Haddad', 'saveUpdateContactLabel', page)).rejects.toThrow('managers');
  await expect(ask('Maëlle Kowalczyk', 'saveUpdateContactLabel', page)).resolves.toMatchObject({
    contactLabel: { name: 'Under 12 Otters', sitesData: { public: false } },
  });
  // This request mixes a permitted change of the page with a new name for the team. It is refused
  // as a whole, so a webmaster can't get a forbidden field through by adding a permitted one.
  const renamed = ask('Maëlle Kowalczyk', 'saveUpdateContactLabel', { ...page, ...mine });
  await expect(renamed).rejects.toThrow('managers');
  await expect(ask('Noor Haddad', 'deleteContact', { targetUserAccountId: wren })).rejects.toThrow(
    'You can’t',
  );
  const toAdministrator = { targetUserAccountId: noor, action: 'add' as const };
  await expect(ask('Noor Haddad', 'clubAdmin', toAdministrator)).rejects.toThrow('administrators');

  // Access rights in a member’s own profile are ignored.
  const address = { clubAccesses: { access: { isTreasurer: true } }, autoPayLimit: 900, city: 'The Bay' };
  const addressId = world.membership('saltmarsh', noor)?.addressId ?? 0;
  const update = { addressId, addressBookId: 101, targetUserAccountId: noor, updateFields: { address } };
  // One request carries access rights, a payment limit and a new city. It isn't refused: the city
  // is stored and the rest is dropped, so a client that sends the whole address back can still
  // save the harmless fields.
  const { contacts = [] } = await ask('Noor Haddad', 'updateProfile', update);
  expect(contacts[0]?.address.city).toBe('The Bay');
  expect(contacts[0]?.address.clubAccesses ?? contacts[0]?.address.autoPayLimit).toBeUndefined();
  expect(world.membership('saltmarsh', noor)?.isTreasurer).toBe(false);
});

it('keeps a team’s section correct if the group around the team is moved or becomes a section', async () => {
  const { ask, otters, world } = setUp();
  const juniors = world.teams.get(otters)!.parentId;
  const seniors = world.teamsOf('saltmarsh').find(({ name }) => name === 'Seniors')!.teamId;
  const save = async (fields: Partial<ContactLabel>) => {
    const { contactLabel } = await ask(administrator, 'saveUpdateContactLabel', fields);
    return contactLabel.contactLabelId;
  };
  // Reads the stored value anew at each call. The team's section is kept in its own record
  // although it follows from the groups above, so every change to those groups must also update
  // the teams below them.
  const section = () => directoryOf(world).labels.get(otters)?.parentSectionContactLabelId;
  // The id -1 asks for a new group, and the reply contains the id that it was given. The group
  // isn't a section, so a team moved into it still belongs to the section above, the juniors.
  const girls = await save({ contactLabelId: -1, name: 'Girls', parentContactLabelId: juniors });
  await save({ contactLabelId: otters, parentContactLabelId: girls });
  expect(section()).toBe(juniors);
  // The request names just the group, yet the section of the team inside it must change from
  // juniors to seniors. Updating the moved group alone would leave the team with a section that
  // it's no longer in.
  await save({ contactLabelId: girls, parentContactLabelId: seniors });
  expect(section()).toBe(seniors);
  // Turning on `displayAddressBook` makes the group a section. The nearest section above the team
  // is now the group itself, so the stored value changes although nothing was moved.
  await save({ contactLabelId: girls, displayAddressBook: true });
  expect(section()).toBe(girls);

  // Another administrator’s device still shows the previous order.
  const move = (parentContactLabelId: number) =>
    ask(administrator, 'reorderContactLabel', { contactLabelId: girls, parentContactLabelId, orderIndex: 0 });
  // The team lies inside this group, so putting the group under the team would make a circle, in
  // which walking up to the nearest section would never end. The following move to the juniors is
  // valid, and for the group itself, the section above it is stored.
  await expect(move(otters)).rejects.toThrow('inside itself');
  await move(juniors);
  expect(directoryOf(world).labels.get(girls)?.parentSectionContactLabelId).toBe(juniors);
});

it('shows the waiting room only to people who can accept its members', async () => {
  const { ask, id, world } = setUp();
  const waiting = async (name: string) =>
    firstNames((await ask(name, 'waitingUsers', { accepted: 'false', contactLabels: [] })).waitingUsers);
  // An ordinary member gets an empty list, not an error. The coach sees the two applicants whom he
  // can accept, and the administrator sees all three.
  expect(await waiting('Noor Haddad')).toEqual([]);
  expect(await waiting(coach)).toEqual(['Laila', 'Íñigo']);
  expect(await waiting(administrator)).toHaveLength(3);

  const laila = id('Laila Haddad');
  // Accepting is an ordinary profile update that names who accepted. The right to do it must
  // therefore be checked for these fields, not for the request as a whole, since members may use
  // the same request for their own data.
  const accept = (name: string) =>
    ask(name, 'updateProfile', {
      addressId: world.membership('saltmarsh', laila)?.addressId ?? 0,
      addressBookId: 101,
      targetUserAccountId: laila,
      updateFields: { address: { acceptedById: id(name), inactive: -1 } },
    });
  await expect(accept('Noor Haddad')).rejects.toThrow('role');
  expect(await waiting(administrator)).toHaveLength(3);
  await accept(coach);
  expect(await waiting(administrator)).toEqual(['Priyanka', 'Íñigo']);
  // An administrator whose list is outdated can still try to decline Laila.
  const decline = ask(administrator, 'updateProfile', {
    addressId: world.membership('saltmarsh', laila)?.addressId ?? 0,
    addressBookId: 101,
    targetUserAccountId: laila,
    updateFields: { address: { waitingData: { declinedById: 1, declined: Date.now() } } },
  });
  // The refusal keeps two administrators from undoing each other: the one with the outdated list
  // can't turn an accepted member into a declined applicant.
  await expect(decline).rejects.toThrow('already in the club');

  // If Laila was accepted by mistake and returns to the waiting room, her invitations are withdrawn.
  const calendar = calendarOf(world, 'saltmarsh');
  const member = world.membership('saltmarsh', laila)!;
  // The future events are searched again at each call, for the same member object. They must
  // contain invitations before she goes back, or the empty list afterwards would prove nothing.
  const invitations = () => calendar.futureEvents.filter((event) => calendar.isInvited(event, member));
  expect(invitations()).not.toEqual([]);
  const told: (number[] | undefined)[] = [];
  world.sendPush = ({ method, userIds }) => method === 'activateUser' && told.push(userIds);
  // Sending her back needs both fields: a new `registered` time and `acceptedById` set to 0. This
  // is the counterpart of accepting, and just an administrator sends it here.
  await ask(administrator, 'updateProfile', {
    addressId: member.addressId,
    addressBookId: 101,
    targetUserAccountId: laila,
    updateFields: { address: { waitingData: { registered: Date.now() }, acceptedById: 0 } },
  });
  expect(await waiting(administrator)).toContain('Laila');
  expect(invitations()).toEqual([]);
  // The devices of other members remove her, and learn nothing about applicants.
  const { contacts } = await ask('Wren Ito', 'syncAddressBook', { syncTimestamp: 1, timezoneOffset: 0 });
  // Other devices keep their own copy of the contacts, so leaving her out of the reply wouldn't
  // remove her. They get an entry with an empty name, no teams and a time of deletion. The
  // precision of -4 allows a difference of less than 10000 / 2 = 5000 milliseconds.
  expect(contacts.find(({ userAccountId }) => userAccountId === laila)).toMatchObject({
    firstName: '',
    addressLabels: [],
    address: { deleted: expect.closeTo(Date.now(), -4) },
  });
  // Somebody who has been an applicant all along isn't mentioned at all, not even as deleted,
  // since an entry for her would reveal that she has applied.
  expect(contacts.some(({ userAccountId }) => userAccountId === id('Priyanka Venkataraghavan'))).toBe(false);
  // Her mother’s phone is updated too.
  expect(told).toContainEqual([id('Noor Haddad')]);
});

it('lets only administrators remove members from the club, even members whom a coach added to his team', async () => {
  const { ask, id, otters, world } = setUp();
  const targetUserAccountId = id('Jó Baptista');
  const place = { targetUserId: targetUserAccountId, contactLabelId: otters, clubRoleId: 5 };
  await ask(coach, 'labelUser', completeRequest('labelUser', { ...place, sendNotifications: false }));
  await expect(ask(coach, 'deleteContact', { targetUserAccountId })).rejects.toThrow('You can’t');
  const { addressId } = world.membership('saltmarsh', targetUserAccountId)!;
  // Sending a member back to the waiting room has nearly the same effect as deleting them, so it's
  // tried as a second way to the same end. The check after it makes sure that the refused request
  // left no waiting mark behind.
  const putBack = {
    addressId,
    addressBookId: 101,
    targetUserAccountId,
    updateFields: { address: { waitingData: { registered: Date.now() }, acceptedById: 0 } },
  };
  await expect(ask(coach, 'updateProfile', putBack)).rejects.toThrow('You can’t');
  expect(world.membership('saltmarsh', targetUserAccountId)?.waiting).toBeUndefined();
});

it('lets inactive members or their parents reactivate the membership, and tells the administrators', async () => {
  const { ask, id, world } = setUp();
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  const told: Parameters<World['sendPush']>[0][] = [];
  world.sendPush = (push) => told.push(push);
  const inactive = async (userAccountId: number) => {
    const asked = { addressBookId: 101, userAccountIds: [userAccountId] };
    return (await ask(administrator, 'getContacts', asked)).contacts[0]?.address.inactive;
  };

  // The pushes are already being recorded at this point. Since exactly one is expected at the end,
  // deactivating the member must not produce any.
  await ask(administrator, 'activateUser', { targetUserAccountId: sami, active: false });
  // `inactive` is a time while the membership is inactive and -1 while it's active. Code that
  // merely tests whether the value is truthy would take -1 for inactive.
  expect(await inactive(sami)).toBeGreaterThan(1);
  const back = { targetUserAccountId: sami, active: true, notifyAll: true };
  await expect(ask('Wren Ito', 'activateUser', back)).rejects.toThrow('You can’t');
  await ask('Noor Haddad', 'activateUser', back);
  expect(await inactive(sami)).toBe(-1);
  // `toMatchObject` also compares the length of the array, so this stands for exactly one push.
  // The administrator is among its recipients, but the mother who made the request isn't, as she
  // knows already.
  expect(told).toMatchObject([{ method: 'activateUser', data: { contact: { userAccountId: sami } } }]);
  expect(told[0]?.userIds).toContain(id(administrator));
  expect(told[0]?.userIds).not.toContain(noor);
});

it('tells members at once when their access rights change', async () => {
  const { ask, id, world } = setUp();
  const noor = id('Noor Haddad');
  const told: Parameters<World['sendPush']>[0][] = [];
  world.sendPush = (push) => told.push(push);
  const { addressId } = world.membership('saltmarsh', noor)!;
  const post = { access: { isTreasurer: true } };
  const updateFields = { address: { clubAccesses: post, isWebmaster: false } };
  const target = { addressId, addressBookId: 101, targetUserAccountId: noor };
  await ask(administrator, 'updateProfile', { ...target, updateFields });
  await ask(administrator, 'clubAdmin', { targetUserAccountId: noor, action: 'add' });
  // Two different requests can change a person's rights, and both must reach that person's device.
  // The messages are compared in order, and each goes to the member concerned and nobody else.
  expect(told.filter(({ method }) => method === 'activateUser')).toMatchObject([
    { data: { contact: { address: { clubAccesses: post } } }, userIds: [noor] },
    { data: { contact: { voucherAdministrator: true } }, userIds: [noor] },
  ]);
});

it('no longer counts a deleted parent as a child’s guardian', async () => {
  const { ask, id, world } = setUp();
  const [mother, father] = [id('Saoirse Walsh'), id('Iker Walsh')];
  const told: Parameters<World['sendPush']>[0][] = [];
  world.sendPush = (push) => told.push(push);
  const parents = async (syncTimestamp: number) => {
    const { contacts } = await ask(administrator, 'syncAddressBook', { syncTimestamp, timezoneOffset: 0 });
    const finn = contacts.find(({ userAccountId }) => userAccountId === id('Finn Walsh'));
    // Gives undefined if the child isn't in the reply, which differs from a child without
    // guardians. JavaScript lists whole-number keys in ascending order, so the expected order
    // holds as long as the mother's id is the lower one.
    return finn && Object.keys(finn.guardians[101] ?? {}).map(Number);
  };
  expect(await parents(-1)).toEqual([mother, father]);
  // One millisecond is subtracted so that a deletion within the same millisecond still counts as
  // later. The sync from this time must then contain the child, although it was the mother's
  // membership that ended. Otherwise devices would go on showing her as a guardian.
  const before = Date.now() - 1;
  await ask(administrator, 'deleteContact', { targetUserAccountId: mother });
  // The app on the removed mother’s phone also leaves the club.
  expect(told).toContainEqual(expect.objectContaining({ method: 'deleteContact', userIds: [mother] }));
  expect(await parents(before)).toEqual([father]);
  // The father is now the last guardian, so he can't be removed while the child stays. The
  // membership is checked as well, to be sure that the refusal came before anything was deleted.
  const last = ask(administrator, 'deleteContact', { targetUserAccountId: father });
  await expect(last).rejects.toThrow('no other guardian');
  expect(world.membership('saltmarsh', father)).toBeDefined();
});

it('keeps a parent on the child’s team after the parent stops coaching', async () => {
  const { ask, id, world, otters } = setUp();
  const place = { targetUserId: id('Noor Haddad'), contactLabelId: otters, sendNotifications: false };
  const places = () =>
    world
      .membership('saltmarsh', place.targetUserId)
      ?.roles.flatMap(({ teamId, name }) => (teamId === otters ? name : []));
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Coach') ?? {};
  // The id of the role is looked up again for each removal, because the role that remains after
  // the first one needn't have the same id.
  const take = async () => {
    const role = world
      .membership('saltmarsh', place.targetUserId)
      ?.roles.find(({ teamId }) => teamId === otters);
    await ask(administrator, 'unLabelUser', { ...place, addressLabelId: role?.addressLabelId ?? 0 });
  };
  await ask(administrator, 'labelUser', { ...place, clubRoleId });
  expect(places()).toEqual(['Coach']);
  // The child still plays in the team, so the first removal turns the coach into a guardian and
  // keeps her in it. The second one takes away the guardian role itself, and then nothing is left.
  await take();
  expect(places()).toEqual(['Guardian']);
  await take();
  expect(places()).toEqual([]);
});

it('tells a team’s coaches at once who joins or leaves, with only the details that they may see', async () => {
  const { ask, id, world, otters } = setUp();
  const [wren, seun] = [id('Wren Ito'), id(coach)];
  const told: [string, number][] = [];
  // Keeps just the `labelUser` pushes that reach the coach. Each entry holds the e-mail address he
  // was sent and the number of places that the member has in his team, so one pair shows both what
  // he learns and whether his list is up to date.
  world.sendPush = ({ method, data, userIds = [] }) => {
    if (method !== 'labelUser' || !userIds.includes(seun)) return;
    const { email, addressLabels } = (data as { contact: Contact }).contact;
    told.push([email, addressLabels.filter(({ contactLabelId }) => contactLabelId === otters).length]);
  };
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player') ?? {};
  const place = { targetUserId: wren, contactLabelId: otters, clubRoleId, sendNotifications: false };
  const { addressLabel } = await ask(administrator, 'labelUser', place);
  await ask(administrator, 'unLabelUser', { ...place, ...addressLabel });
  // While the player is in the team, the coach gets the address and one place. After the removal
  // he is still told, or his phone would go on showing the player, but the address is now empty
  // because he may no longer see it.
  expect(told).toEqual([
    [world.personNamed('Wren Ito').email, 1],
    ['', 0],
  ]);
});

it('tells the administrators when an invited person opens the club for the first time', async () => {
  const { ask, id, world } = setUp();
  const told: Parameters<World['sendPush']>[0][] = [];
  world.sendPush = (push) => told.push(push);
  const invited = world.personNamed('Wren Ito');
  // The value -1 stands for a member who has never opened the club. It must be set before
  // `recordActivity`, which supplies the time that the push is expected to contain.
  invited.lastActive = -1;
  world.recordActivity(invited.userAccountId);
  // Two syncs stand for two starts of the app. One push is expected in total, so the second start
  // must not announce the same person again.
  for (let start = 0; start < 2; start++) {
    await ask('Wren Ito', 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
  }
  const contact = { userAccountId: invited.userAccountId, lastActiveTimestamp: invited.lastActive };
  expect(told).toMatchObject([{ method: 'activateUser', data: { contact }, userIds: [id(administrator)] }]);
});

it('shows answers and history only to people who may see them', async () => {
  const { ask, id } = setUp();
  const sami = id('Sami Haddad');
  const answers = async (name: string, targetUserAccountId = sami) => {
    const fields = { dravoVoucherId: 1, sensitive: true as const, targetUserAccountId };
    return (await ask(name, 'clubRegistrationOptions', fields)).registrationOptions;
  };
  // Gives one entry for each question that has an answer: true if the question is sensitive.
  // Unanswered questions are left out, so seeing that a question exists doesn't count as seeing
  // its answer.
  const sees = async (name: string) =>
    (await answers(name)).filter(({ value }) => value).map(({ sensitive }) => !!sensitive);
  await expect(answers('Wren Ito')).rejects.toThrow('You can’t');
  expect(await sees(coach)).not.toContain(true);
  // The coach must still see several ordinary answers. Without this, an empty reply would also
  // pass the check that he sees nothing sensitive.
  expect((await sees(coach)).length).toBeGreaterThan(2);

  const secret = (await answers('Noor Haddad')).find(({ sensitive }) => sensitive);
  // `waited` is how long the answer lay on the phone before it was sent. The server can thus date
  // an answer by when it was given: one delayed by `DAY_MS` counts as a day old and loses to the
  // one that was saved a moment ago.
  const answer = (name: string, textValue = 'Ring me first', waited = 0) => {
    const value = { userAccountId: sami, textValue };
    return ask(name, 'answerRegistrationOption', { registrationOption: { ...secret!, value } }, { waited });
  };
  await expect(answer(coach)).rejects.toThrow('You can’t');
  await answer('Noor Haddad');
  // A phone without a connection sends yesterday’s answer, which does not replace the newer one.
  const late = await answer('Noor Haddad', 'Nothing', DAY_MS);
  expect(late.registrationOption.value).toMatchObject({ textValue: 'Ring me first' });
  // The other parent had the form open and did not change the answer, so the newer one is kept.
  const shown = { ...secret!, value: { userAccountId: sami, textValue: 'Nothing', answered: 1 } };
  // The form sends back what it showed, together with `isUnchanged`. Saving an untouched form must
  // not bring back an old answer, so the reply contains the newer one that the server has kept.
  const seen = { registrationOption: shown, isUnchanged: true };
  const kept = await ask('Noor Haddad', 'answerRegistrationOption', seen);
  expect(kept.registrationOption.value).toMatchObject({ textValue: 'Ring me first' });
  expect([await sees(coach), await sees('Noor Haddad')].map((seen) => seen.includes(true))).toEqual([
    false,
    true,
  ]);

  const timeline = (name: string) => ask(name, 'getBrivelEmailEvents', { targetUserAccountId: sami });
  await expect(timeline('Wren Ito')).rejects.toThrow('You can’t');
  expect((await timeline(coach)).brivelEmailEvents.length).toBeGreaterThan(0);
});

it('protects the mark for medical information and a member’s monthly payment method', async () => {
  const { ask, id } = setUp();
  const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
  const of = async (userAccountId: number) => {
    const asked = { addressBookId: 101, userAccountIds: [userAccountId] };
    const { contacts } = await ask(administrator, 'getContacts', asked);
    return contacts[0]!.address;
  };
  // The ids of the address are read from the server just before writing, always as the
  // administrator, so that a refusal comes from the update itself and not from looking up the ids.
  const write = async (name: string, target: number, address: Partial<ContactAddress>) => {
    const { addressId, addressBookId } = await of(target);
    const fields = { addressId, addressBookId, targetUserAccountId: target, updateFields: { address } };
    return ask(name, 'updateProfile', fields);
  };
  // The membership number is there to be checked again at the end. It shows whether later writes
  // and refusals leave the other values in `clubData` alone.
  await write(administrator, sami, { clubData: { clubMembership: { number: '7' } } });
  // A parent may set the medical mark for a child but not clear it, since clearing it could hide
  // something that the coaches need to know. The check after the refusal shows that the mark is
  // still set.
  await write('Noor Haddad', sami, { hasMedicalData: true });
  await expect(write('Noor Haddad', sami, { hasMedicalData: false })).rejects.toThrow('role');
  expect((await of(sami)).hasMedicalData).toBe(true);
  const questions = { dravoVoucherId: 1, sensitive: true as const, targetUserAccountId: noor };
  const { registrationOptions } = await ask('Noor Haddad', 'clubRegistrationOptions', questions);
  const medical = registrationOptions.find(({ medicalData }) => medicalData)!;
  // The mark follows from the answer to the medical question: “None” counts as nothing to report
  // and leaves it off, while “Asthma” turns it on. Treating any non-empty text as medical
  // information would mark this member wrongly.
  for (const [textValue, isMarked] of [
    ['None', false],
    ['Asthma', true],
  ] as const) {
    const value = { userAccountId: noor, textValue };
    await ask('Noor Haddad', 'answerRegistrationOption', { registrationOption: { ...medical, value } });
    expect(!!(await of(noor)).hasMedicalData).toBe(isMarked);
  }

  // `mine` is an additional key that the server doesn't accept from a member. The exact comparison
  // after the first write shows that it was dropped while the payment method was stored.
  const by = (paymentMethod: string | null) => ({ clubData: { autoPay: { paymentMethod }, mine: true } });
  await write('Noor Haddad', noor, by('STRIPE'));
  expect((await of(noor)).clubData).toEqual({ autoPay: { paymentMethod: 'STRIPE' } });
  // Only members themselves can agree to a payment. An administrator can only end it.
  const agreed = (upTo: number) => ({ autoPayerId: noor, autoPayAgreed: { upTo, currency: 'gbp' } });
  await write('Noor Haddad', noor, agreed(20));
  // The administrator tries to raise the agreed amount from 20 to 900 and sends a membership
  // number along. The number is saved, the agreement stays at 20, and the payment method survives
  // because `clubData` is merged and not replaced.
  await write(administrator, noor, { ...agreed(900), clubData: { clubMembership: { number: '8' } } });
  const clubData = { autoPay: { paymentMethod: 'STRIPE' }, clubMembership: { number: '8' } };
  expect(await of(noor)).toMatchObject({ ...agreed(20), clubData });
  await write(administrator, noor, by(null));
  expect((await of(noor)).clubData?.autoPay).toEqual({ paymentMethod: null });
  // A newly named payer has not agreed to any amount yet.
  for (const autoPayerId of [id('Wren Ito'), noor]) {
    // The payer changes to another member and then back to the first one, who had agreed to 20
    // before. The agreement is still null afterwards, so it ends with each new payer and doesn't
    // return along with the old one.
    await write(administrator, noor, { autoPayerId });
  }
  expect((await of(noor)).autoPayAgreed).toBeNull();
  await expect(write('Noor Haddad', sami, by('STRIPE'))).rejects.toThrow('role');
  expect((await of(sami)).clubData).toEqual({ clubMembership: { number: '7' } });
});

it('gives a profile another account’s address only with a password, and no phone number twice', async () => {
  const { ask, id, world } = setUp();
  const [laila, wren] = [id('Laila Haddad'), world.personNamed('Wren Ito')];
  const { contacts } = await ask('Noor Haddad', 'getContacts', {
    addressBookId: 101,
    userAccountIds: [laila],
  });
  const { firstName, lastName, address } = contacts[0]!;
  const profile = { firstName, lastName, address, targetUserAccountId: laila, email: wren.email };
  // The request is refused with the same word whether the password is absent or wrong, so the
  // error doesn't help anybody who is guessing.
  await expect(ask('Noor Haddad', 'updateProfile', profile)).rejects.toThrow('email');
  await expect(ask('Noor Haddad', 'updateProfile', { ...profile, password: 'guess' })).rejects.toThrow(
    'email',
  );
  // The number counts as the same, however it is written.
  const mobiles = wren.mobiles.map((mobile) => ({ ...mobile, number: mobile.number.replace('+44', '+44 ') }));
  const { addressId, addressBookId } = address;
  const update = { addressId, addressBookId, targetUserAccountId: laila, updateFields: { mobiles } };
  await expect(ask('Noor Haddad', 'updateProfile', update)).rejects.toThrow('phone number');
  await expect(ask(coach, 'updateProfile', update)).rejects.toThrow('phone number');
});

it('shows the administrators of all clubs only to the support team', async () => {
  const { ask, id } = setUp();
  const all = { lastActive: 0 };
  await expect(ask(administrator, 'allClubAdministrators', all)).rejects.toThrow('support staff');
  const { clubAdministators } = await ask('Brivel Support', 'allClubAdministrators', all);
  const wren = clubAdministators.find(({ firstName }) => firstName === 'Wren');
  // The exact list shows both clubs in which this member is an administrator. The check after it
  // makes sure that ordinary members don't end up in the same list.
  expect(wren?.dravoVouchers?.map(({ club }) => club)).toEqual(['tern', 'saltmarsh']);
  expect(firstNames(clubAdministators)).not.toContain('Noor');

  const noor = { targetUserAccountId: id('Noor Haddad') };
  await expect(ask(administrator, 'getSupportContact', noor)).rejects.toThrow('support staff');
  const { contact } = await ask('Brivel Support', 'getSupportContact', noor);
  expect(contact.dravoVouchers).toHaveLength(3);
});

it('offers a team’s calendar to its members, for calendar programs that can’t sign in', async () => {
  const { ask, otters, world } = setUp();
  const asked = { contactLabelId: otters };
  await expect(ask('Wren Ito', 'getTeamCalendar', asked)).rejects.toThrow('aren’t in this team');
  // The address itself gives access, since a calendar program can't sign in. It's therefore made
  // for one member, and the coach gets a different one for the same team, so that one can end
  // without the other.
  const { url } = await ask('Noor Haddad', 'getTeamCalendar', asked);
  // Each member has their own address for the calendar, which ends with their membership.
  expect(await ask(coach, 'getTeamCalendar', asked)).not.toEqual({ url });

  // The split happens right after `calendars/`, because the lookbehind matches the position and
  // not the text. An address ending in `calendars/abc` gives a folder ending in `calendars/` and
  // the name `abc`. A plain split would remove the folder's last part, which the handler's key
  // needs.
  const [folder = '', name = ''] = url.split(/(?<=calendars\/)/);
  const serveFile = calendarPaths(world)[`GET ${folder}` as `GET /${string}`];
  const readLines = (fileName: string) => {
    const { content } = serveFile?.({ subpath: fileName } as PathRequest) as FileResponse;
    return String(content).split('\r\n');
  };
  const lines = readLines(name);
  // The calendar format limits a line to 75 bytes, not counting the line break. Bytes are measured
  // instead of characters, because an accented letter takes more than one and a line could look
  // short enough while being too long.
  expect(lines.every((line) => Buffer.byteLength(line) <= 75)).toBe(true);
  expect(lines).toContain('SUMMARY:Training');
  expect(lines.filter((line) => line === 'BEGIN:VEVENT').length).toBeGreaterThan(10);

  // If she is signed out on her other devices, somebody who has this calendar on their phone only reads a hint.
  const noor = world.personNamed('Noor Haddad').userAccountId;
  // Signing out ends the access of the old address, but the program on the phone still fetches it.
  // It gets a single entry that explains what to do, and no line with a place, so nothing about
  // the events is given away.
  world.signOutEverywhere(noor);
  const linesAfterSignOut = readLines(name);
  expect(linesAfterSignOut.filter((line) => line.startsWith('SUMMARY:'))).toEqual([
    expect.stringMatching('^SUMMARY:To see the events of Under 12 Otters here'),
  ]);
  expect(linesAfterSignOut.join('')).not.toContain('LOCATION');
  const renewed = await ask('Noor Haddad', 'getTeamCalendar', asked);
  // The member asks for a new address, which shows the events again. From then on, the old one has
  // no entry at all, not even the hint, so a phone that has both doesn't show a needless request.
  expect(readLines(renewed.url.replace(folder, ''))).toContain('SUMMARY:Training');
  expect(readLines(name).join()).not.toContain('SUMMARY');

  world.leaveClub('saltmarsh', noor);
  // Leaving the club goes further than signing out: the address now leads to an error and not to
  // an empty calendar. The call is wrapped in a function because the handler throws at once and
  // doesn't return a promise.
  expect(() => serveFile?.({ subpath: name } as PathRequest)).toThrow('can’t find this calendar');
});

it('lets members whom a team’s manager invited join it, alone or with their family', async () => {
  const { ask, id, world, otters } = setUp();
  const [noor, bo] = [id('Noor Haddad'), id('Bo Li')];
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Vets')?.teamId ?? otters;
  const chats = chatsOf(world);
  const chat = chats.startChat('saltmarsh', [noor, bo, id(administrator)]);
  const link = `<a class="internalLink" data-link="join:team:${team}">Join us</a>`;
  const write = (userAccountId: number) => chats.addMessage(chat, { userAccountId, message: link });
  // The mother is the sender in every call. What varies is whom she adds, which message she relies
  // on and which role she asks for, so each refusal below can be traced to one of these three.
  const join = (
    targetUserId: number,
    { conversationMessageId }: { conversationMessageId: number },
    role = 'Player',
  ) =>
    ask('Noor Haddad', 'labelUser', {
      targetUserId,
      contactLabelId: team,
      sendNotifications: true,
      conversationMessageId,
      clubRoleId: rolesOf(world, 'saltmarsh').find(({ name }) => name === role)?.clubRoleId ?? 0,
    });
  const asked = write(id(administrator));
  // The message has the same link, but its author doesn't manage the team, so it gives no right to
  // join. The server must look at who wrote the message, because any member could type such a
  // link.
  await expect(join(noor, write(bo))).rejects.toThrow('managers');
  // The invitation covers the reader and her family, not another member of the same conversation,
  // and it doesn't allow her to choose the role of a manager. Her daughter may join, although she
  // isn't in the conversation herself.
  await expect(join(bo, asked)).rejects.toThrow('managers');
  await expect(join(noor, asked, 'Manager')).rejects.toThrow();
  await expect(join(id('Laila Haddad'), asked)).resolves.toBeTruthy();
  await expect(join(noor, asked)).resolves.toMatchObject({ addressLabel: { contactLabelId: team } });

  // A manager of the team joins for a child, or by mistake, and stays its manager.
  const place = world.membership('saltmarsh', noor)!.roles.find(({ teamId }) => teamId === team)!;
  // The role is changed directly in the world. Following the invitation again asks for a player,
  // but somebody who already manages the team must not lose that right by pressing a link.
  Object.assign(place, { name: 'Manager', isManager: true, isPlayer: false });
  expect((await join(noor, asked)).addressLabel.clubRole.name).toBe('Manager');

  // A guardian who joins becomes a player. Other members of the family stay guardians.
  Object.assign(place, { name: 'Guardian', isManager: false });
  expect((await join(noor, asked, 'Guardian')).addressLabel.clubRole.name).toBe('Guardian');
  // A guardian can become a player through the invitation, but the same request for a guardian
  // doesn't turn a player back. The role can thus rise from guardian to player to manager, and
  // repeated requests never lower it.
  expect((await join(noor, asked)).addressLabel.clubRole.name).toBe('Player');
  expect((await join(noor, asked, 'Guardian')).addressLabel.clubRole.name).toBe('Player');
});

it('lets parents add their child to a team after a notification from its manager', async () => {
  const { ask, id, world } = setUp();
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')?.teamId ?? 0;
  const sami = id('Sami Haddad');
  const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Player') ?? {};
  const place = { targetUserId: sami, contactLabelId: team, clubRoleId, sendNotifications: true };
  const join = () => ask('Noor Haddad', 'labelUser', place);
  const invite = (name: string) =>
    ask(name, 'sendNotification', {
      userAccountIds: [sami],
      message: 'Join us',
      targetUrl: `join:team:${team}`,
      showNotification: true,
    });
  // The coach's notification names the same team and child as the administrator's, yet it doesn't
  // let the mother add him. Delivering the notification and giving the right to join are separate
  // matters.
  await invite(coach);
  await expect(join()).rejects.toThrow('managers');
  await invite(administrator);
  await expect(join()).resolves.toMatchObject({ addressLabel: { contactLabelId: team } });
  const { unviewedNotifications = [] } = await ask('Noor Haddad', 'unviewedNotifications', {});
  const invitations = unviewedNotifications.filter(({ directMessage }) => directMessage);
  // Both notifications reached the mother, each marked with the child it concerns. So the first
  // attempt wasn't refused for lack of a notification, but because of who had sent it.
  expect(invitations.map(({ dependants }) => dependants)).toEqual([[sami], [sami]]);
  const { unviewedNotifications: ofManager = [] } = await ask(
    'Maëlle Kowalczyk',
    'unviewedNotifications',
    {},
  );
  expect(ofManager.map(({ interactionType }) => interactionType.name)).toContain('joined');
});

it.each(['notification', 'message'])(
  'ends an invitation by %s when a mother takes her daughter out of the team',
  async (way) => {
    const { ask, id, world } = setUp();
    const [mother, daughter] = ['Harriet Marsh', 'Aisha Marsh'];
    const contactLabelId = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')!.teamId;
    const chats = chatsOf(world);
    const chat = chats.startChat('saltmarsh', [id(administrator), id(daughter)]);
    // Gives the id of the message for an invitation in a conversation, and an empty object for a
    // notification. `join` passes the id on if there is one. Otherwise the server has to find the
    // notification by itself.
    const invite = async () => {
      if (way === 'message') {
        const message = `<a class="internalLink" data-link="join:team:${contactLabelId}">Join us</a>`;
        return chats.addMessage(chat, { userAccountId: id(administrator), message });
      }
      const targetUrl = `join:team:${contactLabelId}`;
      const notification = { userAccountIds: [id(daughter)], message: 'Join us', targetUrl };
      await ask(administrator, 'sendNotification', { ...notification, showNotification: true });
      return {};
    };
    const join = async ({ conversationMessageId }: { conversationMessageId?: number }) => {
      const role = { contactLabelId, clubRoleId: 1, sendNotifications: true };
      const reply = await ask(daughter, 'labelUser', {
        ...role,
        targetUserId: id(daughter),
        ...(conversationMessageId && { conversationMessageId }),
      });
      return reply.addressLabel;
    };
    const invitation = await invite();
    const { addressLabelId } = await join(invitation);
    // The mother ends her daughter's membership of the team, and the invitation used before must
    // lose its force with it. If it still counted, the daughter could undo the decision with the
    // same link.
    await ask(mother, 'unLabelUser', { targetUserId: id(daughter), contactLabelId, addressLabelId });
    await expect(join(invitation)).rejects.toThrow('managers');
    // A new invitation counts from the next millisecond on.
    await new Promise((resolve) => setTimeout(resolve, 2));
    await expect(join(await invite())).resolves.toMatchObject({ contactLabelId });
  },
);

it('tells the coach when an administrator adds a child to the team, but not who coaches it from now on', async () => {
  const { ask, id, world } = setUp();
  const contactLabelId = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds')?.teamId ?? 0;
  // The role is looked up by its name in this club, because role ids belong to the club. If the
  // name isn't found, the id becomes 0.
  const add = (name: string, roleName: string) => {
    const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find((role) => role.name === roleName) ?? {};
    const place = { targetUserId: id(name), contactLabelId, clubRoleId, sendNotifications: true };
    return ask(administrator, 'labelUser', place);
  };
  const newsOf = async (name: string) => {
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    return unviewedNotifications.map(({ interactionType }) => interactionType.name);
  };
  // She becomes a manager before the child joins, and this order is essential. Her own appointment
  // must not appear as “joined”, while the child added afterwards must, since she is by then the
  // one to be told.
  await add('Wren Ito', 'Manager');
  expect(await newsOf('Wren Ito')).not.toContain('joined');
  await add('Laila Haddad', 'Player');
  expect(await newsOf('Wren Ito')).toContain('joined');
});

it('tells players who leave their only team for the section above which team they have left', async () => {
  const { ask, id, world } = setUp();
  const [section, team, otherTeam] = ['Seniors', 'Women’s 2nds', 'Men’s 1sts'].map(
    (name) => world.teamsOf('saltmarsh').find((entry) => entry.name === name)!.teamId,
  );
  const newsAfterMove = async (name: string, formerTeamId = 0) => {
    const { clubRoleId = 0 } = rolesOf(world, 'saltmarsh').find((role) => role.name === 'Player') ?? {};
    const place = { contactLabelId: section!, clubRoleId, formerTeamId, sendNotifications: true };
    await ask('Maëlle Kowalczyk', 'labelUser', { ...place, targetUserId: id(name) });
    const { unviewedNotifications = [] } = await ask(name, 'unviewedNotifications', {});
    // Picks the news about the section, because other notifications may be waiting too. The result
    // pairs the kind of news with the name of the former team, if one is given.
    const news = unviewedNotifications.find(({ contactLabel }) => contactLabel?.name === 'Seniors');
    return [news?.interactionType.name, news?.contactLabel?.formerTeam];
  };
  // Both requests name a former team, but with different results: “transferred” with the team's
  // name for the first player, plain “added” without one for the second. The server checks the
  // team against the player's own roles before it tells anybody that they have left it.
  expect(await newsAfterMove('Wren Ito', team)).toEqual(['transferred', 'Women’s 2nds']);
  expect(await newsAfterMove('Valentina Murphy', otherTeam)).toEqual(['added', undefined]);
});

it('keeps at least one administrator with full rights in every club', async () => {
  const { ask, id, world } = setUp();
  // These rights leave the person an administrator who handles money but, with `noClubAdmin`,
  // can't set up the club. Such an administrator doesn't count towards the one that each club
  // needs, just as `isLastAdministrator` counts by `canSetUpClub` and not by the title.
  const limit = async (name: string) => {
    const { addressId } = world.membership('saltmarsh', id(name))!;
    const clubAccesses = { roleRef: 'treasurer', access: { isTreasurer: true, noClubAdmin: true } } as const;
    const member = { addressId, addressBookId: 101, targetUserAccountId: id(name) };
    return ask(administrator, 'updateProfile', { ...member, updateFields: { address: { clubAccesses } } });
  };
  const wren = { targetUserAccountId: id('Wren Ito'), action: 'add' } as const;
  const place = world.membership('saltmarsh', id('Wren Ito'))!;
  // An applicant can't become an administrator, since the club would then be in the hands of
  // somebody who hasn't been accepted. The mark is removed again so that the same request can
  // succeed.
  place.waiting = { since: 1, teamId: 0, message: '' };
  await expect(ask(administrator, 'clubAdmin', wren)).rejects.toThrow(
    'Please accept them into the club first',
  );
  delete place.waiting;
  await ask(administrator, 'clubAdmin', wren);
  await limit('Wren Ito');
  // The other administrator was limited in the step before, so this one is the last with full
  // rights. Both ways of losing them are tried: limiting them through the profile and giving up
  // the role with `clubAdmin`.
  await expect(limit(administrator)).rejects.toThrow('needs an administrator');
  const own = { targetUserAccountId: id(administrator), action: 'remove' } as const;
  await expect(ask(administrator, 'clubAdmin', own)).rejects.toThrow('needs an administrator');
});

it('lets an administrator remove themselves from the club if there is another one', async () => {
  const { ask, id, world } = setUp();
  const targetUserAccountId = id(administrator);
  // The second administrator must be appointed first, or removing oneself would leave the club
  // without any. She then writes a note about him, so the test also covers leaving a club that
  // keeps notes on the person.
  await ask(administrator, 'clubAdmin', { targetUserAccountId: id('Wren Ito'), action: 'add' });
  const { addressId } = world.membership('saltmarsh', targetUserAccountId)!;
  const updateFields = { address: { notes: 'Has the keys to the boathouse' } };
  await ask('Wren Ito', 'updateProfile', {
    addressId,
    addressBookId: 101,
    targetUserAccountId,
    updateFields,
  });
  await ask(administrator, 'deleteContact', { targetUserAccountId });
  expect(world.membership('saltmarsh', targetUserAccountId)).toBeUndefined();
});

it('removes parents from a team with their last child, and keeps the answers of a member who returns', async () => {
  const { world, ask, id, otters: teamId } = setUp();
  const isThere = () =>
    world.membership('saltmarsh', id('Noor Haddad'))?.roles.some((role) => role.teamId === teamId);
  expect(isThere()).toBe(true);
  const told: unknown[] = [];
  // Records the recipients of each push together with the children it lists for them. The keys of
  // an object are texts, which is why the expected id is converted with `String` below.
  world.sendPush = ({ data, userIds }) => {
    const { contact } = data as { contact?: Contact };
    told.push([userIds, Object.keys(contact?.dependants[101] ?? {})]);
  };
  // Only the child is deleted, yet the mother also leaves his team, since she was there for him.
  // Her other child remains in the club, so the push to her phone must list that one and no longer
  // the deleted one.
  await ask(administrator, 'deleteContact', { targetUserAccountId: id('Sami Haddad') });
  expect(isThere()).toBe(false);
  // The parents’ phones no longer show the child.
  expect(told).toContainEqual([[id('Noor Haddad')], [String(id('Laila Haddad'))]]);

  const { questionsByClub, answers } = questionsAndAnswersOf(world);
  const { registrationOptionId, clubOption } = questionsByClub
    .get('saltmarsh')!
    .find(({ title }) => title === 'Emergency contact')!;
  const wren = id('Wren Ito');
  const said = () => answers.get(`${registrationOptionId} ${wren}`)?.textValue;
  const before = said();
  // The address is read before the deletion, because the invitation needs the same one to
  // recognise the returning person.
  const { email } = world.accounts.get(wren)!;
  await ask(administrator, 'deleteContact', { targetUserAccountId: wren });
  const listed = {
    clubRegistrationOptionId: clubOption!.clubRegistrationOptionId,
    registrationOptionValue: { userAccountId: -1, textValue: 'From an old list' },
  };
  const person = { firstName: 'Wren', lastName: 'Ito', email, delayInvite: true, emailUser: true };
  await ask(administrator, 'inviteUser', {
    ...person,
    contactLabelId: teamId,
    clubRoleId: 1,
    registrationOptionValues: [listed as never],
  });
  // The earlier answer must exist, or two undefined values would count as equal. The value from
  // the imported list is older than what the member said, so it must not replace it.
  expect(before).toBeTruthy();
  expect(said()).toBe(before);
});

it('restores a returning child’s parents, but not those of a person who is now an adult', async () => {
  const { ask, id, world } = setUp();
  const [targetUserAccountId, contactLabelId] = [id('Sami Haddad'), 0];
  const sami = world.accounts.get(targetUserAccountId)!;
  const { firstName, lastName, dob = '' } = sami;
  // With an address of his own, the child can be recognised when he is invited again. His
  // guardians are read before the first deletion, as they're stored in the membership that is
  // about to end.
  sami.email = 'sami@people.example';
  const { guardianIds } = world.membership('saltmarsh', targetUserAccountId)!;
  // Two rounds on the same account: with the original birthday the guardians come back, and with a
  // birthday in 2001 they don't. The second round deletes the membership that the first one
  // restored, so the order of the rounds matters.
  for (const [birthday, parents] of [
    [dob, guardianIds],
    ['01/02/2001', []],
  ] as const) {
    await ask(administrator, 'deleteContact', { targetUserAccountId });
    sami.dob = birthday;
    const typed = { firstName, lastName, email: sami.email, dob: birthday, contactLabelId, clubRoleId: 0 };
    await ask(administrator, 'inviteUser', { ...typed, delayInvite: true });
    expect(world.membership('saltmarsh', targetUserAccountId)!.guardianIds).toEqual(parents);
  }
});

it('keeps a returning member’s “no” to photos and their allergy', async () => {
  const { ask, id, otters: contactLabelId } = setUp();
  const targetUserAccountId = id('Wren Ito');
  const asked = { addressBookId: 101, userAccountIds: [targetUserAccountId] };
  const { contacts } = await ask(administrator, 'getContacts', asked);
  const { addressId, addressBookId } = contacts![0]!.address;
  // Two of these values protect the member and one permits something. The difference decides what
  // returns with them: the “no” to photos and the medical mark are restored, while the consent to
  // publication is gone and has to be given again.
  const said = { photoPermission: false, publicationConsent: true, hasMedicalData: true };
  await ask(administrator, 'updateProfile', {
    addressId,
    addressBookId,
    targetUserAccountId,
    updateFields: { address: said },
  });
  await ask(administrator, 'deleteContact', { targetUserAccountId });
  const person = { firstName: 'Wren', lastName: 'Ito', email: contacts![0]!.email, delayInvite: true };
  const back = await ask(
    administrator,
    'inviteUser',
    completeRequest('inviteUser', { ...person, contactLabelId, clubRoleId: 1 }),
  );
  const { address } = (back as { contact: Contact }).contact;
  expect(address).toMatchObject({ photoPermission: false, hasMedicalData: true });
  expect(address.publicationConsent).toBeUndefined();
});

it('hides a member from the club’s pages after a “no” to photos in the form, even if the app’s setting changed in between', async () => {
  const { ask, id, world } = setUp();
  const sami = id('Sami Haddad');
  // The first question is turned into a yes-or-no question about photos, right in the club's own
  // list. The listener below records whose photos the club's pages are told to hide.
  const question = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh')![0]!;
  Object.assign(question, { type: 'BOOLEAN', medicalData: false, photoPermission: true });
  const hidden: number[] = [];
  world.memberHiddenListeners.push((_, userAccountId) => hidden.push(userAccountId));
  const answer = async (booleanValue: boolean) => {
    const value = { userAccountId: sami, booleanValue, answered: Date.now() };
    await ask('Noor Haddad', 'answerRegistrationOption', { registrationOption: { ...question, value } });
    const asked = { addressBookId: 101, userAccountIds: [sami] };
    return (await ask(administrator, 'getContacts', asked)).contacts[0]!.address;
  };
  const { addressId, addressBookId } = await answer(true);
  // `withdrawn` refers to this object and doesn't copy it. Changing `photoPermission` in it
  // further down therefore changes what the second request sends, and replacing the object would
  // have no effect.
  const updateFields = { address: { photoPermission: false, publicationConsent: false } };
  const withdrawn = { addressId, addressBookId, targetUserAccountId: sami, updateFields };
  await ask('Noor Haddad', 'updateProfile', withdrawn);
  // Repeating the same “yes” does not restore the permission.
  expect((await answer(true)).photoPermission).toBe(false);
  updateFields.address.photoPermission = true;
  await ask('Noor Haddad', 'updateProfile', withdrawn);
  // Emptying the array keeps the one that the listener writes to. What was recorded for the
  // earlier withdrawal is removed, so the final check counts just the “no” from the form, which
  // must hide the member exactly once.
  hidden.length = 0;
  expect((await answer(false)).photoPermission).toBe(false);
  expect(hidden).toEqual([sami]);
});

it('combines the protective answers of a child who was entered twice, whichever parent gave them', async () => {
  const { ask, id, world } = setUp();
  const [sameAs, sami] = [id('Sami Haddad'), world.personNamed('Sami Haddad')];
  const { firstName, lastName, dob } = sami;
  // The second account has the same name and birthday but its own id and another guardian. This is
  // what a club has when each parent has entered the child separately.
  const { userAccountId: twice } = world.addAccount({ firstName, lastName, dob, email: '' });
  world.joinClub('saltmarsh', twice, { namedGuardianIds: [id('Bo Li')] });
  const questions = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh')!;
  const [medical, emergency, phone, photos] = questions.slice(0, 4);
  Object.assign(photos!, { type: 'BOOLEAN', photoPermission: true });
  // Answers are matched to questions by position, so the lists below follow the order medical,
  // emergency contact, phone, photos. An empty object stores an answer without a value, which
  // leaves room for the other record's answer.
  const say = async (who: string, userAccountId: number, answers: object[]) => {
    for (const [at, answer] of answers.entries()) {
      const registrationOption = { ...questions[at]!, value: { userAccountId, ...answer } };
      await ask(who, 'answerRegistrationOption', { registrationOption });
    }
  };
  await say('Noor Haddad', sameAs, [{ textValue: 'None' }, {}, { textValue: '1' }, { booleanValue: true }]);
  await say('Bo Li', twice, [
    { textValue: 'Nut allergy' },
    { textValue: 'Bo' },
    { textValue: '2' },
    { booleanValue: false },
  ]);
  // With `sameAs`, the deletion first passes the answers on to the record that stays. Without it,
  // an allergy that only one parent had mentioned would be lost with the duplicate.
  await ask(administrator, 'deleteContact', { targetUserAccountId: twice, sameAs });
  const { answers } = questionsAndAnswersOf(world);
  const kept = [medical, emergency, phone, photos].map((question) => {
    const { textValue, booleanValue } = answers.get(`${question!.registrationOptionId} ${sameAs}`)!;
    return textValue ?? booleanValue;
  });
  // Each value shows one rule: “Nut allergy” wins over “None”, “Bo” fills the gap, “1” stays
  // because the remaining record has an answer already, and false wins over the permission for
  // photos. The marks on the address must follow the combined answers.
  expect(kept).toEqual(['Nut allergy', 'Bo', '1', false]);
  const { addressId } = world.membership('saltmarsh', sameAs)!;
  const marks = { hasMedicalData: true, photoPermission: false };
  expect(directoryOf(world).addresses.get(addressId)).toMatchObject(marks);
});

it('lets only treasurers appoint a treasurer, even through an invitation', async () => {
  const { ask, id, otters: contactLabelId } = setUp();
  // In this request, just the name says that the role has to do with money, since both flags are
  // false. A check of the flags alone would let the coach give it to anybody.
  const role = { name: 'Section treasurer', isManager: false, isPlayer: false };
  const { clubRole } = await ask(administrator, 'createClubRole', role);
  const { clubRoleId } = clubRole;
  const targetUserId = id('Wren Ito');
  const sendNotifications = false;
  const place = ask(coach, 'labelUser', { targetUserId, contactLabelId, clubRoleId, sendNotifications });
  await expect(place).rejects.toThrow('treasurers');
  const person = { firstName: 'Eve', lastName: 'Reed', email: 'eve@mail.example', emailUser: true };
  // An invitation gives a role too, so it's a second way to appoint a treasurer and needs the same
  // check. The administrator's invitation shows that the role itself can be given this way.
  const invite = (who: string) => ask(who, 'inviteUser', { ...person, contactLabelId, clubRoleId });
  await expect(invite(coach)).rejects.toThrow('treasurers');
  expect(await invite(administrator)).toMatchObject({ contact: { firstName: 'Eve' } });
});

it('corrects swapped names if people are deleted and imported again', async () => {
  const { world, ask, otters: contactLabelId } = setUp();
  const known = { email: 'ava@list.example', delayInvite: true, emailUser: true };
  const bringIn = async (names: { firstName: string; lastName: string; dob?: string }) => {
    const person = { ...known, ...names, contactLabelId, clubRoleId: 1 };
    return ((await ask(administrator, 'inviteUser', person)) as { contact: Contact }).contact.userAccountId;
  };
  const targetUserAccountId = await bringIn({ firstName: 'SMITH', lastName: 'AVA' });
  await ask(administrator, 'deleteContact', { targetUserAccountId });
  // The address is the same while the names have changed places. The import must find the earlier
  // account by it, return the same id and take over the corrected names along with the birthday.
  expect(await bringIn({ firstName: 'AVA', lastName: 'SMITH', dob: '03/04/2012' })).toBe(targetUserAccountId);
  // These two steps play the person's first visit: the address is confirmed and the club is
  // opened. The corrected names must still be shown after that, not the ones from the first
  // import.
  findOrCreateConfirmedAccount(world, known.email);
  world.recordClubOpened('saltmarsh', targetUserAccountId);
  const ava = world.personIn('saltmarsh', targetUserAccountId);
  expect(ava).toMatchObject({ firstName: 'AVA', lastName: 'SMITH', dob: '03/04/2012' });
});

it('adds nobody twice whose new phone number belongs to somebody in another club', async () => {
  const { world, ask, otters: contactLabelId } = setUp();
  const numbers = ['+447911000001', '+447911000002', '+447911000003'];
  // Only the second and third number get an owner elsewhere, and the first stays free. The rounds
  // below need both situations.
  for (const number of numbers.slice(1)) {
    world.addAccount({
      firstName: 'Eve',
      lastName: 'Reed',
      email: '',
      mobiles: [{ number, mobileVerified: true }],
    });
  }
  const person = { firstName: 'Ivy', lastName: 'Marsden', email: 'ivy@list.example', delayInvite: true };
  const bringIn = (mobileNumber: string) =>
    ask(administrator, 'inviteUser', {
      ...person,
      mobileNumber,
      emailUser: true,
      contactLabelId,
      clubRoleId: 1,
    });
  // On the account of the number’s owner, the club’s own record contains the address.
  for (const [firstNumber, newNumber] of [numbers, numbers.slice(1)] as [string, string][]) {
    // The first round uses numbers 1 and 2, the second 2 and 3. So the person is first entered
    // with a free number and then with one that already belongs to another account. In both
    // rounds, repeating the import with somebody else's number must be recognised by name and
    // address as the same member.
    const { contact } = (await bringIn(firstNumber)) as { contact: Contact };
    expect(await bringIn(newNumber)).toEqual({ message: 'Ivy is already part of this club' });
    // She is removed after each round, since the next one must be able to add her anew and not be
    // told that she's already there.
    await ask(administrator, 'deleteContact', { targetUserAccountId: contact.userAccountId });
  }
});

it('creates no past answers, invoices or event replies for an invited person', async () => {
  const { world, ask, otters: contactLabelId } = setUp();
  const person = { firstName: 'Leo', lastName: 'Ruiz', email: 'leo@mail.example', emailUser: true };
  const invited = await ask(administrator, 'inviteUser', { ...person, contactLabelId, clubRoleId: 1 });
  const { userAccountId } = (invited as { contact: Contact }).contact;
  const { answers } = questionsAndAnswersOf(world);
  expect([...answers.values()].filter((answer) => answer.userAccountId === userAccountId)).toEqual([]);
  expect(ledgerOf(world)('saltmarsh').findInvoices((bill) => bill.userAccountId === userAccountId)).toEqual(
    [],
  );
  const calendar = calendarOf(world, 'saltmarsh');
  // Goes through the events of the club and keeps the person's place in each one that has it.
  // Places must exist, since a new member is invited to the team's events, but none may have a
  // reply that the person never gave.
  const places = [...eventsOf(world)('saltmarsh').values()].flatMap(
    (event) => calendar.inviteesOf(event).get(userAccountId) ?? [],
  );
  expect(places.length).toBeGreaterThan(0);
  expect(places.filter(({ responseType }) => responseType)).toEqual([]);
});

it('adds a person without a team to the new members, with their shirt number', async () => {
  const world = new World();
  // The role of a manager is chosen on purpose. The person has no team to manage, so the check at
  // the end expects the place among the new members without the manager right.
  const role = rolesOf(world, 'saltmarsh').find(({ name }) => name === 'Manager')!;
  const position = { shirtNo: '14', position: 'GKP' };
  const person = {
    firstName: 'Tom',
    lastName: 'Reed',
    email: 'tom@mail.example',
    contactLabelId: -1,
    address: { position },
  };
  const { contact } = await requestSender(world)(
    'Gwenllian Prys-Abercrombie',
    'inviteUser',
    completeRequest('inviteUser', {
      ...person,
      clubRoleId: role.clubRoleId,
    }),
  );
  // Pairs the name of each team with the manager flag. The exact comparison also shows that there
  // is a single place, so the person wasn't added to any other team.
  const places = contact!.addressLabels.map(({ contactLabelId, clubRole }) => [
    world.teams.get(contactLabelId)?.name,
    clubRole.isManager,
  ]);
  expect(places).toEqual([['New members', false]]);
  expect(contact!.address.position).toEqual(position);
});

it('asks members who join another section only for that section’s additional questions', async () => {
  const { ask, id, otters, world } = setUp();
  const wren = id('Wren Ito');
  const checked = async () => {
    const { contacts } = await ask('Wren Ito', 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
    return contacts.find(({ userAccountId }) => userAccountId === wren)?.regData?.checked;
  };
  // This is the club's own list, so adding a question to it further down changes what the server
  // asks. The copy has a new id and is limited to the juniors by `contactLabelIds`.
  const questions = questionsAndAnswersOf(world).questionsByClub.get('saltmarsh')!;
  const juniors = world.teams.get(otters)!.parentId;
  const put = (contactLabelId: number) =>
    ask(administrator, 'labelUser', {
      targetUserId: wren,
      contactLabelId,
      clubRoleId: 1,
      sendNotifications: false,
    });
  const [first] = questions;
  const clubOption = { ...first!.clubOption!, clubRegistrationOptionId: 9001, contactLabelIds: [juniors] };
  questions.push({ ...first!, registrationOptionId: 9001, clubOption });
  const seniors = world.teamsOf('saltmarsh').find(({ name }) => name === 'Veterans')!;
  // This team isn't under the juniors, so the additional question doesn't concern it and the
  // earlier check stays valid. Joining the team inside the juniors then sets the value to -1, and
  // the member is asked again.
  await put(seniors.teamId);
  expect(await checked()).toBeGreaterThan(0);
  await put(otters);
  expect(await checked()).toBe(-1);
});

it('adds sign-in details for people who came of age without any, if necessary after a parent agrees', async () => {
  const { ask, id, world } = setUp();
  const parentIds = [id('Noor Haddad')];
  const adult = { lastName: 'Vale', email: '', dob: '01/02/2000', parentIds };
  // Creates an adult who still has a parent on the account and in each club but no address to sign
  // in with. The number of clubs decides below whether an administrator can enter one alone.
  const grown = (firstName: string, clubs: string[]) => {
    const account = world.addAccount({ ...adult, firstName });
    for (const club of clubs) {
      world.joinClub(club, account.userAccountId, { namedGuardianIds: parentIds });
    }
    return account;
  };
  const enter = (who: string, { firstName, userAccountId: targetUserAccountId }: Account) =>
    ask(who, 'updateProfile', {
      firstName,
      lastName: 'Vale',
      email: `${firstName}@people.example`,
      targetUserAccountId,
    });

  const idris = grown('Idris', ['saltmarsh']);
  // With a single club, the administrator's entry is stored at once and nobody has to confirm it.
  expect(await enter(administrator, idris)).not.toHaveProperty('toConfirm');
  expect(idris.email).toBe('Idris@people.example');
  // The address is looked up in lower case although it was entered with a capital letter. `toBe`
  // compares the objects themselves, so signing in must lead to this very account and not create a
  // second one.
  expect(findOrCreateConfirmedAccount(world, 'idris@people.example')).toBe(idris);

  const [amal, nadia] = [grown('Amal', ['saltmarsh', 'brannocs']), grown('Nadia', ['saltmarsh', 'brannocs'])];
  // A parent may enter the address directly even though two clubs are involved. For the same
  // situation, the administrator's request waits for consent and the address stays empty until
  // then.
  await enter('Noor Haddad', amal);
  expect(amal.email).toBe('Amal@people.example');
  expect(await enter(administrator, nadia)).toMatchObject({ toConfirm: true });
  expect(nadia.email).toBe('');
  const { to, text } = world.outbox.letters.at(-1)!;
  // There is no address of her own to write to, so the letter goes to the parent and names the
  // person concerned. Once the parent has confirmed through the page, the address that the
  // administrator entered is stored.
  expect([to, text]).toEqual([
    world.personNamed('Noor Haddad').email,
    expect.stringContaining('Nadia signs in'),
  ]);
  const [, rest = ''] = /confirm\/(\S+)/.exec(text) ?? [];
  signInChangePaths(world)['POST /brivel/profile/confirm/']!({
    subpath: rest,
    language: 'en',
  } as PathRequest);
  expect(nadia.email).toBe('Nadia@people.example');
});
