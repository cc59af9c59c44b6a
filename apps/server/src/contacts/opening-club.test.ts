/*
 * Checks who ends up in a club, and who looks after whom, when several people are entered with one
 * email address and its owner then opens the club. Each test builds its own world with setUp, so
 * no state passes between tests, and works through the helpers that it returns. Usually enter
 * sends the club's request first, open then signs the owner of the address in and completes their
 * profile, and family lists the people added since the start. The order matters, because the first
 * person entered takes the place of the address's owner and later ones are placed relative to
 * them.
 */
import { fullName } from '@common/members';
import { parseRegistrationLink } from '@common/registration-link';
import { mayBeSamePerson } from '@common/same-person';
import { expect, it } from 'vitest';
import { notificationsOf } from '../newsfeed/notifications';
import { findOrCreateConfirmedAccount } from '../sign-up/accounts';
import { requestSender } from '../testing/asking';
import { registrationPerson, sendRegistration } from '../testing/registration';
import { World } from '../world';
import { issueOfficersPass } from './members';
import { directoryOf } from './state';

const club = 'saltmarsh';
const administrator = 'Gwenllian Prys-Abercrombie';
const coach = 'Oluwaseun Adébáyò-Fairweather';
/**
 * Both enter and open fall back to this address, so a test that names no other one has everybody
 * share a mailbox.
 */
const address = 'family@people.example';
const parentsEmail = 'noor@club.example';

/**
 * Without a date of birth, findPlace can't tell a member's child from the member, so it links no
 * guardian.
 */
interface Entered {
  name: string;
  dob?: string;
}

/**
 * Fields that are left out skip a step: without account nobody exists beforehand, and without
 * opensAs nobody opens the club. isMember has an effect only together with account.
 */
interface Case {
  /** The people whom the club enters with the same address, one after the other. */
  entered: readonly Entered[];
  /**
   * If undefined, the default parameter of enter makes the administrator the sender.
   */
  by?: string;
  /** The name of the address’s owner if they already have an account. */
  account?: string;
  /** Whether the owner is already a member of the club. */
  isMember?: boolean;
  /** The name that the owner enters in “Complete your profile”. */
  opensAs?: string;
  /** Their answer to “Is this you?”. Undefined if the app doesn’t ask. */
  answer?: 'yes' | 'no';
  /** Everybody in the family who is in the club afterwards, with their guardians. */
  expected: readonly string[];
}

/**
 * In the expected lists, “Zoë Vale < Ana Vale” means that Ana is Zoë's guardian. For the twins,
 * Zoë is put in the place of Ana's account and Leo gets an account of his own. Ana answers “no”,
 * so openClub moves Zoë to a new account, lets Ana join in her own name and makes her the guardian
 * of both.
 */
