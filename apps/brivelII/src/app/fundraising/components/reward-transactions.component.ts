/*
 * Works in two roles, which `showTransactionList` tells apart: a short list within a page, and the
 * complete list in a modal. The short form opens the modal with the same purchases. There, the
 * number of visible rows grows by a page each time the end of the scroll area is reached.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, inject, input, output, signal } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { formatPounds } from '../data/pounds';
import type { RewardAmount } from '../data/reward-amount';
import { rewardTransactions } from '../fundraising.screens';

type Transactions = RewardAmount['transactions'];
/**
 * Both the number of rows at the start and the step by which it grows.
 */
const PAGE_SIZE = 30;

/** Lists the member's purchases: the latest ones on the page for rewards, and all of them in a modal. */
@Component({
  selector: 'app-transactions',
  imports: [ionic, ModalHeadComponent, DateTimePipe, NgTemplateOutlet, SafePipe, TranslatePipe],
  templateUrl: './reward-transactions.component.html',
  styleUrl: './reward-transactions.component.css',
})
export class RewardTransactionsComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  private readonly platform = inject(Platform);

  readonly transactions = input<Transactions>([]);
  readonly showTransactionList = input(false);
  /**
   * Asks the parent to show the shops. The value is always true.
   */
  readonly goRetailers = output<true>();

  protected readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  /**
   * Goes from 30 to 60 to 90, and may exceed the number of purchases.
   */
  protected readonly visibleCount = signal(PAGE_SIZE);
  protected readonly formatPounds = formatPounds;

  /** Returns the month as a heading above its first purchase. */
  protected myHeaderFn(
    { startMonth }: Transactions[number],
    index: number,
    transactions: Transactions,
  ): string | undefined {
    // For the first purchase the index is -1, which gives undefined, so its month counts as new.
    const previousMonth = transactions[index - 1]?.startMonth;
    // May, May, April gives the headings May, none, April. Purchases of the same month must be
    // next to each other, or the heading is repeated.
    return startMonth === previousMonth ? undefined : startMonth;
  }

  protected retailers(): void {
    this.goRetailers.emit(true);
  }

  protected async showAllTransactions(): Promise<void> {
    // The whole list is already in memory, so the modal needs no request.
    const inputs = { transactions: this.transactions(), showTransactionList: true };
    await this.modals.open(rewardTransactions, inputs);
  }

  protected showMore({ target: infiniteScroll }: InfiniteScrollCustomEvent): void {
    this.visibleCount.update((count) => count + PAGE_SIZE);
    // Tells Ionic that this step is finished. Without it, the scroll element would stay in its
    // loading state and not fire again.
    void infiniteScroll.complete();
  }
}
