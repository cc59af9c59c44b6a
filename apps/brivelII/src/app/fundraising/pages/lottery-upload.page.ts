/*
 * Turns a spreadsheet of sold tickets into recorded reward conversions. `readFile` parses the
 * first sheet, matches the sales with the club's members and fills `namesList`, which the later
 * steps read and update. The footer then sets the order: first choose or leave out the missing
 * buyers, then record, then close. Recording asks for a day, compares the sales with the tickets
 * already recorded for it, and saves the ones the user confirms. A saved sale gets a
 * `recordedDate`, so a repeated run takes up only the rest.
 */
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
import { bottomSheet, ModalScreen, ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { isLotteryTicket, LOTTERY_SOURCE } from '../data/club-rewards';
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
/**
 * Waited after the request for each ticket, within that ticket's step of the progress.
 */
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
  /**
   * Sales are recognised by object identity, not by content, since two tickets can have equal
   * cells. A change replaces the sale with a copy and keeps the other objects, so a reference from
   * before the change no longer finds its sale.
   */
  protected readonly namesList = signal<readonly TicketSale[]>([]);
  /**
   * Kept from the reading of the file, for the names in the table and for the choice of a missing
   * buyer.
   */
  private readonly members = signal<readonly Contact[]>([]);
  private readonly memberNames = computed(
    () => new Map(this.members().map((member) => [member.userAccountId, fullName(member)])),
  );
  /**
   * `notFoundCount` groups these by email address and uses the sale itself if there is none. Two
   * sales with one address and two without any make three buyers.
   */
  private readonly salesWithoutMember = computed(() =>
    this.namesList().filter(({ userAccountId }) => !userAccountId),
  );
  /** The number of buyers who weren't found. Several tickets with the same email address count as one buyer. */
  protected readonly notFoundCount = computed(
    () => new Set(this.salesWithoutMember().map((sale) => sale.email || sale)).size,
  );
  /**
   * While this equals the length of the list, nothing has been recorded, and the back button is
   * offered. At 0 the footer changes to its close button, provided that no buyer is missing.
   */
  protected readonly notComplete = computed(
    () => this.namesList().filter(({ recordedDate }) => !recordedDate).length,
  );
  /** Whether the user can still choose another file, because nothing has been recorded yet. */
  protected readonly canChooseOtherFile = computed(
    () => this.currentSegment() === 'names' && this.notComplete() === this.namesList().length,
  );

  /**
   * Waits for the reading to end before it resets the input.
   */
  protected async loadCSVFile(event: Event): Promise<void> {
    const fileInput = event.target as HTMLInputElement;
    const file = fileInput.files?.[0];
    if (file) {
      await this.readFile.run(file);
    }
    // This allows the user to choose the same file again.
    fileInput.value = '';
  }

  /** Reads the sales from a spreadsheet, and finds their buyers among the club's members. */
  protected readonly readFile = new Task(async (file: File) => {
    this.status.set(this.language.text('lotteryUpload.finding'));
    const sheets = await this.spreadsheets.readSheets(file);
    // Other sheets of the file are ignored. If there is no sheet, the empty list of rows leads to
    // the early return below.
    const firstSheet = sheets?.[0];
    const sales = parseTicketSales(firstSheet?.rows ?? []);
    if (!sales.length) {
      this.status.set('');
      // The message is meant for a sheet that was read but holds no sales. Without any sheet, only
      // the status is cleared.
      if (firstSheet) {
        void this.toasts.presentToast('shared.unreadableFile');
      }
      return;
    }

    this.status.set(this.language.text('lotteryUpload.found', { count: sales.length }));
    const members = await this.clubMembers.getMembers();
    this.status.set('');
    // Nothing has been stored up to here, so without members the upload step simply stays open.
    if (!members) return;

    this.members.set(members);
    // Replaces the list, so the sales of a second file aren't added to those of the first.
    this.namesList.set(validateNames(sales, members));
    this.currentSegment.set('names');
  });

  protected buyerName({ userAccountId }: TicketSale): string | undefined {
    return userAccountId ? this.memberNames().get(userAccountId) : undefined;
  }

  /**
   * Compares objects, so an identical row for a second ticket stays in the list.
   */
  protected removeSale(sale: TicketSale): void {
    this.namesList.update((sales) => sales.filter((other) => other !== sale));
  }

  /** Lets the user choose the missing buyers one after the other, until they cancel. */
  protected async chooseMissingBuyers(): Promise<void> {
    // Sorts a copy, because `sort` would reorder the array that the computed signal holds. The
    // copy also keeps the order of the questions fixed while the answers change the list.
    const sortedSales = [...this.salesWithoutMember()].sort(sortByAttentionFirst);
    for (const sale of sortedSales) {
      // The buyer may have been chosen together with an earlier ticket.
      const isStillMissing = this.salesWithoutMember().includes(sale);
      // If three tickets share an email address, the answer for the first settles all three, and
      // the other two are skipped here.
      if (!isStillMissing) continue;

      const choice = await this.askForBuyer(sale);
      // Cancelling ends the questions, but the answers given so far are kept.
      if (!choice) return;

      // Contains the sale itself and the other missing ones with its email address, so one answer
      // covers them together.
      const salesOfBuyer = this.salesWithoutMember().filter((other) => hasSameBuyer(sale, other));
      if (choice === 'none') {
        // Tickets of someone who isn't a member leave the list, and so are never recorded.
        this.namesList.update((sales) => sales.filter((other) => !salesOfBuyer.includes(other)));
      } else {
        this.assignBuyer(salesOfBuyer, choice.userAccountId);
      }
    }
  }

  /** Returns "none" if the buyer isn't a member, and undefined if the user cancels. */
  private askForBuyer({ cells, email }: TicketSale): Promise<Contact | 'none' | undefined> {
    // The first two cells are taken as the first and last name. "Ann" with an empty second cell
    // gives the title "Ann", and if both are empty the email address is used.
    const [firstName, lastName] = cells;
    const title = [firstName, lastName].filter(Boolean).join(' ') || email;
    // A copy, so the screen can't change the array inside the signal.
    const members = [...this.members()];
    return this.modals.open(selectContact, { members, title, noneOptionText: 'lotteryUpload.noMember' });
  }

  private assignBuyer(salesOfBuyer: readonly TicketSale[], userAccountId: number): void {
    this.namesList.update((sales) =>
      sales.map((sale) => (salesOfBuyer.includes(sale) ? { ...sale, userAccountId } : sale)),
    );
  }

  /**
   * Asks for the day of the tickets, and records them. A `Task` can't run twice at the same time, so a second tap can't
   * record them again.
   */
  protected readonly recordTickets = new Task(async () => {
    const inputs = { dates: [], multiple: false, proposed: false };
    const choice = await this.modals.open(datePicker, inputs, bottomSheet);
    // Without a chosen day, nothing is recorded.
    if (choice?.date) {
      await this.insertLotteryTransactions(choice.date);
    }
  });

  /** Records the tickets that aren't recorded yet, so it can be repeated after an error. */
  private async insertLotteryTransactions(date: number): Promise<void> {
    const recordedBuyers = await this.loadRecordedBuyers(date);
    // Only a failed request stops here. An empty array is truthy and just means that the day has
    // no tickets yet. Without this list, tickets that are recorded already couldn't be told apart
    // from new ones.
    if (!recordedBuyers) return this.toasts.presentToast('lotteryUpload.unknown');

    const newSales = this.namesList().filter(({ recordedDate }) => !recordedDate);
    // Gets the whole list and not just the new sales, because tickets recorded from this page a
    // moment ago can be among the recorded buyers too.
    const unconfirmedSales = findUnconfirmedSales(this.namesList(), date, recordedBuyers);
    const salesToRecord = await this.askWhichToRecord(newSales, unconfirmedSales);
    if (!salesToRecord) return;

    // True if the user chose to record only the others. With 10 new sales, 4 of them unconfirmed,
    // 6 is less than 10: the 4 are marked as recorded without being sent. If all 10 are
    // unconfirmed, the list to record is empty, and marking them is all that happens.
    const leavesOutUnconfirmed = salesToRecord.length < newSales.length;
    if (leavesOutUnconfirmed) {
      for (const sale of unconfirmedSales) {
        this.markAsRecorded(sale, date);
      }
    }
    // Numbers the whole batch before the first request. The map is looked up with the sale
    // objects, so the loop has to use the very ones in `salesToRecord`.
    const ticketNumbers = numberTicketsByBuyer(salesToRecord, recordedBuyers);
    await this.progress.runWithProgress('lotteryUpload.creating', salesToRecord, async (sale) => {
      await this.recordTicket(sale, date, ticketNumbers.get(sale));
      await wait(PAUSE_BETWEEN_TICKETS_MS);
    });
  }

  private async recordTicket(
    sale: TicketSale,
    date: number,
    ticketNumber: number | undefined,
  ): Promise<void> {
    // The footer offers recording only when every sale has a buyer, so the fallback isn't used on
    // that path.
    const { userAccountId = -1 } = sale;
    const { dravoVoucherId } = this.currentClub();
    const isRecorded = await this.rewards.upsertRewardConversion(
      date,
      userAccountId,
      dravoVoucherId,
      CLUB_SHARE_PER_TICKET,
      undefined,
      'Approved',
      LOTTERY_SOURCE,
      ticketNumber,
    );
    // A sale that fails keeps no `recordedDate`. It still counts in `notComplete`, so the button
    // stays and the next run tries it again. The failure is shown as a toast and doesn't throw, so
    // it doesn't end the run.
    if (isRecorded) {
      this.markAsRecorded(sale, date);
    } else {
      void this.toasts.presentToast('lotteryUpload.problem');
    }
  }

  /**
   * Asks which tickets to record. The unconfirmed ones may be recorded already, or the same people may have bought more
   * on that day. Returns undefined if the user cancels.
   */
  private async askWhichToRecord(
    newSales: TicketSale[],
    unconfirmedSales: TicketSale[],
  ): Promise<TicketSale[] | undefined> {
    const header = 'lotteryUpload.header';
    const question = this.language.text('lotteryUpload.confirm', { count: newSales.length });
    // Without doubtful tickets, a plain yes or no is enough.
    if (!unconfirmedSales.length) {
      const isConfirmed = await this.alerts.confirm(header, question, 'lotteryUpload.continue');
      return isConfirmed ? newSales : undefined;
    }

    const warning = this.language.text('lotteryUpload.again', { count: unconfirmedSales.length });
    // Works by identity, so `unconfirmedSales` has to hold the same objects as `newSales`.
    const otherSales = newSales.filter((sale) => !unconfirmedSales.includes(sale));
    // The keys of the options are the possible answers. With 10 new sales, 4 of them unconfirmed,
    // "others" stands for 6 and "all" for 10.
    const choice = await this.alerts.ask(header, `${question}. ${warning}`, {
      others: this.language.text('lotteryUpload.others', { count: otherSales.length }),
      all: 'lotteryUpload.all',
    });
    if (!choice) return undefined;
    return choice === 'all' ? newSales : otherSales;
  }

  /** Returns the buyer of each ticket that is recorded for this day, or false if the request fails. */
  private async loadRecordedBuyers(date: number): Promise<number[] | false> {
    // `firstValueFrom` rejects if the request fails or completes without a value. Both end up as
    // undefined here, and as false for the caller.
    const summary = await firstValueFrom(this.rewards.getManagerSummary(date)).catch(() => undefined);
    if (!summary) return false;

    const tickets = summary.rewardConversions.filter(isLotteryTicket);
    // Compares the exact numbers, so `created` has to be the same timestamp that the date picker
    // returned, not just a time on that day.
    const ticketsOfDay = tickets.filter(({ created }) => created === date);
    // Buyers are repeated on purpose: someone with two tickets appears twice, which keeps the
    // number of tickets for each buyer.
    return ticketsOfDay.map(({ userAccountId }) => userAccountId);
  }

  /**
   * Needs the object that is in the list now. An outdated copy matches nothing and leaves the list
   * as it is.
   */
  private markAsRecorded(recordedSale: TicketSale, recordedDate: number): void {
    this.namesList.update((sales) =>
      sales.map((sale) => (sale === recordedSale ? { ...sale, recordedDate } : sale)),
    );
  }
}

function hasSameBuyer(sale: TicketSale, other: TicketSale): boolean {
  // Two sales without an email address don't count as the same buyer, or one answer would be
  // applied to all of them. Equal names aren't enough either.
  const hasSameEmail = !!sale.email && other.email === sale.email;
  return other === sale || hasSameEmail;
}
