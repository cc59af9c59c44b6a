/*
 * Checks how messages with files get from a chat to the server: for which club the upload is set
 * up, in which order later messages follow, and what happens if the upload is refused or another
 * tab holds the message. Each test signs in a test device, enters a club and takes the first chat
 * in the list. The clock is faked, so uploads and waiting times pass only when a test advances it.
 */
import { TestBed } from '@angular/core/testing';
import { WebsocketService } from '@app/session/data/websocket.service';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { type PendingAttachment, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import { firstValueFrom } from 'rxjs';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { ChatAttachmentsService } from './chat-attachments.service';
import { ChatService } from './chat.service';

beforeEach(() => {
  vi.useFakeTimers();
  // Previews get a fixed address. Assigning to the real class keeps `new URL()` working.
  vi.stubGlobal(
    'URL',
    Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL: () => {} }),
  );
});

it('sends files to the club of their chat, even if another club is open', async () => {
  const device = await signIn('Noor Haddad');
  device.enter('saltmarsh');
  const chats = TestBed.inject(ChatService);
  await vi.advanceTimersByTimeAsync(8000);
  const [chat] = (await firstValueFrom(chats.getViewConversations())) ?? [];
  // From here the open club differs from the club of the chat, so an upload that used the open
  // club would fail the check below.
  device.enter('tern');
  const request = vi.spyOn(TestBed.inject(WebsocketService), 'request');

  const files = [new File(['photo'], 'photo.jpg', { type: 'image/jpeg' })];
  void TestBed.inject(ChatAttachmentsService).sendMessage(chat!, 'Look', { files });
  await vi.waitFor(() =>
    expect(request).toHaveBeenCalledWith('setUpAwsSketch', expect.anything(), { club: 'saltmarsh' }),
  );
});

it.each([
  ['photos', 5000, ['Look', 'Which one?', POLL_TIME_MESSAGE, 'Hurry']],
  ['a long video', 60_000, ['Which one?', POLL_TIME_MESSAGE, 'Hurry', 'Look']],
])(
  'holds later messages back for a while until the files before them are sent: %s',
  async (_what, duration, order) => {
    const device = await signIn('Noor Haddad');
    const chats = TestBed.inject(ChatService);
    device.enter('saltmarsh');
    await vi.advanceTimersByTimeAsync(8000);
    const [chat] = (await firstValueFrom(chats.getViewConversations())) ?? [];
    const sending = TestBed.inject(ChatAttachmentsService);
    // The empty result adds no attachments, but the message still goes out because it has the text
    // "Look".
    vi.spyOn(TestBed.inject(AttachmentPickerService), 'uploadAttachments').mockImplementation(async () => {
      await new Promise((later) => setTimeout(later, duration));
      return [];
    });

    const files = [new File(['photo'], 'photo.jpg', { type: 'image/jpeg' })];
    void sending.sendMessage(chat!, 'Look', { files });
    await vi.advanceTimersByTimeAsync(1000);
    void sending.sendMessage(chat!, 'Which one?');
    void chats.sendPollMessage(chat!.conversationId);
    // "Hurry" is written 25 seconds after "Look". The photos were ready after 5 seconds, while the
    // video needs another 35.
    await vi.advanceTimersByTimeAsync(24_000);
    void sending.sendMessage(chat!, 'Hurry');
    await vi.advanceTimersByTimeAsync(1000);
    const said = () =>
      device
        .asked()
        .flatMap(({ method, fields }) => (method.startsWith('sendMessage') ? [fields['message']] : []));
    // At 26 seconds the video is still uploading, so this passes only if the waiting has a limit
    // that doesn't start again with "Hurry".
    expect(said()).toContain('Hurry');
    await vi.advanceTimersByTimeAsync(duration);
    expect(said()).toEqual(order);
  },
);

it('keeps photos waiting if their sender was signed out on another device', async () => {
  const device = await signIn('Noor Haddad');
  const chats = TestBed.inject(ChatService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  const [chat] = (await firstValueFrom(chats.getViewConversations())) ?? [];
  // The refusal reaches `uploadFiles()`, which marks a message as failed for other request errors,
  // but not for this one.
  device.trouble('setUpAwsSketch', { refuse: SIGNED_OUT_MESSAGE });
  const files = [new File(['photo'], 'photo.jpg', { type: 'image/jpeg' })];
  await TestBed.inject(ChatAttachmentsService).sendMessage(chat!, 'Look', { files });
  const { chat: held } = await chats.getConversation(chat!.conversationId);
  const waiting = held?.messages.at(-1);
  expect([waiting?.message, waiting?.sendFailed]).toEqual(['Look', undefined]);
  expect(device.toasts).not.toHaveBeenCalled();
});

it('leaves photos to the tab that is sending them, and reports them as lost only once that tab is closed', async () => {
  const device = await signIn('Noor Haddad');
  const chats = TestBed.inject(ChatService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  const [chat] = (await firstValueFrom(chats.getViewConversations())) ?? [];
  let close = () => {};
  const closed = new Promise<void>((done) => (close = done));
  // Stands for a lock that another tab holds: the work starts only when `closed` resolves.
  const request = (_: string, work: () => unknown) => closed.then(work);
  vi.stubGlobal('navigator', Object.assign(Object.create(navigator), { locks: { request } }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const photo = { attachmentLocalId: 1, name: 'photo.jpg', type: 'image/jpeg' };
  const message = { ...chats.newMessage('Look', chat!), pendingAttachments: [photo as PendingAttachment] };
  // The message has to be in the chat, because `continueSending()` looks it up there once it gets
  // the lock, and stops if it finds no unsent one.
  await chats.preSendMessage(message, chat!);
  // Not awaited here, since it can't finish before `close()` is called. The photo is neither in
  // the picker nor stored on the device, so the message then fails.
  const goingOn = TestBed.inject(ChatAttachmentsService).continueSending(message);
  const hasFailed = async () =>
    (await chats.getConversation(chat!.conversationId)).chat?.messages.at(-1)?.sendFailed;
  await vi.advanceTimersByTimeAsync(5000);
  expect(await hasFailed()).toBeUndefined();
  close();
  await goingOn;
  expect(await hasFailed()).toBe(true);
});