const cases: Record<string, Case> = {
  'an adult with their own address': {
    entered: [{ name: 'Carmen Ruiz' }],
    account: 'Carmen Ruiz López',
    opensAs: 'Carmen Ruiz López',
    expected: ['Carmen Ruiz López'],
  },
  'an adult with an account, under a nickname': {
    entered: [{ name: 'Danny Vale' }],
    account: 'Daniel Vale',
    opensAs: 'Daniel Vale',
    answer: 'yes',
    expected: ['Daniel Vale'],
  },
  'a child of somebody with an account': {
    entered: [{ name: 'Zoë Vale' }],
    account: 'Ana Vale',
    opensAs: 'Ana Vale',
    answer: 'no',
    expected: ['Ana Vale', 'Zoë Vale < Ana Vale'],
  },
  'twins of somebody with an account': {
    entered: [{ name: 'Zoë Vale' }, { name: 'Leo Vale' }],
    by: coach,
    account: 'Ana Vale',
    opensAs: 'Ana Vale',
    answer: 'no',
    expected: ['Ana Vale', 'Leo Vale < Ana Vale', 'Zoë Vale < Ana Vale'],
  },
  'a child and its parent, who has an account and isn’t asked': {
    entered: [{ name: 'Zoë Vale' }, { name: 'Ana Vale' }],
    account: 'Ana Vale',
    opensAs: 'Ana Vale',
    expected: ['Ana Vale', 'Zoë Vale < Ana Vale'],
  },
  'children of a parent without an account': {
    entered: [{ name: 'Zoë Vale' }, { name: 'Leo Vale' }],
    opensAs: 'Ana Vale',
    answer: 'no',
    expected: ['Ana Vale', 'Leo Vale < Ana Vale', 'Zoë Vale < Ana Vale'],
  },
  'the same list twice': {
    entered: [{ name: 'Zoë Vale' }, { name: 'Leo Vale' }, { name: 'Zoë Vale' }, { name: 'Leo Vale' }],
    expected: ['Leo Vale', 'Zoë Vale'],
  },
  'a son with the name of his father': {
    entered: [
      { name: 'Dan Vale', dob: '01/02/1985' },
      { name: 'Dan Vale', dob: '03/04/2015' },
    ],
    opensAs: 'Dan Vale',
    expected: ['Dan Vale', 'Dan Vale < Dan Vale'],
  },
  'a couple with one mailbox, of whom the second logs in': {
    entered: [{ name: 'Eve Reed' }, { name: 'Dan Vale' }],
    opensAs: 'Dan Vale',
    answer: 'no',
    expected: ['Dan Vale', 'Eve Reed < Dan Vale'],
  },
  'a member’s child, imported with the date of birth': {
    entered: [{ name: 'Max Vale', dob: '03/04/2015' }],
    account: 'Dan Vale',
    isMember: true,
    expected: ['Dan Vale', 'Max Vale < Dan Vale'],
  },
  'a member’s child, imported without the date of birth': {
    entered: [{ name: 'Max Vale' }],
    account: 'Dan Vale',
    isMember: true,
    expected: ['Dan Vale'],
  },
  'a member under a nickname': {
    entered: [{ name: 'Danny Vale', dob: '1/2/1985' }],
    account: 'Dan Vale',
    isMember: true,
    expected: ['Dan Vale'],
  },
  'a member’s child, added by a coach': {
    entered: [{ name: 'Max Vale', dob: '03/04/2015' }],
    by: coach,
    account: 'Dan Vale',
    isMember: true,
    expected: ['Dan Vale'],
  },
};

it.each(Object.entries(cases))('enters %s', async (_, row) => {
  const { world, enter, family, open } = setUp();
  const { entered, by, account, isMember, opensAs, answer, expected } = row;
  // The account has to exist before anybody is entered, because findPlace starts from the owner of
  // the address. The date of birth makes the owner an adult, as a guardian must be.
  const owner = account
    ? world.addAccount({ ...splitName(account), email: address, dob: '01/02/1985' })
    : undefined;
  // With a membership, findPlace no longer answers “owner”. It has to choose between a person it
  // knows, a dependant and a taken address.
  if (owner && isMember) {
    world.joinClub(club, owner.userAccountId);
  }
  // One at a time, because the place of each person depends on the members entered before.
  for (const person of entered) {
    await enter(by, person);
  }
  if (opensAs) {
    // Either answer means that the app has asked, so “yes” and “no” both expect true. Without an
    // answer, open must return false.
    expect(await open(opensAs, answer)).toBe(!!answer);
  }
  expect(family()).toEqual(expected);
});

// Registering must find the entries that exist already. Only Zoë is in the form, and with a date
// of birth that the club never typed, yet Leo must get Ana as his guardian too.
it.each([true, false])(
  'registers nobody twice whom the club has entered (has an account: %s)',
  async (hasAccount) => {
    const { world, enter, family } = setUp();
    if (hasAccount) {
      world.addAccount({ firstName: 'Ana', lastName: 'Vale', email: address, dob: '01/02/1985' });
    }
    await enter(administrator, { name: 'Zoë Vale' });
    await enter(administrator, { name: 'Leo Vale' });
    const { userAccountId } = findOrCreateConfirmedAccount(world, address);
    // The credential belongs to the account with the shared address, so the registration comes
    // from the same person whom the club reaches there.
    const proof = { userAccountId, userHash: world.createCredential(userAccountId) };
    const ana = registrationPerson('Ana', 'Vale', '01/02/1985', { email: address, ...proof });
    sendRegistration(world, { players: [registrationPerson('Zoë', 'Vale', '03/04/2015')], guardians: [ana] });
    expect(family()).toEqual(['Ana Vale', 'Leo Vale < Ana Vale', 'Zoë Vale < Ana Vale']);
  },
);

