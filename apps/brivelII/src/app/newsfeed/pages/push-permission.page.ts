import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { close, notificationsOutline } from 'ionicons/icons';

/** Why notifications are worth it, before the device asks. Answers true when the person wants them. */
@Component({
  selector: 'app-push-permission-prompt',
  imports: [
    ClubCrestComponent,
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonItem,
    IonList,
    IonTitle,
    IonToggle,
    IonToolbar,
    SafePipe,
    TranslatePipe,
  ],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ (inApp() ? 'pushExplained.title' : 'pushExplained.desktop') | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button [attr.aria-label]="'pushExplained.later' | translate" (click)="continue()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="picture">
        <app-club-crest [club]="club()" />
        <ion-icon name="notifications-outline" />
      </div>
      @if (inApp()) {
        @for (part of ['p1', 'p2', 'p3']; track part) {
          <p [innerHTML]="'pushExplained.' + part | translate | safe: 'html'"></p>
        }
      } @else {
        <ion-list>
          <ion-item>
            <ion-toggle (ionChange)="doNotifications()">{{ 'pushExplained.turnOn' | translate }}</ion-toggle>
          </ion-item>
        </ion-list>
      }
    </ion-content>
    @if (inApp()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" (click)="doNotifications()">{{
            'pushExplained.yes' | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .picture {
      display: flex;
      align-items: center;
      justify-content: center;
      gap: var(--space-4);
      padding-block: var(--space-5);
    }
    .picture ion-icon {
      font-size: 48px;
      color: var(--first-text);
    }
  `,
})
export class PushPermissionPromptComponent extends ModalScreen<true> {
  readonly inApp = input(false);

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  constructor() {
    super();
    addIcons({ close, notificationsOutline });
  }

  protected async doNotifications(): Promise<void> {
    await this.close(true);
  }

  protected async continue(): Promise<void> {
    await this.close();
  }
}
