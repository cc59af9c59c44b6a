/*
 * Shows an advert with two answers while the service offers it: a tap on the row opens the
 * rewards, and the cross turns the offer down. Either answer hides the advert at once through a
 * local signal, and only the second is recorded as a user action.
 */
import { Component, inject, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { OpenRewardsService } from '../data/open-rewards.service';
import { RewardsOfferService } from '../data/rewards-offer.service';

/** Tells people that their shopping can raise money for the club, if they don't take part in this yet. */
@Component({
  selector: 'app-rewards-advert',
  imports: [ionic, TranslatePipe],
  template: `
    @if (brivelRewards()) {
      <ion-list>
        <div class="row-and-button">
          <ion-item button [detail]="false" (click)="updateRewards('clicked')">
            <ion-icon slot="start" name="gift-outline" />
            <ion-label>
              <h3>{{ 'rewards.advert.title' | translate }}</h3>
              <p>{{ 'rewards.advert.text' | translate }}</p>
            </ion-label>
          </ion-item>
          <ion-button
            fill="clear"
            [attr.aria-label]="'rewards.advert.dismiss' | translate"
            (click)="updateRewards('dismissed')"
          >
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
        </div>
      </ion-list>
    }
  `,
})
export class RewardsAdvertComponent {
  private readonly userActions = inject(UserActionService);
  private readonly rewardsOpener = inject(OpenRewardsService);

  /**
   * False until the service answers, so the advert doesn't appear briefly for people who shouldn't
   * see it.
   */
  private readonly isOffered = toSignal(inject(RewardsOfferService).isOfferedOnHome, { initialValue: false });
  /**
   * Follows the offer but can also be set here. A local false lasts until the offer itself changes
   * its value.
   */
  protected readonly brivelRewards = linkedSignal(this.isOffered);

  /** Hides the advert. If the person has dismissed it, it never appears again. */
  protected async updateRewards(answer: 'clicked' | 'dismissed'): Promise<void> {
    // Comes before the wait below, so that the advert is gone while the rewards are still opening.
    this.brivelRewards.set(false);
    if (answer === 'clicked') {
      await this.rewardsOpener.openRewards();
    } else {
      this.userActions.record('dismissedBrivelRewardsAdvert');
    }
  }
}
