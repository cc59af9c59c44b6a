/*
 * Shows a banner whose texts, button and frame depend on two facts: whether the club's rewards are
 * live and whether it is Black Friday. Both are joined into one variant, which selects the
 * heading, the paragraph and the title for sharing. The banner handles sharing itself, but leaves
 * activating and dismissing to its parent through outputs.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ShareService } from '@app/platform/data/share.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { isBlackFriday } from '../data/tool-tips';

/** Tells people who manage the club's money that members can raise some by shopping. */
@Component({
  selector: 'app-rewards-banner',
  imports: [ionic, TranslatePipe],
  template: `
    <section class="card" [class.new]="!hasRewards()" [class.season]="isBlackFriday">
      <header>
        <img src="assets/gfx/brivel-rewards.svg" alt="Brivel Rewards" height="24" />
        <ion-button fill="clear" size="small" (click)="showDismiss.emit()">{{
          'brivelRewards.banner.dismiss' | translate
        }}</ion-button>
      </header>
      <h2>{{ 'brivelRewards.banner.' + variant() | translate }}</h2>
      <p>{{ 'brivelRewards.banner.' + variant() + 'HowMuch' | translate }}</p>
      <div>
        <ion-button size="small" fill="outline" (click)="activate.emit()">{{
          'brivelRewards.banner.' + (hasRewards() ? 'review' : 'activate') | translate
        }}</ion-button>
        <ion-button
          size="small"
          fill="clear"
          [attr.aria-label]="'brivelRewards.banner.share' | translate"
          (click)="share()"
        >
          <ion-icon slot="icon-only" name="share-social-outline" />
        </ion-button>
      </div>
    </section>
  `,
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
    }
    .new {
      box-shadow: inset 0 0 0 2px var(--first-text);
    }
    .season {
      background: var(--maybe-tint);
    }
    header,
    div {
      display: flex;
      align-items: center;
      justify-content: space-between;
    }
    h2 {
      font: var(--text-name);
    }
    p {
      color: var(--ink-soft);
      font: var(--text-small);
    }
  `,
})
export class RewardsBannerComponent {
  private readonly language = inject(LanguageService);
  private readonly sharing = inject(ShareService);

  readonly currentClub = input.required<ClubRecord>();
  /**
   * The same button emits this when it is labelled as a review, so the parent must also expect it
   * from clubs whose rewards are live.
   */
  readonly activate = output();
  /**
   * The banner doesn't hide itself. It stays until the parent removes it.
   */
  readonly showDismiss = output();

  /**
   * A club without partner data, or without an entry in it, counts as not live.
   */
  protected readonly hasRewards = computed(() => !!this.currentClub().partnerData?.brivelKindred?.live);
  /**
   * Checked once when the banner is created, so one that stays open past midnight keeps its look.
   * The right side is the imported function, not this field.
   */
  protected readonly isBlackFriday = isBlackFriday(new Date());
  /**
   * Gives start, startBlackFriday, clubsEarn or clubsEarnBlackFriday. Each needs a text under
   * brivelRewards.banner, and a second one with HowMuch at the end. The brackets around the first
   * choice matter: without them, the Black Friday ending would be added to start but not to
   * clubsEarn.
   */
  protected readonly variant = computed(
    () => (this.hasRewards() ? 'clubsEarn' : 'start') + (this.isBlackFriday ? 'BlackFriday' : ''),
  );

  protected async share(): Promise<void> {
    // People receive the same title that the banner shows as its heading. The address doesn't name
    // the club.
    await this.sharing.shareWithOptions({
      title: this.language.text(`brivelRewards.banner.${this.variant()}`),
      url: `${Environment.webAppBaseAddress}/app/rewards`,
    });
  }
}
