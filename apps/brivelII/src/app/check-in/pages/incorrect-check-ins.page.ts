/*
 * Lists the check-in rows that its opener passes in and can offer a download button below them.
 * Nothing is loaded or saved here: the button closes the modal with true, and the opener has to
 * act on that result.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { CheckInReportRow } from '@common/wire/check-in';
import { TranslatePipe } from '@ngx-translate/core';
import { CheckInRowComponent } from '../components/check-in-row.component';

/** Check-ins of people who weren't invited to the event. */
@Component({
  selector: 'app-incorrect-check-ins',
  imports: [ionic, ModalHeadComponent, CheckInRowComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'manageClub.kestro.incorrectCheckins' | translate" />
    <ion-content>
      <p class="soft">{{ 'manageClub.kestro.incorrectExplained' | translate }}</p>
      @if (rows().length) {
        <ion-list>
          @for (row of rows(); track $index) {
            <ion-item><app-check-in-row [row]="row" /></ion-item>
          }
        </ion-list>
      }
    </ion-content>
    @if (showDownload()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" (click)="close(true)">{{
            'manageClub.kestro.download' | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
})
export class IncorrectCheckInsComponent extends ModalScreen<boolean> {
  /**
   * With an empty array the list is left out and only the explanation stays.
   */
  readonly rows = input.required<CheckInReportRow[]>();
  /**
   * The button is hidden unless the opener asks for it.
   */
  readonly showDownload = input(false);
}
