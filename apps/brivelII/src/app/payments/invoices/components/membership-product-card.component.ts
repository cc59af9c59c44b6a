import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { StoreImageComponent } from '@app/shared/components/store-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { planTotal } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { getProductPictureUrl } from '../../products/data/product-picture';
import type { InvoicedMembership } from '../data/buy-product.service';

/** A product as a card, with its picture, name and price. */
@Component({
  selector: 'app-membership-product',
  imports: [ionic, DateTimePipe, MoneyPipe, PaymentStringPipe, SafePipe, StoreImageComponent, TranslatePipe],
  template: `
    @let sold = product();
    @if (picture(); as address) {
      <app-store-image [notAvatar]="true" [liveSourceChanger]="address" />
    }
    <div>
      <h3 [innerHTML]="groupDisplayName() || sold.title | safe: 'html'"></h3>
      <p class="soft">
        @if (prices() === 1) {
          {{ sold.cost | money: currency() : true }}{{ plan() | paymentString: currency() }}
        } @else {
          {{ 'payments.memberships.from' | translate: { price: least() | money: currency() : true } }}
        }
        @if (sold.availableUntilTimestamp > 1) {
          ·
          {{
            'payments.memberships.until'
              | translate: { day: sold.availableUntilTimestamp | dateTime: 'toFormat' : 'd MMM' }
          }}
        }
      </p>
      @if (held(); as membership) {
        <span
          class="chip"
          [class.paid]="!membership.dueInvoice && !membership.pendingStatusKey"
          [class.due]="!!membership.dueInvoice"
          >{{
            membership.pendingStatusKey ?? 'payments.memberships.' + (membership.dueInvoice ? 'due' : 'held')
              | translate
          }}</span
        >
      }
      @if (rights().clubAdmin) {
        @if (sold.treasurerProduct) {
          <span class="chip">{{ 'payments.memberships.treasurerOnly' | translate }}</span>
        }
        @if (teams().length) {
          <p class="soft">{{ 'payments.memberships.forTeams' | translate: { teams: teams().join(', ') } }}</p>
        }
        @if (joins().length) {
          <p class="soft">{{ 'payments.memberships.joins' | translate: { teams: joins().join(', ') } }}</p>
        }
        @if (sold.availableFromTimestamp > 1) {
          <p class="soft">
            {{
              'payments.memberships.soldFrom'
                | translate: { day: sold.availableFromTimestamp | dateTime: 'toFormat' : 'd MMM yyyy' }
            }}
          </p>
        }
        @if ((sold.displayOptions?.minimumAge ?? -1) > 0) {
          <p class="soft">
            {{ 'payments.memberships.minimumAge' | translate: { age: sold.displayOptions?.minimumAge } }}
          </p>
        }
      }
    </div>
    <ion-icon name="chevron-forward" size="small" aria-hidden="true" />
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    div {
      flex: 1;
      min-inline-size: 0;
    }
    h3 {
      font: var(--text-name);
      overflow-wrap: anywhere;
    }
    app-store-image {
      flex: none;
      inline-size: 64px;
      block-size: 64px;
      overflow: hidden;
      border-radius: var(--radius-control);
    }
  `,
})
export class MembershipProductCardComponent {
  protected readonly rights = inject(RightsService).rights;

  readonly product = input.required<Product>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly adminView = input(false, { transform: booleanAttribute });
  /** The product's name within its group. */
  readonly groupDisplayName = input('');

  /** The membership that the person already has, or still has to pay for. */
  readonly held = input<InvoicedMembership>();

  protected readonly currency = computed(() => this.currentClub().currency || 'gbp');
  private readonly rows = computed(() =>
    this.product().concessionaryProducts.filter(
      ({ deletedTimestamp, treasurerProduct }) =>
        deletedTimestamp === -1 && (this.adminView() || !treasurerProduct),
    ),
  );
  /** The number of prices that a member can choose from. */
  protected readonly prices = computed(() => 1 + this.rows().length);
  /** The lowest total of all instalments. A single instalment would look too cheap. */
  protected readonly least = computed(() => {
    const { cost, instalmentCost, instalmentCount } = this.product();
    return Math.min(
      ...[{ cost, instalmentCost }, ...this.rows()].map((price) =>
        planTotal({
          cost: price.cost,
          instalmentCost: price.instalmentCost ?? instalmentCost,
          instalmentCount,
        }),
      ),
    );
  });
  protected readonly plan = computed(() => {
    const product = this.product();
    return { ...product, displayOptions: product.displayOptions ?? undefined };
  });
  protected readonly picture = computed(() => getProductPictureUrl(this.product().clubMedias));
  protected readonly teams = computed(() => this.namesOf(this.product().contactLabelIds));
  protected readonly joins = computed(() => this.namesOf(this.product().boughtContactLabelIds ?? []));

  private namesOf(ids: readonly number[]): string[] {
    const labels = this.contactLabels();
    return ids.flatMap((id) => labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? []);
  }
}
