import { TestBed } from '@angular/core/testing';
import { WebsocketService } from '@app/session/data/websocket.service';
import { firstValueFrom } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { ChatAttachmentsService } from './chat-attachments.service';
import { ChatService } from './chat.service';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'URL',
    Object.assign(URL, { createObjectURL: () => 'blob:photo', revokeObjectURL: () => {} }),
  );
});

it('sends files to the club of their chat, also from within another one', async () => {
  const device = await signIn('Noor Haddad');
  device.enter('saltmarsh');
  const chats = TestBed.inject(ChatService);
  await vi.advanceTimersByTimeAsync(8000);
  const [chat] = (await firstValueFrom(chats.getViewConversations())) ?? [];
  device.enter('tern');
  const request = vi.spyOn(TestBed.inject(WebsocketService), 'request');

  const files = [new File(['photo'], 'photo.jpg', { type: 'image/jpeg' })];
  void TestBed.inject(ChatAttachmentsService).sendMessage(chat!, 'Look', { files });
  await vi.waitFor(() =>
    expect(request).toHaveBeenCalledWith('setUpAwsSketch', expect.anything(), { club: 'saltmarsh' }),
  );
});
