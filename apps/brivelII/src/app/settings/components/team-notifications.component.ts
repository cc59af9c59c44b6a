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
  /** The switches that the person has just changed, until the server has answered. */
  private readonly chosen = signal<Record<string, boolean | undefined>>({});

  protected isOn(place: AddressLabel, { type, field }: (typeof switches)[number]): boolean {
    const waiting = this.writes
      .requestsOf('updateTeamNotifications')
      .filter((write) => write.contactLabelId === place.contactLabelId && write.type === type)
      .at(-1);
    const isOn = waiting ? !waiting.disable : place[field] === -1;
    return this.chosen()[`${place.addressLabelId} ${type}`] ?? isOn;
  }

  protected async changedNotSetting(
    type: (typeof switches)[number]['type'],
    { contactLabel: { contactLabelId }, addressLabel }: ManagedTeam,
    isOn: boolean,
  ): Promise<void> {
    const name = `${addressLabel?.addressLabelId} ${type}`;
    this.chosen.update((chosen) => ({ ...chosen, [name]: isOn }));
    const targetUserAccountId = this.account.getCurrentUser().userAccountId;
    await this.roles.updateTeamNotifications({ targetUserAccountId, contactLabelId, type, disable: !isOn });
    this.chosen.update((chosen) => ({ ...chosen, [name]: undefined }));
  }

  protected async manageTeamConversations({ contactLabel: { name }, chats }: ManagedTeam): Promise<void> {
    const text = (key: string) => this.language.text(`settings.manageChats.${key}`, { name });
    const chosen = await this.alerts.chooseSeveral(
      text('header'),
      markup`${text('message')} ${text('excludes')}<p>${text('how')}</p>`,
      chats.map((chat) => ({
        label: chat.title,
        value: chat.conversationId,
        checked: !!chat.userConversationData?.silent,
      })),
      'settings.manageChats.update',
    );
    if (!chosen) return;
    const muted = new Set(chosen);
    await this.progress.each('settings.manageChats.updating', chats, async (chat) => {
      const silent = muted.has(chat.conversationId);
      if (silent !== !!chat.userConversationData?.silent) {
        await this.chats.toggleSilenceConversation(chat, silent);
      }
    });
  }
}
