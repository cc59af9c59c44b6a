import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, panel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { productEditor, productPurchase } from '../../products/products.screens';
import { MembershipProductCardComponent } from '../components/membership-product-card.component';
import { QuickLinksService } from '../data/quick-links.service';

/** Goods that are sold to members, or donations for which they are asked. */
@Component({
  selector: 'app-sell-merchandise',
  imports: [ionic, MembershipProductCardComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [backButton]="!noBack()"
        [neverBackButton]="!!noBack()"
        [title]="'quickLinks.sell.' + kind() | translate"
      >
        <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
          <ion-icon slot="icon-only" name="close" />
        </ion-button>
      </app-standard-header>
    </ion-header>
    <ion-content>
      <section>
        @for (product of products(); track product.stripeProductId) {
          <button type="button" class="card" (click)="sell(product)">
            <app-membership-product [product]="product" [currentClub]="club()" [currentUser]="user()" />
          </button>
        } @empty {
          @if (!products()) {
            <div class="card" aria-busy="true"><ion-skeleton-text style="inline-size: 60%" /></div>
          }
        }
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" fill="outline" (click)="createNew()">{{
          'chooseProduct.create' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    button.card {
      inline-size: 100%;
      text-align: start;
    }
  `,
})
export class SellMerchandiseComponent extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly cps = inject(ClubProductsService);
  private readonly links = inject(QuickLinksService);
  private readonly modals = inject(ModalService);

  readonly productTypeId = input.required<ProductType>();
  /** It came first. */
  readonly noBack = input<boolean>();

  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  protected readonly kind = computed(() =>
    this.productTypeId() === ProductType.Donation ? 'donation' : 'merchandise',
  );
  private readonly shelf = resource({
    params: () => this.club().club || undefined,
    loader: () => this.cps.getCurrentClubSeasonProducts(),
  });
  protected readonly products = computed(() =>
    this.shelf.hasValue()
      ? this.shelf.value()?.filter((product) => product.stripeProductTypeId === this.productTypeId())
      : undefined,
  );

  constructor() {
    super();
  }

  protected async sell(product: Product): Promise<void> {
    await this.modals.open(productPurchase, { product, assignProduct: true }, panel);
  }

  protected async createNew(): Promise<void> {
    if (!this.rights().keepsMoney) {
      return this.links.noAccess('manager-create');
    }
    await this.modals.open(productEditor, { productInput: this.kind() }, panel);
    this.shelf.reload();
  }
}