it('still asks a mother after an administrator has seen the app as her child and completed its profile', async () => {
  const { world, ask, enter, family, open } = setUp();
  const { contact } = await enter(administrator, { name: 'Zoë Vale' });
  const { userAccountId: userId } = world.personNamed(administrator);
  // The pass lets the administrator act as the child's account. openClub returns early for a
  // session with a pass, so the completed profile doesn't count as opening the club, and the
  // mother is still asked afterwards.
  const userHash = issueOfficersPass({ world, club, userId }, contact!.userAccountId, 'assume');
  const profile = { ...splitName('Zoë Vale'), email: address, userHash };
  await ask(administrator, 'updateProfile', profile);
  expect(await open('Ana Vale', 'no')).toBe(true);
  expect(family()).toEqual(['Ana Vale', 'Zoë Vale < Ana Vale']);
});

it('asks the administrators first if a child already has another guardian', async () => {
  const { world, enter, family, open } = setUp();
  await enter(administrator, { name: 'Zoë Vale' });
  // Relies on the newest member being last in the list.
  const [zoe] = world.members(club).slice(-1);
  // A guardian other than the address's owner sends lookAfter into the branch that asks for
  // confirmation instead of adding the owner at once.
  zoe!.namedGuardianIds = [world.personNamed('Bo Li').userAccountId];
  await open('Ana Vale', 'no');
  expect(family()).toEqual(['Ana Vale', 'Zoë Vale < Bo Li']);
  expect(world.outbox.letters.at(-1)?.subject).toBe('Is Ana Vale a guardian of Zoë Vale?');
});

// Dan's removal makes joinInOwnName let him wait. While he waits, openClub hands him only
// dependants who wait as well, and Zoë doesn't, so she gets no guardian.
it('makes nobody a guardian who was removed from the club', async () => {
  const { world, ask, enter, family, open } = setUp();
  const { contact } = await enter(administrator, { name: 'Dan Vale', dob: '01/02/1985' });
  await ask(administrator, 'deleteContact', { targetUserAccountId: contact!.userAccountId });
  findOrCreateConfirmedAccount(world, address);
  await enter(administrator, { name: 'Zoë Vale', dob: '03/04/2015' });
  await open('Dan Vale', 'no');
  expect(family()).toEqual(['Dan Vale', 'Zoë Vale']);
  // Zoë comes first, because Dan joins only when he opens the club.
  const [zoe, dan] = world.members(club).slice(-2);
  // Zoë must keep the address that the club has typed, because lookAfter would have deleted these
  // details and the club couldn't reach her until Dan is accepted.
  expect([zoe!.detailsTypedByClub?.email, !!dan!.waiting]).toEqual([address, true]);
});

it.each([true, false])(
  'lets a parent open the club if the first child is removed (has an account: %s)',
  async (hasAccount) => {
    const { world, ask, enter, family, open } = setUp();
    if (hasAccount) {
      world.addAccount({ firstName: 'Ana', lastName: 'Vale', email: address, dob: '01/02/1985' });
    }
    const { contact } = await enter(administrator, { name: 'Zoë Vale' });
    await enter(administrator, { name: 'Leo Vale' });
    // Zoë held the place on the parent's account. Leo has to take it over, or open would find no
    // contact for the owner of the address.
    await ask(administrator, 'deleteContact', { targetUserAccountId: contact!.userAccountId });
    expect(family()).toEqual(['Leo Vale']);
    await open('Ana Vale', 'no');
    expect(family()).toEqual(['Ana Vale', 'Leo Vale < Ana Vale']);
  },
);

