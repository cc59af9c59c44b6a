import { describe, expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { checkInAt } from '../check-in/locations';
import { calendarOf } from '../events/state';
import { answeringFor } from '../sign-up/accounts';
import { asking } from '../testing/asking';
import { whole } from '../testing/whole';
import { World } from '../world';

const administrator = 'Gwenllian Prys-Abercrombie';

function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = asking(world);
  return { world, ask, id };
}

it('links a relative who sees no more of a child than others, until they answer for it', async () => {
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
  // Separated parents: one of them has no rights any more.
  await ask(administrator, 'addUserRelation', { ...link, guardian: false });
  expect([await detailsOfSami(), isOnTeam()]).toEqual([false, false]);
  const turned = { guardianUserId: sami, dependantUserId: wren, relationshipType: 'Son', guardian: true };
  await expect(ask(administrator, 'addUserRelation', turned)).rejects.toThrow('other way');

  const ids = { guardianUserId: wren, dependantUserId: sami };
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: true });
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: false });
});

it('leaves a mother her say in all clubs when an administrator calls her something else', async () => {
  const { ask, id, world } = setUp();
  const guardianUserId = id('Noor Haddad');
  const child = { firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015' };
  const { userAccountId: dependantUserId } = world.addAccount(child);
  world.join('saltmarsh', dependantUserId, { guardianIds: [guardianUserId] });
  expect(answeringFor(world, dependantUserId)).toEqual([guardianUserId]);
  const link = { guardianUserId, dependantUserId, guardian: true, relationshipType: 'Mum' };
  const { dependant } = await ask(administrator, 'addUserRelation', link);
  expect(dependant.guardians['101']?.[guardianUserId]?.relationshipType).toBe('Mum');
  expect(answeringFor(world, dependantUserId)).toEqual([guardianUserId]);
});

describe('somebody whom only an officer named', () => {
  const founder = 'Tomasz Quill';
  const named = () => {
    const { world, ask, id } = setUp();
    /** They run one club, which the child has opened, and it joins another later. */
    const claim = async (child: number) => {
      world.join('tern', id(founder), { administrator: true });
      world.join('tern', child, { joined: Date.now() - 1000 });
      const ids = { guardianUserId: id(founder), dependantUserId: child };
      await ask(
        founder,
        'addUserRelation',
        { ...ids, relationshipType: 'Father', guardian: true },
        { club: 'tern' },
      );
      world.join('hollowood', child);
    };
    const inChats = (child: number) => chatsOf(world).withGuardians('hollowood', [child]);
    return { world, ask, id, claim, inChats };
  };

  it('answers for a child in no other club, also when its family is gone from theirs', async () => {
    const { world, ask, id, claim, inChats } = named();
    const [noor, sami] = [id('Noor Haddad'), id('Sami Haddad')];
    await claim(sami);
    expect(inChats(sami)).toEqual([sami, noor]);
    const venue = [...calendarOf(world, 'saltmarsh').venues.values()].find(({ kestroUrl }) => kestroUrl)!;
    const data = { kestroUrl: venue.kestroUrl, userAccountId: sami, eventFixtureId: 0, name: 'Sami Haddad' };
    expect(() => checkInAt(world, data as never, id(founder))).toThrow('your family');
    expect(checkInAt(world, data as never, noor)).toBeDefined();

    // The first club, where the mother named herself, is theirs.
    const child = world.addAccount({ firstName: 'Kofi', lastName: 'Haddad', email: '', dob: '01/02/2015' });
    world.join('tern', child.userAccountId, { guardianIds: [noor], joined: 1 });
    world.join('tern', noor);
    await claim(child.userAccountId);
    expect(answeringFor(world, child.userAccountId)).toEqual([noor]);
    const profile = { firstName: 'Kofi', lastName: 'Haddad', targetUserAccountId: child.userAccountId };
    await ask(founder, 'updateProfile', { ...profile, email: 'founder@people.example' }, { club: 'tern' });
    expect(child.email).toBe('');
    expect(world.outbox.letters.at(-1)?.to).toBe(world.personNamed('Noor Haddad').email);
    const ids = { guardianUserId: noor, dependantUserId: child.userAccountId };
    await ask(founder, 'deleteUserRelation', ids, { club: 'tern' });
    expect(answeringFor(world, child.userAccountId)).toEqual([]);
  });

  it('still brings a child to the next club whom nobody has signed in as', async () => {
    const { world, ask, id, claim, inChats } = named();
    const never = { email: '', dob: '01/02/2015', registered: -1, lastActive: -1 };
    const { userAccountId: child } = world.addAccount({ firstName: 'Leo', lastName: 'Ito', ...never });
    const wren = id('Wren Ito');
    world.join('saltmarsh', child, { joined: 1 });
    const link = { guardianUserId: wren, dependantUserId: child, relationshipType: 'Mother', guardian: true };
    await ask(administrator, 'addUserRelation', link);
    await claim(child);
    expect([answeringFor(world, child), inChats(child)]).toEqual([[wren], [child, wren]]);
    world.seen(child);
    expect(answeringFor(world, child)).toEqual([]);
  });
});

it('lets a guardian go with the last child, whatever team they were on in a season that is over', async () => {
  const { ask, world } = setUp();
  const join = (firstName: string, fields: object = {}) => {
    const { userAccountId } = world.addAccount({ firstName, lastName: 'Ruiz', email: '' });
    return world.join('saltmarsh', userAccountId, fields);
  };
  const place = {
    addressLabelId: 99_999,
    teamId: 99_999,
    name: 'Guardian',
    isManager: false,
    isPlayer: false,
  };
  const adult = join('Ana', { roles: [place] });
  const child = join('Leo', { guardianIds: [adult.userAccountId] });
  const ids = { guardianUserId: adult.userAccountId, dependantUserId: child.userAccountId };
  expect(await ask(administrator, 'deleteUserRelation', ids)).toEqual({ deleted: true });
  expect(world.membership('saltmarsh', adult.userAccountId)).toBeUndefined();
});

it('keeps a treasurer without a team in the club who answers for nobody there any more', async () => {
  const { ask, world } = setUp();
  const join = (firstName: string, fields: object = {}) =>
    world.join(
      'saltmarsh',
      world.addAccount({ firstName, lastName: 'Ruiz', email: '' }).userAccountId,
      fields,
    );
  const { userAccountId: guardianUserId } = join('Ana', { treasurer: true });
  const { userAccountId: dependantUserId } = join('Leo', { guardianIds: [guardianUserId] });
  await ask(administrator, 'deleteUserRelation', { guardianUserId, dependantUserId });
  expect(world.membership('saltmarsh', guardianUserId)?.treasurer).toBe(true);
});

it('has no child answer for another, as when a son is called like his father', async () => {
  const { ask, id } = setUp();
  const [sami, laila] = [id('Sami Haddad'), id('Laila Haddad')];
  const link = { guardianUserId: sami, dependantUserId: laila, relationshipType: 'Brother' };
  await expect(ask(administrator, 'addUserRelation', { ...link, guardian: true })).rejects.toThrow('adult');
  await ask(administrator, 'addUserRelation', { ...link, guardian: false });
});

it('tells who is out of the club no more of it', async () => {
  const { ask, id, world } = setUp();
  const wren = id('Wren Ito');
  const message = { userAccountIds: [wren], message: 'The car park is closed', targetUrl: '' };
  await ask(administrator, 'sendDirectMessage', whole('sendDirectMessage', message));
  const clubs = async () => {
    const { unviewedNotifications = [] } = await ask('Wren Ito', 'unviewedNotifications', {});
    return unviewedNotifications.map(({ dravoVoucher }) => dravoVoucher?.club);
  };
  expect(await clubs()).toContain('saltmarsh');
  world.leave('saltmarsh', wren);
  expect(await clubs()).not.toContain('saltmarsh');
});

it('invites members of the club only, and without any sends the sender a test', async () => {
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
});
