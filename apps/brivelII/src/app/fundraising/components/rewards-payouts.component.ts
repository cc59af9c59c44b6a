/*
 * Shows payout months in tabs, and the details of one month when it is tapped. The parent supplies
 * the lists, and the selected tab decides which list is visible and which amounts each row may
 * print. A tap runs openDetails, which derives a status from the amounts, and then
 * togglePayoutDetails, which opens a modal or fills payoutMonthDetails so that the template swaps
 * the list for the details. Going back clears that signal, and the list returns on the tab that
 * was selected before.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { RouterLink } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { PayoutMonth, PayoutStatus } from '../data/club-rewards';
import { formatPounds } from '../data/pounds';
import { payoutDetails } from '../fundraising.screens';
import { RewardsPayoutDetailsComponent } from './rewards-payout-details.component';

/**
 * These values are also the ends of translation keys, for the tab labels and for the kind shown in
 * each row, so renaming one means renaming its texts.
 */
type Segment = 'pending_payouts' | 'completed_payouts' | 'lottery_payouts';
/**
 * The order here is the order of the amounts within a row.
 */
const completedStatuses = ['settled', 'paid'] as const;
const allStatuses = ['pending', 'approved', ...completedStatuses] as const;

/** Lists the club's payouts by month: pending ones, completed ones, and those from the lottery. */
@Component({
  selector: 'brivel-payout',
  imports: [ionic, ModalHeadComponent, RewardsPayoutDetailsComponent, RouterLink, TranslatePipe],
  template: `
    @if (payoutMonthDetails(); as month) {
      <app-payout-details
        class="ion-page"
        [payOutStatus]="payOutStatus()"
        [payMonth]="month"
        (back)="togglePayoutDetails('pending')"
      />
    } @else {
      @if (showHeader()) {
        <app-modal-head [title]="'rewardsAdmin.payouts.title' | translate">
          @if (!isMobile) {
            <ion-buttons slot="end">
              <ion-button routerLink="/app/manage" [attr.aria-label]="'clubTools.title' | translate">
                <ion-icon slot="icon-only" name="shield-outline" />
              </ion-button>
            </ion-buttons>
          }
        </app-modal-head>
      }
      <ion-content>
        <ion-segment [value]="selectedSegment()" (ionChange)="segmentChanged($event.detail.value)">
          @for (one of segments(); track one) {
            <ion-segment-button [value]="one">{{
              'rewardsAdmin.payouts.' + one | translate
            }}</ion-segment-button>
          }
        </ion-segment>
        @if (loadingPayments()) {
          <div class="card"><ion-skeleton-text /><ion-skeleton-text /><ion-skeleton-text /></div>
        } @else if (visibleMonths().length) {
          <ion-list>
            @for (month of visibleMonths(); track month.month) {
              <ion-item button (click)="openDetails(month)">
                <ion-icon slot="start" name="calendar-outline" aria-hidden="true" />
                <ion-label class="ion-text-wrap">
                  <h3>{{ month.month }}</h3>
                  <p>{{ 'rewardsAdmin.payouts.kind.' + selectedSegment() | translate }}</p>
                  <dl>
                    @for (part of visibleStatuses(); track part) {
                      @if (month[part]) {
                        <div>
                          <dt>{{ 'rewardsAdmin.payouts.' + part | translate }}</dt>
                          <dd>{{ formatPounds(month[part]) }}</dd>
                        </div>
                      }
                    }
                  </dl>
                </ion-label>
              </ion-item>
            }
          </ion-list>
        } @else {
          <div class="card empty">
            <p>{{ 'rewardsAdmin.payouts.none' | translate }}</p>
          </div>
        }
      </ion-content>
    }
  `,
  styles: `
    /* Makes sure that all three tabs fit on the screen. */
    ion-segment-button {
      --padding-start: var(--space-1);
      --padding-end: var(--space-1);
      min-inline-size: 0;
      white-space: normal;
    }
    dl {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2) var(--space-4);
      margin-block-start: var(--space-2);
    }
    dt {
      font: var(--text-note);
    }
    dd {
      font: var(--kit-title);
    }
  `,
})
export class RewardsPayoutsComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  /** The payouts by month: pending ones from purchases, those from the lottery, and completed ones. */
  readonly payoutMonths = input<PayoutMonth[]>([]);
  /**
   * An empty list hides the lottery tab, unless isLottery asks for it.
   */
  readonly payoutLottery = input<PayoutMonth[]>([]);
  readonly completeMonths = input<PayoutMonth[]>([]);
  /**
   * While this is true, placeholders replace the list, so that the message about having no payouts
   * doesn't appear too early.
   */
  readonly loadingPayments = input(false);
  readonly showHeader = input(true);
  /** Opens the tab for the lottery first. */
  readonly isLottery = input(false);

  protected readonly formatPounds = formatPounds;
  /**
   * Tapping a tab can overwrite this, but a change of isLottery sets it back to the matching first
   * tab.
   */
  protected readonly selectedSegment = linkedSignal((): Segment =>
    this.isLottery() ? 'lottery_payouts' : 'pending_payouts',
  );
  /**
   * Only used while payoutMonthDetails holds a month, so the initial value is never displayed by
   * itself.
   */
  protected readonly payOutStatus = signal<PayoutStatus>('pending');
  /**
   * Also acts as the switch of the template: undefined shows the list, a month shows its details.
   */
  protected readonly payoutMonthDetails = signal<PayoutMonth | undefined>(undefined);
  protected readonly hasLottery = computed(() => !!this.payoutLottery().length);
  /**
   * The first entry matches the tab that selectedSegment starts with. With isLottery, the lottery
   * tab is offered even if its list is empty, because it is the selected one.
   */
  protected readonly segments = computed((): Segment[] => {
    if (this.isLottery()) return ['lottery_payouts', 'pending_payouts', 'completed_payouts'];
    if (this.hasLottery()) return ['pending_payouts', 'completed_payouts', 'lottery_payouts'];
    return ['pending_payouts', 'completed_payouts'];
  });
  protected readonly visibleMonths = computed(() => {
    // The Record type makes the compiler demand a list for every segment, so a new tab can't be
    // forgotten here.
    const monthsBySegment: Record<Segment, PayoutMonth[]> = {
      pending_payouts: this.payoutMonths(),
      completed_payouts: this.completeMonths(),
      lottery_payouts: this.payoutLottery(),
    };
    return monthsBySegment[this.selectedSegment()];
  });
  /**
   * The template skips amounts of zero, so the longer list adds no empty entries to a row.
   */
  protected readonly visibleStatuses = computed(() =>
    this.selectedSegment() === 'completed_payouts' ? completedStatuses : allStatuses,
  );

  /**
   * The value of the event is untyped. Looking it up among the offered tabs narrows it to a
   * Segment and ignores anything else, such as undefined.
   */
  protected segmentChanged(value: unknown): void {
    const newSegment = this.segments().find((segment) => segment === value);
    if (newSegment) {
      this.selectedSegment.set(newSegment);
    }
  }

  /**
   * Shows the amounts of a month. The lottery's list contains all payouts, so the status depends on the amounts of the
   * month.
   */
  protected openDetails(month: PayoutMonth): void {
    // The least advanced money decides, so the order of the checks matters. A month with 1
    // pending, 16 settled and 8 paid opens as 'pending'.
    if (month.pending || month.approved) {
      void this.togglePayoutDetails('pending', month);
    } else if (month.settled) {
      // With nothing pending or approved, settled money comes before paid money: 16 settled and 8
      // paid opens as 'due', and the details then show 16.
      void this.togglePayoutDetails('due', month);
    } else {
      // A month whose amounts are all zero ends up here too, and its details leave out the sum.
      void this.togglePayoutDetails('complete', month);
    }
  }

  /**
   * Opens the details of a month: in a modal on a phone, and otherwise in place of the list. Closes them if there is no
   * month.
   */
  protected async togglePayoutDetails(payOutStatus: PayoutStatus, payMonth?: PayoutMonth): Promise<void> {
    // There is no await between setting the status and setting the month, so the details are drawn
    // with both values together.
    this.payOutStatus.set(payOutStatus);
    if (!this.isMobile) {
      this.payoutMonthDetails.set(payMonth);
    } else if (payMonth) {
      // The list stays visible underneath, because payoutMonthDetails isn't set on this path. The
      // keys have to match the input names of the details component.
      await this.modals.open(payoutDetails, { payOutStatus, payMonth }, { mode: 'ios', canDismiss: true });
    }
  }
}