// The removed entry was in the mother's place, but its removal mustn't count as hers. Otherwise
// she would have to wait, as Dan does above, and Zoë would stay without a guardian.
it('lets a mother join at once if the club has removed her child and entered it again', async () => {
  const { world, ask, enter, family, open } = setUp();
  world.addAccount({ firstName: 'Ana', lastName: 'Vale', email: address, dob: '01/02/1985' });
  const { contact } = await enter(administrator, { name: 'Zoe Vael' });
  await ask(administrator, 'deleteContact', { targetUserAccountId: contact!.userAccountId });
  await enter(administrator, { name: 'Zoë Vale' });
  await open('Ana Vale', 'no');
  expect(family()).toEqual(['Ana Vale', 'Zoë Vale < Ana Vale']);
});

it('lets somebody sign in who has shared an address, as soon as they have their own', async () => {
  const { world, ask, enter } = setUp();
  await enter(administrator, { name: 'Dan Vale' });
  const { contact } = await enter(administrator, { name: 'Eve Reed' });
  const { userAccountId: targetUserAccountId } = contact!;
  const email = 'eve@people.example';
  const reply = await ask(administrator, 'updateProfile', {
    firstName: 'Eve',
    lastName: 'Reed',
    email,
    targetUserAccountId,
  });
  // Eve's entry moves to the account with the new address, so the id to compare is the one in the
  // reply and not the one that was sent.
  expect(findOrCreateConfirmedAccount(world, email).userAccountId).toBe(reply.targetUserAccountId);
});

it.each([
  [true, true],
  [true, false],
  [false, true],
  [false, false],
])(
  'lets the right parent in if the club corrects a wrong address (accounts: stranger %s, parent %s)',
  async (hasStrangerAccount, hasParentAccount) => {
    const { world, ask, enter, family, open } = setUp();
    const wrongAddress = 'stranger@people.example';
    // The four rows cover each combination of existing and missing accounts, since
    // moveToNewAddress uses the account of the new address if there is one and creates one if not.
    const owners = [
      ...(hasStrangerAccount ? [{ firstName: 'Sam', lastName: 'Reed', email: wrongAddress }] : []),
      ...(hasParentAccount ? [{ firstName: 'Ana', lastName: 'Vale', email: address }] : []),
    ];
    for (const owner of owners) {
      world.addAccount({ ...owner, dob: '01/02/1985' });
    }
    const { contact } = await enter(administrator, { name: 'Zoë Vale' }, wrongAddress);
    const { userAccountId: targetUserAccountId } = contact!;
    const zoe = { firstName: 'Zoë', lastName: 'Vale', email: address, targetUserAccountId };
    await ask(administrator, 'updateProfile', zoe);
    // The stranger must lose the place that the wrong address gave them, whether or not they had
    // an account before.
    expect(world.clubsOf(findOrCreateConfirmedAccount(world, wrongAddress).userAccountId)).toEqual([]);
    await open('Ana Vale', 'no');
    expect(family()).toEqual(['Ana Vale', 'Zoë Vale < Ana Vale']);
  },
);

it.each([
  ['a child', '03/04/2015', true],
  ['an adult', '03/04/1985', false],
])(
  'gives %s the address’s owner as a guardian if the club corrects a wrong address: %s',
  async (_, dob, isLinked) => {
    const { world, ask, enter, family } = setUp();
    const wrongAddress = 'stranger@people.example';
    world.addAccount({ firstName: 'Sam', lastName: 'Reed', email: wrongAddress, dob: '01/02/1985' });
    const { contact } = await enter(administrator, { name: 'Zoë Vale', dob }, wrongAddress);
    const { email } = world.personNamed('Noor Haddad');
    const zoe = {
      firstName: 'Zoë',
      lastName: 'Vale',
      dob,
      email,
      targetUserAccountId: contact!.userAccountId,
    };
    // Not awaited yet, because the adult's request has to fail and the child's has to succeed.
    // moveToNewAddress links a member as guardian only to a child, and refuses to move an adult
    // entry to a member's address.
    const request = ask(administrator, 'updateProfile', zoe);
    if (!isLinked) {
      await expect(request).rejects.toThrow('Somebody else has this email address');
      return;
    }
    await request;
    // Noor is a member already, so she becomes the guardian at once, without opening the club
    // again.
    expect(family()).toEqual(['Zoë Vale < Noor Haddad']);
    expect(world.clubsOf(findOrCreateConfirmedAccount(world, wrongAddress).userAccountId)).toEqual([]);
  },
);

