import { Component, inject } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyService } from '../data/vimbly.service';

/** The top of a page of the first templates, which asks what people think of them. */
@Component({
  selector: 'app-first-header',
  imports: [ionic, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header otherTitle="#Vimbly" [swipeClose]="false">
      <ion-buttons slot="end">
        <ion-button fill="clear" (click)="feedback($event)">{{
          'Vimbly.builder.feedback' | translate
        }}</ion-button>
      </ion-buttons>
    </app-vimbly-header>
  `,
})
export class FirstHeaderComponent {
  private readonly vimbly = inject(VimblyService);

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }
}
