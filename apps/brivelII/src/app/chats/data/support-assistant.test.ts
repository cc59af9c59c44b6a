/*
 * Checks when the assistant answers in a support chat and when the notice about people's hours
 * appears, on a simulated clock. Each test signs in through `open`, then sends questions with
 * `ask`, which moves the clock on until the delayed notices have settled. The subscription keeps
 * replacing `chat`, so later steps read the newest conversation.
 */
import { TestBed } from '@angular/core/testing';
import type { Conversation } from '@common/wire/chats';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { ChatService } from './chat.service';
import { SupportAssistantService } from './support-assistant.service';

beforeEach(() => vi.useFakeTimers());

/** Opens Noor's chat with the support at a certain time. */
async function open(time: string) {
  vi.setSystemTime(new Date(time));
  const device = await signIn('Noor Haddad');
  const chats = TestBed.inject(ChatService);
  let chat: Conversation | undefined;
  chats
    .getViewConversations()
    .subscribe((list) => (chat = list?.find(({ chatType }) => chatType === 'SUPPORT')));
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(8000);
  const assistant = TestBed.runInInjectionContext(() => new SupportAssistantService());
  const ask = async (text: string) => {
    // This has to come before the message is sent, because it sets the options that
    // `assistant.bot()` passes along.
    assistant.updateConversation(chat as Conversation);
    void chats.sendMessageMkII(chats.newMessage(text, chat), chat, false, false, undefined, assistant.bot());
    assistant.showThinkingOrReplyTime();
    await vi.advanceTimersByTimeAsync(100);
    // The newest message must now be the member's own, since the notice stays hidden while support
    // wrote last.
    assistant.updateConversation(chat as Conversation);
    // Covers two waits of 1000 ms in a row: one after the failed answer, one before the notice
    // shows.
    await vi.advanceTimersByTimeAsync(3000);
  };
  return { ...device, assistant, ask, last: () => chat?.messages.at(-1)?.message };
}

it('lets the assistant answer, and hands over to people after three failures', async () => {
  const { assistant, ask, last } = await open('2026-12-16T11:00Z');
  await ask('How do I add members?');
  expect(last()).toContain('You can add members');
  expect([assistant.bot()?.attempt, assistant.supportHoursNotice()]).toEqual([0, '']);
  // The third failure reaches the limit of 3, which clears the options, so `attempt` is undefined.
  for (const attempt of [1, 2, undefined]) {
    await ask('Where is my left boot?');
    expect(assistant.bot()?.attempt).toBe(attempt);
    expect(assistant.supportHoursNotice()).toContain('chatView.bot.isWorkHours');
  }
  await ask('Anybody?');
  expect(assistant.supportHoursNotice()).toContain('chatView.supportQuickReply');
});

// 18 December 2026 is a Friday. The first case starts two minutes early because the clock runs on
// during the test, and 17:00 itself is already outside working hours.
it.each([
  ['2026-12-18T16:58Z', 'isWorkHours'],
  ['2026-12-18T17:00Z', 'isNotWorkHours'],
  ['2026-12-19T12:00Z', 'isNotWorkHours'],
])('tells at %s when people will answer', async (time, text) => {
  const { assistant, ask } = await open(time);
  await ask('Where is my left boot?');
  expect(assistant.supportHoursNotice()).toContain(`chatView.bot.${text}`);
});
