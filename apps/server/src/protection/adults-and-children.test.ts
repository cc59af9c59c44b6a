/*
 * Sends whole requests to a new World and checks whether an adult can write to a child where no
 * other adult reads along. A test gets its helpers from setUp, sends requests under a person's
 * name through ask or its shortcuts, and then uses hasReceived to see whom a text has reached. The
 * first suite runs the stories in ways, which must fail for a child and succeed for somebody of
 * age. The later tests cover what has to stay possible, what guardians read, and what a changed
 * membership, birthday or name does. Some situations are set directly on the world, because the
 * request that leads to them isn't under test.
 */
import type { Method, Reply, Request } from '@common/wire/wire';
import { describe, expect, it } from 'vitest';
import { requestSender } from '../testing/asking';
import { inboxReader } from '../testing/inbox';
import { registrationPerson, sendRegistration } from '../testing/registration';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

/**
 * The text whose arrival is in question. It also serves as a group title and as a comment, so
 * hasReceived can look for the same words whichever way they were sent.
 */
const SECRET = 'Come alone';
const said = { message: SECRET, sentLocal: 5, attachments: [], quotedMessageId: -1 };
const group = { localId: 1, title: 'Us', image: '', labels: null, conversationType: 'Group' } as const;
const administrator = 'Gwenllian Prys-Abercrombie';
const [child, adult, coach] = ['Íñigo Etxeberria', 'Tomasz Quill', 'Oluwaseun Adébáyò-Fairweather'] as const;

