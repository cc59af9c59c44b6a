/*
 * Collects a description of the problem in a modal and hands it, trimmed and with the
 * conversation's id, to `ChatService`. The text lives in the `description` signal, which also
 * decides whether the send button is enabled. A successful report shows a toast and closes the
 * modal; otherwise the modal stays open with the typed text, so the person can send it again.
 */
import { Component, inject, input, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatService } from '../data/chat.service';

/** Reports a problem in a chat to the club's administrators. */
@Component({
  selector: 'app-report-chat',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'chatInfo.report.title' | translate" />
    <form (submit)="$event.preventDefault(); sendReport.run()">
      <p>{{ 'chatInfo.report.text' | translate }}</p>
      <ion-textarea
        #field
        fill="outline"
        labelPlacement="stacked"
        [rows]="4"
        [label]="'chatInfo.report.what' | translate"
        (ionInput)="description.set(field.value ?? '')"
      />
      <ion-button type="submit" expand="block" [disabled]="!description().trim() || sendReport.running()">{{
        'chatInfo.report.send' | translate
      }}</ion-button>
    </form>
  `,
  styles: `
    form {
      display: grid;
      gap: var(--space-4);
      padding: var(--space-4);
    }
  `,
})
export class ReportChatComponent extends ModalScreen<void> {
  private readonly chats = inject(ChatService);
  private readonly toasts = inject(ToastService);

  readonly conversationId = input.required<number>();
  protected readonly description = signal('');

  protected readonly sendReport = new Task(async () => {
    const description = this.description().trim();
    // A form can be submitted without the button, so its disabled state is not enough: a
    // description of three spaces trims to '' and ends here.
    if (!description) return;

    const isSent = await this.chats.reportConversation(this.conversationId(), description);
    if (isSent) {
      // The toast isn't awaited, so the modal closes without waiting for it.
      void this.toasts.presentToast('chatInfo.report.sent');
      await this.close();
    }
  });
}
