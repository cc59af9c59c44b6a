import type { ConversationMessage, ConversationUser } from '@common/wire/chats';
import { expect, it } from 'vitest';
import { isShortEmoji, personalised, reachedBy } from './message-view';

it('shows a few emoji large, and no words or numbers', () => {
  const large = ['👍🏽👍🏽', '⚽ 🥅', '👨‍👩‍👧‍👦', '❤️', '🇬🇧', '🇪🇸🏆'];
  const small = ['', '2', '👍 ok', '⚽'.repeat(20)];
  expect([...large, ...small].filter(isShortEmoji)).toEqual(large);
});

it('counts who has read a message and left since among its readers, and nobody who came later', () => {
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
  const users = [
    user(1, 9),
    user(2, 7),
    user(3, 8, left),
    user(4, 6),
    user(5, 3, left),
    user(6, 9, { joinedDateTimestamp: 200 }),
    user(7, 9, { absences: [{ from: 50, until: 200 }] }),
  ];
  expect(reachedBy(message, users, 'viewedId').map(({ userAccountId }) => userAccountId)).toEqual([2, 3]);
});

it('names who reads a text and the club, as text, and leaves everything else as it was written', () => {
  const reader = { firstName: 'Jó <3', lastName: 'Baptista' };
  const filled = (text: string, to?: typeof reader) => personalised(text, to, 'Tern & Co');
  expect(filled('!{firstName}, of !{clubName}: !{fullName}  !{other}', reader)).toBe(
    'Jó &lt;3, of Tern &amp; Co: Jó &lt;3 Baptista  !{other}',
  );
  expect(filled('Hi !{firstName}!')).toBe('Hi …!');
  expect(filled('two  blanks')).toBe('two  blanks');
});
