/*
 * Checks how two versions of a message list become one: which messages count as the same, in which
 * order they end up, and which data survives. In each call of `mergeMessages` the first list is
 * the new one and the second is what the device already holds. The messages are built by a helper
 * and contain only the fields that merging looks at.
 */
import type { ConversationMessage } from '@common/wire/chats';
import { expect, it } from 'vitest';
import { mergeAttachments, mergeMessages } from './message-merge';

/**
 * `sentLocal` equals the timestamp and the sender is fixed, so two messages with the same time can
 * count as copies unless a test changes a field.
 */
function message(id: number, sentTimestamp: number, fields: Partial<ConversationMessage> = {}) {
  return {
    conversationMessageId: id,
    sentTimestamp,
    sentLocal: sentTimestamp,
    conversationUserId: 7,
    userAccountId: 70,
    attachments: [],
    ...fields,
  } as unknown as ConversationMessage;
}

const ids = (messages: ConversationMessage[]) => messages.map((one) => one.conversationMessageId);

it('sorts by the server’s ids and not by time, and sets the index of each message', () => {
  // Message 3 is in both lists and appears once. Message 1 comes first although its time, 99, is
  // the latest.
  const merged = mergeMessages([message(3, 10), message(1, 99)], [message(2, 50), message(3, 10)]);
  expect(ids(merged)).toEqual([1, 2, 3]);
  expect(merged.map(({ messageIndex }) => messageIndex)).toEqual([0, 1, 2]);
});

it('puts unsent messages behind the last one that isn’t later', () => {
  const held = [message(1, 100), message(2, 300), message(3, 200)];
  // The search starts at the end: 250 isn't earlier than the 200 of message 3, so it stays behind
  // it, although message 2 has 300. The message from 50 moves past all of them to the front.
  const merged = mergeMessages([message(0, 250), message(0, 50), message(0, 900)], held);
  expect(merged.map((one) => one.conversationMessageId || one.sentTimestamp)).toEqual([
    50, 1, 2, 3, 250, 900,
  ]);
});

it('treats a sent message and its copy from the server as the same', () => {
  const photo = { contentId: 5, contentType: 'CustomPractice' as const };
  // The sender's id is still -1 here, so the account 70 decides that both have the same sender.
  // The shared `sentLocal` of 100 links them, although the timestamps are 100 and 101.
  const local = message(0, 100, { conversationUserId: -1, attachments: [{ ...photo, localId: 1 }] });
  const [only, ...others] = mergeMessages([message(8, 101, { sentLocal: 100 })], [local]);
  expect(others).toEqual([]);
  expect(only).toMatchObject({ conversationMessageId: 8, attachments: [{ contentId: 5 }] });

  // This message was sent by somebody else in the same millisecond.
  const other = { conversationUserId: 8, userAccountId: 80 };
  expect(mergeMessages([message(8, 100, other)], [local])).toHaveLength(2);
});

it('keeps both messages if one person sends them from two devices in the same millisecond', () => {
  const written = (id: number, text: string, fields = {}) => message(id, 100, { message: text, ...fields });
  // The first message is the one already held, and the others arrive as new.
  const texts = (...messages: ConversationMessage[]) =>
    mergeMessages(messages.slice(1), messages.slice(0, 1)).map((one) => one.message);
  // Both have server ids, and different ids are enough to keep them apart.
  expect(texts(written(7, 'phone'), written(8, 'computer'))).toEqual(['phone', 'computer']);
  // Only one has an id, so the texts are compared.
  expect(texts(written(0, 'phone'), written(8, 'computer'))).toHaveLength(2);
  // Neither has an id and the texts are equal, so only `sendUuid` tells them apart.
  const waiting = [written(0, 'Yes', { sendUuid: 'a' }), written(0, 'Yes', { sendUuid: 'b' })];
  expect(texts(...(waiting as [ConversationMessage, ConversationMessage]))).toHaveLength(2);
});

it.each([
  ['the number decides first', { attachmentId: 1, contentId: 5 }, { attachmentId: 2, contentId: 5 }, 2],
  ['then the file', { attachmentId: 1, contentId: 5 }, { contentId: 5 }, 1],
  ['then its local name', { localId: 4 }, { contentId: 5, localId: 4 }, 1],
  ['without anything in common they differ', { localId: 4 }, { contentId: 5 }, 2],
])('compares attachments: %s', (_, one, other, count) => {
  const contentType = 'CustomPractice' as const;
  // The default `contentId` of 0 doesn't count as an id, so the comparison moves on to the next
  // kind that both attachments have.
  const of = (fields: object) => ({ attachments: [{ contentId: 0, contentType, ...fields }] });
  expect(mergeAttachments(of(one), of(other))).toHaveLength(count);
});

it('keeps the loaded poll and files when a new version of the message arrives', () => {
  const poll = { pollQuestionId: 3 } as ConversationMessage['poll'];
  const sketchData = { customPracticeId: 5, mimeType: 'image/png', externalFilePath: 'a' };
  const attachment = { contentId: 5, contentType: 'CustomPractice' as const };
  const held = message(1, 100, { poll, attachments: [{ ...attachment, sketchData }] });
  // The new version has neither the poll nor the file's data, so both must come from the held one.
  const [merged] = mergeMessages([message(1, 100, { attachments: [attachment] })], [held]);
  expect(merged).toMatchObject({ poll, attachments: [{ sketchData }] });
});

it('removes the files of a message that is deleted, whichever version arrives last', () => {
  const video = { contentId: 5, contentType: 'CustomPractice' as const };
  const original = message(1, 100, { attachments: [video] });
  const deleted = message(1, 100, { deleted: 200 });
  expect(mergeMessages([deleted], [original])).toMatchObject([{ attachments: [] }]);
  // The deleted version is the older one here, yet it wins, and the video of the later version
  // isn't added back.
  expect(mergeMessages([original], [deleted])).toMatchObject([{ attachments: [] }]);
});
