/*
 * Lists the managers that the opener passes in, and turns a tap on one of them into a chat with
 * that person. It loads no managers itself. The heading follows the inputs: with `forSelection`
 * and a child's name it names the child, with `forSelection` alone it says that the team is
 * selected, and otherwise it says that it is too late, even if a child is given. The modal closes
 * without a result.
 */
import { Component, inject, input } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventFixture, EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Names the managers whom a member can ask when it is too late to change an answer, or when the team is already
 * selected.
 */
@Component({
  selector: 'app-event-managers',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <ion-content>
      <section>
        @if (forSelection() && child(); as name) {
          <h2>{{ 'events.detail.isInTeam' | translate: { name } }}</h2>
        } @else {
          <h2>{{ (forSelection() ? 'event.managers.selected' : 'event.managers.tooLate') | translate }}</h2>
        }
        <p class="soft">
          {{ (managers().length ? 'event.managers.ask' : 'event.managers.none') | translate }}
        </p>
      </section>
      @if (managers().length) {
        <ion-list>
          @for (manager of managers(); track manager.userAccountId) {
            <ion-item button [detail]="false" (click)="openChat(manager)">
              <app-user-image slot="start" [contact]="manager.contact" />
              <ion-label class="clip">
                <h3>{{ manager.contact?.firstName }} {{ manager.contact?.lastName }}</h3>
                <p>{{ roles.translateRoles(manager.roleInTeam ?? '') }}</p>
              </ion-label>
              <ion-icon slot="end" name="chatbubble-outline" />
            </ion-item>
          }
        </ion-list>
      }
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class EventManagersComponent extends ModalScreen<void> {
  private readonly chatOpener = inject(OpenChatService);
  /**
   * Protected, because the template calls it. A manager without a role is passed on as an empty
   * text.
   */
  protected readonly roles = inject(RoleNamesService);

  readonly event = input.required<EventFixture>();
  /**
   * May be empty. The text then says that there is nobody to ask, and the list is left out.
   */
  readonly managers = input.required<EventUser[]>();
  /** Whether the person is in the team and wants to leave it. */
  readonly forSelection = input.required<boolean>();
  /** The child's name, if a parent answers for a child. */
  readonly child = input<string>();

  protected async openChat({ userAccountId }: EventUser): Promise<void> {
    // Waits until this screen has closed itself before the chat service starts to close modals and
    // open the chat.
    await this.close();
    await this.chatOpener.closeModalsAndOpenChat(userAccountId);
  }
}
