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
import type { AddressLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { ManagedTeam } from '../data/managed-teams.service';

const switches = [
  { type: 'EVENT_NOTIFICATIONS', field: 'stopEventNotifications', text: 'eventNotifications' },
  { type: 'EVENT_MESSAGES', field: 'stopEventMessages', text: 'eventMessages' },
] as const;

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

  protected isSwitchOn(place: AddressLabel, { type, field }: (typeof switches)[number]): boolean {
    const justChosen = this.pendingSwitches()[`${place.addressLabelId} ${type}`];
    // Without a connection, changes wait on the device. The switch shows the last of them.
    const waitingRequests = this.writes.requestsOf('updateTeamNotifications');
    const lastRequest = waitingRequests
      .filter((request) => request.contactLabelId === place.contactLabelId && request.type === type)
      .at(-1);
    const isStoredOn = place[field] === -1;
    return justChosen ?? (lastRequest ? !lastRequest.disable : isStoredOn);
  }

  protected async changedNotSetting(
    type: (typeof switches)[number]['type'],
    { contactLabel: { contactLabelId }, addressLabel }: ManagedTeam,
    isOn: boolean,
  ): Promise<void> {
    const switchKey = `${addressLabel?.addressLabelId} ${type}`;
    this.pendingSwitches.update((chosen) => ({ ...chosen, [switchKey]: isOn }));
    const targetUserAccountId = this.account.getCurrentUser().userAccountId;
    await this.roles.updateTeamNotifications({ targetUserAccountId, contactLabelId, type, disable: !isOn });
    this.pendingSwitches.update((chosen) => ({ ...chosen, [switchKey]: undefined }));
  }

  protected async manageTeamConversations({ contactLabel: { name }, chats }: ManagedTeam): Promise<void> {
    const text = (key: string) => this.language.text(`settings.manageChats.${key}`, { name });
    const mutedChatIds = await this.alerts.chooseSeveral(
      text('header'),
      markup`${text('message')} ${text('excludes')}<p>${text('how')}</p>`,
      chats.map((chat) => ({
        label: chat.title,
        value: chat.conversationId,
        checked: !!chat.userConversationData?.silent,
      })),
      'settings.manageChats.update',
    );
    if (!mutedChatIds) return;

    await this.progress.runWithProgress('settings.manageChats.updating', chats, async (chat) => {
      const isMuted = mutedChatIds.includes(chat.conversationId);
      const wasMuted = !!chat.userConversationData?.silent;
      if (isMuted !== wasMuted) {
        await this.chats.toggleSilenceConversation(chat, isMuted);
      }
    });
  }
}
