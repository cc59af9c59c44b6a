/*
 * Checks that a blocked person can't reach whoever has blocked them, and that the block costs
 * nobody else anything. A test builds a world with setUp, writes the block straight into an
 * account, sends ordinary requests and looks at inboxes or replies. Many tests run the same steps
 * with and without the block, since a text that doesn't arrive proves little if it wouldn't have
 * arrived anyway. The last two tests turn to what a blocked person can see of the other's
 * activity.
 */
import type { Method, Reply, Request } from '@common/wire/wire';
import { describe, expect, it } from 'vitest';
import { eventsOf } from '../events/state';
import { requestSender } from '../testing/asking';
import { inboxReader } from '../testing/inbox';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

/**
 * Carries every text that a block should stop, as message, title, comment, email or answer to an
 * event, so that one search finds it in any of them.
 */
const SECRET = 'Nobody likes you';
const said = { message: SECRET, sentLocal: 5, attachments: [], quotedMessageId: -1 };
const group = { localId: 1, title: 'Us', image: '', labels: null, conversationType: 'Group' } as const;

/** Zoë and Sami are 11. Sami’s mother Noor and Zoë’s parents Magda and Pablo read along in all their chats. */
function setUp() {
  const world = new World();
  const sendRequest = requestSender(world);
  const hasReceived = inboxReader(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  const ask = <M extends Method>(name: string, method: M, fields: object): Promise<Reply<M>> =>
    sendRequest(name, method, completeRequest(method, fields) as Request<M>);
  // The first name is the person who blocks, the second the one who is blocked. The new filter
  // replaces the old one, so a second call for the same person forgets the first: after blocking a
  // teammate and then a coach, just the coach is blocked.
  const block = (name: string, blockedName: string) => {
    const account = world.personNamed(name);
    const contactsFilter = { blockedUserAccountIds: [id(blockedName)] };
    Object.assign(account, { brivelSettings: { ...account.brivelSettings, contactsFilter } });
  };
  const startGroup = (name: string, ...others: string[]) =>
    ask(name, 'createConversation', { ...group, userAccountIds: others.map(id) });
  // Takes the first post in the girl's own newsfeed and returns it as the target of a comment,
  // ready to be spread into postComment.
  const newestPost = async () => {
    const { newsfeedPosts = [] } = await ask('Zoë O’Brien', 'syncNewsfeed', { syncTimestamp: -1 });
    return { newsfeedPostId: newsfeedPosts[0]!.newsfeedPostId, postItemId: -1, commentId: -1 };
  };
  return { world, id, ask, block, startGroup, newestPost, hasReceived };
}

type Story = ReturnType<typeof setUp>;

/** What Zoë could do to reach Sami. */
const ways: Record<string, (story: Story) => Promise<unknown>> = {
  'writes to him': async ({ ask, id }) => {
    const wish = { localId: 1, userAccountIds: [id('Sami Haddad')] };
    const chat = await ask('Zoë O’Brien', 'createConversation', wish);
    await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat });
  },
  'sends him a broadcast with a copy by email': ({ ask, id }) =>
    ask('Zoë O’Brien', 'sendMessageMkII', {
      ...said,
      broadcast: true,
      conversationHash: 'broadcast',
      copyViaEmail: true,
      userAccountIds: ['Sami Haddad', 'Stefan Georgiou'].map(id),
    }),
  'starts a group with only him': async ({ ask, startGroup }) => {
    const chat = await startGroup('Zoë O’Brien', 'Sami Haddad');
    await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat });
  },
  'starts a group with him and a friend': async ({ ask, startGroup }) => {
    const chat = await startGroup('Zoë O’Brien', 'Sami Haddad', 'Stefan Georgiou');
    await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat });
  },
  'adds him again to a group that he has left': async ({ ask, id, startGroup }) => {
    const chat = await startGroup('Stefan Georgiou', 'Zoë O’Brien', 'Imogen Park');
    // She isn't the founder of this group and brings him in afterwards, so a check made when a
    // group is created wouldn't see it.
    await ask('Zoë O’Brien', 'conversationAddUser', { ...chat, targetUserAccountId: id('Sami Haddad') });
    await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat });
  },
  'stays behind with him in a group that everybody else leaves': async ({ ask, id, startGroup }) => {
    const chat = await startGroup('Bo Li', 'Zoë O’Brien', 'Sami Haddad');
    const targetUserAccountId = id('Bo Li');
    // He removes himself, which leaves the two children as its members. With further people in a
    // group a block changes nothing, so the case begins with his departure.
    await ask('Bo Li', 'conversationRemoveUser', { ...chat, targetUserAccountId });
    await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat });
  },
  'comments on a post': async ({ ask, newestPost }) =>
    ask('Zoë O’Brien', 'postComment', { ...(await newestPost()), comment: SECRET }),
  'mentions him in a comment': async ({ ask, id, newestPost }) =>
    ask('Zoë O’Brien', 'postComment', {
      ...(await newestPost()),
      comment: SECRET,
      taggedUserAccountIds: [id('Sami Haddad')],
    }),
  'mentions him and a friend in a comment': async ({ ask, id, newestPost }) =>
    ask('Zoë O’Brien', 'postComment', {
      ...(await newestPost()),
      comment: SECRET,
      taggedUserAccountIds: [id('Sami Haddad'), id('Stefan Georgiou')],
    }),
};

