import { DAY_MS } from '@common/time';
import type { Method } from '@common/wire/wire';
import { expect, it, vi } from 'vitest';
import type { Chat } from './chats/chat-records';
import { chatsOf } from './chats/state';
import { directoryOf } from './contacts/state';
import { createPass } from './passes';
import { RequestDispatcher } from './request-dispatcher';
import { completeRequest } from './testing/whole';
import { World } from './world';

const gwen = 'Gwenllian Prys-Abercrombie';

function setUp() {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  /** Returns the data, or the error message. */
  const ask = async (userHash: string, method: string, fields: object = {}, club = 'saltmarsh') => {
    const metadata = { uuid: crypto.randomUUID() };
    const text = await dispatcher.answer({
      ...completeRequest(method as Method, fields),
      method,
      club,
      userHash,
      metadata,
    });
    const { responseType, responseMessage, responseData } = JSON.parse(text!);
    return responseType === 'success' ? responseData : responseMessage;
  };
  return { world, id, ask };
}

it('gives each device its own credential, which ends when the member signs out on that device', async () => {
  const { world, id, ask } = setUp();
  const noor = id('Noor Haddad');
  const phone = world.createCredential(noor);
  const own = async (userHash: string) => (await ask(userHash, 'initUser')).user.userHash;
  expect(await own(phone)).toBe(phone);
  // This credential is from the time when all of a member’s devices shared one.
  const [tablet, laptop] = [
    await own(world.sharedCredentialOf(noor)),
    await own(world.sharedCredentialOf(noor)),
  ];
  expect(new Set([phone, tablet, laptop, world.sharedCredentialOf(noor)]).size).toBe(4);

  await ask(laptop, 'signOut');
  expect(await ask(laptop, 'initUser')).toBe('Please sign in again');
  for (const other of [phone, tablet]) {
    expect(await own(other)).toBe(other);
  }
  // A made-up credential is not accepted.
  expect(world.ownerOf(phone.replace(/^\d+/, String(id(gwen))))).toBe(0);
});

it('limits a link to its purpose, its club and its lifetime', async () => {
  vi.useFakeTimers();
  const { world, id, ask } = setUp();
  const [administrator, noor] = [world.createCredential(id(gwen)), id('Noor Haddad')];
  const linkFor = async (purpose: string): Promise<string> => {
    const { userData } = await ask(administrator, 'userActivity', { userAccountIds: [noor], purpose });
    return userData[0].identifier;
  };
  const no = 'This page may only show what it was made for';
  for (const purpose of ['registration', 'assume']) {
    const link = await linkFor(purpose);
    expect(world.ownerOf(link)).toBe(0);
    const { user, dravoVouchers } = await ask(link, 'initUser');
    expect(user).toMatchObject({ userAccountId: noor, userHash: link });
    expect(dravoVouchers.map(({ club }: { club: string }) => club)).toEqual(['saltmarsh']);
    expect(await ask(link, 'getDravoVoucher')).toHaveProperty('dravoVoucher');
    expect(await ask(link, 'getDravoVoucher', {}, 'tern')).toBe(no);
    expect(await ask(link, 'syncConversations', { syncTimestamp: -1, clubs: ['saltmarsh'] })).toBe(no);
    expect(await ask(link, 'qrLogin', { qrId: '1' })).toBe(no);
    const onward = await ask(link, 'userActivity', { userAccountIds: [noor], purpose });
    expect(onward.userData?.[0].identifier).toBeUndefined();
  }
  expect(await ask(await linkFor('link'), 'initUser')).toBe(no);
  // An administrator’s own registration link gives no administrator rights if it is passed on.
  const own = await ask(administrator, 'userActivity', {
    userAccountIds: [id(gwen)],
    purpose: 'registration',
  });
  const form = own.userData[0].identifier;
  expect((await ask(form, 'initUser')).user.voucherAdministrator).toBe(false);
  expect(await ask(form, 'clubAdmin', { targetUserAccountId: noor, action: 'add' })).toBe(no);
  const { contacts } = await ask(form, 'syncAddressBook', { syncTimestamp: -1 });
  const reached = contacts.filter(({ email }: { email: string }) => email).length;
  expect(reached).toBeLessThan(5);

  const [mailed, brief] = [await linkFor('registration'), await linkFor('assume')];
  vi.advanceTimersByTime(14 * DAY_MS);
  expect(await ask(mailed, 'initUser')).toHaveProperty('user');
  expect(await ask(brief, 'initUser')).toBe('Please sign in again');
});

it('shows no more through a treasurer’s mailed link than other members can see', async () => {
  const { world, id, ask } = setUp();
  const { addressId } = world.membership('saltmarsh', id('Wren Ito'))!;
  const clubAccesses = { title: 'Treasurer', roleRef: 'treasurer', access: { isTreasurer: true } } as const;
  directoryOf(world).addresses.set(addressId, { clubAccesses });
  const userAccountIds = world.members('saltmarsh').map(({ userAccountId }) => userAccountId);
  const birthdays = async (credential: string) => {
    const { contacts } = await ask(credential, 'getContacts', { userAccountIds });
    return contacts.filter(({ dob }: { dob: string | null }) => dob).length;
  };
  expect(await birthdays(world.createCredential(id('Wren Ito')))).toBeGreaterThan(50);
  expect(await birthdays(world.issuePass(createPass('registration', id('Wren Ito'), 'saltmarsh')))).toBe(1);
});

