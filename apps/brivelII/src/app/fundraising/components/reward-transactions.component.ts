import { NgTemplateOutlet } from '@angular/common';
import { Component, inject, input, output, signal } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { InfiniteScrollCustomEvent } from '@ionic/angular';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonInfiniteScroll } from '@ionic/angular/ion-infinite-scroll';
import { IonInfiniteScrollContent } from '@ionic/angular/ion-infinite-scroll-content';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { bagHandleOutline, chevronBack, chevronForward } from 'ionicons/icons';
import { pounds } from '../data/pounds';
import type { RewardAmount } from '../data/reward-amount';
import { rewardTransactions } from '../fundraising.screens';

type Rows = RewardAmount['transactions'];
const PAGE = 30;

/** What the member bought for the club: the last of it on the rewards' page, all of it in a modal. */
@Component({
  selector: 'app-transactions',
  imports: [
    DateTimePipe,
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonInfiniteScroll,
    IonInfiniteScrollContent,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
    SafePipe,
    TranslatePipe,
  ],
  templateUrl: './reward-transactions.component.html',
  styleUrl: './reward-transactions.component.css',
})
export class RewardTransactionsComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  private readonly platform = inject(Platform);

  readonly transactions = input<Rows>([]);
  readonly showTransactionList = input(false);
  readonly goRetailers = output<true>();

  protected readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  protected readonly limit = signal(PAGE);
  protected readonly pounds = pounds;

  constructor() {
    super();
    addIcons({ bagHandleOutline, chevronBack, chevronForward });
  }

  /** The month, above the first purchase in it. */
  protected myHeaderFn({ startMonth }: Rows[number], index: number, rows: Rows): string | undefined {
    return startMonth === rows[index - 1]?.startMonth ? undefined : startMonth;
  }

  protected retailers(): void {
    this.goRetailers.emit(true);
  }

  protected async showAllTransactions(): Promise<void> {
    const inputs = { transactions: this.transactions(), showTransactionList: true };
    await this.modals.open(rewardTransactions, inputs);
  }

  protected showMore({ target }: InfiniteScrollCustomEvent): void {
    this.limit.update((limit) => limit + PAGE);
    void target.complete();
  }

  protected async back(): Promise<void> {
    await this.close();
  }
}