describe('somebody who is blocked can’t reach the other person', () => {
  it.each(Object.entries(ways))('if she %s', async (_, tryToReach) => {
    // Runs the way without a block first. If it didn't reach him here, the second half would pass
    // for the wrong reason.
    const allowed = setUp();
    await tryToReach(allowed);
    expect(allowed.hasReceived('Sami Haddad', SECRET)).toBe(true);

    const blocked = setUp();
    // The block is in place before the first step, so it may take effect when a chat or group is
    // created as well as when something is sent.
    blocked.block('Sami Haddad', 'Zoë O’Brien');
    // Some of the requests are refused, others reach nobody.
    await tryToReach(blocked).catch(() => undefined);
    expect(blocked.hasReceived('Sami Haddad', SECRET)).toBe(false);
  });

  it('by writing in the chat of their child', async () => {
    for (const isBlocked of [false, true]) {
      const { ask, id, block, hasReceived } = setUp();
      const wish = { localId: 1, userAccountIds: [id('Sami Haddad')] };
      const chat = await ask('Zoë O’Brien', 'createConversation', wish);
      if (isBlocked) {
        // Blocks the father who reads along, not his daughter, whose chat it is.
        block('Sami Haddad', 'Pablo O’Brien');
      }
      // Two texts in the same chat tell the two senders apart: the daughter's has to arrive in
      // both runs, her father's just in the run without the block.
      await ask('Zoë O’Brien', 'sendMessage', { ...said, ...chat, message: 'See you on Sunday' });
      await ask('Pablo O’Brien', 'sendMessage', { ...said, ...chat });
      expect(hasReceived('Sami Haddad', 'See you on Sunday')).toBe(true);
      expect(hasReceived('Sami Haddad', SECRET)).toBe(!isBlocked);
    }
  });

  it('by renaming a group in which their child is', async () => {
    for (const isBlocked of [false, true]) {
      const { ask, block, startGroup, hasReceived } = setUp();
      const { conversationId } = await startGroup('Zoë O’Brien', 'Sami Haddad');
      if (isBlocked) {
        block('Sami Haddad', 'Pablo O’Brien');
      }
      const rename = ask('Pablo O’Brien', 'updateConversation', { conversationId, title: SECRET });
      // Whether the renaming is refused is left open. The check below asks merely whether the new
      // title has reached the boy.
      await rename.catch(() => undefined);
      expect(hasReceived('Sami Haddad', SECRET)).toBe(!isBlocked);
    }
  });

  it('as a coach who writes an email or a notification only to them, or as a player who answers an event', async () => {
    for (const isBlocked of [false, true]) {
      const { world, ask, id, block, hasReceived } = setUp();
      const coach = 'Maëlle Kowalczyk';
      if (isBlocked) {
        // Both directions are needed, because the test covers both: the coach writes to the
        // player, and later the player answers the coach.
        block('Wren Ito', coach);
        block(coach, 'Wren Ito');
      }
      const dataMap = { subject: 'Hello', html: SECRET, text: SECRET, links: [] };
      const mail = { templateId: 'mail', dataMap, targetUserAccountId: id('Wren Ito') };
      const notification = { message: SECRET, userAccountIds: [id('Wren Ito')] };
      await ask(coach, 'cmSmartEmail', mail).catch(() => undefined);
      await ask(coach, 'sendNotification', notification).catch(() => undefined);
      // Set just before inviteEmails, so that the email and the notification above are sent by a
      // coach without this right.
      world.membership('saltmarsh', id(coach))!.isAdministrator = true;
      const request = { subject: 'Your details', paragraphs: [SECRET], userAccountIds: [id('Wren Ito')] };
      await ask(coach, 'inviteEmails', request).catch(() => undefined);
      // One check for three ways. With the block it shows that none of them got through; without
      // it, that at least one did.
      expect(hasReceived('Wren Ito', SECRET)).toBe(!isBlocked);

      // Looks for a team that the coach manages, because the event below has to belong to it for
      // the coach to be the one who reads the answers.
      const { teamId } = world.membership('saltmarsh', id(coach))!.roles.find(({ isManager }) => isManager)!;
      // An event that has yet to start, so that the player is answering something that still lies
      // ahead.
      const event = [...eventsOf(world)('saltmarsh').values()].find(
        (candidate) => candidate.contactLabelIds.includes(teamId) && candidate.startDate > Date.now(),
      )!;
      const target = { eventFixtureId: event.eventFixtureId, targetUserAccountId: id('Wren Ito') };
      // Not caught, unlike the requests above: the player can answer the event in spite of the
      // block, and it is the text of the answer that the coach doesn't get to see.
      await ask('Wren Ito', 'respondToEvent', { ...target, responseType: 'No', responseMessage: SECRET });
      const reply = await ask(coach, 'eventFixturesUsers', { eventFixtureIds: [event.eventFixtureId] });
      expect(JSON.stringify(reply).includes(SECRET)).toBe(!isBlocked);
    }
  });

  it('by writing to a child whose other parent reads along', async () => {
    const { ask, block, startGroup, hasReceived } = setUp();
    block('Magda O’Brien', 'Pablo O’Brien');
    const chat = await startGroup('Pablo O’Brien', 'Zoë O’Brien');
    await ask('Pablo O’Brien', 'sendMessage', { ...said, ...chat });
    // The block is between the parents. The father's message still reaches his daughter, and just
    // the mother's copy is left out.
    expect(hasReceived('Zoë O’Brien', SECRET)).toBe(true);
    expect(hasReceived('Magda O’Brien', SECRET)).toBe(false);
  });
});

