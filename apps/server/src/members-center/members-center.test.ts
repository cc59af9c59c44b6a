import { describe, expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { checkInAtVenue } from '../check-in/locations';
import { calendarOf } from '../events/state';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

const administrator = 'Gwenllian Prys-Abercrombie';

function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = requestSender(world);
  return { world, ask, id };
}

it('shows a relative a child’s details only while they are the child’s guardian', async () => {
  const { ask, id, world } = setUp();
  const [wren, sami] = [id('Wren Ito'), id('Sami Haddad')];
  const link = { guardianUserId: wren, dependantUserId: sami, relationshipType: 'Aunt' };
  await expect(ask('Wren Ito', 'addUserRelation', { ...link, guardian: true })).rejects.toThrow(
    'administrators',
  );
  const detailsOfSami = async () => {
    const found = await ask('Wren Ito', 'getContacts', { addressBookId: 101, userAccountIds: [sami] });
    return !!found.contacts[0]?.address.address1;
  };
  const { dependant } = await ask(administrator, 'addUserRelation', { ...link, guardian: false });
  expect(dependant.guardians['101']?.[wren]).toMatchObject({ guardian: false, relationshipType: 'Aunt' });
  expect(await detailsOfSami()).toBe(false);
  const isOnTeam = () =>
    world.membership('saltmarsh', wren)?.roles.some(({ name }) => name === 'Guardian') ?? false;
  await ask(administrator, 'addUserRelation', { ...link, guardian: true });
  expect([await detailsOfSami(), isOnTeam()]).toEqual([true, true]);
  // One of two separated parents loses the rights of a guardian.
  await ask(administrator, 'addUserRelation', { ...link, guardian: false });
  expect([await detailsOfSami(), isOnTeam()]).toEqual([false, false]);
  const turned = { guardianUserId: sami, dependantUserId: wren, relationshipType: 'Son', guardian: true };
  await expect(ask(administrator, 'addUserRelation', turned)).rejects.toThrow('other way');

  const ids = { guardianUserId: wren, dependantUserId: sami };
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: true });
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: false });
});

