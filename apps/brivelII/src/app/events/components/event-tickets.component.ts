import { NgComponentOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, linkedSignal, resource, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { PaymentUtilsService } from '@app/payments/invoices/data/payment-utils.service';
import { PassProductUpdateService } from '@app/payments/products/data/pass-product-update.service';
import { PassService } from '@app/payments/products/data/pass.service';
import { passCard } from '@app/payments/products/products.screens';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isCancelled } from '@common/events';
import { withoutPreviousPasses } from '@common/invoices';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { EventTicketService } from '../data/event-ticket.service';
import { passesOnSale, remainingPlaces, type TicketState } from '../data/event-tickets';
import { TicketBookingComponent } from './ticket-booking.component';

interface Loaded {
  eventFixtureId: number;
  state: TicketState;
  /** The people who have a pass, with its id. */
  holders: ReadonlyMap<number, number>;
}

/** The tickets of an event: who in the family has one, and how to buy more. */
@Component({
  selector: 'app-event-tickets',
  imports: [ionic, NgComponentOutlet, TicketBookingComponent, TranslatePipe],
  template: `
    @if (!isEmpty()) {
      <div class="head">
        <h2>{{ 'events.tickets.title' | translate }}</h2>
      </div>
    }
    @if (state(); as state) {
      @if (userPassesPaid().length) {
        <ion-list>
          @for (group of userPassesPaid(); track group.product.stripeProductId) {
            <ion-item>
              <ion-icon slot="start" name="ticket-outline" />
              <ion-label class="ion-text-wrap">
                <h3>{{ group.names }}</h3>
                <p>{{ group.product.title }}</p>
              </ion-label>
              <span slot="end" class="chip paid"
                ><ion-icon name="checkmark" />{{ 'events.tickets.covered' | translate }}</span
              >
            </ion-item>
          }
        </ion-list>
      }
      <app-ticket-booking
        [event]="event()"
        [currentUser]="currentUser()"
        [state]="state"
        [people]="needing()"
        (changed)="tickets.reload()"
      />
      @if (card(); as card) {
        @for (pass of offeredPasses(); track pass.stripeProductId) {
          @let passEvents = dates().get(pass.stripeProductId) ?? [];
          <ng-container
            *ngComponentOutlet="
              card;
              inputs: { pass, inEvent: true, passEvents, eventUsersNotPaid: needing() }
            "
          />
        }
      }
    } @else if (tickets.isLoading()) {
      <div class="card"><ion-skeleton-text /><ion-skeleton-text /></div>
    } @else {
      <div class="card">
        <p>{{ 'events.tickets.notLoaded' | translate }}</p>
        <ion-button fill="outline" size="small" (click)="tickets.reload()">{{
          'events.tickets.again' | translate
        }}</ion-button>
      </div>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
  `,
})
export class EventTicketsComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly passes = inject(PassService);
  private readonly pus = inject(PaymentUtilsService);
  private readonly service = inject(EventTicketService);

  readonly event = input.required<EventFixture>();
  /** The people for whom the reader can answer. */
  readonly availabilityViewsRequired = input.required<(Contact | CurrentUser)[]>();
  readonly currentUser = input.required<CurrentUser>();

  private readonly people = computed(() =>
    this.availabilityViewsRequired().map(({ userAccountId }) => userAccountId),
  );
  protected readonly tickets = resource({
    // A single text stays the same when the event changes but its tickets don't, so nothing is loaded again.
    params: shallowEqualComputed(() =>
      [
        this.event().eventFixtureId,
        this.event().stripeProductIds?.join(),
        this.currentUser().userAccountId,
        this.people().join(),
      ].join(' '),
    ),
    loader: async () => {
      const { userAccountId } = this.currentUser();
      const state = await this.service.startEventTicketStuff(this.event(), this.people(), userAccountId);
      const { eventFixtureId } = this.event();
      // Without this, people with a pass would be offered a ticket.
      const holders = state && (await this.passHolders(state.passProducts));
      return holders && { eventFixtureId, state, holders };
    },
  });
  /** While the tickets are loaded again, the previous ones stay, with everything that was ticked. */
  private readonly loaded = linkedSignal<Loaded | undefined, Loaded | undefined>({
    source: () => (this.tickets.hasValue() && this.tickets.value()) || undefined,
    computation: (found, before) => {
      const isSame = before?.value?.eventFixtureId === untracked(this.event).eventFixtureId;
      return found ?? (this.tickets.isLoading() && isSame ? before.value : undefined);
    },
  });
  protected readonly state = computed(() => this.loaded()?.state);
  /** The people who need a ticket, because they have no pass. */
  protected readonly needing = computed(() => {
    const { state, holders } = this.loaded() ?? {};
    return (state?.usersNotPaid ?? []).filter((id) => !holders?.has(id));
  });
  /** A cancelled event sells nothing, so this is empty unless somebody already has a ticket. */
  protected readonly isEmpty = computed(() => {
    const state = this.state();
    const hasTickets = !state || state.usersPaid.length > 0 || state.outstandingInvoices.length > 0;
    return isCancelled(this.event()) && !hasTickets && !this.userPassesPaid().length;
  });
  /** The family's passes that are valid for the event. */
  protected readonly userPassesPaid = computed(() => {
    const { state, holders = new Map<number, number>() } = this.loaded() ?? {};
    return (state?.passProducts ?? []).flatMap((product) => {
      const people = [...holders].filter(([, pass]) => pass === product.stripeProductId);
      const names = people.map(([id]) => this.addressBook.getContactSync(id)?.firstName ?? '').join(', ');
      return names ? [{ product, names }] : [];
    });
  });
  private readonly passesOnSale = computed(() => {
    const state = this.state();
    return state ? passesOnSale(state) : [];
  });
  /** The passes to offer. None if the event is full, or if the whole family already has a place. */
  protected readonly offeredPasses = computed(() => {
    const state = this.state();
    const isWanted =
      !!state && this.needing().length > 0 && remainingPlaces(this.event(), state.paidCount) !== 0;
    return isWanted ? withoutPreviousPasses(this.passesOnSale()) : [];
  });
  private readonly dateLoader = resource({
    params: shallowEqualComputed(
      () =>
        this.passesOnSale()
          .map(({ stripeProductId }) => stripeProductId)
          .join() || undefined,
    ),
    loader: async ({ params }) => {
      const ids = params.split(',').map(Number);
      const events = await Promise.all(ids.map((id) => this.passes.getLinkedPassEvents(id)));
      return new Map(ids.map((id, at) => [id, events[at] ?? []]));
    },
  });
  /** The events for which each pass is valid, by the pass's id. */
  protected readonly dates = computed(() =>
    this.dateLoader.hasValue() ? this.dateLoader.value() : new Map<number, EventFixture[]>(),
  );
  private readonly cardLoader = resource({
    params: shallowEqualComputed(() => this.passesOnSale().length || undefined),
    loader: () => passCard(),
  });
  protected readonly card = computed(() =>
    this.cardLoader.hasValue() ? this.cardLoader.value() : undefined,
  );

  constructor() {
    const bought = toSignal(inject(PassProductUpdateService).passProductPurchase);
    effect(() => {
      if (bought()) {
        untracked(() => this.lookAgain());
      }
    });
    // The person may have paid on another page that covered this one.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.lookAgain());
  }

  /** Loads the tickets again, because prices and free places change while the event is open. */
  lookAgain(): void {
    this.tickets.reload();
  }

  /** The pass of each person, by their id. Returns false if that can't be found out. */
  private async passHolders(passes: readonly Product[]): Promise<ReadonlyMap<number, number> | false> {
    const ids = passes.map(({ stripeProductId }) => stripeProductId);
    const holders = new Map<number, number>();
    for (const id of ids.length ? this.people() : []) {
      const invoice = await this.pus.userHasProduct(id, ids);
      if (invoice === undefined) return false;
      if (!invoice) continue;
      const bought = invoice.invoiceProducts[0]?.stripeProductId;
      // A pass at a reduced price is the same pass.
      const pass = passes.find(
        ({ stripeProductId, concessionaryProducts }) =>
          stripeProductId === bought ||
          concessionaryProducts.some((concession) => concession.stripeProductId === bought),
      );
      holders.set(id, (pass ?? passes[0])?.stripeProductId ?? 0);
    }
    return holders;
  }
}
