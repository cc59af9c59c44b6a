import { Component, computed, effect, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { PayerNotificationService } from '@app/payments/invoices/data/payer-notification.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { isUpcoming } from '@common/events';
import { firstInstalments } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { MembershipCheck } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import { amountFor, coveredPeople } from '../data/event-tickets';
import type { InviteSummary } from '../data/invite-summary';
import type { InviteeRow } from '../data/invitee-order';

/** A person with the price that they pay. Undefined until the price is known. */
interface FeeRow extends InviteeRow {
  matchFeeProduct?: Price;
}

/** Charges the players of a match their fee, or the people at another event for their tickets. */
@Component({
  selector: 'app-assign-match-fees',
  imports: [
    ionic,
    ModalHeadComponent,
    EventCardComponent,
    MoneyPipe,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './assign-match-fees.page.html',
  styleUrl: './assign-match-fees.page.css',
})
export class AssignMatchFeesPage extends FormScreen<void> {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly fees = inject(EventFeesService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cps = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly toasts = inject(ToastService);
  private readonly payerNotifications = inject(PayerNotificationService);
  private readonly sheets = inject(SheetsService);
  private readonly navigation = inject(NavController);
  private readonly clubs = inject(ClubService);
  protected readonly eventRights = inject(EventRightsService);

  readonly eventFixtureId = input.required<number>();
  readonly clubSeasonId = input.required<number>();
  /** The products for which people can be charged. Most people pay the first one. */
  readonly possibleProducts = input.required<Product[]>();
  /** The ids of the people to charge. Empty for everybody. */
  readonly targetUserAccountIds = input<number[]>([]);

  private readonly products = linkedSignal(() => this.possibleProducts());
  private readonly found = toSignal(
    toObservable(this.eventFixtureId).pipe(switchMap((id) => this.events.getEvent(id))),
  );
  protected readonly event = computed(() => this.found() || undefined);
  protected readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  protected readonly selectedTeam = signal<FeeRow[] | undefined>(undefined);
  /** The membership of each person, by their id. */
  private readonly checkedMemberships = signal<ReadonlyMap<number, MembershipCheck | undefined>>(new Map());
  protected readonly people = computed(
    () =>
      new Map(
        this.selectedTeam()?.map(({ eventUser: { userAccountId: id, contact } }) => {
          const checkedMembership = this.checkedMemberships().get(id);
          return [id, contact && { ...contact, checkedMembership }];
        }),
      ),
  );
  protected readonly total = computed(() =>
    sumAmounts((this.selectedTeam() ?? []).map(({ matchFeeProduct }) => matchFeeProduct?.cost ?? 0)),
  );
  protected readonly currency = computed(() => this.products()[0]?.currency ?? 'gbp');
  /** Whether the people to charge couldn't be loaded. */
  protected readonly lacksPeople = signal(false);
  /** Whether the people are known, but their prices couldn't be loaded. */
  protected readonly lacksPrices = computed(() => {
    const rows = this.selectedTeam();
    return !!rows?.length && rows.every(({ matchFeeProduct }) => !matchFeeProduct);
  });

  /** Whether a price was changed, or a person was left out. */
  protected readonly hasChanges = signal(false);

  protected readonly predict = new Task(async () => {
    const baseStripeInvoiceProductId = this.products()[0]?.currentStripeInvoiceProductId ?? 0;
    const prices = await this.invoices.getPredictedMatchFeeProducts({
      eventFixtureId: this.eventFixtureId(),
      clubSeasonId: this.clubSeasonId(),
      baseStripeInvoiceProductId,
    });
    if (!prices) return;
    this.selectedTeam.update((rows) =>
      rows?.map((row) => ({ ...row, matchFeeProduct: prices[row.eventUser.userAccountId] })),
    );
  });

  protected readonly assign = new Task(async () => {
    const event = this.event();
    const rows = this.selectedTeam();
    if (!event || !rows || this.lacksPrices()) return;

    const { eventType, eventFixtureId } = event;
    if (!(await this.ask(`events.assignMatchFees.matchFeesCorrect.${eventType}`))) return;

    // If the person cancels here, nobody is charged.
    const told = await this.payerNotifications.askWhetherToNotify(
      rows.map(({ eventUser }) => eventUser.contact ?? eventUser),
    );
    if (!told) return;

    const confirmFeesJson = rows.flatMap(({ eventUser, matchFeeProduct }) =>
      matchFeeProduct
        ? [
            {
              userAccountId: eventUser.userAccountId,
              stripeInvoiceProductId: matchFeeProduct.currentStripeInvoiceProductId,
            },
          ]
        : [],
    );
    if (confirmFeesJson.length < rows.length) {
      await this.tell('events.assignMatchFees.productError', 'events.assignMatchFees.productErrorMessage');
    }
    const request = {
      eventFixtureId,
      clubSeasonId: this.clubSeasonId(),
      sendNotifications: told.notify,
      confirmFeesJson,
    };
    const isDone = this.isMatch()
      ? await this.invoices.confirmMatchFees(request)
      : await this.invoices.confirmTickets(request);
    if (!isDone) return this.lookAgain();

    const list = this.chargedBefore(rows, isDone.stripeInvoices).join('\n');
    const key = this.isMatch() ? 'confirmed' : 'feesConfirmed';
    if (list) {
      await this.tell('events.assignMatchFees.chargedBefore', list);
    } else {
      void this.toasts.presentToast(`events.assignMatchFees.${key}`);
    }
    await this.events.mergeEvents([{ ...event, feesConfirmed: Date.now() }], { knownOnly: true });
    await this.close();
  });

  constructor() {
    super();
    const ready = effect(() => {
      if (!this.event() || !this.eventRights.members() || !this.eventRights.allLabels()) return;
      ready.destroy();
      untracked(() => void this.findPeople());
    });
  }

  protected async findPeople(): Promise<void> {
    this.lacksPeople.set(false);
    // People whose name isn't loaded yet would pay nothing, and another manager may have changed the team.
    const [isTold] = await Promise.all([
      this.events.getInviteData(this.eventFixtureId(), true),
      this.addressBook.waitForAllMembers(),
    ]);
    this.lacksPeople.set(!isTold || !(await this.setUpView()));
  }

  protected nameOf({ contact }: EventUser): string {
    return `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`.trim();
  }

  protected titleOf(price: Price): string {
    return 'concession' in price ? price.concession.concessionType : price.displayName || price.title;
  }

  /** Lets the manager choose another price for one person. */
  protected async editMatchFee(row: FeeRow): Promise<void> {
    if (this.products().length < 2) return this.setConcession(row);
    const way = await this.alerts.ask('events.assignMatchFees.editFees', undefined, {
      product: 'events.assignMatchFees.changeProduct',
      concession: 'events.assignMatchFees.changeConcession',
    });
    if (way === 'product') {
      await this.changeProduct(row);
    }
    if (way === 'concession') {
      await this.setConcession(row);
    }
  }

  private async changeProduct(row: FeeRow): Promise<void> {
    const products = this.products();
    const chosen = await this.alerts.choose(
      this.language.text('events.assignMatchFees.changeFor', { contact: this.nameOf(row.eventUser) }),
      undefined,
      products.map((value) => ({ label: value.title, value, checked: value === this.productOf(row) })),
    );
    if (chosen) {
      this.setPrice(row, chosen);
    }
  }

  /** The product whose full or reduced price the person pays. */
  private productOf({ matchFeeProduct }: FeeRow): Product | undefined {
    const id = matchFeeProduct?.stripeProductId;
    const products = this.products();
    return (
      products.find((product) =>
        [product, ...product.concessionaryProducts].some(({ stripeProductId }) => stripeProductId === id),
      ) ?? products[0]
    );
  }

  private setPrice(row: FeeRow, matchFeeProduct: Price): void {
    this.hasChanges.set(true);
    this.selectedTeam.update((rows) =>
      rows?.map((other) =>
        other.eventUser.userAccountId === row.eventUser.userAccountId ? { ...other, matchFeeProduct } : other,
      ),
    );
  }

  private async setConcession(row: FeeRow): Promise<void> {
    const product = this.productOf(row);
    if (!product?.concessionaryProducts.length) return this.noConcessions();

    const lower = product.concessionaryProducts.filter(({ deletedTimestamp }) => deletedTimestamp === -1);
    const prices: Price[] = [product, ...lower];
    const matchFeeProduct = await this.sheets.choose(
      this.language.text('events.assignMatchFees.setRate', { contact: this.nameOf(row.eventUser) }),
      prices.map((value) => ({
        label: `${this.titleOf(value)} ${this.money.format(value.cost, this.currency())}`,
        value,
      })),
    );
    if (matchFeeProduct) {
      this.setPrice(row, matchFeeProduct);
    }
  }

  protected async remove({ eventUser }: FeeRow): Promise<void> {
    const explained = this.language.text('events.assignMatchFees.removeExplain');
    const question = markup`<strong>${this.nameOf(eventUser)}</strong><br/>${explained}`;
    if (
      !(await this.alerts.confirm('events.assignMatchFees.noFees', question, 'events.assignMatchFees.remove'))
    )
      return;
    this.hasChanges.set(true);
    this.selectedTeam.update((rows) =>
      rows?.filter((row) => row.eventUser.userAccountId !== eventUser.userAccountId),
    );
  }

  /** Prepares the list of people and prices. Returns false if the people can't be found out. */
  private async setUpView(): Promise<boolean> {
    const event = this.event();
    if (!event?.eventUsersData) return false;

    const { addressBookId } = this.clubs.getCurrentClub();
    const isMatch = event.eventType === 'Fixture';
    const targets = this.targetUserAccountIds();
    const summary = this.eventUtils.checkInviteData(event, event.eventUsersData, addressBookId, {
      withAges: !isMatch,
      // Parents also attend socials.
      showGuardians: event.eventType === 'Social' || targets.length > 0,
    });
    const people = this.peopleToCharge(event, summary);
    const ids = people.map(({ userAccountId }) => userAccountId);
    const passes = isMatch ? new Set() : await this.fees.findPassHolders(event, ids);
    if (!passes) return false;

    // Whether the event sells these products itself. If they were chosen only now, guests from other teams can't be
    // charged for them.
    const sold = new Set(event.stripeProductIds);
    const isSold = isMatch || this.products().every(({ stripeProductId }) => sold.has(stripeProductId));
    const mayPay = ({ contact }: EventUser) =>
      isSold || !contact || this.eventRights.canChargeAnyAmount(contact);
    const guests = people.filter((one) => !mayPay(one)).length;
    if (guests) {
      void this.toasts.presentToast(this.language.text('events.assignMatchFees.guests', { count: guests }));
    }
    const members = people.filter(mayPay);
    const charged = members.filter(({ userAccountId, player }) =>
      isMatch ? targets.length > 0 || player !== false : !passes.has(userAccountId),
    );
    const left = members.length - charged.length;
    if (left) {
      const text = `events.assignMatchFees.${isMatch ? 'nonPlayers' : 'withPass'}`;
      void this.toasts.presentToast(this.language.text(text, { count: left }));
    }
    const rows = charged.map((eventUser) => ({ eventStatus: 'selected', eventUser }));
    this.selectedTeam.set(rows.sort(this.eventUtils.sortListData));
    if (rows.length) {
      void this.predict.run();
    }
    if (isMatch) {
      void this.checkMemberships(rows);
    }
    if (targets.length && rows.length) {
      void this.fees.explainCharging(event);
    }
    return true;
  }

  /** The people who were given as an input, or else those who played or attended. */
  private peopleToCharge(event: EventFixture, summary: InviteSummary): EventUser[] {
    const targets = this.targetUserAccountIds();
    const isNamed = ({ userAccountId }: EventUser) => !targets.length || targets.includes(userAccountId);
    if (event.eventType === 'Fixture') {
      const played = summary.teamSheetList.length ? summary.teamSheetList : summary.attendance;
      return played.filter(isNamed);
    }
    // Without a ticket, members can't say that they are coming, so they aren't among the available people.
    if (targets.length) return summary.invited.filter(isNamed);

    const isBefore = !summary.attendance.length && isUpcoming(event);
    return isBefore ? summary.available : summary.attendance;
  }

  private async checkMemberships(rows: readonly FeeRow[]): Promise<void> {
    const people = rows.flatMap(({ eventUser }) => eventUser.contact ?? []);
    const checked = await this.memberships.checkTeamListMemberships(people, {
      contactLabelIds: this.event()?.contactLabelIds,
    });
    this.checkedMemberships.set(
      new Map(checked.map(({ userAccountId, checkedMembership }) => [userAccountId, checkedMembership])),
    );
  }

  /**
   * Describes the invoices of people whom a colleague has already charged another price. Those invoices stay as they
   * are.
   */
  private chargedBefore(rows: readonly FeeRow[], invoices: readonly Invoice[]): string[] {
    return rows.flatMap(({ eventUser, matchFeeProduct }) => {
      const { userAccountId: id } = eventUser;
      const own = invoices.filter((invoice) =>
        coveredPeople(invoice).some((one) => one.userAccountId === id),
      );
      const charged = (some: readonly Invoice[]) => sumAmounts(some.map((invoice) => amountFor(invoice, id)));
      if (!own.length || charged(firstInstalments(own)) === matchFeeProduct?.cost) return [];
      return `${this.nameOf(eventUser)}: ${this.money.format(charged(own), this.currency())}`;
    });
  }

  /** Loads the prices again, because the club may have changed them since the page was opened. */
  private async lookAgain(): Promise<void> {
    const ids = this.products().map(({ stripeProductId }) => stripeProductId);
    const latest = ids.length > 0 && (await this.cps.getStripeProduct(ids, true));
    if (!latest) return;

    this.products.update((all) =>
      all.map((one) => latest.find(({ stripeProductId }) => stripeProductId === one.stripeProductId) ?? one),
    );
    const prices = latest.flatMap((product): Price[] => [product, ...product.concessionaryProducts]);
    this.selectedTeam.update((rows) =>
      rows?.map((row) => ({
        ...row,
        matchFeeProduct:
          prices.find(({ stripeProductId }) => stripeProductId === row.matchFeeProduct?.stripeProductId) ??
          row.matchFeeProduct,
      })),
    );
  }

  private async noConcessions(): Promise<void> {
    const isSure = await this.alerts.confirm(
      `events.assignMatchFees.noConcessions.${this.event()?.eventType}`,
      undefined,
      'clubProducts.showMeAdmins',
      'clubProducts.cancel',
    );
    if (!isSure) return;
    await this.close();
    await this.navigation.navigateForward('/app/contacts/contactAdmins');
  }

  private async ask(header: string): Promise<boolean> {
    return this.alerts.confirm(header, undefined, 'events.assignMatchFees.yes', 'events.assignMatchFees.no');
  }

  private async tell(header: string, message: string): Promise<void> {
    await this.alerts.showMessage(header, message, 'events.assignMatchFees.ok');
  }
}
