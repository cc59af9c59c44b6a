import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { Environment } from '@common/environment';
import type { PartnerAccountCode, XeroConnectedAccount } from '@common/wire/payments/accounts';
import type { Reply, Request } from '@common/wire/wire';

/** The accounting system reserves these codes for itself, so the user can't choose them. */
const reservedAccountCodes = ['970', '980'];

/** Connects the club to its accounting system, where the server records what members pay. */
@Service()
export class XeroApiService {
  private readonly socket = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly toasts = inject(ToastService);

  /**
   * Sets the accounting code for the payments to an account, or for their fees. Returns undefined if that was refused.
   */
  async upsertPartnerAccountCode(
    paymentType: string,
    transactionFee: boolean,
    accountCode: string,
    paymentAccountId = 0,
  ): Promise<PartnerAccountCode | undefined> {
    const isBrivelFee = paymentType === 'BRIVEL_FEE';
    const needsAccount = paymentType === 'STRIPE' || paymentType === 'GOCARDLESS';
    if (isBrivelFee && !transactionFee) return this.showError('accounting.onlyFee');
    if (needsAccount && !paymentAccountId) return this.showError('accounting.needsAccount');

    const request: Request<'upsertPartnerAccountCode'> = {
      partnerType: 'XERO',
      accountCode,
      paymentType,
      transactionFee,
    };
    if (paymentAccountId > 0) {
      request.paymentAccountId = paymentAccountId;
    }
    try {
      const { partnerAccountCode } = await this.socket.request('upsertPartnerAccountCode', request);
      return partnerAccountCode;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return isWorthReporting(error) ? this.showError(error.message) : undefined;
    }
  }

  /** Returns whether the code was deleted. If not, a message says why. */
  async deletePartnerAccountCode(partnerAccountCodeId: number): Promise<boolean> {
    const request = this.socket.request('deletePartnerAccountCode', { partnerAccountCodeId });
    const reply = await toastOnError(this.toasts, request);
    return !!reply;
  }

  /**
   * Returns the linked accounting systems. With `promptReconnect`, the user can renew an expired link. The list is
   * empty until they have done that.
   */
  async getXeroConnectedAccounts(
    getBankAccounts: boolean,
    promptReconnect: boolean,
  ): Promise<XeroConnectedAccount[] | false> {
    const request = this.socket.request('getXeroConnectedAccounts', { getBankAccounts });
    const reply = await this.falseOnError(request);
    if (!reply) return false;

    const { xeroAuthUrl, xeroConnectedAccounts = [] } = reply;
    const isLinked = xeroConnectedAccounts.some(({ linked, unlinked }) => linked > 0 && !(unlinked > 0));
    if (xeroAuthUrl && isLinked && promptReconnect) {
      const isReconnected = await this.authAlert(xeroAuthUrl);
      return isReconnected ? this.getXeroConnectedAccounts(getBankAccounts, false) : [];
    }
    return xeroConnectedAccounts.map((account) => ({
      ...account,
      bankAccounts: account.bankAccounts.filter(({ code }) => !reservedAccountCodes.includes(code)),
    }));
  }

  async getXeroConnectedAccount(
    getBankAccounts: boolean,
    promptReconnect: boolean,
  ): Promise<XeroConnectedAccount | undefined> {
    const accounts = await this.getXeroConnectedAccounts(getBankAccounts, promptReconnect);
    return accounts ? accounts[0] : undefined;
  }

  getXeroStatus(): Promise<Reply<'getXeroStatus'> | false> {
    return this.falseOnError(this.socket.request('getXeroStatus', {}));
  }

  /**
   * Checks the link to the accounting system. Returns "INVALID" if it has to be renewed, and undefined if there is
   * none.
   */
  async syncTokenNew(): Promise<string | undefined | false> {
    const reply = await this.falseOnError(this.socket.request('xeroSyncToken', {}));
    return reply ? reply.tokenStatus : false;
  }

  /** Opens the page on which the user links the accounting system, unless somebody else has done it meanwhile. */
  async connect(): Promise<void> {
    const request = this.socket.request('getXeroConnectedAccounts', { getBankAccounts: false });
    const reply = await toastOnError(this.toasts, request);
    if (reply && reply.xeroAuthUrl) {
      await this.browser.sysAppOpenUrl(reply.xeroAuthUrl);
    }
  }

  openXeroChartOfAccountsTab(): void {
    this.generalUtils.openTab(`${Environment.accounting.host}/GeneralLedger/ChartOfAccounts.aspx`);
  }

  /** Asks the user to renew the link on an external page. Returns whether they have done it. */
  private async authAlert(url: string): Promise<boolean> {
    const alert = await this.alerts.create({
      header: 'accounting.reconnect',
      message: 'accounting.leaving',
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        {
          text: 'accounting.connect',
          // The alert stays open until the user returns.
          handler: () => {
            this.generalUtils.openTab(url);
            return false;
          },
        },
        { text: 'Done', role: 'confirm' },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    return role === 'confirm';
  }

  /** Shows an error. It returns undefined, so that callers can end with `return this.showError(…)`. */
  private async showError(message: string): Promise<undefined> {
    void this.alerts.showMessage('checkout.error', message, 'validate.okButton');
    return undefined;
  }

  private async falseOnError<T>(request: Promise<T>): Promise<T | false> {
    try {
      return await request;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('The accounting system did not answer', error.message);
      return false;
    }
  }
}
