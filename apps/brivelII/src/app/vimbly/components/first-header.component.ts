import { Component, inject } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyService } from '../data/vimbly.service';

/** The header of the pages that belong to the first version of Vimbly, with a button to give feedback. */
@Component({
  selector: 'app-first-header',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head title="#Vimbly">
      <ion-buttons slot="end">
        <ion-button fill="clear" (click)="openFeedback($event)">{{
          'Vimbly.builder.feedback' | translate
        }}</ion-button>
      </ion-buttons>
    </app-modal-head>
  `,
})
export class FirstHeaderComponent {
  private readonly vimbly = inject(VimblyService);

  protected openFeedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }
}