it('shows administrators only what they typed about an invited person until that person opens the club', async () => {
  const { world, id, ask } = setUp();
  const [tomasz, noor, sami] = ['Tomasz Quill', 'Noor Haddad', 'Sami Haddad'].map(id) as [
    number,
    number,
    number,
  ];
  const real = world.accounts.get(noor)!;
  Object.assign(real, { dob: '01/02/1987', occupation: 'Engineer' });
  const own = world.createCredential(tomasz);
  const template = world.clubs.get('saltmarsh')!;
  world.clubs.set('trap', { ...template, club: 'trap', dravoVoucherId: 900, addressBookId: 900 });
  world.joinClub('trap', tomasz, { isAdministrator: true, isTreasurer: true });
  const invite = { firstName: 'N.', lastName: 'H.', contactLabelId: 0, clubRoleId: 0, delayInvite: true };
  const typed = { ...invite, email: real.email };
  const { contact } = await ask(own, 'inviteUser', typed, 'trap');
  const shown = {
    userAccountId: noor,
    firstName: 'N.',
    email: real.email,
    mobiles: [],
    dob: '',
    occupation: '',
  };
  expect(contact).toMatchObject(shown);

  // Links that the administrator creates show no more, and the administrator’s changes stay in that club.
  const { userData } = await ask(own, 'userActivity', { userAccountIds: [noor], purpose: 'assume' }, 'trap');
  const asNoor = await ask(userData[0].identifier, 'initUser', {}, 'trap');
  expect(asNoor.user).toMatchObject(shown);
  const before = JSON.stringify(real);
  const mobiles = [{ number: '+447700999999', mobileVerified: false }];
  const updateFields = { firstName: 'X', mobiles, brivelSettings: { x: 1 } };
  await ask(own, 'updateProfile', { targetUserAccountId: noor, updateFields }, 'trap');
  await ask(own, 'updateBrivelSettings', { targetUserAccountId: noor, brivelSettings: { x: 1 } }, 'trap');
  await ask(own, 'updateBrivelSettings', { targetUserAccountId: sami, brivelSettings: { x: 1 } }, 'trap');
  expect(JSON.stringify(real)).toBe(before);
  expect(world.accounts.get(sami)!.brivelSettings).toBeUndefined();
  const cards = { targetUserAccountId: noor, livemode: false };
  expect(await ask(own, 'getUsersCards', cards, 'trap')).toEqual({ stripeCards: [] });

  // An administrator who names himself as a guardian does not open the club on the other person’s behalf.
  const relation = { guardianUserId: tomasz, dependantUserId: noor, guardian: true, relationshipType: 'x' };
  await ask(own, 'addUserRelation', relation, 'trap');
  const sync = { syncTimestamp: -1, timezoneOffset: 0 };
  const known = async () => {
    const { contacts } = await ask(own, 'syncAddressBook', sync, 'trap');
    return contacts.find(({ userAccountId }: { userAccountId: number }) => userAccountId === noor);
  };
  expect(await known()).toMatchObject({ ...shown, firstName: 'X', mobiles });
  // She only looks at the club. It learns her details when she completes her profile there.
  const noors = world.createCredential(noor);
  await ask(noors, 'syncAddressBook', sync, 'trap');
  expect(await known()).toMatchObject({ ...shown, firstName: 'X', mobiles });
  const { firstName, lastName, email } = real;
  await ask(noors, 'updateProfile', { firstName, lastName, email }, 'trap');
  expect(await known()).toMatchObject({ firstName: 'Noor', dob: '01/02/1987', occupation: 'Engineer' });
});

it('gives no rights and no files for an invented number', async () => {
  const { world, id, ask } = setUp();
  const tomasz = id('Tomasz Quill');
  const own = world.createCredential(tomasz);
  const { addressId } = world.membership('saltmarsh', tomasz)!;
  const rights = { id: addressId, isWebmaster: true, clubAccesses: { access: { isTreasurer: true } } };
  await ask(own, 'updateSubscribe', { targetUserAccountId: tomasz, addresses: { [addressId]: rights } });
  expect(directoryOf(world).addresses.get(addressId)).not.toHaveProperty('isWebmaster');
  expect(directoryOf(world).addresses.get(addressId)).not.toHaveProperty('clubAccesses');

  const chats = chatsOf(world);
  const isHis = (chat: Chat) => chat.members.some(({ userAccountId }) => userAccountId === tomasz);
  const holding = [...chats.all.values()].filter((chat) => !isHis(chat));
  const file = holding
    .flatMap(({ messages }) => messages.flatMap(({ attachments }) => attachments))
    .find(({ contentType }) => contentType === 'CustomPractice')!;
  const wish = { customPracticeId: file.contentId };
  expect(await ask(own, 'getCustomPracticeJson', wish)).toBe('We can’t find this picture');
  const reader = holding.find(({ messages }) =>
    messages.some(({ attachments }) => attachments.includes(file)),
  );
  const inside = world.createCredential(reader!.members[0]!.userAccountId);
  expect(await ask(inside, 'getCustomPracticeJson', wish)).toHaveProperty('sketch');
});
