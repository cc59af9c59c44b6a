import { Component, input, signal } from '@angular/core';
import type { TwitterProfile } from '@common/wire/session';
import { IonAvatar } from '@ionic/angular/ion-avatar';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonRadio } from '@ionic/angular/ion-radio';
import { IonRadioGroup } from '@ionic/angular/ion-radio-group';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { logoTwitter } from 'ionicons/icons';
import { ModalScreen } from '../modal.service';
import type { ChosenProfile } from '../shared.screens';

/** Lets an administrator say which of these profiles is the club's. */
@Component({
  selector: 'app-twitter-search',
  imports: [
    IonAvatar,
    IonButton,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonItem,
    IonList,
    IonRadio,
    IonRadioGroup,
    IonTitle,
    IonToolbar,
    TranslatePipe,
  ],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-title>
          <h1>
            <ion-icon name="logo-twitter" />
            {{ 'manageClub.editClubDetails.twitterHandle' | translate }}
          </h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <section>
        <div class="head">
          <h2>{{ 'twitter.chooseProfile' | translate }}</h2>
        </div>
        <ion-radio-group (ionChange)="chosen.set($event.detail)">
          <ion-list>
            @for (user of twitterUsers(); track user.screenName) {
              <ion-item>
                <ion-avatar slot="start"><img [src]="user.profileImageURLHttps" alt="" /></ion-avatar>
                <ion-radio [value]="user.screenName">{{ user.screenName }}</ion-radio>
              </ion-item>
            }
          </ion-list>
        </ion-radio-group>
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="buttons">
          <ion-button fill="outline" (click)="close()">{{ 'Cancel' | translate }}</ion-button>
          <ion-button (click)="close({ screenName: chosen() })">{{
            'twitter.choose' | translate
          }}</ion-button>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h1 {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    .buttons {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-2);
    }
  `,
})
export class TwitterSearchPage extends ModalScreen<ChosenProfile> {
  readonly twitterUsers = input.required<TwitterProfile[]>();

  protected readonly chosen = signal<ChosenProfile['screenName']>(undefined);

  constructor() {
    super();
    addIcons({ logoTwitter });
  }
}
