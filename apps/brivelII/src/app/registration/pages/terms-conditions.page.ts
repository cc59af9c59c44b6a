/*
 * Loads the terms as soon as the modal is created and shows them in one of three states:
 * placeholders while the signal is undefined, the text once it has arrived, or an error message if
 * it is empty. The button for agreeing stays disabled in the first and last state, so people can't
 * accept terms that they don't see. With noContinue, that button is replaced by one that closes
 * the modal without a result.
 */
import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { from } from 'rxjs';
import { ClubEntranceService } from '../data/club-entrance.service';

/** Shows Brivel's terms. */
@Component({
  selector: 'app-terms-conditions',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'titles.tNc' | translate" />
    <ion-content>
      @if (gotContent(); as terms) {
        <div class="terms" [innerHTML]="terms | safe: 'html'"></div>
      } @else if (gotContent() === undefined) {
        <div aria-busy="true"><ion-skeleton-text /><ion-skeleton-text /><ion-skeleton-text /></div>
      } @else {
        <p role="alert">{{ 'signUp.noAnswer' | translate }}</p>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (noContinue()) {
          <ion-button expand="block" fill="outline" (click)="close()">{{ 'Close' | translate }}</ion-button>
        } @else {
          <ion-button expand="block" [disabled]="!gotContent()" (click)="continue()">
            {{ 'registration.agree.agree' | translate }}
          </ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .terms ::ng-deep :is(h1, h2, h3) {
      font: var(--kit-title);
    }
    .terms ::ng-deep :where(:not(:first-child)) {
      margin-block-start: var(--space-3);
    }
  `,
})
export class TermsConditionsComponent extends ModalScreen<'agree'> {
  /** The terms can only be read, and not accepted. */
  readonly noContinue = input(false);

  /** The text of the terms. Undefined while it is loaded, and empty if this fails. */
  protected readonly gotContent = toSignal(from(inject(ClubEntranceService).loadTerms()));

  /**
   * Closes with the result "agree", which is how the opener can tell acceptance from a modal that
   * was merely closed.
   */
  protected async continue(): Promise<void> {
    await this.close('agree');
  }
}
