/*
 * Keeps a local draft of the disputed invoices and hands it to the auto-pay service only when the
 * member taps Done. The draft starts from the ids the opening page passes in and has two parts, a
 * set of invoice ids and the "another reason" flag, which the setters keep from being active
 * together. The checkboxes and the Done button derive their state from those two signals. After
 * publishing the choice the page pops itself, and the opening page picks up the result from the
 * service, not from a return value.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import type { DisputeIds } from '../../accounts/data/auto-pay-statements';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { getInvoiceName, isRemovedFromStatement } from '../../accounts/data/statements';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';

/**
 * Lets a member choose which invoices of a monthly statement they dispute. They can also dispute it for another reason.
 */
@Component({
  selector: 'app-auto-pay-dispute-invoices',
  imports: [ionic, ContactInvoiceComponent, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Back' | translate" (click)="back()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ 'autoPay.dispute.choose' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        <ion-item>
          <ion-checkbox [checked]="selectedAll()" (ionChange)="setAllSelected($event.detail.checked)">{{
            'autoPay.dispute.all' | translate
          }}</ion-checkbox>
        </ion-item>
        <ion-item>
          <ion-checkbox
            [checked]="selectedAnother()"
            (ionChange)="setAnotherSelected($event.detail.checked)"
            >{{ 'autoPay.dispute.another' | translate }}</ion-checkbox
          >
        </ion-item>
      </ion-list>
      @for (invoice of disputableInvoices(); track invoice.stripeInvoiceId) {
        <section class="card">
          <ion-checkbox
            [id]="'check-' + invoice.stripeInvoiceId"
            [checked]="selectedIds().has(invoice.stripeInvoiceId)"
            [attr.aria-label]="invoiceName(invoice)"
            (ionChange)="setInvoiceSelected(invoice.stripeInvoiceId, $event.detail.checked)"
          />
          <app-contact-invoice
            inUpcoming
            selectable
            [clubSeasons]="clubSeasons()"
            [currentClub]="currentClub()"
            [invoice]="invoice"
            [contactLabels]="contactLabels()"
            [currentUser]="currentUser()"
            [targetUserAccountId]="targetUserAccountId()"
            (select)="setInvoiceSelected($event, !selectedIds().has($event))"
          />
        </section>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!somethingIsChecked()" (click)="submit()">{{
          'Done' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    ion-item ion-checkbox {
      inline-size: 100%;
    }
    .card {
      display: flex;
      gap: var(--space-3);
    }
    app-contact-invoice {
      flex: 1;
      min-inline-size: 0;
    }
  `,
})
export class AutoPayDisputeInvoicesComponent {
  private readonly autoPay = inject(AutoPayService);
  private readonly stack = inject(IonNav);

  readonly statement = input.required<AutoPayStatement>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly clubSeasons = input<ClubSeason[]>([]);
  readonly targetUserAccountId = input<number>();
  readonly initialDisputeIds = input.required<DisputeIds>();

  /**
   * Lines removed from the statement are left out here, so they're neither shown nor counted when
   * checking whether all invoices are selected.
   */
  protected readonly disputableInvoices = computed(() =>
    this.statement().stripeInvoices.filter((line) => !isRemovedFromStatement(line)),
  );
  /**
   * Starts from the ids chosen earlier and can still be edited locally; a new value of the input
   * replaces the edits. For example, [12, 15] gives a set of both ids, while ['another'] gives an
   * empty set because the marker isn't an invoice id.
   */
  protected readonly selectedIds = linkedSignal<ReadonlySet<unknown>>(
    () => new Set<unknown>(this.initialDisputeIds().filter((id) => id !== 'another')),
  );
  /**
   * Looking at the first element is enough because `submit` publishes 'another' only as the sole
   * element of the list.
   */
  protected readonly selectedAnother = linkedSignal(() => this.initialDisputeIds()[0] === 'another');
  /**
   * Derived, not stored, so ticking the last open invoice by hand also ticks the "all" box. With
   * an empty list `every` returns true, although nothing is selected then.
   */
  protected readonly selectedAll = computed(() =>
    this.disputableInvoices().every(({ stripeInvoiceId }) => this.selectedIds().has(stripeInvoiceId)),
  );
  /**
   * Enables Done. Because of this, an empty choice can't be submitted from the button; leaving
   * with the back button keeps the earlier choice.
   */
  protected readonly somethingIsChecked = computed(
    () => this.selectedAnother() || this.selectedIds().size > 0,
  );
  /**
   * Made a field because the template can only reach members of the class. It gives the checkbox
   * its accessible label.
   */
  protected readonly invoiceName = getInvoiceName;

  /**
   * Called by both the checkbox and a tap on the invoice card. The card passes the opposite of the
   * current state, and the checkbox passes its own new state.
   */
  protected setInvoiceSelected(stripeInvoiceId: number, isSelected: boolean): void {
    // Changing the set also changes the `checked` binding, so a change event may come back with
    // the state that is already stored. Stopping here makes that echo harmless.
    if (isSelected === this.selectedIds().has(stripeInvoiceId)) return;

    // The set is copied because a signal compares by reference: changing the old set in place and
    // setting it again would not update the checkboxes or the Done button.
    const selectedIds = new Set(this.selectedIds());
    if (isSelected) {
      selectedIds.add(stripeInvoiceId);
    } else {
      selectedIds.delete(stripeInvoiceId);
    }
    this.selectedIds.set(selectedIds);
    this.selectedAnother.set(false);
  }

  protected setAllSelected(isSelected: boolean): void {
    // The checkbox also reports a change when the app ticks it because all invoices were selected one by one.
    if (isSelected === this.selectedAll()) return;

    const invoiceIds = this.disputableInvoices().map(({ stripeInvoiceId }) => stripeInvoiceId);
    // Replaces the whole set. With three invoices, ticking "all" stores three ids and unticking it
    // stores none. The check above also matters when one of three is unticked by hand: the "all"
    // box then turns off, and without the check its event would clear the other two.
    this.selectedIds.set(new Set(isSelected ? invoiceIds : []));
    this.selectedAnother.set(false);
  }

  /** Selects or deselects "another reason". This reason can't be combined with invoices. */
  protected setAnotherSelected(isSelected: boolean): void {
    if (isSelected === this.selectedAnother()) return;

    this.selectedAnother.set(isSelected);
    if (isSelected) {
      // Only selecting the reason clears the invoices. When an invoice is chosen instead, its
      // setter has already turned the flag off, so the returning checkbox event stops at the check
      // above and the new choice stays.
      this.selectedIds.set(new Set());
    }
  }

  /**
   * Publishes the draft before popping, so the page underneath already has the new choice when it
   * reappears.
   */
  protected async submit(): Promise<void> {
    // The set holds `unknown` values, so the ids are turned back into numbers for the service. The
    // dispute page matches them with `===`, where the string "12" would not equal the number 12.
    const invoiceIds = [...this.selectedIds()].map((id) => Number(id));
    this.autoPay.updateDisputeIds(this.selectedAnother() ? ['another'] : invoiceIds);
    await this.back();
  }

  /**
   * Used on its own by the back button, it drops the local draft: nothing has reached the service
   * at that point.
   */
  protected async back(): Promise<void> {
    await this.stack.pop();
  }
}
