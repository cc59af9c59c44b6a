import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ActionsAndAttributesService } from '@app/shared/data/actions-and-attributes.service';
import { ClubAttributesService } from '@app/shared/data/club-attributes.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { type AutoPayAccount, autoPayAccount } from '@common/auto-pay';
import { firstDefinedValue } from '@common/loadable';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { ClubProductsService } from '../../products/data/club-products.service';
import { AutoPayService } from './auto-pay.service';
import { hasUncollectedInvoices } from './statements';

const AUTO_PAY_ATTRIBUTE = 'AUTO_PAY';

export interface AutoPaySettings {
  /** The officer who answers members' questions about monthly payments. */
  autoPayManagerId: number;
  autoPayLimit: number;
  /** The sections with monthly payments. An empty list stands for the whole club. */
  autoPaySections: number[];
}

/** Turns a club's monthly payments on and off. */
@Service()
export class AutoPaySetUpService {
  private readonly account = inject(UserAccountService);
  private readonly attributes = inject(UserAttributesService);
  private readonly autoPay = inject(AutoPayService);
  private readonly clubAttributes = inject(ClubAttributesService);
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly attributeStore = inject(ActionsAndAttributesService);
  private readonly toasts = inject(ToastService);

  /** The account that receives the monthly payments, or undefined if the club has none. */
  async loadAutoPayAccount(): Promise<AutoPayAccount | undefined> {
    const attribute = await this.findAutoPayAttribute();
    return autoPayAccount(attribute?.value);
  }

  /** Checks the monthly payments again after the club's accounts have changed. */
  async refreshAutoPay(): Promise<void> {
    await this.attributeStore.refresh();
    await this.autoPay.checkClubAutoPay(this.clubs.getCurrentClub());
  }

  /**
   * Saves the settings. Monthly payments are only turned on in the last step, so they stay off if an earlier one fails.
   */
  async saveSettings(
    settings: AutoPaySettings,
    { handler, accountId }: AutoPayAccount,
    products: { product: Product; autoPay: boolean }[],
  ): Promise<boolean> {
    // All steps are for this club, even if the user changes to another one meanwhile.
    const club = this.clubs.getCurrentClub();
    const productsToChange = products.filter(({ product, autoPay }) => !!product.autoPay !== autoPay);
    for (const { product, autoPay } of productsToChange) {
      const changedProduct = await this.products.changeProduct(product, { autoPay });
      if (!changedProduct) return false;
    }
    const { autoPaySections, ...clubFields } = settings;
    const savedClub = await this.account.editClub(club.club, ({ clientSettings }) => ({
      ...clubFields,
      clientSettings: { ...clientSettings, autoPaySections },
    }));
    if (!savedClub) return false;
    return this.saveAutoPayAttribute(`${handler}:${accountId}`, club);
  }

  /** Turns monthly payments off, unless there are payments that still have to be collected. */
  async switchOff(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    const request = this.autoPay.getClubStatements({ onlyPending: true });
    const pendingStatements = await toastOnError(this.toasts, request);
    if (!pendingStatements) return false;

    const hasOpenPayments = pendingStatements.some(hasUncollectedInvoices);
    if (hasOpenPayments) {
      void this.toasts.presentToastWithOptions('autoPay.setUp.outstanding');
      return false;
    }
    return this.saveAutoPayAttribute('', club);
  }

  /** Returns the club's attribute that contains the account for monthly payments. */
  private async findAutoPayAttribute({ dravoVoucherId } = this.clubs.getCurrentClub()) {
    const attributes = await firstDefinedValue(this.clubAttributes.hasAttribute(AUTO_PAY_ATTRIBUTE));
    return attributes.find((attribute) => attribute.dravoVoucherId === dravoVoucherId);
  }

  /** Saves the account for monthly payments. An empty text switches them off. */
  private async saveAutoPayAttribute(account: string, club: ClubRecord): Promise<boolean> {
    const existingAttribute = await this.findAutoPayAttribute(club);
    const savedAttribute = await this.attributes.record({
      attributeId: existingAttribute?.attributeId ?? -1,
      userAccountId: 0,
      dravoVoucherId: club.dravoVoucherId,
      created: -1,
      edited: -1,
      name: AUTO_PAY_ATTRIBUTE,
      value: account,
    });
    if (!savedAttribute) {
      void this.toasts.presentToast('autoPay.setUp.notSaved');
      return false;
    }
    // Loads the settings again, so that members are asked to agree to the new limit.
    const currentClub = this.clubs.getCurrentClub();
    const isSameClub = currentClub.club === club.club;
    await this.autoPay.checkClubAutoPay(isSameClub ? currentClub : club);
    return true;
  }
}
