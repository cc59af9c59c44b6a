import { Component, computed, inject, input, signal } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { datePicker } from '@app/events/events.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { SpreadsheetsService, spreadsheetTypes } from '@app/shared/data/files/spreadsheets.service';
import { ProgressService } from '@app/shared/data/progress.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, bottomSheet } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { LOTTERY_SOURCE } from '../data/club-rewards';
import { RewardsService } from '../data/rewards.service';
import {
  findUnconfirmedSales,
  numberTicketsByBuyer,
  parseTicketSales,
  sortByAttentionFirst,
  validateNames,
  type TicketSale,
} from '../data/ticket-sales';

/** The club's share of each ticket, in pounds. */
const CLUB_SHARE_PER_TICKET = 2.5;
const PAUSE_BETWEEN_TICKETS_MS = 300;

/** Records the tickets that the club's lottery has sold, from a spreadsheet. */
@Component({
  selector: 'app-lottery-upload',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'lotteryUpload.title' | translate"
      [showBackButton]="canChooseOtherFile()"
      (backClicked)="currentSegment.set('upload')"
    />
    <ion-content>
      @if (status()) {
        <p aria-live="polite">{{ status() }}</p>
      }
      @if (currentSegment() === 'upload') {
        <div class="empty">
          <ion-icon name="cloud-upload-outline" aria-hidden="true" />
          <p>{{ 'lotteryUpload.explain' | translate }}</p>
          <ion-button [disabled]="readFile.running()" (click)="file.click()">{{
            'lotteryUpload.choose' | translate
          }}</ion-button>
          <input #file hidden type="file" [accept]="acceptedFileTypes" (change)="loadCSVFile($event)" />
        </div>
      } @else {
        <div class="card list table">
          <table class="grid">
            <tbody>
              @for (sale of namesList(); track $index) {
                <tr [class.missing]="!sale.userAccountId">
                  <td>{{ $index + 1 }}.</td>
                  <td>
                    @if (sale.recordedDate) {
                      <ion-icon
                        name="checkmark-circle"
                        [attr.aria-label]="'lotteryUpload.complete' | translate"
                      />
                    } @else if (!sale.userAccountId) {
                      <button
                        type="button"
                        [attr.aria-label]="'lotteryUpload.leaveOut' | translate: { name: sale.cells[0] }"
                        (click)="removeSale(sale)"
                      >
                        <ion-icon name="trash-outline" />
                      </button>
                    }
                  </td>
                  <td class="clip">
                    @if (buyerName(sale); as name) {
                      {{ name }}
                    } @else {
                      <strong>{{ 'lotteryUpload.notFound' | translate }}</strong>
                    }
                  </td>
                  @for (cell of sale.cells.slice(0, 5); track $index) {
                    <td class="clip">{{ cell }}</td>
                  }
                  <td class="clip">{{ sale.email }}</td>
                </tr>
              }
            </tbody>
          </table>
        </div>
      }
    </ion-content>
    @if (currentSegment() === 'names') {
      <ion-footer>
        <ion-toolbar>
          @if (notFoundCount(); as count) {
            <ion-button expand="block" (click)="chooseMissingBuyers()">
              <ion-icon slot="start" name="person-add-outline" />
              {{ 'lotteryUpload.find' | translate: { count } }}
            </ion-button>
          } @else if (notComplete(); as count) {
            <ion-button expand="block" [disabled]="recordTickets.running()" (click)="recordTickets.run()">{{
              'lotteryUpload.import' | translate: { count }
            }}</ion-button>
          } @else {
            <ion-button expand="block" (click)="close(true)">{{ 'Close' | translate }}</ion-button>
          }
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .empty ion-icon {
      font-size: 64px;
    }
    .table {
      overflow-x: auto;
    }
    td {
      white-space: nowrap;
    }
    td ion-icon {
      color: var(--yes);
    }
    .missing td {
      background: var(--no-tint);
    }
    .missing :is(strong, ion-icon) {
      color: var(--no);
    }
    td button {
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
    }
  `,
})
export class LotteryUploadComponent extends ModalScreen<boolean> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly clubMembers = inject(MembersService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly rewards = inject(RewardsService);
  private readonly spreadsheets = inject(SpreadsheetsService);
  private readonly toasts = inject(ToastService);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly acceptedFileTypes = spreadsheetTypes;
  protected readonly status = signal('');
  protected readonly currentSegment = signal<'upload' | 'names'>('upload');
  protected readonly namesList = signal<readonly TicketSale[]>([]);
  private readonly members = signal<readonly Contact[]>([]);
  private readonly memberNames = computed(
    () => new Map(this.members().map((one) => [one.userAccountId, fullName(one)])),
  );
  private readonly salesWithoutMember = computed(() =>
    this.namesList().filter(({ userAccountId }) => !userAccountId),
  );
  /** The number of buyers who weren't found. Several tickets with the same email address count as one buyer. */
  protected readonly notFoundCount = computed(
    () => new Set(this.salesWithoutMember().map((sale) => sale.email || sale)).size,
  );
  protected readonly notComplete = computed(
    () => this.namesList().filter(({ recordedDate }) => !recordedDate).length,
  );
  /** Whether the user can still choose another file, because nothing has been recorded yet. */
  protected readonly canChooseOtherFile = computed(
    () => this.currentSegment() === 'names' && this.notComplete() === this.namesList().length,
  );

  protected async loadCSVFile(event: Event): Promise<void> {
    const field = event.target as HTMLInputElement;
    const file = field.files?.[0];
    // Resetting the field allows the user to choose the same file again.
    if (file) {
      await this.readFile.run(file);
    }
    field.value = '';
  }

  protected readonly readFile = new Task(async (file: File) => {
    this.status.set(this.language.text('lotteryUpload.finding'));
    const [first] = (await this.spreadsheets.readSheets(file)) ?? [];
    const sales = parseTicketSales(first?.rows ?? []);
    this.status.set(sales.length ? this.language.text('lotteryUpload.found', { count: sales.length }) : '');
    if (first && !sales.length) {
      void this.toasts.presentToast('shared.unreadableFile');
    }
    const members = sales.length > 0 && (await this.clubMembers.getMembers());
    this.status.set('');
    if (!members) return;

    this.members.set(members);
    this.namesList.set(validateNames(sales, members));
    this.currentSegment.set('names');
  });

  protected buyerName({ userAccountId }: TicketSale): string | undefined {
    return userAccountId ? this.memberNames().get(userAccountId) : undefined;
  }

  protected removeSale(sale: TicketSale): void {
    this.namesList.update((sales) => sales.filter((one) => one !== sale));
  }

  /** Lets the user choose the missing buyers one after the other, until they cancel. */
  protected async chooseMissingBuyers(): Promise<void> {
    for (const sale of [...this.salesWithoutMember()].sort(sortByAttentionFirst)) {
      if (!this.salesWithoutMember().includes(sale)) continue;
      const title = [sale.cells[0], sale.cells[1]].filter(Boolean).join(' ') || sale.email;
      const inputs = { members: [...this.members()], title, noneOptionText: 'lotteryUpload.noMember' };
      const chosen = await this.modals.open(selectContact, inputs);
      if (!chosen) return;
      const isTheirs = (one: TicketSale) =>
        !one.userAccountId && (one === sale || (!!sale.email && one.email === sale.email));
      this.namesList.update((sales) =>
        chosen === 'none'
          ? sales.filter((one) => !isTheirs(one))
          : sales.map((one) => (isTheirs(one) ? { ...one, userAccountId: chosen.userAccountId } : one)),
      );
    }
  }

  /**
   * This has to be a task, because a task can't run twice at the same time. Otherwise, tickets could be recorded twice.
   */
  protected readonly recordTickets = new Task(async () => {
    const chosen = await this.modals.open(
      datePicker,
      { dates: [], multiple: false, proposed: false },
      bottomSheet,
    );
    if (chosen?.date) {
      await this.insertLotteryTransactions(chosen.date);
    }
  });

  /** Records the tickets that aren't recorded yet, so it can be repeated after an error. */
  private async insertLotteryTransactions(date: number): Promise<void> {
    const buyers = await this.loadRecordedBuyers(date);
    if (!buyers) return this.toasts.presentToast('lotteryUpload.unknown');

    const unheard = findUnconfirmedSales(this.namesList(), date, buyers);
    const all = this.namesList().filter(({ recordedDate }) => !recordedDate);
    const sales = await this.askWhichToRecord(all, unheard);
    if (!sales) return;

    if (sales.length < all.length) {
      for (const sale of unheard) {
        this.markAsRecorded(sale, date);
      }
    }
    const { dravoVoucherId } = this.currentClub();
    const places = numberTicketsByBuyer(sales, buyers);
    await this.progress.runWithProgress('lotteryUpload.creating', sales, async (sale) => {
      const { userAccountId = -1 } = sale;
      const done = await this.rewards.upsertRewardConversion(
        ...([
          date,
          userAccountId,
          dravoVoucherId,
          CLUB_SHARE_PER_TICKET,
          undefined,
          'Approved',
          LOTTERY_SOURCE,
        ] as const),
        places.get(sale),
      );
      if (done) {
        this.markAsRecorded(sale, date);
      } else {
        void this.toasts.presentToast('lotteryUpload.problem');
      }
      await wait(PAUSE_BETWEEN_TICKETS_MS);
    });
  }

  /**
   * Asks which tickets to record. Some may be recorded already, or the same people may have bought more on that day.
   */
  private async askWhichToRecord(
    all: TicketSale[],
    unheard: TicketSale[],
  ): Promise<TicketSale[] | undefined> {
    const header = 'lotteryUpload.header';
    const text = this.language.text('lotteryUpload.confirm', { count: all.length });
    if (!unheard.length) {
      return (await this.alerts.confirm(header, text, 'lotteryUpload.continue')) ? all : undefined;
    }

    const known = this.language.text('lotteryUpload.again', { count: unheard.length });
    const others = all.filter((sale) => !unheard.includes(sale));
    const way = await this.alerts.ask(header, `${text}. ${known}`, {
      others: this.language.text('lotteryUpload.others', { count: others.length }),
      all: 'lotteryUpload.all',
    });
    return way && (way === 'all' ? all : others);
  }

  /** Returns the buyer of each ticket that is recorded for this day, or false if the request fails. */
  private async loadRecordedBuyers(date: number): Promise<number[] | false> {
    const summary = await firstValueFrom(this.rewards.getManagerSummary(date)).catch(() => undefined);
    return (
      !!summary &&
      summary.rewardConversions
        .filter(({ rewardSource, created }) => rewardSource === LOTTERY_SOURCE && created === date)
        .map(({ userAccountId }) => userAccountId)
    );
  }

  private markAsRecorded(sale: TicketSale, booked: number): void {
    this.namesList.update((sales) =>
      sales.map((one) => (one === sale ? { ...one, recordedDate: booked } : one)),
    );
  }
}
