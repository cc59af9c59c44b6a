import { Component, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { TwitterProfile } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';
import type { ChosenProfile } from '../shared.screens';

/** Lets an administrator choose the club's profile from a list. */
@Component({
  selector: 'app-twitter-search',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head>
      <h1>
        <ion-icon name="logo-twitter" />
        {{ 'manageClub.editClubDetails.twitterHandle' | translate }}
      </h1>
    </app-modal-head>
    <ion-content>
      <section>
        <div class="head">
          <h2>{{ 'twitter.chooseProfile' | translate }}</h2>
        </div>
        <ion-radio-group (ionChange)="selectedScreenName.set($event.detail)">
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
          <ion-button (click)="close({ screenName: selectedScreenName() })">{{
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

  protected readonly selectedScreenName = signal<ChosenProfile['screenName']>(undefined);
}
