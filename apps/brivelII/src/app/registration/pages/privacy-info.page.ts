import { Component, computed, input } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { close, personOutline } from 'ionicons/icons';
import { explainedOn } from '../data/explained';

/** Why the club asks, and who sees the answer. */
@Component({
  selector: 'app-privacy-info-modal',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonTitle,
    IonToolbar,
    SafePipe,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title
          ><h1>{{ 'privacyInfo.title' | translate }}</h1></ion-title
        >
        <ion-buttons slot="end">
          <ion-button [attr.aria-label]="'Close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @for (item of items(); track item) {
        <section>
          <h2>{{ 'privacyInfo.' + item + '.heading' | translate }}</h2>
          <div [innerHTML]="'privacyInfo.' + item + '.reason' | translate | safe: 'html'"></div>
          <p class="who">
            <ion-icon name="person-outline" size="small" />
            <span [innerHTML]="'privacyInfo.' + item + '.audience' | translate | safe: 'html'"></span>
          </p>
        </section>
      }
    </ion-content>
  `,
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
    }
    h2 {
      font: var(--text-name);
    }
    .who {
      display: flex;
      gap: var(--space-2);
      color: var(--ink-soft);
      font: var(--text-small);
    }
    div ::ng-deep p + p {
      margin-block-start: var(--space-2);
    }
  `,
})
export class PrivacyInfoModalComponent extends ModalScreen<void> {
  readonly slide = input(0);
  readonly isGuardian = input(false);
  readonly isDependant = input(false);
  readonly postcodeRequired = input(false);

  protected readonly items = computed(() =>
    explainedOn(this.slide(), this.isGuardian(), this.isDependant(), this.postcodeRequired()),
  );

  constructor() {
    super();
    addIcons({ close, personOutline });
  }
}
