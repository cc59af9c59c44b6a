/*
 * Shows one table with two levels: the teams with their numbers of paid, unpaid and invited
 * people, or the people of one chosen team with their tickets and amounts. The three required
 * inputs flow into a computed list of groups, which joins them with the contact labels and the
 * address book. The only state of its own is the id of the chosen team. A click on a team sets
 * that id and the back button resets it, while the title, the back button and the table follow
 * from the group found for it.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import {
  ticketsByTeam,
  type PaymentReviewRow,
  type TeamTicketGroup,
} from '@app/payments/invoices/data/event-review';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { chargedAmount } from '@common/invoices';
import type { EventFixture, EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/** The teams of an event with the number of their tickets. A tap on a team shows its people. */
@Component({
  selector: 'app-tickets-by-team',
  imports: [ionic, ModalHeadComponent, MoneyPipe, TranslatePipe],
  template: `
    <app-modal-head
      [title]="selectedGroup() ? groupName(selectedGroup()!) : ('teamPayments.review.byTeam' | translate)"
      [showBackButton]="!!selectedGroup()"
      (backClicked)="selectedTeamId.set(-1)"
    />
    <ion-content>
      <div class="card list">
        <table class="grid">
          @if (selectedGroup(); as group) {
            <thead>
              <tr>
                <th>{{ 'teamPayments.review.columns.name' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.tickets' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.paid' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.outstanding' | translate }}</th>
              </tr>
            </thead>
            <tbody>
              @for (one of group.attendees; track one.contact.userAccountId) {
                @let ticket = one.ticketInfo;
                <tr>
                  <td class="clip">{{ one.contact.firstName }} {{ one.contact.lastName }}</td>
                  <td class="sum">{{ ticket?.invoice?.stripeInvoiceItems?.length }}</td>
                  <td class="sum">
                    @if (ticket?.eventStatus === 'paid') {
                      {{ chargedAmountOf(ticket!) | money: ticket!.invoice.currency : true }}
                    }
                  </td>
                  <td class="sum">
                    @if (ticket && ticket.eventStatus !== 'paid') {
                      {{ chargedAmountOf(ticket) | money: ticket.invoice.currency : true }}
                    }
                  </td>
                </tr>
              }
            </tbody>
          } @else {
            <thead>
              <tr>
                <th>{{ 'teamPayments.byTeam.team' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.paid' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.pending' | translate }}</th>
                <th class="sum">{{ 'teamPayments.byTeam.invited' | translate }}</th>
              </tr>
            </thead>
            <tbody>
              @for (team of groups(); track team.contactLabelId) {
                <tr>
                  <td>
                    <button type="button" class="clip" (click)="selectedTeamId.set(team.contactLabelId)">
                      {{ groupName(team) }}
                    </button>
                  </td>
                  <td class="sum">{{ team.attendeesPaidLength }}</td>
                  <td class="sum">{{ team.attendeesNotPaidLength }}</td>
                  <td class="sum">{{ team.attendeesLength }}</td>
                </tr>
              }
            </tbody>
          }
        </table>
      </div>
    </ion-content>
  `,
  styles: `
    td button {
      display: block;
      inline-size: 100%;
      min-block-size: 48px;
      text-align: start;
      font-weight: 650;
    }
    td:first-child {
      max-inline-size: 0;
      inline-size: 55%;
    }
  `,
})
export class TicketsByTeamPage extends ModalScreen<void> {
  private readonly language = inject(LanguageService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);

  readonly event = input.required<EventFixture>();
  readonly invited = input.required<EventUser[]>();
  readonly rows = input.required<PaymentReviewRow[]>();

  /**
   * The inputs are read inside the computed, so a new value for one of them groups the tickets
   * again. The address book lookup is wrapped in an arrow function, because a bare reference to
   * getContactSync would lose its `this` when ticketsByTeam calls it.
   */
  protected readonly groups = computed(() => {
    const findMember = (userAccountId: number) => this.addressBook.getContactSync(userAccountId);
    return ticketsByTeam(
      this.event(),
      this.invited(),
      this.rows(),
      this.labels.flattenLabelTree(),
      findMember,
    );
  });
  /** The id of the chosen team, or -1 while all teams are listed. */
  protected readonly selectedTeamId = signal(-1);
  /**
   * Only the id is stored and the group is looked up again, so an open team shows the new numbers
   * after the groups have been recalculated. If the team is no longer among them, the result is
   * undefined and the template returns to the list. No group may have the id -1, as it would be
   * open from the start. An id of 0 can be chosen like others, because the ids are compared
   * strictly.
   */
  protected readonly selectedGroup = computed(() =>
    this.groups().find(({ contactLabelId }) => contactLabelId === this.selectedTeamId()),
  );

  /**
   * Used for both the title and the rows, so that they agree. An empty name gets the translated
   * text for the others, as `||` replaces an empty string too.
   */
  protected groupName({ name }: TeamTicketGroup): string {
    return name || this.language.text('teamPayments.byTeam.others');
  }

  /**
   * The template calls this for both amount columns, and the status decides which one is filled.
   * For example, a charged amount of 25 appears under paid if eventStatus is 'paid', and under
   * outstanding for any other status. A person without ticketInfo has both cells empty.
   */
  protected chargedAmountOf({ invoice }: PaymentReviewRow): number {
    return chargedAmount(invoice);
  }
}
