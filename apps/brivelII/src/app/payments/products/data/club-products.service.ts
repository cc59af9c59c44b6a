import { inject, Injectable } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import { ModalService, panel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { ClubSeason, Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, map, type Observable } from 'rxjs';
import { ClubInvoices } from '../../invoices/data/club-invoices';
import { chooseProduct } from '../../invoices/invoices.screens';

/** What players can be asked to pay for a match. */
export interface MatchFees {
  season: ClubSeason;
  productTypes: ProductTypeRecord[];
  products: Product[];
  matchFeeProducts: Product[];
}

/** Who is to choose one of some products. */
export interface ProductNeed {
  id: number;
  contact: Contact;
  productsRequired: Product[];
}

/** A member in a table, or something about one, such as an invoice. */
export type SelectedRow = Contact | { contact: Contact };

/** What the club sells, and what became of it. */
@Injectable({ providedIn: 'root' })
export class ClubProductsService extends ClubInvoices {
  private readonly loader = inject(LoaderService);
  private readonly offline = inject(OfflineCheckService);
  private readonly goto = inject(GotoPageService);
  private readonly administrators = inject(IsVoucherAdminService);
  private readonly modals = inject(ModalService);

  /** The person saw how match fees are assigned since the app was started. */
  seenHowToAssignMatchFeesToday = false;
  readonly personNeedingProduct = this.clubs.hold<ProductNeed>();

  private readonly selectedUsers = new BehaviorSubject<readonly SelectedRow[]>([]);
  /** Of the club that was looked at last. */
  private memberships?: { dravoVoucherId: number; areSold: boolean };
  private endLastCheck?: () => void;

  constructor() {
    super();
    this.clubs.switching.subscribe(() => this.selectedUsers.next([]));
  }

  /** The rows that are ticked in a table, to write to their members. */
  setSelectedUsers(rows: readonly SelectedRow[]): void {
    this.selectedUsers.next(rows);
  }

  /** The members of the ticked rows, each once, now and after every change. */
  getSelectedUsers(): Observable<Contact[]> {
    return this.selectedUsers.pipe(
      map((rows) => {
        const members = rows.map((row) => ('contact' in row ? row.contact : row));
        return [...new Map(members.map((member) => [member.userAccountId, member])).values()];
      }),
    );
  }

  getCurrentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** The money needs somewhere to go. */
  isAcceptingPayments(): boolean {
    const { stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.getCurrentClub();
    return stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
  }

  /** Whether people can become members of the club here, for money. */
  async hasMembership({ dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>): Promise<boolean> {
    const found = this.sellsMemberships(dravoVoucherId);
    return this.isAcceptingPayments() && found;
  }

  /** What the club asks for matches, of several only the given one. Who is told that there is nothing hears what to do. */
  async checkHasMatchFees(stripeProductId?: number): Promise<MatchFees | false> {
    if ((await this.offline.checkNow()).offline) return false;
    this.endLastCheck?.();
    const ended = new Promise<'ended'>((end) => (this.endLastCheck = () => end('ended')));
    const fees = await this.loader.withLoader(() => Promise.race([this.findMatchFees(), ended]), undefined, {
      spinner: 'bubbles',
    });
    if (fees === 'ended') return false;
    this.endLastCheck = undefined;
    if (!fees) {
      await this.noMatchFeesSetup();
      return false;
    }
    const given = fees.matchFeeProducts.filter((product) => product.stripeProductId === stripeProductId);
    return given.length ? { ...fees, matchFeeProducts: given } : fees;
  }

  async hasMatchFees(): Promise<boolean> {
    return !!(await this.findMatchFees());
  }

  /** The price that a match costs, chosen by the person where the club has several. */
  async chooseMatchFee(
    stripeProductId?: number,
  ): Promise<{ matchFeeProductId: number; clubSeasonId: number } | false> {
    const fees = await this.checkHasMatchFees(stripeProductId);
    if (!fees) return false;
    const { matchFeeProducts, season } = fees;
    const [first] = matchFeeProducts;
    let chosen = matchFeeProducts.length === 1 ? first : undefined;
    if (chosen && stripeProductId) {
      const text = this.language.text('clubProducts.matchFeeSet');
      void this.toasts.presentToast(`${text}: ${chosen.title}`);
    }
    if (!chosen) {
      const inputs = { products: matchFeeProducts, productTypeId: ProductType.MatchFee, event: {} };
      const [id] = (await this.modals.open(chooseProduct, inputs, panel))?.selectedProductIds ?? [];
      chosen = matchFeeProducts.find((product) => product.stripeProductId === id);
    }
    const matchFeeProductId = chosen?.currentStripeInvoiceProductId;
    return matchFeeProductId ? { matchFeeProductId, clubSeasonId: season.clubSeasonId } : false;
  }

  /** Says that there are no match fees, and who can change that. */
  async noMatchFeesSetup(): Promise<void> {
    const isAdministrator = this.administrators.isVoucherAdmin(this.user.getCurrentUser());
    const way = { appPath: isAdministrator ? '/app/manage' : '/app/contacts/contactAdmins' };
    const go = isAdministrator ? 'clubProducts.goToClubProducts' : 'clubProducts.showMeAdmins';
    const alert = await this.alerts.create({
      header: 'clubProducts.noProductFound',
      message: isAdministrator ? 'clubProducts.productsMoreInfo' : 'clubProducts.contactClubAdmin',
      buttons: [
        { text: 'clubProducts.cancel', role: 'cancel' },
        ...(this.goto.leads(way) ? [{ text: go, role: 'go' }] : []),
      ],
    });
    await alert.present();
    if ((await alert.onDidDismiss()).role === 'go') await this.goto.open(way);
  }

  protected override productsChanged(): void {
    super.productsChanged();
    this.memberships = undefined;
  }

  /** Only a real answer is kept. */
  private async sellsMemberships(dravoVoucherId: number): Promise<boolean> {
    if (this.memberships?.dravoVoucherId === dravoVoucherId) return this.memberships.areSold;
    const season = await this.getLatestClubSeason();
    const products = season && (await this.getProducts(season.clubSeasonId, false, true));
    if (!products) return false;
    const areSold = products.some(
      ({ stripeProductTypeId, deletedTimestamp }) =>
        stripeProductTypeId === ProductType.Membership && deletedTimestamp === -1,
    );
    this.memberships = { dravoVoucherId, areSold };
    return areSold;
  }

  private async findMatchFees(): Promise<MatchFees | undefined> {
    const [season, productTypes] = await Promise.all([this.getLatestClubSeason(), this.getProductTypes()]);
    const fee = productTypes && productTypes.find(({ key }) => key === 'matchfee');
    const products = season && fee && (await this.getProducts(season.clubSeasonId, false, true));
    if (!products) return undefined;
    const matchFeeProducts = products.filter(
      ({ stripeProductTypeId }) => stripeProductTypeId === fee.stripeProductTypeId,
    );
    return matchFeeProducts.length ? { season, productTypes, products, matchFeeProducts } : undefined;
  }
}