it.each([
  ['corrects the address', { email: address }, false, false],
  ['corrects the address, and its owner has an account', { email: address }, true, false],
  ['changes a child’s address to a parent’s', { email: parentsEmail, dob: '03/04/2015' }, false, false],
  ['changes only the name', {}, false, true],
])(
  'decides whether an invitation stays valid if the club %s',
  async (_change, change, hasOwnerAccount, isStillValid) => {
    const { world, ask, team } = setUp();
    if (hasOwnerAccount) {
      world.addAccount({ firstName: 'Ana', lastName: 'Vale', email: address, dob: '01/02/1985' });
    }
    const person = { firstName: 'Ana', lastName: 'Vail', email: 'stranger@people.example' };
    // Leaves out delayInvite, unlike enter, because this test needs the letter with the link.
    const invitation = { ...person, contactLabelId: team.teamId, clubRoleId: 1 };
    const { contact } = await ask(administrator, 'inviteUser', invitation);
    const [link = ''] = /\S*\/reg\/\S+/.exec(world.outbox.letters.at(-1)!.text) ?? [];
    const { userHash } = parseRegistrationLink(link)!;
    // Without this check, a link that never worked would pass the rows that expect it to be
    // invalid.
    expect(world.passFor(userHash)).toBeDefined();

    // The change comes last, so its address replaces the stranger's. The corrected last name is
    // part of every row.
    const update = { ...person, lastName: 'Vale', ...change };
    await ask(administrator, 'updateProfile', {
      ...update,
      targetUserAccountId: contact!.userAccountId,
    });
    const pass = world.passFor(userHash);
    // A pass alone isn't enough. If the entry has moved to another account, the old pass may still
    // exist, but its account is no longer in the club.
    const canOpenForm = !!pass && !!world.membership(club, pass.userAccountId);
    expect(canOpenForm).toBe(isStillValid);
  },
);

it('lets both of a couple in if the first of them gets an address of their own', async () => {
  const { world, ask, enter, family, open } = setUp();
  const { contact } = await enter(administrator, { name: 'Dan Vale' });
  await enter(administrator, { name: 'Eve Reed' });
  const email = 'dan@people.example';
  const dan = { firstName: 'Dan', lastName: 'Vale', email, targetUserAccountId: contact!.userAccountId };
  // Dan leaves the shared address, so Eve has to take his place on it. Otherwise she couldn't open
  // the club below.
  await ask(administrator, 'updateProfile', dan);
  await open('Eve Reed');
  await open('Dan Vale', undefined, email);
  expect(family()).toEqual(['Dan Vale', 'Eve Reed']);
  expect(world.clubsOf(findOrCreateConfirmedAccount(world, email).userAccountId)).toHaveLength(1);
});

it('tells the coach who looks after a child, so that the club can remove a stranger', async () => {
  const { world, ask, enter, family, open } = setUp();
  await enter(coach, { name: 'Zoë Vale' });
  await open('Sam Reed', 'no');
  const news = notificationsOf(world).visibleFor(world.personNamed(coach).userAccountId).at(-1);
  expect(news?.directMessage?.message).toMatch(/^Sam Reed now looks after Zoë Vale/);

  // Looked up only now, because Zoë got a new account when Sam opened the club. The id from the
  // reply to enter would be Sam's.
  const dependantUserId = world.personNamed('Zoë Vale').userAccountId;
  const guardianUserId = world.personNamed('Sam Reed').userAccountId;
  await ask(administrator, 'deleteUserRelation', { guardianUserId, dependantUserId });
  expect(family()).toEqual(['Zoë Vale']);
  const email = 'ana@people.example';
  const zoe = { firstName: 'Zoë', lastName: 'Vale', email, targetUserAccountId: dependantUserId };
  await ask(administrator, 'updateProfile', zoe);
  await open('Ana Vale', 'no', email);
  expect(family()).toEqual(['Ana Vale', 'Zoë Vale < Ana Vale']);
});

