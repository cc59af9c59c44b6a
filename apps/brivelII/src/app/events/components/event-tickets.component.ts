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
import { passesOnSale, placesLeft, type TicketState } from '../data/event-tickets';
import { TicketBookingComponent } from './ticket-booking.component';

interface Loaded {
  eventFixtureId: number;
  state: TicketState;
  /** Who has a pass, and which. */
  holders: ReadonlyMap<number, number>;
}

/** The tickets of an event: who of the family has one, and how to get more. */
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
  /** For whom the person answers this event. */
  readonly availabilityViewsRequired = input.required<(Contact | CurrentUser)[]>();
  readonly currentUser = input.required<CurrentUser>();

  private readonly people = computed(() =>
    this.availabilityViewsRequired().map(({ userAccountId }) => userAccountId),
  );
  protected readonly tickets = resource({
    // One text, so that a change of the event which leaves its tickets alone loads nothing.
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
      // Who has a pass would be sold a ticket else.
      const holders = state && (await this.passHolders(state.passProducts));
      return holders && { eventFixtureId, state, holders };
    },
  });
  /** What is known of the event stays while it is asked for again, and with it what was ticked. */
  private readonly loaded = linkedSignal<Loaded | undefined, Loaded | undefined>({
    source: () => (this.tickets.hasValue() && this.tickets.value()) || undefined,
    computation: (found, before) => {
      const isSame = before?.value?.eventFixtureId === untracked(this.event).eventFixtureId;
      return found ?? (this.tickets.isLoading() && isSame ? before.value : undefined);
    },
  });
  protected readonly state = computed(() => this.loaded()?.state);
  /** Who has a pass needs no ticket. */
  protected readonly needing = computed(() => {
    const { state, holders } = this.loaded() ?? {};
    return (state?.usersNotPaid ?? []).filter((id) => !holders?.has(id));
  });
  /** Nothing is sold for what was called off. */
  protected readonly isEmpty = computed(() => {
    const state = this.state();
    const hasTickets = !state || state.usersPaid.length > 0 || state.outstandingInvoices.length > 0;
    return isCancelled(this.event()) && !hasTickets && !this.userPassesPaid().length;
  });
  /** The passes of the family that are good for the event. */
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
  /** Nobody needs one for an event that is full, or when all of the family are coming. */
  protected readonly offeredPasses = computed(() => {
    const state = this.state();
    const isWanted = !!state && this.needing().length > 0 && placesLeft(this.event(), state.paidCount) !== 0;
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
  /** By pass: for what it is good. */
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
    // They may have paid on a page that lay over this one.
    inject(ClubInvoicesService)
      .invoicesSettled.pipe(takeUntilDestroyed())
      .subscribe(() => this.lookAgain());
  }

  /** Prices and places change while the event is open. */
  lookAgain(): void {
    this.tickets.reload();
  }

  /** By person, the pass that they have. False when that can't be found out. */
  private async passHolders(passes: readonly Product[]): Promise<ReadonlyMap<number, number> | false> {
    const ids = passes.map(({ stripeProductId }) => stripeProductId);
    const holders = new Map<number, number>();
    for (const id of ids.length ? this.people() : []) {
      const invoice = await this.pus.userHasProduct(id, ids);
      if (invoice === undefined) return false;
      if (!invoice) continue;
      const bought = invoice.invoiceProducts[0]?.stripeProductId;
      // Who pays less has the same pass.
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
