/*
 * Shows three counts that the opener passes in and offers an action beside each. A button does no
 * work itself: it closes the modal with a `type` that tells the opener what was chosen. The
 * buttons for the two groups are disabled while their count is zero, but the one for everybody
 * stays enabled.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows how many people have checked in, each counted once. */
@Component({
  selector: 'app-check-in-notify',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'manageClub.kestro.summary.title' | translate" />
    <ion-content>
      <div class="card total">
        <strong>{{ totalUsers() }}</strong>
        <p>{{ 'manageClub.kestro.summary.total' | translate: { count: totalUsers() } }}</p>
        <ion-button fill="outline" size="small" (click)="close({ type: 'downloadAll' })">{{
          'manageClub.kestro.download' | translate
        }}</ion-button>
      </div>
      <div class="card">
        <strong>{{ usersWithBrivel() }}</strong>
        <p>{{ 'manageClub.kestro.summary.members' | translate: { count: usersWithBrivel() } }}</p>
        <ion-button size="small" [disabled]="!usersWithBrivel()" (click)="close({ type: 'notify' })">{{
          'manageClub.kestro.summary.notify' | translate
        }}</ion-button>
      </div>
      <div class="card">
        <strong>{{ userWithoutBrivel() }}</strong>
        <p>{{ 'manageClub.kestro.summary.visitors' | translate: { count: userWithoutBrivel() } }}</p>
        <ion-button
          fill="outline"
          size="small"
          [disabled]="!userWithoutBrivel()"
          (click)="close({ type: 'downloadNonBrivel' })"
          >{{ 'manageClub.kestro.download' | translate }}</ion-button
        >
      </div>
    </ion-content>
  `,
  styles: `
    .card {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    strong {
      min-inline-size: 2ch;
      font: var(--kit-page);
    }
    .total strong {
      font: var(--kit-score);
    }
    p {
      flex: 1;
    }
  `,
})
export class CheckInNotifyComponent extends ModalScreen<{
  /**
   * The template passes these exact strings to `close`, so a new action needs a button there and
   * handling by whoever reads the result.
   */
  type: 'notify' | 'downloadNonBrivel' | 'downloadAll';
}> {
  /**
   * Shown as passed in, not added up from the other two counts. With 12, 9 and 3, each card simply
   * prints its own number.
   */
  readonly totalUsers = input.required<number>();
  readonly usersWithBrivel = input.required<number>();
  /**
   * Also serves as the `count` parameter of the translated text, and 0 disables the download for
   * this group.
   */
  readonly userWithoutBrivel = input.required<number>();
}
