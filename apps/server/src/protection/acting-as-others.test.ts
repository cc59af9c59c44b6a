/*
 * Checks who the server believes is acting when one person opens the app or a form for somebody
 * else. A test builds a fresh world with `setUp` and then sends requests, either under a person's
 * name or with the credential from a link. `giveRole` has to run before `createLink`, because
 * links are requested by the officer and depend on her rights. The tests then look at replies,
 * stored records and sent letters, to see whose name was used, what was refused and which links
 * still open.
 */
import type { ClubAccesses } from '@common/wire/contacts';
import type { Method, Reply, Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { issueOfficersPass } from '../contacts/members';
import { notificationsOf } from '../newsfeed/notifications';
import { questionsOfClub } from '../registration/questions';
import { joinMoreTeams } from '../registration/team-requests';
import { requestSender } from '../testing/asking';
import { registrationPerson, sendRegistration } from '../testing/registration';
import { completeRequest } from '../testing/whole';
import { sendMessageToClub } from '../website/visitors';
import { World } from '../world';

// Nobody acts as somebody else. Each of these tests tries the ways around this rule.

const club = 'saltmarsh';
/**
 * These names have to match people in a new world, because `personNamed` looks them up. The
 * founder grants and takes away offices, so the officer's rights can change without affecting the
 * person who changes them.
 */
const founder = 'Gwenllian Prys-Abercrombie';
const officer = 'Maëlle Kowalczyk';
const mother = 'Noor Haddad';
const child = 'Sami Haddad';

/**
 * `satisfies` checks each entry but keeps the three keys, so `roles[role]` below is checked too.
 * The safeguarding role has `isAdmin` beside three restrictions, and the last table expects that
 * it may still decide about members.
 */
const roles = {
  safeGuarding: {
    roleRef: 'safeGuarding',
    access: { isAdmin: true, noPayments: true, noClubAdmin: true, noTeamAdmin: true },
  },
  treasurer: { roleRef: 'treasurer', access: { isTreasurer: true, noClubAdmin: true, noTeamAdmin: true } },
  // A treasurer who coaches a team, and may also edit all fixtures.
  treasurerAndCoach: {
    roleRef: 'treasurer',
    access: { isTreasurer: true, noClubAdmin: true, noTeamAdmin: false, clubFixtures: true },
  },
} satisfies Record<string, ClubAccesses>;

function setUp() {
  const world = new World();
  // The name is looked up at each call, so this also finds people who are added later, such as a
  // player who has just registered.
  const id = (name: string) => world.personNamed(name).userAccountId;
  const send = requestSender(world);
  // `completeRequest` turns the partial fields into a whole request, so a test names just the
  // fields that matter to it.
  const ask = <M extends Method>(name: string, method: M, fields: Partial<Request<M>> = {}) =>
    send(name, method, completeRequest(method, fields) as Request<M>);
  /** Sends a request with a link, as a window does that was opened with it. */
  const askWithLink = <M extends Method>(userHash: string, method: M, fields: Partial<Request<M>> = {}) =>
    ask(mother, method, { ...fields, userHash } as never) as Promise<Reply<M>>;
  // Takes three requests by the founder: read the ids of the address, store the accesses there,
  // then add the person as an administrator. A second call replaces the accesses, which is how an
  // administrator becomes a treasurer below.
  const giveRole = async (name: string, clubAccesses: ClubAccesses) => {
    const { addressId = 0, addressBookId } = (
      await ask(founder, 'getContacts', { userAccountIds: [id(name)] })
    ).contacts[0]!.address;
    const updateFields = { address: { clubAccesses } };
    const target = { addressId, addressBookId, targetUserAccountId: id(name) };
    await ask(founder, 'updateProfile', { ...target, updateFields } as never);
    await ask(founder, 'clubAdmin', { targetUserAccountId: id(name), action: 'add' });
  };
  // The officer is the one who asks, whoever the link is for. Without an identifier in the reply,
  // the result is an empty string, so a test can check a refusal with `!!`.
  const createLink = async (name: string, purpose: 'assume' | 'registration' | 'link') => {
    const { userData } = await ask(officer, 'userActivity', { userAccountIds: [id(name)], purpose });
    return userData[0]?.identifier ?? '';
  };
  return { world, id, ask, askWithLink, giveRole, createLink };
}

/** The credential in the link of the last email. */
function findFormLink({ outbox }: World): string {
  // Reads the last letter in the outbox, so call this right after the email is sent. The link
  // contains the credential backwards: `cba` in the letter becomes `abc`. If the letter has no
  // such link, the result is an empty string.
  const [, reversedHash = ''] = /\/reg\/saltmarsh\/\d+\/([\w-]+)/.exec(outbox.letters.at(-1)!.text) ?? [];
  return [...reversedHash].reverse().join('');
}

/**
 * Unlike the entries in `roles`, this access has no restricting flags.
 */
const fullAdministrator: ClubAccesses = { roleRef: '', access: { isAdmin: true } };

// The second column chooses the branch further down. Each way of losing the office has to close
// the same three links.
it.each([
  ['is removed from the club', 'deleteContact'],
  ['hands over to a successor and stays a member', 'clubAdmin'],
  ['becomes a treasurer', 'updateProfile'],
])('closes all windows in which an administrator acts for others when she %s', async (_, method) => {
  const { world, id, ask, askWithLink, giveRole, createLink } = setUp();
  await giveRole(officer, fullAdministrator);

  // A window that she has opened with a link, one that she has signed in with a QR code, and a copied link to a form.
  const scannedLogins: string[] = [];
  // Replaces the push sender before `qrLogin` runs, because the credential for the scanned window
  // is read from the push message. `login` is used here just as a type, so it may be declared
  // afterwards.
  world.sendPush = ({ data }) =>
    scannedLogins.push((data as Reply<never> & typeof login).targetUser?.userHash);
  const login = { targetUser: { userAccountId: id(child), userHash: await createLink(child, 'link') } };
  await ask(officer, 'qrLogin', { qrId: 'tablet', ...login });
  const links = [
    await createLink(child, 'assume'),
    scannedLogins[0]!,
    await createLink(child, 'registration'),
  ];
  // The request goes out under the mother's name, so getting the child back proves that the link
  // decides whose account opens. The result is true for the child, false for anybody else, or the
  // error message if the link is refused.
  const isOpen = (link: string) =>
    askWithLink(link, 'initUser').then(
      ({ user }) => user.userAccountId === id(child),
      (error: Error) => error.message,
    );
  // Without this check, the test could pass with links that had not worked in the first place.
  expect(await Promise.all(links.map(isOpen))).toEqual([true, true, true]);

  // In another club, she stays an administrator.
  const otherClub = 'tern';
  // She gets this office before she loses the other one, so the change in the first club has a
  // pass elsewhere that it must leave alone.
  world.joinClub(otherClub, id(officer), { isAdministrator: true });
  const { userAccountId: otherMemberId } = world.members(otherClub).at(-2)!;
  const linkInOtherClub = issueOfficersPass(
    { world, club: otherClub, userId: id(officer) },
    otherMemberId,
    'assume',
  );
  // A colleague’s window stays open, too.
  const colleague = await ask(founder, 'userActivity', { userAccountIds: [id(child)], purpose: 'assume' });

  if (method === 'deleteContact') {
    await ask(founder, 'deleteContact', { targetUserAccountId: id(officer) });
  } else if (method === 'clubAdmin') {
    await ask(founder, 'clubAdmin', { targetUserAccountId: id(officer), action: 'remove' });
  } else {
    // She keeps an office here, but one without `isAdmin`, and that has to be enough to close her
    // windows.
    await giveRole(officer, roles.treasurer);
  }
  const signedOut = 'Please sign in again';
  expect(await Promise.all(links.map(isOpen))).toEqual([signedOut, signedOut, signedOut]);
  // This link opens the same child but was requested by the founder. So links are closed by who
  // requested them, not by whose account they open.
  expect(await isOpen(colleague.userData[0]!.identifier!)).toBe(true);
  expect(world.passFor(linkInOtherClub)).toBeDefined();
});

it('ends a guardian’s link to a child’s form when the guardian is removed, and not when its sender leaves', async () => {
  const { world, id, ask, askWithLink, giveRole } = setUp();
  await giveRole(officer, fullAdministrator);
  await ask(officer, 'inviteEmails', {
    userAccountIds: [id(child)],
    subject: 'Your details',
    paragraphs: ['Please check them.'],
    isSeasonOptIn: false,
  });
  // The link is read before anybody is removed, because later requests could add letters and
  // `findFormLink` looks at the last one.
  const link = findFormLink(world);
  await ask(founder, 'deleteContact', { targetUserAccountId: id(officer) });
  expect((await askWithLink(link, 'initUser')).user.userAccountId).toBe(id(child));

  // The guardian's right to the form comes from her relation to the child, so ending the relation
  // ends the link, although both accounts still exist.
  await ask(founder, 'deleteUserRelation', { guardianUserId: id(mother), dependantUserId: id(child) });
  await expect(askWithLink(link, 'initUser')).rejects.toThrow('Please sign in again');
});

it('doesn’t let an administrator write or give consent in the name of a member whose app she sees', async () => {
  const { id, ask, askWithLink, giveRole, createLink } = setUp();
  await giveRole(officer, fullAdministrator);
  const link = await createLink(mother, 'assume');
  const { newsfeedPosts = [] } = await ask(mother, 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  // Most of these requests have empty fields. The expected message is about the name, so a
  // complaint about missing content would not pass.
  const attempts = [
    askWithLink(link, 'createNewsfeedPost', {}),
    askWithLink(link, 'postComment', { newsfeedPostId, comment: 'I am leaving this club' }),
    askWithLink(link, 'flagCommentInappropriate', { newsfeedPostId }),
    askWithLink(link, 'sendNotification', { userAccountIds: [id(child)] }),
    askWithLink(link, 'saveSitesPage', {}),
    askWithLink(link, 'requestFeature', {}),
    askWithLink(link, 'recordConsent', { client: 'Kestro', targetUserAccountId: id(mother) }),
    askWithLink(link, 'setDonorActiveAuth', {}),
    askWithLink(link, 'makeDonation', {}),
  ];
  for (const attempt of attempts) {
    await expect(attempt).rejects.toThrow('in somebody else’s name');
  }
});

it('doesn’t show an administrator whom a member has blocked, and what they write in private', async () => {
  const { world, id, ask, askWithLink, giveRole, createLink } = setUp();
  await giveRole(officer, fullAdministrator);
  // Reads the stored record, since the replies to the administrator must leave this setting out.
  // It is a function so that the check at the end sees the latest value.
  const blockedPeople = () => world.personNamed(mother).brivelSettings?.contactsFilter?.blockedUserAccountIds;
  await ask(mother, 'updateBrivelSettings', {
    brivelSettings: { contactsFilter: { blockedUserAccountIds: [id(officer)] } as never },
  });
  const { newsfeedPosts = [] } = await ask(mother, 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  const comment = 'She frightens me';
  await ask(mother, 'postComment', { newsfeedPostId, comment, taggedUserAccountIds: [id('Wren Ito')] });

  const link = await createLink(mother, 'assume');
  const shown = await Promise.all([
    askWithLink(link, 'initUser'),
    askWithLink(link, 'syncAddressBook', { syncTimestamp: -1 }),
    askWithLink(link, 'syncNewsfeed', { syncTimestamp: -1 }),
  ]);
  // Shows that the replies do contain the mother's data. Otherwise, empty replies would pass the
  // two checks below.
  expect(JSON.stringify(shown)).toContain(mother);
  expect(JSON.stringify(shown)).not.toContain('blockedUserAccountIds');
  expect(JSON.stringify(shown)).not.toContain(comment);

  // The request with an empty list is not refused, but the stored list has to stay as it was.
  // Otherwise, the blocked administrator could unblock herself.
  const updateFields = { brivelSettings: { contactsFilter: { blockedUserAccountIds: [] } } };
  await askWithLink(link, 'updateProfile', { targetUserAccountId: id(mother), updateFields } as never);
  expect(blockedPeople()).toEqual([id(officer)]);
});

it('names the person who received a link as the one who has confirmed something with it', async () => {
  const { world, id, ask, askWithLink, giveRole, createLink } = setUp();
  await giveRole(officer, fullAdministrator);
  const question = questionsOfClub(world, club).find(({ type }) => type === 'DECLARATION')!;
  // The submitted value always names the mother as the one who confirms. With the officer's own
  // links, the reply has to name the officer instead, so the server can't simply keep what the app
  // sends.
  const confirmWith = async (link: string) => {
    // The app suggests the account that the link opens.
    const value = { userAccountId: id(child), booleanValue: true, userValue: id(mother) };
    const reply = await askWithLink(link, 'answerRegistrationOption', {
      registrationOption: { ...question, value },
    });
    return reply.registrationOption.value?.userValue;
  };
  expect(await confirmWith(await createLink(mother, 'assume'))).toBe(id(officer));
  expect(await confirmWith(await createLink(child, 'registration'))).toBe(id(officer));

  const emailToMother = {
    userAccountIds: [id(child)],
    subject: 'Your details',
    paragraphs: ['Please check.'],
  };
  await ask(officer, 'inviteEmails', { ...emailToMother, isSeasonOptIn: false });
  // The officer sent this email, but the mother received it, so the confirmation counts as hers.
  expect(await confirmWith(findFormLink(world))).toBe(id(mother));
});

it.each([
  ['treasurer', false],
  ['treasurerAndCoach', false],
  ['safeGuarding', true],
] as const)('lets a %s decide about members: %s', async (role, isAllowed) => {
  const { world, id, ask, giveRole, createLink } = setUp();
  await giveRole(officer, roles[role]);
  const applicant = world.members(club).find(({ waiting }) => waiting)!;
  // Turns a refusal into false, so that the four attempts can be compared with the expected result
  // in one list.
  const succeeds = (request: Promise<unknown>) =>
    request.then(
      () => true,
      () => false,
    );
  // Without the right, this request still succeeds but returns an empty list, so the test looks at
  // the length and not for an error.
  const { waitingUsers } = await ask(officer, 'waitingUsers');
  expect(waitingUsers.length > 0).toBe(isAllowed);
  expect(!!(await createLink(child, 'assume'))).toBe(isAllowed);

  // With no manager in the team, the question about joining has to go to somebody in the club's
  // offices. The notification shows whether the officer counts as one of them.
  const { teamId } = world.addTeam({ club, name: 'Team without a manager', kind: 'team', parentId: 0 });
  const isOpen = () => false;
  joinMoreTeams(world, world.membership(club, id(mother))!, [teamId], isOpen);
  const isAsked = notificationsOf(world)
    .visibleFor(id(officer))
    .some(({ interactionType }) => interactionType.name === 'asked');
  expect(isAsked).toBe(isAllowed);

  const updateFields = { address: { acceptedById: 1 } };
  const attempts = [
    ask(officer, 'updateProfile', { targetUserAccountId: applicant.userAccountId, updateFields } as never),
    ask(officer, 'addUserRelation', {
      guardianUserId: id(officer),
      dependantUserId: id(child),
      guardian: true,
      relationshipType: 'Aunt',
    }),
    ask(officer, 'updateProfile', {
      targetUserAccountId: id(child),
      updateFields: { mobiles: [{ number: '+447911123456', mobileVerified: false }] },
    } as never),
    ask(officer, 'deleteContact', { targetUserAccountId: id(child) }),
  ];
  // All four attempts have to agree with the table, so a role that may do just some of them fails.
  expect(await Promise.all(attempts.map(succeeds))).toEqual(attempts.map(() => isAllowed));
});

it('sends messages from the website to the administrators if only former members would get them', async () => {
  const { world, id, ask, giveRole } = setUp();
  await giveRole(officer, fullAdministrator);
  const record = world.clubs.get(club)!;
  const { email } = world.accounts.get(id(officer))!;
  // The address is stored in capitals, so finding its owner must not depend on upper or lower
  // case.
  record.sitesData = { ...record.sitesData, clubEmail: { general: [email.toUpperCase()] } };
  // Counts the letters first and returns just the recipients of the new ones, so it can be called
  // again after each change.
  const readersOfMessage = () => {
    const before = world.outbox.letters.length;
    const visitor = { world, club, visitorIpAddress: '203.0.113.7' };
    sendMessageToClub(visitor, 'general', { subject: 'My daughter', text: 'She is deaf.' });
    return world.outbox.letters.slice(before).map(({ to }) => to.toLowerCase());
  };
  expect(readersOfMessage()).toEqual([email.toLowerCase()]);

  // If she only loses her office, the club has to decide who gets them now.
  await ask(founder, 'clubAdmin', { targetUserAccountId: id(officer), action: 'remove' });
  const updateFields = { address: { clubAccesses: { access: {} }, isWebmaster: false } };
  await ask(founder, 'updateProfile', { targetUserAccountId: id(officer), updateFields });
  const reminders = world.outbox.letters.filter(({ text }) =>
    text.includes(`${officer} no longer has an office`),
  );
  // Two requests take away her office, but the founder must get exactly one reminder.
  expect(reminders.map(({ to }) => to)).toEqual([world.accounts.get(id(founder))!.email]);
  // She is still a member, so the address stays in use until the club changes it. Once she is
  // removed, the founder gets the messages.
  expect(readersOfMessage()).toEqual([email.toLowerCase()]);

  await ask(founder, 'deleteContact', { targetUserAccountId: id(officer) });
  expect(readersOfMessage()).toEqual([world.accounts.get(id(founder))!.email.toLowerCase()]);
});

it.each([
  ['a boy', 15],
  ['an adult', 19],
])('doesn’t sign %s in as his mother, who has only entered a code on his phone', (_, age) => {
  const { world, id } = setUp();
  const { email } = world.personNamed(mother);
  const userHash = world.createCredential(id(mother));
  const guardian = { userAccountId: id(mother), email, userHash };
  // A birthday on 1 January has already passed or is today, so the player is exactly `age` years
  // old on whatever day the test runs.
  const birthday = `01/01/${new Date().getFullYear() - age}`;
  const result = sendRegistration(world, {
    registered: 'myself',
    players: [registrationPerson('Tim', 'Haddad', birthday, { email: 'tim@people.example' })],
    guardians: [registrationPerson('Noor', 'Haddad', '01/02/1985', guardian)],
  });
  const isAdult = age >= 18;
  // The adult is signed in as himself. For the boy, the credential belongs to nobody, which
  // `ownerOf` reports as 0.
  expect(world.ownerOf(result.userHash)).toBe(isAdult ? id('Tim Haddad') : 0);
  expect(result.guardians[0]?.userHash).toBe('');
});