// With “yes”, nobody is moved and the opener keeps the child's place, so the coach is the one who
// can notice a mistake. A longer form of the same name is no reason to tell them.
it.each([
  ['Sam Reed', true],
  ['Ana Vale', true],
  ['Zoë Vale López', false],
])('tells the coach if %s says “This is me” in the place of a child: %s', async (name, isTold) => {
  const { world, enter, open } = setUp();
  await enter(coach, { name: 'Zoë Vale' });
  await open(name, 'yes');
  const news = notificationsOf(world).visibleFor(world.personNamed(coach).userAccountId);
  const message = `The club has entered Zoë Vale, but ${name} has opened`;
  expect(news.some(({ directMessage }) => directMessage?.message.startsWith(message))).toBe(isTold);
});

// findPlace compares the owner with the sender before it considers a guardian, so the
// administrator's own address leaves the child unreachable instead of linked.
it('never makes the person who imports a list a parent', async () => {
  const { world, enter, family } = setUp();
  const { email } = world.personNamed(administrator);
  await enter(administrator, { name: 'Zoë Vale', dob: '03/04/2015' }, email);
  expect(family()).toEqual(['Zoë Vale']);
});

function setUp() {
  const world = new World();
  directoryOf(world); // This adds the demo’s newest members.
  // Taken after directoryOf, or the demo's newest members would show up in family.
  const knownIds = new Set(world.members(club).map(({ userAccountId }) => userAccountId));
  const ask = requestSender(world);
  // Picks a team that the coach manages, so that the coach enters people into a team of their own.
  const team = world.teamsOf(club).find(({ teamId }) => {
    const coachRoles = world.membership(club, world.personNamed(coach).userAccountId)!.roles;
    return coachRoles.some((role) => role.teamId === teamId && role.isManager);
  })!;
  const enter = (by = administrator, { name, dob }: Entered, email = address) => {
    const person = { ...splitName(name), dob, email, delayInvite: true };
    return ask(by, 'inviteUser', { ...person, contactLabelId: team.teamId, clubRoleId: 1 });
  };
  const nameOf = (id: number) => fullName(world.personIn(club, id)!);
  // Known members appear only as guardians, never as entries of their own. Somebody without
  // guardians is just a name. Sorting makes the result independent of the order of joining, so
  // expected lists must be sorted too.
  const family = () =>
    world
      .members(club)
      .filter(({ userAccountId }) => !knownIds.has(userAccountId))
      .map(({ userAccountId, guardianIds }) =>
        [nameOf(userAccountId), ...guardianIds.map(nameOf)].join(' < '),
      )
      .sort();
  /** Signs the owner of the address in, and completes their profile. Returns whether the app asks “Is this you?”. */
  const open = async (name: string, answer?: 'yes' | 'no', email = address) => {
    const account = findOrCreateConfirmedAccount(world, email);
    // The account can still have the name of the entered person, so the sender is found by this
    // name and not by the one that is about to be typed.
    const userName = fullName(account);
    const { contacts } = await ask(userName, 'syncAddressBook', { syncTimestamp: -1, timezoneOffset: 0 });
    const ownContact = contacts.find(({ userAccountId }) => userAccountId === account.userAccountId);
    // Read before the profile is saved, because saving it opens the club and settles who the
    // entered person is. The owner must have a contact by now, or this line throws.
    const { enteredPerson } = ownContact!.address;
    const profile = { ...splitName(name), email, dob: '01/02/1985' };
    // Only “no” sends true. “Yes” and no answer look the same to the server.
    await ask(userName, 'updateProfile', { ...profile, answersForEnteredPerson: answer === 'no' });
    // Works out whether the question would appear: “Danny Vale” against “Daniel Vale” asks,
    // “Carmen Ruiz” against “Carmen Ruiz López” doesn't.
    return !!enteredPerson && !mayBeSamePerson(enteredPerson, profile);
  };
  return { world, ask, enter, family, open, team };
}

/**
 * Everything after the first space is the last name: “Carmen Ruiz López” gives “Carmen” and “Ruiz
 * López”. A single word leaves the last name empty.
 */
function splitName(name: string) {
  const [firstName = '', ...lastNames] = name.split(' ');
  return { firstName, lastName: lastNames.join(' ') };
}
