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
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly ticketService = inject(EventTicketService);

  readonly event = input.required<EventFixture>();
  /** The people for whom the signed-in person can answer. */
  readonly availabilityViewsRequired = input.required<(Contact | CurrentUser)[]>();
  readonly currentUser = input.required<CurrentUser>();

  private readonly personIds = computed(() =>
    this.availabilityViewsRequired().map(({ userAccountId }) => userAccountId),
  );
  protected readonly tickets = resource({
    // This text only changes if the tickets have to be loaded again, and not with every change of the event.
    params: shallowEqualComputed(() => {
      const { eventFixtureId, stripeProductIds } = this.event();
      const { userAccountId } = this.currentUser();
      return [eventFixtureId, stripeProductIds?.join(), userAccountId, this.personIds().join()].join(' ');
    }),
    loader: () => this.loadTickets(),
  });
  /** The tickets, and who has a pass. While they are loaded again, the previous ones stay on the screen. */
  private readonly loadedTickets = linkedSignal<LoadedTickets | undefined, LoadedTickets | undefined>({
    source: () => (this.tickets.hasValue() && this.tickets.value()) || undefined,
    computation: (newTickets, previous) => {
      if (newTickets) return newTickets;

      const isSameEvent = previous?.value?.eventFixtureId === untracked(this.event).eventFixtureId;
      return isSameEvent && this.tickets.isLoading() ? previous.value : undefined;
    },
  });
  protected readonly state = computed(() => this.loadedTickets()?.state);
  /** The people who need a ticket, because they have no pass. */
  protected readonly peopleNeedingTicket = computed(() => {
    const { state, passIdByPerson } = this.loadedTickets() ?? {};
    const peopleWithoutTicket = state?.usersNotPaid ?? [];
    return peopleWithoutTicket.filter((userAccountId) => !passIdByPerson?.has(userAccountId));
  });
  /**
   * Whether there is nothing to show, because the event is cancelled and nobody in the family has a ticket or a pass.
   */
  protected readonly isEmpty = computed(() => {
    const state = this.state();
    const hasTickets = !state || state.usersPaid.length > 0 || state.outstandingInvoices.length > 0;
    const hasPasses = this.userPassesPaid().length > 0;
    return isCancelled(this.event()) && !hasTickets && !hasPasses;
  });
  /** The family's passes that are valid for the event. */
  protected readonly userPassesPaid = computed(() => {
    const { state, passIdByPerson = new Map<number, number>() } = this.loadedTickets() ?? {};
    const passes = state?.passProducts ?? [];
    return passes.flatMap((product) => {
      const holders = [...passIdByPerson].filter(([, passId]) => passId === product.stripeProductId);
      const firstNames = holders.map(
        ([personId]) => this.addressBook.getContactSync(personId)?.firstName ?? '',
      );
      const names = firstNames.join(', ');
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
    if (!state || !this.peopleNeedingTicket().length) return [];

    const isFull = remainingPlaces(this.event(), state.paidCount) === 0;
    return isFull ? [] : withoutPreviousPasses(this.passesOnSale());
  });
  private readonly passEventsResource = resource({
    params: shallowEqualComputed(() => {
      const passIds = this.passesOnSale().map(({ stripeProductId }) => stripeProductId);
      return passIds.join() || undefined;
    }),
    loader: ({ params }) => this.loadPassEvents(params.split(',').map(Number)),
  });

  private async loadPassEvents(passIds: number[]): Promise<Map<number, EventFixture[]>> {
    const eventsOfPasses = await Promise.all(passIds.map((id) => this.passes.getLinkedPassEvents(id)));
    return new Map(passIds.map((id, index) => [id, eventsOfPasses[index] ?? []]));
  }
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
    const purchase = toSignal(inject(PassProductUpdateService).passProductPurchase);
    effect(() => {
      if (purchase()) {
        untracked(() => this.reload());
      }
    });
    // Loads the tickets again when invoices change, because the person may have paid on a page that covered this one.
    inject(ClubInvoicesService)
      .debouncedInvoiceChanges.pipe(takeUntilDestroyed())
      .subscribe(() => this.reload());
  }

  /** Call this when the page is shown again, because prices and free places may have changed. */
  reload(): void {
    this.tickets.reload();
  }

  private async loadTickets(): Promise<LoadedTickets | undefined> {
    const { userAccountId } = this.currentUser();
    const state = await this.ticketService.startEventTicketStuff(
      this.event(),
      this.personIds(),
      userAccountId,
    );
    if (!state) return undefined;

    const { eventFixtureId } = this.event();
    const passIdByPerson = await this.findPassHolders(state.passProducts);
    // If the passes can't be loaded, show no tickets at all, because people with a pass need none.
    return passIdByPerson ? { eventFixtureId, state, passIdByPerson } : undefined;
  }

  /** Finds the id of each person's pass, by the id of the person. Returns false if this can't be loaded. */
  private async findPassHolders(passes: readonly Product[]): Promise<ReadonlyMap<number, number> | false> {
    const passIdByPerson = new Map<number, number>();
    if (!passes.length) return passIdByPerson;

    const passIds = passes.map(({ stripeProductId }) => stripeProductId);
    for (const personId of this.personIds()) {
      const invoice = await this.paymentUtils.userHasProduct(personId, passIds);
      if (invoice === undefined) return false;
      if (!invoice) continue;

      const boughtProductId = invoice.invoiceProducts[0]?.stripeProductId;
      const pass = passes.find((product) => isPassOrConcession(product, boughtProductId)) ?? passes[0];
      passIdByPerson.set(personId, pass?.stripeProductId ?? 0);
    }
    return passIdByPerson;
  }
}

/** Whether somebody has bought this pass. Each reduced price of a pass has a product id of its own. */
function isPassOrConcession(pass: Product, boughtProductId: number | undefined): boolean {
  const productIds = [pass, ...pass.concessionaryProducts].map(({ stripeProductId }) => stripeProductId);
  return boughtProductId !== undefined && productIds.includes(boughtProductId);
}
