/*
 * Shows two notification switches per team and lets a manager mute the chats of a team. The state
 * of a switch is not stored in one place: it is worked out from the choice just made, the writes
 * waiting on the device and the team role, in that order. Changing a switch records the choice
 * first and then sends it, while muting asks for the full selection and updates only the chats
 * that differ from it.
 */
import { Component, inject, input, signal } from '@angular/core';
import { ChatService } from '@app/chats/data/chat.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ProgressService } from '@app/shared/data/progress.service';
import { ionic } from '@app/shared/ionic';
import type { Conversation } from '@common/wire/chats';
import type { AddressLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { ManagedTeam } from '../data/managed-teams.service';

const switches = [
  { type: 'EVENT_NOTIFICATIONS', field: 'stopEventNotifications', text: 'eventNotifications' },
  { type: 'EVENT_MESSAGES', field: 'stopEventMessages', text: 'eventMessages' },
] as const;

type NotificationSwitch = (typeof switches)[number];

/**
 * The type is part of the key because both switches of a team share the same address label.
 */
const switchKey = (teamRole: AddressLabel | undefined, type: NotificationSwitch['type']) =>
  `${teamRole?.addressLabelId} ${type}`;

/**
 * A chat without user data counts as not muted.
 */
const isSilent = ({ userConversationData }: Conversation) => !!userConversationData?.silent;

/** Lets managers choose which notifications they get about their teams. */
@Component({
  selector: 'app-team-notifications',
  imports: [ionic, ContactLabelIconComponent, TranslatePipe],
  templateUrl: './team-notifications.component.html',
  styleUrl: './team-notifications.component.css',
})
export class TeamNotificationsComponent {
  private readonly alerts = inject(AlertsService);
  private readonly chats = inject(ChatService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly roles = inject(ClubRolesService);
  private readonly account = inject(UserAccountService);
  private readonly writes = inject(WaitingWritesService);

  readonly teamsYouManage = input.required<ManagedTeam[]>();

  protected readonly switches = switches;
  /** The switches that the person has just changed. They show the new state until the server has answered. */
  private readonly pendingSwitches = signal<Record<string, boolean | undefined>>({});

  protected isSwitchOn(teamRole: AddressLabel, { type, field }: NotificationSwitch): boolean {
    const justChosen = this.pendingSwitches()[switchKey(teamRole, type)];
    // Without a connection, changes wait on the device. The switch shows the last of them.
    const waitingChange = this.writes
      .requestsOf('updateTeamNotifications')
      .filter((request) => request.contactLabelId === teamRole.contactLabelId && request.type === type)
      .at(-1);
    // Compares with undefined because false is a real choice: the person has just turned the
    // switch off.
    if (justChosen !== undefined) return justChosen;
    // Requests say what to disable, so the value is inverted. A waiting request with disable true
    // shows the switch as off.
    if (waitingChange) return !waitingChange.disable;

    const switchedOffAt = teamRole[field];
    // Only -1 means on. With any other value, the switch shows as off.
    return switchedOffAt === -1;
  }

  protected async changedNotSetting(
    type: NotificationSwitch['type'],
    { contactLabel, addressLabel }: ManagedTeam,
    isOn: boolean,
  ): Promise<void> {
    const key = switchKey(addressLabel, type);
    // Set before the request, so that the switch does not jump back to its old state while the
    // request is running.
    this.pendingSwitches.update((switchStates) => ({ ...switchStates, [key]: isOn }));
    await this.roles.updateTeamNotifications({
      targetUserAccountId: this.account.getCurrentUser().userAccountId,
      contactLabelId: contactLabel.contactLabelId,
      type,
      disable: !isOn,
    });
    // Undefined ends the override, and isSwitchOn falls back to the waiting writes and the team
    // role.
    this.pendingSwitches.update((switchStates) => ({ ...switchStates, [key]: undefined }));
  }

  /** Lets a manager choose which chats of a team are muted. */
  protected async manageTeamConversations({ contactLabel, chats }: ManagedTeam): Promise<void> {
    const mutedChatIds = await this.askWhichChatsToMute(contactLabel.name, chats);
    // An empty selection is still an array and passes this check. It unmutes all chats of the team
    // that were muted.
    if (!mutedChatIds) return;

    await this.progress.runWithProgress('settings.manageChats.updating', chats, async (chat) => {
      const isMuted = mutedChatIds.includes(chat.conversationId);
      // Skips chats that are already in the chosen state. If chat A is muted, chat B is not, and
      // only B is ticked, then A is unmuted and B is muted. If both were ticked, only B would be
      // updated.
      if (isMuted !== isSilent(chat)) {
        await this.chats.toggleSilenceConversation(chat, isMuted);
      }
    });
  }

  private askWhichChatsToMute(teamName: string, chats: Conversation[]) {
    const text = (key: string) => this.language.text(`settings.manageChats.${key}`, { name: teamName });
    // The muted chats start out ticked, so confirming without a change updates nothing.
    const choices = chats.map((chat) => ({
      label: chat.title,
      value: chat.conversationId,
      checked: isSilent(chat),
    }));
    return this.alerts.chooseSeveral(
      text('header'),
      markup`${text('message')} ${text('excludes')}<p>${text('how')}</p>`,
      choices,
      'settings.manageChats.update',
    );
  }
}