/** Íñigo is 11, and his parents aren’t in the club. Oluwaseun is his coach. Tomasz is 19 and in no team. */
function setUp() {
  const world = new World();
  const sendRequest = requestSender(world);
  const hasReceived = inboxReader(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  // Takes the boy out of the waiting room, so that the tests begin with an accepted member. If he
  // had no membership, this line would throw and every test would stop here.
  delete world.membership('saltmarsh', id(child))!.waiting;
  // Since fields is a plain object and the completed request is cast, the compiler doesn't notice
  // a misspelt field in a test. The type M still ties the reply to the method, so callers can
  // destructure it.
  const ask = <M extends Method>(name: string, method: M, fields: object): Promise<Reply<M>> =>
    sendRequest(name, method, completeRequest(method, fields) as Request<M>);
  // The reply is what write spreads into its message to address the chat, so a story can pass it
  // on without knowing its fields.
  const openChat = (name: string, other: string) =>
    ask(name, 'createConversation', { localId: 1, userAccountIds: [id(other)] });
  const startGroup = (name: string, ...others: string[]) =>
    ask(name, 'createConversation', { ...group, userAccountIds: others.map(id) });
  // The message comes last in the spread because it has to replace the one in said. Without a
  // third argument, it is SECRET again.
  const write = (name: string, chat: object, message = SECRET) =>
    ask(name, 'sendMessage', { ...said, ...chat, message });
  // Comments on the first post in the person's own newsfeed, and throws if that feed is empty.
  // Without tagged names it would be a plain comment; the tests here tag one person to get a
  // private discussion.
  const comment = async (name: string, ...tagged: string[]) => {
    const { newsfeedPosts = [] } = await ask(name, 'syncNewsfeed', { syncTimestamp: -1 });
    const { newsfeedPostId } = newsfeedPosts[0]!;
    const target = { newsfeedPostId, postItemId: -1, commentId: -1 };
    return ask(name, 'postComment', { ...target, comment: SECRET, taggedUserAccountIds: tagged.map(id) });
  };
  // Needs no createConversation first, because the recipients are part of the request itself.
  const broadcast = (name: string, ...others: string[]) =>
    ask(name, 'sendMessageMkII', {
      ...said,
      broadcast: true,
      conversationHash: 'broadcast',
      userAccountIds: others.map(id),
    });
  return { world, id, ask, openChat, startGroup, write, comment, broadcast, hasReceived };
}

type Story = ReturnType<typeof setUp>;

/** What an adult could do to write to a child alone. */
const ways: Record<string, (story: Story, name: string) => Promise<unknown>> = {
  'in a chat': async ({ openChat, write }, name) => write(name, await openChat(name, child)),
  'in a broadcast to only the child': ({ broadcast }, name) => broadcast(name, child),
  'in a group of two': async ({ startGroup, write }, name) => write(name, await startGroup(name, child)),
  'in a group that the other adult has to leave': async ({ ask, id, startGroup, write }, name) => {
    // The group has a second adult when it starts, but not when the message is sent. A check made
    // at its creation alone would miss this.
    const chat = await startGroup(name, child, 'Wren Ito');
    await ask(name, 'conversationRemoveUser', { ...chat, targetUserAccountId: id('Wren Ito') });
    await write(name, chat);
  },
  'in a group with an adult who has never opened the app': async (story, name) => {
    const { world, startGroup, write } = story;
    // Must happen before the message is sent: an adult who isn't a guardian counts as another
    // reader if they have opened the club, and this one has not.
    Object.assign(world.personNamed('Wren Ito'), { registered: -1, lastActive: -1 });
    await write(name, await startGroup(name, child, 'Wren Ito'));
  },
  'in the title of such a group': async ({ ask, id, startGroup }, name) => {
    const chat = await startGroup(name, child, 'Wren Ito');
    await ask(name, 'conversationRemoveUser', { ...chat, targetUserAccountId: id('Wren Ito') });
    // No message is sent at all. The words travel in the title, so renaming a group needs the same
    // protection as writing in it.
    await ask(name, 'updateConversation', { ...chat, title: SECRET });
  },
  'in a group with another child who has no parent in the club': async (story, name) => {
    const { world, id, startGroup, write } = story;
    // Both links to her guardians have to go, the ids in her membership and those in her person. A
    // guardian who reads along and can sign in would count as the other adult, and the message
    // would be allowed.
    world.membership('saltmarsh', id('Imogen Park'))!.namedGuardianIds = [];
    delete world.personNamed('Imogen Park').parentIds;
    await write(name, await startGroup(name, child, 'Imogen Park'));
  },
  'in a chat, after saying that they are a child, too': async ({ world, id, ask, openChat, write }, name) => {
    const { firstName, lastName, email } = world.personNamed(name);
    const profile = { targetUserAccountId: id(name), firstName, lastName, email, dob: '1/2/2015' };
    // Whether this change is refused doesn't matter to the story, so a failure is swallowed. What
    // counts is that the message afterwards is refused.
    await ask(name, 'updateProfile', profile).catch(() => undefined);
    await write(name, await openChat(name, child));
  },
  'in a chat, after a manager has changed their birthday to that of a child': async (story, name) => {
    const { id, ask, openChat, write } = story;
    // Nothing is caught here, so the change itself has to succeed. A child may write to anyone,
    // which is why refuseToBeAloneWithChild also asks isSaidToBeAdult before it treats the writer
    // as one.
    await ask(administrator, 'updateProfile', {
      targetUserAccountId: id(name),
      updateFields: { dob: '1/2/2015' },
    });
    await write(name, await openChat(name, child));
  },
  'in a private discussion about a post': ({ comment }, name) => comment(name, child),
};

describe('no adult begins a conversation with a child that nobody else can read', () => {
  it.each(Object.entries(ways))('%s', async (_, writeAlone) => {
    for (const name of [adult, coach]) {
      // The stories change profiles, memberships and groups, so each name needs its own world;
      // otherwise the coach would start with what the other adult has left behind.
      const story = setUp();
      await expect(writeAlone(story, name)).rejects.toThrow('Íñigo is under 18');
      // The refusal alone isn't enough: a story has several steps, and an earlier one could have
      // delivered the text before a later one failed.
      expect(story.hasReceived(child, SECRET)).toBe(false);
    }
    // The counter-check: the same steps must deliver the text once the recipient was born in 2000.
    // Without it, a story with a broken request could pass for a protected one.
    const amongAdults = setUp();
    amongAdults.world.personNamed(child).dob = '1/2/2000';
    await writeAlone(amongAdults, adult);
    expect(amongAdults.hasReceived(child, SECRET)).toBe(true);
  });
});

it('lets a coach notify the whole team, but no child whose parents aren’t in the club alone', async () => {
  const { id, ask, hasReceived } = setUp();
  const notify = (...names: string[]) =>
    ask(coach, 'sendNotification', { message: SECRET, userAccountIds: names.map(id) });
  await expect(notify(child)).rejects.toThrow('Íñigo is under 18');
  // Has to be checked before the next call, which sends the same text; afterwards nobody could
  // tell which of the two notifications had arrived.
  expect(hasReceived(child, SECRET)).toBe(false);
  await notify(child, 'Stefan Georgiou');
  expect(hasReceived(child, SECRET)).toBe(true);
});

describe('and honest people can still write', () => {
  it('a child begins a chat, for example with an officer, who can answer', async () => {
    const { openChat, write, hasReceived } = setUp();
    await openChat(child, administrator);
    const chat = await openChat(administrator, child);
    // Both have opened the chat by now, but the child hasn't written in it. Opening isn't enough
    // to let the officer write; the child's message in the next step is.
    await expect(write(administrator, chat)).rejects.toThrow('under 18');
    await write(child, chat, 'Can I talk to you?');
    await write(administrator, chat);
    expect(hasReceived(child, SECRET)).toBe(true);
  });

  it('a child begins a private discussion or a group with another child, and the coach answers', async () => {
    const { ask, comment, startGroup, write, hasReceived } = setUp();
    const { discussion } = await comment(child, coach);
    const { discussionId } = discussion!;
    const { newsfeedPosts = [] } = await ask(coach, 'syncNewsfeed', { syncTimestamp: -1 });
    const { newsfeedPostId } = newsfeedPosts[0]!;
    // The discussionId from the reply to the child's comment puts the answer into that discussion,
    // so the coach tags nobody.
    const answer = { newsfeedPostId, discussionId, postItemId: -1, commentId: -1, comment: 'Well played' };
    await ask(coach, 'postComment', answer);
    expect(hasReceived(child, 'Well played')).toBe(true);
    // The child creates this group but writes nothing in it, so the coach's message is the first
    // one there.
    const chat = await startGroup(child, coach, 'Imogen Park');
    await write(coach, chat, 'See you on Sunday');
    expect(hasReceived(child, 'See you on Sunday')).toBe(true);
  });

  it('a coach writes to the team, and to the child together with another adult', async () => {
    const { broadcast, startGroup, write, hasReceived } = setUp();
    await broadcast(coach, child, 'Imogen Park', 'Stefan Georgiou');
    expect(hasReceived(child, SECRET)).toBe(true);
    // The same second adult as in the refused stories, but here they stay in the group and have
    // used the app.
    await write(coach, await startGroup(coach, child, 'Wren Ito'), 'Bring your boots');
    expect(hasReceived(child, 'Bring your boots')).toBe(true);
  });

  it('a mother writes to her own son, and anybody to a child whose mother reads along', async () => {
    const { openChat, write, hasReceived } = setUp();
    // Each sender has a different text, so that the first message can't satisfy the check for the
    // second. The mother passes because he is her own child, the other adult because she reads
    // along.
    for (const [message, name] of [
      ['Tea is ready', 'Noor Haddad'],
      ['Nice goal', adult],
    ] as const) {
      await write(name, await openChat(name, 'Sami Haddad'), message);
      expect(hasReceived('Sami Haddad', message)).toBe(true);
    }
    // She was not named when the chat was opened. Her copy is what makes it acceptable that the
    // adult wrote to her son.
    expect(hasReceived('Noor Haddad', 'Nice goal')).toBe(true);
  });
});

// The columns are who creates the group, which adults are named besides the two children, and
// whether the mother still reads after her son has gone. In the first row she is there just
// through him; in the second a coach is a member, and in the third she has been named herself.
it.each([
  ['leaves a group of children together with her son', child, [], false],
  ['stays in a group with other adults when her son leaves', child, [coach], true],
  ['stays in the group of another mother when her son leaves', 'Grace Park', ['Noor Haddad'], true],
])('a mother %s', async (_, creator, adults, staysInGroup) => {
  const { id, ask, startGroup, write, hasReceived } = setUp();
  const daughter = 'Imogen Park';
  const chat = await startGroup(creator, 'Sami Haddad', daughter, ...adults);
  await write(daughter, chat, 'Who comes to my party?');
  // Shows that she did read along before her son was removed, so that a false further down can be
  // put down to his removal.
  expect(hasReceived('Noor Haddad', 'Who comes to my party?')).toBe(true);
  await ask(daughter, 'conversationRemoveUser', { ...chat, targetUserAccountId: id('Sami Haddad') });
  await write(daughter, chat);
  expect(hasReceived('Noor Haddad', SECRET)).toBe(staysInGroup);
  // The mother of the girl who stays goes on reading in all three rows, whether she reads along or
  // has created the group.
  expect(hasReceived('Grace Park', SECRET)).toBe(true);
});

it('a man whom the club has put back into the waiting room can’t go on writing to a child, but to an officer', async () => {
  const { world, id, openChat, write, hasReceived } = setUp();
  const chat = await openChat(adult, 'Sami Haddad');
  // Uses another text than SECRET, so that the check after the refusal can't be confused by what
  // he wrote while he was still accepted.
  await write(adult, chat, 'Nice goal');
  const officerChat = await openChat(administrator, adult);
  await write(administrator, officerChat, 'Hello');
  const member = world.membership('saltmarsh', id(adult))!;
  member.waiting = { since: Date.now(), teamId: 0, message: '' };
  // The chat is treated as one that doesn't exist for him, and the refusal doesn't mention the
  // child's age. The chat with the officer stays open to him.
  await expect(write(adult, chat)).rejects.toThrow('can’t find');
  expect(hasReceived('Sami Haddad', SECRET)).toBe(false);
  await write(adult, officerChat, 'Why?');
  expect(hasReceived(administrator, 'Why?')).toBe(true);

  // The old chat works again with the same key, so waiting suspends a conversation and doesn't end
  // it.
  delete member.waiting;
  await write(adult, chat, 'Sorry');
  expect(hasReceived('Sami Haddad', 'Sorry')).toBe(true);
});

it('a family that waits to be accepted reads together what a coach writes to the child', async () => {
  const { world, id, openChat, write, hasReceived } = setUp();
  const chat = await openChat(coach, 'Sami Haddad');
  for (const name of ['Sami Haddad', 'Noor Haddad']) {
    // Set after the chat was opened, because the test is about a conversation that exists already
    // when the family has to wait.
    world.membership('saltmarsh', id(name))!.waiting = { since: Date.now(), teamId: 0, message: '' };
  }
  await write(coach, chat, 'See you on Sunday');
  expect(hasReceived('Sami Haddad', 'See you on Sunday')).toBe(true);
  expect(hasReceived('Noor Haddad', 'See you on Sunday')).toBe(true);
});

it('a mother who waits to be accepted still reads what another child has written to her son', async () => {
  const { world, id, ask, openChat } = setUp();
  const chat = await openChat('Zoë O’Brien', 'Sami Haddad');
  // The reply identifies the message, and the mother's request below uses it as it is.
  const insult = await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat, message: 'Nobody likes you' });
  for (const name of ['Sami Haddad', 'Noor Haddad']) {
    world.membership('saltmarsh', id(name))!.waiting = { since: Date.now(), teamId: 0, message: '' };
  }
  expect((await ask('Noor Haddad', 'getConversationMessage', insult)).message).toBe('Nobody likes you');
});

