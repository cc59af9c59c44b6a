/*
 * Loads the state of the club's Xero link into one resource and derives from it, through computed
 * signals, whether the link is missing, expired or active, and which products still lack an
 * account code. Chosen codes collect in a local signal until the save task sends them. Connecting
 * and a completed save both reload the resource, so the derived values follow without being set by
 * hand.
 */
import { Component, computed, inject, resource, signal } from '@angular/core';
import { onReturnToWindow } from '@app/platform/data/return-to-window';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { accountCodes, xeroStepOne } from '../accounts.screens';
import { InAppAdvertService } from '../data/in-app-advert.service';
import { XeroApiService } from '../data/xero-api.service';

/** Links the club's accounting system, and shows what is recorded there. */
@Component({
  selector: 'app-xero-link',
  imports: [ionic, DateTimePipe, NotLoadedComponent, StandardHeaderComponent, TranslatePipe],
  templateUrl: './xero-link.page.html',
  styles: `
    /* Aligns the button's text with the text above. */
    .promo {
      justify-self: start;
      inline-size: fit-content;
      margin-inline-start: calc(-1 * var(--space-3));
    }
  `,
})
export class XeroLinkPage {
  protected readonly adverts = inject(InAppAdvertService);
  private readonly products = inject(ClubProductsService);
  private readonly modals = inject(ModalService);
  protected readonly rights = inject(RightsService).rights;
  private readonly xeroApiService = inject(XeroApiService);

  protected readonly linkData = resource({
    loader: async () => {
      const [status, xeroToken, accounts, products] = await Promise.all([
        this.xeroApiService.getXeroStatus(),
        this.xeroApiService.syncTokenNew(),
        this.xeroApiService.getXeroConnectedAccounts(true, false),
        this.products.getCurrentClubSeasonProducts(),
      ]);
      // The strict comparison lets 'INVALID' through, which isLinkExpired needs later. Returning
      // false instead of undefined still counts as a loaded value, so hasValue() is true and the
      // check on returning to the window can run again.
      if (!status || xeroToken === false) return false;
      // An expired link may have no account to show.
      if (!accounts && xeroToken !== 'INVALID') return false;
      return { ...status, xeroToken, account: accounts ? accounts[0] : undefined, products };
    },
  });
  protected readonly currentLink = computed(() => {
    const data = this.linkData.value();
    if (!data) return undefined;

    // 'INVALID' is a non-empty string and therefore truthy, so an expired link is still a current
    // link.
    const isLinked = !!data.xeroStatus && !!data.xeroToken;
    return isLinked ? data : undefined;
  });
  protected readonly isLinkExpired = computed(() => this.currentLink()?.xeroToken === 'INVALID');
  /**
   * A missing unlinkedDate becomes -1, and only a date above 0 means unlinked. The first test is
   * needed because that default also applies when there is no link at all.
   */
  protected readonly isLinkActive = computed(() => {
    const { unlinkedDate = -1 } = this.currentLink()?.xeroStatus ?? {};
    const isUnlinked = unlinkedDate > 0;
    return !!this.currentLink() && !isUnlinked && !this.isLinkExpired();
  });
  protected readonly bankAccounts = computed(() => this.currentLink()?.account?.bankAccounts ?? []);
  /** The codes that the user has chosen but not saved yet. */
  protected readonly selectedCodes = signal<ReadonlyMap<number, string>>(new Map());
  /**
   * A deletedTimestamp of -1 marks a product that isn't deleted. A product with an empty code and
   * -1 is listed, but one with code "200" is not.
   */
  protected readonly noAccountCodeProducts = computed(() =>
    (this.currentLink()?.products || []).filter(
      ({ accountCode, deletedTimestamp }) => !accountCode && deletedTimestamp === -1,
    ),
  );

  /**
   * Saves one product at a time and skips those without a choice. A falsy result ends the run
   * before the choices are cleared, so they stay selected.
   */
  protected readonly saveAccountCodes = new Task(async () => {
    for (const product of this.noAccountCodeProducts()) {
      const accountCode = this.selectedCodes().get(product.stripeProductId);
      if (!accountCode) continue;

      const changedProduct = await this.products.changeProduct(product, { accountCode });
      if (!changedProduct) return;
    }
    this.selectedCodes.set(new Map());
    this.linkData.reload();
  });

  constructor() {
    // The accounting system is linked on an external page, so the status is checked when the user returns.
    onReturnToWindow(() => {
      if (this.linkData.hasValue() && !this.isLinkActive()) {
        this.linkData.reload();
      }
    });
  }

  ionViewDidEnter(): void {
    if (this.linkData.value()) {
      this.linkData.reload();
    }
    if (!this.currentLink()) {
      this.adverts.recordView('xero');
    }
  }

  protected async connect(): Promise<void> {
    const isPrepared = await this.modals.open(xeroStepOne, {}, sidePanel);
    if (!isPrepared) return;

    await this.xeroApiService.connect();
    this.linkData.reload();
  }

  /**
   * Copies the map because a signal ignores an update that returns the same object. A second
   * choice for a product replaces the first.
   */
  protected assignAccountCodes(code: unknown, { stripeProductId }: Product): void {
    this.selectedCodes.update((codes) => new Map(codes).set(stripeProductId, String(code)));
  }

  protected openXeroChartOfAccountsTab(): void {
    this.xeroApiService.openXeroChartOfAccountsTab();
  }

  protected async mapAccounts(transFees: boolean): Promise<void> {
    await this.modals.open(accountCodes, { transFees }, sidePanel);
  }
}
