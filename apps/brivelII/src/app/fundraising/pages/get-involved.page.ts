/*
 * Presents the ways in which a member can help to raise money, with an expandable explanation for
 * each and a button to begin. The rewards are always shown, and the lottery only while it is live
 * for the club that the caller passes in. The modal loads nothing itself: its inputs either go on
 * to the rewards button or decide about the lottery section. A click on the rewards button closes
 * the modal and then opens the rewards.
 */
import { Component, computed, inject, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';
import { RewardsActionComponent } from '../components/rewards-action.component';
import { lotterySettingsOf, ticketPageForUser } from '../data/lottery';
import { OpenRewardsService } from '../data/open-rewards.service';

/** Explains how a member can raise money for the club. */
@Component({
  selector: 'app-get-involved',
  imports: [ionic, ModalHeadComponent, FundraisingPictureComponent, RewardsActionComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'getInvolved.title' | translate" />
    <ion-content>
      <p>{{ 'getInvolved.text' | translate }}</p>
      <section>
        <app-fundraising-picture scene="rewards" />
        <ion-accordion-group>
          <ion-accordion value="rewards">
            <ion-item slot="header">
              <ion-label class="ion-text-wrap">
                {{ 'getInvolved.rewards' | translate }}
                <p>{{ 'getInvolved.rewardsLine' | translate }}</p>
              </ion-label>
            </ion-item>
            <div slot="content">
              <strong>{{ 'getInvolved.rewardsWhat' | translate }}</strong>
              <p>{{ 'getInvolved.rewardsText' | translate }}</p>
            </div>
          </ion-accordion>
        </ion-accordion-group>
        <app-rewards-action
          [isJoiningExplained]="true"
          [isDesktop]="isDesktop()"
          [userHasKindred]="userHasKindred()"
          [userHasKindredDesktop]="userHasKindredDesktop()"
          (clicked)="brivelRewards()"
        />
      </section>
      @if (lotteryLive()) {
        <section>
          <app-fundraising-picture scene="lottery" />
          <ion-accordion-group>
            <ion-accordion value="lottery">
              <ion-item slot="header">
                <ion-label class="ion-text-wrap">
                  {{ 'getInvolved.lottery' | translate }}
                  <p>{{ 'getInvolved.lotteryLine' | translate }}</p>
                </ion-label>
              </ion-item>
              <div slot="content">
                <strong>{{ 'getInvolved.lotteryWhat' | translate }}</strong>
                <p>{{ 'getInvolved.lotteryText' | translate }}</p>
              </div>
            </ion-accordion>
          </ion-accordion-group>
          @if (ticketPage(); as page) {
            <ion-button expand="block" fill="outline" target="_blank" rel="noopener" [href]="page">{{
              'getInvolved.signUp' | translate
            }}</ion-button>
          }
        </section>
      }
    </ion-content>
  `,
  styles: `
    app-fundraising-picture {
      border-radius: var(--radius-card);
    }
    [slot='content'] {
      padding: var(--space-2) var(--space-4) var(--space-4);
    }
  `,
})
export class GetInvolvedComponent extends ModalScreen<void> {
  /**
   * Injected as a field because `brivelRewards` still needs it after the modal has closed.
   */
  private readonly rewardsOpener = inject(OpenRewardsService);

  /**
   * Whoever opens the modal must pass all five inputs, as Angular throws when a required input is
   * read without a value. This one and the next two are only handed on to the rewards button.
   */
  readonly isDesktop = input.required<boolean>();
  readonly userHasKindred = input.required<boolean>();
  readonly userHasKindredDesktop = input.required<boolean>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * A club without lottery settings gives undefined here, which counts as not live, so the whole
   * section is left out.
   */
  protected readonly lotteryLive = computed(() => !!lotterySettingsOf(this.currentClub())?.live);
  /**
   * Depends on the user as well as the club. If there is no page for this user, the explanation of
   * the lottery stays and only the sign-up button is missing.
   */
  protected readonly ticketPage = computed(() => ticketPageForUser(this.currentClub(), this.currentUser()));

  protected async brivelRewards(): Promise<void> {
    // Waits until the modal has closed, so that the rewards don't open on top of it.
    await this.close();
    await this.rewardsOpener.openRewards();
  }
}
