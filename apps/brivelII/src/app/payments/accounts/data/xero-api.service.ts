import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { Environment } from '@common/environment';
import type { PartnerAccountCode, XeroConnectedAccount } from '@common/wire/payments/accounts';
import type { Reply } from '@common/wire/wire';
import { ProviderPagesService } from './provider-pages.service';

/** The accounting system writes its own entries under these codes. */
const ownCodes = ['970', '980'];

/** The club's books in its accounting system, into which the server writes what members pay. */
@Injectable({ providedIn: 'root' })
export class XeroApiService {
  private readonly wss = inject(WebsocketService);
  private readonly alerts = inject(AlertsService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly pages = inject(ProviderPagesService);
  private readonly toasts = inject(ToastService);

  /** Has what goes through an account, or its fees, written under a code. Nothing when that was refused. */
  async upsertPartnerAccountCode(
    paymentType: string,
    transactionFee: boolean,
    accountCode: string,
    paymentAccountId = 0,
  ): Promise<PartnerAccountCode | undefined> {
    const needsAccount = paymentType === 'STRIPE' || paymentType === 'GOCARDLESS';
    if (paymentType === 'BRIVEL_FEE' && !transactionFee) return this.refuse('accounting.onlyFee');
    if (needsAccount && !paymentAccountId) return this.refuse('accounting.needsAccount');

    const account = paymentAccountId > 0 ? { paymentAccountId } : {};
    const request = { partnerType: 'XERO', accountCode, ...account, paymentType, transactionFee } as const;
    try {
      return (await this.wss.request('upsertPartnerAccountCode', request)).partnerAccountCode;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return this.refuse(error.message);
    }
  }

  /** False when it stays, which the person was told. */
  async deletePartnerAccountCode(partnerAccountCodeId: number): Promise<boolean> {
    return !!(await toastOnError(
      this.toasts,
      this.wss.request('deletePartnerAccountCode', { partnerAccountCodeId }),
    ));
  }

  /** With `promptReconnect` it offers to renew a link that has run out. There are none before that is done. */
  async getXeroConnectedAccounts(
    getBankAccounts: boolean,
    promptReconnect: boolean,
  ): Promise<XeroConnectedAccount[] | false> {
    const answer = await this.quietly(this.wss.request('getXeroConnectedAccounts', { getBankAccounts }));
    if (!answer) return false;

    const { xeroAuthUrl, xeroConnectedAccounts = [] } = answer;
    const isLive = xeroConnectedAccounts.some(({ linked, unlinked }) => linked > 0 && !(unlinked > 0));
    if (xeroAuthUrl && isLive && promptReconnect) {
      return (await this.authAlert(xeroAuthUrl)) ? this.getXeroConnectedAccounts(getBankAccounts, false) : [];
    }
    return xeroConnectedAccounts.map((account) => ({
      ...account,
      bankAccounts: account.bankAccounts.filter(({ code }) => !ownCodes.includes(code)),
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
    return this.quietly(this.wss.request('getXeroStatus', {}));
  }

  /** "INVALID" once the link has to be renewed, nothing without one. */
  async syncTokenNew(): Promise<string | undefined | false> {
    const answer = await this.quietly(this.wss.request('xeroSyncToken', {}));
    return answer && answer.tokenStatus;
  }

  /** The page where the person links the club's books, unless somebody else did meanwhile. */
  async connect(): Promise<void> {
    const request = this.wss.request('getXeroConnectedAccounts', { getBankAccounts: false });
    const answer = await toastOnError(this.toasts, request);
    if (answer && answer.xeroAuthUrl) {
      await this.pages.open(answer.xeroAuthUrl);
    }
  }

  openXeroChartOfAccountsTab(): void {
    this.generalUtils.openTab(`${Environment.accounting.host}/GeneralLedger/ChartOfAccounts.aspx`);
  }

  /** True when the person says that they are done there. */
  private async authAlert(address: string): Promise<boolean> {
    const alert = await this.alerts.create({
      header: 'accounting.reconnect',
      message: 'accounting.leaving',
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        {
          text: 'accounting.connect',
          // The question stays until they come back.
          handler: () => {
            this.generalUtils.openTab(address);
            return false;
          },
        },
        { text: 'Done', role: 'confirm' },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'confirm';
  }

  private async refuse(message: string): Promise<undefined> {
    void this.alerts.tell('checkout.error', message, 'validate.okButton');
    return undefined;
  }

  private async quietly<T>(answer: Promise<T>): Promise<T | false> {
    try {
      return await answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('The accounting system did not answer', error.message);
      return false;
    }
  }
}
