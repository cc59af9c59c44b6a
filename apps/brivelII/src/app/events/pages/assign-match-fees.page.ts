import { Component, computed, effect, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { PayersToldService } from '@app/payments/invoices/data/payers-told.service';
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
import { askedFor, coveredBy } from '../data/event-tickets';
import type { InviteSummary } from '../data/invite-summary';
import type { InviteeRow } from '../data/invitee-order';

/** One person, and what they pay; nothing while that isn't known. */
interface FeeRow extends InviteeRow {
  matchFeeProduct?: Price;
}

/** Charges the players of a match their fee, or who came to something else for their tickets. */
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
  private readonly told = inject(PayersToldService);
  private readonly sheets = inject(SheetsService);
  private readonly navigation = inject(NavController);
  private readonly clubs = inject(ClubService);
  protected readonly eventRights = inject(EventRightsService);

  readonly eventFixtureId = input.required<number>();
  readonly clubSeasonId = input.required<number>();
  /** Most people pay the first. */
  readonly possibleProducts = input.required<Product[]>();
  /** Only these people; an empty list stands for all. */
  readonly targetUserAccountIds = input<number[]>([]);

  private readonly products = linkedSignal(() => this.possibleProducts());
  private readonly found = toSignal(
    toObservable(this.eventFixtureId).pipe(switchMap((id) => this.events.getEvent(id))),
  );
  protected readonly event = computed(() => this.found() || undefined);
  protected readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  protected readonly selectedTeam = signal<FeeRow[] | undefined>(undefined);
  /** By member. */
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
  /** Who is to pay couldn't be found out. */
  protected readonly lacksPeople = signal(false);
  /** People are there, but what they pay couldn't be found out. */
  protected readonly lacksPrices = computed(() => {
    const rows = this.selectedTeam();
    return !!rows?.length && rows.every(({ matchFeeProduct }) => !matchFeeProduct);
  });

  /** Somebody's price was changed, or a person left out. */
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

    // Who turns back here charges nobody.
    const told = await this.told.ask(rows.map(({ eventUser }) => eventUser.contact ?? eventUser));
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
    // Who has no name yet would pay nothing, and another manager may have changed the team since.
    const [isTold] = await Promise.all([
      this.events.getInviteData(this.eventFixtureId(), true),
      this.addressBook.whole(),
    ]);
    this.lacksPeople.set(!isTold || !(await this.setUpView()));
  }

  protected nameOf({ contact }: EventUser): string {
    return `${contact?.firstName ?? ''} ${contact?.lastName ?? ''}`.trim();
  }

  protected titleOf(price: Price): string {
    return 'concession' in price ? price.concession.concessionType : price.displayName || price.title;
  }

  /** Another price for one person. */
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

  /** The one of which the person pays the full price or less. */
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

  /** False when nobody can say who is to pay. */
  private async setUpView(): Promise<boolean> {
    const event = this.event();
    if (!event?.eventUsersData) return false;

    const { addressBookId } = this.clubs.getCurrentClub();
    const isMatch = event.eventType === 'Fixture';
    const targets = this.targetUserAccountIds();
    const summary = this.eventUtils.checkInviteData(event, event.eventUsersData, addressBookId, {
      withAges: !isMatch,
      // Parents go to socials, too.
      showGuardians: event.eventType === 'Social' || targets.length > 0,
    });
    const people = this.peopleToCharge(event, summary);
    const ids = people.map(({ userAccountId }) => userAccountId);
    const passes = isMatch ? new Set() : await this.fees.passHolders(event, ids);
    if (!passes) return false;

    // What is chosen only now, the event doesn't sell.
    const sold = new Set(event.stripeProductIds);
    const isSold = isMatch || this.products().every(({ stripeProductId }) => sold.has(stripeProductId));
    const mayPay = ({ contact }: EventUser) => isSold || !contact || this.eventRights.collectsFrom(contact);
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
      void this.fees.howTo(event);
    }
    return true;
  }

  /** The people who were named, or else those who played or came. */
  private peopleToCharge(event: EventFixture, summary: InviteSummary): EventUser[] {
    const targets = this.targetUserAccountIds();
    const isNamed = ({ userAccountId }: EventUser) => !targets.length || targets.includes(userAccountId);
    if (event.eventType === 'Fixture') {
      const played = summary.teamSheetList.length ? summary.teamSheetList : summary.attendance;
      return played.filter(isNamed);
    }
    // Where a ticket is needed, members can't say yes before they have one.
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

  /** Whom a colleague had charged another price: it stays, whatever was chosen here. */
  private chargedBefore(rows: readonly FeeRow[], invoices: readonly Invoice[]): string[] {
    return rows.flatMap(({ eventUser, matchFeeProduct }) => {
      const { userAccountId: id } = eventUser;
      const own = invoices.filter((invoice) => coveredBy(invoice).some((one) => one.userAccountId === id));
      const charged = (some: readonly Invoice[]) => sumAmounts(some.map((invoice) => askedFor(invoice, id)));
      if (!own.length || charged(firstInstalments(own)) === matchFeeProduct?.cost) return [];
      return `${this.nameOf(eventUser)}: ${this.money.format(charged(own), this.currency())}`;
    });
  }

  /** The club may have changed a price since the page was opened. */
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
    await this.alerts.tell(header, message, 'events.assignMatchFees.ok');
  }
}
