import { Component, computed, inject } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { ChatType } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';

interface ChatKind {
  type: ChatType;
  icon: string;
  title?: string;
  explained: string;
}

const broadcastKind: ChatKind = {
  type: ChatType.BROADCAST,
  icon: 'megaphone',
  explained: 'Broadcast Chat ExplainedShort',
};

/** Lists the kinds of chats that the person can start. */
@Component({
  selector: 'app-new-chat',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'startNewChat' | translate" />
    <ion-content [scrollY]="false">
      <ion-list>
        @for (kind of chatKinds(); track kind.type) {
          <ion-item button [detail]="false" (click)="close(kind.type)">
            <ion-icon slot="start" [name]="kind.icon" />
            <ion-label class="ion-text-wrap">
              <h2>{{ kind.title ?? 'newChat.' + kind.type + '.title' | translate }}</h2>
              <p>{{ kind.explained | translate }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class NewChatComponent extends ModalScreen<ChatType> {
  /** This is a signal, because on a new device the rights may still be loading when the sheet opens. */
  private readonly rights = inject(RightsService).rights;
  /** Broadcasts are offered to administrators, to the support and to managers of a team or group. */
  protected readonly showBroadcast = computed(() => this.rights().isManager);
  protected readonly chatKinds = computed((): ChatKind[] => [
    {
      type: ChatType.INDIVIDUAL,
      icon: 'person',
      title: 'newChat.individual',
      explained: 'Single Chat ExplainedShort',
    },
    { type: ChatType.GROUP, icon: 'people', explained: 'Group Chat ExplainedShort' },
    { type: ChatType.TEAM, icon: 'shield', explained: 'Team Chat ExplainedShort' },
    ...(this.showBroadcast() ? [broadcastKind] : []),
    { type: ChatType.SUPPORT, icon: 'headset', explained: 'Support Chat Explained' },
  ]);
}
