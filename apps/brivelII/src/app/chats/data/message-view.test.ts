import type { ConversationMessage, ConversationUser } from '@common/wire/chats';
import { expect, it } from 'vitest';
import { isShortEmoji, personalised, reachedBy } from './message-view';

it('shows a few emoji large, and no words or numbers', () => {
  const large = ['👍🏽👍🏽', '⚽ 🥅', '👨‍👩‍👧‍👦', '❤️', '🇬🇧', '🇪🇸🏆'];
  const small = ['', '2', '👍 ok', '⚽'.repeat(20)];
  expect([...large, ...small].filter(isShortEmoji)).toEqual(large);
});

it('counts who has read a message and left since among its readers', () => {
  const user = (userAccountId: number, viewedId: number, removedDateTimestamp = -1) =>
    ({ userAccountId, viewedId, removedDateTimestamp }) as ConversationUser;
  const message = { conversationMessageId: 7, userAccountId: 1 } as ConversationMessage;
  const users = [user(1, 9), user(2, 7), user(3, 8, 500), user(4, 6), user(5, 3, 500)];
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
