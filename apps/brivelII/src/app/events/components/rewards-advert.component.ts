/*
 * Shows an advert for the rewards while they are offered and the app runs on iOS or Android. One
 * signal, `brivelRewards`, decides whether it is visible. It follows the offer, but both buttons
 * can also switch it off at once. Opening the rewards leads on to their own service, while closing
 * the advert records an action of the user.
 */
import { Component, inject, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { RewardsOfferService } from '@app/fundraising/data/rewards-offer.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';

/** Tells people on a phone that their shopping can raise money for the club, if they don't take part in this yet. */
@Component({
  selector: 'app-rewards-advert',
  imports: [ionic, TranslatePipe],
  template: `
    @if (brivelRewards()) {
      <ion-list>
        <ion-item>
          <ion-icon slot="start" name="gift-outline" />
          <ion-label class="ion-text-wrap">
            <h3>{{ 'rewards.advert.title' | translate }}</h3>
            <p>{{ 'rewards.advert.text' | translate }}</p>
            <ion-button size="small" fill="outline" (click)="openRewards()">{{
              'event.rewards' | translate
            }}</ion-button>
          </ion-label>
          <ion-button
            slot="end"
            fill="clear"
            [attr.aria-label]="'rewards.advert.dismiss' | translate"
            (click)="dismiss()"
          >
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </ion-item>
      </ion-list>
    }
  `,
})
export class RewardsAdvertComponent {
  private readonly userActions = inject(UserActionService);
  private readonly rewardsOpener = inject(OpenRewardsService);
  private readonly platform = inject(Platform);

  /**
   * Starts as false, so the advert stays hidden until the service has answered and doesn't flash
   * up for people who shouldn't see it.
   */
  private readonly isOffered = toSignal(inject(RewardsOfferService).isOfferedOnHome, { initialValue: false });
  /**
   * A linked signal, because the buttons have to set it. A value set by them lasts until
   * `isOffered` changes, and then it is calculated again.
   */
  protected readonly brivelRewards = linkedSignal(() => {
    const isPhone = this.platform.is('ios') || this.platform.is('android');
    return this.isOffered() && isPhone;
  });

  protected async openRewards(): Promise<void> {
    // Hides the advert before waiting, so it is already gone while the rewards open. Unlike
    // `dismiss`, this records nothing here.
    this.brivelRewards.set(false);
    await this.rewardsOpener.openRewards();
  }

  protected dismiss(): void {
    this.brivelRewards.set(false);
    // Setting the signal hides the advert only in this component. The record is what passes the
    // choice on to the rest of the app.
    this.userActions.record('dismissedBrivelRewardsAdvert');
  }
}