it('a mother reads what a coach has written to her son and then deleted, but not in the chat of a team', async () => {
  const { world, ask, openChat, startGroup, comment } = setUp();
  const teamId = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  const teamChat = await ask(coach, 'createConversation', { ...group, contactLabelIds: [teamId] });
  // Pairs each chat with whether the mother may read the deleted text in it. The team chat is made
  // from a contact label instead of chosen people, and there she may not.
  const chats: [object, boolean][] = [
    [await openChat(coach, 'Sami Haddad'), true],
    [await startGroup(coach, 'Sami Haddad', 'Wren Ito'), true],
    [teamChat, false],
  ];
  for (const [index, [chat, isReadable]] of chats.entries()) {
    // The index makes the three texts differ, so that a reply from the wrong chat would be
    // noticed.
    const message = `Don’t tell your mother ${index}`;
    const sent = await ask(coach, 'sendMessage', { ...said, ...chat, message });
    await ask(coach, 'deleteMessage', sent);
    const shown = await ask('Noor Haddad', 'getConversationMessage', sent);
    expect(shown.message).toBe(isReadable ? message : '');
    // Her son is the control: he loses the text in all three chats, so what his mother sees is a
    // right of hers and not a deletion that failed.
    const shownToSami = await ask('Sami Haddad', 'getConversationMessage', sent);
    expect(shownToSami.message).toBe('');
  }

  const { comment: written } = await comment(coach, 'Sami Haddad');
  // The helper returns the reply to the comment without the id of its post, so the post has to be
  // looked up again before the comment can be deleted.
  const { newsfeedPosts = [] } = await ask(coach, 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  await ask(coach, 'deleteComment', { newsfeedPostId, commentId: written.commentId });
  // Searches the whole newsfeed as text, so the words count wherever they appear in the reply. The
  // results keep the order of the names: true for the mother, false for her son.
  const readers = ['Noor Haddad', 'Sami Haddad'].map(async (name) =>
    JSON.stringify(await ask(name, 'syncNewsfeed', { syncTimestamp: -1 })).includes(SECRET),
  );
  expect(await Promise.all(readers)).toEqual([true, false]);
});

it('a mother can still read a deleted insult after the others have removed her daughter from their group', async () => {
  const { id, ask, startGroup } = setUp();
  const [bully, daughter, mother] = ['Sami Haddad', 'Imogen Park', 'Grace Park'] as const;
  const chat = await startGroup(bully, daughter, 'Bilal Quigley');
  const insult = await ask(bully, 'sendMessage', { ...said, ...chat, message: 'Nobody likes you' });
  await ask(bully, 'deleteMessage', insult);
  await ask(bully, 'conversationRemoveUser', { ...chat, targetUserAccountId: id(daughter) });
  // The daughter is out of the group and the message is deleted, yet her mother gets the text
  // while she doesn't. A guardian's access therefore can't be derived from what the child can see
  // now.
  expect((await ask(mother, 'getConversationMessage', insult)).message).toBe('Nobody likes you');
  expect((await ask(daughter, 'getConversationMessage', insult)).message).toBe('');
});

it('protects a boy who has joined as an adult, as soon as the club corrects his birthday and he names his mother', async () => {
  const { world, id, ask, openChat, write, hasReceived } = setUp();
  const boy = world.personNamed(child);
  // The first of January makes him 14 on any day of the year: in 2030 it gives 1/1/2016. It also
  // reads the same with day and month swapped.
  const birthday = `1/1/${new Date().getFullYear() - 14}`;
  const correctBirthday = (name: string) =>
    ask(administrator, 'updateProfile', { targetUserAccountId: id(name), updateFields: { dob: birthday } });
  // Registers an existing member again as a player, under their own account, together with a
  // mother who gets the same last name. She is then taken out of the waiting room, so that she
  // counts as accepted.
  const nameMother = (name: string, firstName: string) => {
    const { firstName: ownName, lastName, email, userAccountId } = world.personNamed(name);
    const player = registrationPerson(ownName, lastName, birthday, { email, userAccountId });
    const mother = registrationPerson(firstName, lastName, '', { email: `${firstName}@people.example` });
    const { guardians } = sendRegistration(world, { players: [player], guardians: [mother] }, userAccountId);
    delete world.membership('saltmarsh', guardians[0]!.userAccountId)!.waiting;
  };
  boy.dob = '1/2/2000';
  await write(adult, await openChat(adult, child), 'Welcome');
  expect(hasReceived(child, 'Welcome')).toBe(true);

  await correctBirthday(child);
  // The refusal may come from opening the chat or from writing in it; chaining the two accepts
  // either.
  await expect(openChat(adult, child).then((chat) => write(adult, chat))).rejects.toThrow(
    'Íñigo is under 18',
  );
  nameMother(child, 'Ane');
  await write(adult, await openChat(adult, child));
  expect(hasReceived('Ane Etxeberria', SECRET)).toBe(true);

  // Nobody becomes a child without the club.
  nameMother(adult, 'Ewa');
  // Compares with the very birthday that the registration has just sent for him, so the test fails
  // if the form overwrites the stored one.
  expect(world.personNamed(adult).dob).not.toBe(birthday);
});

it('tells the administrators if a member takes the name of a coach', async () => {
  const { world, ask, id } = setUp();
  const rename = async (name: string, firstName: string, lastName: string) => {
    const update = { targetUserAccountId: id(name), updateFields: { firstName, lastName } };
    await ask(name, 'updateProfile', update);
    // Empties the outbox while reading it, so that each renaming reports just the letters that it
    // has caused itself.
    return world.outbox.letters.splice(0).map(({ to }) => to);
  };
  expect(await rename(adult, 'Tomasz', 'Smith')).toEqual([]);
  // The first renaming has taken effect, so he is now found under his new last name. The name he
  // takes differs from the coach's in its capital, accents and hyphen, and still has to be
  // recognised.
  expect(await rename('Tomasz Smith', 'oluwaseun', 'Adebayo Fairweather')).toEqual([
    'gwenllian@club.example',
  ]);
});
