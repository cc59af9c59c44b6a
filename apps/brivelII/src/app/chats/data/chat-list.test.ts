/*
 * Checks how chats are sorted, searched and laid out as tiles, when a chat counts as nothing but
 * the person's own broadcasts, and which title a match's chat gets. The functions under test take
 * plain values, so nothing is mocked. Small helpers build partial chats and messages and cast them
 * to the full types, so a field that a test doesn't set is undefined at run time without a
 * compiler error. Results are mostly compared as lists of ids, in which the order counts too.
 */
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { expect, test } from 'vitest';
import {
  findActiveChats,
  findArchivedChats,
  hasOnlyOwnBroadcasts,
  searchConversations,
  tilesForEmptyPane,
} from './chat-list';
import { describeConversation, type DisplayContext } from './conversation-display';

/**
 * `more` is spread last, so a test can replace any default. The defaults matter for sorting: a
 * chat without messages or a later joining time counts as active at 1, and account 3 is its
 * creator.
 */
const chat = (conversationId: number, more: Partial<Conversation> = {}) =>
  ({
    conversationId,
    title: `Chat ${conversationId}`,
    messages: [],
    conversationUsers: [],
    creatorId: 3,
    startDateTimestamp: 1,
    ...more,
  }) as unknown as Conversation;
/**
 * The author 7 is also the default id in `own()`, so a message counts as the person's own unless a
 * test changes one of the two.
 */
const said = (message: string, more: Partial<ConversationMessage> = {}) =>
  ({ message, conversationUserId: 7, ...more }) as ConversationMessage;
const at = (sentTimestamp: number) => ({ latestMessage: { sentTimestamp } as ConversationMessage });
const own = (more: Partial<ConversationUser>) => ({
  userConversationData: { conversationUserId: 7, ...more } as ConversationUser,
});
const ids = (chats: Conversation[]) => chats.map(({ conversationId }) => conversationId);

test('sorts chats without messages by when they began or the person joined, and lists archived ones separately', () => {
  const chats = [
    chat(1, at(10)),
    chat(2, { startDateTimestamp: 20 }),
    chat(3, { ...at(30), ...own({ archivedTimestamp: 25 }) }),
    chat(4, { ...at(15), ...own({ archivedTimestamp: -1 }) }),
    chat(5, own({ joinedDateTimestamp: 18 })),
    // The founder's own entry is created a moment after the chat.
    chat(6, own({ joinedDateTimestamp: 19, userAccountId: 3 })),
  ];
  // The sort times are 20, 18, 15, 10 and 1. Chat 6 falls back to its start at 1 instead of 19,
  // because account 3 created it. An `archivedTimestamp` of -1 leaves chat 4 active.
  expect(ids(findActiveChats(chats))).toEqual([2, 5, 4, 1, 6]);
  // The message at 30 is later than the archiving at 25, yet the chat stays archived.
  expect(ids(findArchivedChats(chats))).toEqual([3]);
});

test.each([
  ['', [1, 123, 5, 6, 7]],
  ['  ', [1, 123, 5, 6, 7]],
  ['123', [123]],
  ['SOCK', [5]],
  ['sock ', [5]],
  ['size ', []],
  ['tea & two', [7]],
  ['class', []],
  ['group', []],
])('the search “%s” finds %j', (text, found) => {
  // Chat 123 has a title without digits, so only its id can match. The trailing space in “size ”
  // is part of the search, and no message has a space after that word. “class” and “group” occur
  // just in a tag and in a status message, which aren't searched.
  const chats = [
    chat(1),
    chat(123, { title: 'Otters' }),
    chat(5, { messages: [said('One sock found, size')] }),
    chat(6, { messages: [said('The other sock', { deleted: 7 })] }),
    chat(7, {
      messages: [
        said('createdGroupChat', { statusMessage: true }),
        said('<b>Tea</b> &amp; two cakes <img class="brivelPureImage" src="https://gifs.example/1" alt="">'),
      ],
    }),
  ];
  expect(ids(searchConversations(chats, text))).toEqual(found);
});

test('a message to many people becomes a chat only when somebody answers', () => {
  const news = said('Floodlights are on', { broadcastMessage: true });
  expect(hasOnlyOwnBroadcasts(chat(1, { messages: [news], ...own({}) }))).toBe(true);
  // After the app starts, only the latest message is loaded. It may be the second broadcast.
  const latest = { messages: [{ ...news, previousMessageId: 3 }], ...own({}) };
  expect(hasOnlyOwnBroadcasts(chat(1, latest))).toBe(true);
  expect(hasOnlyOwnBroadcasts(chat(1, { ...latest, hasTalk: true }))).toBe(false);
  const users = (sentId: number) =>
    [
      { conversationUserId: 7, sentId: 4 },
      { conversationUserId: 8, sentId },
    ] as ConversationUser[];
  // The person's own `sentId` of 4 is ignored. The other member counts as having written once
  // their `sentId` is above 0, as in the next check with 3.
  expect(hasOnlyOwnBroadcasts(chat(1, { ...latest, conversationUsers: users(0) }))).toBe(true);
  expect(hasOnlyOwnBroadcasts(chat(1, { ...latest, conversationUsers: users(3) }))).toBe(false);
  expect(hasOnlyOwnBroadcasts(chat(1, { messages: [news, said('Thanks')], ...own({}) }))).toBe(false);
  // Here the person is member 8, so the broadcast by 7 is somebody else's.
  expect(hasOnlyOwnBroadcasts(chat(1, { messages: [news], ...own({ conversationUserId: 8 }) }))).toBe(false);
  expect(hasOnlyOwnBroadcasts(chat(1))).toBe(false);
});

test.each([
  [0, 'SUPPORT - - - INDIVIDUAL GROUP TEAM BROADCAST'],
  [1, 'SUPPORT - - 1 INDIVIDUAL GROUP TEAM BROADCAST'],
  [4, 'SUPPORT 4 3 2 1 INDIVIDUAL GROUP BROADCAST'],
  [7, '7 6 5 4 3 2 1 INDIVIDUAL'],
  [9, '8 7 6 5 4 3 2 1'],
])('shows the right tiles beside a list of %d chats', (count, places) => {
  // Chat 1 stands for the latest one. With 9 chats, the ninth is cut off, and the rest are
  // reversed so that chat 1 comes last.
  const latest = Array.from({ length: count }, (_, at) => chat(at + 1));
  const shown = tilesForEmptyPane(latest).map((tile) =>
    typeof tile === 'object' ? tile.conversationId : (tile ?? '-'),
  );
  expect(shown.join(' ')).toBe(places);
});

test('names a match’s chat after the match, and not after its players', () => {
  const matchDay = {
    eventFixtureId: 7,
    conversationType: 'SelectedTeam',
    addressBookId: 1,
    conversationUsers: [1, 2, 3].map((userAccountId) => ({ userAccountId, firstName: 'Jo' })),
  } as unknown as Conversation;
  const around = {
    user: { userAccountId: 1 },
    supportContact: { userAccountId: 99 },
    findContact: () => undefined,
    findLabel: () => undefined,
    findEvent: (id: number) => (id === 7 ? { title: 'vs Oxley' } : undefined),
  } as unknown as DisplayContext;
  expect(describeConversation(matchDay, around).title).toBe('vs Oxley');
  // Event 8 isn't found, so the title falls back to the first names of the members other than
  // account 1.
  expect(describeConversation({ ...matchDay, eventFixtureId: 8 }, around).title).toBe('Jo, Jo');
});
