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

interface LoadedTickets {
  eventFixtureId: number;
  state: TicketState;
  passIdByPerson: ReadonlyMap<number, number>;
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
        [peopleWithoutPlace]="peopleNeedingTicket()"
        (changed)="tickets.reload()"
      />
      @if (card(); as card) {
        @for (pass of offeredPasses(); track pass.stripeProductId) {
          @let passEvents = eventsByPass().get(pass.stripeProductId) ?? [];
          <ng-container
            *ngComponentOutlet="
              card;
              inputs: { pass, inEvent: true, passEvents, eventUsersNotPaid: peopleNeedingTicket() }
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
  private readonly ticketService = inject(EventTicketService);

  readonly event = input.required<EventFixture>();
  /** The people for whom the signed-in person can answer. */
  readonly availabilityViewsRequired = input.required<(Contact | CurrentUser)[]>();
  readonly currentUser = input.required<CurrentUser>();

  private readonly personIds = computed(() =>
    this.availabilityViewsRequired().map(({ userAccountId }) => userAccountId),
  );
  protected readonly tickets = resource({
    // This text only changes if the tickets have to be loaded again, and not after every change of the event.
    params: shallowEqualComputed(() =>
      [
        this.event().eventFixtureId,
        this.event().stripeProductIds?.join(),
        this.currentUser().userAccountId,
        this.personIds().join(),
      ].join(' '),
    ),
    loader: async () => {
      const { userAccountId } = this.currentUser();
      const state = await this.ticketService.startEventTicketStuff(
        this.event(),
        this.personIds(),
        userAccountId,
      );
      const { eventFixtureId } = this.event();
      // If the passes can't be loaded, show no tickets at all, because people with a pass need none.
      const holders = state && (await this.findPassHolders(state.passProducts));
      return holders && { eventFixtureId, state, passIdByPerson: holders };
    },
  });
  /** The tickets, and who has a pass. While they are loaded again, the previous ones stay on the screen. */
  private readonly loadedTickets = linkedSignal<LoadedTickets | undefined, LoadedTickets | undefined>({
    source: () => (this.tickets.hasValue() && this.tickets.value()) || undefined,
    computation: (found, before) => {
      const isSame = before?.value?.eventFixtureId === untracked(this.event).eventFixtureId;
      return found ?? (this.tickets.isLoading() && isSame ? before.value : undefined);
    },
  });
  protected readonly state = computed(() => this.loadedTickets()?.state);
  /** The people who need a ticket, because they have no pass. */
  protected readonly peopleNeedingTicket = computed(() => {
    const { state, passIdByPerson } = this.loadedTickets() ?? {};
    return (state?.usersNotPaid ?? []).filter((id) => !passIdByPerson?.has(id));
  });
  /**
   * Whether there is nothing to show, because the event is cancelled and nobody in the family has a ticket or a pass.
   */
  protected readonly isEmpty = computed(() => {
    const state = this.state();
    const hasTickets = !state || state.usersPaid.length > 0 || state.outstandingInvoices.length > 0;
    return isCancelled(this.event()) && !hasTickets && !this.userPassesPaid().length;
  });
  /** The family's passes that are valid for the event. */
  protected readonly userPassesPaid = computed(() => {
    const { state, passIdByPerson = new Map<number, number>() } = this.loadedTickets() ?? {};
    return (state?.passProducts ?? []).flatMap((product) => {
      const people = [...passIdByPerson].filter(([, pass]) => pass === product.stripeProductId);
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
      !!state &&
      this.peopleNeedingTicket().length > 0 &&
      remainingPlaces(this.event(), state.paidCount) !== 0;
    return isWanted ? withoutPreviousPasses(this.passesOnSale()) : [];
  });
  private readonly passEventsResource = resource({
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
  /** The events for which each pass is valid, by the id of the pass. */
  protected readonly eventsByPass = computed(() =>
    this.passEventsResource.hasValue() ? this.passEventsResource.value() : new Map<number, EventFixture[]>(),
  );
  private readonly passCardResource = resource({
    params: shallowEqualComputed(() => this.passesOnSale().length || undefined),
    loader: () => passCard(),
  });
  protected readonly card = computed(() =>
    this.passCardResource.hasValue() ? this.passCardResource.value() : undefined,
  );

  constructor() {
    const bought = toSignal(inject(PassProductUpdateService).passProductPurchase);
    effect(() => {
      if (bought()) {
        untracked(() => this.reload());
      }
    });
    // The person may also have paid on another page, which covered this one.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reload());
  }

  /** Call this when the page is shown again, because prices and free places may have changed. */
  reload(): void {
    this.tickets.reload();
  }

  /** Finds the id of each person's pass, by the id of the person. Returns false if this can't be loaded. */
  private async findPassHolders(passes: readonly Product[]): Promise<ReadonlyMap<number, number> | false> {
    const ids = passes.map(({ stripeProductId }) => stripeProductId);
    const holders = new Map<number, number>();
    for (const id of ids.length ? this.personIds() : []) {
      const invoice = await this.pus.userHasProduct(id, ids);
      if (invoice === undefined) return false;
      if (!invoice) continue;
      const bought = invoice.invoiceProducts[0]?.stripeProductId;
      // The person may have bought the pass at a reduced price, which has an id of its own.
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
