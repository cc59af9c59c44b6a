/*
 * Leads through two steps in one modal: confirming the rejection, then explaining it to the member
 * who asked. `denyRequest` stores the rejection and sets `isDenied`, which switches the template
 * to the second step. `sendMessage` then sends the explanation as a chat message and closes the
 * modal. The message is optional, because the rejection is already stored by then and leaving the
 * modal still reports it.
 */
import { Component, inject, input, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ChatService } from '@app/chats/data/chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { CurrentUser } from '@common/wire/session';
import type { WebsiteFeature } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { FeatureAskerService } from '../data/feature-asker.service';
import { PromoteService } from '../data/promote.service';

/** Rejects a member's request for a feature, and offers to write to the member. */
@Component({
  selector: 'app-deny-feature',
  imports: [ionic, ModalHeadComponent, ContactRowComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.reels.deny.title' | translate" />
    <ion-content>
      @if (isDenied()) {
        <h2>{{ 'website.reels.deny.feedback' | translate }}</h2>
        @if (requester(); as contact) {
          <p>
            {{ 'website.reels.deny.why' | translate: { name: contact.firstName + ' ' + contact.lastName } }}
          </p>
        }
      } @else {
        <h2>{{ 'website.sure' | translate }}</h2>
      }
      @if (requester(); as contact) {
        <ion-list [inert]="!isDenied()">
          <app-contact [contact]="contact" [button]="false" />
          <ion-item>
            <ion-label>
              <h3>{{ 'website.reels.deny.heading' | translate }}</h3>
              <p>{{ 'website.reels.deny.message' | translate: { title: reel().title } }}</p>
            </ion-label>
          </ion-item>
        </ion-list>
      }
      @if (isDenied()) {
        <ion-textarea
          autoGrow
          labelPlacement="stacked"
          [label]="'website.reels.deny.reason' | translate"
          [value]="explanation()"
          (ionInput)="explanation.set($event.detail.value ?? '')"
        />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (isDenied()) {
          <ion-button
            expand="block"
            [disabled]="sendMessage.running()"
            (click)="sendMessage.run(explanation())"
            >{{ 'Send' | translate }}</ion-button
          >
        } @else {
          <div>
            <ion-button fill="outline" (click)="goBackOrClose()">{{ 'No' | translate }}</ion-button>
            <ion-button [disabled]="denyRequest.running()" (click)="denyRequest.run()">{{
              'Yes' | translate
            }}</ion-button>
          </div>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
    [inert] {
      opacity: 0.5;
    }
    ion-toolbar div {
      display: flex;
      gap: var(--space-2);
    }
    ion-toolbar ion-button {
      flex: 1;
    }
  `,
})
export class DenyFeatureComponent extends ModalScreen<true> {
  private readonly alerts = inject(AlertsService);
  private readonly askers = inject(FeatureAskerService);
  private readonly chats = inject(ChatService);
  private readonly language = inject(LanguageService);
  private readonly promotes = inject(PromoteService);

  readonly reel = input.required<WebsiteFeature>();
  readonly currentUser = input.required<CurrentUser>();

  /**
   * Also controls the preview of the message, which is inert and dimmed until the request is
   * rejected.
   */
  protected readonly isDenied = signal(false);
  protected readonly explanation = signal('');
  /**
   * Undefined until the member is found; the template leaves out the contact and the preview until
   * then. If `reel` changes, `switchMap` drops the lookup for the earlier one.
   */
  protected readonly requester = toSignal(
    toObservable(this.reel).pipe(switchMap((reel) => this.askers.findRequester(reel))),
  );

  protected readonly denyRequest = new Task(async () => {
    const managerId = this.currentUser().userAccountId;
    // Sends a copy of the whole request with the time of the rejection and the id of the person
    // who rejected it. The input itself isn't altered.
    await this.promotes.requestFeature({ ...this.reel(), denied: Date.now(), managerId });
    // Set only after the request was stored. If that fails, the modal keeps asking for
    // confirmation and closing it reports no rejection.
    this.isDenied.set(true);
  });

  protected readonly sendMessage = new Task(async (explanation: string) => {
    const { userAccountId: requesterId, title } = this.reel();
    // Managers can reject their own request but can't write to themselves. They get a notice and
    // the modal stays open; closing it still returns true, because the rejection remains.
    const isOwnRequest = requesterId === this.currentUser().userAccountId;
    if (isOwnRequest) {
      void this.alerts.showMessage('events.detail.messageError', 'events.detail.sorryCantMessageYourself');
      return;
    }

    const heading = this.language.text('website.reels.deny.heading');
    const refusal = this.language.text('website.reels.deny.sent', { title });
    // The message is sent as markup, so the title and the typed explanation are escaped first.
    // Otherwise a text such as "under <b>" could be read as a tag. The tags around the heading are
    // added afterwards and keep their effect.
    const text = escapeMarkup(`${refusal} ${explanation}`);
    const message = this.chats.newMessage(`<strong>${heading}</strong><br/>${text}`);
    await this.chats.sendIndividually(message, [requesterId]);
    // Reached only after sending has succeeded. After a failure the modal stays open and
    // `explanation` still holds the text.
    await this.close(true);
  });

  /**
   * Lets the caller know about a rejection even if the person closes the modal without sending a
   * message. Before the rejection the result is undefined, as nothing has been stored.
   */
  protected override resultOnDismiss(): true | undefined {
    return this.isDenied() ? true : undefined;
  }
}
