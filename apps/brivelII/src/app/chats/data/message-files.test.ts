/*
 * Runs the chat services of the app against the server's own `World`, with fake timers in place of
 * real waiting. Each test signs a device in, enters a club and moves the time on until the chats
 * are there. It then reads the stored conversation to see which attachment received which content.
 */
import { TestBed } from '@angular/core/testing';
import { UploaderService } from '@app/shared/data/attachments/uploader.service';
import type { Attachment, Conversation } from '@common/wire/chats';
import type { CustomPractice } from '@common/wire/club-folders';
import { beforeEach, expect, it, vi } from 'vitest';
import { chatsOf } from '../../../../../server/src/chats/state';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { ChatService } from './chat.service';
import { MessageSyncService } from './message-sync.service';

beforeEach(() => vi.useFakeTimers());

it('shows a video in its message once it is uploaded, while other files are still being uploaded', async () => {
  const device = await signIn('Noor Haddad');
  const chats = TestBed.inject(ChatService);
  let list: Conversation[] = [];
  chats.getViewConversations().subscribe((shown) => (list = shown ?? []));
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);

  // The list is filled by the subscription above, so the chat can only be looked up after the time
  // has moved on.
  const chat = list.find(({ title }) => title === 'Bo Li') as Conversation;
  const { conversationId } = chat;
  // These files have no content type, so they count as sketches and not as documents.
  const files = [41, 42].map((attachmentLocalId) => ({ attachmentLocalId, contentId: attachmentLocalId }));
  const message = {
    ...chats.newMessage('Our goals', chat),
    attachments: files as Attachment[],
    pendingAttachments: files as never,
  };
  // The message has to be stored before the upload is reported, because the upload only changes
  // messages that it finds in the store.
  await chats.preSendMessage(message, chat);
  const sketch = {
    customPracticeId: 42,
    mimeType: 'video/mp4',
    externalFilePath: 'goal.mp4',
  } as CustomPractice;
  // Without a `conversationMessageId`, the message is found by `sentLocal`, and the file by its
  // local id 42.
  const objectData = { conversationId, sentLocal: message.sentLocal, attachmentLocalId: 42 };
  TestBed.inject(UploaderService).processedMedia.next({ objectData, sketch });
  await vi.advanceTimersByTimeAsync(100);

  const shown = (await chats.getStoredConversation(conversationId))?.messages.at(-1);
  expect(shown?.attachments.map(({ sketchData }) => sketchData?.externalFilePath)).toEqual([
    undefined,
    'goal.mp4',
  ]);
  // The finished upload is a video, so only 42 leaves the list and 41 is still pending.
  expect(shown?.pendingAttachments?.map(({ attachmentLocalId }) => attachmentLocalId)).toEqual([41]);
});

it('distinguishes a document and a photo with the same id', async () => {
  const world = new World();
  const server = chatsOf(world);
  const attachments = [
    { contentType: 'CustomPractice', contentId: 977, sketchData: { title: 'mud' } },
    { contentType: 'SessionEntity', contentId: 977, sessionData: { title: 'Rota' } },
  ] as Attachment[];
  const { userAccountId } = world.personNamed('Wren Ito');
  server.addMessage(server.all.get(1)!, { userAccountId, message: 'Both', attachments });
  // Uses the same world, so the device connects to the server that already holds the message.
  const device = await signIn('Noor Haddad', { world });
  const chats = TestBed.inject(ChatService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  await TestBed.inject(MessageSyncService).loadMissedMessages(1);
  await vi.advanceTimersByTimeAsync(1000);
  const shown = (await chats.getStoredConversation(1))?.messages.at(-1)?.attachments;
  // Each pair holds the sketch's title and then the session's, so content that landed in the wrong
  // attachment would show up in the wrong place.
  const titles = shown?.map(({ sketchData, sessionData }) => [sketchData?.title, sessionData?.title]);
  expect(titles).toEqual([
    ['mud', undefined],
    [undefined, 'Rota'],
  ]);
});