describe('blocking somebody takes nothing away from others', () => {
  it('and leaves a group with further people as it is', async () => {
    const { ask, block, startGroup, hasReceived } = setUp();
    const chat = await startGroup('Wren Ito', 'Noor Haddad', 'Bo Li');
    // Set after the group was created, with a third member in it. Nobody is removed, and the
    // message still arrives.
    block('Noor Haddad', 'Bo Li');
    await ask('Bo Li', 'sendMessage', { ...said, ...chat });
    expect(hasReceived('Noor Haddad', SECRET)).toBe(true);
  });

  it('and a group is created without the person who doesn’t want to hear from its founder', async () => {
    const { world, ask, block, startGroup, hasReceived } = setUp();
    block('Noor Haddad', 'Bo Li');
    // Here the block comes first. The group is created all the same, without the person who has
    // blocked its founder, and the founder gets no error.
    const chat = await startGroup('Bo Li', 'Noor Haddad', 'Wren Ito');
    await ask('Bo Li', 'sendMessage', { ...said, ...chat });
    expect(['Noor Haddad', 'Wren Ito'].map((name) => hasReceived(name, SECRET))).toEqual([false, true]);
    // Somebody else can add her.
    const targetUserAccountId = world.personNamed('Noor Haddad').userAccountId;
    // The founder can't bring her in later either, so leaving her out at the start can't be undone
    // by the person she has blocked.
    await expect(ask('Bo Li', 'conversationAddUser', { ...chat, targetUserAccountId })).rejects.toThrow(
      'You can’t add Noor',
    );
    await expect(
      ask('Wren Ito', 'conversationAddUser', { ...chat, targetUserAccountId }),
    ).resolves.toBeTruthy();
  });

  it('and a mother still reads what somebody whom she has blocked writes to her child', async () => {
    const { ask, id, block, hasReceived } = setUp();
    block('Noor Haddad', 'Bo Li');
    const chat = await ask('Bo Li', 'createConversation', {
      localId: 1,
      userAccountIds: [id('Sami Haddad')],
    });
    await ask('Bo Li', 'sendMessage', { ...said, ...chat });
    // She gets the message as a guardian and not as the one addressed. If her own block applied
    // here, she would lose sight of what is written to her son.
    expect(hasReceived('Noor Haddad', SECRET)).toBe(true);
  });
});

