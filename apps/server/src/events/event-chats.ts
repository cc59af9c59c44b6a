import { isSelected, isUpcoming } from '@common/events';
import { chatsOf } from '../chats/state';
import { calendarOf, type ClubContext, isEventManager, type StoredEvent } from './state';

/**
 * Removes people from an event’s chat, unless they are still selected or manage the event. After the event, nobody is
 * removed.
 */
export function removeFromEventChat(
  { world, club }: ClubContext,
  event: StoredEvent,
  userIds: readonly number[],
): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(event.conversationMap?.SelectedTeam ?? 0);
  if (!chat || !isUpcoming(event)) return;

  const invitees = calendarOf(world, club).inviteesOf(event);
  const staysInChat = (userId: number) =>
    isSelected(invitees.get(userId)) || isEventManager({ world, club }, event, userId);
  for (const userId of userIds) {
    chats.leaveMatchChat(chat, userId, staysInChat);
  }
}

/**
 * Brings somebody back to an event’s chat if they have left the team and manage it again. Players come back when they are
 * selected.
 */
export function returnManagerToEventChat(
  { world, club }: ClubContext,
  event: StoredEvent,
  userId: number,
): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(event.conversationMap?.SelectedTeam ?? 0);
  const wasInChat = !!chat?.members.some(({ userAccountId }) => userAccountId === userId);
  if (chat && wasInChat && isEventManager({ world, club }, event, userId)) {
    chats.addMember(chat, userId);
  }
}