it('restores a mother’s rights in all clubs if an administrator makes her a guardian again', async () => {
  const { ask, id, world } = setUp();
  const guardianUserId = id('Noor Haddad');
  const child = { firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015' };
  const { userAccountId: dependantUserId } = world.addAccount({ ...child, parentIds: [guardianUserId] });
  world.joinClub('saltmarsh', dependantUserId, { namedGuardianIds: [guardianUserId] });
  const link = { guardianUserId, dependantUserId, relationshipType: 'Mum' };
  const parents: number[][] = [];
  for (const guardian of [true, false, true]) {
    const { dependant } = await ask(administrator, 'addUserRelation', { ...link, guardian });
    expect(dependant.guardians['101']?.[guardianUserId]?.relationshipType).toBe('Mum');
    parents.push(world.parentIdsOf(dependantUserId));
  }
  expect(parents).toEqual([[guardianUserId], [], [guardianUserId]]);
});

describe('a guardian named only by an administrator', () => {
  const founder = 'Tomasz Quill';
  const named = () => {
    const { world, ask, id } = setUp();
    /** The guardian runs a club that the child has opened. The child joins another club later. */
    const claim = async (child: number, joined = Date.now() - 1000) => {
      world.joinClub('tern', id(founder), { isAdministrator: true });
      world.joinClub('tern', child, { joined });
      const ids = { guardianUserId: id(founder), dependantUserId: child };
      await ask(
        founder,
        'addUserRelation',
        { ...ids, relationshipType: 'Father', guardian: true },
        { club: 'tern' },
      );
      world.joinClub('hollowood', child);
    };
    const inChats = (child: number, areTwo = false) =>
      chatsOf(world).guardians.withGuardians('hollowood', [child], { isByChoice: areTwo });
    const child = (parentIds?: number[]) =>
      world.addAccount({ firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015', parentIds });
    return { world, ask, id, claim, inChats, child };
  };

  it('has no rights over the child in other clubs, even after removing the child’s parents in their own club', async () => {
    const { world, ask, id, claim, inChats, child } = named();
    const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
    await claim(sami);
    expect(inChats(sami)).toEqual([sami, noor]);
    const venue = [...calendarOf(world, 'saltmarsh').venues.values()].find(({ kestroUrl }) => kestroUrl)!;
    const data = { kestroUrl: venue.kestroUrl, userAccountId: sami, eventFixtureId: 0, name: 'Sami Haddad' };
    // The founder can check him in only as a visitor.
    const [his, hers] = [id(founder), noor].map(
      (who) => checkInAtVenue(world, data as never, who).userAccountId,
    );
    expect([his, hers]).toEqual([0, sami]);

    const kofi = child([noor]);
    const { userAccountId } = kofi;
    world.joinClub('tern', noor);
    await claim(userAccountId, 1);
    const profile = { firstName: 'Kofi', lastName: 'Haddad', targetUserAccountId: userAccountId };
    await ask(founder, 'updateProfile', { ...profile, email: 'founder@people.example' }, { club: 'tern' });
    expect(kofi.email).toBe('');
    expect(world.outbox.letters.at(-1)?.to).toBe(world.personNamed('Noor Haddad').email);
  });

  it('joins a conversation between the child and one adult until a family names the parents, unless the guardian runs a club', async () => {
    const { world, id, claim, inChats, child } = named();
    const { userAccountId } = child();
    await claim(userAccountId);
    expect(inChats(userAccountId, true)).toEqual([userAccountId]);
    const wren = id('Wren Ito');
    world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: [wren], joined: 1 });
    expect([inChats(userAccountId, true), inChats(userAccountId)]).toEqual([
      [userAccountId, wren],
      [userAccountId],
    ]);
    world.accounts.get(userAccountId)!.parentIds = [id('Noor Haddad')];
    expect(inChats(userAccountId, true)).toEqual([userAccountId]);
  });

  it('joins such a conversation again after the first club has deleted the child and invited them back', async () => {
    const { world, ask, id, claim, inChats, child } = named();
    const kofi = child();
    const { userAccountId } = kofi;
    kofi.email = 'kofi@people.example';
    world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: [id('Wren Ito')], joined: 1 });
    await claim(userAccountId);
    await ask(administrator, 'deleteContact', { targetUserAccountId: userAccountId });
    const { firstName, lastName, email, dob = '' } = kofi;
    const typed = { firstName, lastName, email, dob, mobileNumber: '', contactLabelId: 0, clubRoleId: 0 };
    await ask(administrator, 'inviteUser', { ...typed, delayInvite: true });
    expect(world.membership('saltmarsh', userAccountId)).toMatchObject({
      guardianIds: [id('Wren Ito')],
      firstJoined: 1,
    });
    expect(world.membership('saltmarsh', userAccountId)!.joined).toBeGreaterThan(1);
    world.recordClubOpened('saltmarsh', userAccountId);
    expect(inChats(userAccountId, true)).toEqual([userAccountId, id('Wren Ito')]);
  });
});

it('adds a child’s parents from earlier clubs to conversations until a parent who does not run the club is a member', async () => {
  const { id, world } = setUp();
  const [father, mother] = [id('Noor Haddad'), id('Bo Li')];
  const son = { firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015' };
  const { userAccountId } = world.addAccount({ ...son, parentIds: [father, mother] });
  world.joinClub('saltmarsh', userAccountId, { namedGuardianIds: [father], joined: 1 });
  const here = world.joinClub('tern', mother);
  world.joinClub('tern', userAccountId, { namedGuardianIds: [mother] });
  const readers = () => chatsOf(world).guardians.withGuardians('tern', [userAccountId]).slice(1);
  expect(readers()).toEqual([mother]);
  here.isAdministrator = true;
  expect(readers()).toEqual([mother, father]);
  here.isAdministrator = false;
  // If the club entered the mother and she never signed in, the father still reads along. The same applies if nobody
  // has confirmed her address.
  here.detailsTypedByClub = world.accounts.get(mother);
  expect(readers()).toEqual([mother, father]);
  delete here.detailsTypedByClub;
  world.accounts.get(mother)!.mobiles = [];
  world.unverifiedAccountIds.add(mother);
  expect(readers()).toEqual([mother, father]);
});

it('removes a guardian together with the last child, even if the guardian was on a team in a past season', async () => {
  const { ask, world } = setUp();
  const join = (firstName: string, fields: object = {}) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '' });
    return world.joinClub('saltmarsh', userAccountId, fields);
  };
  const place = {
    addressLabelId: 99_999,
    teamId: 99_999,
    name: 'Guardian',
    isManager: false,
    isPlayer: false,
  };
  const adult = join('Ana', { roles: [place] });
  const child = join('Leo', { namedGuardianIds: [adult.userAccountId] });
  const ids = { guardianUserId: adult.userAccountId, dependantUserId: child.userAccountId };
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: true });
  expect(world.membership('saltmarsh', adult.userAccountId)).toBeUndefined();
});

