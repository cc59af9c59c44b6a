import { inject, Injectable } from '@angular/core';
import { told } from '@app/contacts/data/told';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import type { CreateInvoicesRequest, EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Price, Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { Request } from '@common/wire/wire';

/** Several screens that ask within this time share an answer. */
const SHARED = 3000;
/** For questions that many screens ask, and whose answer hardly changes. */
const LONG = 60_000;

/** What the club sells, and what became of it. */
@Injectable({ providedIn: 'root' })
export class ClubProductsService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly offline = inject(OfflineCheckService);
  private readonly pages = inject(GotoPageService);
  private readonly user = inject(UserAccountService);
  private readonly administrators = inject(IsVoucherAdminService);

  /** What was asked and paid for an event, or false after a failure, which the person is told of. */
  async getEventInvoiceSummary(
    eventFixtureId: number,
    refresh = false,
  ): Promise<EventInvoiceSummary[] | false> {
    const fields = { eventFixtureId, refresh };
    const request = this.bsms.request('getEventInvoiceSummary', fields, eventFixtureId, refresh ? 0 : SHARED);
    const answer = await told(this.toasts, request);
    if (!answer) return false;
    return Array.isArray(answer.summary) ? answer.summary : [nothingInvoiced];
  }

  /** What a member still has to pay, or false after a failure, which the person is told of. */
  async getPaymentsDue(userAccountId: number): Promise<Invoice[] | false> {
    const request = this.bsms.request('getPaymentsDue', { userAccountId }, userAccountId, SHARED);
    const answer = await told(this.toasts, request);
    return answer && answer.paymentsDue;
  }

  /** Asks a member to pay, or oneself. False when that was refused, or nobody can tell, which the person is told. */
  async createInvoices(request: CreateInvoicesRequest): Promise<Invoice[] | false> {
    const answer = await told(this.toasts, this.wss.request('createInvoices', request));
    return answer && answer.stripeInvoices;
  }

  /** What each person of an event should pay, by their id; false when the server couldn't tell. */
  async getPredictedMatchFeeProducts(
    request: Request<'getPredictedMatchFeeProducts'>,
  ): Promise<Record<string, Price> | false> {
    const answer = await told(this.toasts, this.wss.request('getPredictedMatchFeeProducts', request));
    return answer && answer.predictedProducts;
  }

  /** Charges the people of a match. False when that was refused, or nobody can tell, which the person is told. */
  async confirmMatchFees(request: Request<'confirmMatchFees'>): Promise<boolean> {
    return !!(await told(this.toasts, this.wss.request('confirmMatchFees', request)));
  }

  /** The same for what is no match. */
  async confirmTickets(request: Request<'confirmFees'>): Promise<boolean> {
    return !!(await told(this.toasts, this.wss.request('confirmFees', request)));
  }

  /** The club's years, or false after a failure, which the person is told of. */
  async getAllClubSeasons(): Promise<ClubSeason[] | false> {
    const answer = await told(this.toasts, this.bsms.request('getAllClubSeasons', {}, 'all', LONG));
    return answer && answer.clubSeasons;
  }

  /** The season in which the club sells now, or false when it has none or the server didn't tell. */
  async getCurrentClubSeason(): Promise<ClubSeason | false> {
    const answer = await told(this.toasts, this.bsms.request('latestClubSeason', {}, 'latest', LONG));
    return (answer && answer.clubSeason) || false;
  }

  async getProductTypes(): Promise<ProductTypeRecord[] | false> {
    const request = this.bsms.request('getAllProductTypes', { live: true }, 'all', LONG);
    const answer = await told(this.toasts, request);
    return answer && answer.productTypes;
  }

  /** What is sold in a season, or with -1 in any. With `forLong` an answer of the last minute will do. */
  async getProducts(
    clubSeasonId: number,
    includeDeleted = false,
    forLong = false,
  ): Promise<Product[] | false> {
    const window = includeDeleted ? 0 : forLong ? LONG : SHARED;
    const fields = { clubSeasonId, includeDeleted };
    const key = `${clubSeasonId}${includeDeleted ? '_deleted' : ''}`;
    const answer = await told(this.toasts, this.bsms.request('getStripeClubProducts', fields, key, window));
    return answer && answer.products;
  }

  /** Certain products, the deleted ones too. */
  async getStripeProduct(stripeProductIds: number[]): Promise<Product[]> {
    const request = this.bsms.request(
      'stripeProduct',
      { stripeProductIds },
      stripeProductIds.join('_'),
      SHARED,
    );
    const answer = await told(this.toasts, request);
    return answer ? answer.stripeProducts : [];
  }

  async getCurrentClubSeasonProducts(): Promise<Product[]> {
    const season = await this.getCurrentClubSeason();
    return (season && (await this.getProducts(season.clubSeasonId))) || [];
  }

  /** Whether the club asks for match fees. Who is told no hears what can be done about it. */
  async checkHasMatchFees(): Promise<boolean> {
    if ((await this.offline.checkNow()).offline) return false;
    const hasSome = await this.loader.withLoader(() => this.hasMatchFees());
    if (!hasSome) await this.noMatchFeesSetup();
    return hasSome;
  }

  async hasMatchFees(): Promise<boolean> {
    const [season, types] = await Promise.all([this.getCurrentClubSeason(), this.getProductTypes()]);
    const fee = types && types.find(({ key }) => key === 'matchfee');
    const products = season && fee && (await this.getProducts(season.clubSeasonId, false, true));
    return (
      !!products &&
      products.some(({ stripeProductTypeId }) => stripeProductTypeId === fee.stripeProductTypeId)
    );
  }

  private async noMatchFeesSetup(): Promise<void> {
    const isAdministrator = this.administrators.isVoucherAdmin(this.user.getCurrentUser());
    const way = { appPath: isAdministrator ? '/app/manage' : '/app/contacts/contactAdmins' };
    const go = isAdministrator ? 'clubProducts.goToClubProducts' : 'clubProducts.showMeAdmins';
    const alert = await this.alerts.create({
      header: 'clubProducts.noProductFound',
      message: isAdministrator ? 'clubProducts.productsMoreInfo' : 'clubProducts.contactClubAdmin',
      buttons: [
        { text: 'clubProducts.cancel', role: 'cancel' },
        ...(this.pages.leads(way) ? [{ text: go, role: 'go' }] : []),
      ],
    });
    await alert.present();
    if ((await alert.onDidDismiss()).role === 'go') await this.pages.open(way);
  }
}

const nothingInvoiced: EventInvoiceSummary = {
  paidUserAccountIds: [],
  paidInvoices: [],
  owingUserAccountIds: [],
  owingInvoices: [],
};
