/*
 * Checks the pure helpers behind the chat view: which texts count as a few emojis, who has a
 * receipt for a message, and how names are put into placeholders.
 */
import type { ConversationMessage, ConversationUser } from '@common/wire/chats';
import { expect, it } from 'vitest';
import { fillPlaceholders, isFewEmojis, usersWithReceipt } from './message-view';

it('shows a few emojis large, but no words or numbers', () => {
  const large = ['👍🏽👍🏽', '⚽ 🥅', '👨‍👩‍👧‍👦', '❤️', '🇬🇧', '🇪🇸🏆'];
  // The pattern allows one emoji and up to 12 more code points, so 20 balls are too many. A digit
  // fails because it is neither pictographic nor shown as an emoji by default.
  const small = ['', '2', '👍 ok', '⚽'.repeat(20)];
  expect([...large, ...small].filter(isFewEmojis)).toEqual(large);
});

it('lists readers who have left since then, but nobody who joined later', () => {
  const user = (userAccountId: number, viewedId: number, more: Partial<ConversationUser> = {}) =>
    ({
      userAccountId,
      viewedId,
      joinedDateTimestamp: 1,
      removedDateTimestamp: -1,
      ...more,
    }) as ConversationUser;
  const message = { conversationMessageId: 7, userAccountId: 1, sentTimestamp: 100 } as ConversationMessage;
  const left = { removedDateTimestamp: 500 };
  // The message has id 7 and was sent at 100. User 1 sent it, 4 and 5 have receipts below 7, 6
  // joined at 200, and 7 was absent from 50 to 200. User 3 left only at 500, so still counts.
  const users = [
    user(1, 9),
    user(2, 7),
    user(3, 8, left),
    user(4, 6),
    user(5, 3, left),
    user(6, 9, { joinedDateTimestamp: 200 }),
    user(7, 9, { absences: [{ from: 50, until: 200 }] }),
  ];
  expect(usersWithReceipt(message, users, 'viewedId').map(({ userAccountId }) => userAccountId)).toEqual([
    2, 3,
  ]);
});

it('fills in the names of the reader and the club, and escapes them', () => {
  const reader = { firstName: 'Jó <3', lastName: 'Baptista' };
  const filled = (text: string, to?: typeof reader) => fillPlaceholders(text, to, 'Tern & Co');
  // Only inserted values are escaped, and unknown placeholders stay as they are.
  expect(filled('!{firstName}, of !{clubName}: !{fullName}  !{other}', reader)).toBe(
    'Jó &lt;3, of Tern &amp; Co: Jó &lt;3 Baptista  !{other}',
  );
  expect(filled('Hi !{firstName}!')).toBe('Hi …!');
  expect(filled('two  blanks')).toBe('two  blanks');
});