it('keeps a treasurer without a team in the club after they stop being a guardian', async () => {
  const { ask, world } = setUp();
  const join = (firstName: string, fields: object = {}) =>
    world.joinClub(
      'saltmarsh',
      world.addAccount({ firstName, lastName: 'Ruiz', email: '' }).userAccountId,
      fields,
    );
  const { userAccountId: guardianUserId } = join('Ana', { isTreasurer: true });
  const { userAccountId: dependantUserId } = join('Leo', { namedGuardianIds: [guardianUserId] });
  await ask(administrator, 'deleteUserRelation', { guardianUserId, dependantUserId });
  expect(world.membership('saltmarsh', guardianUserId)?.isTreasurer).toBe(true);
});

it('does not make one child the guardian of another, even if father and son share a name', async () => {
  const { ask, id } = setUp();
  const [sami, laila] = [id('Sami Haddad'), id('Laila Haddad')];
  const link = { guardianUserId: sami, dependantUserId: laila, relationshipType: 'Brother' };
  await expect(ask(administrator, 'addUserRelation', { ...link, guardian: true })).rejects.toThrow('adult');
  await ask(administrator, 'addUserRelation', { ...link, guardian: false });
});

it('hides a club’s notifications from former members', async () => {
  const { ask, id, world } = setUp();
  const wren = id('Wren Ito');
  const message = { userAccountIds: [wren], message: 'The car park is closed', targetUrl: '' };
  await ask(administrator, 'sendDirectMessage', completeRequest('sendDirectMessage', message));
  const clubs = async () => {
    const { unviewedNotifications = [] } = await ask('Wren Ito', 'unviewedNotifications', {});
    return unviewedNotifications.map(({ dravoVoucher }) => dravoVoucher?.club);
  };
  expect(await clubs()).toContain('saltmarsh');
  world.leaveClub('saltmarsh', wren);
  expect(await clubs()).not.toContain('saltmarsh');
});

it('invites only members of the club, and sends the sender a test if nobody is chosen', async () => {
  const { ask, id, world } = setUp();
  const mail = { isSeasonOptIn: false, subject: 'Join us', paragraphs: ['One', 'Two'] };
  const stranger = world.addAccount({ firstName: 'No', lastName: 'Member', email: 'no@people.example' });
  const userAccountIds = [id('Noor Haddad'), stranger.userAccountId];
  await expect(ask('Noor Haddad', 'inviteEmails', { ...mail, userAccountIds })).rejects.toThrow(
    'administrators',
  );
  expect(await ask(administrator, 'inviteEmails', { ...mail, userAccountIds })).toEqual({ sent: 1 });
  expect(await ask(administrator, 'inviteEmails', { ...mail, userAccountIds: [] })).toEqual({ sent: 1 });
  expect(world.outbox.letters.slice(-2).map(({ to }) => to)).toEqual([
    world.personNamed('Noor Haddad').email,
    world.personNamed(administrator).email,
  ]);

  // Other officers can read what somebody has written to a child.
  const targetUserAccountId = id('Noor Haddad');
  const { brivelEmailEvents } = await ask(administrator, 'getBrivelEmailEvents', { targetUserAccountId });
  const subjects = brivelEmailEvents.flatMap((item) => ('subject' in item ? item.subject : []));
  expect(subjects.filter((subject) => subject === 'Join us')).toHaveLength(1);
});

it('lets only people who can see the waiting room notify its members', async () => {
  const { ask, id } = setUp();
  const waiting = id('Priyanka Venkataraghavan');
  const notification = { userAccountIds: [waiting], message: 'Come by on Friday', showNotification: true };
  const notify = (name: string) =>
    ask(name, 'sendNotification', completeRequest('sendNotification', notification));
  expect(await notify(administrator)).toEqual({ sent: 1 });
  await expect(notify('Jó Baptista')).rejects.toThrow();
});