it('somebody who is blocked can’t see when the other person uses the app, unless it’s their coach', async () => {
  const { world, id, ask, block } = setUp();
  const [player, teammate, coach] = ['Wren Ito', 'Jó Baptista', 'Maëlle Kowalczyk'] as const;
  const { addressBookId } = world.clubs.get('saltmarsh')!;
  // The last activity appears in two replies, for single users and in the list of members.
  // Returning both flags shows a place that was forgotten, for example as [false, true].
  const canSeeActivity = async (name: string) => {
    const { userData } = await ask(name, 'userActivity', { userAccountIds: [id(player)] });
    const { contacts } = await ask(name, 'getMembers', { addressBookId });
    const contact = contacts.find(({ userAccountId }) => userAccountId === id(player));
    return [userData[0]!.lastActive > 0, contact!.lastActiveTimestamp > 0];
  };
  expect(await canSeeActivity(teammate)).toEqual([true, true]);
  block(player, teammate);
  // The player is still found in both replies, or the lookups would throw. It is the time that is
  // withheld, not the person.
  expect(await canSeeActivity(teammate)).toEqual([false, false]);
  // Replaces the block on the teammate. The coach still sees both times, although now the coach is
  // the one who is blocked.
  block(player, coach);
  expect(await canSeeActivity(coach)).toEqual([true, true]);
});

it('somebody who is blocked can’t see in a group when the other person is online, but what they have read', async () => {
  const { world, id, ask, block, startGroup } = setUp();
  const [father, mother, friend] = ['Bo Li', 'Noor Haddad', 'Wren Ito'] as const;
  const key = await startGroup(father, mother, friend);
  block(mother, father);
  // Sent before sendPush is replaced, so the lists below hold just what the mother's three actions
  // cause.
  const { conversationMessageId } = await ask(father, 'sendMessage', { ...said, ...key });
  const seenBy = new Map<number, string[]>();
  // Records pushes for each recipient in the order in which they are sent, instead of delivering
  // them.
  world.sendPush = ({ method, data, userIds = [] }) => {
    // A push without a viewedTimestamp gets 1 and is noted as true, so false means that a time was
    // sent but blanked: a viewedMessage with 0 becomes 'viewedMessage false'.
    const { viewedTimestamp = 1 } = data as { viewedTimestamp?: number };
    for (const userId of userIds) {
      seenBy.set(userId, [...(seenBy.get(userId) ?? []), `${method} ${viewedTimestamp > 0}`]);
    }
  };
  await ask(mother, 'openedConversation', key);
  await ask(mother, 'typingMessage', key);
  await ask(mother, 'viewedMessage', { ...key, conversationMessageId });
  // The father learns neither that she has opened the chat nor that she is typing. He is told that
  // she has read the message, but not when.
  expect(seenBy.get(id(father))).toEqual(['viewedMessage false']);
  expect(seenBy.get(id(friend))).toEqual([
    'openedConversation true',
    'typingMessage true',
    'viewedMessage true',
  ]);

  // Asks for the same facts by fetching the conversation, because a time withheld from a push
  // could still show up there. The first flag says that she has read this very message, the second
  // that a time is given.
  const readerFor = async (name: string) => {
    const { conversationUsers } = await ask(name, 'getConversation', key);
    const reader = conversationUsers.find(({ userAccountId }) => userAccountId === id(mother))!;
    return [reader.viewedId === conversationMessageId, reader.viewedDateTimestamp > 0];
  };
  expect(await readerFor(father)).toEqual([true, false]);
  expect(await readerFor(friend)).toEqual([true, true]);
});
