import { Component, computed, inject } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { ChatType } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';

/** The kinds of chat that a person can start. */
@Component({
  selector: 'app-new-chat',
  imports: [ionic, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [otherTitle]="'startNewChat' | translate" [swipeClose]="false" />
    <ion-content [scrollY]="false">
      <ion-list>
        @for (kind of kinds(); track kind.type) {
          <ion-item button [detail]="false" (click)="close(kind.type)">
            <ion-icon slot="start" [name]="kind.icon" />
            <ion-label class="ion-text-wrap">
              <h2>{{ kind.title ?? 'newChat.' + kind.type + '.title' | translate }}</h2>
              <p>{{ 'newChat.' + kind.type + '.short' | translate }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class NewChatComponent extends ModalScreen<ChatType> {
  /** On a fresh device it becomes known only while the sheet is open. */
  private readonly rights = inject(RightsService).rights;
  /** To administrators, the support, and whoever manages a team or group. */
  protected readonly showBroadcast = computed(() => this.rights().isManager);
  protected readonly kinds = computed((): { type: ChatType; icon: string; title?: string }[] => [
    { type: ChatType.INDIVIDUAL, icon: 'person', title: 'newChat.individual' },
    { type: ChatType.GROUP, icon: 'people' },
    { type: ChatType.TEAM, icon: 'shield' },
    ...(this.showBroadcast() ? [{ type: ChatType.BROADCAST, icon: 'megaphone' }] : []),
    { type: ChatType.SUPPORT, icon: 'headset' },
  ]);

  constructor() {
    super();
  }
}
