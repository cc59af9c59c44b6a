import { Component, input } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';

/** A mail as its readers get it. */
@Component({
  selector: 'app-mail-preview',
  imports: [IonContent, SafePipe, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header [otherTitle]="'sendNotifications.previewEmail' | translate" [swipeClose]="false" />
    <ion-content>
      <h2>{{ subject() }}</h2>
      <div class="card" [innerHTML]="html() | safe: 'html'"></div>
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--text-name);
    }
  `,
})
export class MailPreviewPage extends ModalScreen<void> {
  readonly subject = input.required<string>();
  readonly html = input.required<string>();
}
