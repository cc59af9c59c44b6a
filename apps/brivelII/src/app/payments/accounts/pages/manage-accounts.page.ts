/*
 * Brings together the club's card accounts, direct debit accounts and monthly payments on one
 * page. The current club drives it: its id and country start the resources, and its account ids
 * and limit feed the computed values for the template. The two account lists are child components
 * that load their own data, and the page reads their status and reloads the direct debit one
 * through view queries. Actions that may change the monthly payments end by reloading
 * autoPayAccount, since hasAutoPay and the parts that depend on it are derived from that resource.
 */
import { Component, computed, effect, inject, resource, untracked, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { isDeletedMember } from '@common/members';
import { canManagePayments } from '@common/rights';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { autoPaySetUp } from '../accounts.screens';
import { CountryFirstComponent } from '../components/country-first.component';
import { GoCardlessAccountsComponent } from '../components/go-cardless-accounts.component';
import { StripeAccountsComponent } from '../components/stripe-accounts.component';
import { AutoPaySetUpService } from '../data/auto-pay-set-up.service';
import { StripeAccountService } from '../data/stripe-account.service';
import { createToolUrlGetter } from '../data/tool-address';

/** Manages the accounts that receive the club's money, and its monthly payments. */
@Component({
  selector: 'app-manage-accounts',
  imports: [
    ionic,
    CountryFirstComponent,
    GoCardlessAccountsComponent,
    MoneyPipe,
    RouterLink,
    StandardHeaderComponent,
    StripeAccountsComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './manage-accounts.page.html',
  styles: `
    .why {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class ManageAccountsPage {
  private readonly alerts = inject(AlertsService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly products = inject(ClubProductsService);
  protected readonly rights = inject(RightsService).rights;
  private readonly autoPaySettings = inject(AutoPaySetUpService);
  private readonly cardAccounts = inject(StripeAccountService);
  protected readonly getToolUrl = createToolUrlGetter();
  protected readonly generalUtils = inject(GeneralUtilsService);
  /**
   * Entries without an address are dropped, so the template gets only resources that can be
   * opened. The environment doesn't change while the app runs, so a plain array is enough.
   */
  protected readonly resources = Object.entries(Environment.autoPayResources)
    .filter(([, address]) => address)
    .map(([name, address]) => ({ name, address }));
  /**
   * Both queries give undefined until the template has rendered the component, so their readers
   * use optional chaining.
   */
  private readonly cardAccountList = viewChild(StripeAccountsComponent);
  private readonly debitAccountList = viewChild(GoCardlessAccountsComponent);

  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  /**
   * The club is part of the params although the loader reads only the country. Switching between
   * two clubs in the same country therefore still loads again. The params are an object even
   * without a country, so the loader runs in that case too.
   */
  protected readonly viewData = resource({
    params: shallowEqualComputed(() => ({
      club: this.currentClub().club,
      country: this.currentClub().countryCode,
    })),
    loader: ({ params }) => this.cardAccounts.getStripeGoCardlessAvailable(params.country),
  });
  /**
   * Whether the lists of accounts have loaded. Only then, the page shows the parts below them, so that no button moves
   * while the user taps it.
   */
  protected readonly hasLoadedAccounts = computed(() => {
    const accountLists = [this.cardAccountList(), this.debitAccountList()];
    // A list that isn't rendered gives undefined here and counts as not loading, so it can't hold
    // back the rest of the page. Angular uses the separate status 'reloading' for a repeated load,
    // which doesn't match either.
    const isAnyListLoading = accountLists.some((list) => list?.accounts.status() === 'loading');
    return this.viewData.status() !== 'loading' && !isAnyListLoading;
  });
  protected readonly hasPaymentAccount = computed(() => {
    // Only positive ids count as an account. A missing id becomes 0, so ids of 0 and 42 give true,
    // while 0 and -1 give false.
    const { stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.currentClub();
    return stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
  });
  /**
   * The club id serves only as a trigger: the loader takes no params, but it runs again when the
   * club changes and stays idle while there is none.
   */
  private readonly autoPayAccount = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    loader: () => this.autoPaySettings.loadAutoPayAccount(),
  });
  /**
   * True during reloads as well as during the first load.
   */
  protected readonly loadingAutoPay = this.autoPayAccount.isLoading;
  /**
   * Reading value() of a failed resource can throw, so hasValue() has to come first. The second
   * test is still needed, because null counts as a value.
   */
  protected readonly hasAutoPay = computed(
    () => this.autoPayAccount.hasValue() && !!this.autoPayAccount.value(),
  );
  /** The officer who answers questions about monthly payments, as long as they can manage payments. */
  protected readonly autoPayHandler = computed(() =>
    this.members()?.find(
      (member) =>
        member.userAccountId === this.currentClub().autoPayManagerId &&
        !isDeletedMember(member) &&
        canManagePayments(member),
    ),
  );
  protected readonly monthlyLimit = computed(() => this.currentClub().autoPayLimit ?? 0);

  protected readonly switchOff = new Task(async () => {
    const isSure = await this.alerts.confirm(
      'autoPay.setUp.switchOff',
      'autoPay.setUp.switchOffText',
      'autoPay.setUp.switchOff',
    );
    if (!isSure) return;

    // The account is loaded again only after a confirmed success. Otherwise the page keeps showing
    // what it had.
    const isSwitchedOff = await this.autoPaySettings.switchOff();
    if (isSwitchedOff) {
      this.autoPayAccount.reload();
    }
  });

  constructor() {
    effect(() => {
      // The club has a new default account, which was connected on the provider's page. So the list is loaded again.
      if (this.currentClub().goCardlessAccountId) {
        // Only currentClub() may trigger this effect. Without untracked, the view query would
        // become a dependency too, and the effect would run again whenever the list component
        // appears or disappears.
        untracked(() => this.debitAccountList()?.reload());
      }
    });
  }

  /**
   * Ionic keeps pages alive in its navigation stack, so coming back to this one doesn't run the
   * constructor again. This hook runs on each entry and refreshes the list then.
   */
  ionViewDidEnter(): void {
    this.debitAccountList()?.reload();
  }

  protected async refreshAutoPay(): Promise<void> {
    await this.autoPaySettings.refreshAutoPay();
    this.autoPayAccount.reload();
  }

  protected async launchAutoPay(): Promise<void> {
    // The product check matters only for a first set-up. With monthly payments in place, the panel
    // opens directly.
    if (!this.hasAutoPay()) {
      const hasNoProducts = await this.suggestProductsIfNone();
      if (hasNoProducts) return;
    }
    const inputs = { currentClub: this.currentClub() };
    // The result is truthy only if the panel reports a set-up, so closing it without one causes no
    // reload.
    const isSetUp = await this.modals.open(autoPaySetUp, inputs, { ...sidePanel, hasPageStack: true });
    if (isSetUp) {
      this.autoPayAccount.reload();
    }
  }

  /** If the club sells nothing yet, offers to add products first, and returns true. Monthly payments need products. */
  private async suggestProductsIfNone(): Promise<boolean> {
    const products = await this.products.getCurrentClubSeasonProducts();
    // No answer is not the same as no products: launchAutoPay goes on in this case. An empty array
    // is truthy and passes to the check below.
    if (!products) return false;

    // A product counts as present only while its deletedTimestamp is -1. A list whose products all
    // carry another value is treated like an empty one.
    const hasProducts = products.some(({ deletedTimestamp }) => deletedTimestamp === -1);
    if (hasProducts) return false;

    const opensProducts = await this.alerts.confirm(
      'autoPay.setUp.nothingSold',
      'autoPay.setUp.nothingSoldText',
      'autoPay.setUp.toProducts',
    );
    if (opensProducts) {
      await this.navigation.navigateForward(this.getToolUrl('products'));
    }
    // Returned whether or not the user goes to the products, so launchAutoPay stops in both cases.
    return true;
  }
}
