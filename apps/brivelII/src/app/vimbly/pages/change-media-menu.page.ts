import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

type Answer = 'edit' | 'remove' | 'upload' | 'mediaLibrary';

/** The menu of the picture or video on a post. */
@Component({
  selector: 'app-change-media-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (answer of answers; track answer) {
        @if (answer !== 'edit' || showEdit()) {
          <ion-item button [detail]="false" (click)="close(answer)">
            <ion-label>{{ 'Vimbly.builder.components.media.' + answer | translate }}</ion-label>
          </ion-item>
        }
      }
    </ion-list>
  `,
})
export class ChangeMediaMenuComponent extends ModalScreen<Answer> {
  readonly showEdit = input(false);

  protected readonly answers: Answer[] = ['edit', 'upload', 'mediaLibrary', 'remove'];
}
