import { Component, inject } from '@angular/core';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack } from 'ionicons/icons';
import { ClubRegisterService } from '../data/club-register.service';

/** Is the person who registers a guardian? */
@Component({
  selector: 'app-guardian-question-modal',
  imports: [
    ClubCrestComponent,
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonToolbar,
    SafePipe,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button [attr.aria-label]="'Back' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @if (voucher) {
        <app-club-crest [club]="voucher" />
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
  protected readonly voucher = inject(ClubRegisterService).getClubData()?.voucher;

  constructor() {
    super();
    addIcons({ chevronBack });
  }

  protected async submitAnswer(isGuardian: boolean): Promise<void> {
    await this.close({ isGuardian });
  }
}
