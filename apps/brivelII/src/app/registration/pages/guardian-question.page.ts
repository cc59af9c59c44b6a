/*
 * Asks a yes or no question in a modal and closes it with the answer as its result. The club's
 * crest is shown above the question if the club register service has a voucher.
 */
import { Component, inject } from '@angular/core';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { WearsClubDirective } from '../components/wears-club.directive';
import { ClubRegisterService } from '../data/club-register.service';

/** Asks whether the person who registers is a guardian. */
@Component({
  selector: 'app-guardian-question-modal',
  imports: [ionic, ModalHeadComponent, ClubCrestComponent, SafePipe, TranslatePipe, WearsClubDirective],
  template: `
    <app-modal-head />
    <ion-content>
      @if (voucher) {
        <app-club-crest [club]="voucher" [appWearsClub]="voucher" />
      }
      <h1 [innerHTML]="'createProfilePage.guardianModal.title' | translate | safe: 'html'"></h1>
      <div class="answers">
        <ion-button expand="block" (click)="submitAnswer(true)">
          {{ 'createProfilePage.guardianModal.buttonYes' | translate }}
        </ion-button>
        <ion-button expand="block" fill="outline" (click)="submitAnswer(false)">
          {{ 'createProfilePage.guardianModal.buttonNo' | translate }}
        </ion-button>
      </div>
    </ion-content>
  `,
  styles: `
    app-club-crest {
      inline-size: 76px;
      block-size: 86px;
    }
    h1 {
      font: var(--kit-score);
      text-wrap: balance;
    }
    .answers {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class GuardianQuestionModalPage extends ModalScreen<{ isGuardian: boolean }> {
  /**
   * This is read once, when the modal is created, so a club that is set later doesn't appear.
   * Without club data it is undefined, and the template leaves out the crest.
   */
  protected readonly voucher = inject(ClubRegisterService).getClubData()?.voucher;

  protected async submitAnswer(isGuardian: boolean): Promise<void> {
    // The answer is wrapped in an object, so a "no" is still a truthy result. Code that opens the
    // modal can tell it from closing without a result, which a bare false would make harder.
    await this.close({ isGuardian });
  }
}
